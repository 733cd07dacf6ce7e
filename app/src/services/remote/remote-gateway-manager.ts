// One workspace root on one SSH host: makes sure that the pack is there and a daemon answers, and knows how to reach it.
import type { Duplex } from 'node:stream'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath, type SshTarget, sshTargetKey } from '../../foundation/workspace/target.ts'
import { openAgentChannel, probeAgentSocket } from './deploy/agent-channel.ts'
import { type AgentHost, agentPathsOn, REMOTE_LOG_DISPLAY_PATH, withEndpointDeployLock } from './deploy/agent-host.ts'
import { startAgentDaemon, stopAgentDaemon } from './deploy/daemon-control.ts'
import { deployPack, giveUpPack, type PackContext, resolveAgentRuntime } from './deploy/deploy-pack.ts'
import { RUNTIME_NAME } from './pack/pack-layout.ts'
import { type RemoteAgentInfo, type RemoteAgentWireInfo, remoteAgentKey } from './remote-agent-client.ts'

interface EnsureContext extends PackContext {
  sshManager: AgentHost
}

export interface RemoteGatewayStatus {
  active: boolean
  deploying: boolean
  info: RemoteAgentWireInfo | null
  workspaceRoot: string
  socketPath: string
  runtimeSource: string
  lastError: string
  lastErrorCode: string
  /** 0: never. */
  lastErrorAt: number
  lastOkAt: number
  remoteLogPath: string
}

export type RemoteGatewayManager = ReturnType<typeof createRemoteGatewayManager>

const RUNTIME_SOURCE = 'bundled'
const SUPERSEDED = 'REMOTE_GATEWAY_SUPERSEDED'
const NO_ERROR = { lastError: '', lastErrorCode: '', lastErrorAt: 0 }

/** A function in an answer to the page would fail the whole answer. */
export const wireInfo = ({ openChannel: _, ...wire }: RemoteAgentInfo): RemoteAgentWireInfo => wire

export function createRemoteGatewayManager(target: SshTarget, log: (line: string) => void) {
  const workspaceRoot = normalizeRemotePath(target.remotePath)
  /** The deployment in effect, with the context that has last confirmed it. */
  let active: { socketPath: string; context: EnsureContext } | null = null
  let pending: { outcome: Promise<RemoteAgentInfo>; intent: AbortController } | null = null
  let host: AgentHost | null = null
  let lastFailure = NO_ERROR
  let lastOkAt = 0

  const infoOf = (socketPath: string): RemoteAgentInfo => ({
    key: remoteAgentKey(sshTargetKey(target), socketPath, workspaceRoot),
    socketPath,
    openChannel,
    remoteGateway: true,
    remoteAgent: true,
    workspaceRoot,
    runtimeSource: RUNTIME_SOURCE,
  })

  /** Calls at the same time share one outcome. */
  function ensureRemoteGateway(context: EnsureContext): Promise<RemoteAgentInfo> {
    if (pending) return pending.outcome
    const intent = new AbortController()
    const outcome = ensure(context, intent.signal).finally(() => {
      if (pending?.intent === intent) pending = null
    })
    pending = { outcome, intent }
    return outcome
  }

  async function ensure(context: EnsureContext, signal: AbortSignal): Promise<RemoteAgentInfo> {
    const { sshManager, onProgress } = context
    host = sshManager
    try {
      // Being active proves nothing: the daemon may have been killed.
      const known = active?.socketPath
      const isAlive = known && (await probeAgentSocket(sshManager, known))
      signal.throwIfAborted()
      if (known && !isAlive) {
        log('远端 Agent 无响应（socket 连不上），重建…')
        onProgress({ phase: 'prepare', percent: 1, message: '远端无响应，重建…' })
        active = null
      }
      const socketPath = isAlive ? known : await bringUp({ ...context, workspaceRoot, signal, log })
      signal.throwIfAborted()
      active = { socketPath, context }
      lastFailure = NO_ERROR
      lastOkAt = Date.now()
      if (!isAlive) {
        log(`远端 Agent socket=${socketPath} via SSH direct-streamlocal (${RUNTIME_SOURCE})`)
        onProgress({ phase: 'done', percent: 100, message: '完成' })
      }
      return infoOf(socketPath)
    } catch (error) {
      if (signal.aborted) {
        log('远端 Agent 部署已取消（连接意图变化）')
        throw signal.reason
      }
      record(error)
      onProgress({ phase: 'error', percent: 0, message: '失败', hidden: true })
      throw error
    }
  }

  function record(error: unknown) {
    const [message, detail] = [messageOf(error), textOf(fieldsOf(error).detail)]
    const lastErrorCode = codeOf(error) || 'REMOTE_GATEWAY_FAILED'
    const lastError = detail ? `${message}\n${detail}`.slice(0, 800) : message
    lastFailure = { lastError, lastErrorCode, lastErrorAt: Date.now() }
    log(`Remote Agent 注入失败 [${lastErrorCode}]: ${message}${detail && ` | ${detail.slice(0, 200)}`}`)
  }

  /**
   * A daemon that was killed, or stopped by another desktop, is started again for the call that misses it: nothing of
   * that call has been sent yet.
   */
  async function openChannel(): Promise<Duplex> {
    if (!active) await pending?.outcome
    if (!active) throw codedError('SSH_NOT_CONNECTED', 'SSH 会话未就绪，无法连接远端 Agent')
    const { socketPath, context } = active
    try {
      return await openAgentChannel(context.sshManager, socketPath)
    } catch (error) {
      const isWanted = active || pending
      if (!isWanted || !context.sshManager.status().connected) throw error
      await ensureRemoteGateway(context)
      return openAgentChannel(context.sshManager, socketPath)
    }
  }

  const infoInEffect = () => active && infoOf(active.socketPath)

  return {
    ensureRemoteGateway,
    /** Null also when its session has been replaced by a new one, which has not confirmed it yet. */
    getInfo: () => (active?.context.sshManager.status().connected ? infoInEffect() : null),

    /** Ends the host's daemon, whoever has started it, and gives up a deployment that is under way. Never fails. */
    async stop() {
      pending?.intent.abort(codedError(SUPERSEDED, '远端 Agent 部署已被新的连接意图取代'))
      pending = active = null
      if (host?.status().connected) await stopAgentDaemon(host, workspaceRoot)
    },

    getStatus(): RemoteGatewayStatus {
      const info = infoInEffect()
      return {
        active: info !== null,
        deploying: pending !== null,
        info: info && wireInfo(info),
        workspaceRoot: info?.workspaceRoot ?? '',
        socketPath: info?.socketPath ?? '',
        runtimeSource: info?.runtimeSource ?? '',
        ...lastFailure,
        lastOkAt,
        remoteLogPath: REMOTE_LOG_DISPLAY_PATH,
      }
    },
  }
}

interface Run extends EnsureContext {
  workspaceRoot: string
  /** The pack is sent although the host has it. */
  force?: boolean
  signal: AbortSignal
  log(line: string): void
}

/** The pack does not run on the host, or its files were changed under a marker that still vouches for them. */
const UNFIT_CODES = ['REMOTE_RUNTIME_FAILED', 'REMOTE_GATEWAY_SMOKE_FAILED']
const DAMAGE_CODES = ['REMOTE_GATEWAY_PACK_INCOMPLETE', ...UNFIT_CODES]

/** Answers the socket. Starting is under the lock too: a second workspace would stop the daemon that the first is starting. */
async function bringUp(run: Run): Promise<string> {
  const { sshManager, signal, onProgress, log } = run
  onProgress({ phase: 'prepare', percent: 1, message: '准备注入…' })
  sshManager.assertConnected()
  return withEndpointDeployLock(sshManager, async () => {
    signal.throwIfAborted()
    const deployed = await deployPack(sshManager, run)
    try {
      return await serveFrom(deployed, run)
    } catch (error) {
      const isDamage = DAMAGE_CODES.includes(codeOf(error)) && !isShortOfMemory(error)
      if (deployed.uploaded || !isDamage) throw await noteUnfit(error, deployed, run)
      log(`${messageOf(error)}，强制重新注入…`)
    }
    onProgress({ phase: 'upload', percent: 10, message: '重新注入…' })
    const again = { ...run, force: true }
    const anew = await deployPack(sshManager, again)
    return serveFrom(anew, run).catch(async (error) => {
      throw await noteUnfit(error, anew, again)
    })
  })
}

/** As the shell, the system and the runtime say it. That passes, and the pack is whole. */
const isShortOfMemory = (error: unknown) => /\bkilled\b|memory/i.test(textOf(fieldsOf(error).detail))

/** What fails right after it was sent would fail again. Answers the failure. */
async function noteUnfit(error: unknown, { uploaded }: { uploaded: boolean }, run: Run): Promise<unknown> {
  if (uploaded && UNFIT_CODES.includes(codeOf(error)) && !isShortOfMemory(error))
    await giveUpPack(run.sshManager, run).catch(() => {})
  return error
}

async function serveFrom(deployed: Awaited<ReturnType<typeof deployPack>>, run: Run): Promise<string> {
  const { uploaded, manifest, runtimeCheck } = deployed
  const { sshManager: host, workspaceRoot, signal, onProgress, log } = run
  signal.throwIfAborted()
  onProgress({ phase: 'runtime', percent: 88, message: `检测 ${RUNTIME_NAME}…` })
  const runtime = await resolveAgentRuntime(host, runtimeCheck, log)
  onProgress({ phase: 'start', percent: 92, message: '连接 Agent…' })
  const { socket } = await agentPathsOn(host)
  const answers = await probeAgentSocket(host, socket, 2000)
  signal.throwIfAborted()
  if (answers && !uploaded) {
    log(`复用已在运行的远端 Agent socket=${socket}`)
    return socket
  }

  if (answers) log('远端 Agent 已更新内容，重启 daemon 以加载新代码')
  onProgress({ phase: 'start', percent: 94, message: answers ? '重启 Agent…' : '启动 Agent…' })
  try {
    await startAgentDaemon(host, { workspaceRoot, runtime, required: manifest.required, isNew: uploaded, signal, log })
    signal.throwIfAborted()
    return socket
  } catch (error) {
    await stopAgentDaemon(host, workspaceRoot) // one that nobody knows of would hold the index database
    throw error
  }
}
