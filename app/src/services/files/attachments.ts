// The attachment library: one permanent folder for each machine, whose files stored messages name by path.

import { constants, existsSync } from 'node:fs'
import { mkdir, open, rm, stat, writeFile } from 'node:fs/promises'
import { basename, join, posix } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { gatewayReadableDir } from '../../foundation/home/user-data-dir.ts'
import { normalizeRemotePath, type WorkspaceTarget } from '../../foundation/workspace/target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'

export interface AttachmentScope {
  target?: WorkspaceTarget | null
  /** The session of the target's endpoint. */
  ssh?: SshSession | null
  userDataPath?: string
}

export type AttachmentPlace = { kind: 'local'; dir: string } | { kind: 'ssh'; dir: string; ssh: SshSession }

/** What messages keep of an attachment. */
export interface StagedAttachment {
  originalName: string
  path: string
  absolutePath: string
  /** Always empty: the library lies outside every workspace. */
  workspaceRelative: ''
  size: number
  mime?: string
  remote?: true
}

export interface StageOptions extends AttachmentScope {
  srcPath?: string
  /** Wins over `srcPath`. */
  buffer?: Uint8Array
  originalName: string
  mime?: string
  /** "session": the source lies where the session works. */
  srcMachine?: 'local' | 'session'
}

export interface PinOptions {
  /** Without it nothing is remembered: every call copies again. */
  sessionId?: string
}

export interface PinResult {
  ok: true
  map: Record<string, string>
  missing: { path: string; errorCode: string }[]
}

interface SourceState {
  size?: number
  /** Only ever compared: on a host it counts seconds. */
  mtime?: number
}
interface PinEntry extends SourceState {
  dest: string
  at: number
}

const PIN_MAX_FILES = 8
const PIN_TTL_MS = 6 * 60 * 60 * 1000
const PIN_MAX_PER_SESSION = 64
const MAX_NAME_CHARS = 120

// Sources that an answer delivered, by session and source path. The model may have deleted one since; the copy stays.
const pins = new Map<string, Map<string, PinEntry>>()

/** None while an SSH host's home is unknown: a local copy could never be read back from there. */
export function resolveAttachmentsDir({ target, ssh, userDataPath = '' }: AttachmentScope): AttachmentPlace | null {
  if (target?.kind !== 'ssh') {
    return { kind: 'local', dir: join(gatewayReadableDir(userDataPath), 'attachments') }
  }
  const home = ssh?.getHomeDir().trim()
  if (!ssh || !home || home === '/') return null
  return { kind: 'ssh', dir: posix.join(normalizeRemotePath(home), '.zolvar', 'attachments'), ssh }
}

/**
 * Stored messages name their files by the data folder of then. When that was moved, or came back from a backup to another
 * place, each file is found by its name, which no other has.
 */
export function attachmentOfToday(path: string, userDataPath = ''): string {
  const [, name] = /[\\/]gateway-readable[\\/]attachments[\\/](\d{13}-[^\\/]+)$/.exec(path) ?? []
  const today = name && join(gatewayReadableDir(userDataPath), 'attachments', name)
  return today && existsSync(today) ? today : path
}

/** Copies one file into the library. */
export async function stageAttachment(options: StageOptions): Promise<StagedAttachment> {
  const place = resolveAttachmentsDir(options)
  if (!place) {
    throw codedError(
      options.ssh ? 'REMOTE_HOME_UNKNOWN' : 'SSH_NOT_CONNECTED',
      '远端主目录未知（SSH 未就绪），附件无法落盘到远端附件库',
    )
  }
  const { srcPath, mime } = options
  const bytes = options.buffer ?? (srcPath ? await readSource(srcPath, place, options.srcMachine) : undefined)
  if (!bytes?.length) throw new Error('无效的附件数据')

  const originalName = basename(options.originalName) || 'file'
  const name = libraryName(originalName)
  const record = (path: string, size: number): StagedAttachment => ({
    originalName,
    path,
    absolutePath: path,
    workspaceRelative: '',
    size,
    ...(mime ? { mime } : {}),
  })
  if (place.kind === 'ssh') {
    const path = posix.join(place.dir, name)
    await place.ssh.sftpMkdirp(place.dir, { isPrivate: true }) // others may have accounts there
    await place.ssh.sftpWriteFile(path, bytes)
    return { ...record(path, bytes.length), remote: true }
  }
  const path = join(place.dir, name)
  await mkdir(place.dir, { recursive: true })
  try {
    await writeFile(path, bytes)
  } catch (error) {
    await rm(path, { force: true }).catch(() => {}) // nobody would ever find the piece that a full disk took
    throw error
  }
  return record(path, (await stat(path)).size)
}

/** One after another; the first failure fails the call, and what was staged before stays. */
export async function stageAttachmentFiles(
  options: Omit<StageOptions, 'srcPath' | 'buffer' | 'originalName'>,
  filePaths: readonly string[],
): Promise<StagedAttachment[]> {
  const staged: StagedAttachment[] = []
  for (const srcPath of filePaths) {
    staged.push(await stageAttachment({ ...options, srcPath, originalName: basename(srcPath) }))
  }
  return staged
}

/** Gives each source its lasting copy. A source that fails is reported and never fails the call. */
export async function pinDeliverableFiles(
  scope: AttachmentScope,
  filePaths: readonly string[],
  { sessionId = '' }: PinOptions = {},
): Promise<PinResult> {
  const session = sessionId.trim()
  const place = resolveAttachmentsDir(scope)
  const copies = new Map<string, string>()
  const missing: PinResult['missing'] = []

  for (const source of new Set(filePaths.map((path) => String(path ?? '').trim()))) {
    if (!source) continue
    if (copies.size + missing.length >= PIN_MAX_FILES) break
    try {
      copies.set(source, await pin(source))
    } catch (error) {
      missing.push({ path: source, errorCode: String((error as { code?: unknown })?.code ?? 'PIN_FAILED') })
    }
  }
  return { ok: true, map: Object.fromEntries(copies), missing }

  async function pin(source: string) {
    const entry = session ? findPin(session, source) : undefined
    if (entry && isUnchanged(entry, await sourceState(source, place))) return entry.dest
    const dest =
      place && isInside(place.dir, source)
        ? source
        : (
            await stageAttachment({
              ...scope,
              srcPath: source,
              originalName: basename(source),
              srcMachine: 'session',
            })
          ).path
    if (session) recordPin(session, source, { dest, at: Date.now(), ...(await sourceState(source, place)) })
    return dest
  }
}

async function readSource(path: string, place: AttachmentPlace, machine: StageOptions['srcMachine']) {
  const fail = (text: string, cause?: unknown) => codedError('FILE_NOT_FOUND', text + path, { cause })
  if (machine === 'session' && place.kind === 'ssh') {
    const { size } = await place.ssh.sftpStat(path).catch((error) => {
      throw fail('找不到要收进附件库的文件：', error)
    })
    if (!size) throw fail('要收进附件库的文件是空的：')
    return (await place.ssh.sftpReadFile(path, size, 0)).buf
  }
  return readLocalFile(path).catch((error) => {
    throw error.code === 'ENOENT' ? fail('找不到要收进附件库的文件：', error) : error
  })
}

/** An answer may name a pipe, which would keep its turn from ending, or a device, which never ends. */
async function readLocalFile(path: string) {
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0))
  try {
    const facts = await file.stat()
    const problem = facts.isDirectory() ? '文件夹不能作为附件，请在输入框下方把它选为工作空间' : '不是普通文件'
    if (!facts.isFile()) throw codedError('EFTYPE', `${problem}：${path}`)
    return await file.readFile()
  } finally {
    await file.close()
  }
}

function libraryName(originalName: string) {
  const safe = originalName.replace(/[^A-Za-z0-9_.\-()+\u4e00-\u9fff]/g, '_').slice(0, MAX_NAME_CHARS)
  return `${Date.now()}-${randomSuffix()}-${safe}`
}

// An agent that was given a file takes its copy for the file itself.

/** What it must know of a text that it reads there; null elsewhere. */
export function noteOnAttachment(path: string, scope: AttachmentScope): string | null {
  const place = resolveAttachmentsDir(scope)
  return place && isInside(place.dir, path) ? '这是用户附加文件时的副本，不含他之后的修改' : null
}

/** It would report a change that nobody finds. */
export function assertNoAttachment(path: string, scope: AttachmentScope) {
  if (!noteOnAttachment(path, scope)) return
  throw codedError('ATTACHMENT_IS_A_COPY', `这是用户附件的只读副本，改它不会改到用户自己的文件：${path}`, {
    retryable: false,
  })
}

function isInside(dir: string, path: string) {
  const root = dir.replace(/[\\/]+$/, '')
  return path === root || path.startsWith(root + '/') || path.startsWith(root + '\\')
}

/** A picture that is drawn anew in another colour often has the same size, so its time counts too. */
async function sourceState(path: string, place: AttachmentPlace | null): Promise<SourceState> {
  try {
    if (place?.kind === 'ssh') {
      const { size, mtime } = await place.ssh.sftpStat(path)
      return { size, mtime }
    }
    if (!place) return {}
    const { size, mtimeMs } = await stat(path)
    return { size, mtime: mtimeMs }
  } catch {
    return {} // deleted or out of reach
  }
}

/** Where either side is unknown the copy counts: it may be the only one left. */
function isUnchanged(entry: PinEntry, now: SourceState) {
  if (entry.size === undefined || now.size === undefined) return true
  if (entry.size !== now.size) return false
  return entry.mtime === undefined || now.mtime === undefined || entry.mtime === now.mtime
}

function findPin(session: string, source: string) {
  const bucket = pins.get(session)
  if (!bucket) return undefined
  dropOldPins(bucket)
  if (bucket.size === 0) pins.delete(session)
  return bucket.get(source)
}

function recordPin(session: string, source: string, entry: PinEntry) {
  const bucket = pins.get(session) ?? new Map<string, PinEntry>()
  pins.set(session, bucket)
  dropOldPins(bucket)
  bucket.delete(source) // so that it becomes the newest
  bucket.set(source, entry)
  for (const oldest of bucket.keys()) {
    if (bucket.size <= PIN_MAX_PER_SESSION) break
    bucket.delete(oldest)
  }
}

function dropOldPins(bucket: Map<string, PinEntry>) {
  const now = Date.now()
  for (const [source, { at }] of bucket) if (now - at > PIN_TTL_MS) bucket.delete(source)
}
