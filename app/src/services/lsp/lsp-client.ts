// The client of one language server for one root: the handshake, open documents, the wait for their diagnostics, and
// navigation requests. It starts its server at the first request, and once that has ended it stays closed.
import { existsSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { plainTextOrEmpty } from '../../foundation/base/plain-file.ts'
import { fieldsOf, listOf, textOf } from '../../foundation/base/unknown-value.ts'
import { LONGEST_TIMER_MS, withTimeout } from '../../foundation/base/with-timeout.ts'
import { findFilesWithWord } from '../files/search.ts'
import { identifierAt, lineOf } from '../files/symbol-text.ts'
import { type LspDiagnostic, missesPackage } from './diagnostic.ts'
import {
  buildInitializeOptions,
  findPythonTool,
  type LspServerSpec,
  languageOfPath,
  pythonAnalysisSettings,
  type ServerKey,
} from './language-registry.ts'
import { withoutClangdOpinions, withoutPythonOpinions, withoutTypeScriptOpinions } from './opinions.ts'
import { fileKey } from './paths.ts'
import { findProjectRoot, isSetUpFor } from './project-roots.ts'
import { fileUriFromAbs, normalizeDiagnostic, pathOfUri } from './protocol.ts'
import { connectToServer, type ServerConnection } from './server-connection.ts'

const INIT_TIMEOUT_MS = 45_000
const SHUTDOWN_WAIT_MS = 2000
/** A burst of publications has ended when none has come for so long. */
export const DIAG_DEBOUNCE_MS = 400
/** How long a check waits to hear that a clean document no longer is. */
const STILL_CLEAN_MS = 2500
const CONFIGURATION_QUIET_MS = 150
const CONFIGURATION_POLL_MS = 50
const CONFIGURATION_MAX_MS = 2000
const MAX_CALL_HIERARCHY_ITEMS = 4
/** These need all files of the project. */
const ACROSS_FILES = ['references', 'implementation', 'prepareCallHierarchy']
const TYPESCRIPT_FILES = '*.{ts,tsx,mts,cts,js,jsx,mjs,cjs}'
/** Each may take the server seconds and much memory. */
const MAX_PROJECTS_TO_OPEN = 10
const LOG_LINES_PER_MINUTE = 200

/** "Created" makes a server look for imports anew, so it is also said of a file that it has not heard of. */
const FileChange = { created: 1, changed: 2, deleted: 3 } as const

const CAPABILITIES = {
  workspace: { configuration: true, symbol: {}, didChangeWatchedFiles: { dynamicRegistration: false } },
  textDocument: {
    publishDiagnostics: { relatedInformation: true },
    synchronization: { dynamicRegistration: true, willSave: false, didSave: false },
    definition: {},
    typeDefinition: {},
    references: {},
    implementation: {},
    hover: {},
    documentSymbol: {},
    callHierarchy: {},
  },
}

export interface LspClientOptions {
  spec: LspServerSpec
  workspaceRoot: string
  serverKey: ServerKey
  userDataPath: string
  log(line: string): void
}

export interface DocumentRequest {
  absPath: string
  languageId: string
  text: string
  /** The editor's text, which is not in the file. */
  isUnsaved?: boolean
  timeoutMs: number
}

export interface PositionRequest extends DocumentRequest {
  /** From 1. */
  line: number
  /** From 0. */
  character: number
}

interface DiagnosticsWait {
  onPublished(): void
  end(failure?: Error): void
}

interface OpenDocument {
  uri: string
  absPath: string
  version: number
  /** As the server has it. */
  text: string
  /** The editor's, while the file has another. */
  unsavedText?: string
  /** Of the file when its text was last compared. */
  stamp?: string
  /** A text in which the server has found nothing. */
  cleanText?: string
  /** The last that the server published. */
  diagnostics?: LspDiagnostic[]
  waits: Set<DiagnosticsWait>
  /** The editor or a navigation request has it; otherwise it is closed when its checks have ended. */
  isKept: boolean
}

export class LspClient {
  readonly spec: LspServerSpec
  readonly workspaceRoot: string
  readonly serverKey: ServerKey
  initialized = false
  closed = false

  private readonly userDataPath: string
  private readonly log: (line: string) => void
  private readonly openDocuments = new Map<string, OpenDocument>()
  /** Files that the server has heard of. */
  private readonly toldFiles = new Set<string>()
  /** Files with an import that the server did not find. */
  private readonly unresolvedFiles = new Set<string>()
  private connection?: ServerConnection
  private initPromise?: Promise<ServerConnection>
  private lastConfigurationAt = -Infinity
  /** The interpreter that knows the packages of the file that was checked last. */
  private python?: string
  private tellsVersions = false
  /** Checks follow each other: those of saved files go by what is on the disk, those of the editor by its text. */
  private readonly inOrder = createKeyedQueue()
  private goesByDisk = false
  /** A server that answers before it has found the project's files would say that nobody uses a symbol. */
  private fileSearch?: PromiseWithResolvers<void>

  constructor({ spec, workspaceRoot, serverKey, userDataPath, log }: LspClientOptions) {
    this.spec = spec
    this.workspaceRoot = workspaceRoot
    this.serverKey = serverKey
    this.userDataPath = userDataPath
    this.python = findPythonTool(workspaceRoot, 'python')
    this.log = limitedLog(log)
  }

  // ---- Diagnostics. A server that ends or says nothing in time is a failure, never an empty list. ------------------

  /** Of the editor's text. The document stays open. */
  syncDocument = (request: DocumentRequest) => this.inOrder('', () => this.check(request, true))

  /** Of a file as it is saved. A document that was not open is closed again. */
  getDiagnosticsForFile = (request: DocumentRequest) =>
    this.inOrder('', async () => {
      this.goesByDisk = true
      try {
        return await this.check(request, false)
      } finally {
        this.goesByDisk = false
        if (this.connection && !this.closed) this.followFiles(this.connection)
      }
    })

  /** A check in progress keeps the document open until it has ended. */
  closeDocument(absPath: string) {
    const document = this.openDocuments.get(fileKey(absPath))
    if (!document) return
    document.isKept = false
    if (document.waits.size) return
    this.openDocuments.delete(fileKey(absPath))
    this.connection?.notify('textDocument/didClose', { textDocument: { uri: document.uri } })
  }

  /** Servers leave it to their client to watch the folders. One that is still starting reads them by itself. */
  noteFileChange(absPath: string) {
    if (!this.initialized) return
    const key = fileKey(absPath)
    const type = !existsSync(absPath)
      ? FileChange.deleted
      : this.toldFiles.has(key)
        ? FileChange.changed
        : FileChange.created
    if (type === FileChange.deleted) this.toldFiles.delete(key)
    else this.toldFiles.add(key)
    this.connection?.notify('workspace/didChangeWatchedFiles', { changes: [{ uri: fileUriFromAbs(absPath), type }] })
  }

  // ---- Navigation. The answers are the server's own. ---------------------------------------------------------------

  getDefinition = (request: PositionRequest) => this.askAt('definition', request)
  getImplementation = (request: PositionRequest) => this.askAt('implementation', request)
  getTypeDefinition = (request: PositionRequest) => this.askAt('typeDefinition', request)
  getHover = (request: PositionRequest) => this.askAt('hover', request)
  getDocumentSymbols = (request: DocumentRequest) => this.ask('documentSymbol', request)

  async getReferences(request: PositionRequest, includeDeclaration: boolean) {
    return listOf(await this.askAt('references', request, { context: { includeDeclaration } }))
  }

  async getWorkspaceSymbols(query: string, timeoutMs: number) {
    const server = await this.ensureInitialized()
    this.followFiles(server)
    await this.waitForFileSearch(timeoutMs, 'workspaceSymbol timeout')
    return server.request('workspace/symbol', { query }, timeoutMs, 'workspaceSymbol timeout')
  }

  /** What could be learnt: not every server has a call hierarchy. */
  async getIncomingCalls(request: PositionRequest): Promise<unknown[]> {
    const server = await this.ensureInitialized()
    const items = listOf(await this.askAt('prepareCallHierarchy', request).catch(() => []))
    const calls: unknown[] = []
    for (const item of items.slice(0, MAX_CALL_HIERARCHY_ITEMS)) {
      const answer = server.request('callHierarchy/incomingCalls', { item }, request.timeoutMs, 'incomingCalls timeout')
      calls.push(...listOf(await answer.catch(() => [])))
    }
    return calls
  }

  /** Never fails. */
  async shutdown() {
    try {
      if (!this.initialized) return
      await this.connection?.request('shutdown', null, SHUTDOWN_WAIT_MS, 'shutdown timeout')
      this.connection?.notify('exit', null)
    } catch {
      // it is ended all the same
    } finally {
      this.closed = true
      this.connection?.close('language server exited')
    }
  }

  private ensureInitialized(): Promise<ServerConnection> {
    if (this.closed) return Promise.reject(new Error('language server not running'))
    this.initPromise ??= this.initialize().catch(async (error) => {
      await this.shutdown() // the next client starts a fresh process
      throw error
    })
    return this.initPromise
  }

  private async initialize() {
    const { spec, serverKey, workspaceRoot, userDataPath, log } = this
    const server = connectToServer({
      spec,
      cwd: workspaceRoot,
      log,
      onNotification: (method, params) => this.onNotification(method, params),
      onRequest: (method, params) => this.onRequest(method, params),
      onClosed: (reason) => this.onClosed(reason),
    })
    this.connection = server
    const params = {
      processId: process.pid,
      rootUri: fileUriFromAbs(workspaceRoot),
      capabilities: CAPABILITIES,
      initializationOptions: buildInitializeOptions(serverKey, workspaceRoot, userDataPath),
      workspaceFolders: this.workspaceFolders(),
    }
    await server.request('initialize', params, INIT_TIMEOUT_MS, 'LSP initialize timeout')
    server.notify('initialized', {})
    this.initialized = true
    await this.waitUntilConfigured()
    log(`[lsp] initialized ${spec.id}`)
    return server
  }

  /** A server that is still reading its configuration would judge the first document without it. */
  private async waitUntilConfigured() {
    const deadline = performance.now() + CONFIGURATION_MAX_MS
    await sleep(CONFIGURATION_QUIET_MS)
    while (performance.now() < Math.min(deadline, this.lastConfigurationAt + CONFIGURATION_QUIET_MS))
      await sleep(CONFIGURATION_POLL_MS)
  }

  private workspaceFolders() {
    return [{ uri: fileUriFromAbs(this.workspaceRoot), name: basename(this.workspaceRoot) || 'workspace' }]
  }

  private onRequest(method: string, { items }: Record<string, unknown>) {
    if (method === 'workspace/workspaceFolders') return this.workspaceFolders()
    if (method !== 'workspace/configuration') return null
    this.lastConfigurationAt = performance.now()
    if (this.serverKey !== 'python') return listOf(items).map(() => ({}))
    const analysis = pythonAnalysisSettings(this.userDataPath)
    return listOf(items).map((item) => {
      const section = textOf(fieldsOf(item).section).toLowerCase()
      if (section === 'python') return { analysis, pythonPath: this.python }
      return (section === 'python.analysis' && analysis) || {}
    })
  }

  private onNotification(method: string, { message, uri, version, diagnostics }: Record<string, unknown>) {
    if (method === 'window/logMessage' && message) this.onLogMessage(textOf(message))
    const path = method === 'textDocument/publishDiagnostics' && pathOfUri(uri)
    const document = path && this.openDocuments.get(fileKey(path))
    if (!document) return
    const hasVersion = typeof version === 'number' && version > 0 // some servers say 0 for "no version"
    // Without one, a server that tells them speaks of the document that an earlier check has closed.
    if (hasVersion ? version !== document.version : this.tellsVersions) return
    this.tellsVersions ||= hasVersion
    document.diagnostics = this.withoutOpinions(listOf(diagnostics).map(normalizeDiagnostic), path)
    if (document.diagnostics.length) this.log(`[lsp] diag ${document.diagnostics.length} 条 ← ${fileKey(path)}`)
    for (const wait of document.waits) wait.onPublished()
  }

  private withoutOpinions(found: LspDiagnostic[], path: string) {
    const { serverKey, workspaceRoot: root, python } = this
    if (serverKey === 'python') return withoutPythonOpinions(found, { root, python, fileOf: () => path })
    if (serverKey === 'typescript') return withoutTypeScriptOpinions(found, path)
    return serverKey === 'clangd' ? withoutClangdOpinions(found) : found
  }

  /** Nothing but its log tells when Python's server has found the files. */
  private onLogMessage(message: string) {
    this.log(`[lsp log] ${message.slice(0, 200)}`)
    if (/^\w*pyright language server .*starting/i.test(message)) this.fileSearch ??= Promise.withResolvers()
    if (/^(?:Found \d+|No) source files? ?/.test(message)) this.fileSearch?.resolve()
  }

  private async waitForFileSearch(timeoutMs: number, message: string) {
    if (this.fileSearch) await withTimeout(this.fileSearch.promise, timeoutMs, { message })
  }

  private onClosed(reason: Error) {
    this.fileSearch?.resolve()
    this.closed = true
    this.initialized = false
    for (const { waits } of this.openDocuments.values()) for (const wait of waits) wait.end(reason)
    this.openDocuments.clear()
  }

  /** A server knows an open document only as it was sent, whatever became of the file. */
  private followFiles(server: ServerConnection) {
    for (const document of this.openDocuments.values()) {
      const { absPath, unsavedText } = document
      const stats = statSync(absPath, { throwIfNoEntry: false })
      const stamp = `${stats?.mtimeMs} ${stats?.ctimeMs} ${stats?.size}`
      if (unsavedText !== undefined && !(this.goesByDisk && stats)) {
        if (unsavedText !== document.text) this.changeDocument(server, document, unsavedText)
        document.stamp = undefined
      } else if (!stats) this.closeDocument(absPath)
      else if (stamp !== document.stamp) {
        const text = plainTextOrEmpty(absPath)
        if (text !== document.text) this.changeDocument(server, document, text)
        document.stamp = stamp
      }
    }
  }

  private changeDocument(server: ServerConnection, document: OpenDocument, text: string) {
    document.text = text
    const textDocument = { uri: document.uri, version: ++document.version }
    server.notify('textDocument/didChange', { textDocument, contentChanges: [{ text }] })
  }

  private sendDocument(server: ServerConnection, request: DocumentRequest, keep: boolean) {
    const { absPath, languageId, text } = request
    this.followFiles(server)
    const open = this.openDocuments.get(fileKey(absPath))
    if (open) {
      open.isKept ||= keep
      open.stamp = undefined
      this.changeDocument(server, open, text)
      return open
    }
    // A late publication for an earlier check must not pass for this one's. Versions are 32-bit numbers.
    const version = keep ? 1 : Date.now() % 2 ** 30
    const uri = fileUriFromAbs(absPath)
    const document: OpenDocument = { uri, absPath, version, text, waits: new Set(), isKept: keep }
    server.notify('textDocument/didOpen', { textDocument: { uri: document.uri, languageId, version, text } })
    this.openDocuments.set(fileKey(absPath), document)
    return document
  }

  private async check(request: DocumentRequest, keep: boolean): Promise<LspDiagnostic[]> {
    const server = await this.ensureInitialized()
    const open = this.openDocuments.get(fileKey(request.absPath))
    // The server watches over an open document by itself, and would not even answer.
    if (!keep && open && this.mayStaySilent(open) && open.cleanText === request.text && open.text === request.text)
      return []
    await this.usePythonOf(server, request.absPath)
    this.lookForImportsAnew(request.absPath)
    const document = this.sendDocument(server, request, keep)
    if (keep) document.unsavedText = request.isUnsaved ? request.text : undefined
    const isBrief = !keep && this.mayStaySilent(document) // a turn may be waiting for it
    try {
      const timeoutMs = Math.min(request.timeoutMs, isBrief ? STILL_CLEAN_MS : LONGEST_TIMER_MS)
      const diagnostics = await this.waitForDiagnostics(server, document, timeoutMs)
      document.cleanText = diagnostics.length ? undefined : request.text
      if (diagnostics.some(missesPackage)) this.unresolvedFiles.add(fileKey(request.absPath))
      return diagnostics
    } finally {
      if (!document.isKept) this.closeDocument(request.absPath)
    }
  }

  /** Each part of a repository may have an environment of its own. */
  private async usePythonOf(server: ServerConnection, absPath: string) {
    const python = findPythonTool(absPath, 'python')
    if (this.serverKey !== 'python' || python === this.python) return
    this.python = python
    server.notify('workspace/didChangeConfiguration', { settings: {} })
    await this.waitUntilConfigured()
  }

  /** The package may be installed by now, in a folder that nobody watches. */
  private lookForImportsAnew(absPath: string) {
    if (!this.unresolvedFiles.delete(fileKey(absPath))) return
    this.toldFiles.delete(fileKey(absPath))
    this.noteFileChange(absPath)
  }

  /** The TypeScript server publishes nothing for a document that was clean and still is. */
  private mayStaySilent({ diagnostics }: OpenDocument) {
    return this.serverKey === 'typescript' && diagnostics?.length === 0
  }

  private waitForDiagnostics(server: ServerConnection, document: OpenDocument, timeoutMs: number) {
    const { promise, resolve, reject } = Promise.withResolvers<LspDiagnostic[]>()
    let hasAnswered = false
    let quietTimer: NodeJS.Timeout | undefined
    const timeOut = () => wait.end(hasAnswered ? undefined : new Error('diagnostics timeout'))
    const hardTimer = setTimeout(timeOut, timeoutMs)
    const endWhenQuiet = () => {
      clearTimeout(quietTimer)
      if (document.waits.has(wait)) quietTimer = setTimeout(() => wait.end(), DIAG_DEBOUNCE_MS)
    }
    /** The TypeScript server answers a request only after the work that it is at. */
    const hearFromServer = (then?: () => void) => {
      server.request('textDocument/documentSymbol', { textDocument: { uri: document.uri } }, timeoutMs, 'timeout').then(
        () => {
          hasAnswered = true
          then?.()
        },
        () => {}, // the wait fails by its own timer
      )
    }
    const wait: DiagnosticsWait = {
      onPublished: () => {
        // Its first empty list speaks of the syntax alone, and the types may take seconds more.
        if (this.mayStaySilent(document)) return hearFromServer(endWhenQuiet)
        hasAnswered = true
        endWhenQuiet()
      },
      end(failure) {
        clearTimeout(hardTimer)
        clearTimeout(quietTimer)
        document.waits.delete(wait)
        if (failure) reject(failure)
        else resolve(document.diagnostics ?? [])
      },
    }
    document.waits.add(wait)
    if (this.mayStaySilent(document)) hearFromServer() // its silence counts only if it answers something else
    return promise
  }

  private async ask(name: string, request: DocumentRequest, params?: object) {
    const server = await this.ensureInitialized()
    const textDocument = { uri: this.sendDocument(server, request, true).uri }
    if (ACROSS_FILES.includes(name)) await this.waitForFileSearch(request.timeoutMs, `${name} timeout`)
    return server.request(`textDocument/${name}`, { textDocument, ...params }, request.timeoutMs, `${name} timeout`)
  }

  /**
   * The TypeScript server knows only projects of which a file is open: without the others it would say that nobody uses
   * a symbol which the next package of the repository imports.
   */
  private async openProjectsThatName({ absPath, text, line, character, timeoutMs }: PositionRequest) {
    const word = identifierAt(lineOf(text, line), character)
    if (this.serverKey !== 'typescript' || !word) return
    const server = await this.ensureInitialized()
    const projectOf = (path: string) => {
      const root = findProjectRoot(path, this.workspaceRoot, 'typescript')
      return isSetUpFor('tsc', root) ? root : path
    }
    const kept = [...this.openDocuments.values()].filter(({ isKept }) => isKept)
    const open = new Set([absPath, ...kept.map((document) => document.absPath)].map(projectOf))
    const missing = new Map<string, string>()
    for (const path of await findFilesWithWord(this.workspaceRoot, word, TYPESCRIPT_FILES)) {
      const project = projectOf(path)
      if (!open.has(project) && !missing.has(project)) missing.set(project, path)
      if (missing.size === MAX_PROJECTS_TO_OPEN) break
    }
    for (const path of missing.values()) {
      const { languageId } = languageOfPath(path)!
      this.sendDocument(server, { absPath: path, languageId, text: plainTextOrEmpty(path), timeoutMs }, true)
    }
  }

  private async askAt(name: string, request: PositionRequest, params?: object) {
    if (ACROSS_FILES.includes(name)) await this.openProjectsThatName(request)
    const position = { line: Math.max(0, request.line - 1), character: Math.max(0, request.character) }
    return this.ask(name, request, { position, ...params })
  }
}

/** A server that floods its outputs must not flood the log. */
function limitedLog(log: (line: string) => void) {
  let minute = 0
  let lines = 0
  return (line: string) => {
    const now = Math.floor(performance.now() / 60_000)
    if (now !== minute) [minute, lines] = [now, 0]
    if (lines++ < LOG_LINES_PER_MINUTE) log(line)
  }
}
