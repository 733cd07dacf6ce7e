// What every door for browsers and phones must look after: whose page is asking, and who has stopped reading.
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'

/** The code of a connection that nobody has closed. */
export const LOST_CONNECTION = 1006
export const BACKLOG_MAX_BYTES = 64 * 1024 * 1024

/** Cookies ignore ports, so a page of any other server on this host sends ours along. Programs send no origin. */
export function isOwnOrigin({ headers: { origin, host } }: Pick<IncomingMessage, 'headers'>): boolean {
  if (origin === undefined) return true
  const page = URL.parse(origin)
  return !!page?.host && page.host === URL.parse(`${page.protocol}//${host}`)?.host
}

export function refuseUpgrade(stream: Duplex, status: string) {
  stream.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`, () => stream.destroy())
}

/** Some proxies cut a connection that has been quiet for a minute, as it is while a long command runs. */
export function keepBusy(connection: WebSocket) {
  const timer = setInterval(() => connection.ping(), 25_000).unref()
  connection.once('close', () => clearInterval(timer))
}

/** Dropped on a closed connection. One that has stopped reading is ended, before it fills this process's memory. */
export function sendFrame(connection: WebSocket, frame: object) {
  if (connection.readyState !== connection.OPEN) return
  if (connection.bufferedAmount > BACKLOG_MAX_BYTES) return connection.terminate()
  connection.send(JSON.stringify(frame), () => {}) // a connection that breaks reports its own error
}
