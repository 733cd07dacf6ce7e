// The key by which this machine is known to the others, and how TLS proves who has one. There are no authorities: whoever
// accepts a certificate compares its key with the id that it expects.
import { createHash, createPrivateKey, createPublicKey, type KeyObject } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import type { TLSSocket } from 'node:tls'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { withFileLock } from '../../foundation/base/file-lock.ts'
import { certificateFor, newPrivateKey } from '../net/own-tls.ts'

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
  const pem = readFileSync(file, 'utf8')
  try {
    return createPrivateKey(pem).asymmetricKeyType === 'ec' ? pem : null
  } catch {
    return null
  }
}

/** TLS wants one. It says nothing but the key, and never ends. */
const NOTHING_BUT_THE_KEY = { name: 'CN=peer', notBefore: new Date(0), notAfter: new Date('9999-12-31T23:59:59Z') }

/** `beforeFirst` runs once, whichever program makes the key. */
export function loadPeerKey(file: string, beforeFirst: () => void) {
  const write = (pem: string) => atomicWriteFileSync(file, pem, { mode: 0o600 })

  function makeKey() {
    beforeFirst()
    const pem = newPrivateKey()
    write(pem)
    return pem
  }
  let pem = readKey(file) ?? withFileLock(`${file}.lock`, () => readKey(file) ?? makeKey())

  return {
    peerId: idOf(createPublicKey(pem)),
    /** For either end of a connection. The certificate is made at the first one, and kept beside the key. */
    async tls() {
      if (!pem.includes('CERTIFICATE')) {
        pem = `${pem}${await certificateFor(pem, NOTHING_BUT_THE_KEY)}\n`
        write(pem)
      }
      return {
        key: pem,
        cert: pem,
        rejectUnauthorized: false, // it is the id that counts
        minVersion: 'TLSv1.3',
        sigalgs: 'ecdsa_secp256r1_sha256',
      } as const
    },
  }
}
