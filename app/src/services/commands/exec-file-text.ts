// Runs a program to its end, for what it prints.

import { once } from 'node:events'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { endChild, startChild } from './child-process.ts'

const OUTPUT_MAX_CHARS = 1024 * 1024

export const programMissing = (command: string) => `找不到启动命令「${command}」：请检查它是否已安装`

/** A failure carries `stdout`, `stderr`, and `killed` when the program did not end by itself. */
export async function execFileText(
  command: string,
  args: readonly string[],
  { timeout = 120_000, signal }: { timeout?: number; signal?: AbortSignal } = {},
): Promise<string> {
  signal?.throwIfAborted()
  const child = startChild(command, args)
  child.stdin.end()
  const output = { stdout: '', stderr: '' }
  for (const name of ['stdout', 'stderr'] as const)
    child[name].setEncoding('utf8').on('data', (text) => {
      output[name] = (output[name] + text).slice(-OUTPUT_MAX_CHARS)
    })
  const line = [command, ...args].join(' ')
  const message = `${line} 超时（${timeout / 1000}s）`
  const [exitCode] = await withTimeout(once(child, 'close', { signal }), timeout, { message }).catch(async (cause) => {
    await endChild(child)
    const reason = codeOf(cause) === 'ENOENT' ? programMissing(command) : messageOf(cause)
    throw Object.assign(new Error(reason, { cause }), output, { killed: child.pid !== undefined })
  })
  if (exitCode !== 0)
    throw Object.assign(new Error(`${line} 失败（退出码 ${exitCode}）`), output, { killed: exitCode === null })
  return output.stdout.trim()
}
