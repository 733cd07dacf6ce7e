// The files of the call's workspace: reads, listings, facts, writes and edits.

import { hash } from 'node:crypto'
import { mkdtempSync, statSync } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join, posix, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import type { DirEntry } from '../../foundation/core-client/core-protocol.ts'
import { listDir } from '../../foundation/core-client/fs.ts'
import { resolveHostSidecarLocalPath } from '../../foundation/home/host-sidecar.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../foundation/settings/read-limits.ts'
import { annotateLocalPathMiss, normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath, isPathMissingError } from '../../foundation/workspace/path-policy.ts'
import { assertNoAttachment, attachmentOfToday, noteOnAttachment } from '../../services/files/attachments.ts'
import { assertCanBeText, howToReadDocument, isUnreadableDocument } from '../../services/files/documents.ts'
import {
  assertTextWasReadable,
  decodeWriteData,
  type ExactContent,
  encodeExactly,
  encodingToKeep,
  type FileText,
  inOwnEncoding,
  noteOnEncoding,
  noteOnMark,
  textOfFile,
} from '../../services/files/file-content.ts'
import { fileKeyHere, fileKeyOnHost, inFileOrder } from '../../services/files/file-order.ts'
import { fileState, fileStateOf, replaceFileContent, whileFileIsQuiet } from '../../services/files/file-replace.ts'
import {
  describeEdits,
  type EditArgs,
  normalizeEditArgs,
  runEditFile,
  toEditableText,
} from '../../services/files/fs-edit.ts'
import {
  assertUserTextSeen,
  encodingKnownTo,
  noteEncodingRead,
  noteStateEdited,
  noteStateKnown,
  noteStateRead,
  noteUserSave,
} from '../../services/files/known-files.ts'
import { assertRestWritten } from '../../services/files/left-out-rest.ts'
import { summarizeLineDiff, type WriteDiffSummary } from '../../services/files/line-diff.ts'
import { assertNotebookOpens } from '../../services/files/notebooks.ts'
import type {
  FileReadResult,
  FileStat,
  ReadWindow,
  RemoteFs,
  RemoteWriteResult,
} from '../../services/files/remote-fs.ts'
import { assertSeenToItsEnd } from '../../services/files/seen-parts.ts'
import { officeTempDir } from '../../services/office/command.ts'
import { isRemoteAgentUsable } from '../../services/remote/remote-agent-client.ts'
import { recordSkillRead } from '../../services/skills/usage-ledger.ts'
import type { UndoPlace } from '../../services/undo/undo-capture.ts'
import type { FsTarget } from '../call-scope.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { MUST_ASK_FIRST, type WriteQuestion } from '../sandbox/call-write-check.ts'
import { assertNoCredentialFile, isCredentialFile } from '../sandbox/credential-files.ts'
import { isUnder } from '../sandbox/shell/places.ts'
import { listSidecarDirAt, readSidecarFileAt } from '../sidecar-files.ts'

const REMOTE_INDEX_NOTIFY_TIMEOUT_MS = 8000

export interface ReadParams {
  filePath?: string
  /** `base64` for bytes; otherwise text, as UTF-8 by default. */
  encoding?: string
  offset?: number
  maxBytes?: number
  sessionId?: string
  /** The conversation's own agent gets only a summary. */
  bySubagent?: boolean
  /** The prompt quotes no more of it to the agent. */
  shownChars?: number
}

export interface WriteParams {
  filePath?: string
  data?: string
  encoding?: string
  /** Whatever encoding the old text was in. */
  toUtf8?: boolean
  /** The turn whose record gets what stood in the file before. */
  undoSessionId?: string
  undoTurnId?: string
  /** The file's text, when the caller has just read it, its encoding, and its `fileState` before that. */
  undoBeforeText?: string
  encodingRead?: string
  stateRead?: string
}

export interface LocalWriteResult {
  ok: true
  path: string
  diff: WriteDiffSummary | null
  /** What the agent must know of it. */
  about?: string
}

/** With the texts, which the transport's own answer lacks: without them nobody could see what was changed. */
type HostWriteResult = Omit<RemoteWriteResult, 'diff'> & Pick<LocalWriteResult, 'diff' | 'about'>

/** What a write replaces: exact for undo, and as the agent reads it. */
interface OldContent extends ExactContent {
  /** Null for bytes, and for what can't be read. */
  file: FileText | null
}

type EditParams = EditArgs & Pick<WriteParams, 'undoSessionId' | 'undoTurnId'>

/** Runs a write's last step, which replaces the file, when its turn has come. */
type InOrder = <T>(fileKey: () => string | Promise<string>, change: () => Promise<T>) => Promise<T>

const waitForTurn: InOrder = async (fileKey, change) => inFileOrder(await fileKey(), change)

export function createFsHandlers(deps: RpcHandlerDeps) {
  const { ctx, resolveFsTarget, cwdForCall, isCallByUser, readRootsForCall, writeRootsForCall } = deps
  const { assertFsReadEnabled, assertFsWriteEnabled, assertSandboxWritable } = deps
  const { invokeCore, readAllowedTextFile, sidecarReadOpts } = deps

  const callSession = () => deps.getActiveCallSessionId() ?? ''

  const readablePath = ({ path, base }: FsTarget, isForEdit = false) => {
    const named = normalizeFilePathInput(path, base)
    return assertAllowedPath(isForEdit ? named : attachmentOfToday(named, ctx.userDataPath), readRootsForCall())
  }

  // ---- Reading -------------------------------------------------------------------------------------------------

  async function readThroughCore(path: string, encoding?: string, window?: ReadWindow) {
    const read = await invokeCore('fs.read_file', { filePath: path, encoding, ...window })
    return read ?? readAllowedTextFile(path, encoding, window)
  }

  /** An edit reads for itself: its agent is not shown the text. */
  async function readFileOfCall(
    { filePath, encoding: wanted, offset, maxBytes, sessionId, bySubagent, shownChars }: ReadParams,
    readLocalFile: RpcHandlerDeps['readAllowedTextFile'],
    isForEdit = false,
  ) {
    assertFsReadEnabled()
    const window = { offset, maxBytes }
    const encoding = /^utf-?8$/i.test(wanted ?? '') ? undefined : wanted
    const noteSeen = (fileKey: string, state: string, { data, truncated }: FileReadResult) => {
      const isQuoted = shownChars !== undefined
      const isCut = isQuoted && (truncated || data.length > shownChars)
      if (state && !isCallByUser() && !bySubagent && !isCut) noteStateRead(callSession(), fileKey, state, isQuoted)
    }
    const inEncodingOf = async (fileKey: string, read: FileReadResult, readBytes: () => Promise<FileReadResult>) => {
      // What the agent has said of a file counts for it alone: the user sees in the window what the bytes tell.
      if (isCallByUser()) return inOwnEncoding(read, undefined, readBytes)
      const text = await inOwnEncoding(read, encoding ?? encodingKnownTo(callSession(), fileKey), readBytes)
      if (encoding) noteEncodingRead(callSession(), fileKey, text.encoding)
      return text
    }
    try {
      // This machine keeps such files whatever the workspace is.
      const kept = resolveHostSidecarLocalPath(filePath, sidecarReadOpts())
      if (kept) return await readSidecarFileAt(kept, encoding, window)
      const target = resolveFsTarget(filePath)
      const { remote } = target
      if (remote) {
        const readThere = (encoding?: string) =>
          onHost(filePath, remote, () => remote.readFile(target.path, encoding, window))
        const read = await readThere(encoding)
        if (isForEdit) return read
        if (isDocumentForAgent(read)) return { ...read, ...(await aboutHostDocument(remote, read.path)) }
        noteSeen(hostFileKey(read.path), hostStateOf(read), read)
        return withNotes(await inEncodingOf(hostFileKey(read.path), read, () => readThere('base64')), true)
      }
      const path = readablePath(target, isForEdit)
      assertNoCredentialFile(path, ctx.userDataPath)
      const state = fileState(path)
      const read = await readLocalFile(path, encoding, window)
      if (isForEdit) return read
      if (isDocumentForAgent(read)) return { ...read, ...aboutDocument(path) }
      const key = await fileKeyHere(path)
      noteSeen(key, state, read)
      recordSkillRead({ userData: ctx.userDataPath, skillPath: path, sessionId })
      return withNotes(await inEncodingOf(key, read, () => readLocalFile(path, 'base64', window)))
    } catch (error) {
      throw isPathMissingError(error) ? asFileNotFound(error) : error
    }
  }

  const attachmentScope = (isOnHost = false) => ({
    userDataPath: ctx.userDataPath,
    ...(isOnHost && { target: deps.resolveCallWorkspaceTarget(), ssh: deps.requireSshForCall() }),
  })

  /** What the agent must know of the file. */
  function withNotes<Read extends FileReadResult>(read: Read, isOnHost = false): Read & { about?: string } {
    if (isCallByUser()) return read
    const notes = [noteOnAttachment(read.path, attachmentScope(isOnHost)), noteOnEncoding(read)].filter(Boolean)
    return notes.length > 0 ? { ...read, about: notes.join('\n') } : read
  }

  const isDocumentForAgent = (read: FileReadResult) => !isCallByUser() && isUnreadableDocument(read)
  const aboutDocument = (path: string) => ({ data: '', truncated: false, about: howToReadDocument(path) })

  /** What reads documents runs on this machine. */
  async function aboutHostDocument(remote: RemoteFs, path: string) {
    const { data, truncated } = await remote.readFile(path, 'base64', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
    if (truncated)
      return {
        data: '',
        truncated: false,
        about: '这是文档，不能当文本读；它在主机上，又太大，取不过来：请用户先把它复制到这台电脑。',
      }
    const copy = join(mkdtempSync(join(officeTempDir(), 'host-')), posix.basename(path))
    await writeFile(copy, data, 'base64')
    return aboutDocument(copy)
  }

  /** Never an empty list for want of a folder: the agent would take it that nothing was made and make it again. */
  async function listLocalFolder(path: string): Promise<DirEntry[]> {
    const rows = await invokeCore('fs.list_dir', { dirPath: path })
    if (rows?.length) return rows
    const refuse = (message: string, cause?: unknown) =>
      codedError('FS_LIST_FAILED', `${message}: ${path}`, { cause, path })
    const unreadable = (error: unknown) => {
      throw refuse('目录不存在或无法访问', error)
    }
    const info = await stat(path).catch(unreadable)
    if (!info.isDirectory()) throw refuse('不是目录（是文件）')
    return rows ?? (await listDir({ dirPath: path }).catch(unreadable))
  }

  // ---- Writing -------------------------------------------------------------------------------------------------

  /** What the user saves in the editor is his: a question about the agent would have him open the folder to it. */
  async function askAboutAgent(absPath: string, question: WriteQuestion) {
    if (isCallByUser()) return
    assertNoAttachment(absPath, attachmentScope(question.remote))
    await assertSandboxWritable(absPath, 'fs.write_file', question)
  }

  /** `act` of the question is what the user is shown of the change. */
  async function writeFileOfCall(
    params: WriteParams,
    inOrder: InOrder,
    question: WriteQuestion = { act: params.encoding === 'base64' ? undefined : params.data },
  ): Promise<LocalWriteResult | HostWriteResult> {
    assertFsWriteEnabled()
    const { data, encoding } = params
    if (encoding !== 'base64' && typeof data !== 'string')
      throw codedError('FS_WRITE_INVALID_DATA', 'fs.write_file 缺少有效 data（字符串）')
    if (data === undefined || data === null) throw codedError('FS_WRITE_INVALID_DATA', 'fs.write_file 缺少 data')
    const write = { ...params, data: String(data) }
    const target = resolveFsTarget(params.filePath)
    return target.remote
      ? writeOnHost(target.remote, target.path, write, inOrder, question)
      : writeHere(target, write, inOrder, question)
  }

  async function writeHere(
    target: FsTarget,
    params: WriteParams & { data: string },
    inOrder: InOrder,
    question: WriteQuestion,
  ) {
    const { data, encoding } = params
    const absPath = normalizeFilePathInput(target.path, target.base)
    // First the sandbox: a folder that the user approves becomes one of the roots.
    await askAboutAgent(absPath, question)
    const path = assertAllowedPath(absPath, isCallByUser() ? readRootsForCall() : writeRootsForCall())
    const { before, place, written } = await inOrder(
      () => fileKeyHere(path),
      () => (params.undoBeforeText === undefined ? whileFileIsQuiet(readAndWrite) : readAndWrite()),
    )
    async function readAndWrite() {
      const key = await fileKeyHere(path)
      const info = statSync(path, { throwIfNoEntry: false })
      const state = fileStateOf(info)
      // A command that has only moved the user's file has not made it.
      const madeAt = info?.size ? Math.max(info.birthtimeMs, info.mtimeMs) : undefined
      assertUserTextKept(key, path, params, state, madeAt)
      const before = await contentBefore(params, key, () => readHere(path))
      if (encoding !== 'base64' && !isCallByUser()) assertTextWasReadable(before?.file, data, path)
      assertNoneLost(path, params, before)
      const newEncoding = storedIn(params, before)
      const written = decodeWriteData(data, newEncoding)
      if (!before) await deps.makeFolder(dirname(path))
      const place = await deps.locateUndoWrite(params, path, false)
      await replaceFileContent(path, written, params.stateRead ?? state)
      noteWritten(key, params, fileState(path), params.stateRead ?? state)
      if (!before?.text) noteEncodingRead(callSession(), key, newEncoding)
      return { before, place, written }
    }

    const cwd = cwdForCall()
    const indexRoot = !target.explicitLocal && cwd ? resolve(cwd) : undefined
    refreshDiagnosticsHere(path, indexRoot)
    captureUndo(params, before, place, written)
    const isText = encoding !== 'base64'
    if (isText) {
      ctx.graphIncremental?.notifyFileSaved(path, indexRoot)
      ctx.codebaseIncremental?.notifyFileSaved(path, indexRoot)
    }
    // The summary carries the former text.
    const isShown = isText && !isCredentialFile(path, ctx.userDataPath)
    const diff = isShown ? summarizeLineDiff(textOf(before) ?? null, data) : null
    return { ok: true as const, path, diff, ...aboutWritten(path, params, before) }
  }

  async function writeOnHost(
    remote: RemoteFs,
    filePath: string,
    params: WriteParams & { data: string },
    inOrder: InOrder,
    question: WriteQuestion,
  ): Promise<HostWriteResult> {
    const { data, encoding } = params
    const isText = encoding !== 'base64'
    const absPath = remote.resolve(filePath)
    await askAboutAgent(absPath, { ...question, remote: true })
    const { before, known, place, written, answer } = await inOrder(
      () => hostFileKey(absPath),
      async () => {
        const key = hostFileKey(absPath)
        const before = await contentBefore(params, key, () => readOnHost(remote, filePath))
        const stateBefore = before?.text ? stateOfText(asUtf8(before)) : ''
        assertUserTextKept(key, absPath, params, stateBefore)
        if (isText && !isCallByUser()) assertTextWasReadable(before?.file, data, absPath)
        assertNoneLost(absPath, params, before)
        const known = isText ? textOf(before) : before?.text
        const newEncoding = storedIn(params, before)
        const written = decodeWriteData(data, newEncoding)
        const place = await deps.locateUndoWrite(params, absPath, true)
        const answer = await onHost(filePath, remote, () => remote.writeFile(filePath, data, newEncoding, known))
        noteWritten(key, params, stateOfText(written.toString()), stateBefore)
        if (!before?.text) noteEncodingRead(callSession(), key, newEncoding)
        return { before, known, place, written, answer }
      },
    )

    const path = answer.path || filePath
    if (remote.transport === 'sftp')
      notifyRemoteIndexChange(
        { getRemoteAgentInfo: deps.getRemoteAgentInfo, getRemoteAgentClient: ctx.getRemoteAgentClient },
        { filePath: path, encoding: isText ? 'utf8' : 'base64', op: 'write' },
      )
    if (isText) refreshDiagnosticsOnHost(path)
    captureUndo(params, before, place, written)
    const diff = isText ? summarizeLineDiff(known ?? null, data) : null
    return { ...answer, diff, ...aboutWritten(path, params, before) }
  }

  /** From when on a new file may be the work of the turn's commands: never, as long as none has run. */
  function commandsSince({ undoSessionId, undoTurnId }: WriteParams) {
    const turn = deps.turnUndo.getRecord(undoSessionId, undoTurnId)
    if (!turn) return undefined
    return turn.shellMutated ? turn.createdAt : Number.POSITIVE_INFINITY
  }

  /** Of a write; it replaces what it has just read. */
  const isEdit = ({ undoBeforeText }: WriteParams) => undoBeforeText !== undefined

  /** What others have put into the file since the agent saw it is not replaced unseen. */
  function assertUserTextKept(key: string, path: string, params: WriteParams, state: string, changedAt?: number) {
    const since = commandsSince(params)
    const isForGood = params.undoSessionId !== undefined && !params.undoTurnId
    if ((since !== undefined || isForGood) && !isEdit(params) && !isUnder(path, officeTempDir()))
      assertUserTextSeen(key, path, { sessionId: callSession(), since, state, changedAt })
  }

  /** The agent's new text stands for all of the old one. */
  function assertNoneLost(path: string, params: WriteParams & { data: string }, before: OldContent | null | undefined) {
    if (!before || params.encoding === 'base64' || isCallByUser()) return
    if (!isEdit(params)) assertSeenToItsEnd(callSession(), path)
    assertRestWritten(callSession(), path, textOf<never>(before), params.data)
  }

  function noteWritten(key: string, params: WriteParams, after: string, before: string) {
    const sessionId = callSession()
    if (isCallByUser()) noteUserSave(key, after)
    else if (isEdit(params)) noteStateEdited(key, { sessionId, before, after })
    else noteStateKnown(sessionId, key, after)
  }

  /**
   * What undo would put back, exact to the byte. Null: there is no file, and undo deletes the new one, so a file that
   * can't be read stops the write. Undefined: nobody asks for it.
   */
  async function contentBefore(
    { encoding, undoBeforeText, encodingRead = 'utf8', undoSessionId, undoTurnId }: WriteParams,
    fileKey: string,
    read: () => Promise<Buffer | null>,
  ): Promise<OldContent | null | undefined> {
    if (typeof undoBeforeText === 'string') {
      const file = { text: undoBeforeText, encoding: encodingRead }
      if (encodingRead === 'utf8') return { text: undoBeforeText, encoding: encodingRead, file }
      return { ...encodeExactly(decodeWriteData(undoBeforeText, encodingRead)), file }
    }
    if (encoding === 'base64' && !(undoSessionId && undoTurnId)) return undefined
    const bytes = await read()
    if (!bytes) return null
    // The record keeps one encoding for a path, and the new content may be any bytes.
    if (encoding === 'base64') return { text: bytes.toString('base64'), encoding, file: null }
    const exact = encodeExactly(bytes)
    const isPlain = exact.encoding === 'utf8'
    return { ...exact, file: isPlain ? exact : textOfFile(bytes, encodingKnownTo(callSession(), fileKey)) }
  }

  /** The editor changes none but UTF-8. */
  const storedIn = (
    { filePath = '', data, encoding, toUtf8 }: WriteParams & { data: string },
    before: OldContent | null | undefined,
  ) => {
    if (encoding === 'base64') return encoding
    return toUtf8 || isCallByUser() ? 'utf8' : encodingToKeep(before?.file, data, filePath)
  }

  function captureUndo(
    { undoSessionId, undoTurnId, encoding }: WriteParams,
    before: ExactContent | null | undefined,
    place: UndoPlace,
    written: Buffer,
  ) {
    if (isCallByUser()) deps.turnUndo.noteUserWrite(place.filePath, place.remote, written)
    if (before === undefined) return
    deps.captureUndoWrite({
      undoSessionId,
      undoTurnId,
      written,
      beforeText: before?.text ?? null,
      encoding: before?.encoding ?? (encoding === 'base64' ? encoding : 'utf8'),
      ...place,
    })
  }

  const hostFileKey = (absPath: string) => fileKeyOnHost(deps.resolveCallWorkspaceTarget(), absPath)

  /** What an edit holds from its read to its write. Null: the path is refused, as the read is going to say. */
  async function fileKey(filePath: unknown): Promise<string | null> {
    try {
      const { remote, path, base } = resolveFsTarget(filePath)
      return remote ? hostFileKey(remote.resolve(path)) : await fileKeyHere(normalizeFilePathInput(path, base))
    } catch {
      return null
    }
  }

  // ---- What follows a write. It only keeps things fresh, so nobody waits for it. ---------------------------------

  function refreshDiagnosticsHere(path: string, root: string | undefined) {
    const { lspDiagnostics } = ctx
    // Through the queue of the service: an agent may write hundreds of files in one turn.
    if (root) inBackground(() => lspDiagnostics?.scheduleFileDiagnosticsRefresh(root, path))
    else lspDiagnostics?.invalidateCacheForPath(path)
  }

  function refreshDiagnosticsOnHost(path: string) {
    const lspDiagnostics = ctx.lspDiagnosticsOf?.(deps.resolveCallWorkspaceTarget())
    if (!lspDiagnostics || !ctx.getPermissions().shellExec || !deps.isSshConnectedForCall()) return
    inBackground(() => {
      const ssh = deps.requireSshForCall()
      return lspDiagnostics.scheduleFileDiagnosticsRefresh(cwdForCall() ?? '/', path, (command, cwd, timeoutMs) =>
        ssh.exec(command, cwd, timeoutMs),
      )
    })
  }

  /** An edit tells only of what it has brought about. */
  function aboutWritten(path: string, params: WriteParams & { data: string }, before: OldContent | null | undefined) {
    if (isCallByUser() || storedIn(params, before) !== 'utf8') return
    const isOld = isEdit(params) && noteOnMark(path, params.undoBeforeText!)
    const about = isOld ? null : noteOnMark(path, params.data)
    return about ? { about } : undefined
  }

  return {
    'fs.read_file': (params: ReadParams) => readFileOfCall(params, readThroughCore),

    async 'fs.write_file'(params: WriteParams) {
      if (params.encoding !== 'base64' && !isCallByUser()) {
        assertCanBeText(params.filePath ?? '', params.data ?? '')
        assertNotebookOpens(params.filePath ?? '', params.data ?? '')
      }
      return writeFileOfCall(params, waitForTurn)
    },

    async 'fs.edit_file'(params: EditParams) {
      assertFsWriteEnabled()
      assertCanBeText(trimmed(params.filePath), '')
      const { undoSessionId, undoTurnId } = params
      const act = describeEdits(params)
      const key = await fileKey(normalizeEditArgs(params).filePath)
      let stateRead: string | undefined
      const edit = (mayWait: boolean) =>
        runEditFile(params, {
          readUtf8: async (filePath, maxBytes) => {
            const { remote, path, base } = resolveFsTarget(filePath)
            if (!remote) stateRead = fileState(normalizeFilePathInput(path, base))
            // The way to the core and back takes longer than the rest of an edit.
            return toEditableText(
              await readFileOfCall({ filePath, encoding: 'base64', maxBytes }, readAllowedTextFile, true),
              encodingKnownTo(callSession(), key ?? ''),
            )
          },
          writeUtf8: async (filePath, data, read) => {
            assertNotebookOpens(filePath, data, read.undoBeforeText)
            return writeFileOfCall(
              { filePath, data, encoding: 'utf8', undoSessionId, undoTurnId, stateRead, ...read },
              (_fileKey, change) => change(), // its turn has come with the edit's
              { act, mayWait },
            )
          },
        })
      if (!key) return edit(true)
      const editInTurn = (mayWait: boolean) => inFileOrder(key, () => whileFileIsQuiet(() => edit(mayWait)))
      try {
        return await editInTurn(false)
      } catch (error) {
        if (codeOf(error) !== MUST_ASK_FIRST) throw error
        // Nobody else's write of the file waits for the answer, the user's own least of all.
        const { path, remote } = error as { path: string; remote: boolean }
        await askAboutAgent(path, { act, remote })
        return editInTurn(true)
      }
    },

    async 'fs.mkdir'({ dirPath }: { dirPath?: string }) {
      assertFsWriteEnabled()
      const target = resolveFsTarget(dirPath)
      if (target.remote)
        return onHost(dirPath, target.remote, async (remote) => {
          await assertSandboxWritable(remote.resolve(target.path), 'fs.mkdir', { remote: true })
          return remote.mkdir(target.path)
        })
      const absPath = normalizeFilePathInput(target.path, target.base)
      await assertSandboxWritable(absPath, 'fs.mkdir')
      const path = assertAllowedPath(absPath, writeRootsForCall())
      await deps.makeFolder(path)
      return { ok: true, path }
    },

    async 'fs.list_dir'({ dirPath }: { dirPath?: string }): Promise<DirEntry[]> {
      assertFsReadEnabled()
      const kept = resolveHostSidecarLocalPath(dirPath, sidecarReadOpts())
      if (kept) return listSidecarDirAt(kept)
      const target = resolveFsTarget(dirPath)
      if (target.remote) return onHost(dirPath, target.remote, (remote) => remote.listDir(target.path))
      return listLocalFolder(readablePath(target))
    },

    async 'fs.stat'({ filePath }: { filePath?: string }): Promise<FileStat> {
      assertFsReadEnabled()
      const target = resolveFsTarget(filePath)
      if (target.remote) return onHost(filePath, target.remote, (remote) => remote.stat(target.path))
      const info = await stat(readablePath(target))
      return { isFile: info.isFile(), isDirectory: info.isDirectory(), size: info.size, mtimeMs: info.mtimeMs }
    },
  } satisfies RpcHandlers
}

function asFileNotFound(error: unknown): Error {
  const failure = error instanceof Error ? error : new Error(messageOf(error) || '读取失败')
  return Object.assign(failure, { code: 'FILE_NOT_FOUND' })
}

/** A failure there may only mean that the path wanted the marker of this machine. */
async function onHost<T>(rawPath: unknown, remote: RemoteFs, work: (remote: RemoteFs) => Promise<T>): Promise<T> {
  try {
    return await work(remote)
  } catch (error) {
    throw annotateLocalPathMiss(error, rawPath)
  }
}

const asUtf8 = ({ text, encoding }: Pick<FileText, 'text' | 'encoding'>) =>
  encoding === 'base64' ? Buffer.from(text, 'base64').toString() : text

/** For showing what has changed: a text that can't be read looks odd there. */
const textOf = <Absent extends null | undefined>(content: OldContent | Absent): string | Absent =>
  content && (content.file?.text ?? asUtf8(content))

/** For files on a host: a write has their text at hand, and asking for their times would cost another exchange. */
const stateOfText = (text: string) => hash('sha1', text)

/** '' for a part of the text, or none. */
function hostStateOf({ data, encoding, offset, truncated }: FileReadResult): string {
  if (offset > 0 || truncated || (encoding !== 'utf8' && encoding !== 'base64')) return ''
  return stateOfText(asUtf8({ text: data, encoding }))
}

async function readHere(path: string): Promise<Buffer | null> {
  try {
    // A pipe would never end.
    if (!(await stat(path)).isFile()) throw new Error('不是普通文件')
    return await readFile(path)
  } catch (error) {
    if (isPathMissingError(error)) return null
    throw undoUnavailable(path, error)
  }
}

async function readOnHost(remote: RemoteFs, filePath: string): Promise<Buffer | null> {
  try {
    const { data, truncated } = await remote.readFile(filePath, 'base64', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
    if (truncated) throw new Error('文件超过可读取大小上限')
    return Buffer.from(data, 'base64')
  } catch (error) {
    if (isPathMissingError(error)) return null
    throw undoUnavailable(filePath, error)
  }
}

function undoUnavailable(path: string, cause: unknown) {
  const message = `写入前的原文读取失败，撤回快照不可用，已放弃本次写入（${path}）：${messageOf(cause)}`
  return codedError('UNDO_SNAPSHOT_UNAVAILABLE', message, { cause, path })
}

function inBackground(work: () => unknown) {
  void (async () => work())().catch(() => {})
}

/** The agent daemon of a host learns of a write that went past it. Never throws. */
function notifyRemoteIndexChange(
  {
    getRemoteAgentInfo,
    getRemoteAgentClient,
  }: Pick<RpcHandlerDeps, 'getRemoteAgentInfo'> & Pick<RpcHandlerDeps['ctx'], 'getRemoteAgentClient'>,
  params: { filePath: string; encoding?: string; op: string },
) {
  inBackground(() => {
    const info = getRemoteAgentInfo()
    if (!isRemoteAgentUsable(info)) return
    return getRemoteAgentClient(info).call('index.notify_change', params, REMOTE_INDEX_NOTIFY_TIMEOUT_MS)
  })
}
