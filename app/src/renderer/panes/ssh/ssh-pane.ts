// The pane of the SSH host that the viewed workspace lies on. It exists only for such a workspace, and no timer draws it.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { WorkspaceView } from '../../../gateway/workspaces.ts'
import { isFocusFree } from '../../chat/focus-input.ts'
import { bridge } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { consumePendingSshTabRequest, getSidePanelTab, railButtonOf, setSidePanelTab } from '../../frame/side-panel.ts'
import { onDataClick } from '../../ui/controls.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { openSshConnectModal, showSshConnectError, submitSshConnect } from '../../workspace/ssh/connect-dialog.ts'
import { runWorkspaceAction } from '../../workspace/workspace-menu.ts'
import { refreshRemoteGatewayStatus, refreshSshPanelAgentLog, showStatusLine } from './agent-status.ts'
import { refreshSessionWorktreePanel } from './session-worktree.ts'

/** What asks the host. Each is told whether it can be asked, and none waits for another. */
const REMOTE_BLOCKS: ((linked: boolean) => Promise<void>)[] = [refreshSessionWorktreePanel, refreshSshPanelAgentLog]

let refreshing: Promise<unknown> | null = null
let isRefreshOwed = false

export function updateSshPanelVisibility(isSsh: boolean) {
  railButtonOf('ssh').hidden = !isSsh
  const wasAskedFor = consumePendingSshTabRequest()
  if (isSsh && wasAskedFor) setSidePanelTab('ssh')
  else if (!isSsh && getSidePanelTab() === 'ssh') setSidePanelTab('files')
}

function updateSshPanelInfo(view: WorkspaceView | null) {
  const ssh = view?.ssh
  const text = t(!ssh ? 'ssh_state_none' : view.sshConnected ? 'ssh_state_on' : 'ssh_state_off')
  showStatusLine($('ssh-panel-state'), { text, tone: ssh && (view.sshConnected ? 'ok' : 'error') })
  setTextIfChanged($('ssh-panel-summary'), text)
  setTextIfChanged($('ssh-panel-host'), ssh ? `${ssh.username}@${ssh.host}:${ssh.port}` : '—')
  setTextIfChanged($('ssh-panel-folder'), ssh?.remotePath ?? '—')
}

/** However many ask during a pass, they get one more. */
function refreshRemoteBlocks(linked: boolean) {
  isRefreshOwed = refreshing !== null
  refreshing ??= Promise.allSettled(REMOTE_BLOCKS.map((refresh) => refresh(linked))).then(() => {
    refreshing = null
    if (isRefreshOwed) void refreshWorkspaceMenuItems()
  })
}

/** The one refresh of the pane. It completes with what needs no answer of the host. */
export async function refreshWorkspaceMenuItems() {
  const view = await bridge.getWorkspace().catch(() => null)
  updateSshPanelInfo(view)
  refreshRemoteBlocks(!!view?.sshConnected)
  await refreshRemoteGatewayStatus()
}

/** Tries the saved login, and opens the dialog only when that is not enough. */
async function reconnectSshFromPanel() {
  const host = (await bridge.getWorkspace().catch(() => null))?.ssh
  if (!host || !bridge.sshAutoReconnect) return
  const button = $<HTMLButtonElement>('ssh-panel-reconnect')
  button.disabled = true
  const answer = await bridge
    .sshAutoReconnect()
    .catch((error) => ({ ok: false as const, reason: undefined, error: messageOf(error) }))
  button.disabled = false
  if (answer.ok) {
    const title = t(answer.reconnected ? 'ssh_reconnected' : 'ssh_still_connected')
    showAgentToast(title, `${host.username}@${host.host}`, { variant: 'info' })
    return refreshWorkspaceMenuItems()
  }

  // Whoever types elsewhere by now would go on typing into the dialog's password.
  if (!isFocusFree())
    return showAgentToast(t('ssh_reconnect_failed'), answer.error || `${host.username}@${host.host}`, {
      variant: 'error',
    })
  const filled = openSshConnectModal({ reconnectTo: host })
  if (answer.reason === 'no_auth_method' || answer.reason === 'no_saved_credentials') {
    showSshConnectError(t('ssh_no_saved_login'))
    return $('ssh-password').focus()
  }
  // A changed host key, for one, can only be judged in the dialog.
  showSshConnectError(answer.error || t('ssh_reconnect_failed'))
  await filled
  if (answer.reason === 'login_refused') return $('ssh-password').focus() // once more, and the account may be locked
  await submitSshConnect()
}

export function onSshPaneShown() {
  void refreshWorkspaceMenuItems()
}

export function initSshPane() {
  railButtonOf('ssh').hidden = true
  $('ssh-panel-refresh').addEventListener('click', onSshPaneShown)
  $('ssh-panel-reconnect').addEventListener('click', () => void reconnectSshFromPanel())
  onDataClick($('ssh-panel-body'), 'workspace-action', runWorkspaceAction)
  onPageEvent('zolvar:workspace-change', onSshPaneShown)
  onPageEvent('zolvar:language-change', onSshPaneShown)
}
