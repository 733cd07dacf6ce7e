// The checker runs on this machine: in place of a language server, for one watched file, and for a whole project.

import { realpath } from 'node:fs/promises'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { foldersUpFrom } from '../../../foundation/base/folders-up-from.ts'
import { isFile } from '../../../foundation/base/is-file.ts'
import { writeJsonFile } from '../../../foundation/base/json-file.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { findPythonTool, pythonAnalysisSettings, type ServerKey } from '../language-registry.ts'
import { configuresPyright, withoutPythonOpinions } from '../opinions.ts'
import type { ToolCommand } from '../tool-process.ts'
import { type CheckerCall, callChecker, checkerCall } from './checker-calls.ts'
import { type ProcessOptions, resolveCheckerCommand, runProcess } from './checker-process.ts'
import {
  type CheckerRun,
  checkerFailure,
  checkerReport,
  type Linter,
  type RemoteEngine,
  type ScanEngine,
  targetArgument,
} from './findings.ts'
import {
  type OutputReader,
  parseCargoJsonMessages,
  parseGoVetOutput,
  parsePyrightJsonOutput,
  parsePyrightTextOutput,
} from './output-formats.ts'

/**
 * Counted from the end of a run, so a build that took two minutes can still serve other files for
 * 45 seconds afterwards.
 */
const HEAVY_FALLBACK_CACHE_MS = 45_000
/** A caller's time-out up to this is too short for a cold build. */
const SHORT_TIMEOUT_MS = 30_000
const MARKER_SEARCH_DEPTH = 12

/**
 * The folder that holds the marker becomes the working directory. These time-outs apply when the
 * caller's own is too short. Both calls judge the whole crate or module, not a single file.
 */
const BUILD_TOOLS = {
  rust: {
    command: 'cargo',
    marker: 'Cargo.toml',
    timeoutMs: 120_000,
    call: { args: ['check', '--message-format=json', '--quiet'], read: parseCargoJsonMessages },
  },
  go: { command: 'go', marker: 'go.mod', timeoutMs: 60_000, call: { args: ['vet', './...'], read: parseGoVetOutput } },
}

export const FALLBACK_NAMES = { typescript: 'tsc-cli', python: 'pyright-cli', rust: 'cargo-cli', go: 'go-vet-cli' }

interface FallbackTarget {
  absPath: string
  /** When the file was last written. */
  mtimeMs: number
}
export type LocalCheckers = ReturnType<typeof createLocalCheckers>

const failureOf = (error: unknown) => checkerFailure(messageOf(error))

/**
 * The tool's own arguments come before those of the call. A folder that doesn't exist makes
 * `realpath` reject, so callers need their own catch.
 */
async function run(name: string, tool: ToolCommand, call: CheckerCall, options: ProcessOptions): Promise<CheckerRun> {
  const found = await callChecker(call, (args) => runProcess({ ...tool, args: [...tool.args, ...args] }, options))
  if ('failed' in found) return checkerFailure(`${name} 执行失败（退出码 ${found.failed.code}）`, found.failed)
  return checkerReport(found, { projectRoot: options.cwd, realRoot: await realpath(options.cwd) })
}

/**
 * The null device differs by platform (`/dev/null`, or `\\.\nul` on Windows), so local calls pass
 * it in.
 */
const callHere = (engine: RemoteEngine, files?: string[]) => checkerCall(engine, files, devNull)

const runEngine = (engine: ScanEngine, call: CheckerCall, options: ProcessOptions) =>
  run(engine, resolveCheckerCommand(engine, options.cwd), call, options)

export function createLocalCheckers(userDataPath: string) {
  /** Runs over a whole project serve each of its files that has not been written since. */
  const heavyFallbackCache = new Map<string, { startedAt: number; endedAt: number; run: Promise<CheckerRun> }>()

  // A stored run serves a file only if it started after the file was last written, since an
  // earlier start may have read the old text. With a run from 1000 to 61000, a file written at 900
  // is served until 106000, while one written at 5000 starts a new run.
  function reuse(key: string, { mtimeMs }: FallbackTarget, start: () => Promise<CheckerRun>) {
    const known = heavyFallbackCache.get(key)
    if (known && known.startedAt > mtimeMs && Date.now() - known.endedAt <= HEAVY_FALLBACK_CACHE_MS) return known.run
    // Until the run ends, `endedAt` is Infinity and the age is negative, so callers share the run
    // in progress. The catch comes before storing: the shared promise doesn't reject, and a
    // failure is kept as long as a success.
    const entry = { startedAt: Date.now(), endedAt: Infinity, run: start().catch(failureOf) }
    void entry.run.then(() => (entry.endedAt = Date.now()))
    heavyFallbackCache.set(key, entry)
    return entry.run
  }

  /** Hands pyright the user's type stubs, unless the project configures it itself. */
  function pyrightProjectArgs(projectRoot: string): string[] {
    const stubs = pythonAnalysisSettings(userDataPath)
    if (!stubs || configuresPyright(projectRoot)) return []
    const config = join(stubs.stubPath, 'pyright-stubconfig.json')
    try {
      // Written anew before each run that uses it, so that it follows the current settings. The
      // last key wins over the same key in the stubs.
      writeJsonFile(config, { ...stubs, reportMissingModuleSource: 'none' })
      return ['--project', config]
    } catch {
      return [] // it checks without them
    }
  }

  function runPyright(form: 'json' | 'text', target: string, options: ProcessOptions) {
    // Looked up from the target, which is the file itself in a fallback and the root in a project
    // scan. The opinion filter below needs the same interpreter.
    const python = findPythonTool(target, 'python')
    const interpreter = python ? ['--pythonpath', python] : []
    const args = [
      ...pyrightProjectArgs(options.cwd),
      ...interpreter,
      ...(form === 'json' ? ['--outputjson'] : []),
      targetArgument(target, options.cwd),
    ]
    const readOutput = form === 'json' ? parsePyrightJsonOutput : parsePyrightTextOutput
    // A null from the reader must pass through as it is, because it marks a run that failed. An
    // empty list is truthy and still goes through the filter.
    const read: OutputReader = (output) => {
      const found = readOutput(output)
      return found && withoutPythonOpinions(found, { root: options.cwd, python, fileOf: ({ file }) => file })
    }
    return runEngine('pyright', { args, read }, options)
  }

  async function runPyrightFallback({ absPath }: FallbackTarget, options: ProcessOptions) {
    // A failed JSON run costs a second process with the same time-out, so the wait can be twice as
    // long as the options say.
    const json = await runPyright('json', absPath, options)
    return json.ok ? json : runPyright('text', absPath, options)
  }

  function runBuildTool(serverKey: keyof typeof BUILD_TOOLS, target: FallbackTarget, options: ProcessOptions) {
    const { command, marker, call, timeoutMs: generous } = BUILD_TOOLS[serverKey]
    // Without a marker the tool runs in the given folder and reports the problem itself.
    const cwd = foldersUpFrom(options.cwd, MARKER_SEARCH_DEPTH).find((dir) => isFile(join(dir, marker))) ?? options.cwd
    // For rust, 8000 becomes 120000, while 45000 stays 45000.
    const timeoutMs = options.timeoutMs > SHORT_TIMEOUT_MS ? options.timeoutMs : generous
    // The key holds the folder that was found, so projects inside one crate or module share a run.
    // The time-out is not part of it: a caller may get a run that was started with another one.
    return reuse(`${command}:${cwd}`, target, () =>
      run(command, { command, args: [] }, call, { ...options, cwd, timeoutMs }),
    )
  }

  /** The checker of a language, for a file in which its server found nothing. Never fails. */
  function runFallback(serverKey: Exclude<ServerKey, 'clangd'>, target: FallbackTarget, options: ProcessOptions) {
    // Not stored for reuse, because this run covers one file and says nothing about others.
    if (serverKey === 'python') return runPyrightFallback(target, options).catch(failureOf)
    if (serverKey !== 'typescript') return runBuildTool(serverKey, target, options)
    return reuse(`tsc:${options.cwd}`, target, () => runEngine('tsc', callHere('tsc'), options))
  }

  /** Never fails. */
  function runFileScan(linter: Linter, absPath: string, options: ProcessOptions) {
    return runEngine(linter, callHere(linter, [targetArgument(absPath, options.cwd)]), options).catch(failureOf)
  }

  /** Never fails. */
  function runProjectScan(engine: ScanEngine, options: ProcessOptions) {
    // Pyright needs the arguments and the reader built in `runPyright`, so it can't take the
    // common path. There is no second try in text form here.
    const scan =
      engine === 'pyright' ? runPyright('json', options.cwd, options) : runEngine(engine, callHere(engine), options)
    return scan.catch(failureOf)
  }

  // Forgetting doesn't stop a run in progress: those who wait for it still get its result, but the
  // next request starts a new one.
  return { runFallback, runFileScan, runProjectScan, forgetRuns: () => heavyFallbackCache.clear() }
}
