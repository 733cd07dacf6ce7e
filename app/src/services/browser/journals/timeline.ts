// What a session's pages saw happen and what the agent did, in one order: the evidence when a click seems lost.
import {
  fieldsOf,
  isGiven,
  isRecord,
  listOf,
  parseJsonOrUndefined,
  textOf,
} from '../../../foundation/base/unknown-value.ts'
import type { Engine } from '../engine-target.ts'
import { createJournal, type JournalEntry, type JournalFilter } from './journal.ts'
import { TIMELINE_CHANNEL } from './marks.ts'

export interface TimelineTarget {
  tag: string
  id: string
  class: string
  text: string
  selector: string
}

export interface TimelineEntry extends JournalEntry {
  type: string
  source: 'agent' | 'page'
  frame: string
  target: TimelineTarget | null
  value?: string
  key?: string
  reason?: string
  /**
   * Set only for a failure; a success leaves it undefined.
   */
  ok?: false
  error?: string
}

/** What the agent did. The text typed into a password field is never its `value`. */
export interface AgentAction {
  url?: string
  frame?: string
  target?: Partial<TimelineTarget>
  value?: string
  key?: string
  reason?: string
  ok?: boolean
  error?: string
}

export type TimelineFilter = JournalFilter<'source' | 'frame' | 'types' | 'type'>

const lowerCase = (value: unknown) => textOf(value).toLowerCase()

/**
 * All the given filters must hold together, so types ['click'] with type 'input' lets nothing
 * through. The frame matches on a part of its name and in any case, while entry types must match
 * exactly.
 */
function passes(entry: TimelineEntry, { source, frame, types, type }: TimelineFilter): boolean {
  const wanted = listOf(types)
  return (
    (!source || entry.source === lowerCase(source)) &&
    lowerCase(entry.frame).includes(lowerCase(frame)) &&
    (!wanted.length || wanted.includes(entry.type)) &&
    (!type || entry.type === type)
  )
}

// Any page can call the binding, so every text is cut.
const cut = (value: unknown, length: number) => textOf(value).slice(0, length)
/**
 * Keeps a field that was not given undefined instead of turning it into text.
 */
const cutIfGiven = (value: unknown, length: number) => (isGiven(value) ? cut(value, length) : undefined)

const targetOf = (target: Record<string, unknown>): TimelineTarget => ({
  tag: cut(target.tag, 120),
  id: cut(target.id, 200),
  class: cut(target.class, 120),
  text: cut(target.text, 120),
  selector: cut(target.selector, 200),
})

const parseRow = (text: string) => fieldsOf(parseJsonOrUndefined(text))

export function createTimelineJournal() {
  const { append, matching, list, clear } = createJournal({
    idPrefix: 'evt',
    capacity: 400,
    defaultLimit: 80,
    maxLimit: 300,
    passes,
  })

  // A positive time in the row is kept, so a page event bears the moment it was seen in the page;
  // otherwise the host's clock is used. Entries stay in the order of their arrival and are not
  // sorted by that time.
  function add(row: Record<string, unknown>, source: TimelineEntry['source'], engine: Engine) {
    append((id) => ({
      id,
      ts: typeof row.ts === 'number' && row.ts > 0 ? row.ts : Date.now(),
      type: cut(row.type, 40) || 'unknown',
      source,
      engine,
      url: cut(row.url, 500),
      frame: cut(row.frame, 40),
      target: isRecord(row.target) ? targetOf(row.target) : null,
      value: cutIfGiven(row.value, 200),
      key: cutIfGiven(row.key, 40),
      reason: cutIfGiven(row.reason, 80),
      ok: row.ok === false ? false : undefined,
      error: cutIfGiven(row.error, 300),
    }))
  }

  // Rows without the channel tag are dropped. The fields are picked by name, and the source is
  // fixed here, so a page can neither pass its row off as the agent's nor set ok or error.
  function addBindingPayload(text: string, engine: Engine) {
    const { channel, type, ts, frame, target, value, key, reason, url } = parseRow(text)
    if (channel === TIMELINE_CHANNEL) add({ type, ts, frame, target, value, key, reason, url }, 'page', engine)
  }

  // Counts every match, whatever the filter's limit. Three page clicks and one agent click give
  // total 4, pageEvents 3, agentEvents 1 and counts { click: 4 }.
  function status(filter: TimelineFilter = {}) {
    const entries = matching(filter)
    const pageEvents = entries.filter((entry) => entry.source === 'page').length
    const byType = Map.groupBy(entries, (entry) => entry.type)
    const counts = Object.fromEntries([...byType].map(([type, ofType]) => [type, ofType.length]))
    return { total: entries.length, pageEvents, agentEvents: entries.length - pageEvents, counts }
  }

  return {
    // The type comes after the spread, so it wins over a type that the action might carry.
    addAction: (type: string, engine: Engine, action: AgentAction) => add({ ...action, type }, 'agent', engine),
    addBindingPayload,
    list,
    clear,
    status,
  }
}

/** Typing makes an "input" entry for each key: they are shown only on request. */
export function summarizeTimeline(entries: TimelineEntry[], { includeInput }: { includeInput: boolean }) {
  // Of 10 entries with 7 of type 'input', count stays 10 and shown is 3, which tells the reader
  // that some were left out. The target shrinks to its selector, or its tag if that is empty, and
  // its text moves up into the entry.
  const shown = entries
    .filter((entry) => includeInput || entry.type !== 'input')
    .map(({ engine: _, ...entry }) => ({
      ...entry,
      url: entry.url.slice(0, 160),
      target: entry.target?.selector || entry.target?.tag || '',
      text: cut(entry.target?.text, 60),
    }))
  return { count: entries.length, shown: shown.length, entries: shown }
}
