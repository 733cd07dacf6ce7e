// The workspace button in the composer's foot and its menu.

import { bridge } from '../core/bridge.ts'
import { applySessionWorktreeChanges } from '../panes/ssh/session-worktree.ts'
import { $ } from '../ui/dom.ts'
import { t } from '../ui/i18n.ts'
import { bindPickerMenu } from '../ui/picker-menu.ts'
import { showAgentToast } from '../ui/toast.ts'
import { applyLocalWorkspacePath } from './local-switch.ts'
import { tryStartRemoteGateway } from './ssh/bind-remote.ts'
import { initSshConnectDialog, openSshConnectModal } from './ssh/connect-dialog.ts'
import { initSshDeployProgress } from './ssh/deploy-progress.ts'
import { initRemoteDirPicker, openServerDirPicker } from './ssh/dir-picker.ts'
import { initRemoteFollowing } from './ssh/follow-remote.ts'
import { updateWorkspaceLabel } from './workspace-label.ts'

/**
 * Keys are the action names that menu items and SSH pane buttons carry. `Partial` makes a lookup
 * possibly undefined, so a name missing here does nothing instead of throwing.
 */
const WORKSPACE_ACTIONS: Partial<Record<string, () => Promise<void>>> = {
  clear: () => switchWorkspace(null),
  local: pickLocalWorkspace,
  ssh: () => openSshConnectModal(),
  'worktree-apply': applySessionWorktreeChanges,
  'remote-gateway-retry': () => tryStartRemoteGateway(),
}

/** Of the menu, and of the buttons in the SSH pane. */
export const runWorkspaceAction = (action = '') => void WORKSPACE_ACTIONS[action]?.().catch(console.error)

export function initWorkspacePicker() {
  bindPickerMenu($('composer-workspace-trigger'), $('composer-workspace-menu'), ({ dataset }) =>
    runWorkspaceAction(dataset.workspaceAction),
  )
  initSshConnectDialog()
  initRemoteDirPicker()
  initSshDeployProgress()
  initRemoteFollowing()
  updateWorkspaceLabel(null)
}

/**
 * Without a native folder picker in the bridge, the server's directory picker opens instead,
 * starting at the current workspace path, or at `/` when there is none.
 */
async function pickLocalWorkspace() {
  if (!bridge.pickFolder) return openServerDirPicker((await bridge.getWorkspace())?.workspacePath || '/')
  const folder = await bridge.pickFolder()
  // A cancelled pick must stop here: `switchWorkspace` takes null as the wish to clear the
  // workspace.
  if (folder) await switchWorkspace(folder)
}

/**
 * Null clears the workspace. A refusal that comes back as `ok: false` is shown as a toast, while a
 * thrown error passes on to `runWorkspaceAction`, which only writes it to the console.
 */
async function switchWorkspace(dir: string | null) {
  const result = await applyLocalWorkspacePath(dir)
  if (!result.ok) showAgentToast(t('workspace_switch_failed'), result.error, { variant: 'warn' })
}
