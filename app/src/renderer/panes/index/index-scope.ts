// The workspace whose indexes the pane shows: that of the session in view.
import { bridge } from '../../core/bridge.ts'
import { resolveSessionWorkspacePathForRpc, withSessionRpcScope } from '../../core/rpc-scope.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePath } from '../../sessions/session-workspace.ts'

export type IndexScope = NonNullable<Awaited<ReturnType<typeof resolveIndexPanelScope>>>

/** Null without a workspace. With the root alone, the gateway would take an SSH address for a local path. */
export async function resolveIndexPanelScope() {
  const sessionId = currentSessionId
  const workspaceRoot =
    resolveSessionWorkspacePathForRpc(sessionId) ||
    (sessionId && (await resolveSessionWorkspacePath(sessionId))) ||
    (await bridge.getWorkspace().catch(() => null))?.workspacePath
  return workspaceRoot ? withSessionRpcScope({ workspaceRoot }, sessionId) : null
}
