// Gets the core of the call's SSH host ready for index calls.

import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import type { RemoteCodebaseContext } from '../index/index-context.ts'
import type { ReadinessWait } from '../index/remote-index-core.ts'
import type { IndexParams } from './codebase.ts'

/**
 * Used when the caller gives no timeout, or one of zero or less. It limits the first wait; the
 * wait after a heal is capped separately.
 */
const REMOTE_INDEX_PREP_TIMEOUT_MS = 45_000
const CONFIGURE_ATTEMPTS = 3
/** Enough to start an agent again. Its first deployment may take minutes, and the turn can do without. */
const HEAL_LIMIT_MS = 10_000
/**
 * Upper limits for the second wait, not fixed values: each is combined with the first wait by
 * Math.min. A default wait of 45000 ms shrinks to 25000, while a caller's 5000 stays 5000.
 */
const AFTER_HEAL: ReadinessWait = { timeoutMs: 25_000, maxConfigureRetries: 2 }

/** A missing core does not come back with a new connection, and one that is starting would be killed by it. */
function isRemoteAgentHealableError({ code, error }: { code: string; error: string }): boolean {
  // The codes are judged before the text, because the message of a missing core could also match
  // the pattern below. The fallback code of waitOnce is in this list too, so an error without a
  // code of its own gets no heal.
  if (['REMOTE_INDEX_CORE_MISSING', 'REMOTE_INDEX_UNAVAILABLE'].includes(code)) return false
  if (['REMOTE_AGENT_UNAVAILABLE', 'REMOTE_GATEWAY_FAILED'].includes(code)) return true
  return /连接已关闭|已断开|未就绪|websocket|无响应|remote agent/i.test(error)
}

export function createIndexRemoteHandlers(deps: RpcHandlerDeps) {
  const { ctx, resolveCodebaseContext, waitRemoteIndexCoreReady, syncRemoteIndexCoreConfig } = deps

  async function waitOnce(context: RemoteCodebaseContext, wait: ReadinessWait) {
    // A rejected wait becomes a plain result, so the handler can inspect the first failure, decide
    // on a heal and still return that failure unchanged.
    try {
      const { hasCore, indexDbPath } = await waitRemoteIndexCoreReady(context, wait)
      return { ok: true as const, hasCore, workspaceRoot: context.remotePath, indexDbPath }
    } catch (error) {
      return { ok: false as const, code: codeOf(error) || 'REMOTE_INDEX_UNAVAILABLE', error: messageOf(error) }
    }
  }

  return {
    'index.remote_sync_configure': () => syncRemoteIndexCoreConfig(),

    async 'index.remote_wait_ready'({
      workspaceRoot,
      timeoutMs = 0,
      maxConfigureRetries = -1,
    }: IndexParams & Partial<ReadinessWait>) {
      const context = resolveCodebaseContext(workspaceRoot)
      const target = deps.resolveCallWorkspaceTarget()
      if (context.kind === 'local' || target?.kind !== 'ssh')
        return { ok: true as const, skipped: true, reason: 'local_workspace' }
      // The two defaults differ because zero retries is a valid request and a zero timeout is not.
      // With timeoutMs 0 and maxConfigureRetries 0 the wait gets 45000 ms and 0 retries.
      const wait = {
        timeoutMs: timeoutMs > 0 ? timeoutMs : REMOTE_INDEX_PREP_TIMEOUT_MS,
        maxConfigureRetries: maxConfigureRetries >= 0 ? maxConfigureRetries : CONFIGURE_ATTEMPTS,
      }
      const first = await waitOnce(context, wait)
      if (first.ok || !isRemoteAgentHealableError(first)) return first
      const workspace = { target, sessionId: deps.getActiveCallSessionId() }
      const healing = ctx.healRemoteAgentTransport({ reason: 'prep_wait_ready', workspace })
      // No heal was started, so the first failure goes back without healAttempted.
      if (!healing) return first

      // A heal that rejects or runs out of time becomes a failed heal, so the caller gets the
      // original failure with the heal's error beside it.
      const heal = await withTimeout(healing, HEAL_LIMIT_MS).catch((error) => ({
        ok: false as const,
        error: messageOf(error),
      }))
      if (!heal.ok) return { ...first, healAttempted: true, heal }
      const second = await waitOnce(context, {
        timeoutMs: Math.min(wait.timeoutMs, AFTER_HEAL.timeoutMs),
        maxConfigureRetries: Math.min(wait.maxConfigureRetries, AFTER_HEAL.maxConfigureRetries),
      })
      return second.ok ? { ...second, healed: true, heal } : { ...second, healAttempted: true, healed: false, heal }
    },
  } satisfies RpcHandlers
}
