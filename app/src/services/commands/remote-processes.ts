// Background jobs on SSH hosts: how they are started there, followed, waited for and ended.

import { setTimeout as sleep } from 'node:timers/promises'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import {
  COMMAND_MAX_CHARS,
  failure,
  type HandleFailure,
  type HandleQuery,
  isOfOtherSession,
  nextHandleNumber,
  OUTPUT_BUFFER_MAX,
  OUTPUT_POLL_MS,
  OUTPUT_TAIL_DEFAULT,
  OUTPUT_WAIT_MAX_MS,
  type OutputQuery,
  PROCESS_HANDLE_MAX,
  type ProcessHandle,
  type SettledJobReport,
  showOutput,
  trimOutput,
  UNKNOWN_HANDLE_ADVICE,
} from './process-handles.ts'
import { clampExecTimeoutMs } from './shell-runner.ts'

const SCRIPT_TIMEOUT_MS = 20_000
/** Where somebody else has it, the user's number follows. */
export const LOG_DIR = '/tmp/zolvar-host-proc'

interface RemoteProcessHandleEntry {
  id: string
  /** On hosts that have `setsid` it is the job's process group as well. */
  pid: number
  /** Where it runs: numbers and paths of one host mean nothing on another. */
  host: string
  /** Of the host, or of the container that it is: after the next start its numbers are other processes. */
  boot: string
  command: string
  cwd: string
  sessionId: string
  startedAt: number
  logPath: string
  errLogPath: string
  /** Holds the exit status once the command has finished; a killed job leaves none. */
  statusPath: string
  exited: boolean
  /** When the model learned of the end; 0 before. */
  reportedAt: number
}

/** The session of the workspace that the job's chat session works on. */
interface OnHost {
  ssh: SshSession
}

export interface RemoteStart {
  id: string
  /** Null: nothing was started. */
  pid: number | null
  logPath: string
  errLogPath: string
  statusPath: string
  code: number
  stderr: string
}

const remoteHandles = new Map<string, RemoteProcessHandleEntry>()

/** Empty while the session is not connected. */
function hostOf(ssh: SshSession): string {
  const { username, host, hostname, port } = ssh.status()
  return host ? `${username}@${hostname || host}:${port}` : ''
}

/** The jobs on this host, oldest first. A session may move to a workspace on another host. */
function entriesOn(ssh: SshSession): RemoteProcessHandleEntry[] {
  const host = hostOf(ssh)
  return [...remoteHandles.values()].filter((entry) => !host || !entry.host || entry.host === host)
}

function findHandle(ssh: SshSession, query: HandleQuery): RemoteProcessHandleEntry | HandleFailure {
  const id = trimmed(query.id)
  const pid = Number(query.pid)
  const session = trimmed(query.sessionId)
  if (id) {
    const entry = entriesOn(ssh).find((candidate) => candidate.id === id)
    if (!entry) return failure('PROC_NOT_FOUND', `未找到远端进程句柄 ${id}`, UNKNOWN_HANDLE_ADVICE)
    if (isOfOtherSession(session, entry.sessionId))
      return failure('PROC_SESSION_MISMATCH', '该进程属于其它会话，拒绝操作')
    return entry
  }
  if (!(Number.isFinite(pid) && pid > 0)) return failure('PROC_ID_REQUIRED', '需提供 id 或 pid')
  return (
    entriesOn(ssh).find((entry) => entry.pid === pid && !isOfOtherSession(session, entry.sessionId)) ??
    failure(
      'PROC_NOT_FOUND',
      '该 PID 不是由 host_exec 启动，拒绝操作（只能操作本会话登记的远端进程）',
      UNKNOWN_HANDLE_ADVICE,
    )
  )
}

// ---- Starting ---------------------------------------------------------------------------------------------------

export async function startRemoteDetached(
  job: OnHost & { command: string; cwd?: string | null; sessionId?: string | null; timeoutMs?: unknown },
): Promise<RemoteStart> {
  const n = nextHandleNumber()
  const name = `bg-${Date.now()}-${n}`
  const timeoutMs = Math.min(30_000, Number(job.timeoutMs) || 15_000)
  const { code, stdout, stderr } = await job.ssh.exec(buildStartScript(job.command, name), job.cwd || null, timeoutMs)
  const [, number, boot = '', dir = LOG_DIR] = STARTED.exec(stdout.trim()) ?? []
  const pid = Number(number) || null
  const base = `${dir}/${name}`
  const files = { logPath: `${base}.out.log`, errLogPath: `${base}.err.log`, statusPath: `${base}.status` }
  const id = `sshproc-${n}`
  if (pid) {
    remoteHandles.set(id, {
      id,
      pid,
      host: hostOf(job.ssh),
      boot,
      command: job.command.slice(0, COMMAND_MAX_CHARS),
      cwd: job.cwd ?? '',
      sessionId: trimmed(job.sessionId),
      startedAt: Date.now(),
      ...files,
      exited: false,
      reportedAt: 0,
    })
    if (remoteHandles.size > PROCESS_HANDLE_MAX) remoteHandles.delete(remoteHandles.keys().next().value!)
  }
  return { id, pid, ...files, code: code ?? 0, stderr }
}

/** The number of the job, the start of its host, and the folder of its files. */
const STARTED = /^(\d+) (\S*) (\/.+)$/
export const BOOT_ID = '/proc/sys/kernel/random/boot_id'
/** Prints nothing on systems without `/proc`. */
const THIS_BOOT = `this_boot() { printf %s "$(cat ${BOOT_ID} 2>/dev/null)$(readlink /proc/self/ns/pid)"; }`

/**
 * All users of the host share its `/tmp`. In a folder of somebody else, or behind a link, our files could be read,
 * replaced or refused. Once `find` has seen a folder of ours, nobody else can put another thing in its place.
 */
const FIND_DIR = `for zolvar_dir in ${LOG_DIR} ${LOG_DIR}-$EUID; do
  mkdir -p -m 700 "$zolvar_dir" && [ "$(find "$zolvar_dir" -prune -type d -user $EUID)" ] && chmod 700 "$zolvar_dir" && break
  zolvar_dir=
done
if [ ! "$zolvar_dir" ]; then echo '${LOG_DIR} 不属于当前用户，无法写入后台日志' >&2; exit 1; fi`

function buildStartScript(command: string, name: string): string {
  // A subshell: an `exit` in the command ends only that, and the status is still written.
  const inner = `${shellQuoteSingle(`(\n${command}\n)\necho $? > `)}"$zolvar_job.status"`
  const run = `bash -c ${inner} </dev/null >"$zolvar_job.out.log" 2>"$zolvar_job.err.log" &`
  // Without `setsid`, job control gives the job its process group.
  return `${FIND_DIR}
zolvar_job=$zolvar_dir/${name}
: >"$zolvar_job.out.log" && : >"$zolvar_job.err.log" || exit 1
if command -v setsid >/dev/null 2>&1; then setsid ${run} else set -m; ${run} fi
${THIS_BOOT}
echo "$! $(this_boot) $zolvar_dir"`
}

// ---- Liveness, logs and exit status -----------------------------------------------------------------------------

/** A job lives while its process group does, which its descendants may hold open. */
const isAliveTest = ({ pid, boot }: RemoteProcessHandleEntry) =>
  `[ "$(this_boot)" = ${shellQuoteSingle(boot)} ] && { kill -0 -${pid} 2>/dev/null || kill -0 ${pid} 2>/dev/null; } && is_running ${pid}`

/**
 * In many containers nobody collects processes that have ended, and they keep their numbers for ever. This asks for a
 * member of the group that still runs, beginning with its leader. Systems without `/proc` don't have that trouble.
 */
const IS_RUNNING = `${THIS_BOOT}
is_running() {
  [ -r /proc/self/stat ] || return 0
  local group=$1 file stat
  for file in "/proc/$group/stat" /proc/[0-9]*/stat; do
    stat=
    { IFS= read -r -d '' stat <"$file"; } 2>/dev/null
    set -- \${stat##*) }
    if [ "$3" = "$group" ] && [ "$1" != Z ] && [ "$1" != X ]; then return 0; fi
  done
  return 1
}
`

/** One script for all. A process without an answer is not in the map: a broken connection ends no job. */
async function probeAlive(ssh: SshSession, entries: RemoteProcessHandleEntry[]) {
  const alive = new Map<RemoteProcessHandleEntry | undefined, boolean>()
  if (entries.length === 0) return alive
  const script = entries
    .map((entry, at) => `if ${isAliveTest(entry)}; then echo '${at}:1'; else echo '${at}:0'; fi`)
    .join('; ')
  try {
    const { stdout } = await ssh.exec(IS_RUNNING + script, null, SCRIPT_TIMEOUT_MS)
    for (const line of stdout.split('\n')) {
      const answer = /^(\d+):([01])$/.exec(line.trim())
      if (answer) alive.set(entries[Number(answer[1])], answer[2] === '1')
    }
  } catch {
    // nothing is known
  }
  return alive
}

/** Marks those that are gone. */
async function updateExited(ssh: SshSession, entries: RemoteProcessHandleEntry[]): Promise<void> {
  const running = entries.filter(({ exited }) => !exited)
  const alive = await probeAlive(ssh, running)
  for (const entry of running) if (alive.get(entry) === false) entry.exited = true
}

async function isAlive(ssh: SshSession, entry: RemoteProcessHandleEntry): Promise<boolean> {
  await updateExited(ssh, [entry])
  return !entry.exited
}

interface LogTail {
  text: string
  /** Length of the text in bytes, and the size of the whole log. */
  length: number
  bytes: number
  readable: boolean
}

async function readLogTail(ssh: SshSession, path: string, maxBytes = OUTPUT_BUFFER_MAX): Promise<LogTail> {
  try {
    const { size } = await ssh.sftpStat(path)
    if (!size) return { text: '', length: 0, bytes: 0, readable: true }
    const { buf } = await ssh.sftpReadFile(path, maxBytes, Math.max(0, size - maxBytes))
    const tail = buf.subarray(0, maxBytes)
    return { text: tail.toString('utf8'), length: tail.length, bytes: size, readable: true }
  } catch {
    return { text: '', length: 0, bytes: 0, readable: false }
  }
}

async function readRemoteExitCode(ssh: SshSession, { statusPath }: RemoteProcessHandleEntry): Promise<number | null> {
  try {
    const { buf } = await ssh.sftpReadFile(statusPath, 32)
    const code = Number.parseInt(buf.toString('utf8').trim(), 10)
    return Number.isNaN(code) ? null : code
  } catch {
    return null // a job that was killed leaves no status
  }
}

async function readLogs(ssh: SshSession, { logPath, errLogPath }: RemoteProcessHandleEntry, maxBytes?: number) {
  const [out, err] = await Promise.all([readLogTail(ssh, logPath, maxBytes), readLogTail(ssh, errLogPath, maxBytes)])
  return { out, err, bytes: out.bytes + err.bytes, unreadable: !out.readable || !err.readable }
}

// ---- What the model does with handles ---------------------------------------------------------------------------

export async function listRemoteProcesses({
  ssh,
  sessionId,
  includeFinished,
}: OnHost & { sessionId?: unknown; includeFinished?: unknown }) {
  const session = trimmed(sessionId)
  const entries = entriesOn(ssh).filter((entry) => !isOfOtherSession(session, entry.sessionId))
  await updateExited(ssh, entries)
  const processes = entries
    .filter(({ exited }) => !exited || includeFinished === true)
    .sort((a, b) => b.startedAt - a.startedAt)
    .map((entry): ProcessHandle & { remote: true } => ({
      id: entry.id,
      pid: entry.pid,
      command: entry.command,
      cwd: entry.cwd,
      ...(entry.sessionId && { sessionId: entry.sessionId }),
      detached: true,
      startedAt: entry.startedAt,
      alive: !entry.exited,
      exitCode: null,
      hasOutput: true,
      logPath: entry.logPath,
      remote: true,
    }))
  return { ok: true as const, count: processes.length, processes, remote: true as const }
}

export async function readRemoteOutput({ ssh, ...query }: OnHost & OutputQuery) {
  const entry = findHandle(ssh, query)
  if ('ok' in entry) return entry
  const waitMs = clampNumber(query.waitMs, 0, OUTPUT_WAIT_MAX_MS, 0)
  const waitedMs = waitMs > 0 ? await waitForOutput(ssh, entry, waitMs) : 0

  // Asked first: what the job wrote before it ended is then in its logs.
  const alive = await isAlive(ssh, entry)
  const logs = await readLogs(ssh, entry)
  const { shown, runningHint } = showOutput({ stdout: logs.out.text, stderr: logs.err.text }, query)
  const { logPath } = entry
  return {
    ...(await describeJob(ssh, entry, alive)),
    ...shown,
    outputUnreadable: logs.unreadable,
    waitedMs,
    hint: logs.unreadable
      ? `这次读不到日志（SFTP 被禁、连接抖动，或主机重启后日志已不在），不代表进程没输出${alive ? '' : '，也不代表它成功了'}：稍后用 host_proc action=output 再读，或 fs_read_file ${logPath}。`
      : alive
        ? runningHint
        : `远端进程已结束；完整日志在 ${logPath}（可 fs_read_file）。`,
  }
}

/** The caller hands this very answer to the model, which so learns of an end. */
async function describeJob(ssh: SshSession, entry: RemoteProcessHandleEntry, alive: boolean) {
  const exitCode = alive ? null : await readRemoteExitCode(ssh, entry)
  if (!alive) entry.reportedAt ||= Date.now()
  const { id, pid, command, logPath } = entry
  return { ok: true as const, id, pid, command, alive, exitCode, exited: !alive, logPath, remote: true as const }
}

/** Until the logs grow, the job ends, or the time is over. Returns how long that took. */
async function waitForOutput(ssh: SshSession, entry: RemoteProcessHandleEntry, waitMs: number): Promise<number> {
  const start = Date.now()
  const sizeOf = (path: string) => ssh.sftpStat(path).then(({ size }) => size || 0)
  const size = () =>
    Promise.all([sizeOf(entry.logPath), sizeOf(entry.errLogPath)]).then(
      ([out, err]) => out + err,
      () => 0,
    )
  const before = await size()
  while (Date.now() - start < waitMs) {
    await sleep(OUTPUT_POLL_MS)
    if ((await size()) > before || !(await isAlive(ssh, entry))) break
  }
  return Math.min(waitMs, Date.now() - start)
}

/** Returns at the end of the job or of the window. The waiting is done on the host, in one script. */
export async function waitRemoteProcess({
  ssh,
  ...query
}: OnHost & HandleQuery & { waitMs?: unknown; tailBytes?: unknown; signal?: AbortSignal | null }) {
  const start = Date.now()
  const entry = findHandle(ssh, query)
  if ('ok' in entry) return entry
  const windowMs = clampExecTimeoutMs(query.waitMs)
  const tailBytes = clampNumber(query.tailBytes, 1024, OUTPUT_BUFFER_MAX, OUTPUT_TAIL_DEFAULT)

  if (!entry.exited) {
    const answer = await ssh
      .exec(buildWaitScript(entry, windowMs), null, windowMs + 15_000, { signal: query.signal })
      .then(
        ({ stdout }) => stdout.trim(),
        () => undefined,
      )
    if (answer === 'DEAD') entry.exited = true
    if (!answer) await updateExited(ssh, [entry])
  }
  const alive = !entry.exited
  const { out, err, unreadable } = await readLogs(ssh, entry, tailBytes)
  const droppedChars = Math.max(0, out.bytes - out.length)
  return {
    ...(await describeJob(ssh, entry, alive)),
    stdout: trimOutput(out.text),
    stderr: trimOutput(err.text),
    truncated: droppedChars > 0,
    droppedChars,
    outputUnreadable: unreadable,
    waitedMs: Date.now() - start,
  }
}

function buildWaitScript(entry: RemoteProcessHandleEntry, windowMs: number): string {
  const seconds = Math.max(1, Math.ceil(windowMs / 1000))
  return [
    IS_RUNNING,
    `end=$(( $(date +%s) + ${seconds} ))`,
    `while ${isAliveTest(entry)}; do`,
    '  if [ "$(date +%s)" -ge "$end" ]; then echo ALIVE; exit 0; fi',
    '  sleep 0.5',
    'done',
    'echo DEAD',
  ].join('\n')
}

export async function killRemoteProcess({ ssh, ...query }: OnHost & HandleQuery) {
  const entry = findHandle(ssh, query)
  if ('ok' in entry) return entry
  const { id, pid } = entry
  // The host may have given the number of an ended job to another process.
  if (await isAlive(ssh, entry)) {
    const send = (name: string) => `kill -${name} -${pid} 2>/dev/null || kill -${name} ${pid} 2>/dev/null`
    const script =
      `${IS_RUNNING}${send('TERM')}; sleep 0.4; ${send('KILL')}; sleep 0.2; ` +
      `if ${isAliveTest(entry)}; then echo ALIVE; else echo DEAD; fi`
    try {
      const { stdout } = await ssh.exec(script, null, SCRIPT_TIMEOUT_MS)
      if (stdout.trim() === 'DEAD') entry.exited = true
    } catch (error) {
      return failure('PROC_KILL_FAILED', `结束远端进程失败：${(error as Error).message}`)
    }
  }
  const alive = !entry.exited
  return {
    ok: true as const,
    remote: true as const,
    killed: [{ id, pid, killed: true, alive, ...(alive && { reason: '发送结束信号后仍在运行' }) }],
  }
}

/** Each end of a background job is handed out once. A named session gets only its own jobs. */
export async function takeSettledRemoteReports({
  ssh,
  ...query
}: OnHost & { sessionId?: unknown; tailBytes?: unknown; limit?: unknown }) {
  const session = trimmed(query.sessionId)
  const tailBytes = clampNumber(query.tailBytes, 256, OUTPUT_BUFFER_MAX, 1200)
  const candidates = entriesOn(ssh).filter((entry) => !entry.reportedAt && (!session || entry.sessionId === session))
  await updateExited(ssh, candidates)
  const settled = candidates
    .filter(({ exited, reportedAt }) => exited && !reportedAt) // another call may have taken it meanwhile
    .sort((a, b) => a.startedAt - b.startedAt)
    .slice(0, clampNumber(query.limit, 1, 8, 4))
  for (const entry of settled) entry.reportedAt = Date.now()
  const jobs = await Promise.all(
    settled.map(async (entry): Promise<SettledJobReport> => {
      const [{ out, err }, exitCode] = await Promise.all([
        readLogs(ssh, entry, tailBytes),
        readRemoteExitCode(ssh, entry),
      ])
      return {
        id: entry.id,
        command: entry.command,
        detached: true,
        exitCode,
        startedAt: entry.startedAt,
        alive: false,
        stdout: trimOutput(out.text),
        stderr: trimOutput(err.text),
        remote: true,
      }
    }),
  )
  return { ok: true as const, count: jobs.length, jobs, remote: true as const }
}
