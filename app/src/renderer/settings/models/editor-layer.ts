// A model page shows its list or its editor. What an editor holds is a draft until it is saved.
import { refreshComposerBuiltinModels } from '../../composer/model-pick/supplier-models.ts'
import type { PageSettings } from '../../models/normalize-settings.ts'
import { replaceSettings, saveSettings, settings } from '../../models/settings-store.ts'
import { $ } from '../../ui/dom.ts'
import { scrollPagesToTop } from '../../ui/window-dialog.ts'
import { closeSettingsLayer, setSettingsLayerCloser } from '../settings-shell.ts'
import { clearFieldErrors } from './editor-fields.ts'
import { renderModelLists } from './model-pages.ts'

export type ModelList = 'customModels' | 'embeddingModels' | 'modelSuppliers'

/** Aborted when the editor closes: an answer that comes after that belongs to no draft. */
export function openEditorLayer(list: HTMLElement, editor: HTMLElement, entryId: string): AbortSignal {
  const editing = new AbortController()

  function show(isEditing: boolean) {
    list.hidden = isEditing
    editor.hidden = !isEditing
    scrollPagesToTop($('settings-overlay'))
  }

  setSettingsLayerCloser(() => {
    const hadFocus = document.activeElement?.closest('nav') === null
    editing.abort()
    setSettingsLayerCloser()
    clearFieldErrors()
    for (const key of editor.querySelectorAll<HTMLInputElement>('[type="password"]')) key.value = ''
    renderModelLists()
    show(false)
    const ownRow = list.querySelector<HTMLElement>(`[data-edit="${CSS.escape(entryId)}"]`)
    if (hadFocus) (ownRow ?? list.querySelector('button'))?.focus()
  })
  show(true)
  editor.querySelector('input')?.focus()
  return editing.signal
}

/** The entry takes the place of the one with its id, or comes last. */
export const withEntry = (entries: readonly { id: string }[], entry: { id: string }) =>
  entries.some(({ id }) => id === entry.id)
    ? entries.map((old) => (old.id === entry.id ? entry : old))
    : [...entries, entry]

export const withoutEntry = (name: ModelList, entryId: string) => settings[name].filter(({ id }) => id !== entryId)

/** Closes the editor. After a refusal it stays open, and the page does not go on with a list that the file lacks. */
export async function saveModelList(name: ModelList, entries: readonly object[], closed: AbortSignal) {
  const before: PageSettings = settings
  const isSaved = await saveSettings({ ...before, [name]: entries })
  if (!isSaved) {
    replaceSettings({ ...settings, [name]: before[name] })
    refreshComposerBuiltinModels()
  }
  if (closed.aborted) renderModelLists()
  else if (isSaved) closeSettingsLayer()
  return isSaved
}
