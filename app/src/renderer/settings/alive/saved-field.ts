// A text field that saves itself when the typing pauses, and whose unsaved text is never written over.
import { readStored, removeStored, type StoredName, writeStored } from '../../core/stored-keys.ts'

const ALIVE_TEXT_SAVE_DELAY_MS = 800

export type SavedField = ReturnType<typeof bindSavedField>

/**
 * `store` answers the text as it was kept, or null when it was not. Until then the text is also kept under
 * `unsavedName`, for the next page to store: a request that is sent while a page goes is not heard.
 */
export function bindSavedField(
  field: HTMLInputElement | HTMLTextAreaElement,
  store: (typed: string) => Promise<string | null>,
  unsavedName?: StoredName,
) {
  /** What the field held when it last agreed with the stored text. */
  let synced = ''
  let timer: number | undefined
  let saves = Promise.resolve()

  function show(stored: string) {
    if (field.value !== synced || field === document.activeElement) return
    field.value = synced = stored
  }

  async function saveLatest() {
    const typed = field.value
    const stored = typed === synced ? null : await store(typed)
    if (stored !== null) {
      synced = typed
      show(stored)
    }
    if (unsavedName && field.value === synced) removeStored(unsavedName)
  }

  /** One at a time: of those that wait, the first saves the latest text and the others find nothing to do. */
  function save() {
    clearTimeout(timer)
    saves = saves.then(saveLatest)
    return saves
  }

  function onKeyDown(event: KeyboardEvent) {
    const isNewLine = field instanceof HTMLTextAreaElement && !event.ctrlKey && !event.metaKey
    if (event.key !== 'Enter' || event.isComposing || event.keyCode === 229 || isNewLine) return
    event.preventDefault()
    void save()
  }

  const element: HTMLElement = field
  element.addEventListener('keydown', onKeyDown)
  element.addEventListener('change', save)
  element.addEventListener('input', () => {
    if (unsavedName) writeStored(unsavedName, JSON.stringify(field.value))
    clearTimeout(timer)
    timer = window.setTimeout(save, ALIVE_TEXT_SAVE_DELAY_MS)
  })

  async function storeLeftText(name: StoredName) {
    const left = readStored(name)
    if (!left) return
    removeStored(name)
    const typed: string = JSON.parse(left)
    if ((await store(typed)) === null) field.value = typed
  }

  if (unsavedName) saves = storeLeftText(unsavedName)

  return { show, save }
}
