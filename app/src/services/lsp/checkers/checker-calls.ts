// How each checker is called and its answer read: the same here and on an SSH host. Only the program's place differs.
import type { RemoteEngine } from './findings.ts'
import {
  type OutputReader,
  parseEslintJsonOutput,
  parsePrettierListOutput,
  parseRuffJsonOutput,
  parseTscOutput,
  prettierCheckReader,
} from './output-formats.ts'

export interface CheckerCall {
  args: string[]
  read: OutputReader
}

/**
 * What follows "npx" where a project has not installed the checker. Not for ruff: the package of that name is an
 * unrelated library. The package "typescript" has two programs, so one must be named.
 */
export const PACKAGE_RUNNER_ARGS = {
  tsc: ['-y', '-p', 'typescript', 'tsc'],
  eslint: ['-y', 'eslint'],
  prettier: ['-y', 'prettier'],
  pyright: ['-y', 'pyright'],
}

/** Where a Python project keeps its tools. */
export const PYTHON_ENVIRONMENTS = ['.venv', 'venv']

/** Without files, for the whole project. tsc always checks all of it. */
export function checkerCall(engine: RemoteEngine, files: string[] = []): CheckerCall {
  const targets = files.length ? files : ['.']
  switch (engine) {
    case 'tsc':
      return { args: ['--noEmit', '--pretty', 'false'], read: parseTscOutput }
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
