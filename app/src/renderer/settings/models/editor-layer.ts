// A model page shows its list or its editor. What an editor holds is a draft until it is saved.
import { mergeSettingsEdits } from '../../../foundation/settings/model-settings-edits.ts'
import { refreshComposerBuiltinModels } from '../../composer/model-pick/supplier-models.ts'
import { normalizeSettings, type PageSettings } from '../../models/normalize-settings.ts'
import { replaceSettings, saveSettings, settings } from '../../models/settings-store.ts'
import { $ } from '../../ui/dom.ts'
import { scrollPagesToTop } from '../../ui/window-dialog.ts'
import { closeSettingsLayer, setSettingsLayerCloser } from '../settings-shell.ts'
import { clearFieldErrors } from './editor-fields.ts'

export type ModelList = 'customModels' | 'embeddingModels' | 'modelSuppliers'

/** What the open editor was filled from. */
let filledFrom: PageSettings

/** Aborted when the editor closes: an answer that comes after that belongs to no draft. */
export function openEditorLayer(list: HTMLElement, editor: HTMLElement, entryId: string): AbortSignal {
  const editing = new AbortController()
  filledFrom = settings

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

export const withoutEntry = (entries: readonly { id: string }[], entryId: string) =>
  entries.filter(({ id }) => id !== entryId)

/** Closes the editor. After a refusal it stays open, and the page does not go on with a list that the file lacks. */
export async function saveModelList<Name extends ModelList>(
  name: Name,
  edit: (entries: PageSettings[Name]) => readonly object[],
  closed: AbortSignal,
) {
  const before = settings
  const edited = normalizeSettings({ ...filledFrom, [name]: edit(filledFrom[name]) })
  const isSaved = await saveSettings(mergeSettingsEdits({ ...filledFrom }, { ...edited }, { ...before }))
  if (!isSaved) {
    replaceSettings({ ...settings, [name]: before[name] })
    refreshComposerBuiltinModels()
  }
  if (isSaved && !closed.aborted) closeSettingsLayer()
  return isSaved
}
