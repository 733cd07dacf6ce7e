// The recent web requests of a session's pages, without headers or bodies, and their form as an HTTP Archive.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { createJournal, type JournalEntry, type JournalFilter } from './journal.ts'

export interface NetworkEntry extends JournalEntry {
  method: string
  /** None without a response. */
  status?: number
  statusText: string
  resourceType: string
  durationMs?: number
  /** No response, or a status of 400 or above. */
  failed: boolean
  error?: string
}

export type NetworkFilter = JournalFilter<'types' | 'errorsOnly'>
/** A request that has ended. */
export type NetworkReport = Omit<NetworkEntry, 'id' | 'ts' | 'statusText' | 'failed'> & { statusText?: string }

function passes(entry: NetworkEntry, { types, errorsOnly }: NetworkFilter): boolean {
  const wanted = [types ?? []].flat().map((type) => textOf(type).toLowerCase())
  return (!errorsOnly || entry.failed) && (!wanted.length || wanted.includes(entry.resourceType.toLowerCase()))
}

export function createNetworkJournal() {
  const { append, matching, list, clear } = createJournal({
    idPrefix: 'net',
    capacity: 500,
    defaultLimit: 50,
    maxLimit: 200,
    passes,
  })

  /** What the pages have sent since the agent last began to act. */
  const unanswered = new Set<unknown>()

  /** What only reads is no order, and no page awaits the answer to a beacon. */
  function sends(request: unknown, method: string, type: string) {
    if (/^(document|fetch|xhr)$/i.test(type) && !/^(GET|HEAD|OPTIONS)$/.test(method)) unanswered.add(request)
  }

  function add({ statusText = '', error, ...report }: NetworkReport) {
    const failed = report.status === undefined || report.status >= 400
    append((id) => ({ id, ts: Date.now(), ...report, statusText, failed, error: error?.slice(0, 200) }))
  }

  function status(filter: NetworkFilter = {}) {
    const entries = matching(filter)
    return { total: entries.length, recentFailed: entries.slice(-30).filter((entry) => entry.failed).length }
  }

  return { unanswered, sends, add, list, clear, status }
}

export const summarizeHarEntries = (entries: NetworkEntry[]) => ({
  count: entries.length,
  entries: entries.map(({ engine: _, ...entry }) => ({ ...entry, url: entry.url.slice(0, 500) })),
})

/** The archive's mark for a size or a time that is not known. */
const UNKNOWN = -1

function harEntry(entry: NetworkEntry) {
  const { method, url, status = 0, statusText, durationMs: wait = 0, engine, resourceType, failed, error } = entry
  const unrecorded = { httpVersion: '', cookies: [], headers: [], headersSize: UNKNOWN, bodySize: UNKNOWN }
  return {
    startedDateTime: new Date(entry.ts).toISOString(),
    time: wait,
    request: { method, url, queryString: [], ...unrecorded },
    response: { status, statusText, content: { size: 0, mimeType: '' }, redirectURL: '', ...unrecorded },
    cache: {},
    timings: { blocked: UNKNOWN, dns: UNKNOWN, connect: UNKNOWN, ssl: UNKNOWN, send: 0, wait, receive: 0 },
    _zolvar: { engine, resourceType, failed, error },
  }
}

export const toHar = (entries: NetworkEntry[]) => ({
  log: { version: '1.2', creator: { name: 'zolvaragent', version: '1' }, pages: [], entries: entries.map(harEntry) },
})
