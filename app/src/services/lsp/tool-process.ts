// Starts language servers and checkers, and sees to it that neither they nor what they start outlive this program.
import { type ChildProcess, spawn } from 'node:child_process'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { terminateTree } from '../commands/process-handles.ts'
import { batchFileOf, buildCmdLine, cmdArguments, commandInterpreter } from '../commands/windows-command.ts'

export interface ToolCommand {
  command: string
  args: string[]
  shell?: boolean
}

const isWindows = process.platform === 'win32'

/** In the environment of each, which what it starts inherits. They are no work of the agent's or the user's. */
export const TOOL_MARK = 'ZOLVAR_LANGUAGE_TOOL'

const running = new Set<ChildProcess>()

function launchForm({ command, args, shell }: ToolCommand) {
  // There npx and what npm installs are batch files.
  const batchFile = isWindows && !shell && batchFileOf(command)
  if (batchFile || (isWindows && shell)) {
    const line = buildCmdLine(batchFile ? `"${batchFile}"` : command, args)
    return { program: commandInterpreter(), words: cmdArguments(line), isVerbatim: true }
  }
  if (!shell) return { program: command, words: args }
  // The user may have written `~` or a variable into an argument.
  const words = args.map((arg) => (/^[\w~$/.,:=@+{}-]+$/.test(arg) ? arg : shellQuoteSingle(arg)))
  return { program: '/bin/sh', words: ['-c', [command, ...words].join(' ')] }
}

/** It leads a process group of its own: the package runner is only the parent of the tool. */
export function startTool(tool: ToolCommand, cwd: string) {
  const { program, words, isVerbatim } = launchForm(tool)
  const child = spawn(program, words, {
    cwd,
    env: { ...process.env, [TOOL_MARK]: '1' },
    detached: !isWindows,
    windowsHide: true,
    windowsVerbatimArguments: isVerbatim,
  })
  if (!running.size) process.on('exit', endAllTools)
  running.add(child)
  child.once('exit', () => endTool(child)).once('error', () => endTool(child))
  return child
}

/** At once, with all that it started. Harmless when called twice. */
export function endTool(child: ChildProcess) {
  if (!running.delete(child)) return
  if (!running.size) process.off('exit', endAllTools)
  if (!child.pid) return
  if (isWindows) return void terminateTree(child.pid, { child })
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // the whole group has ended
  }
}

function endAllTools() {
  for (const child of running) endTool(child)
}
