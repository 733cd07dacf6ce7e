// The downloads of an engine's pages, and the operation that lists them or waits for one.
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { actionOf, numberWithin } from '../call-args.ts'
import type { DownloadsArgs } from '../engine.ts'
import { freeDownloadPath } from '../output-paths.ts'

const LISTED = 20

export interface DownloadRow {
  id: string
  status: 'in_progress' | 'completed' | 'interrupted' | 'cancelled' | 'failed'
  url: string
  fileName: string
  /** Where the engine saves it; the folder may have to be made first. */
  path: string
  receivedBytes?: number
  totalBytes?: number
  startedAt: number
  completedAt: number | null
  error: string | null
}

export type DownloadList = ReturnType<typeof createDownloadList>

export function createDownloadList({ idPrefix, maxWaitMs = Infinity }: { idPrefix: string; maxWaitMs?: number }) {
  let rows: DownloadRow[] = []
  let count = 0
  let nextCompleted = Promise.withResolvers<DownloadRow>()

  function begin(url: string, suggestedName: string): DownloadRow {
    const id = `${idPrefix}-${++count}`
    const fileName = suggestedName || `download-${count}`
    const underWay = rows.filter((row) => row.completedAt === null).map((row) => row.path)
    const path = freeDownloadPath(fileName, underWay)
    const times = { startedAt: Date.now(), completedAt: null }
    const row: DownloadRow = { id, status: 'in_progress', url, fileName, path, ...times, error: null }
    rows.push(row)
    return row
  }

  /** Once the file lies at the row's path, or never will. */
  function end(row: DownloadRow, status: Exclude<DownloadRow['status'], 'in_progress'>, error: string = status) {
    Object.assign(row, { status, completedAt: Date.now(), error: status === 'completed' ? null : error })
    if (status !== 'completed') return
    nextCompleted.resolve(row)
    nextCompleted = Promise.withResolvers()
  }

  /** One that completed before the call counts, unless a later one is still under way: that is the one meant. */
  function awaited(): DownloadRow | Promise<DownloadRow> {
    const newest = rows.findLast(({ status }) => status === 'completed' || status === 'in_progress')
    return newest?.status === 'completed' ? newest : nextCompleted.promise
  }

  async function operate(args: DownloadsArgs) {
    const action = actionOf(args)
    if (action === 'clear') rows = []
    if (action !== 'wait') return { ok: true, downloads: rows.slice(-LISTED) }
    const waitMs = numberWithin(args.timeoutMs, 500, maxWaitMs, 30_000)
    const download = await withTimeout(awaited(), waitMs, { mode: 'null' })
    return { ...(download ? { ok: true, download } : { ok: false, timeout: true }), downloads: rows.slice(-LISTED) }
  }

  return { begin, end, operate }
}
