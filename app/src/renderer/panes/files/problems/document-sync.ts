// Keeps the language server's copy of the editor's document in step, and marks in the text what it finds.
import type { editor } from 'monaco-editor'
import { getAgentLimits } from '../../../../foundation/settings/agent-limits.ts'
import type { LspDiagnostic } from '../../../../services/lsp/diagnostic.ts'
import { gatewayCall } from '../../../core/gateway.ts'
import { documentText, type EditorDocument, findDocument } from '../editor/documents.ts'
import type { Monaco } from '../editor/monaco.ts'
import { artifactRpcParams } from '../workspace-mapping.ts'
import { refreshWorkspaceProblemsPanel } from './problems-list.ts'

const MARKER_OWNER = 'zolvar-lsp'
const SYNC_TIMEOUT_MS = 8000

export interface SyncNote {
  /** No answer has come yet. */
  isChecking?: boolean
  /** Why the text was not taken. */
  refusal?: string
  /** What the last check of the text found. None: it did not come to its end. */
  found?: LspDiagnostic[]
}

const diagnosticsCache = new WeakMap<EditorDocument, LspDiagnostic[]>()
let synced: { doc: EditorDocument; note: SyncNote; sync(): void; stop(): void } | undefined

export const syncNoteOf = (path: string): SyncNote => (synced?.doc.path === path ? synced.note : {})

/** What was last found in the document, while the editor showed it. */
export function getCachedMonacoDiagnostics(path: string) {
  const doc = findDocument(path)
  return (doc && diagnosticsCache.get(doc)) ?? []
}

function markerOf(
  { MarkerSeverity }: Monaco,
  { severity, line, col, message, code, source }: LspDiagnostic,
): editor.IMarkerData {
  const { Error: error, Warning: warning, Info: info, Hint: hint } = MarkerSeverity
  return {
    severity: { error, warning, info, hint, unknown: hint }[severity],
    startLineNumber: line,
    endLineNumber: line,
    startColumn: col,
    endColumn: col + 1,
    message,
    code: code || undefined,
    source: source || 'lsp',
  }
}

/** Until `stopDocumentSync`. Typing costs one sync for each pause. */
export function startDocumentSync(monaco: Monaco, doc: EditorDocument, model: editor.ITextModel) {
  // Taken now: when the document is closed, the view may show another workspace already.
  const file = artifactRpcParams({ filePath: doc.path })
  const note: SyncNote = { isChecking: true }
  let timer: number | undefined
  let syncCount = 0

  async function sync() {
    const own = ++syncCount
    const text = documentText(doc)
    const params = await file
    const answer = await gatewayCall('lsp.document_sync', { ...params, text, timeoutMs: SYNC_TIMEOUT_MS }).catch(
      () => null,
    )
    if (own !== syncCount || model.isDisposed()) return
    note.isChecking = false
    if (answer) {
      const { ok, file: known, error, diagnostics, checked } = answer
      note.refusal = ok || !known ? undefined : (error ?? undefined)
      note.found = checked ? diagnostics : undefined
      diagnosticsCache.set(doc, diagnostics)
      monaco.editor.setModelMarkers(
        model,
        MARKER_OWNER,
        diagnostics.map((found) => markerOf(monaco, found)),
      )
      if (diagnostics.length)
        gatewayCall('lsp.diagnostics_report', { ...params, diagnostics, source: 'monaco' }).catch(() => {}) // the store has them from the sync
    }
    await refreshWorkspaceProblemsPanel()
  }

  const changes = model.onDidChangeContent(() => {
    clearTimeout(timer)
    timer = setTimeout(sync, getAgentLimits().lspSyncDebounceMs)
  })

  function stop() {
    changes.dispose()
    clearTimeout(timer)
    syncCount++
    file.then((params) => gatewayCall('lsp.document_sync', { ...params, close: true })).catch(() => {}) // its server ends when it is idle
  }

  synced = { doc, note, sync, stop }
  void sync()
  void refreshWorkspaceProblemsPanel()
}

export function stopDocumentSync() {
  synced?.stop()
  synced = undefined
}

/** After the diagnostics were switched on or off. */
export function resyncDocument() {
  synced?.sync()
  void refreshWorkspaceProblemsPanel()
}
