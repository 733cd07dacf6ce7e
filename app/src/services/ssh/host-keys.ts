// The host keys that the user trusts: one pinned key for each address and port, whatever alias leads there.

import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { isRecord } from '../../foundation/base/unknown-value.ts'

export interface HostKeyCheckDeps {
  /** Without it nothing is pinned, and every key is an unknown one. */
  userDataPath?: string
  log: (line: string) => void
}

export interface HostKeyTrust {
  /** The user trusts the host key that was reported last. */
  acceptNewHostKey?: boolean
  /** Nobody is at it: a changed key can't be trusted, and a login that the host has refused is not sent again. */
  unattended?: boolean
}

export const KNOWN_HOSTS_FILE = 'ssh-known-hosts.json'

/** Also reads fingerprints with colons, capitals or a leading "SHA256:". */
function normalizeFingerprint(value: unknown): string {
  const text = Buffer.isBuffer(value) ? value.toString('hex') : String(value ?? '')
  return text
    .trim()
    .replace(/^SHA256:/i, '')
    .replaceAll(':', '')
    .toLowerCase()
}

/** As every SSH tool shows it. What is pinned is the whole key, or its digest. */
function shownFingerprint(pinned: string): string {
  if (!/^([\da-f]{2})+$/.test(pinned)) return pinned
  const bytes = Buffer.from(pinned, 'hex')
  const digest = bytes.length > 32 ? createHash('sha256').update(bytes).digest() : bytes
  return `SHA256:${digest.toString('base64').replace(/=+$/, '')}`
}

export function createHostKeyCheck({ userDataPath, log }: HostKeyCheckDeps) {
  const file = userDataPath ? join(userDataPath, KNOWN_HOSTS_FILE) : null
  // The key that the user was last asked about: only this one can be accepted.
  let reported: { entry: string; fingerprint: string } | null = null

  function readPinned(): Record<string, unknown> {
    const data = file ? readJsonFile(file) : null
    return isRecord(data) ? data : {}
  }

  function pin(entry: string, fingerprint: string) {
    if (!file || !fingerprint) return
    const pinned = readPinned()
    if (pinned[entry] === fingerprint) return
    try {
      atomicWriteFileSync(file, JSON.stringify({ ...pinned, [entry]: fingerprint }, null, 2))
    } catch (error) {
      log(`ssh known_hosts save: ${(error as Error).message}`)
    }
  }

  /** Null when the key is the pinned one, or the one that the user has just accepted. */
  return function verifyHost(hostname: string, port: number, key: Buffer, trust: HostKeyTrust): Error | null {
    const entry = `${hostname}:${port}`
    const fingerprint = normalizeFingerprint(key)
    const saved = normalizeFingerprint(readPinned()[entry])
    if (saved !== fingerprint) {
      const accepted = trust.acceptNewHostKey === true && !(saved && trust.unattended)
      const trusted = accepted && reported?.entry === entry && reported.fingerprint === fingerprint
      if (!trusted) {
        reported = { entry, fingerprint }
        const error = saved
          ? codedError('SSH_HOST_KEY_MISMATCH', 'SSH 主机密钥已变更，请确认服务器身份后重连', {
              savedFingerprint: shownFingerprint(saved),
            })
          : codedError('SSH_HOST_KEY_UNKNOWN', '首次连接该 SSH 主机，请确认主机指纹')
        return Object.assign(error, { fingerprint: shownFingerprint(fingerprint), host: hostname, port })
      }
      reported = null
    }
    pin(entry, fingerprint)
    return null
  }
}
