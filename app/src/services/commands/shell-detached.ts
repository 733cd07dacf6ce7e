// Starts background jobs on this machine: they write to log files, outlive the application, and are known by a handle.
import { type ChildProcess, spawn } from 'node:child_process'
import { closeSync, openSync, rmSync } from 'node:fs'
import { devNull } from 'node:os'
import { join } from 'node:path'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'
import { registerProcessHandle, resolveSpawnCwd } from './process-handles.ts'
import { attachExecSettlement } from './shell-runner.ts'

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
  { cwd: rawCwd, logPath, errLogPath }: JobOptions & JobLogs,
): Promise<DetachedStart & { child?: ChildProcess }> {
  const cwd = resolveSpawnCwd(rawCwd)
  const text = command.trim()
  if (!text) throw new Error('command 为空')
  const simple = parseSimpleCommand(text)
  if (!simple && process.platform === 'win32') return startThroughPowerShell(text, cwd, { logPath, errLogPath })

  const { exe, args } = simple ?? { exe: '/bin/sh', args: ['-c', text] }
  const out = openAppendFd(logPath)
  const err = openAppendFd(errLogPath)
  let child: ChildProcess
  try {
    child = spawn(exe, args, { cwd, detached: true, windowsHide: true, stdio: ['ignore', out, err] })
    await new Promise((resolve, reject) => {
      child.once('spawn', resolve)
      child.once('error', reject)
    })
  } finally {
    closeQuiet(out)
    closeQuiet(err)
  }
  child.unref()
  const { pid } = child
  return { code: 0, stdout: startedNotice(pid), stderr: '', cwd, detached: true, pid, child }
}

const SHELL_METACHAR_RE = /[|&;<>^`%\r\n]/

/** One program and its arguments, or null when the text needs a shell. There is no escape character. */
export function parseSimpleCommand(command: string): { exe: string; args: string[] } | null {
  const text = command.trim()
  if (SHELL_METACHAR_RE.test(text) || /^\w+=/.test(text)) return null // `PORT=1 serve` sets a variable first
  const first = /^(?:"([^"]+)"|'([^']+)'|(\S+))(?=\s|$)/.exec(text)
  if (!first) return null
  const args = text.slice(first[0].length).matchAll(/"([^"]*)"|'([^']*)'|(\S+)/g)
  return { exe: wordOf(first), args: Array.from(args, wordOf) }
}

const wordOf = ([, double, single, bare]: RegExpExecArray) => double ?? single ?? bare ?? ''

/** A text that PowerShell takes as it is. To PowerShell the typographic single quotes are quotes too. */
export function psSingleQuote(text: string): string {
  return `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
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

/** The job is known by its number only, so its exit code stays unknown. */
async function startThroughPowerShell(command: string, cwd: string, logs: JobLogs): Promise<DetachedStart> {
  for (const file of [logs.logPath, logs.errLogPath]) rmSync(file, { force: true })
  // Without a pair of quotes of its own the command would lose its first and its last quote.
  const script =
    `$p = Start-Process -FilePath 'cmd.exe' -ArgumentList '/s','/c',${psSingleQuote(`"${command}"`)}` +
    ` -WorkingDirectory ${psSingleQuote(cwd)} -WindowStyle Hidden` +
    ` -RedirectStandardOutput ${psSingleQuote(logs.logPath)} -RedirectStandardError ${psSingleQuote(logs.errLogPath)}` +
    ' -PassThru; if ($p) { $p.Id }'
  const starter = spawn('powershell.exe', ['-NoProfile', '-Command', script], {
    cwd,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  // The job may inherit the starter's pipes, so their end can't be waited for.
  const { code, stdout, stderr } = await attachExecSettlement(
    { out: starter.stdout, err: starter.stderr, life: starter },
    { accumulate: true },
  )
  const pid = Number.parseInt(stdout.trim(), 10) || undefined
  if (code !== 0 && !pid) throw new Error(stderr.trim() || `detached 启动失败 (code ${code})`)
  return { code: 0, stdout: startedNotice(pid), stderr: stderr.trim(), cwd, detached: true, ...(pid && { pid }) }
}
