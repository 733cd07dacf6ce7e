// Runs the checkers of a workspace over all of it, so that the store also knows the files that nobody opened or changed.
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { workspaceStoreKey } from '../../../foundation/workspace/target.ts'
import type { CheckerReport, CheckerRun, ScanEngine } from '../checkers/findings.ts'
import type { LocalCheckers } from '../checkers/local-checkers.ts'
import { runRemoteChecker, type SshExec } from '../checkers/remote-checkers.ts'
import { type LspSettings, limitsOf, type RequestLimits } from '../lsp-settings.ts'
import { fileKey } from '../paths.ts'
import { isSetUpFor } from '../project-roots.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'
import type { WatchStatus } from './diagnostics-watch.ts'
import { type EngineFailure, engineFailure, enginesSetUp, type RemoteDiagnosis } from './remote-diagnosis.ts'

const PROJECT_SCAN_COOLDOWN_MS = 600_000
/**
 * Stands in for the settings when the limits of a scan are worked out. Just the minimum severity
 * still comes from the settings.
 */
const SCAN_LIMITS = { timeoutMs: 120_000, maxFiles: 0, maxPerFile: 12 }

/**
 * Local scans start in this order, and their results keep it, so the joined names in logs and
 * summaries read the same from scan to scan.
 */
const SCAN_ENGINES = ['tsc', 'pyright', 'eslint', 'ruff', 'prettier'] as const
const LANGUAGES: Record<ScanEngine, string> = {
  tsc: 'typescript',
  pyright: 'python',
  eslint: 'javascript',
  ruff: 'python',
  prettier: 'javascript',
}

export interface ScanRequest extends RequestLimits {
  sshExec?: SshExec
}

export interface ScanCounts {
  /** Files with findings. One that two checkers name counts twice. */
  fileCount: number
  errorCount: number
  warningCount: number
}

export interface ProjectScanSummary extends Partial<ScanCounts> {
  ok: boolean
  error?: string
  skipped?: 'disabled' | 'no_project'
  /** The checkers that ran, and their names joined by "+". */
  engines?: string[]
  engine?: string
  byEngine?: Record<string, ScanCounts & { rawCount: number; projectRoot: string }>
  failures?: EngineFailure[]
  remote?: boolean
  cached?: true
}

export interface ProjectScanStatus {
  running: boolean
  lastTs: number
  lastResult?: ProjectScanSummary
  watch: WatchStatus
}

interface ProjectScanState {
  running?: Promise<ProjectScanSummary>
  /** The files that were written while it ran: what it found there is out of date. */
  changed: Set<string>
  /**
   * Zero until a first scan has ended. It is set at the end of a scan, also of one that failed.
   */
  lastTs: number
  lastResult?: ProjectScanSummary
}

export interface ProjectScansDeps {
  store: DiagnosticsStore
  checkers: LocalCheckers
  remote: RemoteDiagnosis
  loadSettings(): LspSettings
  getSignal(): AbortSignal
  getWatchStatus(root: string): WatchStatus
  notifyStoreUpdated(root: string): void
  log(line: string): void
}
export type ProjectScans = ReturnType<typeof createProjectScans>

const NOTHING_FOUND = { engines: [], fileCount: 0, errorCount: 0 }
const namesOf = (runs: { engine: string }[]) => runs.map(({ engine }) => engine).join('+')

export function createProjectScans(deps: ProjectScansDeps) {
  const { store, checkers, remote, loadSettings, getSignal, notifyStoreUpdated, log } = deps
  const states = new Map<string, ProjectScanState>()

  // Creates the state on first use and stores it, so that whoever asks during a scan gets the same
  // object, with the same `changed` set.
  function stateOf(root: string): ProjectScanState {
    const state = states.get(workspaceStoreKey(root)) ?? { changed: new Set(), lastTs: 0 }
    states.set(workspaceStoreKey(root), state)
    return state
  }

  async function replaceLayers(root: string, engine: ScanEngine, report: CheckerReport, limits: RequestLimits) {
    const items = report.listFiles(limits)
    await setImmediate() // of thousands of files each half takes long enough for others to wait
    // This is the live set that `noteChange` adds to, so a file written during the pause above
    // counts too. From here to the end nothing waits, and no change can slip in between the
    // removals and the inserts.
    const { changed } = stateOf(root)
    const found = new Map(items.map((item) => [fileKey(item.file), item]))
    for (const file of store.filesOf(root, engine)) {
      const isReplaced = found.has(fileKey(file)) || changed.has(fileKey(file))
      // An old layer goes when the new report no longer names its file. Two kinds stay: those of
      // files written during the scan, and, if the report was cut short, those of files it didn't
      // get to. Say a cut report names just a.ts, and b.ts had findings before: b.ts keeps them
      // unless the report has judged it.
      if (!isReplaced && (!report.isCutShort || report.hasJudged(file))) store.removeLayers(root, file, [engine])
    }
    const layer = { language: LANGUAGES[engine], server: `${engine}-project`, source: 'project_scan' }
    // Findings for a file written meanwhile belong to its earlier text, so they don't reach the
    // store.
    for (const [key, item] of found) if (!changed.has(key)) store.upsertEngineLayer(root, engine, { ...layer, ...item })
    // The counts are taken from all listed items, including files that were skipped above because
    // they changed.
    const severities = items.flatMap(({ diagnostics }) => diagnostics.map(({ severity }) => severity))
    return {
      fileCount: items.length,
      errorCount: severities.filter((severity) => severity === 'error').length,
      warningCount: severities.filter((severity) => severity === 'warning').length,
      rawCount: report.rawCount,
      projectRoot: report.projectRoot,
    }
  }

  async function storeRuns(
    root: string,
    runs: (CheckerRun & { engine: ScanEngine })[],
    limits: RequestLimits,
  ): Promise<ProjectScanSummary> {
    // No checker set up for the workspace is not a failure: the answer is ok, with the reason in
    // `skipped`.
    if (!runs.length) return { ok: true, skipped: 'no_project', ...NOTHING_FOUND }
    const failures = runs.flatMap((run) => (run.ok ? [] : engineFailure(run.engine, run)))
    const done = runs.filter((run) => run.ok)
    // The scan counts as failed when not one checker ran, and the store then keeps what it had. If
    // at least one ran, the answer is ok and the others are listed in `failures`, their old layers
    // untouched.
    if (!done.length) {
      const cause = failures[0]?.error
      log(`[diagnostics] project scan FAILED ${root} ${namesOf(failures)} ${cause}`)
      return { ok: false, error: `诊断未跑起来（${namesOf(failures)}）：${cause}`, failures, ...NOTHING_FOUND }
    }
    const byEngine: NonNullable<ProjectScanSummary['byEngine']> = {}
    for (const run of done) byEngine[run.engine] = await replaceLayers(root, run.engine, run, limits)
    // Adds up one count over the checkers. If tsc finds two errors in a.ts and eslint one in the
    // same file, `errorCount` is 3 and `fileCount` is 2.
    const sum = (count: keyof ScanCounts) => Object.values(byEngine).reduce((total, counts) => total + counts[count], 0)
    const counts = { fileCount: sum('fileCount'), errorCount: sum('errorCount'), warningCount: sum('warningCount') }
    log(
      `[diagnostics] project scan ${root} ${namesOf(done)} filesWithDiagnostics=${counts.fileCount} ` +
        `errors=${counts.errorCount} warnings=${counts.warningCount}${failures.length ? ` failed=${namesOf(failures)}` : ''}`,
    )
    const engines = Object.keys(byEngine)
    return { ok: true, engines, engine: namesOf(done), byEngine, ...counts, ...(failures.length > 0 && { failures }) }
  }

  async function scanHere(root: string, limits: Required<RequestLimits>) {
    const options = { cwd: root, timeoutMs: limits.timeoutMs, signal: getSignal() }
    const engines = SCAN_ENGINES.filter((engine) => isSetUpFor(engine, root))
    // The local checkers run side by side. Storing waits until the last of them has ended.
    const runs = engines.map(async (engine) => ({ engine, ...(await checkers.runProjectScan(engine, options)) }))
    return storeRuns(root, await Promise.all(runs), limits)
  }

  async function scanOnHost(
    root: string,
    sshExec: SshExec,
    limits: Required<RequestLimits>,
  ): Promise<ProjectScanSummary> {
    const project = { sshExec, root, timeoutMs: limits.timeoutMs }
    // A scan asks the host again even if a recent probe is remembered, so a checker set up since
    // then is noticed. The new answer is remembered for the file checks as well.
    const probe = await remote.getRemoteProjectEngines(project, { fresh: true })
    if (!probe.ok) {
      log(`[diagnostics] project scan FAILED ${root} probe ${probe.error}`)
      const failures = [engineFailure('probe', probe)]
      return { ok: false, error: `远程项目探测失败：${probe.error}`, failures, ...NOTHING_FOUND }
    }
    const runs = []
    // Each checker takes its own turn in the workspace's queue, so a waiting check of files may
    // run between two of them. The call goes straight to the checker: a pause set after an earlier
    // failure doesn't hold it back, and a failure here sets none.
    for (const engine of enginesSetUp(probe))
      runs.push({ engine, ...(await remote.inTurn(root, () => runRemoteChecker(engine, [], project))) })
    return storeRuns(root, runs, limits)
  }

  /** Never fails. A scan in progress is shared, whatever its limits are. */
  async function runWorkspaceProjectScan(root: string, request: ScanRequest): Promise<ProjectScanSummary> {
    const { enabled, minSeverity } = loadSettings()
    if (!enabled) return { ok: true, skipped: 'disabled' }
    const state = stateOf(root)
    // There is no await between this test and the assignment of `running`, so two callers can't
    // both start a scan.
    if (state.running !== undefined) return state.running
    const { sshExec } = request
    const limits = limitsOf(request, { ...SCAN_LIMITS, minSeverity })
    // The catch comes before the `then`, so that a scan that throws also becomes a summary and
    // still clears the running state. Without that, later callers would keep getting the same
    // rejected promise.
    state.running = (sshExec ? scanOnHost(root, sshExec, limits) : scanHere(root, limits))
      .catch((error): ProjectScanSummary => ({ ok: false, error: messageOf(error) }))
      .then((summary) => {
        const lastResult = { ...summary, remote: sshExec !== undefined }
        // A new state replaces the old one whole: no `running`, and an empty `changed` for the
        // next scan. It has to be in place before the notification, or a listener that asks for
        // the status would still see a scan running.
        states.set(workspaceStoreKey(root), { changed: new Set(), lastTs: Date.now(), lastResult })
        notifyStoreUpdated(root) // also after a failure: the problems list says that a scan is running
        return lastResult
      })
    return state.running
  }

  /** Unless one has ended within the last ten minutes. */
  async function scheduleWorkspaceProjectScan(root: string, request: ScanRequest & { force?: boolean }) {
    const { running, lastTs, lastResult } = stateOf(root)
    const isRecent = Date.now() - lastTs < PROJECT_SCAN_COOLDOWN_MS
    // A scan that ended 4 minutes ago (240000 ms) is answered from memory, failed or not; one that
    // ended 11 minutes ago is run again. While a scan is in progress the call goes on and shares
    // it, even with `force`.
    if (lastResult && isRecent && !running && !request.force) return { ...lastResult, cached: true as const }
    return runWorkspaceProjectScan(root, request)
  }

  function getProjectScanStatus(root: string): ProjectScanStatus {
    const { running, lastTs, lastResult } = stateOf(root)
    return { running: running !== undefined, lastTs, lastResult, watch: deps.getWatchStatus(root) }
  }

  function noteChange(file: string) {
    // The change comes without its workspace, so it is noted for every scan in progress. In a scan
    // that doesn't cover the file the entry matches nothing.
    for (const { running, changed } of states.values()) if (running !== undefined) changed.add(fileKey(file))
  }

  return { runWorkspaceProjectScan, scheduleWorkspaceProjectScan, getProjectScanStatus, noteChange }
}
