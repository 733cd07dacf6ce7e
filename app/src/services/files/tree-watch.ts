// Watches a folder and all below it, at the cost of one listing for each folder and nothing for each file.
// On Linux `fs.watch` is not asked to recurse: it would block while it opens a watch for every file, and lose a file that
// is saved by a rename. chokidar looks at every file too: for 50,000 it stalls the process for over a second.
import { type FSWatcher, watch } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { listFolder } from '../../foundation/base/list-folder.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'

export interface TreeWatchOptions {
  /** Names of folders that are left out, at any depth. */
  ignoredDirs: ReadonlySet<string>
  /** A file was written, made or moved here. One change may be told more than once. */
  onFile(absPath: string): void
  /** Nothing is there any more; it may have been a folder. */
  onRemoved(absPath: string): void
  /** Once for each kind of failure, such as the system's limit of watches. The rest is still watched. */
  onError(error: unknown): void
}
export type TreeWatch = ReturnType<typeof watchTree>

const systemRecurses = process.platform === 'win32' || process.platform === 'darwin'
const isGone = (error: unknown) => ['ENOENT', 'ENOTDIR'].includes(codeOf(error))

/** Throws when the root can't be watched. Links are not followed. */
export function watchTree(root: string, { ignoredDirs, onFile, onRemoved, onError }: TreeWatchOptions) {
  const watchers = new Map<string, FSWatcher>()
  const toldFailures = new Set<string>()
  /** What has happened since it was last looked at. */
  const touched = new Set<string>()
  let isLooking = false
  let isClosed = false

  function fail(error: unknown) {
    if (isGone(error) || toldFailures.has(codeOf(error))) return
    toldFailures.add(codeOf(error))
    onError(error)
  }

  function open(folder: string) {
    const watcher = watch(folder, { persistent: false, recursive: systemRecurses }, (event, name) => {
      if (!name || name.split(sep).some((part) => ignoredDirs.has(part))) return
      // These systems tell of a folder whenever something in it changes.
      if (systemRecurses && event === 'change') return void lookAtFile(join(folder, name))
      touched.add(join(folder, name))
      if (!isLooking) void lookAtTouched()
    })
    watchers.get(folder)?.close()
    watchers.set(folder, watcher.on('error', fail))
  }

  /** The watch opens before the listing, so that no file slips in between. */
  async function enter(folder: string, isNew: boolean) {
    try {
      if (isClosed) return
      if (!systemRecurses && folder !== root) open(folder)
      for (const entry of await listFolder(folder)) {
        if (entry.isDirectory() && !ignoredDirs.has(entry.name)) await enter(join(folder, entry.name), isNew)
        else if (isNew && entry.isFile() && !isClosed) onFile(join(folder, entry.name))
      }
    } catch (error) {
      fail(error)
    }
  }

  const watchersIn = (folder: string) =>
    watchers.has(folder) ? [...watchers].filter(([path]) => path === folder || path.startsWith(folder + sep)) : []

  async function lookAtFile(path: string) {
    if ((await lstat(path).catch(() => null))?.isFile() && !isClosed) onFile(path)
  }

  /** One at a time: thousands of events at once must not become thousands of requests. */
  async function lookAtTouched() {
    isLooking = true
    for (const path of touched) {
      touched.delete(path)
      const stats = await lstat(path).catch(() => null)
      if (isClosed) break
      const earlier = watchersIn(path)
      if (!stats) onRemoved(path)
      else if (stats.isDirectory())
        await enter(path, true) // it may have been replaced
      else if (stats.isFile()) onFile(path)
      // Only now: what the system has to tell of a folder is lost with its last watch.
      for (const [folder, watcher] of earlier) {
        watcher.close()
        if (watchers.get(folder) === watcher) watchers.delete(folder)
      }
    }
    isLooking = false
  }

  open(root)
  return {
    /** Every folder that was there at the start is watched. */
    ready: systemRecurses ? Promise.resolve() : enter(root, false),
    close() {
      isClosed = true
      for (const watcher of watchers.values()) watcher.close()
      watchers.clear()
    },
  }
}
