// The labels of the workspace button and its menu.
import type { Labels } from '../ui/i18n.ts'

export const WORKSPACE_LABELS = {
  workspace: ['工作空间', 'Workspace'],
  workspace_choose: ['选择工作空间', 'Choose a workspace'],
  workspace_default: ['默认', 'Default'],
  workspace_local: ['本地', 'Local folder'],
  workspace_remote: ['远程', 'SSH host'],

  workspace_no_switch: ['无法切换工作空间', 'Cannot switch the workspace'],
  workspace_no_switch_body: [
    '这个界面不能切换工作空间：没有可用的切换通道（请用桌面客户端，或改服务端 --workspace / ZOLVAR_WORKSPACE 后重启）',
    'This window has no way to switch workspaces. Use the desktop program, or restart the server with another --workspace / ZOLVAR_WORKSPACE.',
  ],
  workspace_switch_failed: ['无法切换', 'Could not switch'],
} satisfies Labels
