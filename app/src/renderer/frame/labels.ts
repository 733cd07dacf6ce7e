// The labels of the title bar and of the side panel's shell.
import type { Labels } from '../ui/i18n.ts'

export const FRAME_LABELS = {
  app_title: ['Zolvar Agent', 'Zolvar Agent'],
  menu_settings: ['设置', 'Settings'],
  menu_help: ['帮助', 'Help'],
  minimize: ['最小化', 'Minimize'],
  maximize: ['最大化', 'Maximize'],
  restore: ['向下还原', 'Restore'],
  close_tray: ['关闭到托盘', 'Close to tray'],
  close_quit: ['关闭并退出', 'Close and quit'],
  side_panel: ['工作区面板', 'Workspace panel'],
  side_panel_title: [
    '工作区面板（变更 / 文件 / 产物 / 上下文 …）',
    'Workspace panel (changes / files / artifacts / context …)',
  ],
  side_panel_maximize: ['占满整块区域（只看面板内容）', 'Fill the whole area (panel only)'],
  side_panel_split: ['还原分栏（显示对话）', 'Back to the split view (show the conversation)'],
  side_panel_resize: ['调整面板宽度', 'Resize the panel'],
} satisfies Labels
