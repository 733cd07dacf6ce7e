// Makes TCP services on or behind an SSH host reachable on this machine: each local connection gets a channel of its own.

import { connect, createServer, type Server, type Socket } from 'node:net'
import type { Client } from 'ssh2'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { SshSessionManager } from './ssh-session-manager.ts'

/** A session, or the pool's facade. */
type ForwardingSession = Pick<SshSessionManager, 'getClient' | 'status'> & { assertConnected(): unknown }

export interface ForwardSpec {
  localHost?: string
  /** 0: the system chooses one. */
  localPort?: number | string
  /** As seen from the SSH host. */
  remoteHost?: string
  /**
   * Numeric text is converted with Number. Blank, zero or text that is no number is refused with
   * INVALID_PORT_FORWARD.
   */
  remotePort?: number | string
  /** The endpoint that the forward belongs to. It ends with that connection. */
  hostKey?: string
}

export interface ForwardRow {
  id: string
  localHost: string
  localPort: number
  remoteHost: string
  remotePort: number
  hostKey: string
}

/**
 * The live part stays inside the manager: callers get copies through rowOf, without the listener.
 */
interface PortForward extends ForwardRow {
  listener: Server
  health: { channelErrors: number; lastChannelError: string }
}

export interface FoundForward extends ForwardRow {
  /**
   * When true, the local host and port are those of the existing forward and may differ from the
   * ones in the spec.
   */
  reused: boolean
  /** The preferred local port could not be had. */
  localPortFallback?: true
  preferredLocalPortError?: string
}

export interface HttpProbeResult {
  /** Something answered. */
  ok: boolean
  /**
   * Absent when the first data to arrive doesn't begin with an HTTP status line.
   */
  status?: number
  /**
   * The size of the first piece of the answer, not of the whole page.
   */
  bytes?: number
  error?: string
}

interface SshTunnelOptions {
  localHost?: string
  localPort: number
  remoteHost?: string
  remotePort: number
  isConnected?: () => boolean
  onDisconnect?: () => void
  onChannelError?: (error: Error) => void
}

export type PortForwardManager = ReturnType<typeof createPortForwardManager>

const LOOPBACK = '127.0.0.1'
/**
 * Only these failures call for another local port. The element type is unknown so that includes
 * also takes an error without a code.
 */
const LOCAL_BIND_ERROR_CODES: readonly unknown[] = ['EADDRINUSE', 'EACCES', 'EADDRNOTAVAIL']
const CLOSE_WAIT_MS = 3000

/** The open connections of each tunnel: a browser keeps them, and a listener that closes waits for them. */
const openConnections = new WeakMap<Server, Set<Socket>>()

// ---- Tunnels ----------------------------------------------------------------------------------------------------

async function createSshTunnel(
  client: Client | null | undefined,
  {
    localHost = LOOPBACK,
    localPort,
    remoteHost = LOOPBACK,
    remotePort,
    isConnected = () => true,
    onDisconnect,
    onChannelError,
  }: SshTunnelOptions,
): Promise<Server> {
  // Local port 0 passes, since the system then picks one; remote port 0 has no such meaning and is
  // refused.
  if (!client || !Number.isFinite(localPort) || localPort < 0 || !remotePort) throw new Error('SSH 隧道参数无效')
  let alive = true
  const sockets = new Set<Socket>()
  // A side that has finished sending still gets its answer.
  const listener = createServer({ allowHalfOpen: true }, accept)
  openConnections.set(listener, sockets)

  // The client may emit several of its three events for one loss, so the flag lets only the first
  // through. Closing the listener stops new connections but doesn't touch the open ones.
  function markDisconnected() {
    if (!alive) return
    alive = false
    listener.close()
    quietly(() => onDisconnect?.())
  }
  client.on('close', markDisconnected).on('end', markDisconnected).on('error', markDisconnected)
  // The client can outlive the tunnel, so each tunnel has to take its three listeners back, or
  // they would pile up with every forward opened and closed.
  const unsubscribe = () => {
    for (const event of ['close', 'end', 'error']) client.off(event, markDisconnected)
  }

  function accept(socket: Socket) {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
    socket.on('error', () => socket.destroy())
    // The listener can still hand over a connection around the moment the SSH side is lost. It is
    // dropped here instead of waiting for a channel that can't come.
    if (!alive || !isConnected()) return socket.destroy()
    try {
      // The first two arguments only tell the server where the connection comes from. A refusal
      // arrives in the callback and costs this one socket; a throw means that the client itself is
      // unusable, so the catch gives up the whole tunnel.
      client!.forwardOut(LOOPBACK, 0, remoteHost, remotePort, (error, channel) => {
        if (!channel) {
          quietly(() => onChannelError?.(error ?? new Error('SSH 服务器没有返回通道')))
          return socket.destroy()
        }
        socket.on('close', () => channel.destroy())
        channel.on('error', () => socket.destroy())
        channel.on('close', () => socket.destroySoon()) // what has arrived is still delivered
        channel.stderr?.resume()
        // The local side may have gone while the channel was being opened. Its close event is then
        // already past, the handler above never runs, and the channel would stay open.
        if (socket.destroyed) return channel.destroy()
        socket.pipe(channel).pipe(socket)
      })
    } catch {
      socket.destroy()
      markDisconnected()
    }
  }

  return new Promise((resolve, reject) => {
    // This comes once the listener is closed and its last connection has ended. From then on a
    // loss of the SSH connection is no longer reported to onDisconnect.
    listener.on('close', () => {
      alive = false
      unsubscribe()
    })
    // A listener that failed to start emits no close event, so the client's listeners are removed
    // here as well.
    const fail = (error: Error) => {
      unsubscribe()
      reject(error)
    }
    listener.on('error', fail)
    listener.listen(localPort, localHost, () => {
      listener.off('error', fail).on('error', () => {}) // a connection could not be taken; the next one may
      resolve(listener)
    })
  })
}

/** Cuts the open connections. Never fails, and doesn't wait for ever. */
async function closeSshTunnel(listener: Server | null | undefined): Promise<void> {
  if (!listener) return
  const sockets = openConnections.get(listener)
  for (const socket of sockets ?? []) socket.destroy()
  sockets?.clear()
  await new Promise<void>((resolve) => {
    // The timer is the upper limit of the wait, and unref keeps it from holding the process open.
    // A listener that was closed before still calls back, with an error that is ignored, so
    // closing twice does no harm.
    setTimeout(resolve, CLOSE_WAIT_MS).unref()
    listener.close(() => resolve())
  })
}

/** Asks for a page: through a tunnel, a connection alone doesn't tell whether anything listens at the other end. */
export function probeForwardedHttp({
  host = LOOPBACK,
  port,
  timeoutMs,
}: {
  host?: string
  port?: number | string
  timeoutMs?: number
}): Promise<HttpProbeResult> {
  const portNumber = Number(port)
  if (!portNumber) return Promise.resolve({ ok: false, error: 'no_port' })
  return new Promise((resolve) => {
    // Destroying the socket emits close, which calls this again with empty_response. That is
    // harmless, as a promise keeps its first result.
    const answer = (result: HttpProbeResult) => {
      clearTimeout(timer)
      socket.destroy()
      resolve(result)
    }
    // The wait is held between 200 and 5000 ms: 50 becomes 200, 60000 becomes 5000, and 0 or
    // nothing becomes 1200.
    const timer = setTimeout(
      () => answer({ ok: false, error: 'timeout', bytes: 0 }),
      Math.min(5000, Math.max(200, Number(timeoutMs) || 1200)),
    )
    const socket = connect({ host, port: portNumber })
    // One character for each byte, so the length of the text is the count of bytes.
    socket.setEncoding('latin1')
    socket.on('connect', () => {
      socket.write(`GET / HTTP/1.0\r\nHost: ${host}:${portNumber}\r\nUser-Agent: zolvar-preview-probe\r\n\r\n`)
    })
    // The first data settles it, whatever it says: "HTTP/1.1 404 Not Found" gives ok with status
    // 404, and a service that doesn't speak HTTP gives ok without a status.
    socket.on('data', (text: string) => {
      const status = /^HTTP\/\d\.\d (\d{3})/.exec(text)?.[1]
      answer({ ok: true, ...(status && { status: Number(status) }), bytes: text.length })
    })
    socket.on('error', (error: NodeJS.ErrnoException) => answer({ ok: false, error: error.code ?? error.message }))
    // A tunnel takes the local connection before it has a channel. If the channel then fails, the
    // socket is dropped without data, which ends here unless an error came first.
    socket.on('close', () => answer({ ok: false, error: 'empty_response', bytes: 0 }))
  })
}

// ---- Forwards ---------------------------------------------------------------------------------------------------

/** A blank one must not reach the listener, which would take it for all addresses of this machine. */
const hostOf = (host: unknown) => trimmed(host) || LOOPBACK

export function createPortForwardManager({ log }: { log: (line: string) => void }) {
  const forwards = new Map<string, PortForward>()
  // Counted up only when a forward is complete, and not used again after a removal.
  let lastId = 0

  async function addForward(session: ForwardingSession, spec: ForwardSpec): Promise<ForwardRow> {
    session.assertConnected()
    const client = session.getClient()
    const [localHost, remoteHost] = [hostOf(spec.localHost), hostOf(spec.remoteHost)]
    const remotePort = Number(spec.remotePort)
    if (!remotePort) throw codedError('INVALID_PORT_FORWARD', 'remotePort 必填')

    // The connection can be lost while the listener is still starting. There is no forward to
    // remove yet, so onDisconnect leaves a mark that is checked after the wait.
    let dead = false
    let forward: PortForward | null = null
    const health = { channelErrors: 0, lastChannelError: '' }
    const listener = await createSshTunnel(client, {
      localHost,
      localPort: Number(spec.localPort) || 0,
      remoteHost,
      remotePort,
      isConnected: () => session.status().connected,
      onDisconnect() {
        dead = true
        if (forward && forwards.delete(forward.id)) log(`SSH 端口转发已失效并移除 ${describe(forward)}`)
      },
      onChannelError({ message }) {
        health.channelErrors++
        health.lastChannelError = message
        if (health.channelErrors === 1) log(`SSH 端口转发通道失败 → ${remoteHost}:${remotePort}：${message}`) // browsers retry
      },
    })
    // Nothing is awaited between this check and the entry in the map, so a loss can't slip in
    // between; a later one finds the forward and removes it.
    if (dead) {
      await closeSshTunnel(listener)
      throw codedError('SSH_NOT_CONNECTED', 'SSH 连接在建立转发过程中断开')
    }
    const address = listener.address()
    // For a requested port 0 only the listener knows the real one, say 51234, and that is what the
    // row has to show.
    const localPort = typeof address === 'object' && address ? address.port : Number(spec.localPort)
    const hostKey = String(spec.hostKey ?? '')
    // The health object is the one that onChannelError writes to, so getForward reads the current
    // counts.
    forward = { id: String(++lastId), localHost, localPort, remoteHost, remotePort, hostKey, listener, health }
    forwards.set(forward.id, forward)
    log(`SSH 端口转发 ${describe(forward)}`)
    return rowOf(forward)
  }

  function findLive(hostKey: string, remoteHost: string, remotePort: number): PortForward | null {
    for (const forward of forwards.values()) {
      if (forward.hostKey !== hostKey || forward.remoteHost !== remoteHost || forward.remotePort !== remotePort)
        continue
      if (forward.listener.listening) return forward
      forwards.delete(forward.id)
      log(`SSH 端口转发 ${describe(forward)} 已失效，将重建`)
    }
    return null
  }

  async function removeForward(id: string | number) {
    const forward = forwards.get(String(id))
    if (!forward) return { ok: false as const, error: '转发不存在' }
    // The forward stays listed until its listener is closed or the wait is over; during that time
    // it shows as not alive.
    await closeSshTunnel(forward.listener)
    forwards.delete(forward.id)
    return { ok: true as const, id: forward.id }
  }

  return {
    addForward,

    /** Keeps the remote port number on this machine where it can, so that absolute addresses in a page go on working. */
    async findOrAddForward(session: ForwardingSession, spec: ForwardSpec): Promise<FoundForward> {
      const found = findLive(String(spec.hostKey ?? ''), hostOf(spec.remoteHost), Number(spec.remotePort))
      if (found) return { ...rowOf(found), reused: true }
      // For remote port 3000 and no local wish, 3000 is tried here first. If it is taken, the
      // system picks a port, and the row says so with localPortFallback and the reason.
      const preferredPort = Number(spec.localPort) || Number(spec.remotePort)
      let preferredError: NodeJS.ErrnoException
      try {
        return { ...(await addForward(session, { ...spec, localPort: preferredPort })), reused: false }
      } catch (error) {
        preferredError = error as NodeJS.ErrnoException
        // A lost connection or an invalid spec would fail the same way on another port.
        if (!LOCAL_BIND_ERROR_CODES.includes(preferredError.code)) throw error
      }
      const { message: preferredLocalPortError, code: preferredCode } = preferredError
      try {
        const row = await addForward(session, { ...spec, localPort: 0 })
        return { ...row, reused: false, localPortFallback: true, preferredLocalPortError }
      } catch (cause) {
        // When both tries fail, the message names both reasons, and the code is that of the second
        // where it has one.
        const { message, code } = cause as NodeJS.ErrnoException
        const text = `${message}（本机 ${preferredPort} 也不可用：${preferredLocalPortError}）`
        throw codedError(code ?? preferredCode!, text, { cause })
      }
    },

    /** With the health of its channels. */
    getForward(id: string | number) {
      const forward = forwards.get(String(id))
      if (!forward) return null
      return { ...rowOf(forward), alive: forward.listener.listening, ...forward.health }
    },

    removeForward,

    async removeOfHost(hostKey: string): Promise<void> {
      // The copy fixes the list before the first wait: a forward added while the others are
      // closing is left alone.
      for (const forward of [...forwards.values()]) if (forward.hostKey === hostKey) await removeForward(forward.id)
    },

    listForwards: () =>
      [...forwards.values()].map((forward) => ({ ...rowOf(forward), alive: forward.listener.listening })),

    probeHttp: probeForwardedHttp,
  }
}

function rowOf({ id, localHost, localPort, remoteHost, remotePort, hostKey }: PortForward): ForwardRow {
  return { id, localHost, localPort, remoteHost, remotePort, hostKey }
}

const describe = ({ id, localHost, localPort, remoteHost, remotePort }: ForwardRow) =>
  `#${id} ${localHost}:${localPort} → ${remoteHost}:${remotePort}`

/**
 * For the callbacks of whoever opened the tunnel: they run inside event handlers, where a throw
 * would skip the clean-up that follows, such as destroying the socket after a failed channel.
 */
function quietly(report: () => void) {
  try {
    report()
  } catch {
    // A failing listener must not break the tunnel.
  }
}
