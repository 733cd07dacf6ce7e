// The gateway's host.* methods: shell commands and background jobs on this machine or the session's SSH host, opening
// web addresses, printing images.

import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { isAbsolute, join, resolve } from 'node:path'
import { isDeepStrictEqual, stripVTControlCharacters } from 'node:util'
import { codedError } from '../../foundation/base/coded-error.ts'
import { privateTempDir } from '../../foundation/base/private-temp-dir.ts'
import { withSlashes } from '../../foundation/base/slashes.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { getRunAbortSignal } from '../../foundation/core-client/run-cancel.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../foundation/settings/read-limits.ts'
import {
  annotateLocalPathMiss,
  expandTilde,
  isLocalFlag,
  normalizeFilePathInput,
  procHandleScope,
  splitHostLocalRef,
} from '../../foundation/workspace/host-local.ts'
import { WORKTREES_DIR } from '../../foundation/workspace/own-folder.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { isForeignPosixPath } from '../../foundation/workspace/target.ts'
import { openExternalUrl } from '../../services/commands/open-url.ts'
import { assertPrintable, printImage } from '../../services/commands/print-image.ts'
import {
  EARLIER_JOBS_ADVICE,
  type HandleFailure,
  killProcessHandle,
  listProcessHandles,
  type OutputQuery,
  readProcessOutput,
  takeSettledReports,
} from '../../services/commands/process-handles.ts'
import {
  killRemoteProcess,
  listRemoteProcesses,
  readRemoteOutput,
  startRemoteDetached,
  takeSettledRemoteReports,
  waitRemoteProcess,
} from '../../services/commands/remote-processes.ts'
import { runShellDetached } from '../../services/commands/shell-detached.ts'
import {
  clampExecTimeoutMs,
  movedToBackgroundHint,
  runShell,
  shellStopFailure,
} from '../../services/commands/shell-runner.ts'
import { assertCmdRunsAll } from '../../services/commands/windows-command.ts'
import type { RemoteFs } from '../../services/files/remote-fs.ts'
import { hostStopFailure, STOP_UNCONFIRMED } from '../../services/ssh/ssh-exec.ts'
import type { SshSession } from '../../services/ssh/ssh-session-manager.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { decideLocalCommand, decideRemoteCommand } from '../sandbox/command-check.ts'
import { guardOrThrow } from '../sandbox/guard.ts'
import { DEFAULT_SANDBOX_MODE, type SandboxMode } from '../sandbox/sandbox-policy.ts'
import { validateShellCommand } from '../sandbox/shell-policy.ts'

export interface ExecParams {
  command: string
  /** May carry the `local:` marker. */
  cwd?: string | null
  local?: unknown
  timeoutMs?: unknown
  /** How long to wait before the command goes on in the background. */
  waitMs?: unknown
  keepOnTimeout?: unknown
  detached?: unknown
  /** For callers that take the file away: see `RunShellOptions`. */
  keepWholeOutput?: boolean
  runId?: string
  sessionId?: string | null
}

/** A command that may run, and the folder that it runs in. */
type AllowedCommand = ExecParams & { cwd: string | null; sessionId: string | null }

/** Which fields are there depends on how the command ended, or didn't. */
export interface ExecResult {
  code: number | null
  stdout: string
  stderr: string
  cwd?: string
  remote?: true
  detached?: true
  truncated?: boolean
  droppedChars?: number
  outputPath?: string
  behindStillHoldingStdio?: true
  timedOut?: true
  stillRunning?: true
  pid?: number | null
  handle?: string
  waitedMs?: number
  logPath?: string
  outputUnreadable?: true
  /** A warning: the outcome is not known. */
  errorCode?: string
  hint?: string
}

export interface ReportQuery {
  sessionId?: string | null
  tailBytes?: unknown
  limit?: unknown
}

/** What a remote wait looks at once, so that a lost connection is noticed soon. */
const REMOTE_WAIT_SLICE_MS = 5000

/** Jest's other option for this, `--testPathIgnorePatterns`, would replace what it leaves out by itself. */
const COPIES_HINT =
  `输出里有 ${WORKTREES_DIR} 下的文件：那是等待用户审核的副本，不是项目本身。若是测试或检查误扫了它们，重跑时在命令末尾排除（npm test 后先加 --）：` +
  "Jest 加 --modulePathIgnorePatterns=/.zolvar/，Vitest 加 --exclude '.zolvar/**'，" +
  "ESLint 加 --ignore-pattern .zolvar，Prettier 加 '!.zolvar'。"

/** Test runners and linters look into the copies of the workers too. */
function withCopiesHint(result: ExecResult, command: string, cwd: string | null): ExecResult {
  const namesCopies = (text: string) => withSlashes(text).includes(`${WORKTREES_DIR}/`)
  const { code, stdout, stderr, hint = '' } = result
  const mayHaveFailed = code || command.includes('|') // the code of `npm test | tail` is that of `tail`
  if (!mayHaveFailed || !namesCopies(stdout + stderr) || namesCopies(`${command} ${cwd}/`)) return result
  return { ...result, hint: hint + COPIES_HINT }
}

const isWindow = (waitMs: unknown) => Number.isFinite(Number(waitMs)) && Number(waitMs) > 0

const remoteWorkDir = (path: string, remoteFs: RemoteFs) =>
  path.trim() ? remoteFs.resolve(path, remoteFs.root) : remoteFs.root

export function createHostHandlers(deps: RpcHandlerDeps) {
  const { ctx } = deps

  function assertShellEnabled() {
    deps.assertHostEnabled()
    if (!ctx.getPermissions().shellExec) throw codedError('SHELL_DISABLED', 'Shell 执行未授权')
  }

  const sessionOf = (sessionId?: string | null) => sessionId || deps.getActiveCallSessionId()
  const worksOnHost = () => deps.resolveCallWorkspaceTarget()?.kind === 'ssh'

  // ---- Commands ----------------------------------------------------------------------------------------------------

  async function exec(params: ExecParams): Promise<ExecResult> {
    assertShellEnabled()
    const { command, runId } = params
    if (!command || typeof command !== 'string') throw codedError('INVALID_COMMAND', 'command 必填')
    const check = validateShellCommand(command)
    if (!check.ok) throw codedError(check.code || 'SHELL_POLICY_BLOCKED', check.message || '命令被安全策略拒绝')
    const signal = runId ? getRunAbortSignal(runId) : null
    const { local, path } = splitHostLocalRef(params.cwd ?? '')
    const askedForThisMachine = local || isLocalFlag(params.local)
    const remoteFs = askedForThisMachine ? null : deps.getRemoteFs()
    // The line may drop until the command starts. The session waits for it to come back; looking for one then fails.
    const ssh = remoteFs && deps.requireSshForCall()
    if (!ssh && process.platform === 'win32') assertCmdRunsAll(command)
    const cwd = remoteFs ? remoteWorkDir(path, remoteFs) : localWorkDir(path, askedForThisMachine)
    const sessionId = sessionOf(params.sessionId)
    if (await guardShell(command, cwd, sessionId, ssh)) deps.turnUndo.noteWriteOutside(sessionId)
    const allowed = { ...params, cwd, sessionId }
    return deps.runAsCommandOfTurn(sessionId, command, async () => {
      if (signal?.aborted) throw shellStopFailure() // the user may have taken a while to answer
      const result = await (ssh ? execOnHost(ssh, allowed, signal).catch(tellOfStop) : execHere(allowed, signal))
      return withCopiesHint(result, command, cwd)
    })

    /** The run has ended with the stop, so nobody reads what becomes of its commands. */
    function tellOfStop(error: unknown): never {
      if (codeOf(error) === STOP_UNCONFIRMED)
        ctx.publish('host.stop_unconfirmed', { message: messageOf(error), command })
      throw error
    }
  }

  /** The one way to the sandbox. A command that can't be judged doesn't run. Tells whether it writes outside. */
  async function guardShell(command: string, workDir: string | null, sessionId: string | null, ssh: SshSession | null) {
    const { sandbox } = deps
    const remote = ssh !== null
    const there = remote ? deps.remoteSandboxScope() : null
    function decide(mode?: SandboxMode) {
      // Without a working folder a command of this machine runs in the home folder.
      const context = sandbox.context({ cwd: workDir ?? homedir(), remote: there, mode })
      return ssh ? decideRemoteCommand(command, { ...context, remote }, ssh) : decideLocalCommand(command, context)
    }
    let decision = await decide()
    while (decision.action !== 'allow') {
      const { path = '' } = decision
      await guardOrThrow(sandbox, decision, { tool: 'host_exec', sessionId, path, remote, act: command })
      // Others may have turned a link elsewhere while the user was asked.
      const now = await decide()
      if (isDeepStrictEqual(now, decision)) break
      decision = now
    }
    // The default mode asks about nothing else.
    const { action } = decision.mode === DEFAULT_SANDBOX_MODE ? decision : await decide(DEFAULT_SANDBOX_MODE)
    return action === 'ask'
  }

  async function execHere(
    { command, cwd, sessionId, timeoutMs, waitMs, keepOnTimeout, detached, keepWholeOutput }: AllowedCommand,
    signal: AbortSignal | null,
  ): Promise<ExecResult> {
    if (detached) return runShellDetached(command, { cwd, sessionId })
    return runShell(command, {
      cwd,
      timeoutMs: isWindow(waitMs) ? waitMs : timeoutMs,
      keepOnTimeout: isWindow(waitMs) || keepOnTimeout === true,
      sessionId,
      trackProcess: true,
      keepWholeOutput,
      signal,
    })
  }

  function localWorkDir(path: string, askedForThisMachine: boolean): string | null {
    // The folder of an SSH workspace is none of this machine's.
    const base = worksOnHost() ? ctx.getDefaultCwd() : deps.cwdForCall()
    if (!path.trim()) return base
    if (askedForThisMachine && process.platform === 'win32' && isForeignPosixPath(path))
      throw codedError('LOCAL_PATH_WRONG_DIALECT', `本机是 Windows，local 执行时不能给 POSIX 路径「${path}」`, {
        retryable: false,
        suggestedFix: '本机路径写成 Windows 形式（例 local:C:\\Users\\me\\work），或干脆不带 local / 不传 cwd 走远端。',
      })
    const folder = expandTilde(path)
    const absolute = isAbsolute(folder) || !base ? resolve(folder) : resolve(base, folder)
    return assertAllowedPath(absolute, deps.readRootsForCall())
  }

  async function execOnHost(
    ssh: SshSession,
    { command, cwd, sessionId, timeoutMs, waitMs, keepOnTimeout, detached }: AllowedCommand,
    signal: AbortSignal | null,
  ): Promise<ExecResult> {
    const windowMs = isWindow(waitMs)
      ? clampExecTimeoutMs(waitMs)
      : keepOnTimeout === true
        ? clampExecTimeoutMs(timeoutMs)
        : 0
    if (!detached && !windowMs) {
      const { code, stdout, stderr, truncated, droppedChars } = await ssh.exec(command, cwd, Number(timeoutMs) || 0, {
        signal,
      })
      return remoteFinished({ code, stdout, stderr, truncated, droppedChars })
    }

    const job = await startRemoteDetached({ ssh, command, cwd, sessionId, timeoutMs })
    const { id, pid, logPath, stderr } = job
    if (!pid || job.code !== 0)
      return {
        code: job.code || 1,
        stdout: stderr,
        stderr,
        remote: true,
        ...(detached ? { detached: true } : null),
        hint: detached
          ? `后台启动失败：先确认 cwd「${cwd}」在远端存在、命令本身能跑；启动日志在 ${logPath}。`
          : `启动失败：先确认 cwd「${cwd}」在远端存在、命令本身能跑；日志在 ${logPath}。`,
      }
    if (detached)
      return {
        code: 0,
        stdout: `已后台启动 PID ${pid}（句柄 ${id}；输出写入 ${logPath}）`,
        stderr,
        remote: true,
        detached: true,
        pid,
        handle: id,
        logPath,
        hint: `用 host_proc action=output id=${id} 读输出（可加 waitMs），action=kill id=${id} 结束。`,
      }
    return waitOnHost(ssh, { id, pid, logPath }, windowMs, sessionId, signal)
  }

  async function waitOnHost(
    ssh: SshSession,
    { id, pid, logPath }: { id: string; pid: number; logPath: string },
    windowMs: number,
    sessionId: string | null,
    signal: AbortSignal | null,
  ): Promise<ExecResult> {
    const deadline = Date.now() + windowMs
    let answer: Awaited<ReturnType<typeof waitRemoteProcess>> | null = null
    for (;;) {
      if (signal?.aborted) {
        const end = await killRemoteProcess({ ssh, id, sessionId })
        throw hostStopFailure(end.ok && end.killed.every(({ alive }) => !alive))
      }
      const left = deadline - Date.now()
      if (left <= 0) break
      if (!ssh.status().connected) {
        answer = null
        break
      }
      const slice = Math.max(1000, Math.min(REMOTE_WAIT_SLICE_MS, left))
      answer = await waitRemoteProcess({ ssh, id, sessionId, waitMs: slice, signal })
      if (!answer.ok || !answer.alive) break
    }

    const job = { remote: true as const, pid, handle: id, logPath }
    if (!answer?.ok)
      return {
        code: null,
        stdout: '',
        stderr: answer?.error ?? '',
        ...job,
        stillRunning: true,
        errorCode: answer?.errorCode || 'PROC_STATUS_UNKNOWN',
        hint: `无法确认远端进程是否结束，命令仍在远端运行（结果未知≠没执行）。用 host_proc action=output id=${id} 读输出、action=kill id=${id} 结束。`,
      }
    const { stdout, stderr } = answer
    if (answer.alive)
      return {
        code: null,
        stdout,
        stderr,
        ...job,
        timedOut: true,
        stillRunning: true,
        waitedMs: windowMs,
        hint: movedToBackgroundHint(windowMs, id),
      }
    if (answer.outputUnreadable)
      return {
        code: answer.exitCode,
        stdout: '',
        stderr: '',
        ...job,
        outputUnreadable: true,
        errorCode: 'PROC_OUTPUT_UNREADABLE',
        hint: `远端进程已结束，但日志文件读不到（SFTP 被禁或连接抖动）：这次没有任何可读输出。不要据此判断命令成功或失败 —— 用 host_proc action=output id=${id} 或 fs_read_file 读 ${logPath} 再确认。`,
      }
    return remoteFinished({ ...answer, code: answer.exitCode })
  }

  function remoteFinished(
    end: Pick<ExecResult, 'code' | 'stdout' | 'stderr' | 'truncated' | 'droppedChars'>,
  ): ExecResult {
    const { code, stdout, stderr, truncated, droppedChars } = end
    return {
      code,
      stdout: stripVTControlCharacters(stdout), // of colour codes
      stderr: stripVTControlCharacters(stderr),
      remote: true,
      truncated,
      droppedChars,
      ...(truncated && { hint: '输出超过上限，只保留了尾部；要更多请缩小范围（head / tail / grep）。' }),
    }
  }

  // ---- Handles -----------------------------------------------------------------------------------------------------

  /** A handle reaches the table that it came from, also in a session of the other kind. */
  function procScope(id: unknown, local: unknown): 'local' | 'remote' {
    if (isLocalFlag(local)) return 'local'
    return procHandleScope(id) ?? (worksOnHost() ? 'remote' : 'local')
  }

  /** Failures of the tables are values; callers of the gateway get errors. */
  function unwrap<T extends { ok: true }>(answer: T | HandleFailure, code: string, message: string): T {
    if (answer.ok) return answer
    const { hint } = answer
    throw codedError(answer.errorCode || code, answer.error || message, hint ? { hint, suggestedFix: hint } : undefined)
  }

  async function settledReports({ sessionId, tailBytes, limit }: ReportQuery) {
    const query = { sessionId: sessionOf(sessionId), tailBytes, limit }
    const here = takeSettledReports(query)
    if (!worksOnHost()) return here
    // Jobs may have ended on both machines.
    try {
      const there = await takeSettledRemoteReports({ ssh: deps.requireSshForCall(), ...query })
      if (there.count === 0) return here
      if (here.count === 0) return there
      return { ok: true as const, count: here.count + there.count, jobs: [...here.jobs, ...there.jobs] }
    } catch {
      return here // those of the host come with a later prompt
    }
  }

  // ---- Printing ----------------------------------------------------------------------------------------------------

  async function print(filePath: unknown) {
    const { remote, path, base } = deps.resolveFsTarget(filePath)
    if (remote) return printFromHost(remote, path)
    const absolute = normalizeFilePathInput(path, base)
    return printImage(assertAllowedPath(absolute, deps.readRootsForCall()))
  }

  async function printFromHost(remoteFs: RemoteFs, remotePath: string) {
    const extension = assertPrintable(remotePath)
    const read = await remoteFs
      .readFile(remotePath, 'base64', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
      .catch((error: unknown) => {
        throw annotateLocalPathMiss(error, remotePath)
      })
    const bytes = Buffer.from(read.data, 'base64')
    if (bytes.length === 0) throw codedError('FILE_NOT_FOUND', `远端文件为空或读不到: ${remotePath}`)
    if (read.truncated)
      throw codedError(
        'FILE_TOO_LARGE',
        `远端图片超过 ${ABSOLUTE_READ_MAX_BYTES} 字节上限，读回来的副本不完整，不能打印`,
        {
          retryable: false,
          suggestedFix: '先在远端把图缩小（如 convert 缩放）再打印；不要原样重试。',
        },
      )
    // It stays as it is: the printing program may open it later than the next picture is printed.
    const localCopy = join(privateTempDir('zolvar-print'), `${randomUUID()}${extension}`)
    await writeFile(localCopy, bytes)
    return { ...(await printImage(localCopy)), source: 'remote' as const, remotePath, localCopy, bytes: bytes.length }
  }

  return {
    'host.exec': exec,

    'host.proc_list': async (params: { includeFinished?: unknown; sessionId?: string | null; local?: unknown }) => {
      assertShellEnabled()
      const query = { sessionId: sessionOf(params.sessionId), includeFinished: params.includeFinished }
      const answer =
        procScope(null, params.local) === 'remote'
          ? await listRemoteProcesses({ ssh: deps.requireSshForCall(), ...query })
          : listProcessHandles(query)
      return answer.count ? answer : { ...answer, hint: EARLIER_JOBS_ADVICE }
    },

    'host.proc_settled': async (params: ReportQuery) => {
      assertShellEnabled()
      return settledReports(params)
    },

    'host.proc_output': async ({ local, ...params }: OutputQuery & { sessionId?: string | null; local?: unknown }) => {
      assertShellEnabled()
      const { id, pid, offset, tailBytes, waitMs } = params
      const query = { id, pid, offset, tailBytes, waitMs, sessionId: sessionOf(params.sessionId) }
      const answer =
        procScope(id, local) === 'remote'
          ? await readRemoteOutput({ ssh: deps.requireSshForCall(), ...query })
          : await readProcessOutput(query)
      return unwrap(answer, 'PROC_OUTPUT_FAILED', '读取进程输出失败')
    },

    'host.proc_kill': async (params: { id?: unknown; pid?: unknown; sessionId?: string | null; local?: unknown }) => {
      assertShellEnabled()
      const { id, pid } = params
      const query = { id, pid, sessionId: sessionOf(params.sessionId) }
      const answer =
        procScope(id, params.local) === 'remote'
          ? await killRemoteProcess({ ssh: deps.requireSshForCall(), ...query })
          : await killProcessHandle(query)
      return unwrap(answer, 'PROC_KILL_FAILED', '结束进程失败')
    },

    'host.open_url': async ({ url }: { url: string }) => {
      deps.assertHostEnabled()
      return openExternalUrl(url)
    },

    'host.print_image': async ({ filePath }: { filePath: string }) => {
      deps.assertHostEnabled()
      return print(filePath)
    },
  } satisfies RpcHandlers
}
