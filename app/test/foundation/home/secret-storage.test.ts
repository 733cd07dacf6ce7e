/*
 * Checks the key file and the encryption built on it. A key is generated or loaded, a storage made
 * from it turns text into a container of bytes, and the container opens again only when it is
 * unaltered. Without a usable key, loading gives null and the storage refuses to work.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createSecretStorage, generateKeyFile, loadKey } from '../../../src/foundation/home/secret-storage.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a generated key encrypts, and nothing altered is ever read', () => {
  const keyFile = generateKeyFile(join(tempDir(), 'etc', 'secret.key'))
  expect(statSync(keyFile).mode & 0o777).toBe(0o600)
  const storage = createSecretStorage({ keyFile: ` ${keyFile} ` })
  expect(storage.isEncryptionAvailable()).toBe(true)

  const container = storage.encryptString('口令')
  // Equal texts give different containers, so stored values do not show which secrets are the
  // same.
  expect(container).not.toEqual(storage.encryptString('口令'))
  expect(storage.decryptString(container)).toBe('口令')
  expect(storage.decryptString(container.toString('base64'))).toBe('口令')
  // An empty text still takes 29 bytes, the fixed cost of a container.
  expect(storage.encryptString('')).toHaveLength(29)
  expect(storage.decryptString(storage.encryptString(''))).toBe('')

  for (const place of [1, 13, 29]) {
    const altered = Buffer.from(container)
    // Flips a single bit in a copy, so the next round starts from the good container again.
    altered[place]! ^= 1
    expect(() => storage.decryptString(altered)).toThrow()
  }
  // The first byte is read as the version, so putting a 7 in front is enough to be refused.
  expect(() => storage.decryptString(Buffer.concat([Buffer.of(7), container]))).toThrow('不支持的密文版本：7')
  expect(() => storage.decryptString('')).toThrow('密文长度不合法')

  const key = readFileSync(keyFile)
  // Replacing an existing key would make everything encrypted with it unreadable.
  expect(() => generateKeyFile(keyFile)).toThrow('未覆盖')
  expect(readFileSync(keyFile)).toEqual(key)
  expect(() => generateKeyFile(' ')).toThrow('gen-key 需要 --out <文件路径>')
})

test('takes a key of 64 digits or 32 bytes and no other', () => {
  const file = join(tempDir(), 'key')
  const lines: string[] = []
  const load = (content: string) => {
    writeFileSync(file, content)
    return loadKey(file, (line) => lines.push(line))
  }
  expect(load(`${'AB'.repeat(32)}\n`)).toEqual(Buffer.alloc(32, 0xab))
  // These 32 characters are also valid hex, for 16 bytes, but a length of 32 makes them the key
  // itself.
  expect(load('ab'.repeat(16))).toEqual(Buffer.from('ab'.repeat(16)))
  expect(lines).toEqual([])
  expect(load('x'.repeat(33))).toBeNull()
  expect(lines).toEqual([`凭据密钥必须是 32 字节或 64 位 hex（当前 33 字节）：${file}`])
  // A path below a regular file cannot be read; the result is null and a logged line, not an
  // exception.
  expect(loadKey(join(file, 'missing'), (line) => lines.push(line))).toBeNull()
  expect(lines[1]).toContain('凭据密钥文件读不到')

  const without = createSecretStorage({})
  expect(without.isEncryptionAvailable()).toBe(false)
  expect(() => without.encryptString('x')).toThrow(expect.objectContaining({ code: 'ENCRYPT_UNAVAILABLE' }))
  expect(() => without.decryptString('x')).toThrow(expect.objectContaining({ code: 'ENCRYPT_UNAVAILABLE' }))
})
