// Starts background jobs on this machine: they write to log files, outlive the application, and are known by a handle.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, openSync } from 'node:fs'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'
import { posixShellCommand } from './posix-shell.ts'
import { type OwnProcess, registerProcessHandle, resolveSpawnCwd } from './process-handles.ts'
import {
  buildCmdLine,
  cmdArguments,
  commandInterpreter,
  findProgram,
  isBatchFile,
  programLine,
} from './windows-command.ts'

export interface DetachedStart {
  code: 0
  stdout: string
  stderr: string
  cwd: string
  detached: true
  pid?: number
  handle?: string
  logPath?: string
  hint?: string
}

interface JobOptions {
  cwd?: string | null
  sessionId?: string | null
}
interface JobLogs {
  logPath: string
  errLogPath: string
}

let detachedLogSeq = 0

/** A job whose logs have no place starts without them. */
function newLogs(): JobLogs {
  const stamp = `${Date.now()}-${++detachedLogSeq}`
  try {
    const dir = privateTempDir('zolvar-host-proc') // output may hold secrets
    return { logPath: join(dir, `bg-${stamp}.out.log`), errLogPath: join(dir, `bg-${stamp}.err.log`) }
  } catch {
    return { logPath: devNull, errLogPath: devNull }
  }
}

export async function runShellDetached(command: string, { cwd, sessionId }: JobOptions = {}): Promise<DetachedStart> {
  const logs = newLogs()
  const { logPath } = logs
  const { child, ...start } = await spawnDetachedProcess(command, { cwd, ...logs })
  const { id, pid } = registerProcessHandle({
    command,
    cwd: start.cwd,
    sessionId,
    detached: true,
    pid: start.pid,
    child,
    awaitReport: true,
    ...logs,
  })
  return {
    ...start,
    ...(pid && { pid }),
    handle: id,
    logPath,
    stdout: `${startedNotice(pid)}（句柄 ${id}；输出写入 ${logPath}）`,
    hint: `用 host_proc action=output id=${id} 读取输出（可加 waitMs），action=kill id=${id} 结束。`,
  }
}

const startedNotice = (pid?: number | null) => (pid ? `已后台启动 PID ${pid}` : '已后台启动')

/** A simple command runs without a shell, any other one through the system's. */
export async function spawnDetachedProcess(
  command: string,
  { cwd: rawCwd, ...logs }: JobOptions & JobLogs,
): Promise<DetachedStart & { child: OwnProcess }> {
  const cwd = resolveSpawnCwd(rawCwd)
  const text = command.trim()
  if (!text) throw new Error('command 为空')
  const child = await (process.platform === 'win32' ? startOnWindows : startOnPosix)(text, cwd, logs)
  const { pid } = child
  return { code: 0, stdout: startedNotice(pid), stderr: '', cwd, detached: true, pid, child }
}

async function startOnPosix(command: string, cwd: string, { logPath, errLogPath }: JobLogs): Promise<OwnProcess> {
  const simple = EXPANDED_RE.test(command) ? null : parseSimpleCommand(command)
  const [exe, args] = simple ? [simple.exe, simple.args] : posixShellCommand(command)
  const out = openAppendFd(logPath)
  const err = openAppendFd(errLogPath)
  try {
    const child = spawn(exe, args, { cwd, detached: true, stdio: ['ignore', out, err] })
    await once(child, 'spawn')
    child.unref()
    return child
  } finally {
    closeQuiet(out)
    closeQuiet(err)
  }
}

async function startOnWindows(command: string, cwd: string, { logPath, errLogPath }: JobLogs): Promise<OwnProcess> {
  const { startWindowsJob } = await import('./windows-job.ts')
  return startWindowsJob(windowsLineOf(command, cwd), cwd, [logPath, errLogPath])
}

function windowsLineOf(command: string, cwd: string): string {
  const throughCmd = (line: string) => [programLine([commandInterpreter()]), ...cmdArguments(line)].join(' ')
  const simple = parseSimpleCommand(command)
  if (!simple) return throughCmd(command)
  const program = findProgram(simple.exe, { cwd }) ?? simple.exe
  if (isBatchFile(program)) return throughCmd(buildCmdLine(`"${program}"`, simple.args))
  return programLine([program, ...simple.args])
}

const SHELL_METACHAR_RE = /[|&;<>^`%\r\n]/
/** What a POSIX shell puts something else for, or leaves out. cmd.exe hands it on. */
const EXPANDED_RE = /[$~*?[{#\\]/
const SIMPLE_WORDS_RE = /^(?:(?:"[^"]*"|'[^']*'|[^\s"']+)(?:\s+|$))+$/

/** One program and its arguments, or null when the text needs a shell, as for `--name="a b"`. There is no escape character. */
export function parseSimpleCommand(command: string): { exe: string; args: string[] } | null {
  const text = command.trim()
  if (SHELL_METACHAR_RE.test(text) || /^\w+=/.test(text)) return null // `PORT=1 serve` sets a variable first
  if (!SIMPLE_WORDS_RE.test(text)) return null
  const words = text.matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)
  const [exe, ...args] = Array.from(words, ([, double, single, bare]) => double ?? single ?? bare ?? '')
  return exe ? { exe, args } : null
}

/** A log that can't be opened is no reason not to start: its stream is discarded. */
function openAppendFd(file: string): number | 'ignore' {
  try {
    return openSync(file, 'a', 0o600)
  } catch {
    return 'ignore'
  }
}

function closeQuiet(fd: number | 'ignore') {
  if (fd === 'ignore') return
  try {
    closeSync(fd)
  } catch {
    // the job has its own copy
  }
}
