// Keeps the view in step with what the main process does by itself on SSH hosts: a connection drops or comes back, a
// session moves into its worktree, the agent moves one to another host.
import { fieldsOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { retryPendingChatImageReads } from '../../chat/image-reads.ts'
import { bridge } from '../../core/bridge.ts'
import { redrawOpenPane } from '../../frame/side-panel.ts'
import { refreshWorkspaceMenuItems } from '../../panes/ssh/ssh-pane.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { refreshHistoryList } from '../../sessions/list/session-list.ts'
import { resolveSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { updateWorkspaceLabel } from '../workspace-label.ts'

/** It says that something may go on, and comes when the user has turned away. */
const STOP_NOTICE_MS = 30_000

/** Answers whether the view's host is connected. */
export async function followRemoteWorkspace() {
  const view = await bridge.getWorkspace().catch(() => null)
  if (view?.kind !== 'ssh' || view.activeSessionId !== currentSessionId) return false
  updateWorkspaceLabel(view)
  void refreshWorkspaceMenuItems()
  return view.sshConnected
}

async function followMovedSession(sessionId: string) {
  await resolveSessionWorkspacePath(sessionId)
  void refreshHistoryList()
  await followRemoteWorkspace()
}

/** What was shown without the host is drawn anew. */
async function followConnection() {
  if (!(await followRemoteWorkspace())) return
  retryPendingChatImageReads()
  redrawOpenPane()
}

const tellOfStop = ({ message, command }: Record<string, unknown>) =>
  showAgentToast(textOf(message), textOf(command), { variant: 'warn', duration: STOP_NOTICE_MS })

export function initRemoteFollowing() {
  bridge.onGatewaySshReconnected?.(() => void followConnection())
  bridge.onGatewayEvent(({ event, data }) => {
    if (event === 'ssh.connection_changed') void followConnection()
    if (event === 'session.workspace_changed') void followMovedSession(textOf(fieldsOf(data).sessionId))
    if (event === 'host.stop_unconfirmed') tellOfStop(fieldsOf(data))
  })
}
