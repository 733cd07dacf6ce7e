// The shortcuts that the user can rebind. The matcher reads the settings at each press, so a change holds at once.

import type { Bridge } from '../../../bridge/channels.ts'
import { toggleVoiceRecording } from '../../composer/voice/voice-input.ts'
import { hostOffers } from '../../core/bridge.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { toggleExecuteModal } from '../../dialogs/execute/execute-dialog.ts'
import { openHelpModal } from '../../dialogs/help/help-dialog.ts'
import { saveSettings, settings } from '../../models/settings-store.ts'
import { i18nText, type LabelKey } from '../../ui/i18n.ts'
import { openSettingsModal, toggleSettingsSkillsPage } from '../settings-shell.ts'
import { comboFromShortcutEvent, isSameCombo, type KeyPress } from './key-combos.ts'

/**
 * Defines the shortcuts and runs the one whose combination matches a key press. A stored
 * combination comes before the default of its definition. At each press the listener from
 * initShortcuts goes through the offered shortcuts in the order of the table and runs the first
 * match. Saving a combination also rewrites the labels in the markup that quote it.
 */
export interface ShortcutDef {
  id: string
  label: LabelKey
  desc?: LabelKey
  defaultCombo: string
  /** A host whose bridge lacks this method does not have it. */
  needs?: keyof Bridge
  run(): void
}

export const SHORTCUT_DEFS: readonly ShortcutDef[] = [
  {
    id: 'voice.toggle',
    label: 'shortcut_voice',
    desc: 'shortcut_voice_desc',
    defaultCombo: 'Ctrl+M',
    run: () => toggleVoiceRecording(),
  },
  {
    id: 'settings.open',
    label: 'shortcut_settings',
    desc: 'shortcut_settings_desc',
    defaultCombo: 'Alt+S',
    run: () => openSettingsModal(),
  },
  {
    id: 'skills.open',
    label: 'shortcut_skills',
    desc: 'shortcut_toggles',
    defaultCombo: 'Alt+K',
    needs: 'scanSkills',
    run: () => toggleSettingsSkillsPage(),
  },
  {
    id: 'automation.open',
    label: 'shortcut_automation',
    desc: 'shortcut_toggles',
    defaultCombo: 'Alt+E',
    run: () => toggleExecuteModal(),
  },
  { id: 'help.open', label: 'shortcut_help', defaultCombo: 'Alt+H', run: () => openHelpModal() },
]

/**
 * Both the settings page and the key listener use this list, so a shortcut that the host lacks is
 * neither shown nor run.
 */
export const offeredShortcuts = () => SHORTCUT_DEFS.filter(({ needs }) => hostOffers(needs))

/**
 * An id that is neither stored nor defined gives an empty text, which isSameCombo matches with
 * nothing.
 */
export const getShortcutCombo = (id: string) =>
  settings.shortcuts[id] ?? SHORTCUT_DEFS.find((def) => def.id === id)?.defaultCombo ?? ''

/**
 * The comparison is by canonical spelling: a stored "cmd+shift+k" matches a press that reads
 * "Ctrl+Shift+K". A press that can't be a shortcut reads as empty and matches none.
 */
const matchesShortcut = (press: KeyPress, id: string) =>
  isSameCombo(comboFromShortcutEvent(press), getShortcutCombo(id))

/** Only what differs from its default is stored. */
export function saveShortcutCombo({ id, defaultCombo }: ShortcutDef, combo: string) {
  const saved = saveSettings({
    ...settings,
    shortcuts: { ...settings.shortcuts, [id]: combo === defaultCombo ? '' : combo },
  })
  // Runs as soon as saveSettings has returned, without waiting for the result that the caller
  // awaits.
  syncShortcutLabels()
  return saved
}

/** Markup quotes a combination with `data-shortcut-label`: as its text, or in the tooltip that it names. */
function syncShortcutLabels() {
  for (const label of document.querySelectorAll<HTMLElement>('[data-shortcut-label]')) {
    const { shortcutLabel, shortcutTitleTpl } = label.dataset
    const combo = getShortcutCombo(shortcutLabel!)
    // A function as replacement inserts the combination literally; in a plain string, patterns
    // that begin with "$" would be expanded.
    if (shortcutTitleTpl) label.title = i18nText(shortcutTitleTpl).replace('%s', () => combo)
    else label.textContent = combo
  }
}

export function initShortcuts() {
  syncShortcutLabels()
  // The tooltips are built from translated templates, so they have to be made again in the new
  // language.
  onPageEvent('zolvar:language-change', syncShortcutLabels)
  document.addEventListener('keydown', (event) => {
    const action = offeredShortcuts().find(({ id }) => matchesShortcut(event, id))?.run
    if (!action) return
    event.preventDefault()
    // Repeats of a held key are swallowed without running the action. Otherwise holding Alt+K
    // would open and close the skills page over and over.
    if (!event.repeat) action()
  })
}
