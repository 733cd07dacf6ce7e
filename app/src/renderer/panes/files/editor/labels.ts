// The labels of the tabs and the editing area.
import type { Labels } from '../../../ui/i18n.ts'

/**
 * Holds the texts of the tabs, the save button, the notes and the write badge, each as a pair with
 * Chinese first and English second. Callers pass the values for %s by position, so both texts of a
 * pair need the same placeholders in the same order: editor_translated_paths gets the path asked
 * for, then the one opened. The key names matter too, since save.ts keeps four of them as a
 * document's save state and the editor head looks up its button text by that key.
 */
export const EDITOR_LABELS = {
  editor_tabs: ['打开的文件', 'Open files'],
  editor_unsaved: ['未保存', 'Unsaved'],
  editor_tab_unsaved: ['%s（未保存）', '%s (unsaved)'],
  editor_reload_unsaved: [
    '「%s」有未保存的修改，重新从磁盘加载会丢弃，继续吗？',
    '“%s” has unsaved changes, which a reload from disk discards. Continue?',
  ],
  editor_close_unsaved: ['「%s」还有未保存的修改，仍要关闭吗？', '“%s” has unsaved changes. Close it anyway?'],
  editor_save: ['保存', 'Save'],
  editor_saving: ['保存中…', 'Saving…'],
  editor_saved: ['已保存', 'Saved'],
  editor_save_failed: ['保存失败', 'Save failed'],
  editor_save_changed: [
    '「%s」在打开后已被修改，保存会覆盖磁盘上的这些修改，仍要保存吗？',
    '“%s” has changed on disk since it was opened. Save over those changes?',
  ],
  editor_save_deleted: ['「%s」已不在磁盘上，要重新创建吗？', '“%s” is no longer on disk. Create it again?'],
  editor_read_only: ['只读：保存会损坏这个文件', 'Read-only: saving would damage this file'],
  editor_not_utf8: [
    '不是 UTF-8 文本（可能是 GBK 等其他编码或二进制文件），以只读方式显示',
    'Not UTF-8 text (another encoding such as GBK, or a binary file): shown read-only',
  ],
  editor_truncated: [
    '内容过长，仅显示部分内容（可用 offset/maxBytes 分块读取）',
    'Too long: only a part is shown (it can be read in pieces with offset/maxBytes)',
  ],
  editor_translated: [
    '原路径在远程不存在，已打开文件名匹配到的文件：%s',
    'The path does not exist on the remote host; a file of the same name was opened: %s',
  ],
  editor_translated_paths: ['原路径：%s\n当前文件：%s', 'Path asked for: %s\nThis file: %s'],
  editor_writing: ['写入中…', 'Writing…'],
  editor_updated: ['已更新', 'Updated'],
  editor_follow_paused: ['已暂停跟随', 'Following paused'],
} satisfies Labels
