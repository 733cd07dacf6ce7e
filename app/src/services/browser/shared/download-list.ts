// The downloads of a session's pages, and the operation that lists them or waits for one.
import { constants, copyFile, mkdir, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { actionOf, numberWithin } from '../call-args.ts'
import type { DownloadsArgs } from '../engine.ts'
import { freeDownloadPath } from '../output-paths.ts'

const LISTED = 20

export interface DownloadRow {
  id: string
  status: 'in_progress' | 'completed' | 'cancelled' | 'failed'
  url: string
  fileName: string
  /** '' until the file is there. */
  path: string
  receivedBytes?: number
  totalBytes?: number
  startedAt: number
  completedAt: number | null
  error: string | null
}

/** Nothing is replaced that has taken the name while the download was under way. */
async function moveToDownloads(file: string, fileName: string): Promise<string> {
  for (;;) {
    const path = freeDownloadPath(fileName)
    await mkdir(dirname(path), { recursive: true })
    try {
      await copyFile(file, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    } catch (error) {
      if (codeOf(error) === 'EEXIST') continue
      throw error
    }
    await rm(file, { force: true })
    return path
  }
}

export type DownloadList = ReturnType<typeof createDownloadList>

export function createDownloadList() {
  let rows: DownloadRow[] = []
  let count = 0
  let underWay = 0
  let awaiting = 0
  let nextCompleted = Promise.withResolvers<DownloadRow>()
  /** The agent knows that these are there. */
  const told = new WeakSet<DownloadRow>()

  /** `finished` answers where the browser has put the file, or null when the download was broken off. */
  function add(engine: 'pw' | 'bv', url: string, suggestedName: string, finished: Promise<string | null>): DownloadRow {
    const id = `${engine}-dl-${++count}`
    const fileName = suggestedName || `download-${count}`
    const times = { startedAt: Date.now(), completedAt: null }
    const row: DownloadRow = { id, status: 'in_progress', url, fileName, path: '', ...times, error: null }
    rows.push(row)
    void keep(row, finished)
    return row
  }

  async function keep(row: DownloadRow, finished: Promise<string | null>) {
    underWay++
    try {
      const file = await finished
      if (file) Object.assign(row, { path: await moveToDownloads(file, row.fileName), status: 'completed' })
      else Object.assign(row, { status: 'cancelled', error: 'cancelled' })
    } catch (error) {
      Object.assign(row, { status: 'failed', error: messageOf(error) })
    }
    underWay--
    row.completedAt = Date.now()
    if (row.status !== 'completed') return
    nextCompleted.resolve(row)
    nextCompleted = Promise.withResolvers()
  }

  /**
   * One that completed before the call counts, unless a later one is still under way: that is the one meant. So is one
   * that the site has yet to begin, when the agent knows all that are there: the last invoice must not pass for this one.
   */
  function awaited(): DownloadRow | Promise<DownloadRow> {
    const newest = rows.findLast(
      (row) => row.status === 'in_progress' || (row.status === 'completed' && !told.has(row)),
    )
    return newest?.status === 'completed' ? newest : nextCompleted.promise
  }

  function listed(): DownloadRow[] {
    const list = rows.slice(-LISTED)
    for (const row of list) if (row.status === 'completed') told.add(row)
    return list
  }

  async function operate(
    args: DownloadsArgs,
  ): Promise<{ ok: boolean; timeout?: true; download?: DownloadRow; downloads: DownloadRow[] }> {
    const action = actionOf(args)
    if (action === 'clear') rows = []
    if (action !== 'wait') return { ok: true, downloads: listed() }
    const waitMs = numberWithin(args.timeoutMs, 500, Infinity, 30_000)
    awaiting++
    const download = await withTimeout(awaited(), waitMs, { mode: 'null' })
    awaiting--
    const outcome = download ? { ok: true, download } : ({ ok: false, timeout: true } as const)
    return { ...outcome, downloads: listed() }
  }

  return {
    add,
    operate,
    /** The pages must stay until then. */
    isBusy: () => underWay + awaiting > 0,
  }
}
