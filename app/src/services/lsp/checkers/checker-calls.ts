// How each checker is called and its answer read: the same here and on an SSH host. Only the program's place differs.
import { posix } from 'node:path'
import { npx } from '../language-registry.ts'
import type { CheckerFindings, CheckerOutput, RemoteEngine } from './findings.ts'
import {
  filesJudgedByTsc,
  type OutputReader,
  parseEslintJsonOutput,
  parsePrettierListOutput,
  parseRuffJsonOutput,
  parseTscOutput,
  prettierCheckReader,
  referencesOf,
} from './output-formats.ts'

export interface CheckerCall {
  args: string[]
  read: OutputReader
}

/**
 * Where a project has not installed the checker. Not for ruff: the package of that name is an unrelated library. The
 * package "typescript" has two programs, so one must be named.
 */
export const FETCHED_CHECKERS = {
  tsc: npx('-p typescript tsc'),
  eslint: npx('eslint'),
  prettier: npx('prettier'),
  pyright: npx('pyright'),
}

/** Without files, for the whole project. tsc always checks all of it. `nowhere` takes what is written and keeps none. */
export function checkerCall(engine: RemoteEngine, files: string[] = [], nowhere = '/dev/null'): CheckerCall {
  const targets = files.length ? files : ['.']
  switch (engine) {
    case 'tsc': {
      // Of a composite project it would store its state among the sources.
      const state = ['--incremental', '--tsBuildInfoFile', nowhere]
      return { args: ['--noEmit', '--pretty', 'false', '--listFiles', ...state], read: parseTscOutput }
    }
    case 'eslint':
      return { args: [...targets, '--format', 'json', '--no-error-on-unmatched-pattern'], read: parseEslintJsonOutput }
    case 'ruff':
      // A project may have set `fix = true`, and a check must not write.
      return { args: ['check', ...targets, '--no-fix', '--output-format', 'json'], read: parseRuffJsonOutput }
    case 'prettier':
      if (files.length === 1) return { args: ['--check', files[0]!], read: prettierCheckReader(files[0]!) }
      return { args: ['--list-different', ...targets], read: parsePrettierListOutput }
  }
}

const MAX_REFERENCES = 20

type Found = Pick<CheckerFindings, 'records' | 'judged' | 'isCutShort'>

/**
 * Reads what a run has found, or answers the output of one that failed. A tsconfig may only refer to others, as those of
 * many templates do: tsc then checks nothing and says nothing, so it is run for each of them.
 */
export async function callChecker(
  { args, read }: CheckerCall,
  run: (args: string[]) => Promise<CheckerOutput>,
): Promise<Found | { failed: CheckerOutput }> {
  const first = await run(args)
  const records = read(first)
  if (!records) return { failed: first }
  if (read !== parseTscOutput) return { records }
  const found = { records, ...filesJudgedByTsc(first, records) }
  if (records.length || found.judged.length) return found

  const projects = new Set(referencesOf(await run(['--showConfig'])))
  let failed: CheckerOutput | undefined
  for (const project of projects) {
    const output = await run([...args, '-p', project])
    const own = read(output)
    if (!own) {
      failed = output
      continue
    }
    const { judged, isCutShort } = filesJudgedByTsc(output, own)
    found.records.push(...own)
    found.judged.push(...judged)
    found.isCutShort ||= isCutShort
    if (own.length || judged.length || projects.size >= MAX_REFERENCES) continue
    const folder = project.endsWith('.json') ? posix.dirname(project) : project
    for (const path of referencesOf(await run(['--showConfig', '-p', project]))) projects.add(posix.join(folder, path))
  }
  return failed && !found.judged.length ? { failed } : found
}
