// What a session's pages wrote to their console, and the errors that they did not catch.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { createJournal, type JournalEntry, type JournalFilter } from './journal.ts'
import { PAGE_ERROR_MARKER, UNHANDLED_REJECTION_MARKER } from './marks.ts'

const ENTRY_TEXT_MAX = 2000
/**
 * The order matters: a numeric level is used as an index into this list, so 0 gives 'debug' and 3
 * gives 'error'.
 */
const LEVELS = ['debug', 'info', 'warn', 'error'] as const

export interface ConsoleEntry extends JournalEntry {
  source: 'console' | 'pageerror' | 'unhandledrejection'
  level: (typeof LEVELS)[number] | 'log'
  text: string
  line?: number
}

export type ConsoleFilter = JournalFilter<'level' | 'errorsOnly'>

/**
 * Brings numbers and names to one set of levels. 'warning' and 'verbose' are mapped by hand, since
 * the list has other words for them; whatever is not in the list, such as 7 or 'table', becomes
 * 'log'.
 */
function normalizeLevel(raw: unknown): ConsoleEntry['level'] {
  if (typeof raw === 'number') return LEVELS[raw] ?? 'log'
  const name = textOf(raw).toLowerCase()
  if (name === 'warning') return 'warn'
  if (name === 'verbose') return 'debug'
  return LEVELS.find((level) => level === name) ?? 'log'
}

/**
 * The marker at the start of the text decides before the given level does: '[zolvar-pageerror] x
 * is undefined' becomes source 'pageerror', level 'error' and text 'x is undefined', whatever
 * level came with it.
 */
export function classifyConsoleEntry(level: unknown, text: string): Pick<ConsoleEntry, 'source' | 'level' | 'text'> {
  for (const [marker, source] of [
    [PAGE_ERROR_MARKER, 'pageerror'],
    [UNHANDLED_REJECTION_MARKER, 'unhandledrejection'],
  ] as const)
    if (text.startsWith(marker)) return { source, level: 'error', text: text.slice(marker.length).trim() }
  return { source: 'console', level: normalizeLevel(level), text }
}

const isError = (entry: ConsoleEntry) => entry.level === 'error'

/**
 * The wanted level is normalized like the stored ones, so a filter of 'warning' finds entries kept
 * as 'warn'.
 */
const passes = (entry: ConsoleEntry, { level, errorsOnly }: ConsoleFilter) =>
  (!errorsOnly || isError(entry)) && (!level || entry.level === normalizeLevel(level))

export function createConsoleJournal() {
  const { append, matching, list, clear } = createJournal({
    idPrefix: 'con',
    capacity: 500,
    defaultLimit: 50,
    maxLimit: 200,
    passes,
  })

  function add({ source, level, text, url, line, engine }: Omit<ConsoleEntry, 'id' | 'ts'>) {
    const cut = { text: text.slice(0, ENTRY_TEXT_MAX), url: url.slice(0, 500) }
    append((id) => ({ id, ts: Date.now(), source, level, ...cut, line, engine }))
  }

  // The filter's limit plays no part here. Errors are counted among the newest 50 matches only:
  // with 120 matches and errors just in the first 70, recentErrors is 0.
  function status(filter: ConsoleFilter = {}) {
    const entries = matching(filter)
    return { total: entries.length, recentErrors: entries.slice(-50).filter(isError).length }
  }

  return { add, list, clear, status }
}

export const summarizeConsoleEntries = (entries: ConsoleEntry[]) => ({
  count: entries.length,
  errorCount: entries.filter(isError).length,
  entries: entries.map(({ engine: _, ...entry }) => ({ ...entry, text: entry.text.slice(0, 300) })),
})
