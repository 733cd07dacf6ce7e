// Binds sessions to workspaces from code without a page, and tells which stored sessions may still be written to.
import type { GatewayCaller } from './methods.ts'

/** An empty path unbinds the session, which then works in the default workspace. */
export async function bindSessionWorkspace(
  gateway: GatewayCaller,
  sessionId: string,
  workspacePath?: string | null,
): Promise<void> {
  // One call for the stored row and the gateway's own record: either alone loses the binding or works in the old place.
  await gateway.invokeRpc('memory.session_workspace_set', { sessionId, workspacePath: workspacePath?.trim() || null })
}

/** Pass on a failed read of the row: taken for a missing session, it would move a conversation to a new one for good. */
export function isReusableSessionRow(row?: { id?: string; archived?: unknown } | null): boolean {
  return !!row?.id && Number(row.archived ?? 0) === 0
}
