// Keeps the core of an SSH host started and configured, and sends it the index calls of its root.
import { setTimeout as pause } from 'node:timers/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { IndexMethod } from '../../foundation/core-client/core-protocol.ts'
import { resolveCoreRpcTimeoutMs } from '../../foundation/core-client/core-rpc-timeouts.ts'
import { buildEmbeddingCoreConfig, isOnlyOfThisMachine } from '../../foundation/settings/embedding-core-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { remoteAgentInfoKey, remoteIndexCacheKey } from '../../foundation/workspace/target.ts'
import { resolveIndexRoot } from '../../services/remote/index-root.ts'
import {
  isChannelDownError,
  type RemoteAgentInfo,
  setRemoteAgentInvalidateListener,
} from '../../services/remote/remote-agent-client.ts'
import type { CallDeps } from '../call-deps.ts'
import type { RemoteCodebaseContext } from './index-context.ts'

const REMOTE_INDEX_START_POLL_MS = 500
const REMOTE_INDEX_CONFIGURE_RETRY_MS = 10_000
/**
 * For two minutes after a good ping, calls go out without another one, unless the cache is reset
 * before that.
 */
const REMOTE_CORE_READY_TTL_MS = 120_000
const PING_TIMEOUT_MS = 35_000
const CONFIGURE_TIMEOUT_MS = 45_000
const AFTER_CONFIGURE_MS = 350
const DETAIL_MAX_CHARS = 800
/**
 * Attempts to configure lie at least 10 s apart, so 20 s leave room for a second one if the first
 * is quick.
 */
const WAIT_BEFORE_CALL: ReadinessWait = { timeoutMs: 20_000, maxConfigureRetries: 2 }
/** Status is polled, and polls must not pile up attempts. */
const WAIT_BEFORE_STATUS: ReadinessWait = { timeoutMs: 8000, maxConfigureRetries: 1 }

/** No waiting heals these. */
const FATAL_START_ERROR =
  /GLIBC_|不是 Linux ELF|Exec format error|unexpected argument|error: unexpected|cannot execute binary|Permission denied|No such file or directory|二进制缺失|ld-linux|wrong ELF class/i

export interface RemoteCorePing {
  hasCore: boolean
  hasBinary: boolean
  lastError?: string
  indexDbPath?: string
}

export interface ReadinessWait {
  timeoutMs: number
  maxConfigureRetries: number
}

export type RemoteIndexCore = ReturnType<typeof createRemoteIndexCore>

export function createRemoteIndexCore({ ctx, getRemoteAgentInfo }: CallDeps) {
  // Holds only cores that answered as running, by agent and root. The listener drops all entries
  // when an agent is invalidated, since a core known from before may be gone.
  const ready = new Map<string, { readyUntil: number; ping: RemoteCorePing }>()
  setRemoteAgentInvalidateListener(() => ready.clear())

  function requireAgent(): RemoteAgentInfo {
    const info = getRemoteAgentInfo()
    if (info) return info
    throw codedError('REMOTE_AGENT_UNAVAILABLE', 'Remote Agent 未就绪，请连接 SSH 并等待远程 Agent 启动')
  }

  async function callAgent(info: RemoteAgentInfo, method: string, params: object, timeoutMs: number) {
    return ctx.getRemoteAgentClient(info).call(method, params, timeoutMs)
  }

  function resetRemoteIndexCoreCache(info: RemoteAgentInfo) {
    const agentKey = remoteAgentInfoKey(info)
    // Removes the agent's own key and those of its roots. The colon keeps agent `a1` from also
    // clearing the entries of `a10`. Deleting from a Map while walking its keys is allowed.
    for (const key of ready.keys()) if (key === agentKey || key.startsWith(`${agentKey}:`)) ready.delete(key)
  }

  function embeddingForHosts() {
    const userData = ctx.userDataPath
    return buildEmbeddingCoreConfig(loadModelSettings(userData), { userData, allowLocal: false })
  }

  const canHostsEmbed = () => !isOnlyOfThisMachine(embeddingForHosts())

  /** Never fails. */
  async function syncRemoteIndexCoreConfig(): Promise<{ ok: boolean; reason?: string; error?: string }> {
    const info = getRemoteAgentInfo()
    if (!info) return { ok: false, reason: 'no_remote_agent' }
    try {
      const own = embeddingForHosts()
      // A service that only this machine can reach is sent as disabled. The call is still made,
      // because configuring is also what starts the core.
      const embedding = isOnlyOfThisMachine(own) ? { disabled: true } : own
      await callAgent(info, 'index.configure', { embedding }, CONFIGURE_TIMEOUT_MS)
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
    // Only a successful configuration drops the cached state, so the next call pings the core
    // again.
    resetRemoteIndexCoreCache(info)
    return { ok: true }
  }

  /** Null: no answer, and there is time to ask again. */
  async function pingCore(info: RemoteAgentInfo, deadline: number): Promise<RemoteCorePing | null> {
    try {
      return (await callAgent(info, 'index.ping', {}, PING_TIMEOUT_MS)) as RemoteCorePing
    } catch (error) {
      const isDown = isChannelDownError(error)
      // A closed channel ends the wait at once, whatever time is left. Other errors give null
      // until the deadline has passed, then they are thrown as well.
      if (!isDown && Date.now() < deadline) return null
      const message = messageOf(error) || (isDown ? 'Remote Agent 连接已关闭' : 'Remote Agent 无响应')
      throw codedError('REMOTE_AGENT_UNAVAILABLE', message, { cause: error })
    }
  }

  // Pings until the core runs, configuring it now and then to get it started. It ends early when
  // the binary is missing, the channel is down, or an error shows that waiting is useless. The
  // deadline is checked between rounds, so a slow ping or configure call can exceed it.
  async function waitRemoteIndexCoreReady(
    context: RemoteCodebaseContext,
    wait: ReadinessWait,
  ): Promise<RemoteCorePing> {
    const info = requireAgent()
    const key = remoteIndexCacheKey(info, context.remotePath)
    const known = ready.get(key)
    if (known && known.readyUntil > Date.now()) return known.ping

    const deadline = Date.now() + wait.timeoutMs
    // With `at` at 0 the first attempt need not wait for the retry interval. `failure` is a
    // function so that it reads these values at the moment of throwing.
    const tried = { attempts: 0, at: 0, configureError: '', startError: '' }
    const failure = () =>
      codedError(
        'REMOTE_INDEX_UNAVAILABLE',
        formatRemoteIndexWaitFailure(tried.attempts, tried.configureError || tried.startError),
      )
    while (Date.now() < deadline) {
      const ping = await pingCore(info, deadline)
      if (ping?.hasCore) {
        if (key) ready.set(key, { readyUntil: Date.now() + REMOTE_CORE_READY_TTL_MS, ping })
        return ping
      }
      // Compared with false on purpose: no answer, or a ping without this field, does not prove
      // that the binary is missing.
      if (ping?.hasBinary === false) throw coreMissing()
      // A ping without an error clears the previous one, while a missing answer leaves it as it
      // was.
      if (ping) tried.startError = ping.lastError?.trim() ?? ''
      if (FATAL_START_ERROR.test(tried.startError)) throw failure()
      // Needs an answer in this round: an agent that stays silent is only pinged again, and uses
      // up no attempt.
      const mayConfigure =
        ping && tried.attempts < wait.maxConfigureRetries && Date.now() - tried.at >= REMOTE_INDEX_CONFIGURE_RETRY_MS
      if (mayConfigure) {
        tried.attempts++
        tried.at = Date.now()
        resetRemoteIndexCoreCache(info)
        const { error, reason } = await syncRemoteIndexCoreConfig() // this is what starts the core
        // An attempt that succeeds keeps the error of an earlier one, which the final message
        // prefers to the core's start error.
        tried.configureError = (error ?? reason)?.trim() || tried.configureError
        if (FATAL_START_ERROR.test(tried.configureError)) throw failure()
      }
      await pause(mayConfigure ? AFTER_CONFIGURE_MS : REMOTE_INDEX_START_POLL_MS)
    }
    throw failure()
  }

  async function invokeRemote(context: RemoteCodebaseContext, method: IndexMethod, params: object, timeoutMs?: number) {
    const info = requireAgent()
    // `graph.status` waits up to 8 s with one attempt, `graph.callers` up to 20 s with two. A
    // fresh cache entry skips the wait.
    await waitRemoteIndexCoreReady(context, method.endsWith('.status') ? WAIT_BEFORE_STATUS : WAIT_BEFORE_CALL)
    // Each root has a database of its own there, and a connection serves one root.
    const { root: workspaceRoot } = resolveIndexRoot({
      explicitRoot: context.remotePath,
      scopeRoot: info.workspaceRoot,
      label: method,
      scopeLabel: '远端 Agent 连接声明的根',
    })
    // Spread first, so that the resolved root wins over any `workspaceRoot` among the parameters.
    return callAgent(info, method, { ...params, workspaceRoot }, resolveCoreRpcTimeoutMs(method, timeoutMs))
  }

  return { canHostsEmbed, syncRemoteIndexCoreConfig, waitRemoteIndexCoreReady, invokeRemote }
}

const coreMissing = () =>
  codedError(
    'REMOTE_INDEX_CORE_MISSING',
    '远程 Agent 未包含 Linux zolvar-core，无法在项目内构建索引。请在本机构建 Linux 版 zolvar-core 与远程 Agent 包，然后重新连接 SSH。',
  )

function formatRemoteIndexWaitFailure(attempts: number, detail: string): string {
  const head = `远程 zolvar-core 启动失败（已尝试拉起 ${attempts} 次）`
  if (!detail) return `${head}，请检查 ~/.zolvar/remote-agent/logs/ 下对应该项目的 agent-*.log`
  // The detail is text from the host and may be long, so only its first 800 characters go into the
  // message.
  return `${head}：${detail.replaceAll('`', "'").slice(0, DETAIL_MAX_CHARS)}`
}
