// One SSH session for each login, shared by everybody who works on that host, and the one that the window's workspace uses.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { type SshTarget, sshTargetKey, type WorkspaceTarget } from '../../foundation/workspace/target.ts'
import { isRefusal } from './ssh-auth.ts'
import {
  createSshSessionManager,
  loginOf,
  type SshConnectRequest,
  type SshSessionManager,
  type SshStatus,
} from './ssh-session-manager.ts'

export const hostWentAway = () => codedError('SSH_NOT_CONNECTED', 'SSH 未连接，请在工作空间菜单中重新连接远程主机')

export interface SshPoolEntry {
  manager: SshSessionManager
  /** Holders: nothing closes the connection while there are any. */
  refCount: number
  lastUsedAt: number
}

interface Entry extends SshPoolEntry {
  key: string
  /** Connects that are running: they hold the entry too. */
  connecting: number
}

export interface SshEndpointSummary {
  host: string
  port: number
  username: string
  authType: string | null
}

export interface SshConnectionPoolOptions {
  userDataPath?: string
  /** Of connected endpoints; those that are held don't yield to it. */
  maxConnections?: number
  /** How long an endpoint without a holder stays. */
  idleTtlMs?: number
  log?: (line: string) => void
  /** A connection has ended by itself. */
  onTargetClose?: (endpointKey: string) => void
  createManager?: (endpointKey: string) => SshSessionManager
}

/** What an endpoint has said to a login, or to a password. */
interface Refusal {
  error: unknown
  /** How often the password was sent. */
  tries: number
  until: number
}

/**
 * Before the next try by itself, by how often the password was sent: a host that has just started may not know its users
 * yet. Keys lock no account, and most servers forget one wrong password within a quarter of an hour.
 */
const PAUSES_MS = [5 * 60_000, 20 * 60_000]

type Target = WorkspaceTarget | null | undefined
export type SshConnectionPool = ReturnType<typeof createSshConnectionPool>
export type SshFacade = ReturnType<SshConnectionPool['createFacade']>

const isConnectedManager = (manager: SshSessionManager) => manager.status().connected === true

export function createSshConnectionPool(options: SshConnectionPoolOptions = {}) {
  const { userDataPath, log = () => {}, onTargetClose } = options
  const maxConnections = Math.max(1, Number(options.maxConnections) || 4)
  const idleTtlMs = Math.max(30_000, Number(options.idleTtlMs) || 300_000)
  const createManager = options.createManager ?? createSessionFor
  const entries = new Map<string, Entry>() // in the order in which they were made
  /** Of each endpoint, since a login was accepted there. */
  const refusals = new Map<string, Map<string, Refusal>>()

  function createSessionFor(key: string): SshSessionManager {
    return createSshSessionManager({
      userDataPath,
      log: (line) => log(`[${key}] ${line}`),
      onClose: () => onTargetClose?.(key),
    })
  }

  function entryOf(target: Target): Entry {
    const key = sshTargetKey(target)
    if (!key) throw codedError('SSH_INVALID_TARGET', '无效的 SSH 目标')
    const found = entries.get(key)
    if (found) return found
    const entry = { key, manager: createManager(key), refCount: 0, connecting: 0, lastUsedAt: Date.now() }
    entries.set(key, entry)
    return entry
  }

  const findEntry = (target: Target) => entries.get(sshTargetKey(target)) ?? null
  const touch = (entry: Entry) => void (entry.lastUsedAt = Date.now())

  async function ensureConnected(entry: Entry, payload?: SshConnectRequest | null): Promise<SshSessionManager> {
    const { manager } = entry
    if (!isConnectedManager(manager)) {
      if (!payload) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接')
      entry.connecting++
      try {
        await logIn(entry, payload)
      } finally {
        entry.connecting--
      }
    }
    touch(entry)
    await evictIfOverCap(entry)
    return manager
  }

  /** Enough refused passwords lock an account, also for its right one. */
  async function logIn({ key, manager }: Entry, payload: SshConnectRequest) {
    const { password = '', unattended } = payload
    const login = await loginOf(payload)
    const refusalOf = (shown: string) => refusals.get(key)?.get(shown)
    const isRefused = (shown: string) => unattended && Date.now() < (refusalOf(shown)?.until ?? 0)
    if (isRefused(login)) throw refusalOf(login)?.error
    // Other keys than before may open the door, but the password is the same.
    const methods = payload.methods?.filter((method) => method !== 'password' || !isRefused(password))
    try {
      await manager.connect({ ...payload, methods })
      refusals.delete(key)
    } catch (error) {
      if (isRefusal(error)) noteRefusal(key, login, password, error)
      throw error
    }
  }

  function noteRefusal(key: string, login: string, password: string, error: unknown) {
    const refused = refusals.getOrInsertComputed(key, () => new Map())
    if (refused.get(login)?.error === error) return // somebody else has waited for the same try
    const { passwordTries = Infinity } = fieldsOf(error) as { passwordTries?: number } // a question needs a person
    const tries = (refused.get(password)?.tries ?? 0) + passwordTries
    const refusal = { error, tries, until: Date.now() + (PAUSES_MS[tries] ?? Infinity) }
    refused.set(login, refusal)
    if (password && tries > 0) refused.set(password, refusal)
  }

  // ---- Eviction ------------------------------------------------------------------------------------------------

  const isFree = (entry: Entry) =>
    entries.get(entry.key) === entry && entry.refCount + entry.connecting === 0 && !entry.manager.isInUse()

  /** Disconnecting takes a moment, in which somebody may want the endpoint again. */
  async function evict(entry: Entry, why: string): Promise<boolean> {
    if (!isFree(entry)) return false
    await entry.manager.disconnect().catch(() => {})
    if (entries.get(entry.key) !== entry) return false
    if (!isFree(entry) || isConnectedManager(entry.manager)) {
      log(`SSH pool keep ${entry.key} (acquired during evict)`)
      return false
    }
    entries.delete(entry.key)
    log(`SSH pool evicted ${why} ${entry.key}`)
    return true
  }

  async function evictIdle() {
    const now = Date.now()
    for (const entry of [...entries.values()]) {
      if (now - entry.lastUsedAt >= idleTtlMs) await evict(entry, 'idle')
    }
  }

  /** Never the newest: whoever has just connected it holds it next. */
  async function evictIfOverCap(newest: Entry) {
    const connected = [...entries.values()].filter(({ manager }) => isConnectedManager(manager))
    let over = connected.length - maxConnections
    if (over <= 0) return
    for (const entry of connected
      .filter((it) => it !== newest && isFree(it))
      .sort((a, b) => a.lastUsedAt - b.lastUsedAt)) {
      if (over > 0 && (await evict(entry, 'over-cap'))) over--
    }
  }

  // ---- Operations ----------------------------------------------------------------------------------------------

  /** Makes sure that the endpoint is connected, without holding it. */
  async function connect(target: Target, payload?: SshConnectRequest | null): Promise<SshStatus> {
    const manager = await ensureConnected(entryOf(target), payload)
    return manager.status()
  }

  /** Fails when the host refuses this login. The connection that stands is not touched. */
  async function checkLogin(target: Target, payload: SshConnectRequest): Promise<void> {
    const manager = createManager(sshTargetKey(target))
    await manager.connect(payload).finally(() => manager.disconnect())
  }

  function getConnectedManager(target: Target): SshSessionManager | null {
    const manager = findEntry(target)?.manager
    return manager && isConnectedManager(manager) ? manager : null
  }

  function getLastConnectedManager(): SshSessionManager | null {
    return [...entries.values()].findLast(({ manager }) => isConnectedManager(manager))?.manager ?? null
  }

  /** For the connection that the window shows: holding it again changes nothing. */
  function holdEndpoint(target: Target): SshSessionManager | null {
    const entry = findEntry(target)
    if (!entry) return null
    entry.refCount = Math.max(1, entry.refCount)
    touch(entry)
    return entry.manager
  }

  /** The entry leaves the table first: whoever comes meanwhile gets a session of its own, not one that is ending. */
  async function drop(entry: Entry, lastWork?: () => Promise<void>): Promise<void> {
    entry.refCount = 0
    if (entries.get(entry.key) === entry) entries.delete(entry.key)
    await lastWork?.()
    await entry.manager.disconnect().catch(() => {})
  }

  /** `lastWork` is done over a connection that nobody else finds any more. */
  async function disconnectEndpoint(
    target: Target,
    { force, lastWork }: { force?: boolean; lastWork?: () => Promise<void> } = {},
  ): Promise<void> {
    const entry = findEntry(target)
    if (!entry) return
    if (force === true || entry.refCount === 0) return drop(entry, lastWork)
    log(`SSH pool skip disconnect ${entry.key} (refCount=${entry.refCount})`)
  }

  return {
    /** The caller is a holder until it calls `release`. */
    async acquire(target: Target, payload?: SshConnectRequest | null): Promise<SshSessionManager> {
      const entry = entryOf(target)
      entry.refCount++
      try {
        return await ensureConnected(entry, payload)
      } catch (error) {
        entry.refCount = Math.max(0, entry.refCount - 1)
        throw error
      }
    },

    release(target: Target): void {
      const entry = findEntry(target)
      if (!entry) return
      entry.refCount = Math.max(0, entry.refCount - 1)
      touch(entry)
      void evictIdle()
    },

    connect,
    checkLogin,
    /** A connection that no longer answers is dropped, and counts as lost. */
    probe: async (target: Target) => findEntry(target)?.manager.probe(),
    /** Until the connect that is running, if any, has ended either way. */
    whenTried: async (target: Target) => findEntry(target)?.manager.whenTried(),
    isExpectedBack: (target: Target) => findEntry(target)?.manager.isExpectedBack() ?? false,
    /** Connected or not. */
    getManagerForTarget: (target: Target) => findEntry(target)?.manager ?? null,
    getConnectedManager,
    holdEndpoint,
    getLastConnectedManager,
    isConnected: (target: Target) => getConnectedManager(target) !== null,
    disconnectEndpoint,

    async disconnectAll(): Promise<void> {
      await Promise.all([...entries.values()].map((entry) => drop(entry)))
    },

    createFacade,
    getEntry: (endpointKey: string): SshPoolEntry | null => entries.get(endpointKey) ?? null,

    /** The endpoint asked for when it is connected, else the newest one. */
    findConnectedEndpoint(
      hint?: { host?: string; port?: number; username?: string } | null,
    ): SshEndpointSummary | null {
      const manager = getConnectedManager(endpointTarget(hint)) ?? getLastConnectedManager()
      return manager && summaryOf(manager)
    },
  }

  // ---- Facade --------------------------------------------------------------------------------------------------

  /** A session whose every call goes to the endpoint of the workspace in effect at that moment. */
  function createFacade(getActiveTarget: () => Target) {
    const activeSshTarget = () => {
      const target = getActiveTarget()
      return target?.kind === 'ssh' ? target : null
    }

    /** Never another host than the active one: its paths were checked against the roots of that workspace. */
    function routed(): SshSessionManager | null {
      const target = activeSshTarget()
      return target ? getConnectedManager(target) : getLastConnectedManager()
    }

    function required(): SshSessionManager {
      const manager = routed()
      if (!manager) throw hostWentAway()
      return manager
    }

    return {
      /** Credentials of an endpoint that is connected already are not used. */
      async connect(payload: SshConnectRequest): Promise<SshStatus> {
        const target = endpointTarget(payload)
        const connected = getConnectedManager(target)
        const status = connected ? connected.status() : await connect(target, payload)
        holdEndpoint(target)
        return status
      },
      async disconnect(): Promise<void> {
        const target = activeSshTarget() ?? endpointTarget(getLastConnectedManager()?.status())
        await disconnectEndpoint(target, { force: true })
      },
      status: (): SshStatus => routed()?.status() ?? { connected: false },
      getHomeDir: () => routed()?.getHomeDir() ?? '',
      assertConnected: required,

      browse: async (...args: Parameters<SshSessionManager['browse']>) => required().browse(...args),
      resolveHomeDir: async () => required().resolveHomeDir(),
      primeHomeDir: async () => required().primeHomeDir(),
      sftpReaddir: async (...args: Parameters<SshSessionManager['sftpReaddir']>) => required().sftpReaddir(...args),
      sftpReadFile: async (...args: Parameters<SshSessionManager['sftpReadFile']>) => required().sftpReadFile(...args),
      sftpWriteFile: async (...args: Parameters<SshSessionManager['sftpWriteFile']>) =>
        required().sftpWriteFile(...args),
      sftpRename: async (...args: Parameters<SshSessionManager['sftpRename']>) => required().sftpRename(...args),
      sftpUnlink: async (...args: Parameters<SshSessionManager['sftpUnlink']>) => required().sftpUnlink(...args),
      sftpMkdirp: async (...args: Parameters<SshSessionManager['sftpMkdirp']>) => required().sftpMkdirp(...args),
      sftpStat: async (...args: Parameters<SshSessionManager['sftpStat']>) => required().sftpStat(...args),
      exec: async (...args: Parameters<SshSessionManager['exec']>) => required().exec(...args),
      execScript: async (...args: Parameters<SshSessionManager['execScript']>) => required().execScript(...args),
      openShell: async (...args: Parameters<SshSessionManager['openShell']>) => required().openShell(...args),
      getClient: () => required().getClient(),
      getSftp: () => required().getSftp(),
    }
  }
}

/** Null without a host and a user name. */
function endpointTarget(
  endpoint: { host?: string | null; port?: number; username?: string | null } | null | undefined,
): SshTarget | null {
  const { host, username } = endpoint ?? {}
  if (!host || !username) return null
  return { kind: 'ssh', host, port: Number(endpoint?.port) || 22, username, remotePath: '/' }
}

function summaryOf(manager: SshSessionManager): SshEndpointSummary {
  const { host, port, username, authType } = manager.status()
  return { host: host ?? '', port: port ?? 22, username: username ?? '', authType: authType ?? null }
}
