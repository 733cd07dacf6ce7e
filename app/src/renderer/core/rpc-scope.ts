// The scope of a session-bound gateway call: it runs against its session's own workspace, never the one in view.

import { trimmed } from '../../foundation/base/unknown-value.ts'
import { currentSessionId, sessionActiveRuns } from '../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../sessions/session-workspace.ts'

interface RpcScope {
  sessionId?: string | null
  workspaceRoot?: string | null
  runWorkspaceRoot?: string | null
}

type SessionId = string | null | undefined

/** Never the view's path: during a switch the view still shows the previous session's workspace. */
export function resolveSessionWorkspacePathForRpc(sessionId?: SessionId): string | null {
  const id = trimmed(sessionId) || currentSessionId
  if (!id) return null
  return sessionActiveRuns.get(id)?.workspacePath || resolveSessionWorkspacePathSync(id) || null
}

/** A copy of `params` with `sessionId` and `runWorkspaceRoot`; what the caller has set stays. */
export function withSessionRpcScope<const Params extends object>(params: Params, sessionId?: SessionId) {
  const own: RpcScope = params
  const id = trimmed(own.sessionId) || trimmed(sessionId) || currentSessionId
  const root = own.runWorkspaceRoot || trimmed(own.workspaceRoot) || resolveSessionWorkspacePathForRpc(id)
  return { ...params, sessionId: own.sessionId || id, ...(root ? { runWorkspaceRoot: root } : {}) }
}
