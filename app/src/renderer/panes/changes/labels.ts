// The labels of the changes pane, and of the diffs in the side panel.
import type { Labels } from '../../ui/i18n.ts'

/**
 * Each key holds a pair: the Chinese text first, then the English. A %s is a slot for a value,
 * such as the path in changes_deleted_tooltip, so both texts of a pair need the same slots.
 * `satisfies` checks the shape and still keeps the exact keys in the type.
 */
export const CHANGES_LABELS = {
  changes_title: ['变更', 'Changes'],
  changes_none: ['本会话暂无文件变更', 'No files changed in this conversation'],
  changes_list_empty: ['Agent 修改的文件会显示在这里', 'Files that the agent changes appear here'],
  changes_pick_one: ['选择文件查看 diff 摘要', 'Select a file to see its diff'],
  changes_deleted_tooltip: ['%s（文件已删除）', '%s (deleted)'],

  diff_preview_loading: ['加载 diff…', 'Loading the diff…'],
  diff_preview_failed: ['无法加载 diff：%s', 'Could not load the diff: %s'],
  diff_only_fragments: ['文件较大，仅显示变更片段', 'The file is large: only the changed part is shown'],
  diff_before: ['修改前', 'Before'],
  diff_after: ['修改后', 'After'],
  diff_before_empty: ['（空 / 新建）', '(empty or new)'],
  diff_after_empty: ['（空）', '(empty)'],
  diff_middle_cut: ['... diff 内容过大，已省略中间部分 ...', '... too long: the middle is left out ...'],
} satisfies Labels
