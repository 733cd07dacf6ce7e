// Runs a program of the system's package management to its end, without ever blocking or failing.

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { messageOf } from '../../foundation/base/unknown-value.ts'

const OUTPUT_MAX_CHARS = 20_000

export interface CommandOutcome {
  /** Null after a time-out, a failed start or a signal. */
  status: number | null
  stdout: string
  stderr: string
  /** Both, as they arrived. Of each of the three only the end is kept, where the cause of a failure stands. */
  output: string
  /** Why it did not run to its end. */
  error?: string
}

export async function runCommand(
  program: string,
  args: readonly string[],
  { timeoutMs, env }: { timeoutMs: number; env?: NodeJS.ProcessEnv },
): Promise<CommandOutcome> {
  const printed = { stdout: '', stderr: '', output: '' }
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    const child = spawn(program, args, { env, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true })
    for (const stream of ['stdout', 'stderr'] as const)
      child[stream].setEncoding('utf8').on('data', (text) => {
        for (const name of [stream, 'output'] as const) printed[name] = (printed[name] + text).slice(-OUTPUT_MAX_CHARS)
      })
    // One that has become root refuses the signal.
    signal.addEventListener('abort', () => child.on('error', () => {}).kill('SIGKILL'))
    const [status] = await once(child, 'close', { signal })
    return { status, ...printed }
  } catch (error) {
    return { status: null, ...printed, error: signal.aborted ? `命令超时（${timeoutMs}ms）` : messageOf(error) }
  }
}
