// What follows the workspaces in use: the watches of the diagnostics service, and the index watcher with its schedulers.
import { resolve } from 'node:path'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import {
  normalizeRemotePath,
  type SshTarget,
  sshTargetKey,
  type WorkspaceTarget,
} from '../foundation/workspace/target.ts'
import type { IncrementalScheduler, SchedulerDeps } from '../services/index/incremental-scheduler.ts'
import type { createWorkspaceIndexWatcher } from '../services/index/index-watcher.ts'
import type { LspDiagnosticsDeps, LspDiagnosticsService } from '../services/lsp/diagnostics/diagnostics-service.ts'
import type { SshSession } from '../services/ssh/ssh-session-manager.ts'

/** Makers of the services that keep an index or diagnostics fresh. Without one, that part rests. */
export interface WorkspaceServices {
  /** False: files are diagnosed only on request. */
  diagnosesChanges?: boolean
  createLspDiagnosticsService?: (deps: LspDiagnosticsDeps) => LspDiagnosticsService
  createGraphIncrementalScheduler?: (deps: SchedulerDeps) => IncrementalScheduler
  createCodebaseIncrementalScheduler?: (deps: SchedulerDeps) => IncrementalScheduler
  createWorkspaceIndexWatcher?: typeof createWorkspaceIndexWatcher
}

export interface WorkspaceWatchesDeps {
  userDataPath: string
  log: (line: string) => void
  logDebug: (line: string) => void
  getWorkspaceRoot: () => string | null
  /** The workspace in effect first. */
  getWatchedTargets: () => (WorkspaceTarget | null)[]
  mayRunPrograms: () => boolean
  isSshConnected: (target: SshTarget) => boolean
  getSshManager: (target: SshTarget) => SshSession | null
  getCore: () => CoreBridge | null
  publish: (event: string, data: object) => void
}
export type WorkspaceWatches = ReturnType<typeof createWorkspaceWatches>

interface WatchRow {
  watchKey: string
  root: string
  ssh: SshTarget | null
}

export function createWorkspaceWatches(services: WorkspaceServices, deps: WorkspaceWatchesDeps) {
  const { userDataPath, log, logDebug, getWorkspaceRoot, getWatchedTargets, isSshConnected, getSshManager } = deps
  let active: WatchRow[] = []

  /** One for each machine: the same path on two of them is not the same workspace. */
  const diagnosticsByMachine = new Map<string, LspDiagnosticsService>()

  function lspDiagnosticsOf(target: WorkspaceTarget | null): LspDiagnosticsService | null {
    const machine = sshTargetKey(target)
    const known = diagnosticsByMachine.get(machine)
    if (known || !services.createLspDiagnosticsService) return known ?? null
    const diagnostics = services.createLspDiagnosticsService({
      userDataPath,
      mayRunPrograms: deps.mayRunPrograms,
      followsChanges: services.diagnosesChanges,
      log: (line) => log(`[lsp] ${line}`),
      logDebug: (line) => logDebug(`[lsp] ${line}`),
      onStoreUpdated(workspaceRoot) {
        const projectScan = diagnostics.getProjectScanStatus(workspaceRoot)
        deps.publish('diagnostics.store_updated', { workspaceRoot, projectScan })
      },
    })
    diagnosticsByMachine.set(machine, diagnostics)
    return diagnostics
  }

  const schedulerDeps: SchedulerDeps = {
    userDataPath,
    log,
    getWorkspaceRoot,
    watchOf: (root) => indexWatcher?.watchOf(root) ?? null,
    async invokeCore(method, params, timeoutMs) {
      const core = deps.getCore()
      if (!core?.isReady()) return null
      return core.invoke(method, params, timeoutMs).catch(() => null)
    },
  }
  const graph = services.createGraphIncrementalScheduler?.(schedulerDeps)
  const codebase = services.createCodebaseIncrementalScheduler?.(schedulerDeps)
  const indexWatcher = services.createWorkspaceIndexWatcher?.({
    log,
    onFileChanged(absPath, root) {
      codebase?.notifyFileSaved(absPath, root)
      graph?.notifyFileSaved(absPath, root)
    },
  })

  function watchRowOf(target: WorkspaceTarget): WatchRow | null {
    if (target.kind === 'local') {
      const root = resolve(target.path)
      return { watchKey: `local:${root.toLowerCase()}`, root, ssh: null }
    }
    if (!isSshConnected(target)) return null
    const path = normalizeRemotePath(target.remotePath).toLowerCase()
    return { watchKey: `ssh:${sshTargetKey(target)}:${path}`, root: target.remotePath, ssh: target }
  }

  function syncDiagnostics() {
    const wanted = new Map<string, WatchRow>()
    for (const target of getWatchedTargets()) {
      const row = target && watchRowOf(target)
      if (row) wanted.set(row.watchKey, row)
    }
    for (const { watchKey, root, ssh } of active)
      if (!wanted.has(watchKey)) lspDiagnosticsOf(ssh)?.stopWorkspaceDiagnosticsWatch(root)
    active = []
    for (const row of wanted.values()) {
      const diagnostics = lspDiagnosticsOf(row.ssh)
      if (row.ssh) {
        const manager = getSshManager(row.ssh)
        if (!manager) continue
        diagnostics?.startWorkspaceDiagnosticsWatch(row.root, (command, cwd, timeoutMs) =>
          manager.exec(command, cwd, timeoutMs),
        )
      } else diagnostics?.startWorkspaceDiagnosticsWatch(row.root)
      active.push(row)
    }
  }

  /** Follows a change of workspaces. The agent on an SSH host keeps the index there itself. */
  function sync() {
    syncDiagnostics()
    const [current] = getWatchedTargets()
    if (current?.kind === 'local') indexWatcher?.start(current.path)
    else indexWatcher?.stop()
  }

  function notifyWorkspaceOpened(root: string) {
    graph?.notifyWorkspaceOpened(root)
    codebase?.notifyWorkspaceOpened(root)
  }

  /** Doesn't wait for the language servers. */
  function stop() {
    indexWatcher?.stop()
    for (const diagnostics of diagnosticsByMachine.values()) void diagnostics.shutdown()
  }

  return {
    /** For the handlers that write files. */
    services: {
      lspDiagnostics: lspDiagnosticsOf(null),
      lspDiagnosticsOf,
      forgetDiagnostics() {
        for (const diagnostics of diagnosticsByMachine.values()) diagnostics.invalidateCache()
      },
      graphIncremental: graph ?? null,
      codebaseIncremental: codebase ?? null,
    },
    sync,
    syncDiagnostics,
    notifyWorkspaceOpened,
    stop,
  }
}
