// The local storage of the page's origin, in and out.
import { isRecord, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import type { PageScripts } from './scripts.ts'

/**
 * Writes given entries into the local storage of the page's origin, and reads the whole of it back
 * out. On import each entry is tried by itself, so one that the browser refuses doesn't keep the
 * others out.
 */
export const importLocalStorage: PageScripts['importLocalStorage'] = (entries) => {
  if (!isRecord(entries)) return { ok: false, error: 'localStorage 必须是键值对象' }
  let applied = 0
  for (const [key, value] of Object.entries(entries)) {
    try {
      localStorage.setItem(key, textOf(value))
      applied++
    } catch {
      // Full or not allowed, which the count tells.
    }
  }
  return { ok: true, applied, origin: location.origin }
}

export const readLocalStorage: PageScripts['readLocalStorage'] = () => {
  try {
    // The spread turns the holes of the new array into undefined, as map would skip holes.
    const keys = [...Array(localStorage.length)].map((_, index) => localStorage.key(index) ?? '')
    const items = Object.fromEntries(keys.map((key) => [key, localStorage.getItem(key) ?? '']))
    return { ok: true, origin: location.origin, count: keys.length, items }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}
