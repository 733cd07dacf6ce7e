// The shortcuts page, on which a new combination is recorded.
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { isSettingsPageOpen } from '../settings-shell.ts'
import { comboFromShortcutEvent, isSameCombo } from './key-combos.ts'
import { getShortcutCombo, offeredShortcuts, SHORTCUT_DEFS, type ShortcutDef, saveShortcutCombo } from './shortcuts.ts'

/**
 * Lists the offered shortcuts and records a new combination for one of them. A click on a row's
 * button puts its definition into `recording` and redraws the list. From then on captureKey takes
 * the key presses, until Escape, a click elsewhere or an accepted combination ends it. The
 * function `record` turns down a combination that another shortcut holds and otherwise saves it.
 */
let recording: ShortcutDef | undefined

const showHint = (text: string, ok?: boolean) => setStatusLine($('shortcut-save-hint'), text, ok)

function shortcutRow(def: ShortcutDef) {
  const combo = getShortcutCombo(def.id)
  const isRecording = def === recording
  return html`
    <div class="setting-row">
      <span>${t(def.label)}${!isSameCombo(combo, def.defaultCombo) && html`<span class="tag">${t('shortcut_changed')}</span>`}</span>
      <button type="button" class="btn shortcut-combo ${isRecording && 'recording'}" data-shortcut-id="${def.id}" title="${t('shortcut_record_tip')}">${isRecording ? t('shortcut_recording') : combo}</button>
      ${def.desc && html`<p class="settings-note">${t(def.desc)}</p>`}
    </div>`
}

function setRecording(def: ShortcutDef | undefined, hint: string) {
  const list = $('shortcut-list')
  // The redraw replaces the buttons, so the focused one is remembered by its id and focused again
  // afterwards. Without a focused button the selector matches nothing.
  const focusedId = list.querySelector<HTMLElement>(':focus')?.dataset.shortcutId
  recording = def
  setHtml(list, offeredShortcuts().map(shortcutRow))
  list.querySelector<HTMLElement>(`[data-shortcut-id="${focusedId}"]`)?.focus()
  showHint(hint)
}

export const renderShortcutsSettingsPage = () => setRecording(undefined, '')

async function record(def: ShortcutDef, combo: string) {
  // Searches the whole table, so a shortcut that this host does not offer still holds its
  // combination. After a clash the recording goes on and the next press is tried.
  const holder = SHORTCUT_DEFS.find((other) => other !== def && isSameCombo(getShortcutCombo(other.id), combo))
  if (holder) return showHint(t('shortcut_taken', combo, t(holder.label)), false)
  const saved = saveShortcutCombo(def, combo)
  setRecording(undefined, '')
  // This comes after setRecording, which empties the hint.
  if (await saved) showHint(t('shortcut_saved', combo))
}

/** While a combination is recorded no other listener sees a key, not even Escape. */
function captureKey(event: KeyboardEvent) {
  // The page may have been left during a recording. The key then ends it and goes on to the other
  // listeners.
  if (!isSettingsPageOpen('shortcuts')) recording = undefined
  if (!recording) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (event.repeat) return
  const combo = comboFromShortcutEvent(event)
  // Ctrl pressed alone gives an empty combination, so the recording waits; K pressed with it gives
  // "Ctrl+K".
  if (event.key === 'Escape') setRecording(undefined, t('shortcut_cancelled'))
  else if (combo) void record(recording, combo)
}

export function initShortcutsPage() {
  onDataClick($('shortcut-list'), 'shortcut-id', (id) =>
    setRecording(
      SHORTCUT_DEFS.find((def) => def.id === id),
      t('shortcut_recording_hint'),
    ),
  )
  $('settings-overlay').addEventListener('click', ({ target }) => {
    // Clicks on the combination buttons are left out, or the click that starts a recording would
    // cancel it as well.
    if (recording && !(target as Element).closest('.shortcut-combo')) setRecording(undefined, t('shortcut_cancelled'))
  })
  // The capture phase puts this ahead of the bubbling keydown listeners on the document.
  document.addEventListener('keydown', captureKey, { capture: true })
}
