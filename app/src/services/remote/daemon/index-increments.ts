// Brings the indexes of one root up to date shortly after its files have changed. It never starts a first core or a first build.
import { join, relative } from 'node:path'
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { isAllowedPath } from '../../../foundation/workspace/path-policy.ts'
import { isGraphSourcePath } from '../../../foundation/workspace/source-files.ts'
import type { RemoteIndexCoreHost } from './remote-index-core.ts'

export interface IndexIncrementsDeps {
  root: string
  core: Pick<RemoteIndexCoreHost, 'isInUse' | 'invoke'>
  /** Throws for a path that is not allowed. */
  resolvePath(input: string): string
  log(line: string): void
}

interface ChangeNotice {
  filePath?: string
  encoding?: string
  op?: string
}

const DEBOUNCE_MS = 800
const BUSY_RETRY_MS = 5000
const MAX_BUSY_RETRIES = 60
/** Nothing watches the files here: only a walk over the whole project finds what a command has changed. */
const WALK_EVERY_MS = 60_000

const INDEXES = {
  codebase: { status: 'codebase.status', start: 'codebase.index.start' },
  graph: { status: 'graph.status', start: 'graph.index.start' },
} as const
type IndexKind = keyof typeof INDEXES

export function createIndexIncrements({ root, core, resolvePath, log }: IndexIncrementsDeps) {
  const timers = new Map<IndexKind, NodeJS.Timeout>()
  /** What was written since the last refresh, and when one has to look at everything. */
  const changes = {
    codebase: { paths: new Set<string>(), walkDueAt: 0 },
    graph: { paths: new Set<string>(), walkDueAt: 0 },
  }

  function schedule(kind: IndexKind, reason: string, delayMs = DEBOUNCE_MS, busyCount = 0) {
    if (!core.isInUse()) return
    const skip = (error: unknown) => {
      changes[kind].walkDueAt = 0
      log(`remote ${kind} incremental skipped: ${messageOf(error)}`)
    }
    const run = () => update(kind, reason, busyCount).catch(skip)
    clearTimeout(timers.get(kind))
    timers.set(kind, setTimeout(run, delayMs))
  }

  async function update(kind: IndexKind, reason: string, busyCount: number) {
    const { indexed, indexing } = fieldsOf(await core.invoke(INDEXES[kind].status, {}))
    if (!indexed) return
    if (!indexing) {
      await refresh(kind)
      log(`remote ${kind} incremental started (${reason})`)
    } else if (kind === 'codebase') {
      if (busyCount >= MAX_BUSY_RETRIES) throw new Error('still busy after retries')
      schedule(kind, reason, BUSY_RETRY_MS, busyCount + 1)
    }
  }

  async function refresh(kind: IndexKind) {
    const change = changes[kind]
    const isWalk = Date.now() >= change.walkDueAt
    const changedPaths = isWalk ? undefined : [...change.paths]
    change.paths.clear()
    if (isWalk) change.walkDueAt = Date.now() + WALK_EVERY_MS
    else schedule(kind, 'walk', change.walkDueAt - Date.now())
    const answer = await core.invoke(INDEXES[kind].start, { force: false, skipIfReady: false, changedPaths })
    if (fieldsOf(answer).started === false) change.walkDueAt = 0
  }

  function refusalOfPath(filePath: string): string | undefined {
    let path: string
    try {
      path = resolvePath(filePath)
    } catch {
      return 'out_of_root'
    }
    const isIndexed = path !== root && isAllowedPath(path, [root]) && !isAllowedPath(path, [join(root, '.zolvar')])
    return isIndexed ? undefined : 'ignored_path'
  }

  function refusalOf({ filePath, encoding, op }: ChangeNotice): string | undefined {
    if (op === 'write' && encoding && encoding !== 'utf8') return 'non_utf8'
    return (filePath && refusalOfPath(filePath)) || (core.isInUse() ? undefined : 'core_not_ready')
  }

  return {
    scheduleIndexForChange({ filePath, encoding, op = 'write' }: ChangeNotice) {
      const reason = refusalOf({ filePath, encoding, op })
      if (reason) return { scheduled: false, reason }
      for (const change of Object.values(changes)) {
        if (filePath) change.paths.add(relative(root, resolvePath(filePath)))
        else change.walkDueAt = 0
      }
      schedule('codebase', op === 'write' ? 'save' : `external_${op}`)
      if (!filePath || isGraphSourcePath(filePath)) schedule('graph', 'save')
      return { scheduled: true }
    },
    cancel: () => timers.forEach(clearTimeout),
  }
}
