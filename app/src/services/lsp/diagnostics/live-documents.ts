// The documents of the window's editor: kept in step with their language servers, unsaved text included.
import type { ClientPool } from '../client-pool.ts'
import { type LspDiagnostic, limitDiags } from '../diagnostic.ts'
import { languageOfPath } from '../language-registry.ts'
import { type LspSettings, limitsOf, type RequestLimits } from '../lsp-settings.ts'
import { absolutePath, fileKey, relativeTo } from '../paths.ts'
import { findProjectRoot } from '../project-roots.ts'
import { type Diagnosis, type LocalDiagnosis, MAX_DOCUMENT_SIZE } from './local-diagnosis.ts'

export interface DocumentSync extends RequestLimits {
  filePath: string
  text?: string
  close?: boolean
}

/**
 * Most fields of a diagnosis are optional here, since the early answers carry little more than the
 * file. `ok` says that the request was handled: a server that failed still gives true, with the
 * cause in `error` and `checked` false.
 */
export interface DocumentSyncAnswer extends Partial<Diagnosis> {
  ok: boolean
  diagnostics: LspDiagnostic[]
  enabled?: boolean
  closed?: true
  skipped?: 'no_lsp' | 'ssh_workspace'
}

export interface LiveDocumentRecord {
  file: string
  language: string
  server: string
  diagnostics: LspDiagnostic[]
  ts: number
}

export interface LiveDocumentsDeps {
  local: LocalDiagnosis
  clients: ClientPool
  loadSettings(): LspSettings
}
export type LiveDocuments = ReturnType<typeof createLiveDocuments>

export function createLiveDocuments({ local, clients, loadSettings }: LiveDocumentsDeps) {
  // One record for each file key, holding the list as it was cut for the latest request. A close
  // or a forget takes the record out and leaves the store alone.
  const records = new Map<string, LiveDocumentRecord>()

  /** Starts no server. What the store holds of the file stays. */
  function closeLiveDocumentForPath(file: string, root: string) {
    const serverKey = languageOfPath(file)?.serverKey
    // The project root is worked out as it is for a diagnosis, from the same three arguments, so
    // that the lookup names the client that got the document.
    if (serverKey) clients.findClient(findProjectRoot(file, root, serverKey), serverKey)?.closeDocument(file)
    records.delete(fileKey(file))
  }

  async function syncLiveDocument(root: string, request: DocumentSync): Promise<DocumentSyncAnswer> {
    const { filePath, text = '' } = request
    const settings = loadSettings()
    if (!settings.enabled) return { ok: true, enabled: false, diagnostics: [], file: filePath }
    const file = absolutePath(filePath, root)
    if (!relativeTo(root, file)) return { ok: false, error: 'invalid file path', diagnostics: [], file: filePath }
    // A close is handled before the language and the size are looked at, so the text sent along
    // with it doesn't matter.
    if (request.close === true) {
      closeLiveDocumentForPath(file, root)
      return { ok: true, diagnostics: [], file, closed: true }
    }
    const language = languageOfPath(file)
    if (!language) return { ok: true, diagnostics: [], file, skipped: 'no_lsp' }
    // This counts UTF-16 units, not bytes. The limit is 512 * 1024 = 524288, and a text of just
    // that length still passes.
    if (text.length > MAX_DOCUMENT_SIZE)
      return { ok: false, error: 'file too large for live LSP', diagnostics: [], file }

    const limits = limitsOf(request, settings)
    // The list comes back uncut, and the diagnosis writes to the store by itself. The limits of
    // this request shape the record and the answer below.
    const diagnosis = await local.diagnoseLiveText({ root, file, ...language, timeoutMs: limits.timeoutMs }, text)
    const diagnostics = limitDiags(diagnosis.diagnostics, limits)
    const { server } = diagnosis
    records.set(fileKey(file), { file, language: language.languageId, server, diagnostics, ts: Date.now() })
    // The cut list has to come after the spread, or the uncut one of the diagnosis would replace
    // it.
    return { ok: true, enabled: true, ...diagnosis, diagnostics }
  }

  return {
    syncLiveDocument,
    getLiveDiagnosticsSnapshot: () => [...records.values()],
    forgetFile: (file: string) => void records.delete(fileKey(file)),
    forgetAll: () => records.clear(),
  }
}
