// The shells of all chat sessions: one is attached to the terminal pane, the others run on and keep their output.

import { clampNumber } from '../../foundation/base/clamp.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath, sshTargetKey, type WorkspaceTarget } from '../../foundation/workspace/target.ts'
import type { TerminalHandle } from './shell-session.ts'

const MAX_PENDING_CHARS = 512 * 1024
const TRIM_PENDING_TO = 256 * 1024
const DEFAULT_MAX_ENTRIES = 8

/** Tells which workspace a shell belongs to. */
export interface TerminalWorkspaceMeta {
  kind: 'local' | 'ssh'
  endpointKey: string
  workspaceKey: string
  path?: string
  host?: string
  username?: string
  remotePath?: string
}
export interface TerminalMeta extends TerminalWorkspaceMeta {
  cwd?: string
  shell?: string
  remote?: boolean
}

interface TerminalListeners {
  onData?: (text: string) => void
  /** What was typed, for a shell that does not show it. */
  onEcho?: (text: string) => void
  onExit?: (code: number | null) => void
}

export interface TerminalEntry {
  sessionId: string
  handle: TerminalHandle
  meta: TerminalMeta
  /** What came while nobody looked. */
  pendingOutput: string
  lastUsedAt: number
  dataListener: ((text: string) => void) | null
  echoListener: ((text: string) => void) | null
  exitListener: ((code: number | null) => void) | null
}

export interface TerminalPoolOptions {
  maxEntries?: number
  log?: (text: string) => void
}
export type TerminalPool = ReturnType<typeof createTerminalPool>

/** A shell that has ended while no pane showed it. */
export interface UnseenEnd {
  entry: TerminalEntry
  code: number | null
}

type SessionId = string | null | undefined

/** Of the output that is kept for a pane, only the end is worth its memory. */
export const keptEnd = (output: string) => (output.length > MAX_PENDING_CHARS ? output.slice(-TRIM_PENDING_TO) : output)

export function createTerminalPool({ maxEntries, log = () => {} }: TerminalPoolOptions = {}) {
  const limit = clampNumber(maxEntries, 1, Number.POSITIVE_INFINITY, DEFAULT_MAX_ENTRIES)
  const entries = new Map<string, TerminalEntry>()
  /** Shells that were told to end, and may still be there. */
  const ending = new Set<Promise<unknown>>()
  let attachedId: string | null = null
  const unseenEnds = new Map<string, UnseenEnd>()

  const isBusy = ({ handle }: TerminalEntry) => handle.isBusy?.() ?? false
  const getEntry = (sessionId: SessionId) => entries.get(trimmed(sessionId)) ?? null
  const getEntryOrAttached = (sessionId: SessionId) => getEntry(trimmed(sessionId) || attachedId)

  /** Takes the place of the session's older shell, which ends. */
  function register(sessionId: SessionId, handle: TerminalHandle, meta: TerminalMeta): TerminalEntry {
    const id = trimmed(sessionId)
    if (!id) throw new Error('terminal pool: sessionId required')
    const previous = entries.get(id)
    if (previous && previous.handle !== handle) killHandle(previous)
    const entry: TerminalEntry = {
      sessionId: id,
      handle,
      meta: { ...meta },
      pendingOutput: previous?.pendingOutput ?? '',
      lastUsedAt: Date.now(),
      dataListener: null,
      echoListener: null,
      exitListener: null,
    }
    entries.set(id, entry)
    unseenEnds.delete(id)
    if (entries.size > limit) makeRoom(entry)
    return entry
  }

  /** A program that the user has left running stays, also when the pool then holds more than it should. */
  function makeRoom(newest: TerminalEntry) {
    const idle = [...entries.values()]
      .filter((entry) => entry !== newest && entry.sessionId !== attachedId && !isBusy(entry))
      .sort((a, b) => a.lastUsedAt - b.lastUsedAt)
    for (const { sessionId } of idle.slice(0, entries.size - limit)) {
      log(`Terminal pool evicted ${sessionId}`)
      kill(sessionId)
    }
  }

  function killHandle({ handle }: TerminalEntry) {
    const ended: Promise<unknown> = Promise.try(() => handle.kill())
      .catch(() => {}) // it has ended by itself
      .finally(() => ending.delete(ended))
    ending.add(ended)
  }

  /** The pane shows this session from now on, beginning with what it has missed. */
  function attach(sessionId: SessionId, { onData, onEcho, onExit }: TerminalListeners = {}): TerminalEntry | null {
    const entry = getEntry(sessionId)
    if (!entry) return null
    attachedId = entry.sessionId
    entry.dataListener = onData ?? null
    entry.echoListener = onEcho ?? null
    entry.exitListener = onExit ?? null
    entry.lastUsedAt = Date.now()
    const missed = entry.pendingOutput
    entry.pendingOutput = ''
    if (missed) onData?.(missed)
    return entry
  }

  function detach(sessionId?: SessionId) {
    const entry = getEntryOrAttached(sessionId)
    if (!entry) return
    entry.dataListener = null
    entry.echoListener = null
    entry.exitListener = null
    entry.lastUsedAt = Date.now()
    if (entry.sessionId === attachedId) attachedId = null
  }

  /** False when there is no shell that could take the text. */
  function writeForSession(sessionId: SessionId, text: string): boolean {
    const entry = getEntryOrAttached(sessionId)
    if (!entry?.handle) return false
    entry.lastUsedAt = Date.now()
    try {
      const echo = entry.handle.write(text)
      if (echo) entry.echoListener?.(echo)
    } catch {
      // the end of the shell is reported by itself
    }
    return true
  }

  const write = (text: string) => writeForSession(attachedId, text)

  /** The entry goes at once, so that no pane shows a shell that takes no input. */
  function kill(sessionId?: SessionId) {
    const entry = getEntryOrAttached(sessionId)
    if (!entry) return
    killHandle(entry)
    routeExit(entry.sessionId, null)
  }

  function killExceptSessionIds(sessionIds: Iterable<SessionId>) {
    const kept = new Set(Array.from(sessionIds, trimmed))
    for (const id of [...entries.keys()]) if (!kept.has(id)) kill(id)
  }

  /** Local shells lead process groups of their own: the end of this process would not be theirs. */
  async function stop() {
    killExceptSessionIds([])
    await Promise.all(ending)
  }

  function killForRemoteEndpoint(endpointKey: string, kind: TerminalMeta['kind'] = 'ssh') {
    const key = endpointKey?.trim()
    if (!key) return
    for (const { sessionId, meta } of [...entries.values()])
      if (meta.kind === kind && meta.endpointKey === key) kill(sessionId)
  }

  /** The entry that a report is for. A shell that was replaced may still report after its successor has begun. */
  function entryOf(sessionId: SessionId, from: TerminalHandle | undefined): TerminalEntry | null {
    const entry = getEntry(sessionId)
    return entry && from && entry.handle !== from ? null : entry
  }

  /** `from` is the handle that the output comes from. */
  function routeData(sessionId: SessionId, text: string, from?: TerminalHandle) {
    const entry = entryOf(sessionId, from)
    if (!entry) return
    entry.lastUsedAt = Date.now()
    if (entry.sessionId === attachedId && entry.dataListener) return entry.dataListener(text)
    entry.pendingOutput = keptEnd(entry.pendingOutput + text)
  }

  /** `from` is the handle whose shell has ended. */
  function routeExit(sessionId: SessionId, code?: number | null, from?: TerminalHandle) {
    const entry = entryOf(sessionId, from)
    if (!entry) return
    entries.delete(entry.sessionId)
    if (entry.sessionId !== attachedId) return void unseenEnds.set(entry.sessionId, { entry, code: code ?? null })
    attachedId = null
    entry.exitListener?.(code ?? null)
  }

  /** Told once: the next shell of the session begins anew. */
  function takeUnseenEnd(sessionId: SessionId): UnseenEnd | undefined {
    const end = unseenEnds.get(trimmed(sessionId))
    unseenEnds.delete(trimmed(sessionId))
    return end
  }

  return {
    register,
    attach,
    detach,
    write,
    writeForSession,
    kill,
    killExceptSessionIds,
    killForRemoteEndpoint,
    stop,
    routeData,
    routeExit,
    takeUnseenEnd,
    getEntry,
    isBusy,
    runsPrograms: () => entries.values().some(isBusy),
    getAttachedSessionId: () => attachedId,
    listSessionIds: () => [...entries.keys()],
    workspaceMetaFromTarget,
  }
}

export function workspaceMetaFromTarget(target: WorkspaceTarget | null | undefined): TerminalWorkspaceMeta {
  if (target?.kind === 'ssh') {
    const { host, username } = target
    const endpointKey = sshTargetKey(target)
    const remotePath = normalizeRemotePath(target.remotePath)
    return { kind: 'ssh', endpointKey, workspaceKey: `ssh:${endpointKey}|${remotePath}`, host, username, remotePath }
  }
  const local = { kind: 'local', endpointKey: 'local' } as const
  return target?.path
    ? { ...local, workspaceKey: `local:${target.path}`, path: target.path }
    : { ...local, workspaceKey: 'local' }
}
