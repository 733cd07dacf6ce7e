// Finds a checker on this machine and runs it to its end.

import { dirname, join } from 'node:path'
import { LONGEST_TIMER_MS } from '../../../foundation/base/with-timeout.ts'
import { findPackageFile, findPythonTool, resolveTsServerPath } from '../language-registry.ts'
import { endTool, startTool, type ToolCommand } from '../tool-process.ts'
import { FETCHED_CHECKERS } from './checker-calls.ts'
import type { CheckerOutput, ScanEngine } from './findings.ts'

const OUTPUT_MAX_CHARS = 128 * 1024 * 1024

const ENTRY_SCRIPTS = {
  tsc: ['typescript/lib/tsc.js'],
  eslint: ['eslint/bin/eslint.js'],
  prettier: ['prettier/bin/prettier.cjs', 'prettier/bin-prettier.js'],
  pyright: ['pyright/index.js'],
}

export interface ProcessOptions {
  cwd: string
  timeoutMs: number
  signal: AbortSignal
}

/** The project's own if it has one. Whether the command exists shows when it runs. */
export function resolveCheckerCommand(engine: ScanEngine, projectRoot: string): ToolCommand {
  if (engine === 'ruff') return { command: findPythonTool(projectRoot, 'ruff') ?? 'ruff', args: [] }
  const installed = ENTRY_SCRIPTS[engine].map((file) => findPackageFile(projectRoot, file)).find(Boolean)
  const tsServer = engine === 'tsc' && resolveTsServerPath(projectRoot)
  const script = installed ?? (tsServer && join(dirname(tsServer), 'tsc.js'))
  return script ? { command: process.execPath, args: [script] } : FETCHED_CHECKERS[engine]
}

/** Fails when the program can't be started or doesn't end in time. Its exit code is no failure: it may have findings. */
export async function runProcess(
  tool: ToolCommand,
  { cwd, timeoutMs, signal }: ProcessOptions,
): Promise<CheckerOutput> {
  signal.throwIfAborted()
  const child = startTool(tool, cwd)
  const { promise, resolve, reject } = Promise.withResolvers<CheckerOutput>()
  const output = { stdout: '', stderr: '' }
  for (const name of ['stdout', 'stderr'] as const)
    child[name].setEncoding('utf8').on('data', (text: string) => {
      if (output[name].length > OUTPUT_MAX_CHARS) reject(new Error('CLI 诊断输出过大'))
      else output[name] += text
    })
  child.stdin.destroy()
  child.on('error', reject).on('close', (code) => resolve({ code: code ?? 1, ...output }))
  const timer = setTimeout(() => reject(new Error('CLI 诊断超时')), Math.min(timeoutMs, LONGEST_TIMER_MS))
  const abort = () => reject(signal.reason)
  signal.addEventListener('abort', abort)
  return promise.finally(() => {
    clearTimeout(timer)
    signal.removeEventListener('abort', abort)
    endTool(child)
  })
}
