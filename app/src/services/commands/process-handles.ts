// The processes that the agent started on this machine: their handles, their output, their end, and the one tree kill.
// What a handle shows, and to which session, holds for jobs on SSH hosts as well.

import { type ChildProcess, spawn } from 'node:child_process'
import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { decodeConsoleBytes } from './console-decoding.ts'

export const PROCESS_HANDLE_MAX = 200
/** Shown of a command. */
export const COMMAND_MAX_CHARS = 500
/** Bytes read from the end of a log file, and the longest window of output. */
export const OUTPUT_BUFFER_MAX = 256 * 1024
export const OUTPUT_TAIL_DEFAULT = 32 * 1024
export const OUTPUT_WAIT_MAX_MS = 120_000
export const OUTPUT_POLL_MS = 250

/** The output of a running command. Lengths count characters, as everywhere here but in files. */
export interface ShellOutputBuffer {
  readonly stdout: string
  readonly stderr: string
  /** All that was ever written; goes on growing when text is dropped. */
  readonly total: number
  /** What was cut from the front of both streams. */
  readonly dropped: number
}

/** What is asked of a process that we have started. */
export interface OwnProcess extends Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode'> {
  on(event: 'error', listener: () => void): unknown
  once(event: 'exit', listener: (code: number | null) => void): unknown
}

/** A child of ours. The marks tie it to its chat session and tell its runner that the user stopped it. */
export type ShellChild = ChildProcess & { __zolvarSessionId?: string; __zolvarStopKill?: boolean }

export interface ProcessHandleInfo {
  command?: string
  cwd?: string
  sessionId?: string | null
  detached?: boolean
  pid?: number | null
  child?: OwnProcess
  output?: ShellOutputBuffer
  logPath?: string
  errLogPath?: string
  awaitReport?: boolean
}

export interface ProcessHandleEntry {
  id: string
  pid: number | null
  command: string
  cwd: string
  sessionId: string
  detached: boolean
  startedAt: number
  child?: OwnProcess
  exited: boolean
  /** Null also when a signal ended the process. */
  exitCode: number | null
  /** The model holds only the handle, so it is told once that the job has ended. */
  awaitReport: boolean
  /** When the model learned of the end; 0 before. */
  reportedAt: number
  output?: ShellOutputBuffer
  logPath: string
  errLogPath: string
}

export interface ProcessHandle {
  id: string
  pid: number | null
  command: string
  cwd: string
  sessionId?: string
  detached: boolean
  startedAt: number
  alive: boolean
  exitCode: number | null
  hasOutput: boolean
  logPath?: string
}

export interface SettledJobReport {
  id: string
  command: string
  detached: boolean
  exitCode: number | null
  startedAt: number
  alive: false
  stdout: string
  stderr: string
  /** The job ran on the SSH host. */
  remote?: true
}

export interface HandleFailure {
  ok: false
  errorCode: string
  error: string
  hint?: string
}

/** Which process a call means; values come from the model. */
export interface HandleQuery {
  id?: unknown
  pid?: unknown
  sessionId?: unknown
}
export interface OutputQuery extends HandleQuery {
  offset?: unknown
  tailBytes?: unknown
  waitMs?: unknown
}

export interface TreeKillResult {
  killed: boolean
  alive: boolean
  reason?: string
}

const processHandles = new Map<string, ProcessHandleEntry>()
/** In tenths of a second: a conversation goes on naming jobs of earlier runs, so no later run may give one's number away. */
let lastHandleNumber = Math.floor(Date.now() / 100) % 100_000_000
export const nextHandleNumber = () => ++lastHandleNumber
/** Background jobs outlive the program, but only those of this run are in the tables. */
export const EARLIER_JOBS_ADVICE =
  '程序重启之前启动的后台任务不在列表里，但可能仍在运行：用 host_exec 按 PID 或命令行确认，不要当作已经结束。'
export const UNKNOWN_HANDLE_ADVICE = `先用 host_proc action=list 查看可用句柄（includeFinished=true 可看已结束的）。${EARLIER_JOBS_ADVICE}`
/** The shell commands that a stop of the agent ends. */
export const activeShellChildren = new Set<ShellChild>()

export const failure = (errorCode: string, error: string, hint?: string): HandleFailure => ({
  ok: false,
  errorCode,
  error,
  ...(hint && { hint }),
})

const positivePid = (value: unknown) => (Number.isFinite(Number(value)) && Number(value) > 0 ? Number(value) : null)

/** A call that names no session, and a job of none, fit everything. */
export const isOfOtherSession = (wanted: string, owner: string) => wanted !== '' && owner !== '' && wanted !== owner

/** The end of a long text, with a notice in front so that nobody takes it for the beginning. */
export function tailOf(text: string, max: number): string {
  return text.length <= max ? text : `…(前 ${text.length - max} 字符已省略)\n${text.slice(-max)}`
}

/**
 * As it is read: without colour codes. The first line keeps its indentation: " M file" and "M file" are two things to git,
 * as are two lines of Python.
 */
export const trimOutput = (text: string) =>
  stripVTControlCharacters(text)
    .trimEnd()
    .replace(/^\s*\n/, '')

// ---- The table --------------------------------------------------------------------------------------------------

export function registerProcessHandle(info: ProcessHandleInfo): ProcessHandleEntry {
  const { child } = info
  const entry: ProcessHandleEntry = {
    id: `hostproc-${nextHandleNumber()}`,
    pid: positivePid(info.pid) ?? positivePid(child?.pid),
    command: (info.command ?? '').slice(0, COMMAND_MAX_CHARS),
    cwd: info.cwd ?? '',
    sessionId: trimmed(info.sessionId),
    detached: info.detached === true,
    startedAt: Date.now(),
    ...(child && { child }),
    exited: false,
    exitCode: null,
    awaitReport: info.awaitReport === true,
    reportedAt: 0,
    ...(info.output && { output: info.output }),
    logPath: info.logPath ?? '',
    errLogPath: info.errLogPath ?? '',
  }
  child?.once('exit', (code) => {
    entry.exited = true
    entry.exitCode = code
    delete entry.child // with its pipes and listeners: the table keeps a command long after its end
  })
  child?.on('error', () => {
    entry.exited ||= !child.pid // a signal that could not be sent is an error event too
  })
  processHandles.set(entry.id, entry)
  if (processHandles.size > PROCESS_HANDLE_MAX) processHandles.delete(processHandles.keys().next().value!)
  return entry
}

/** Null for a job that this machine knows nothing of, or not when it ends. */
export function whenJobEnds(handle: unknown): Promise<void> | null {
  const { exited, child } = processHandles.get(trimmed(handle)) ?? {}
  if (exited) return Promise.resolve()
  return child ? new Promise((resolve) => void child.once('exit', () => resolve())) : null
}

/** Whether some process has this id. */
export function isPidAlive(pid: number | null | undefined): boolean {
  if (!positivePid(pid)) return false
  try {
    process.kill(pid!, 0)
    return true
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM' // it exists and belongs to somebody else
  }
}

/** Whether the process of this object has ended, by itself or by a signal. */
export function hasChildEnded(child: OwnProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null
}

function isAlive({ exited, child, pid }: ProcessHandleEntry): boolean {
  return !exited && (child ? !hasChildEnded(child) : isPidAlive(pid))
}

function exitCodeOf({ exited, exitCode, child }: ProcessHandleEntry): number | null {
  return exited ? exitCode : (child?.exitCode ?? null)
}

function publicProcessRecord(entry: ProcessHandleEntry): ProcessHandle {
  const { id, pid, command, cwd, sessionId, detached, startedAt, output, logPath } = entry
  return {
    id,
    pid,
    command,
    cwd,
    ...(sessionId && { sessionId }),
    detached,
    startedAt,
    alive: isAlive(entry),
    exitCode: exitCodeOf(entry),
    hasOutput: !!output || !!logPath,
    ...(logPath && { logPath }),
  }
}

export function listProcessHandles(query: { sessionId?: unknown; includeFinished?: unknown } = {}) {
  const session = trimmed(query.sessionId)
  const processes = [...processHandles.values()]
    .filter((entry) => !isOfOtherSession(session, entry.sessionId))
    .map(publicProcessRecord)
    .filter(({ alive }) => alive || query.includeFinished === true)
    .sort((a, b) => b.startedAt - a.startedAt)
  return { ok: true as const, count: processes.length, processes }
}

// ---- Output -----------------------------------------------------------------------------------------------------

/** The end of a file as console output, and the size of the whole file. A file that can't be read is empty. */
function readFileTailSafe(file: string, tailBytes: number): { text: string; bytes: number } {
  if (!file) return { text: '', bytes: 0 }
  let fd: number | undefined
  try {
    fd = openSync(file, 'r')
    const bytes = fstatSync(fd).size
    const buffer = Buffer.allocUnsafe(Math.min(bytes, tailBytes))
    const length = readSync(fd, buffer, 0, buffer.length, bytes - buffer.length)
    return { text: decodeConsoleBytes(buffer.subarray(0, length)), bytes }
  } catch {
    return { text: '', bytes: 0 }
  } finally {
    if (fd !== undefined) closeSync(fd)
  }
}

export interface OutputWindow {
  text: string
  /** Where the next window begins. */
  next: number
  /** Text was left out. */
  more: boolean
}

/** With an offset the window reads on from there; without one it is the end of the text. */
export function pickOutputWindow(text: string, options: { offset?: unknown; tailBytes?: unknown } = {}): OutputWindow {
  const size = Math.max(1, Number(options.tailBytes) || OUTPUT_TAIL_DEFAULT)
  const offset = Number(options.offset)
  const { length } = text
  if (!(Number.isFinite(offset) && offset >= 0)) return { text: text.slice(-size), next: length, more: length > size }
  const end = offset + size
  return { text: text.slice(offset, end), next: Math.min(length, end), more: length > end }
}

/** What a call gets to see of the two streams, and the hint that goes with it while the job runs. */
export function showOutput(written: { stdout: string; stderr: string }, { offset, tailBytes }: OutputQuery) {
  const window = { offset, tailBytes: clampNumber(tailBytes, 1024, OUTPUT_BUFFER_MAX, OUTPUT_TAIL_DEFAULT) }
  const out = pickOutputWindow(written.stdout, window)
  const err = pickOutputWindow(written.stderr, window)
  return {
    shown: {
      stdout: trimOutput(out.text),
      stderr: trimOutput(err.text),
      offset: { stdout: out.next, stderr: err.next },
      truncated: out.more || err.more,
    },
    runningHint:
      out.text || err.text
        ? '进程仍在运行，上面是到目前为止的输出。'
        : '暂无输出。长任务可能还在初始化；可用 waitMs（如 30000）等待新输出。',
  }
}

/** What the job has written so far. `bytes` grows with all new output, also when old text has been dropped. */
function readRecordSnapshot(entry: ProcessHandleEntry | null | undefined) {
  if (!entry) return { stdout: '', stderr: '', bytes: 0 }
  const { output, logPath, errLogPath } = entry
  if (output) return { stdout: output.stdout, stderr: output.stderr, bytes: output.total }
  const out = readFileTailSafe(logPath, OUTPUT_BUFFER_MAX)
  const err = readFileTailSafe(errLogPath, OUTPUT_BUFFER_MAX)
  return { stdout: out.text, stderr: err.text, bytes: out.bytes + err.bytes }
}

/** The growth alone, without the text. */
function outputSize({ output, logPath, errLogPath }: ProcessHandleEntry): number {
  return output ? output.total : sizeOf(logPath) + sizeOf(errLogPath)
}

function sizeOf(file: string): number {
  return (file && statSync(file, { throwIfNoEntry: false })?.size) || 0
}

export async function readProcessOutput(query: OutputQuery = {}) {
  const id = trimmed(query.id)
  const pid = positivePid(query.pid)
  const session = trimmed(query.sessionId)
  const entry = id
    ? processHandles.get(id)
    : pid
      ? [...processHandles.values()].find((candidate) => candidate.pid === pid)
      : undefined
  if (!entry)
    return failure(
      'PROC_NOT_FOUND',
      id ? `未找到进程句柄 ${id}` : '未找到该 PID 对应的 host_exec 进程',
      UNKNOWN_HANDLE_ADVICE,
    )
  if (isOfOtherSession(session, entry.sessionId))
    return failure('PROC_SESSION_MISMATCH', '该进程属于其它会话，拒绝读取')

  const waitMs = clampNumber(query.waitMs, 0, OUTPUT_WAIT_MAX_MS, 0)
  const waitedMs = waitMs > 0 ? await waitForOutput(entry, waitMs) : 0

  // Asked first: what a process wrote before it ended is then in the snapshot.
  const alive = isAlive(entry)
  const { shown, runningHint } = showOutput(readRecordSnapshot(entry), query)
  const exitCode = alive ? null : exitCodeOf(entry)
  if (entry.awaitReport && !alive && !entry.reportedAt) entry.reportedAt = Date.now()
  return {
    ok: true as const,
    id: entry.id,
    pid: entry.pid,
    command: entry.command,
    alive,
    exitCode,
    exited: !alive && entry.exited,
    ...shown,
    waitedMs,
    hint: alive ? runningHint : `进程已结束（exitCode=${exitCode ?? '未知'}）。`,
  }
}

/** Until the job writes something, ends, or the time is over. Returns how long that took. */
async function waitForOutput(entry: ProcessHandleEntry, waitMs: number): Promise<number> {
  const start = Date.now()
  const before = outputSize(entry)
  while (Date.now() - start < waitMs) {
    await sleep(OUTPUT_POLL_MS)
    if (!isAlive(entry)) break
    if (outputSize(entry) > before) {
      await sleep(OUTPUT_POLL_MS) // an end that follows the last output is seen too
      break
    }
  }
  return Math.min(waitMs, Date.now() - start)
}

/** Each end of a background job is handed out once. A named session gets only its own jobs. */
export function takeSettledReports(query: { sessionId?: unknown; tailBytes?: unknown; limit?: unknown } = {}) {
  const session = trimmed(query.sessionId)
  const tailBytes = clampNumber(query.tailBytes, 256, OUTPUT_BUFFER_MAX, 1200)
  const jobs = [...processHandles.values()]
    .filter(
      (entry) =>
        entry.awaitReport &&
        !entry.reportedAt &&
        (!session || entry.sessionId === session) &&
        (entry.pid || entry.child) && // else it never really started
        !isAlive(entry),
    )
    .sort((a, b) => a.startedAt - b.startedAt)
    .slice(0, clampNumber(query.limit, 1, 8, 4))
    .map((entry): SettledJobReport => {
      const { id, command, detached, startedAt } = entry
      const { stdout, stderr } = readRecordSnapshot(entry)
      entry.reportedAt = Date.now()
      return {
        id,
        command,
        detached,
        exitCode: exitCodeOf(entry),
        startedAt,
        alive: false,
        stdout: trimOutput(pickOutputWindow(stdout, { tailBytes }).text),
        stderr: trimOutput(pickOutputWindow(stderr, { tailBytes }).text),
      }
    })
  return { ok: true as const, count: jobs.length, jobs }
}

// ---- Ending processes -------------------------------------------------------------------------------------------

/**
 * Ends a process and all that it started. Our children lead a process group of their own on POSIX systems, and its
 * number stays theirs while any member lives; a process that leads none is signalled alone.
 */
export async function terminateTree(
  pid: number | null | undefined,
  { child, exited = false }: { child?: OwnProcess; exited?: boolean } = {},
): Promise<TreeKillResult> {
  if (!positivePid(pid)) return { killed: false, alive: false, reason: '无有效 PID' }
  // The system may have given the number of an ended child to a stranger.
  if (exited || (child && hasChildEnded(child)) || !isPidAlive(pid))
    return { killed: false, alive: false, reason: '进程已结束' }
  if (process.platform === 'win32') {
    if (!(await runTaskkill(pid!)) && isStillThere(pid!, child)) signal(pid!, 'SIGKILL')
    await sleep(200)
  } else {
    const isGroup = signal(-pid!, 'SIGTERM')
    if (!isGroup) signal(pid!, 'SIGTERM')
    await sleep(400)
    if (isGroup) signal(-pid!, 'SIGKILL')
    else if (isStillThere(pid!, child)) signal(pid!, 'SIGKILL')
    await sleep(150)
  }
  const alive = isStillThere(pid!, child)
  return { killed: true, alive, ...(alive && { reason: '发送结束信号后仍在运行' }) }
}

const isStillThere = (pid: number, child?: OwnProcess) => !(child && hasChildEnded(child)) && isPidAlive(pid)

function signal(target: number, name: NodeJS.Signals): boolean {
  try {
    return process.kill(target, name)
  } catch {
    return false // already gone
  }
}

function runTaskkill(pid: number): Promise<boolean> {
  return new Promise((resolve) => {
    const killer = spawn('taskkill', ['/PID', String(pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' })
    killer.once('close', (code) => resolve(code === 0))
    killer.once('error', () => resolve(false))
  })
}

async function killProcessTree(entry: ProcessHandleEntry): Promise<TreeKillResult> {
  if (entry.exited) return { killed: false, alive: false, reason: '进程已结束' }
  const result = await terminateTree(entry.pid, entry)
  if (entry.pid && !result.alive) entry.exited = true
  return result
}

/** Only processes of the table: a number that no entry holds is never signalled. */
export async function killProcessHandle(query: HandleQuery = {}) {
  const id = trimmed(query.id)
  const pid = positivePid(query.pid)
  const session = trimmed(query.sessionId)
  let targets: ProcessHandleEntry[]
  if (id) {
    const entry = processHandles.get(id)
    if (!entry) return failure('PROC_NOT_FOUND', `未找到进程句柄 ${id}`, UNKNOWN_HANDLE_ADVICE)
    if (isOfOtherSession(session, entry.sessionId))
      return failure('PROC_SESSION_MISMATCH', '该进程属于其它会话，拒绝结束')
    targets = [entry]
  } else if (pid) {
    targets = [...processHandles.values()].filter(
      (entry) => entry.pid === pid && !isOfOtherSession(session, entry.sessionId),
    )
    if (targets.length === 0)
      return failure(
        'PROC_NOT_FOUND',
        '该 PID 不是由 host_exec 启动，拒绝结束（只能结束本会话登记的进程）',
        UNKNOWN_HANDLE_ADVICE,
      )
  } else return failure('PROC_ID_REQUIRED', '需提供 id 或 pid')

  const killed: ({ id: string; pid: number | null } & TreeKillResult)[] = []
  for (const entry of targets) {
    killed.push({ id: entry.id, pid: entry.pid, ...(await killProcessTree(entry)) })
    processHandles.delete(entry.id)
  }
  return { ok: true as const, killed }
}

/** Stops the shell commands of one session, or of all when none is named. Completes when they have ended. */
export async function killActiveShellChildren({ sessionId }: { sessionId?: string | null } = {}): Promise<void> {
  const session = trimmed(sessionId)
  const children = [...activeShellChildren].filter((child) => !session || child.__zolvarSessionId === session)
  for (const child of children) {
    child.__zolvarStopKill = true
    activeShellChildren.delete(child)
  }
  await Promise.all(children.map((child) => terminateTree(child.pid, { child })))
}

/**
 * Where to start a process. A missing folder is found out before the start: the system would report it as a missing
 * program.
 */
export function resolveSpawnCwd(rawCwd?: string | null): string {
  const cwd = trimmed(rawCwd) ? rawCwd! : homedir()
  let isDirectory = false
  try {
    isDirectory = statSync(cwd).isDirectory()
  } catch {
    // missing or unreadable: refused below
  }
  if (isDirectory) return cwd
  throw codedError('CWD_NOT_FOUND', `cwd 不是本机存在的目录：${cwd}`, {
    retryable: false,
    cwd,
    suggestedFix:
      'SSH 会话的远端路径不能当本机 cwd。用 host_exec 的 cwd 指到本机真实存在的目录（工作区根即可），不要在同一个不存在的路径上重复重试。',
  })
}
