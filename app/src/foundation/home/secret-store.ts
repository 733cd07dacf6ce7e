// One credentials file: its secrets are encrypted, it is private to the user, and a damaged one is never overwritten.

import { chmodSync, existsSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../base/atomic-file.ts'
import { codedError } from '../base/coded-error.ts'
import { readJsonFile } from '../base/json-file.ts'
import { isRecord, messageOf } from '../base/unknown-value.ts'
import { damagedCopyPath } from './damaged-file.ts'

/** The desktop shell's encryption of small secrets, or the headless program's key file. */
export interface SecretEncryptor {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(bytes: Buffer): string
}

export interface SecretStoreOptions {
  userDataPath?: string
  fileName: string
  encryptor?: SecretEncryptor | null
  log?: (line: string) => void
  /** The file's name in messages. */
  label?: string
  encryptUnavailableMessage?: string
  /** What reading does with a file that does not parse. */
  onCorrupt?: 'empty' | 'throw'
  corruptCode?: string
}

export interface SecretStoreHealth {
  filePath: string
  corrupt: boolean
  message: string
}

const PRIVATE = 0o600

export function createSecretStore({
  userDataPath = '',
  fileName,
  encryptor,
  log = () => {},
  label = fileName,
  encryptUnavailableMessage = `当前系统无法加密存储凭据（${label}）`,
  onCorrupt = 'empty',
  corruptCode = 'SECRET_STORE_CORRUPT',
}: SecretStoreOptions) {
  const filePath = join(userDataPath, fileName)
  // Tells a later start and other processes that the file was found damaged.
  const markerPath = `${filePath}.corrupt.json`
  let damage: { message: string; at: number } | null = null

  const canEncrypt = () => encryptor?.isEncryptionAvailable() === true

  /** Base64 text of the encrypted secret; there is no plain form to fall back to. */
  function encryptSecret(text: string | null | undefined): string {
    if (!text) return ''
    if (!encryptor || !canEncrypt()) {
      throw codedError('CREDENTIALS_ENCRYPT_UNAVAILABLE', encryptUnavailableMessage)
    }
    return Buffer.from(encryptor.encryptString(String(text))).toString('base64')
  }

  /** Empty when the secret cannot be read: the owner then asks for it again. */
  function decryptSecret(encoded: string | null | undefined): string {
    if (!encoded || !encryptor || !canEncrypt()) return ''
    try {
      return encryptor.decryptString(Buffer.from(encoded, 'base64'))
    } catch (error) {
      log(`[${label}] 已保存的密文无法解密（当前加密密钥与写入时不同），需要重新填写：${messageOf(error)}`)
      return ''
    }
  }

  function readJson(): object | null {
    const file = load()
    if (!file.parseError) {
      clearDamage()
      return typeof file.value === 'object' ? (file.value as object | null) : null
    }
    const message = recordDamage(file.parseError)
    if (onCorrupt === 'throw') {
      log(`[${label}] ${message}`)
      throw codedError(corruptCode, message)
    }
    log(`[${label}] ${message}——本次按空处理；在设置页重新填写前不会再写入该文件`)
    return null
  }

  function load(): { value?: unknown; parseError?: unknown } {
    let text: string
    try {
      text = readFileSync(filePath, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { value: null }
      throw error
    }
    try {
      return { value: JSON.parse(text) }
    } catch (parseError) {
      return { parseError }
    }
  }

  function recordDamage(parseError: unknown) {
    const message = `${label} 解析失败（${filePath}）：${messageOf(parseError)}`
    damage = { message, at: Date.now() }
    try {
      atomicWriteFileSync(markerPath, JSON.stringify(damage, null, 2), { mode: PRIVATE })
    } catch (error) {
      log(`[${label}] 无法写入损坏标记 ${markerPath}（下次启动要重新读到坏文件才知道）：${messageOf(error)}`)
    }
    return message
  }

  function clearDamage() {
    damage = null
    try {
      if (existsSync(markerPath)) rmSync(markerPath, { force: true })
    } catch {
      // It stays until the directory can be written; the next save that finds a sound file tries again.
    }
  }

  function takeOverMarker() {
    if (damage) return
    const marker = readJsonFile(markerPath)
    if (!isRecord(marker)) return
    damage = { message: String(marker.message || `${label} 已损坏（${filePath}）`), at: Number(marker.at) || 0 }
  }

  function writeJson(data: object) {
    takeOverMarker()
    const file = load()
    // Damage that nobody has read yet counts too: this save would be its end.
    if (file.parseError && !damage) recordDamage(file.parseError)
    if (damage && typeof file.value === 'object' && file.value !== null) clearDamage() // repaired from outside
    if (damage) {
      const message = `${label} 已损坏（${filePath}）：为免覆盖其余条目，本次保存被拒绝。请先在设置页「备份并重建」，再重新填写。`
      throw codedError('SECRET_STORE_CORRUPT', message)
    }
    atomicWriteFileSync(filePath, JSON.stringify(data, null, 2), { mode: PRIVATE })
    try {
      chmodSync(filePath, PRIVATE)
    } catch {
      // The platform has no such modes.
    }
  }

  /** Needs no earlier read: a file that a former run found damaged is known from the start. */
  function getHealth(): SecretStoreHealth {
    takeOverMarker()
    return { filePath, corrupt: damage !== null, message: damage?.message ?? '' }
  }

  /** Moves the file aside; its ciphertexts may still be rescued by hand. */
  function resetCorruptFile(): { moved: boolean; backupPath: string } {
    if (!existsSync(filePath)) {
      clearDamage()
      return { moved: false, backupPath: '' }
    }
    const backupPath = damagedCopyPath(filePath)
    renameSync(filePath, backupPath)
    clearDamage()
    log(`[${label}] 损坏的文件已备份为 ${backupPath}，将按空态重建`)
    return { moved: true, backupPath }
  }

  return { filePath, canEncrypt, encryptSecret, decryptSecret, readJson, writeJson, getHealth, resetCorruptFile }
}
