// The labels of the workspace button and its menu.
import type { Labels } from '../ui/i18n.ts'

/**
 * Each pair holds the Chinese text first, then the English. `satisfies` checks the pairs against
 * `Labels` but keeps the exact keys in the type.
 */
export const WORKSPACE_LABELS = {
  workspace: ['工作空间', 'Workspace'],
  workspace_choose: ['选择工作空间', 'Choose a workspace'],
  workspace_default: ['默认', 'Default'],
  workspace_local: ['本地', 'Local folder'],
  workspace_remote: ['远程', 'SSH host'],

  workspace_dir_title: ['选择工作空间目录', 'Pick a workspace folder'],
  workspace_switched: ['工作空间已切换', 'Workspace switched'],
  workspace_switch_failed: ['无法切换', 'Could not switch'],
} satisfies Labels
