// Moves the viewed session to a folder of the connected SSH host, and starts the agent there.

import type { EnsureRemoteGatewayReply } from '../../../bridge/channels/ssh.ts'
import { bridge } from '../../core/bridge.ts'
import { redrawOpenPane } from '../../frame/side-panel.ts'
import { invalidateWorkspaceArtifacts } from '../../panes/files/lifecycle.ts'
import { ensureDefaultWorkspaceEditor } from '../../panes/files/open-file.ts'
import { setSelectedArtifactPath } from '../../panes/files/store/session-artifacts.ts'
import { refreshWorkspaceMenuItems } from '../../panes/ssh/ssh-pane.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { bindCurrentSessionWorkspace } from '../../sessions/session-workspace.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { planNeedsWorkspace } from '../local-switch.ts'
import { showSshProgress } from './deploy-progress.ts'
import { followRemoteWorkspace } from './follow-remote.ts'

/** A toast cuts its text, and the reason must leave room for what still works. */
const REASON_CHARS = 190
const FAILURE_SHOWN_MS = 12_000

/** Completes when the agent has started, or is known not to. */
export async function bindSshRemotePath(remotePath: string) {
  const sessionId = currentSessionId
  const refusal = planNeedsWorkspace()
  if (refusal) throw new Error(refusal)
  showSshProgress(40, t('ssh_step_bind'))
  const view = await bridge.setSshRemotePath?.(remotePath)
  const isBound = view?.sshConnected && (await bindCurrentSessionWorkspace(sessionId, view.workspacePath))
  if (!isBound) throw new Error(t('ssh_bind_failed'))
  setSelectedArtifactPath(null) // a file of the folder that the session has left
  await followRemoteWorkspace()
  invalidateWorkspaceArtifacts()
  redrawOpenPane()
  await tryStartRemoteGateway()
  void ensureDefaultWorkspaceEditor()
}

export async function tryStartRemoteGateway() {
  const answer = await bridge.sshEnsureRemoteGateway?.()
  if (answer) announce(answer)
  await refreshWorkspaceMenuItems()
}

function announce(answer: EnsureRemoteGatewayReply) {
  if (answer.ok) return showAgentToast(t('ssh_agent_ready'), t('ssh_agent_ready_body', answer.remoteGateway.socketPath))
  if (answer.code === 'REMOTE_GATEWAY_PACK_MISSING')
    return showAgentToast(t('ssh_sftp_mode'), t('ssh_sftp_no_pack'), { variant: 'info' })
  if (answer.code === 'REMOTE_GATEWAY_SKIPPED')
    return showAgentToast(t('ssh_sftp_mode'), t('ssh_sftp_skipped'), { variant: 'info' })
  const reason = `${answer.error}\n${answer.detail}`.trim().slice(0, REASON_CHARS)
  showAgentToast(t('ssh_agent_failed'), `${reason}\n\n${t('ssh_sftp_still_works')}`, {
    variant: 'warn',
    duration: FAILURE_SHOWN_MS,
  })
}
