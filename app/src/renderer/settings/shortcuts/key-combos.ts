// A key combination as text, "Ctrl+Alt+Shift+K": from a key press, and from what was stored. "Ctrl" is also Command.

const NO_MAIN_KEY = new Set([
  'Control',
  'Alt',
  'Shift',
  'Meta',
  'OS',
  'AltGraph',
  'CapsLock',
  'Process',
  'Dead',
  'Unidentified',
])
/** Any other key without a modifier would break typing. */
const SHORTCUT_BARE_KEY_RE = /^F(?:[1-9]|1\d|2[0-4])$/
const MODIFIER_NAMES = {
  Ctrl: /^(?:ctrl|control|cmd|command|meta|win|super)$/i,
  Alt: /^(?:alt|option)$/i,
  Shift: /^shift$/i,
}
/** "+" joins the parts of a combination, so it can't be one. */
const SPELLED_KEYS = new Map([
  [' ', 'Space'],
  ['Spacebar', 'Space'],
  ['+', 'Plus'],
])

export type KeyPress = Pick<KeyboardEvent, 'code' | 'key' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>

const normalizeShortcutKey = (name: string) => SPELLED_KEYS.get(name) ?? (name.length === 1 ? name.toUpperCase() : name)

/** Letters and digits go by their place on the keyboard, so that a change of layout moves no shortcut. */
function shortcutKeyFromEvent({ code, key }: KeyPress) {
  const physical = /^(?:Key(?=[A-Z]$)|Digit(?=\d$)|(?=F\d\d?$))(.+)/.exec(code)?.[1]
  return physical ?? (!key || NO_MAIN_KEY.has(key) ? '' : normalizeShortcutKey(key))
}

/** Empty for a press that can't be a shortcut. */
export function comboFromShortcutEvent(press: KeyPress) {
  const key = shortcutKeyFromEvent(press)
  const held = [(press.ctrlKey || press.metaKey) && 'Ctrl', press.altKey && 'Alt', press.shiftKey && 'Shift'].filter(
    Boolean,
  )
  return key && (held.length || SHORTCUT_BARE_KEY_RE.test(key)) ? [...held, key].join('+') : ''
}

/** One spelling for all ways to write a combination; empty without a main key. */
function canonicalCombo(text: string) {
  const parts = text.split('+').map((part) => part.trim())
  const modifiers = Object.entries(MODIFIER_NAMES)
  const held = modifiers.filter(([, names]) => parts.some((part) => names.test(part))).map(([name]) => name)
  const key = parts.findLast((part) => part && !modifiers.some(([, names]) => names.test(part)))
  return key ? [...held, normalizeShortcutKey(key).toUpperCase()].join('+') : ''
}

export const isSameCombo = (a: string, b: string) => canonicalCombo(a) !== '' && canonicalCombo(a) === canonicalCombo(b)
