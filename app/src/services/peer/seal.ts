// Ids are announced to the whole network, and anybody can claim one. An allowed peer is therefore known by its key: what
// two such peers tell each other is sealed, so that nobody else can have written it or can read it.
import {
  createCipheriv,
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from 'node:crypto'
import { parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'

const CIPHER = 'aes-256-gcm'
const IV_BYTES = 12
const TAG_BYTES = 16

export type Sealer = ReturnType<typeof createSealer>

export const newPrivateKey = () =>
  String(generateKeyPairSync('x25519').privateKey.export({ type: 'pkcs8', format: 'pem' }))

/** What this machine seals with, and the keys of those whom the user has allowed. */
export interface PeerKeys {
  /** Absent where its file can't be had: then nothing is sealed, as by an earlier version. */
  sealer?: Sealer
  /** Empty until the peer has shown one. */
  knownKey(peerId: string): string
  /** The first that an allowed peer shows is its key from then on. */
  learnKey(peerId: string, key: string): void
}

export const messagePurpose = (challenge: string) => `message ${challenge}`
export const receiptPurpose = (challenge: string, envId: string) => `receipt ${challenge} ${envId}`

/** The purpose is part of the seal: a text can't be sent again, or back, as something else. */
export function createSealer(privateKeyText: string) {
  const privateKey = createPrivateKey(privateKeyText)

  function secretWith(peerKey: string, purpose: string) {
    const publicKey = createPublicKey({ key: Buffer.from(peerKey, 'base64url'), type: 'spki', format: 'der' })
    return Buffer.from(hkdfSync('sha256', diffieHellman({ privateKey, publicKey }), '', purpose, 32))
  }

  return {
    /** For the peers. */
    key: createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64url'),

    seal(peerKey: string, purpose: string, value: object) {
      const iv = randomBytes(IV_BYTES)
      const cipher = createCipheriv(CIPHER, secretWith(peerKey, purpose), iv, { authTagLength: TAG_BYTES })
      const text = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final()])
      return Buffer.concat([iv, cipher.getAuthTag(), text]).toString('base64')
    },

    /** Undefined when the owner of the key has not sealed it, for this machine and this purpose. */
    open(peerKey: string, purpose: string, sealed: string): unknown {
      try {
        const bytes = Buffer.from(sealed, 'base64')
        const cipher = createDecipheriv(CIPHER, secretWith(peerKey, purpose), bytes.subarray(0, IV_BYTES), {
          authTagLength: TAG_BYTES,
        })
        cipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
        const text = Buffer.concat([cipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)), cipher.final()])
        return parseJsonOrUndefined(String(text))
      } catch {
        return undefined
      }
    },
  }
}
