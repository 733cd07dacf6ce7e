// The key by which this machine is known to the others, and how TLS proves who has one. There are no authorities: whoever
// accepts a certificate compares its key with the id that it expects.
import { createHash, createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject, sign } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type { TLSSocket } from 'node:tls'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { withFileLock } from '../../foundation/base/file-lock.ts'

export type PeerKey = ReturnType<typeof loadPeerKey>

const idOf = (publicKey: KeyObject) =>
  `peer_${createHash('sha256')
    .update(publicKey.export({ type: 'spki', format: 'der' }))
    .digest('hex')
    .slice(0, 32)}`

/** Of the other end, once the handshake is over. Empty when it has shown no certificate. */
export function provedId(socket: TLSSocket) {
  const certificate = socket.getPeerX509Certificate()
  return certificate ? idOf(certificate.publicKey) : ''
}

/** Null for none, and for one of an earlier version, which can't sign. */
function readKey(file: string) {
  if (!existsSync(file)) return null
  const text = readFileSync(file, 'utf8')
  try {
    const key = createPrivateKey(text)
    return key.asymmetricKeyType === 'ec' ? key : null
  } catch {
    return null
  }
}

/** `beforeFirst` runs once, whichever program makes the key. */
export function loadPeerKey(file: string, beforeFirst: () => void) {
  function makeKey() {
    beforeFirst()
    const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' })
    atomicWriteFileSync(file, String(privateKey.export({ type: 'pkcs8', format: 'pem' })), { mode: 0o600 })
    return privateKey
  }
  const key = readKey(file) ?? withFileLock(`${file}.lock`, () => readKey(file) ?? makeKey())
  return {
    peerId: idOf(createPublicKey(key)),
    /** For either end of a connection. */
    tls: {
      key: key.export({ type: 'pkcs8', format: 'pem' }),
      cert: certificateOf(key),
      rejectUnauthorized: false, // it is the id that counts
      minVersion: 'TLSv1.3',
      sigalgs: 'ecdsa_secp256r1_sha256',
    } as const,
  }
}

/** One field of a certificate: its tag, its length and its contents, for which a text stands in hexadecimal digits. */
function der(tag: number, ...contents: (Buffer | string)[]) {
  const body = Buffer.concat(contents.map((part) => (typeof part === 'string' ? Buffer.from(part, 'hex') : part)))
  const { length } = body
  return Buffer.concat([Buffer.from(length < 128 ? [tag, length] : [tag, 0x82, length >> 8, length & 255]), body])
}

/** TLS wants one. It says nothing but the key, and never ends. */
function certificateOf(key: KeyObject) {
  const [INTEGER, BITS, UTF8, TIME, SEQUENCE, SET] = [0x02, 0x03, 0x0c, 0x18, 0x30, 0x31]
  const ecdsaWithSha256 = der(SEQUENCE, '06082a8648ce3d040302')
  const name = der(SEQUENCE, der(SET, der(SEQUENCE, '0603550403', der(UTF8, Buffer.from('peer')))))
  const validity = der(SEQUENCE, ...['20000101000000Z', '99991231235959Z'].map((time) => der(TIME, Buffer.from(time))))
  const publicKey = createPublicKey(key).export({ type: 'spki', format: 'der' })
  const contents = der(SEQUENCE, der(INTEGER, '01'), ecdsaWithSha256, name, validity, name, publicKey)
  const signed = der(SEQUENCE, contents, ecdsaWithSha256, der(BITS, '00', sign('sha256', contents, key)))
  return `-----BEGIN CERTIFICATE-----\n${signed.toString('base64')}\n-----END CERTIFICATE-----\n`
}
