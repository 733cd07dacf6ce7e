// The user's switches for how the thinking of a turn is shown.

import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { renderChatFromMessagesYielding } from '../chat/render-chat.ts'
import { readStoredJson, writeStored } from '../core/stored-keys.ts'

/**
 * These keys and their boolean values are also what a stored value is checked against when it is
 * read back.
 */
const DEFAULT_TRACE_PREFS = {
  showReasoning: true,
  showTitles: true,
  expandShell: false,
  expandEdit: true,
  followWrites: true,
  showReadiness: true,
  dampedFlow: true,
}

export type TracePrefs = typeof DEFAULT_TRACE_PREFS

/**
 * The switches whose change needs the chat drawn again; the others are stored and applied without
 * that.
 */
const REDRAWS_CHAT: ReadonlySet<keyof TracePrefs> = new Set([
  'showReasoning',
  'showTitles',
  'expandShell',
  'expandEdit',
])

/**
 * Replaced as a whole on each change, so read its fields at the moment of use: a copy kept from
 * earlier goes stale.
 */
export let tracePrefs: Readonly<TracePrefs> = DEFAULT_TRACE_PREFS
let reducedMotion: MediaQueryList | undefined

/**
 * Until initTracePrefs has run there is no media query, and the switch alone decides.
 */
export const isThinkingDampedFlow = () => tracePrefs.dampedFlow && !reducedMotion?.matches

function applyThinkingFlow() {
  const { dataset } = document.documentElement
  if (isThinkingDampedFlow()) dataset.thinkingFlow = 'damped'
  else delete dataset.thinkingFlow
}

export function setTracePref(name: keyof TracePrefs, on: boolean) {
  // Assigned before the calls below, since applyThinkingFlow reads it.
  tracePrefs = { ...tracePrefs, [name]: on }
  writeStored('tracePrefs', JSON.stringify(tracePrefs))
  applyThinkingFlow()
  if (REDRAWS_CHAT.has(name)) void renderChatFromMessagesYielding()
}

export function initTracePrefs() {
  const stored = Object.entries(fieldsOf(readStoredJson('tracePrefs')))
  // From {"expandShell":true,"showTitles":"no"} only expandShell is kept, and showTitles falls
  // back to its default, true.
  const known = stored.filter(([name, on]) => name in DEFAULT_TRACE_PREFS && typeof on === 'boolean')
  tracePrefs = { ...DEFAULT_TRACE_PREFS, ...Object.fromEntries(known) }
  reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  reducedMotion.addEventListener('change', applyThinkingFlow)
  applyThinkingFlow()
}
