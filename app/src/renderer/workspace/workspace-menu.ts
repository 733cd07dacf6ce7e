// The workspace button in the composer's foot and its menu.

const NO_SWITCH_HINT =
  '这个界面不能切换工作空间：没有可用的切换通道（请用桌面客户端，或改服务端 --workspace / ZOLVAR_WORKSPACE 后重启）'

const WORKSPACE_ACTIONS: Partial<Record<string, () => Promise<void>>> = {
  clear: () => switchWorkspace(null),
  local: pickLocalWorkspace,
}

export function initWorkspacePicker() {
  const menuElement = $('composer-workspace-menu')
  const menu = attachMenu($('composer-workspace-trigger'), menuElement)
  for (const item of menuElement.querySelectorAll<HTMLElement>('[data-workspace-action]'))
    item.addEventListener('click', () => {
      menu.setOpen(false)
      WORKSPACE_ACTIONS[item.dataset.workspaceAction!]?.().catch(console.error)
    })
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
