// One SSH session to one endpoint: connecting through jump hosts, its state, and its end. What runs over it is in
// ssh-exec.ts and ssh-sftp.ts.

import { setTimeout as sleep } from 'node:timers/promises'
import type { Client, SFTPWrapper } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { createHostKeyCheck, type HostKeyTrust } from './host-keys.ts'
import {
  type EndpointSettings,
  hopSpec,
  listAgentKeys,
  readKeyFiles,
  type SshAuthMethod,
  type SshJumpHop,
} from './ssh-auth.ts'
import { createSshCommands } from './ssh-exec.ts'
import { closeLink, dropLink, forwardSocket, isSilent, linkStep, openLink, type SshLink } from './ssh-link.ts'
import { createSftpOperations } from './ssh-sftp.ts'

export type { SshExecResult } from './ssh-exec.ts'
export type { SftpEntry } from './ssh-sftp.ts'

/** A `SshConnectPayload`, or as much of one as there is. */
export interface SshConnectRequest extends HostKeyTrust {
  /** The name that the user gave; the address when absent. */
  host?: string
  hostname?: string
  port?: number
  username?: string
  authType?: SshAuthMethod
  methods?: readonly SshAuthMethod[]
  password?: string
  privateKeyPath?: string
  passphrase?: string
  identityFiles?: readonly string[]
  agentSocket?: string
  /** Nearest first. */
  jumps?: readonly SshJumpHop[]
}

interface SshIdentity {
  host: string
  /** The address dialled. */
  hostname: string
  port: number
  username: string
  /** The first method offered, not the one that the server took. */
  authType: string
  /** The addresses of the jump hosts in order. */
  viaJump: string[]
}

/** Everything but `connected` and `port` is null or empty without a connection. */
export interface SshStatus {
  connected: boolean
  host?: string | null
  hostname?: string | null
  port?: number
  username?: string | null
  authType?: string | null
  viaJump?: string[]
}

export interface SshConnection {
  client: Client
  sftp: SFTPWrapper
  identity: SshIdentity
}

export interface SshSessionManagerOptions {
  /** Where host keys are pinned. */
  userDataPath?: string
  log?: (line: string) => void
  /** The connection has ended by itself. */
  onClose?: () => void
}
export type SshSessionManager = ReturnType<typeof createSshSessionManager>

/** What the rest of the system uses of a connected (or once connected) session. */
export type SshSession = Pick<
  SshSessionManager,
  | 'status'
  | 'getClient'
  | 'getHomeDir'
  | 'exec'
  | 'sftpStat'
  | 'sftpReadFile'
  | 'sftpWriteFile'
  | 'sftpMkdirp'
  | 'sftpReaddir'
  | 'sftpRename'
  | 'sftpUnlink'
> &
  Partial<Pick<SshSessionManager, 'primeHomeDir'>> & { assertConnected(): unknown }

/** Longer than the pauses before the first tries to connect again. */
const BACK_WAIT_MS = 20_000
const PROBE_TIMEOUT_MS = 4000

interface Attempt {
  /** Attempts with the same intent are one. */
  intent: string
  acceptsNewKey: boolean
  cancel(): void
  outcome: Promise<SshStatus & { ok: true }>
}

export function createSshSessionManager({ userDataPath, log = () => {}, onClose }: SshSessionManagerOptions = {}) {
  const verifyHost = createHostKeyCheck({ userDataPath, log })
  let current: (SshConnection & { links: SshLink[] }) | null = null
  let attempt: Attempt | null = null
  /** When the connection ended by itself; 0 after somebody has closed it. */
  let lostAt = 0
  /** Everything that is being closed. */
  let closing: Promise<unknown> = Promise.resolve()

  const requireConnection = (): SshConnection => {
    if (!current) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接，请在工作空间菜单中连接远程主机')
    return current
  }
  const commands = createSshCommands({ requireConnection, whenBack, log })
  const files = createSftpOperations({ requireConnection, getConnection: () => current, exec: commands.exec })

  function status(): SshStatus {
    if (current) return { connected: true, ...current.identity }
    return { connected: false, host: null, hostname: null, port: 22, username: null, authType: null, viaJump: [] }
  }

  /** A line that has just dropped is mostly back within seconds. */
  const isExpectedBack = () => !current && Date.now() - lostAt < BACK_WAIT_MS

  async function whenTried() {
    await attempt?.outcome.catch(() => {}) // whoever connects hears of it
  }

  async function whenBack() {
    while (isExpectedBack()) await sleep(100)
  }

  /** Drops a connection that only looks whole. */
  async function probe() {
    const { links = [] } = current ?? {}
    const link = links.at(-1)
    if (!link || !isSilent(link)) return
    const gone = new Promise<void>((resolve) => link.client.once('close', resolve))
    if (await withTimeout(files.resolvePath('.'), PROBE_TIMEOUT_MS, { mode: 'null' })) return
    dropLink(links[0]!) // the others run through it, and would wait for its answer
    await gone
  }

  // ---- Connecting ----------------------------------------------------------------------------------------------

  /** Always makes a fresh connection. Calls with one intent share the attempt that is running for it. */
  async function connect(payload: SshConnectRequest): Promise<SshStatus & { ok: true }> {
    const target = readTarget(payload)
    const jumps = payload.jumps ?? []
    const intent = intentOf(target, authTypeOf(payload), jumps)
    const acceptsNewKey = payload.acceptNewHostKey === true
    // The user's trust in a key would be lost on a reconnect that is just running into that key.
    if (attempt?.intent === intent && (attempt.acceptsNewKey || !acceptsNewKey)) return attempt.outcome

    cancelAttempt()
    tearDown()
    const canceller = new AbortController()
    const { signal } = canceller
    const own: Attempt = {
      intent,
      acceptsNewKey,
      cancel: () => canceller.abort(codedError('SSH_CONNECT_ABORTED', 'SSH 连接已取消')),
      outcome: linkStep(closing, signal).then(() => establish(target, payload, signal)),
    }
    attempt = own
    try {
      return await own.outcome
    } finally {
      if (attempt === own) attempt = null
    }
  }

  async function establish(target: EndpointSettings, payload: SshConnectRequest, signal: AbortSignal) {
    const links: SshLink[] = []

    async function extend(spec: EndpointSettings): Promise<SshLink> {
      const { hostname, port } = spec
      const before = links.at(-1)
      const transport = before && (await linkStep(forwardSocket(before, hostname, port), signal))
      const check = (key: Buffer) => verifyHost(hostname, port, key, payload)
      const link = await openLink(spec, { transport, verifyHost: check, signal })
      links.push(link)
      return link
    }

    try {
      for (const hop of payload.jumps ?? []) {
        const spec = hopSpec(hop, payload.agentSocket ?? '')
        await extend(spec)
        log(`跳板已连接 ${spec.username && `${spec.username}@`}${hop.host}:${spec.port}`)
      }
      const link = await extend(target)
      const sftp = await linkStep(openSftp(link), signal)
      signal.throwIfAborted()
      if (link.closed) throw codedError('SSH_CONNECT_CLOSED', 'SSH 连接已关闭')
      claim(link, sftp, links, {
        host: trimmed(payload.host) || target.hostname,
        hostname: target.hostname,
        port: target.port,
        username: target.username,
        authType: authTypeOf(payload),
        viaJump: (payload.jumps ?? []).map(({ hostname, host }) => hostname || host),
      })
    } catch (error) {
      close(links)
      throw error
    }
    void files.primeHomeDir()
    return { ok: true as const, ...status() }
  }

  function claim(link: SshLink, sftp: SFTPWrapper, links: SshLink[], identity: SshIdentity) {
    const own = { client: link.client, sftp, identity, links }
    current = own
    // A session without its file channel is of no use to anybody, and would never get a new one.
    sftp.on('close', () => dropLink(link))
    link.client.on('close', () => {
      if (current !== own) return // it was closed on request
      current = null
      lostAt = Date.now()
      close(links)
      try {
        onClose?.()
      } catch {
        // The connection is gone whatever the listener does.
      }
    })
  }

  // ---- Closing -------------------------------------------------------------------------------------------------

  function cancelAttempt() {
    attempt?.cancel()
    attempt = null
  }

  /** The last one first: each runs through those before it. */
  function close(links: SshLink[]) {
    const closed = links.reduceRight((later, link) => later.then(() => closeLink(link)), Promise.resolve())
    closing = Promise.all([closing, closed]).then(() => {})
  }

  function tearDown() {
    const { links = [] } = current ?? {}
    current = null
    files.forgetHomeDir()
    close(links)
  }

  /** Completes when the connection is gone, and with it an attempt that was running. Never fails. */
  async function disconnect(): Promise<void> {
    const running = attempt?.outcome
    lostAt = 0
    cancelAttempt()
    tearDown()
    await running?.catch(() => {}) // it closes what it has made
    await closing
  }

  return {
    connect,
    disconnect,
    probe,
    whenTried,
    isExpectedBack,
    isInUse: commands.isInUse,
    status,
    browse: files.browse,
    resolveHomeDir: files.resolveHomeDir,
    primeHomeDir: files.primeHomeDir,
    getHomeDir: files.getHomeDir,
    sftpReaddir: files.sftpReaddir,
    sftpReadFile: files.sftpReadFile,
    sftpWriteFile: files.sftpWriteFile,
    sftpRename: files.sftpRename,
    sftpUnlink: files.sftpUnlink,
    sftpMkdirp: files.sftpMkdirp,
    sftpStat: files.sftpStat,
    exec: commands.exec,
    execScript: commands.execScript,
    openShell: commands.openShell,
    assertConnected: requireConnection,
    getClient: () => requireConnection().client,
    getSftp: () => requireConnection().sftp,
  }
}

const authTypeOf = ({ authType }: SshConnectRequest): SshAuthMethod =>
  authType === 'key' || authType === 'agent' ? authType : 'password'

function readTarget(payload: SshConnectRequest): EndpointSettings {
  const hostname = trimmed(payload.hostname) || trimmed(payload.host)
  const username = trimmed(payload.username)
  if (!hostname || !username) throw codedError('INVALID_SSH', '主机与用户名必填')
  return {
    hostname,
    port: Number(payload.port) || 22,
    username,
    methods: payload.methods?.length ? payload.methods : [authTypeOf(payload)],
    password: payload.password ?? '',
    privateKeyPath: payload.privateKeyPath ?? '',
    passphrase: payload.passphrase ?? '',
    identityFiles: payload.identityFiles ?? [],
    agentSocket: payload.agentSocket ?? '',
  }
}

/** Secrets and trust are no part of it. */
function intentOf(target: EndpointSettings, authType: string, jumps: readonly SshJumpHop[]): string {
  const { username, hostname, port, methods, privateKeyPath, identityFiles } = target
  const via = jumps.map((hop) => `${hop.hostname || hop.host}:${Number(hop.port) || 22}`).join('>')
  return [username, hostname, port, authType, methods.join(','), privateKeyPath, identityFiles.join(','), via].join('|')
}

/** All that the host is shown of a login, the keys that the agent holds now among it. A password alone is just that. */
export async function loginOf(payload: SshConnectRequest): Promise<string> {
  const target = readTarget(payload)
  if (target.methods.join() === 'password') return target.password
  const keys = await Promise.all([listAgentKeys(target.agentSocket), readKeyFiles(target)])
  return JSON.stringify([target.hostname, target.methods, target.password, target.passphrase, keys, payload.jumps])
}

function openSftp({ client }: SshLink): Promise<SFTPWrapper> {
  return new Promise((resolve, reject) => {
    client.sftp((error, sftp) => {
      if (error) {
        const message = `登录成功，但主机没有打开文件传输（SFTP）：${error.message}。在终端里用 ssh 登录这台主机，就能看到原因`
        return reject(codedError('SSH_SFTP_REFUSED', message, { cause: error }))
      }
      sftp.on('error', () => {}) // it closes after an error
      resolve(sftp)
    })
  })
}
