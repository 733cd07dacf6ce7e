// The language servers and diagnostics of one machine's workspaces. It starts nothing until it is asked.
import { createLocalCheckers } from '../checkers/local-checkers.ts'
import { createClientPool } from '../client-pool.ts'
import { loadLspSettings } from '../lsp-settings.ts'
import { type LspQuery, queryLspPosition } from '../navigate-service.ts'
import { resolveSymbolCallers, type SymbolCallersQuery } from '../symbol-callers.ts'
import { createDiagnosticsRequests } from './diagnostics-requests.ts'
import { createDiagnosticsStore, type StoreWrite } from './diagnostics-store.ts'
import { createDiagnosticsWatch } from './diagnostics-watch.ts'
import { createFileRefresh } from './file-refresh.ts'
import { createLiveDocuments } from './live-documents.ts'
import { createLocalDiagnosis } from './local-diagnosis.ts'
import { createProjectScans } from './project-scans.ts'
import { createRemoteDiagnosis } from './remote-diagnosis.ts'

export interface LspDiagnosticsDeps {
  userDataPath: string
  /** Language servers and checkers run what a project configures: whoever may write its files could run anything. */
  mayRunPrograms?(): boolean
  /** False: a file is diagnosed only when somebody asks. */
  followsChanges?: boolean
  log(line: string): void
  logDebug(line: string): void
  /** After a refresh, a deletion or a scan. Who asks for a diagnosis learns of it from the answer. */
  onStoreUpdated(workspaceRoot: string): void
}
export type LspDiagnosticsService = ReturnType<typeof createLspDiagnosticsService>

export function createLspDiagnosticsService(deps: LspDiagnosticsDeps) {
  const { userDataPath, mayRunPrograms = () => true, followsChanges = true, log, logDebug, onStoreUpdated } = deps
  let lifetime = new AbortController()
  const clients = createClientPool({ userDataPath, mayRunPrograms, log })
  const store = createDiagnosticsStore()
  const shared = {
    store,
    clients,
    checkers: createLocalCheckers(userDataPath),
    loadSettings() {
      const settings = loadLspSettings(userDataPath)
      return { ...settings, enabled: settings.enabled && mayRunPrograms() }
    },
    getSignal: () => lifetime.signal,
    notifyStoreUpdated: onStoreUpdated,
    log,
    logDebug,
  }
  const local = createLocalDiagnosis(shared)
  const remote = createRemoteDiagnosis(shared)
  const live = createLiveDocuments({ ...shared, local })
  const refresher = createFileRefresh({ ...shared, local, remote })
  const watch = createDiagnosticsWatch({
    ...shared,
    refresher,
    followsChanges,
    onFileChanged: invalidateCacheForPath,
    onWatchStopped: remote.clearRemoteEngineVerdicts,
  })
  const scans = createProjectScans({ ...shared, remote, getWatchStatus: watch.getWatchStatus })

  /** What the store holds of the file stays until it is diagnosed again. */
  function invalidateCacheForPath(file: string) {
    clients.noteFileChange(file)
    local.forgetFile(file)
    live.forgetFile(file)
    scans.noteChange(file)
  }

  /** For new settings, under which everything starts over. */
  function invalidateCache() {
    local.forgetAll()
    live.forgetAll()
    store.clear()
  }

  function getStatus() {
    return {
      settings: loadLspSettings(userDataPath),
      active: clients.listClients(),
      cacheSize: local.countCached(),
      storeWorkspaces: store.countWorkspaces(),
      ...remote.getStatus(),
    }
  }

  /** Ends every watch, checker and server. The service can be used again afterwards. */
  async function shutdown() {
    lifetime.abort()
    lifetime = new AbortController()
    watch.stopAll()
    await clients.shutdown()
    invalidateCache()
  }

  return {
    ...createDiagnosticsRequests({ ...shared, local, remote, live, refresher, watch, scans }),
    syncLiveDocument: live.syncLiveDocument,
    getLiveDiagnosticsSnapshot: live.getLiveDiagnosticsSnapshot,
    /** Of one file, or of all. */
    getWorkspaceStoreSnapshot: (root: string, file = '') =>
      file ? [store.itemOf(root, file) ?? []].flat() : store.snapshot(root),
    getUncheckedFiles: store.uncheckedFiles,
    reportDiagnostics: (root: string, report: StoreWrite) => store.upsertEngineLayer(root, 'report', report),
    runWorkspaceProjectScan: scans.runWorkspaceProjectScan,
    scheduleWorkspaceProjectScan: scans.scheduleWorkspaceProjectScan,
    getProjectScanStatus: scans.getProjectScanStatus,
    startWorkspaceDiagnosticsWatch: watch.startWorkspaceDiagnosticsWatch,
    stopWorkspaceDiagnosticsWatch: watch.stopWorkspaceDiagnosticsWatch,
    scheduleFileDiagnosticsRefresh: watch.scheduleFileDiagnosticsRefresh,
    invalidateCache,
    invalidateCacheForPath,
    resolveSymbolCallers: (query: SymbolCallersQuery) => resolveSymbolCallers(query, clients),
    queryPosition: (query: LspQuery) => queryLspPosition(query, clients),
    isEnabled: () => shared.loadSettings().enabled,
    getStatus,
    shutdown,
  }
}
