// Diagnoses a file of this machine, as it is saved or as the editor has it: by its language server, and where that finds
// nothing, by the language's checker. What came of it goes into the store.
import type { Stats } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { FALLBACK_NAMES, type LocalCheckers } from '../checkers/local-checkers.ts'
import type { ClientPool } from '../client-pool.ts'
import { filterByMinSeverity, type LspDiagnostic, limitDiags, missesPackage } from '../diagnostic.ts'
import { type Language, languageOfPath, resolveTsServerPath } from '../language-registry.ts'
import type { LspSettings } from '../lsp-settings.ts'
import { fileKey } from '../paths.ts'
import { findProjectRoot } from '../project-roots.ts'
import type { DiagnosticsStore } from './diagnostics-store.ts'

export const MAX_DOCUMENT_SIZE = 512 * 1024
const CACHE_MAX_ENTRIES = 200
const EVERYTHING = { minSeverity: 'unknown', maxPerFile: 0 }

export interface Diagnosis {
  file: string
  language: string
  /** The server or checker whose list it is. */
  server: string
  projectRoot: string
  diagnostics: LspDiagnostic[]
  error: string | null
  /** False when neither did its work: the list is empty, and says nothing. */
  checked: boolean
}

export interface DiagnosisSkip {
  file: string
  reason: string
  error?: string
}

export interface DiagnosisRequest {
  root: string
  file: string
  timeoutMs: number
}

interface SavedFileRequest extends DiagnosisRequest {
  /** Throws for a file that the caller may not read. */
  assertReadable?(path: string): void
  /** What the store names as the cause of this diagnosis. */
  source?: string
  /** Every change of the workspace's sources is being told to the service. */
  isWatched?: boolean
}

export interface LocalDiagnosisDeps {
  store: DiagnosticsStore
  clients: ClientPool
  checkers: LocalCheckers
  loadSettings(): LspSettings
  /** Fires when the service shuts down. */
  getSignal(): AbortSignal
}
export type LocalDiagnosis = ReturnType<typeof createLocalDiagnosis>

interface Document extends DiagnosisRequest, Language {
  text: string
  isLive: boolean
}

interface CachedDiagnosis {
  version: string
  /** How many changes had been told when it began. */
  changeCount: number
  running: Promise<Diagnosis>
  done?: { at: number; diagnosis: Diagnosis }
}

const hasFindings = ({ diagnostics }: Diagnosis) => filterByMinSeverity(diagnostics).length > 0

export function createLocalDiagnosis({ store, clients, checkers, loadSettings, getSignal }: LocalDiagnosisDeps) {
  /** Uncut, since the next request may have other limits. A diagnosis in progress is shared. */
  const cache = new Map<string, CachedDiagnosis>()
  /** When the diagnosis began that the store holds for a file. A slow one must not overwrite a later one. */
  const storedStarts = new Map<string, number>()
  let changeCount = 0

  async function askServer(document: Document, projectRoot: string, isUnsaved: boolean) {
    const { file: absPath, serverKey, languageId, text, timeoutMs } = document
    const client = clients.getClient(projectRoot, serverKey)
    const server = client.spec.id
    try {
      if (serverKey === 'typescript' && !resolveTsServerPath(projectRoot))
        throw new Error('language server unavailable: no tsserver')
      const request = { absPath, languageId, text, isUnsaved, timeoutMs }
      const diagnostics = await (document.isLive ? client.syncDocument(request) : client.getDiagnosticsForFile(request))
      return { server, diagnostics, error: null, checked: true }
    } catch (error) {
      return { server, diagnostics: [], error: messageOf(error), checked: false }
    }
  }

  /** `saved` is null for a text that is not the file's: a checker would judge another text. */
  async function diagnose(document: Document, saved: Stats | null): Promise<Diagnosis> {
    const { file, root, serverKey, languageId, timeoutMs } = document
    const signal = getSignal()
    const projectRoot = findProjectRoot(file, root, serverKey)
    const answer = { file, language: languageId, projectRoot, ...(await askServer(document, projectRoot, !saved)) }
    if (hasFindings(answer) || !saved || serverKey === 'clangd') return answer

    const target = { absPath: file, mtimeMs: saved.mtimeMs }
    const run = await checkers.runFallback(serverKey, target, { cwd: projectRoot, timeoutMs, signal })
    if (!run.ok) return { ...answer, error: answer.error ?? run.error }
    const diagnostics = limitDiags(run.findingsOf(file), EVERYTHING)
    if (!diagnostics.length) return run.hasJudged(file) ? { ...answer, checked: true } : answer
    return { ...answer, server: FALLBACK_NAMES[serverKey], diagnostics, error: null, checked: true }
  }

  function record(root: string, diagnosis: Diagnosis, how: { startedAt: number; isSaved: boolean; source?: string }) {
    const { file, checked, error } = diagnosis
    if (how.startedAt < (storedStarts.get(fileKey(file)) ?? 0)) return
    storedStarts.set(fileKey(file), how.startedAt)
    store.noteCheckFailure(root, file, checked ? null : error)
    if (!checked) return // what was found before still stands
    // These repeat what a server or its checker said of an earlier text.
    store.removeLayers(root, file, how.isSaved ? ['report', 'tsc', 'pyright'] : ['report'])
    const diagnostics = limitDiags(diagnosis.diagnostics, loadSettings())
    store.upsertEngineLayer(root, 'lsp', { ...diagnosis, diagnostics, source: how.source })
  }

  function remember(key: string, version: string, running: Promise<Diagnosis>) {
    const entry: CachedDiagnosis = { version, changeCount, running }
    running.then(
      (diagnosis) => (entry.done = { at: Date.now(), diagnosis }),
      () => cache.delete(key),
    )
    cache.delete(key)
    cache.set(key, entry)
    for (const oldest of cache.keys().take(Math.max(0, cache.size - CACHE_MAX_ENTRIES))) cache.delete(oldest)
    return running
  }

  /** A clean file stays clean while nothing changes. To check it again would hold up the start of every turn. */
  function stillHolds(entry: CachedDiagnosis, { isWatched }: SavedFileRequest) {
    if (entry.done?.diagnosis.diagnostics.some(missesPackage)) return false
    if (!entry.done || Date.now() - entry.done.at <= loadSettings().cacheTtlMs) return true
    const { diagnosis } = entry.done
    return isWatched === true && entry.changeCount === changeCount && diagnosis.checked && !hasFindings(diagnosis)
  }

  /** Never fails. */
  async function diagnoseOneLocalFile(
    request: SavedFileRequest,
  ): Promise<{ item: Diagnosis & { cached: boolean } } | { skipped: DiagnosisSkip }> {
    const { root, file, source } = request
    const skip = (reason: string) => ({ skipped: { file, reason } })
    const language = languageOfPath(file)
    if (!language) return skip('no_lsp')
    const startedAt = performance.now()
    try {
      request.assertReadable?.(file)
      const stats = await stat(file)
      if (!stats.isFile()) return skip('not_file')
      if (stats.size > MAX_DOCUMENT_SIZE) return skip('file_too_large')

      const version = `${root}|${stats.mtimeMs}|${stats.size}`
      const known = cache.get(fileKey(file))
      const cached = known?.version === version && stillHolds(known, request)
      const start = async () =>
        diagnose({ ...request, ...language, text: await readFile(file, 'utf8'), isLive: false }, stats)
      const diagnosis = await (cached ? known.running : remember(fileKey(file), version, start()))
      record(root, diagnosis, { startedAt, isSaved: true, source })
      return { item: { ...diagnosis, cached } }
    } catch (error) {
      if (codeOf(error) !== 'ENOENT') return skip('read_failed')
      store.removePath(root, file)
      return skip('not_found')
    }
  }

  /** The document stays open in its server. */
  async function diagnoseLiveText(request: DiagnosisRequest & Language, text: string): Promise<Diagnosis> {
    const startedAt = performance.now()
    const saved = await statIfHolding(request.file, text)
    const diagnosis = await diagnose({ ...request, text, isLive: true }, saved)
    record(request.root, diagnosis, { startedAt, isSaved: saved !== null, source: 'live' })
    return diagnosis
  }

  /** A change of one file may mend others, so whatever has findings is forgotten with it. */
  function forgetFile(file: string) {
    changeCount++
    cache.delete(fileKey(file))
    for (const [key, { done }] of cache) if (done && hasFindings(done.diagnosis)) cache.delete(key)
    checkers.forgetRuns()
  }

  function forgetAll() {
    cache.clear()
    storedStarts.clear()
    checkers.forgetRuns()
  }

  return { diagnoseOneLocalFile, diagnoseLiveText, forgetFile, forgetAll, countCached: () => cache.size }
}

/** The editor's text has no byte order mark, and one kind of line end. */
async function statIfHolding(file: string, text: string): Promise<Stats | null> {
  const plain = (text: string) => text.replace(/^\uFEFF/, '').replaceAll('\r\n', '\n')
  try {
    const stats = await stat(file)
    const mayHold = stats.isFile() && stats.size <= MAX_DOCUMENT_SIZE
    return mayHold && plain(await readFile(file, 'utf8')) === plain(text) ? stats : null
  } catch {
    return null // the editor's text is all there is
  }
}
