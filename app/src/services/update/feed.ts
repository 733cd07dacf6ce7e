// The format of an update feed: a folder with the packages and, for each system, one file that describes the newest.

import { createHash, createPublicKey, type KeyObject, sign, verify } from 'node:crypto'
import { createReadStream, statSync } from 'node:fs'
import { basename } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'

/** `process.platform` and `process.arch`, such as "linux-x64" or "win32-x64". */
export type FeedSystem = `${NodeJS.Platform}-${NodeJS.Architecture}`

export interface FeedEntry {
  system: FeedSystem
  version: string
  /** The package's name in the feed's folder. */
  file: string
  size: number
  /** Hexadecimal, as `sha512sum` prints it. */
  sha512: string
  /** Ed25519 over the other fields, in base64. */
  signature?: string
}

const VERSION = /^\d+(\.\d+)*(-[\w.-]+)?(\+[\w.-]+)?$/
/** It becomes a name on the user's disk. */
const FILE_NAME = /^\w[\w.+~-]*$/
const SHA512 = /^[\da-f]{128}$/

export const feedFileName = (system: FeedSystem) => `latest-${system}.json`

export async function sha512Of(path: string): Promise<string> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

export async function makeFeedEntry(system: FeedSystem, version: string, packagePath: string): Promise<FeedEntry> {
  const { size } = statSync(packagePath)
  return { system, version, file: basename(packagePath), size, sha512: await sha512Of(packagePath) }
}

const signedBytes = ({ system, version, file, size, sha512 }: FeedEntry) =>
  Buffer.from(JSON.stringify(['zolvar-update', system, version, file, size, sha512]))

/** `privateKey` is the PEM text that `openssl genpkey -algorithm ed25519` writes. */
export function signFeedEntry(entry: FeedEntry, privateKey: string | KeyObject): FeedEntry {
  return { ...entry, signature: sign(null, signedBytes(entry), privateKey).toString('base64') }
}

/** The one line that `updates.publicKey` of a deploy file holds: the middle line of the public key's PEM text. */
export function publicKeyLine(privateKey: string | KeyObject): string {
  return createPublicKey(privateKey).export({ type: 'spki', format: 'der' }).toString('base64')
}

export function isSignedBy(entry: FeedEntry, publicKey: string): boolean {
  const key = Buffer.from(publicKey.replace(/-----[^-]+-----/g, ''), 'base64')
  const signature = Buffer.from(entry.signature ?? '', 'base64')
  try {
    return verify(null, signedBytes(entry), { key, type: 'spki', format: 'der' }, signature)
  } catch {
    return false // what is no key has signed nothing
  }
}

export function parseFeedEntry(text: string, system: FeedSystem): FeedEntry {
  const { version, file, size, sha512, signature, ...rest } = fieldsOf(parseJsonOrUndefined(text))
  const isWhole = fits(version, VERSION) && fits(file, FILE_NAME) && fits(sha512, SHA512) && isSize(size)
  if (!isWhole || rest.system !== system) throw codedError('UPDATE_FEED_INVALID', '更新源的描述文件无效')
  return { system, version, file, size, sha512, ...(typeof signature === 'string' && { signature }) }
}

const fits = (value: unknown, form: RegExp): value is string => typeof value === 'string' && form.test(value)
const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0
