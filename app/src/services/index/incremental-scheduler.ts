// Keeps an index of a local workspace fresh: after a quiet while, changes lead to one build of what has changed.
import { relative, resolve, sep } from 'node:path'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { CoreParams, CoreResult, IndexMethod } from '../../foundation/core-client/core-protocol.ts'
import type { ModelSettings } from '../../foundation/settings/model-api-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { isUnderWorkspaceRoot } from '../../foundation/workspace/source-files.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'

/** Longer than the watch takes to report a write that the agent has reported itself: both make one build. */
const DEFAULT_DEBOUNCE_MS = 3500
const WORKSPACE_OPEN_DEBOUNCE_MS = 1500
const NOT_INDEXED_LOG_THROTTLE_MS = 10 * 60_000
/** After a checkout of another branch it costs less to look at everything. */
const MAX_CHANGED_PATHS = 500

export interface SchedulerDeps {
  userDataPath: string
  log: (line: string) => void
  getWorkspaceRoot: () => string | null
  /** The watch that has reported every change below the root since it began, if there is one. */
  watchOf: (root: string) => object | null
  /** Null when the core is missing, not ready or fails. */
  invokeCore: <M extends IndexMethod>(
    method: M,
    params: CoreParams<M>,
    timeoutMs?: number,
  ) => Promise<CoreResult<M> | null>
}

export type IncrementalVerdict =
  /** `isUsual`: an ordinary state, which is logged only now and then. */
  | { action: 'skip'; why: string; isUsual: boolean }
  | { action: 'retry'; delayMs: number }
  | { action: 'run'; method: 'codebase.index.start' | 'graph.index.start'; vectors?: boolean }

export interface IncrementalPolicy {
  tag: 'codebase' | 'graph'
  isAutoEnabled(settings: ModelSettings): boolean
  isSourcePath(path: string): boolean
  decide(workspaceRoot: string): Promise<IncrementalVerdict>
}

export type IncrementalScheduler = ReturnType<typeof createIncrementalScheduler>

export function createIncrementalScheduler(policy: IncrementalPolicy, deps: SchedulerDeps) {
  const timers = new Map<string, NodeJS.Timeout>()
  const starting = new Map<string, Promise<void>>()
  const savedAt = new Map<string, number>()
  const skipLoggedAt = new Map<string, number>()
  /** What a watch has reported since the last refresh began. */
  const reported = new Map<string, { watch: object; paths: Set<string> }>()
  const log = (text: string) => deps.log(`[${policy.tag}] incremental index ${text}`)
  const isOn = () => policy.isAutoEnabled(loadModelSettings(deps.userDataPath))

  /** The agent of an SSH host keeps the index there itself. */
  function rootOf(given?: string): string | null {
    const root = given?.trim() || deps.getWorkspaceRoot()
    return root && !isRemoteWorkspacePath(root) ? resolve(root) : null
  }

  function schedule(root: string, delayMs: number, reason: string) {
    clearTimeout(timers.get(root))
    timers.set(root, setTimeout(() => void begin(root, reason), delayMs).unref())
  }

  /** Never fails. */
  function begin(root: string, reason: string): Promise<void> {
    clearTimeout(timers.get(root))
    timers.delete(root)
    const started = refresh(root, reason)
      .catch((error) => log(`skipped: ${messageOf(error)}`))
      .finally(() => starting.get(root) === started && starting.delete(root))
    starting.set(root, started)
    return started
  }

  function logNowAndThen(root: string, text: string) {
    if (Date.now() - (skipLoggedAt.get(root) ?? 0) < NOT_INDEXED_LOG_THROTTLE_MS) return
    skipLoggedAt.set(root, Date.now())
    log(text)
  }

  async function refresh(root: string, reason: string) {
    if (!isOn()) return
    const verdict = await policy.decide(root)
    if (verdict.action === 'retry') return schedule(root, verdict.delayMs, reason)
    if (verdict.action === 'skip') return verdict.isUsual ? logNowAndThen(root, verdict.why) : log(verdict.why)
    const { paths, watch } = reported.get(root) ?? {}
    const watchNow = deps.watchOf(root)
    const isAll = !!paths && watch === watchNow && paths.size <= MAX_CHANGED_PATHS
    if (watchNow) reported.set(root, { watch: watchNow, paths: new Set() })
    const params = {
      workspaceRoot: root,
      force: false,
      skipIfReady: false,
      vectors: verdict.vectors,
      changedPaths: isAll ? [...paths] : undefined,
    }
    const answer = await deps.invokeCore(verdict.method, params)
    if (!answer?.started) reported.delete(root)
    log(answer ? `started (${reason}) root=${root}` : 'skipped: start returned empty')
  }

  return {
    notifyFileSaved(absPath: string, workspaceRoot?: string) {
      const root = rootOf(workspaceRoot)
      if (!root || !isUnderWorkspaceRoot(absPath, root)) return
      reported.get(root)?.paths.add(relative(root, absPath).replaceAll(sep, '/'))
      if (!policy.isSourcePath(absPath)) return
      savedAt.set(root, Date.now())
      schedule(root, DEFAULT_DEBOUNCE_MS, 'save')
    },

    notifyWorkspaceOpened(workspaceRoot?: string) {
      const root = rootOf(workspaceRoot)
      if (root) schedule(root, WORKSPACE_OPEN_DEBOUNCE_MS, 'workspace')
    },

    /** Somebody asks now: a refresh that is due begins at once. Answers whether there was one. */
    async beginPending(workspaceRoot: string): Promise<boolean> {
      const root = rootOf(workspaceRoot)
      const started = root && (timers.has(root) ? begin(root, 'query') : starting.get(root))
      await started
      return !!started
    },

    /** A turn waits for a refresh that is pending, so one that is switched off is not. */
    getRefreshState(workspaceRoot?: string) {
      const root = rootOf(workspaceRoot)
      return root ? { pending: timers.has(root) && isOn(), lastSavedAt: savedAt.get(root) ?? 0 } : null
    },
  }
}
