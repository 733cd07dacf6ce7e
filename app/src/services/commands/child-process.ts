// Helper programs: started without a shell, and ended together with all that they have started.
import { type ChildProcess, spawn } from 'node:child_process'
import { hasChildEnded, terminateTree } from './process-handles.ts'
import { batchFileOf, cmdArguments, commandInterpreter } from './windows-command.ts'

const IS_WINDOWS = process.platform === 'win32'
const running = new Set<ChildProcess>()

/** A line for cmd.exe. What it would act on even between quotes is refused. */
export function quoteCmdArgs(parts: readonly string[]): string {
  const quote = (part: string) => {
    if (/["%\r\n]/.test(part)) throw new Error('启动参数含有 cmd.exe 无法原样传递的字符（" % 或换行）')
    return part && !/[ \t&|<>^()]/.test(part) ? part : `"${part.replace(/\\+$/, '$&$&')}"`
  }
  return parts.map(quote).join(' ')
}

function killGroup({ pid }: ChildProcess) {
  try {
    if (pid && !IS_WINDOWS) process.kill(-pid, 'SIGKILL')
  } catch {
    // nothing of it is left
  }
}

/** For an end of this process that nobody has prepared. */
const killAll = () => running.forEach(killGroup)

export function startChild(command: string, args: readonly string[], env: NodeJS.ProcessEnv = process.env) {
  const batchFile = IS_WINDOWS && batchFileOf(command, { env })
  const options = { env, windowsHide: true, detached: !IS_WINDOWS }
  const child = batchFile
    ? spawn(commandInterpreter(), cmdArguments(quoteCmdArgs([batchFile, ...args])), {
        ...options,
        windowsVerbatimArguments: true,
      })
    : spawn(command, args, options)
  child.stdin.on('error', () => {}) // it has ended, and its `close` says so
  if (!child.pid) return child
  if (!running.size) process.once('exit', killAll)
  running.add(child)
  child.once('exit', () => {
    killGroup(child) // what it leaves behind would keep its pipes open
    running.delete(child)
    if (!running.size) process.off('exit', killAll)
  })
  return child
}

/** A well-behaved program ends with its input; the others get `graceMs` before they are signalled. */
export async function endChild(child: ChildProcess, graceMs = 0) {
  if (child.pid && !hasChildEnded(child)) {
    const ended = Promise.withResolvers<unknown>()
    child.once('exit', ended.resolve).stdin?.end()
    const timer = setTimeout(() => terminateTree(child.pid, { child }).then(ended.resolve), graceMs)
    await ended.promise
    clearTimeout(timer)
  }
  for (const pipe of child.stdio) pipe?.destroy()
}
