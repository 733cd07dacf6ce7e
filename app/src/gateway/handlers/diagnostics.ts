// The diagnostics of the call's workspace, the editor's documents, and the settings of both.
import { resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isLocalPathRef, normalizeFilePathInput, splitHostLocalRef } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { getWorkspaceGitChangedAbsPaths } from '../../services/git/diff-context.ts'
import type { SshExec } from '../../services/lsp/checkers/remote-checkers.ts'
import { filterByMinSeverity, firstOf, isError, type LspDiagnostic } from '../../services/lsp/diagnostic.ts'
import type { DiagnosticsAnswer, DiagnosticsQuery } from '../../services/lsp/diagnostics/diagnostics-requests.ts'
import type { DocumentSync, DocumentSyncAnswer } from '../../services/lsp/diagnostics/live-documents.ts'
import {
  type LspSettings,
  loadLspSettings,
  type RequestLimits,
  saveLspSettings,
} from '../../services/lsp/lsp-settings.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { assertNoCredentialFile } from '../sandbox/credential-files.ts'

export interface WorkspaceParam {
  /** Of this machine. A call on an SSH workspace always means that one. */
  workspaceRoot?: string
}

export interface DiagnosticsParams extends DiagnosticsQuery, WorkspaceParam {
  /**
   * True by default. False has the service check the named files directly instead of composing the
   * agent's context.
   */
  useDiagnosticStore?: boolean
  /**
   * True by default. It matters only on this machine and with the store in use; the SSH branch
   * returns before it is read.
   */
  includeGitDirty?: boolean
}

export interface ReportParams extends WorkspaceParam {
  filePath: string
  diagnostics: LspDiagnostic[]
  language?: string
  server?: string
  source?: string
}

export interface StoreParams extends WorkspaceParam {
  minSeverity?: string
  maxProblems?: number
  /** Only what is known of this one. */
  file?: string
}

export interface ScanParams extends RequestLimits, WorkspaceParam {
  force?: boolean
  background?: boolean
}

/**
 * A diagnostic that carries its file, so that the problems of many files can be sorted and cut as
 * one list.
 */
export interface ProblemRow extends LspDiagnostic {
  file: string
}

/**
 * Handlers spread these and add the empty lists of their own answer, so a caller can read `items`
 * or `diagnostics` without first testing `ok`.
 */
const NO_SERVICE = { ok: false, error: 'LSP 未启用' } as const
const NO_WORKSPACE = { ok: false, error: '未设置工作区' } as const

export function createDiagnosticsHandlers(deps: RpcHandlerDeps) {
  const { ctx, cwdForCall, readRootsForCall, assertFsReadEnabled } = deps
  // Chosen anew for each call by its workspace target. It may be undefined, so each handler that
  // uses it tests it before anything else and answers NO_SERVICE.
  const serviceOfCall = () => ctx.lspDiagnosticsOf?.(deps.resolveCallWorkspaceTarget())
  const isOnHost = () => deps.resolveCallWorkspaceTarget()?.kind === 'ssh'
  /** Looked up for each command: the connection may be a new one. */
  const sshExec: SshExec = async (command, cwd, timeoutMs) => deps.requireSshForCall().exec(command, cwd, timeoutMs)

  function rootOf({ workspaceRoot }: WorkspaceParam): string | null {
    if (isOnHost()) return cwdForCall()
    const folder = workspaceRoot?.trim() || cwdForCall()
    // An empty folder must not reach `resolve`, which would turn '' into the working directory of
    // the process.
    return folder && resolve(folder)
  }

  /** Servers and checkers run there, and read what they like of it. */
  function readableRootOf(params: WorkspaceParam) {
    const root = rootOf(params)
    // The read roots are applied to folders of this machine only. A path on the host is passed on
    // as it stands.
    return root && (isOnHost() ? root : assertAllowedPath(root, readRootsForCall()))
  }

  /** A turn names its files as it wrote them, perhaps with the mark for this machine. */
  function workspaceFilesOf(files: string[]) {
    return isOnHost()
      ? files.filter((file) => !isLocalPathRef(file))
      : files.map((file) => splitHostLocalRef(file).path)
  }

  // Throws for a path outside the read roots or for a credential file. It goes to the service
  // within the local request, so that files can be checked one by one and not only the root.
  function assertReadable(path: string) {
    assertNoCredentialFile(assertAllowedPath(path, readRootsForCall()), ctx.userDataPath)
  }

  // Null means that commands can run on the host. The connection is tested first, so a lost
  // connection is reported as such even when shell commands are switched off too.
  function whyNoHostShell() {
    if (!deps.isSshConnectedForCall()) return 'ssh_not_connected'
    if (!deps.resolveSshManager()) return 'ssh_unavailable'
    return ctx.getPermissions().shellExec ? null : 'shell_exec_disabled'
  }

  return {
    async 'workspace.diagnostics'(params: DiagnosticsParams): Promise<DiagnosticsAnswer> {
      const service = serviceOfCall()
      if (!service) return { ...NO_SERVICE, items: [], skipped: [] }
      assertFsReadEnabled()
      const root = readableRootOf(params)
      if (!root) return { ...NO_WORKSPACE, items: [], skipped: [] }
      const files = workspaceFilesOf(params.files ?? [])
      const { useDiagnosticStore = true, includeGitDirty = true, maxFiles } = params
      if (isOnHost()) {
        const reason = whyNoHostShell()
        // Still `ok`, because the question was valid. Each named file is listed as skipped with
        // the same reason, so that empty `items` don't pass for "no problems": two files give two
        // entries.
        if (reason)
          return {
            ok: true,
            enabled: false,
            mode: 'ssh_cli',
            items: [],
            skipped: files.map((file) => ({ file, reason })),
          }
        // Files and root come after the spread, so the filtered list and the resolved root replace
        // what the caller sent.
        const request = { ...params, files, root, sshExec }
        return useDiagnosticStore
          ? service.getAgentDiagnosticsContext(request)
          : service.diagnoseFilesRemote(request, sshExec)
      }
      const request = { ...params, files, root, assertReadable }
      if (!useDiagnosticStore) return service.diagnoseFiles(request)
      // Files with uncommitted changes are gathered only for the agent's context; a direct check
      // above keeps to the files it was given. `maxFiles` is handed on to the search for them.
      const gitDirtyFiles = includeGitDirty ? await getWorkspaceGitChangedAbsPaths(root, { maxFiles }) : []
      return service.getAgentDiagnosticsContext({ ...request, gitDirtyFiles })
    },

    async 'workspace.diagnostics_status'() {
      const service = serviceOfCall()
      return service ? { ok: true as const, ...service.getStatus() } : NO_SERVICE
    },

    async 'workspace.diagnostics_store'({ minSeverity, maxProblems, file = '', ...params }: StoreParams) {
      const service = serviceOfCall()
      if (!service) return { ...NO_SERVICE, items: [] }
      const root = rootOf(params)
      if (!root) return { ...NO_WORKSPACE, items: [] }
      const items = service.getWorkspaceStoreSnapshot(root, file)
      // Flattens the store's entries to one row for each diagnostic. A diagnostic that names no
      // source takes that of its entry.
      const rows = items.flatMap(({ file, source, diagnostics }) =>
        diagnostics.map((found): ProblemRow => ({ file, ...found, source: found.source || source })),
      )
      // An empty threshold, `warning` and `error` pass through. Any other text, such as `hint`,
      // becomes `unknown`, so the filter meets a fixed set of values.
      const threshold = !minSeverity || minSeverity === 'warning' || minSeverity === 'error' ? minSeverity : 'unknown'
      // Errors come first, then file name, then line. With an error in `a` and a warning in `b`
      // the first term is 0 - 1 = -1, which puts `a` ahead.
      const problems: ProblemRow[] = filterByMinSeverity(rows, threshold).sort(
        (a, b) => Number(isError(b)) - Number(isError(a)) || a.file.localeCompare(b.file) || a.line - b.line,
      )
      // `problems` is cut only after sorting, so a small `maxProblems` drops warnings before
      // errors. `items` holds the snapshot without the severity filter or the cut.
      return {
        ok: true as const,
        enabled: service.isEnabled(),
        workspaceRoot: root,
        items,
        problems: firstOf(problems, maxProblems),
        unchecked: service.getUncheckedFiles(root),
        projectScan: service.getProjectScanStatus(root),
      }
    },

    async 'workspace.diagnostics_scan'(params: ScanParams) {
      const service = serviceOfCall()
      if (!service) return NO_SERVICE
      assertFsReadEnabled()
      const root = readableRootOf(params)
      if (!root) return NO_WORKSPACE
      // Only whether there is a reason counts here; the answer doesn't name it.
      if (isOnHost() && whyNoHostShell()) return { ok: false, error: 'SSH shell 不可用' }
      const request = { ...params, sshExec: isOnHost() ? sshExec : undefined }
      if (!params.background) return service.runWorkspaceProjectScan(root, request)
      // Not awaited: the answer goes out at once with the scan's status as it stands right after
      // scheduling. Without `background` the caller waits for the scan's own result.
      void service.scheduleWorkspaceProjectScan(root, request)
      return { ok: true, started: true, projectScan: service.getProjectScanStatus(root) }
    },

    async 'lsp.document_sync'(params: DocumentSync & WorkspaceParam): Promise<DocumentSyncAnswer> {
      const service = serviceOfCall()
      if (!service) return { ...NO_SERVICE, diagnostics: [] }
      // Live documents are not synced for an SSH workspace. The answer is `ok` with a skip reason,
      // so the editor need not treat it as a failure.
      if (isOnHost()) return { ok: true, enabled: false, diagnostics: [], skipped: 'ssh_workspace' }
      assertFsReadEnabled()
      const root = readableRootOf(params)
      return root ? service.syncLiveDocument(root, params) : { ...NO_WORKSPACE, diagnostics: [] }
    },

    async 'lsp.diagnostics_snapshot'() {
      const service = serviceOfCall()
      return service ? { ok: true as const, items: service.getLiveDiagnosticsSnapshot() } : NO_SERVICE
    },

    async 'lsp.diagnostics_report'(params: ReportParams) {
      const service = serviceOfCall()
      if (!service) return NO_SERVICE
      assertFsReadEnabled()
      const root = rootOf(params)
      if (!root) return NO_WORKSPACE
      // Reports that name no origin are labelled here, so each stored one has a server and a
      // source.
      const { filePath, diagnostics, language, server = 'report', source = 'renderer' } = params
      if (!filePath) return { ok: false, error: 'invalid path' }
      const file = assertAllowedPath(normalizeFilePathInput(filePath, cwdForCall()), readRootsForCall())
      service.reportDiagnostics(root, { file, diagnostics, language, server, source })
      // Returns the checked path, which may be written differently from the one sent, so the
      // caller learns under which name the report was filed.
      return { ok: true, file }
    },

    async 'lsp.settings_get'() {
      return { ok: true, settings: loadLspSettings(ctx.userDataPath) }
    },

    async 'lsp.settings_set'(params: Partial<LspSettings>) {
      // Throws where the other handlers return NO_SERVICE. It looks at the general service, not
      // the one of the call's workspace, because the settings are stored once under the user data
      // path.
      if (!ctx.lspDiagnostics) throw codedError('LSP_DISABLED', NO_SERVICE.error)
      const settings = saveLspSettings(ctx.userDataPath, params)
      // Comes after the save, so that diagnostics gathered anew from here on find the new settings
      // in place.
      ctx.forgetDiagnostics?.()
      return { ok: true, settings }
    },
  } satisfies RpcHandlers
}
