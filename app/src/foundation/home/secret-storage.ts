// Encrypts small secrets under one key, and keeps that key in a file.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { chmodSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { codedError } from '../base/coded-error.ts'

export const KEY_LEN = 32
const VERSION = 1

// A container is: version (1 byte), IV (12), authentication tag (16), ciphertext.
const CIPHER = 'aes-256-gcm'
const IV_END = 13
const HEADER_LEN = 29
const UNAVAILABLE =
  '当前系统无法加密存储凭据（headless 缺少 ZOLVAR_SECRET_KEY_FILE：请先运行 `zolvar-headless gen-key --out /etc/zolvar/secret.key` 并把它写进服务环境）'

type Log = (line: string) => void

const loadedKeyFiles = new Set<string>()

/** Those that this process was given, wherever it learnt of them. */
export const keyFilesInUse = () => [...loadedKeyFiles]

/** The key is read once. */
export function createSecretStorage({ keyFile, log }: { keyFile?: string; log?: Log }) {
  const key = loadKey(keyFile, log)
  return createEncryptor(() => key)
}

export function createEncryptor(getKey: () => Buffer | null) {
  function requireKey() {
    const key = getKey()
    if (!key) throw codedError('ENCRYPT_UNAVAILABLE', UNAVAILABLE)
    return key
  }

  function encryptString(text: string): Buffer {
    const secret = requireKey()
    const iv = randomBytes(IV_END - 1)
    const cipher = createCipheriv(CIPHER, secret, iv)
    const ciphertext = Buffer.concat([cipher.update(String(text), 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(VERSION), iv, cipher.getAuthTag(), ciphertext])
  }

  /** Takes a container's bytes or their Base64 text. */
  function decryptString(input?: Uint8Array | string): string {
    const secret = requireKey()
    const bytes = typeof input === 'string' ? Buffer.from(input, 'base64') : Buffer.from(input ?? [])
    if (bytes.length < HEADER_LEN) throw new Error('密文长度不合法')
    if (bytes[0] !== VERSION) throw new Error(`不支持的密文版本：${bytes[0]}`)
    const decipher = createDecipheriv(CIPHER, secret, bytes.subarray(1, IV_END))
    decipher.setAuthTag(bytes.subarray(IV_END, HEADER_LEN))
    return Buffer.concat([decipher.update(bytes.subarray(HEADER_LEN)), decipher.final()]).toString('utf8')
  }

  return { isEncryptionAvailable: () => getKey() !== null, encryptString, decryptString }
}

/** Accepts 64 hexadecimal digits or 32 raw bytes. Nothing is derived from a file of another size. */
export function loadKey(keyFile?: string, log?: Log): Buffer | null {
  const file = keyFile?.trim()
  if (!file) return null
  loadedKeyFiles.add(resolve(file))
  let content: Buffer
  try {
    content = readFileSync(file)
  } catch (error) {
    log?.(`凭据密钥文件读不到（${file}）：${(error as Error).message}`)
    return null
  }
  const text = content.toString('utf8').trim()
  if (/^[0-9a-f]{64}$/i.test(text)) return Buffer.from(text, 'hex')
  if (content.length === KEY_LEN) return content
  log?.(`凭据密钥必须是 32 字节或 64 位 hex（当前 ${content.length} 字节）：${file}`)
  return null
}

/** Refuses to replace a file: every secret stored under the old key would be lost with it. */
export function generateKeyFile(keyFile?: string): string {
  const wanted = keyFile?.trim()
  if (!wanted) throw new Error('gen-key 需要 --out <文件路径>')
  const file = resolve(wanted)
  mkdirSync(dirname(file), { recursive: true })
  try {
    writeFileSync(file, randomBytes(KEY_LEN), { mode: 0o600, flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    const message = `文件已存在，未覆盖：${file}（换掉密钥后，用旧密钥保存的凭据将无法解密）`
    throw codedError('EEXIST', message, { cause: error })
  }
  try {
    chmodSync(file, 0o600)
  } catch {
    // The platform has no such modes.
  }
  return file
}
