// Reports the files of the workspace that change from outside: by an editor, a command, a checkout.
import { basename, relative, resolve } from 'node:path'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { IGNORED_DIRS, isIgnoredRelPath } from '../../foundation/workspace/source-files.ts'
import { type TreeWatch, watchTree } from '../files/tree-watch.ts'

/**
 * Counted from the last event of a path, so a file written several times in quick succession is
 * reported once.
 */
const FILE_DEBOUNCE_MS = 1200
const WATCH_RETRY_MS = 5000
const MAX_WATCH_RETRIES = 3

export interface IndexWatcherDeps {
  log: (line: string) => void
  onFileChanged: (absPath: string, root: string) => void
}

interface ActiveWatch {
  /**
   * Absolute, as `resolve` gave it. `watchOf` compares it as a plain string, so a caller has to
   * ask with the same form.
   */
  root: string
  watch: TreeWatch
  retries: number
  retry?: NodeJS.Timeout
  isReady: boolean
  hasFailed: boolean
}

export function createWorkspaceIndexWatcher({ log, onFileChanged }: IndexWatcherDeps) {
  let active: ActiveWatch | null = null
  const timers = new Map<string, NodeJS.Timeout>()

  function report(absPath: string, root: string) {
    // Which files are in an index depends on these too.
    const isIgnoreList = basename(absPath) === '.gitignore'
    if (isIgnoredRelPath(relative(root, absPath)) && !isIgnoreList) return
    // Spellings that differ only in case share one timer, and the latest spelling is the one
    // reported.
    const key = absPath.toLowerCase()
    const fire = () => {
      timers.delete(key)
      // This runs from a timer, where no caller could catch what the callback throws.
      try {
        onFileChanged(absPath, root)
      } catch (error) {
        log(`[index-watch] notify failed: ${messageOf(error)}`)
      }
    }
    clearTimeout(timers.get(key))
    timers.set(key, setTimeout(fire, FILE_DEBOUNCE_MS).unref())
  }

  /** Takes the place of the active watch, which until then goes on reporting what it still sees. */
  function open(root: string, retries: number): boolean {
    const onFile = (absPath: string) => report(absPath, root)
    try {
      // A removal goes the same way as a change. If this call throws, `active` has not been
      // touched yet.
      const watch = watchTree(root, { ignoredDirs: IGNORED_DIRS, onFile, onRemoved: onFile, onError })
      active?.watch.close()
      const opened: ActiveWatch = { root, watch, retries, isReady: false, hasFailed: false }
      active = opened
      // Marks `opened`, not `active`: a watch that gets ready after it was replaced must not vouch
      // for its successor.
      void watch.ready.then(() => {
        opened.isReady = true
      })
      return true
    } catch (error) {
      log(`[index-watch] start failed: ${messageOf(error)}`)
      return false
    }
  }

  function onError(error: unknown) {
    log(`[index-watch] error: ${messageOf(error)}`)
    if (!active) return
    // From here `watchOf` answers null until another watch has opened and is ready. After the last
    // retry the old one stays open and may still report.
    active.hasFailed = true
    const { root, retries } = active
    if (retries === MAX_WATCH_RETRIES) return
    // A burst of errors from one watch leads to one reopening. The count is handed on, so retries
    // 1, 2 and 3 follow the first opening.
    active.retry ??= setTimeout(() => open(root, retries + 1), WATCH_RETRY_MS).unref()
  }

  function stop() {
    if (!active) return
    // Reports still waiting are dropped too, so none arrives for a root that was left.
    for (const timer of [active.retry, ...timers.values()]) clearTimeout(timer)
    timers.clear()
    active.watch.close()
    log(`[index-watch] stopped ${active.root}`)
    active = null
  }

  function start(folder: string) {
    const root = resolve(folder)
    if (active?.root === root) return
    stop()
    if (open(root, 0)) log(`[index-watch] watching ${root}`)
  }

  return {
    start,
    stop,
    /** Null while changes below the root may be missed. */
    watchOf: (root: string): TreeWatch | null =>
      active?.root === root && active.isReady && !active.hasFailed ? active.watch : null,
  }
}
