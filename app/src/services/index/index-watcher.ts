// Reports the files of the workspace that change from outside: by an editor, a command, a checkout.
import { relative, resolve } from 'node:path'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { IGNORED_DIRS, isIgnoredRelPath } from '../../foundation/workspace/source-files.ts'
import { type TreeWatch, watchTree } from '../files/tree-watch.ts'

const FILE_DEBOUNCE_MS = 1200
const WATCH_RETRY_MS = 5000
const MAX_WATCH_RETRIES = 3

export interface IndexWatcherDeps {
  log: (line: string) => void
  onFileChanged: (absPath: string, root: string) => void
}

export function createWorkspaceIndexWatcher({ log, onFileChanged }: IndexWatcherDeps) {
  let active: { root: string; watch: TreeWatch; retries: number; retry?: NodeJS.Timeout } | null = null
  const timers = new Map<string, NodeJS.Timeout>()

  function report(absPath: string, root: string) {
    if (isIgnoredRelPath(relative(root, absPath))) return
    const key = absPath.toLowerCase()
    const fire = () => {
      timers.delete(key)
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
      const watch = watchTree(root, { ignoredDirs: IGNORED_DIRS, onFile, onRemoved: onFile, onError })
      active?.watch.close()
      active = { root, watch, retries }
      return true
    } catch (error) {
      log(`[index-watch] start failed: ${messageOf(error)}`)
      return false
    }
  }

  function onError(error: unknown) {
    log(`[index-watch] error: ${messageOf(error)}`)
    if (!active || active.retries === MAX_WATCH_RETRIES) return
    const { root, retries } = active
    active.retry ??= setTimeout(() => open(root, retries + 1), WATCH_RETRY_MS).unref()
  }

  function stop() {
    if (!active) return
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

  return { start, stop }
}
