// Asks one feed for a newer version and downloads it, telling each step as an event.
import { EventEmitter } from 'node:events'
import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { compareSemver } from '../../foundation/base/semver.ts'
import type { FeedEntry, FeedSystem } from './feed.ts'
import { downloadPackage, fetchFeedEntry, isDescribedBy } from './feed-client.ts'

/** Its size and digest are kept in memory, where whoever can write the file can't change them too. */
export interface DownloadedUpdate extends FeedEntry {
  path: string
}

export interface DownloadProgress {
  percent: number
  transferred: number
  total: number
}

interface AutoUpdaterEvents {
  checking: []
  available: [entry: FeedEntry]
  'not-available': []
  /** At most once for each percent. */
  progress: [progress: DownloadProgress]
  downloaded: [update: DownloadedUpdate]
  failed: [error: unknown]
}

export interface AutoUpdaterOptions {
  currentVersion: string
  system: FeedSystem
  /** Its own: it holds one package at most. */
  cacheDir: string
  /** Empty for none. */
  publicKey: string
}

export type AutoUpdater = ReturnType<typeof createAutoUpdater>

export function createAutoUpdater({ currentVersion, system, cacheDir, publicKey }: AutoUpdaterOptions) {
  const events = new EventEmitter<AutoUpdaterEvents>()
  let checking = false

  const clearCache = () => rm(cacheDir, { recursive: true, force: true })

  async function download(feedUrl: string, entry: FeedEntry): Promise<DownloadedUpdate> {
    const update = { ...entry, path: join(cacheDir, entry.file) }
    if (await isDescribedBy(entry, update.path)) return update // from an earlier run of the program
    await clearCache()
    await mkdir(cacheDir, { recursive: true })
    let told = -1
    await downloadPackage(feedUrl, entry, update.path, (transferred) => {
      const percent = (transferred / entry.size) * 100
      if (Math.floor(percent) > told) events.emit('progress', { percent, transferred, total: entry.size })
      told = Math.floor(percent)
    })
    return update
  }

  async function fetchNewer(feedUrl: string): Promise<DownloadedUpdate | null> {
    events.emit('checking')
    const entry = await fetchFeedEntry(feedUrl, system, publicKey)
    if (compareSemver(entry.version, currentVersion) > 0) {
      events.emit('available', entry)
      return download(feedUrl, entry)
    }
    await clearCache().catch(() => {}) // the installer that has brought this version may still be running
    return null
  }

  /** Never rejects. While one check is under way, its events answer a second one too. */
  async function checkForUpdates(feedUrl: string) {
    if (checking) return
    checking = true
    await fetchNewer(feedUrl)
      .finally(() => {
        checking = false
      })
      .then(
        (update) => (update ? events.emit('downloaded', update) : events.emit('not-available')),
        (error) => events.emit('failed', error),
      )
  }

  return { events, checkForUpdates }
}
