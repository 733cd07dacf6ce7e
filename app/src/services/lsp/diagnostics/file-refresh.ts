// Diagnoses one changed file anew with all that applies to it, and announces the result.
import { isFile } from '../../../foundation/base/is-file.ts'
import { workspaceStoreKey } from '../../../foundation/workspace/target.ts'
import { CHECKED_FILES, type Linter } from '../checkers/findings.ts'
import type { LocalCheckers } from '../checkers/local-checkers.ts'
import type { SshExec } from '../checkers/remote-checkers.ts'
import { limitDiags } from '../diagnostic.ts'
import { languageOfPath } from '../language-registry.ts'
import type { LspSettings } from '../lsp-settings.ts'
import { fileKey } from '../paths.ts'
import { isSetUpFor } from '../project-roots.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'
import type { LocalDiagnosis } from './local-diagnosis.ts'
import type { RemoteDiagnosis } from './remote-diagnosis.ts'

const LINTERS = ['eslint', 'ruff', 'prettier'] as const

export interface RefreshResult {
  /** The file's diagnostics in the store. */
  count: number
  /** The checkers that the project on the host is not set up for. */
  skippedEngines: string[]
}

export interface FileRefreshDeps {
  store: DiagnosticsStore
  local: LocalDiagnosis
  remote: RemoteDiagnosis
  checkers: LocalCheckers
  loadSettings(): LspSettings
  getSignal(): AbortSignal
  notifyStoreUpdated(root: string): void
}
export type FileRefresh = ReturnType<typeof createFileRefresh>

export function createFileRefresh(deps: FileRefreshDeps) {
  const { store, local, remote, checkers, loadSettings, getSignal, notifyStoreUpdated } = deps
  /** For each file the last refresh that was asked for. It waits while the one before it runs. */
  const refreshes = new Map<string, { isWaiting: boolean; result: Promise<RefreshResult> }>()
  const keyOf = (root: string, file: string) => `${workspaceStoreKey(root)}|${fileKey(file)}`

  /** A linter that fails leaves what it found before. */
  async function lint(linter: Linter, root: string, file: string, settings: LspSettings) {
    if (!CHECKED_FILES[linter].test(file) || !isSetUpFor(linter, root)) return
    const run = await checkers.runFileScan(linter, file, {
      cwd: root,
      timeoutMs: settings.timeoutMs,
      signal: getSignal(),
    })
    if (!run.ok) return
    const layer = { language: languageOfPath(file)?.languageId, server: `${linter}-watch`, source: 'watch' }
    store.upsertEngineLayer(root, linter, { ...layer, file, diagnostics: limitDiags(run.findingsOf(file), settings) })
  }

  async function refreshHere(root: string, file: string, settings: LspSettings) {
    if (isFile(file))
      await Promise.all([
        local.diagnoseOneLocalFile({ root, file, timeoutMs: settings.timeoutMs, source: 'watch' }),
        ...LINTERS.map((linter) => lint(linter, root, file, settings)),
      ])
    if (!isFile(file)) store.removePath(root, file) // it may have gone meanwhile
  }

  const checkOnHost = (root: string, files: string[], sshExec: SshExec, settings: LspSettings) =>
    remote.checkFiles(files, { sshExec, root, timeoutMs: settings.timeoutMs }, settings, 'watch')

  async function refresh(root: string, file: string, sshExec?: SshExec): Promise<RefreshResult> {
    const settings = loadSettings()
    if (!settings.enabled) return { count: 0, skippedEngines: [] }
    const onHost = sshExec && (await checkOnHost(root, [file], sshExec, settings))
    if (!onHost) await refreshHere(root, file, settings)
    notifyStoreUpdated(root)
    return { count: store.itemOf(root, file)?.diagnostics.length ?? 0, skippedEngines: onHost?.skippedEngines ?? [] }
  }

  /** A refresh in progress has read an earlier text, so one more follows it, for all who ask meanwhile. */
  function refreshFileDiagnostics(root: string, file: string, sshExec?: SshExec): Promise<RefreshResult> {
    const key = keyOf(root, file)
    const before = refreshes.get(key)
    if (before?.isWaiting) return before.result
    const signal = getSignal()
    const result = Promise.allSettled([before?.result])
      .then(() => {
        entry.isWaiting = false
        return signal.aborted ? { count: 0, skippedEngines: [] } : refresh(root, file, sshExec)
      })
      .finally(() => refreshes.get(key) === entry && refreshes.delete(key))
    const entry = { isWaiting: true, result }
    refreshes.set(key, entry)
    return result
  }

  return {
    refreshFileDiagnostics,
    /** False when the connection was lost on the way. */
    async refreshOnHost(root: string, files: string[], sshExec: SshExec): Promise<boolean> {
      const { failures } = await checkOnHost(root, files, sshExec, loadSettings())
      notifyStoreUpdated(root)
      return failures.every(({ exitCode, blocked, timedOut }) => exitCode !== null || blocked || timedOut)
    },
    runningRefresh: (root: string, file: string) => refreshes.get(keyOf(root, file))?.result,
    countRefreshing: (root: string) =>
      [...refreshes.keys()].filter((key) => key.startsWith(`${workspaceStoreKey(root)}|`)).length,
  }
}
