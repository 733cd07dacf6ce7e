// What a key sends. A shell on a host has a terminal device and edits its own line; a local one takes only characters.
import { TERMINAL_ESC } from './terminal-screen.ts'

const TERMINAL_KEY_SEQUENCES: Record<string, string> = {
  ArrowUp: '[A',
  ArrowDown: '[B',
  ArrowRight: '[C',
  ArrowLeft: '[D',
  Home: '[H',
  End: '[F',
  Delete: '[3~',
  PageUp: '[5~',
  PageDown: '[6~',
}
const PLAIN_KEYS: Record<string, string> = { Backspace: '\x7f', Tab: '\t' }

export type TerminalKey = Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>

export const withLineEnds = (text: string, remote: boolean) => text.replace(/\r\n|[\r\n]/g, remote ? '\r' : '\r\n')

function remoteSequence({ key, ctrlKey, altKey, metaKey }: TerminalKey) {
  if (TERMINAL_KEY_SEQUENCES[key]) return TERMINAL_ESC + TERMINAL_KEY_SEQUENCES[key]
  if (ctrlKey && !altKey && /^[a-z]$/i.test(key)) return String.fromCharCode(key.toUpperCase().charCodeAt(0) - 64)
  return altKey && !ctrlKey && !metaKey && key.length === 1 ? TERMINAL_ESC + key : null
}

/** Null for a key that keeps its usual meaning. */
export function terminalDataOfKey(event: TerminalKey, remote: boolean): string | null {
  const { key, ctrlKey, altKey, metaKey } = event
  if ((ctrlKey || metaKey) && key.toLowerCase() === 'v') return null // the paste brings the text
  // Ctrl together with Alt is how many keyboards report AltGr.
  if (key.length === 1 && ctrlKey === altKey && !metaKey) return key
  if (key === 'Enter') return withLineEnds('\n', remote)
  return (remote ? remoteSequence(event) : null) ?? PLAIN_KEYS[key] ?? null
}
