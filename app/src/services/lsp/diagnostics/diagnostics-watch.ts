// Follows the changes of a workspace, so that its diagnostics are fresh before anybody asks: by a watch of the folder
// here, by asking git on an SSH host.
import { extname } from 'node:path'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { shellQuoteSingle } from '../../../foundation/workspace/remote-path.ts'
import { workspaceStoreKey } from '../../../foundation/workspace/target.ts'
import { watchTree } from '../../files/tree-watch.ts'
import type { SshExec } from '../checkers/remote-checkers.ts'
import { WATCH_IGNORE_DIRS } from '../client-pool.ts'
import { languageOfPath } from '../language-registry.ts'
import type { LspSettings } from '../lsp-settings.ts'
import { absolutePath, relativeTo } from '../paths.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'
import type { FileRefresh } from './file-refresh.ts'
import { createRefreshQueue, type RefreshQueue } from './refresh-queue.ts'

const SSH_DIRTY_POLL_MS = 25_000
const POLL_TIMEOUT_MS = 20_000
// With -z git doesn't escape Chinese names; --relative, because the workspace may be a folder inside the repository.
// Each file is named with its size and the time of its last change.
const DIRTY_FILES_COMMAND = `
stamps() { if stat -c %s / >/dev/null 2>&1; then stat -c '%.6Z %s %n' -- "$@"; else stat -f '%Fc %z %N' -- "$@"; fi; }
export -f stamps
{
  git diff --name-only -z --relative --diff-filter=d HEAD
  git diff --name-only -z --relative --diff-filter=d --cached
  git ls-files -z --others --exclude-standard
} 2>/dev/null | xargs -0 bash -c 'stamps "$@" 2>/dev/null' bash
printf '\\0'`
/** As many as fit into one command. */
const SSH_FILES_MAX = 300

/** Changed files that are checked by themselves, before anybody asks. */
const WATCH_EXT_RE = /\.(?:[jt]sx?|[cm]js|vue|py|json|md|s?css|less|html|ya?ml)$/i
/** What a change of may alter the findings in other files. */
const isSource = (path: string) =>
  WATCH_EXT_RE.test(path) || languageOfPath(path) !== null || /\.(?:pyi|[cm]ts|mod|sum|work|toml)$/i.test(path)

export interface WatchStatus {
  active: boolean
  mode: 'local' | 'ssh' | 'off'
  pending: number
  refreshing: number
}

interface WatchBucket {
  root: string
  queue: RefreshQueue
  /** Only a workspace on a host has one. */
  sshExec?: SshExec
  /** Set while changes are followed. */
  stopFollowing?(): void
}

export interface DiagnosticsWatchDeps {
  store: DiagnosticsStore
  refresher: FileRefresh
  followsChanges: boolean
  loadSettings(): LspSettings
  /** What was known of the file is out of date. */
  onFileChanged(file: string): void
  onWatchStopped(root: string): void
  notifyStoreUpdated(root: string): void
  log(line: string): void
  logDebug(line: string): void
}
export type DiagnosticsWatch = ReturnType<typeof createDiagnosticsWatch>

/** Names those that are gone. Git can't: it forgets a file that was new. */
const missingFilesCommand = (files: string[]) =>
  `for file in ${files.map(shellQuoteSingle).join(' ')}; do [ -e "$file" ] || printf '%s\\0' "$file"; done`

const pathOfStamp = (line: string) => line.split(' ').slice(2).join(' ')

const isWatchableRelativePath = (path: string) =>
  WATCH_EXT_RE.test(path) && !path.split('/').some((name) => WATCH_IGNORE_DIRS.has(name))

export function createDiagnosticsWatch(deps: DiagnosticsWatchDeps) {
  const { store, refresher, followsChanges, loadSettings, onFileChanged, notifyStoreUpdated, log, logDebug } = deps
  const watchState = new Map<string, WatchBucket>()

  function getWatchBucket(root: string): WatchBucket {
    const refresh = (file: string) => refresher.refreshFileDiagnostics(root, file, bucket.sshExec)
    const bucket: WatchBucket = watchState.get(workspaceStoreKey(root)) ?? {
      root,
      queue: createRefreshQueue({ root, refresh, log, logDebug }),
    }
    watchState.set(workspaceStoreKey(root), bucket)
    return bucket
  }

  function followHere({ root, queue }: WatchBucket) {
    return watchTree(root, {
      ignoredDirs: WATCH_IGNORE_DIRS,
      onFile(file) {
        if (isSource(file)) onFileChanged(file)
        if (WATCH_EXT_RE.test(file)) queue.add(file)
      },
      onRemoved(path) {
        if (isSource(path) || !extname(path)) onFileChanged(path) // a folder went with all that was in it
        if (store.removePath(root, path)) notifyStoreUpdated(root)
      },
      onError: (error) => log(`[diagnostics] watch error ${root}: ${messageOf(error)}`),
    }).close
  }

  /** The pause begins when a poll and its check have ended, so that they never pile up. */
  function followOnHost(bucket: WatchBucket) {
    const { root } = bucket
    let checked = ''
    let timer: NodeJS.Timeout | undefined = setTimeout(poll).unref()
    async function poll() {
      const known = [...store.snapshot(root), ...store.uncheckedFiles(root)].map(({ file }) => file)
      const command = `${DIRTY_FILES_COMMAND}\n${missingFilesCommand(known.slice(0, SSH_FILES_MAX))}`
      const answer = loadSettings().enabled
        ? await bucket.sshExec?.(command, root, POLL_TIMEOUT_MS).catch(() => null)
        : null
      if (!timer) return
      const [changed = '', ...missing] = answer?.stdout.split('\0') ?? []
      const stamps = [...new Set(changed.split('\n'))].filter((line) => isWatchableRelativePath(pathOfStamp(line)))
      if (missing.filter((file) => file && store.removePath(root, file)).length) notifyStoreUpdated(root)
      // One change may mend or break another file, so all are checked, and none before something changes.
      if (answer && bucket.sshExec && stamps.join('\n') !== checked) {
        const newest = stamps.toSorted().slice(-SSH_FILES_MAX)
        const files = newest.map((line) => absolutePath(pathOfStamp(line), root))
        const isDone = await refresher.refreshOnHost(root, files, bucket.sshExec).catch(() => false)
        if (isDone) checked = stamps.join('\n')
        if (!timer) return
      }
      timer = setTimeout(poll, SSH_DIRTY_POLL_MS).unref()
    }
    return () => {
      clearTimeout(timer)
      timer = undefined
    }
  }

  /** A watch of the same kind that runs already is kept. */
  function startWorkspaceDiagnosticsWatch(workspaceRoot: string, sshExec?: SshExec) {
    if (!followsChanges || !loadSettings().enabled) return
    const root = absolutePath(workspaceRoot)
    const known = watchState.get(workspaceStoreKey(root))
    if (known?.stopFollowing && Boolean(known.sshExec) === Boolean(sshExec)) {
      known.sshExec = sshExec
      return
    }
    stopWorkspaceDiagnosticsWatch(root)
    const bucket = Object.assign(getWatchBucket(root), { sshExec })
    try {
      bucket.stopFollowing = sshExec ? followOnHost(bucket) : followHere(bucket)
      log(`[diagnostics] ${sshExec ? 'ssh dirty poll' : 'watch'} started ${root}`)
    } catch (error) {
      log(`[diagnostics] watch error ${root}: ${messageOf(error)}`)
    }
  }

  function stopWorkspaceDiagnosticsWatch(root: string) {
    const bucket = watchState.get(workspaceStoreKey(root))
    watchState.delete(workspaceStoreKey(root))
    bucket?.stopFollowing?.()
    bucket?.queue.clear()
    deps.onWatchStopped(root)
  }

  /** A file of this machine waits in the queue. One on a host is refreshed at once: its watch may not exist yet. */
  async function scheduleFileDiagnosticsRefresh(workspaceRoot: string, absPath: string, sshExec?: SshExec) {
    const root = absolutePath(workspaceRoot)
    const file = absolutePath(absPath, root)
    onFileChanged(file)
    if (!followsChanges || !relativeTo(root, file) || !loadSettings().enabled) return
    const { queue } = getWatchBucket(root)
    if (!sshExec) return queue.add(file)
    queue.take(file)
    await refresher.refreshFileDiagnostics(root, file, sshExec)
  }

  /** The refresh that a changed file is due, begun now if it was still waiting. Nothing for any other file. */
  function dueRefresh(root: string, file: string, sshExec?: SshExec) {
    const wasWaiting = watchState.get(workspaceStoreKey(root))?.queue.take(file)
    return wasWaiting ? refresher.refreshFileDiagnostics(root, file, sshExec) : refresher.runningRefresh(root, file)
  }

  function getWatchStatus(root: string): WatchStatus {
    const bucket = watchState.get(workspaceStoreKey(root))
    return {
      active: bucket?.stopFollowing !== undefined,
      mode: !bucket ? 'off' : bucket.sshExec ? 'ssh' : 'local',
      pending: bucket?.queue.size() ?? 0,
      refreshing: refresher.countRefreshing(root),
    }
  }

  function stopAll() {
    for (const { root } of watchState.values()) stopWorkspaceDiagnosticsWatch(root)
  }

  return {
    startWorkspaceDiagnosticsWatch,
    stopWorkspaceDiagnosticsWatch,
    scheduleFileDiagnosticsRefresh,
    dueRefresh,
    isWatched: (root: string, file: string) => getWatchStatus(root).active && isSource(file),
    getWatchStatus,
    stopAll,
  }
}
