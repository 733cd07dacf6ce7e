// The workspace button in the composer's foot and its menu.

import { bridge } from '../core/bridge.ts'
import { $ } from '../ui/dom.ts'
import { bindPickerMenu } from '../ui/picker-menu.ts'
import { showAgentToast } from '../ui/toast.ts'
import { applyLocalWorkspacePath } from './local-switch.ts'
import { updateWorkspaceLabel } from './workspace-label.ts'

const NO_SWITCH_HINT =
  '这个界面不能切换工作空间：没有可用的切换通道（请用桌面客户端，或改服务端 --workspace / ZOLVAR_WORKSPACE 后重启）'

const WORKSPACE_ACTIONS: Partial<Record<string, () => Promise<void>>> = {
  clear: () => switchWorkspace(null),
  local: pickLocalWorkspace,
}

export function initWorkspacePicker() {
  bindPickerMenu($('composer-workspace-trigger'), $('composer-workspace-menu'), ({ dataset }) =>
    WORKSPACE_ACTIONS[dataset.workspaceAction ?? '']?.().catch(console.error),
  )
  updateWorkspaceLabel(null)
}

async function pickLocalWorkspace() {
  if (!bridge.pickFolder) return showAgentToast('无法切换工作空间', NO_SWITCH_HINT, { variant: 'warn' })
  const folder = await bridge.pickFolder()
  if (folder) await switchWorkspace(folder)
}

async function switchWorkspace(dir: string | null) {
  const result = await applyLocalWorkspacePath(dir)
  if (!result.ok) showAgentToast('无法切换', result.error, { variant: 'warn' })
}
