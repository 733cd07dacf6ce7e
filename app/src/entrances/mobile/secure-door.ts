// The bridge's port takes https too: browsers lend their microphone and camera to no other page. Nobody vouches for the
// certificate, so the browser warns its user. Some forget after a week what he has answered, and a page that is still open then can't connect.
import { X509Certificate } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Server } from 'node:http'
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import type { SecureContext } from 'node:tls'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { lanHosts } from '../../services/net/lan-addresses.ts'
import { awaitFirstByte, certificateFor, newPrivateKey } from '../../services/net/own-tls.ts'

/** Some phones take none that lasts longer than 825 days. */
const VALID_MS = 800 * 24 * 60 * 60 * 1000

const withCertificate = (pem: string) =>
  process.getBuiltinModule('node:tls').createSecureContext({ key: pem, cert: pem }) // no program waits for it at its start

/** Null where there is none, it is damaged, or its time is over. */
function keptContext(file: string) {
  try {
    const pem = readFileSync(file, 'utf8')
    return new X509Certificate(pem).validToDate > new Date() ? withCertificate(pem) : null
  } catch {
    return null
  }
}

async function newContext(file: string, log: (line: string) => void) {
  const key = newPrivateKey()
  const certificate = await certificateFor(key, {
    name: 'CN=Zolvar Agent',
    notBefore: new Date(),
    notAfter: new Date(Date.now() + VALID_MS),
    hosts: [...lanHosts(), 'localhost'], // past an empty list, some browsers let nobody go on
  })
  try {
    atomicWriteFileSync(file, key + certificate, { mode: 0o600 })
  } catch (error) {
    log(`mobile certificate error: ${messageOf(error)}`) // after the next start, the browser warns again
  }
  return withCertificate(key + certificate)
}

/** Answers what finds the connection that carries a decrypted one. */
export function takeTlsToo(server: Server, file: string, log: (line: string) => void) {
  const [serveHttp] = server.listeners('connection') // its own, which knows no TLS
  const carriers = new WeakMap<Duplex, Socket>()
  let secureContext: Promise<SecureContext> | undefined

  async function decrypt(socket: Socket) {
    secureContext ??= (async () => keptContext(file) ?? newContext(file, log))()
    const options = { isServer: true, server, secureContext: await secureContext }
    if (socket.destroyed) return
    const { TLSSocket } = process.getBuiltinModule('node:tls')
    const stream = new TLSSocket(socket, options).on('error', () => socket.destroy())
    carriers.set(stream, socket)
    serveHttp!.call(server, stream)
  }

  server.removeAllListeners('connection')
  server.on('connection', (socket) =>
    awaitFirstByte(socket, (isTls) => (isTls ? void decrypt(socket) : serveHttp!.call(server, socket))),
  )
  return (stream: Duplex) => carriers.get(stream) ?? stream
}
