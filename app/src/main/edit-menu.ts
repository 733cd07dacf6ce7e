// What a right-click in the page offers.
import type { EditAction, EditMenuItem, EditTarget } from '../services/shell/shell.ts'

const LABELS: Record<EditAction, [chinese: string, english: string]> = {
  cut: ['剪切', 'Cut'],
  copy: ['复制', 'Copy'],
  paste: ['粘贴', 'Paste'],
  selectAll: ['全选', 'Select all'],
}

export function buildEditContextMenuTemplate(target: EditTarget): EditMenuItem[] {
  const { isEditable, selectionText, editFlags, language } = target
  const item = (action: EditAction, enabled = true) => ({
    label: LABELS[action][language.startsWith('en') ? 1 : 0],
    action,
    enabled,
  })
  if (!isEditable) return selectionText.trim() ? [item('copy'), 'separator', item('selectAll')] : []
  return [
    item('cut', editFlags.canCut),
    item('copy', editFlags.canCopy),
    item('paste', editFlags.canPaste),
    'separator',
    item('selectAll', editFlags.canSelectAll),
  ]
}
