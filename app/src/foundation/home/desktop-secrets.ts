// The key of the desktop's secrets: made once, and kept in the user's key ring, or in a private file where there is none.

import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../base/atomic-file.ts'
import { readJsonFile } from '../base/json-file.ts'
import { fieldsOf, messageOf, textOf } from '../base/unknown-value.ts'
import type { Log } from '../logs/log.ts'
import {
  createEncryptor,
  createSecretStorage,
  generateKeyFile,
  KEY_LEN,
  keyFilesInUse,
  loadKey,
} from './secret-storage.ts'
import type { SecretEncryptor } from './secret-store.ts'
import { USER_DATA_DIR } from './user-data-dir.ts'

/** Says where the key is, so that a key ring that is locked today does not lead to a second key. */
const NOTE_FILE = 'secret-key-place.json'

/** At login the key ring may come after this program. One that is there is not asked twice: it asks the user. */
const ASK_AGAIN_MS = 1000
/** As the two message buses say it. */
const NO_KEY_RING_RE = /not provided by any|not activatable/

export interface SecretsOptions {
  userData: string
  log: Pick<Log, 'info' | 'warn'>
}

/** The key is looked for at first use: a locked key ring asks the user for a password. */
export function openDesktopSecrets(options: SecretsOptions): SecretEncryptor {
  const keyFile = process.env.ZOLVAR_SECRET_KEY_FILE?.trim()
  if (keyFile) return createSecretStorage({ keyFile, log: options.log.warn })
  let key: Buffer | null = null
  let askAgainAt = 0
  let isTold = false
  return createEncryptor(() => {
    if (key || performance.now() < askAgainAt) return key
    askAgainAt = Number.POSITIVE_INFINITY
    try {
      key = findKey(options)
    } catch (error) {
      const reason = messageOf(error)
      if (NO_KEY_RING_RE.test(reason)) askAgainAt = performance.now() + ASK_AGAIN_MS
      if (!isTold) options.log.warn(whyNoKey(reason, options.userData))
      isTold = true
    }
    return key
  })
}

const whyNoKey = (reason: string, userData: string) =>
  `凭据密钥不可用：${reason}（若密钥环不再可用，删除 ${join(userData, NOTE_FILE)} 后重新填写凭据）`

/** Whether the desktop program has stored secrets in this data directory under a key of its own. */
export const hasDesktopKey = (userData: string) => existsSync(join(userData, NOTE_FILE))

/** Every file that may hold a key to the secrets of this data directory, also before the key is first needed. */
export function keyFilesOf(userData: string): string[] {
  const noted = hasDesktopKey(userData) ? textOf(fieldsOf(readJsonFile(join(userData, NOTE_FILE))).keyFile) : ''
  return [...new Set([ownKeyFile(), noted, ...keyFilesInUse()])].filter(Boolean)
}

/** Outside the data directory, so that a copy of that gives no secret away. */
const ownKeyFile = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), USER_DATA_DIR, 'secret.key')

function findKey({ userData, log }: SecretsOptions): Buffer | null {
  const noteFile = join(userData, NOTE_FILE)
  const note = fieldsOf(readJsonFile(noteFile))
  const keyFile = textOf(note.keyFile)
  if (note.keyRing) return keyFromRing()
  if (existsSync(keyFile)) return loadKey(keyFile, log.warn)
  const { key, ...place } = makeKey(log)
  atomicWriteFileSync(noteFile, JSON.stringify(place))
  return key
}

function makeKey(log: SecretsOptions['log']) {
  try {
    return { key: keyFromRing(), keyRing: true }
  } catch {
    const keyFile = ownKeyFile()
    if (!existsSync(keyFile)) generateKeyFile(keyFile)
    log.info(`系统密钥环不可用，凭据改用密钥文件加密：${keyFile}`)
    return { key: loadKey(keyFile, log.warn), keyFile }
  }
}

function keyFromRing(): Buffer {
  const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring')
  // Without the option it falls back to the kernel's key ring, which is empty after a restart.
  const entry = new Entry(USER_DATA_DIR, 'secret-key', { linux: { store: 'secret-service' } })
  const stored = entry.getPassword()
  if (stored) return Buffer.from(stored, 'hex')
  const key = randomBytes(KEY_LEN)
  entry.setPassword(key.toString('hex'))
  return key
}
