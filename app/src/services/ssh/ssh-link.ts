// One SSH connection, to a target or to a jump host, from the first packet until nothing of it is left.

import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import type { Client, ClientChannel } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { createOrderedAuthHandler, type EndpointSettings, prepareAuth, withAuthHint } from './ssh-auth.ts'
import { sshLibrary } from './ssh-library.ts'

export interface SshLink {
  client: Client
  /** The TCP socket, or the channel through the last jump host. */
  transport: Duplex
  closed: boolean
  /** When the other side was last heard of: while it answers, seldom longer ago than the interval of its keep-alives. */
  heardAt: number
}

export interface OpenLinkOptions {
  /** Else the connection goes over TCP. */
  transport?: Duplex
  /** Null accepts the key. */
  verifyHost: (key: Buffer) => Error | null
  /** Its reason becomes the failure. */
  signal: AbortSignal
}

/** For every step of connecting: a host may accept a request and never answer. */
const STEP_TIMEOUT_MS = 20_000
const KEEPALIVE_INTERVAL_MS = 10_000
const SILENCE_MS = 1.5 * KEEPALIVE_INTERVAL_MS
const KEEPALIVE_MAX_UNANSWERED = 3
const CLOSE_WAIT_MS = 1000

export async function openLink(spec: EndpointSettings, { transport, verifyHost, signal }: OpenLinkOptions) {
  const { hostname, port, username } = spec
  const { plan, state } = await prepareAuth(spec)
  signal.throwIfAborted()

  const client = new (sshLibrary().Client)()
  client.setMaxListeners(0) // every port forward listens to the connection that carries it
  // The transport is made here because the library never drops a connection whose other side has stopped answering.
  const link: SshLink = {
    client,
    transport: transport ?? connect({ host: hostname, port, noDelay: true }),
    closed: false,
    heardAt: Date.now(),
  }
  let refusal: Error | null = null
  let acceptedKey: Buffer | null = null
  let handshaken = false

  function checkHostKey(key: Buffer): boolean {
    if (acceptedKey?.equals(key)) return true // the keys are exchanged anew from time to time
    refusal = verifyHost(key)
    if (!refusal) acceptedKey = Buffer.from(key)
    return !refusal
  }

  try {
    await new Promise<void>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      client.on('ready', resolve)
      client.on('handshake', () => (handshaken = true))
      client.on('close', () => {
        link.closed = true
        reject(codedError('SSH_CONNECT_CLOSED', 'SSH 连接已关闭'))
      })
      client.on('error', (error) => {
        if (error.level === 'agent') {
          state.agentFailed = true // the library goes on with the next method
          return
        }
        reject(error)
        dropLink(link)
      })
      client.connect({
        sock: link.transport,
        username,
        readyTimeout: STEP_TIMEOUT_MS,
        keepaliveInterval: KEEPALIVE_INTERVAL_MS,
        keepaliveCountMax: KEEPALIVE_MAX_UNANSWERED,
        hostVerifier: checkHostKey,
        authHandler: createOrderedAuthHandler(username, plan, state) as never, // the types know no "stop" answer
      })
      link.transport.once('data', (greeting) => (state.isOpenSsh = /^SSH-2.0-OpenSSH/m.test(String(greeting))))
      link.transport.on('data', () => (link.heardAt = Date.now()))
      // Of a host that has gone, its jump host tells no more than this, and the library would wait for the rest.
      link.transport.on('end', () => dropLink(link))
    })
    return link
  } catch (error) {
    dropLink(link)
    if (signal.aborted) throw signal.reason
    throw refusal ?? normalizeConnectError(withAuthHint(error as Error, state, plan), handshaken)
  }
}

const CONNECT_ERRORS: [RegExp, code: string, message: string][] = [
  [/timed ?out|timeout/i, 'SSH_CONNECT_TIMEOUT', 'SSH 连接超时，请检查网络或主机是否可达'],
  [/ECONNREFUSED/, 'SSH_CONN_REFUSED', 'SSH 连接被拒绝，请确认端口与 sshd 服务'],
  [/ENOTFOUND|EAI_AGAIN/, 'SSH_HOST_UNREACHABLE', '无法解析主机地址，请检查主机名或 DNS'],
  [/EHOSTUNREACH|ENETUNREACH/, 'SSH_HOST_UNREACHABLE', '网络不可达，请检查路由或 VPN'],
]

function normalizeConnectError(error: Error & { code?: unknown }, handshaken: boolean): Error {
  const lost = /Connection lost before handshake|ECONNRESET|EPIPE|SSH_CONNECT_CLOSED/
  // A system error of several addresses has no text, and the text of others holds the host's name.
  const text = typeof error.code === 'string' ? error.code : error.message
  if (!handshaken && lost.test(text)) {
    return codedError(
      'SSH_HANDSHAKE_LOST',
      'SSH 握手失败：服务器在建立连接前断开了。请检查主机地址、端口、防火墙及 sshd 服务是否正常。',
      { cause: error },
    )
  }
  const [, code, message] = CONNECT_ERRORS.find(([pattern]) => pattern.test(text)) ?? []
  return code && message ? codedError(code, message, { cause: error }) : error
}

/** Waits for one step after the login; the caller closes the link when it fails. */
export async function linkStep<T>(step: Promise<T>, signal: AbortSignal): Promise<T> {
  const aborted = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason), { once: true })
  })
  signal.throwIfAborted()
  const limits = { code: 'SSH_CONNECT_TIMEOUT', message: 'SSH 连接超时，请检查网络或主机是否可达' }
  return withTimeout(Promise.race([step, aborted]), STEP_TIMEOUT_MS, limits)
}

/** A byte stream from the host of the link to another one. */
export async function forwardSocket({ client }: SshLink, host: string, port: number): Promise<ClientChannel> {
  try {
    return await new Promise((resolve, reject) => {
      client.forwardOut('127.0.0.1', 0, host, port, (error, channel) => {
        if (channel) resolve(channel)
        else reject(error ?? new Error('无通道'))
      })
    })
  } catch (cause) {
    throw codedError('SSH_JUMP_FORWARD_FAILED', `跳板转发失败（→ ${host}:${port}）：${(cause as Error).message}`, {
      jumpHost: host,
      jumpPort: port,
      cause,
    })
  }
}

/** Asks the other side to close, and doesn't wait long for it. */
export async function closeLink(link: SshLink): Promise<void> {
  if (!link.closed) {
    try {
      const whenClosed = new Promise<void>((resolve) => link.client.once('close', resolve))
      link.client.end()
      await withTimeout(whenClosed, CLOSE_WAIT_MS, { mode: 'null' })
    } catch {
      // It is dropped all the same.
    }
  }
  dropLink(link)
}

/** While this computer slept nobody asked for an answer, and the line may have been cut long ago. */
export const isSilent = ({ heardAt }: SshLink) => Date.now() - heardAt > SILENCE_MS

export function dropLink({ transport }: SshLink) {
  try {
    transport.destroy()
  } catch {
    // A channel through a jump host that has gone before it.
  }
}
