// Answers a request for the diagnostics of some files: from the workspace's store once they are fresh there, or directly.
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { compareByErrors } from '../checkers/findings.ts'
import { REMOTE_ENGINES, type SshExec } from '../checkers/remote-checkers.ts'
import { filterByMinSeverity, firstOf, type LspDiagnostic, limitDiags } from '../diagnostic.ts'
import { languageOfPath } from '../language-registry.ts'
import { type LspSettings, limitsOf, type RequestLimits } from '../lsp-settings.ts'
import { absolutePath, fileKey, relativeTo } from '../paths.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'
import type { DiagnosticsWatch } from './diagnostics-watch.ts'
import type { FileRefresh } from './file-refresh.ts'
import type { LiveDocuments } from './live-documents.ts'
import type { DiagnosisSkip, LocalDiagnosis } from './local-diagnosis.ts'
import type { ProjectScanStatus, ProjectScans } from './project-scans.ts'
import { type EngineFailure, type RemoteDiagnosis, takesRemoteFile } from './remote-diagnosis.ts'

const STORE_STALE_MS = 45_000
/** For a file that was asked for by name. */
const FOCUS_STALE_MS = 8000

export interface DiagnosticsQuery extends RequestLimits {
  files?: string[]
  storeStaleMs?: number
  /** The answer holds only the listed files, and only those whose check came to its end. */
  listedOnly?: boolean
  /** After this long the answer is what is known by then. The checks go on. */
  waitMs?: number
}

export interface DiagnosticsRequest extends DiagnosticsQuery {
  root: string
  gitDirtyFiles?: string[]
  /** Makes it a workspace on that host. */
  sshExec?: SshExec
  assertReadable?(path: string): void
}

export interface DiagnosticsItem {
  file: string
  language: string
  server: string
  diagnostics: LspDiagnostic[]
  cached: boolean
  source?: string
  sources?: string[]
  projectRoot?: string
  error?: string | null
  remote?: true
}

export interface DiagnosticsAnswer {
  ok: boolean
  items: DiagnosticsItem[]
  /** Files of which nothing can be said. With an `error`, their check failed or did not end in time. */
  skipped: DiagnosisSkip[]
  error?: string
  enabled?: boolean
  mode?: 'store' | 'diagnostic_store' | 'local_lsp' | 'ssh_cli'
  cached?: boolean
  workspaceRoot?: string
  skippedEngines?: string[]
  failures?: EngineFailure[]
  storeSize?: number
  projectScan?: ProjectScanStatus
}

export interface DiagnosticsRequestsDeps {
  store: DiagnosticsStore
  local: LocalDiagnosis
  remote: RemoteDiagnosis
  live: LiveDocuments
  refresher: FileRefresh
  watch: DiagnosticsWatch
  scans: ProjectScans
  loadSettings(): LspSettings
}

const SWITCHED_OFF = { ok: true, enabled: false, items: [], skipped: [] }

/** Absolute, each once, and only those of the workspace. */
function filesOf(root: string, paths: string[] = []): string[] {
  const files = paths.map((path) => absolutePath(path, root)).filter((file) => relativeTo(root, file))
  return [...Map.groupBy(files, fileKey).values()].flatMap((spellings) => spellings.slice(0, 1))
}

const checkFailed = (file: string, error: string): DiagnosisSkip => ({ file, reason: 'check_failed', error })

export function createDiagnosticsRequests(deps: DiagnosticsRequestsDeps) {
  const { store, local, remote, live, refresher, watch, scans, loadSettings } = deps
  /** Servers that kept a caller waiting in vain, by workspace. Nobody waits for them again before they have answered. */
  const unheard = new Set<string>()

  /** The files asked for, the changed ones, and the editor's with findings; without any, the store's own. */
  function candidatesOf({ root, files = [], gitDirtyFiles = [], listedOnly }: DiagnosticsRequest, minSeverity: string) {
    if (listedOnly) return filesOf(root, files)
    const withFindings = (items: { file: string; diagnostics: LspDiagnostic[] }[]) =>
      items.filter(({ diagnostics }) => filterByMinSeverity(diagnostics, minSeverity).length).map(({ file }) => file)
    const candidates = filesOf(root, [...files, ...gitDirtyFiles, ...withFindings(live.getLiveDiagnosticsSnapshot())])
    return candidates.length ? candidates : withFindings(store.snapshot(root))
  }

  /** Brings the store up to date for the first files that need it, one after another, as long as the caller waits. */
  async function refreshCandidates(request: DiagnosticsRequest, limits: Required<RequestLimits>, focus: Set<string>) {
    const { root, sshExec, assertReadable, storeStaleMs = STORE_STALE_MS } = request
    function isStale(file: string) {
      const age = Date.now() - (store.itemOf(root, file)?.ts ?? -Infinity)
      // Here an unchanged file costs nothing, and one that was mended a second ago must not keep its errors.
      return age > storeStaleMs || (focus.has(fileKey(file)) && (!sshExec || age > FOCUS_STALE_MS))
    }
    const candidates = candidatesOf(request, limits.minSeverity).filter(
      (file) => focus.has(fileKey(file)) || isStale(file),
    )
    const left = new Set(firstOf(candidates, limits.maxFiles))
    const asked = new Set([...left].map(fileKey))
    const skipped: DiagnosisSkip[] = []
    const skippedEngines = new Set<string>()

    const serverOf = (file: string) => `${root}::${languageOfPath(file)?.serverKey}`

    async function refresh(file: string) {
      await refreshNow(file)
      if (!store.uncheckedFiles(root).some((failed) => fileKey(failed.file) === fileKey(file)))
        unheard.delete(serverOf(file))
    }

    async function refreshNow(file: string) {
      const due = await watch.dueRefresh(root, file, sshExec)
      if (sshExec) {
        const result = due ?? (isStale(file) ? await refresher.refreshFileDiagnostics(root, file, sshExec) : null)
        for (const engine of result?.skippedEngines ?? []) skippedEngines.add(engine)
        return
      }
      const isWatched = watch.isWatched(root, file)
      const outcome = await local.diagnoseOneLocalFile({
        root,
        file,
        timeoutMs: limits.timeoutMs,
        assertReadable,
        isWatched,
      })
      if ('skipped' in outcome) skipped.push(outcome.skipped)
    }

    let awaited: string | undefined
    async function refreshAll(files: string[]) {
      for (const file of files) {
        awaited = file
        await refresh(file)
        left.delete(file)
      }
      awaited = undefined
    }

    const { later = [], now = [] } = Object.groupBy(left, (file) =>
      request.waitMs && unheard.has(serverOf(file)) ? 'later' : 'now',
    )
    const heard = refreshAll(now)
    await withTimeout(heard, request.waitMs, { mode: 'null' })
    if (awaited) unheard.add(serverOf(awaited))
    heard.then(() => refreshAll(later)).catch(() => {}) // what comes of it is for the next request
    const failed = store.uncheckedFiles(root).filter(({ file }) => asked.has(fileKey(file)) && !left.has(file))
    return {
      unfinished: new Set([...left].map(fileKey)),
      skipped: [
        ...skipped,
        ...failed.map(({ file, error }) => checkFailed(file, error)),
        ...[...left].map((file) => checkFailed(file, 'diagnostics timeout')),
      ],
      skippedEngines: [...skippedEngines],
    }
  }

  /** The worst files of the whole workspace, not only those that were asked for. */
  async function getAgentDiagnosticsContext(request: DiagnosticsRequest): Promise<DiagnosticsAnswer> {
    const settings = loadSettings()
    if (!settings.enabled) return { ...SWITCHED_OFF, mode: 'store' }
    const { root, sshExec, listedOnly, storeStaleMs = STORE_STALE_MS } = request
    const limits = limitsOf(request, settings)
    const focus = new Set(filesOf(root, request.files).map(fileKey))
    const { unfinished, skipped, skippedEngines } = await refreshCandidates(request, limits, focus)
    // Only now: on a host its commands would run before those that the caller is waiting for.
    void scans.scheduleWorkspaceProjectScan(root, { sshExec })

    const stored = store.snapshot(root)
    const found = stored
      .filter(({ diagnostics }) => filterByMinSeverity(diagnostics, limits.minSeverity).length)
      .map(({ ts, ...item }) => ({ ...item, key: fileKey(item.file), cached: Date.now() - ts <= storeStaleMs }))
      .filter(({ key }) => !listedOnly || (focus.has(key) && !unfinished.has(key)))
    const weight = ({ key, source }: (typeof found)[number]) =>
      (source === 'project_scan' || source === 'watch' ? 2 : 0) + (focus.has(key) ? 1 : 0)
    found.sort((a, b) => compareByErrors(a, b) || weight(b) - weight(a) || a.file.localeCompare(b.file))
    return {
      ok: true,
      enabled: true,
      mode: 'diagnostic_store',
      cached: found.every(({ cached }) => cached),
      workspaceRoot: root,
      items: firstOf(found, limits.maxFiles).map(
        ({ file, language, server, source, sources, diagnostics, cached }): DiagnosticsItem => ({
          ...{ file, language, server, source, sources, cached },
          diagnostics: limitDiags(diagnostics, limits),
        }),
      ),
      skipped,
      ...(skippedEngines.length > 0 && { skippedEngines }),
      storeSize: stored.length,
      projectScan: scans.getProjectScanStatus(root),
    }
  }

  async function diagnoseFiles(request: DiagnosticsRequest): Promise<DiagnosticsAnswer> {
    const settings = loadSettings()
    if (!settings.enabled) return { ...SWITCHED_OFF, cached: false }
    const { root, assertReadable } = request
    const limits = limitsOf(request, settings)
    const items: DiagnosticsItem[] = []
    const skipped: DiagnosisSkip[] = []
    for (const file of filesOf(root, request.files).slice(0, Math.max(1, limits.maxFiles))) {
      const outcome = await local.diagnoseOneLocalFile({ root, file, timeoutMs: limits.timeoutMs, assertReadable })
      if ('skipped' in outcome) skipped.push(outcome.skipped)
      else items.push({ ...outcome.item, diagnostics: limitDiags(outcome.item.diagnostics, limits) })
    }
    const cached = items.some((item) => item.cached)
    return { ok: true, enabled: true, mode: 'local_lsp', cached, workspaceRoot: root, items, skipped }
  }

  async function diagnoseFilesRemote(request: DiagnosticsRequest, sshExec: SshExec): Promise<DiagnosticsAnswer> {
    const settings = loadSettings()
    if (!settings.enabled) return { ...SWITCHED_OFF, mode: 'ssh_cli', cached: false }
    const { root } = request
    const limits = limitsOf(request, settings)
    const { files = [], others = [] } = Object.groupBy(
      firstOf(filesOf(root, request.files), limits.maxFiles),
      (file) => (REMOTE_ENGINES.some((engine) => takesRemoteFile(engine, file)) ? 'files' : 'others'),
    )
    const skipped = others.map((file) => ({ file, reason: 'remote_unsupported_ext' }))
    const project = { sshExec, root, timeoutMs: limits.timeoutMs }
    const { error, failures, skippedEngines } = await remote.checkFiles(files, project, limits, 'ssh_cli')
    if (error) return { ok: false, error, items: [], skipped, failures }
    const items = files
      .flatMap((file) => store.itemOf(root, file) ?? [])
      .map(({ file, language, server, diagnostics }): DiagnosticsItem => {
        return { file, language, server, projectRoot: root, diagnostics, cached: false, remote: true }
      })
    return {
      ...{ ok: true, enabled: true, mode: 'ssh_cli', cached: false, workspaceRoot: root, items, skipped },
      ...(failures.length > 0 && { failures }),
      ...(skippedEngines.length > 0 && { skippedEngines }),
    }
  }

  return { getAgentDiagnosticsContext, diagnoseFiles, diagnoseFilesRemote }
}
