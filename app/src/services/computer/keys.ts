// The names of keys, and their virtual-key codes on Windows.
import { textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { MODIFIER_NAMES } from './actions.ts'
import { computerError } from './call.ts'

/**
 * Turns key names into virtual-key codes. The code tables are flattened once, at load, into one
 * map of modifiers and one of all other keys. A combination such as "ctrl+shift+a" is split at its
 * plus signs and each part is looked up in these maps, while a plain list of modifiers uses the
 * first map alone. A name that neither knows raises an error instead of being skipped.
 */
export interface Key {
  name: string
  vk: number
  extended?: boolean
}

export interface ParsedKeyCombo {
  modifiers: Key[]
  key: Key
}

/**
 * Modifiers count too, so all four leave room for one more key.
 */
const MAX_KEYS = 5

const MODIFIER_CODES = { win: 0x5b, ctrl: 0x11, alt: 0x12, shift: 0x10 }

// biome-ignore format: a table
const PLAIN_CODES = {
  enter: 0x0d, return: 0x0d, tab: 0x09, esc: 0x1b, escape: 0x1b, space: 0x20, backspace: 0x08,
  capslock: 0x14, numlock: 0x90, scrolllock: 0x91, pause: 0x13,
  minus: 0xbd, equal: 0xbb, comma: 0xbc, period: 0xbe, slash: 0xbf, backslash: 0xdc,
  semicolon: 0xba, quote: 0xde, backquote: 0xc0, bracketleft: 0xdb, bracketright: 0xdd,
  ...Object.fromEntries([...'abcdefghijklmnopqrstuvwxyz0123456789'].map((name) => [name, name.toUpperCase().charCodeAt(0)])),
  ...Object.fromEntries(Array.from({ length: 24 }, (_, at) => [`f${at + 1}`, 0x70 + at])),
}

// biome-ignore format: a table
const EXTENDED_CODES = {
  up: 0x26, down: 0x28, left: 0x25, right: 0x27, insert: 0x2d, delete: 0x2e, del: 0x2e,
  home: 0x24, end: 0x23, pageup: 0x21, pagedown: 0x22, printscreen: 0x2c, apps: 0x5d,
}

const keysOf = (codes: Record<string, number>, extended = false) =>
  Object.entries(codes).map(([name, vk]): [string, Key] => [name, { name, vk, extended }])

const MODIFIER_KEYS = new Map(keysOf(MODIFIER_CODES))
/**
 * No name is in both maps, so a token is either a modifier or a main key.
 */
const KEY_BY_NAME = new Map([...keysOf(PLAIN_CODES), ...keysOf(EXTENDED_CODES, true)])
/**
 * Modifiers come first so that they survive the cut to 40 names in the error text.
 */
const SUPPORTED_KEY_TOKENS = [...MODIFIER_NAMES, ...[...KEY_BY_NAME.keys()].sort()]

/**
 * Empty parts are dropped: "ctrl+" reads as "ctrl", and the plus sign itself can't be named as a
 * key.
 */
export const splitKeyCombo = (text: unknown) => textOf(text).split('+').map(trimmed).filter(Boolean)

/** Modifiers alone are a combination too: the first of them is then the key. */
export function parseKeyCombo(text: unknown): ParsedKeyCombo {
  const invalid = (reason: string) =>
    computerError(
      'INVALID_KEY',
      `组合键无效：${reason}（${JSON.stringify(textOf(text))}）`,
      `支持的键名：${SUPPORTED_KEY_TOKENS.slice(0, 40).join('、')}…；文本请用 action=type`,
    )
  const tokens = splitKeyCombo(text).map((token) => token.toLowerCase())
  if (!tokens.length) throw invalid('组合键为空')
  if (tokens.length > MAX_KEYS) throw invalid(`组合键过长（最多 ${MAX_KEYS} 个键）`)

  const modifiers: Key[] = []
  let main = ''
  for (const token of tokens) {
    const modifier = MODIFIER_KEYS.get(token)
    // Comparing objects is enough, since the map returns the same Key for the same name.
    if (modifier && modifiers.includes(modifier)) throw invalid(`修饰键 ${token} 重复`)
    if (modifier) modifiers.push(modifier)
    else if (main) throw invalid('最多一个非修饰键')
    else main = token
  }
  // "ctrl+shift" has no main key, so ctrl becomes the key and shift stays as its modifier. A main
  // token that no table knows was accepted in the loop and fails just below.
  const key = main ? KEY_BY_NAME.get(main) : modifiers.shift()
  if (!key) throw invalid(`不认识的键「${main}」`)
  // Compared by code, so that "del" is refused like "delete".
  if (key.vk === EXTENDED_CODES.delete && tokens.includes('ctrl') && tokens.includes('alt'))
    throw invalid('Ctrl+Alt+Delete 是系统安全序列，无法用软件注入')
  return { modifiers, key }
}

export const unknownModifierError = (name: string) =>
  computerError('INVALID_ARG', `不支持的修饰键「${name}」`, `modifiers 只支持：${MODIFIER_NAMES.join(' / ')}`)

/** Each once, in lower case. */
export const modifierNamesOf = (names: readonly unknown[] = []) =>
  [...new Set(names.map((name) => trimmed(name).toLowerCase()))].filter(Boolean)

/**
 * Without a list the result is empty; otherwise the keys keep the order in which they were first
 * named.
 */
export function normalizeModifiers(names?: readonly unknown[]): Key[] {
  return modifierNamesOf(names).map((name) => {
    const key = MODIFIER_KEYS.get(name)
    if (!key) throw unknownModifierError(name)
    return key
  })
}
