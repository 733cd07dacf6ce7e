/*
 * Checks a JSON file in which secrets are encrypted value by value. A file that cannot be parsed
 * puts the store into a corrupt state, where writes are refused so that the content can still be
 * rescued. Either the file is repaired on disk, or resetCorruptFile moves it to a backup. Opening
 * further stores on the same path stands in for a restart.
 */
import { chmodSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createSecretStorage, generateKeyFile } from '../../../src/foundation/home/secret-storage.ts'
import { createSecretStore, type SecretStoreOptions } from '../../../src/foundation/home/secret-store.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const refused = expect.objectContaining({ code: 'SECRET_STORE_CORRUPT' })

function setUp() {
  const userDataPath = tempDir()
  const file = join(userDataPath, 'creds.json')
  const lines: string[] = []
  // Each call gives a new store on the same file, with one shared list of log lines, so later
  // counts include what earlier stores logged.
  const open = (over: Partial<SecretStoreOptions> = {}) =>
    createSecretStore({ userDataPath, fileName: 'creds.json', log: (line) => lines.push(line), ...over })
  return { userDataPath, file, marker: `${file}.corrupt.json`, lines, open }
}

test('keeps secrets encrypted in a private file', () => {
  const { userDataPath, file, lines, open } = setUp()
  const encryptor = createSecretStorage({ keyFile: generateKeyFile(join(userDataPath, 'key')) })
  const store = open({ encryptor })
  expect(store.readJson()).toBeNull()
  store.writeJson({})
  // Widens the permissions of the existing file, to show that a later write makes it private again
  // and not only the first one.
  chmodSync(file, 0o644)
  store.writeJson({ tokenEnc: store.encryptSecret('hunter2'), noneEnc: store.encryptSecret('') })
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(readFileSync(file, 'utf8')).not.toContain('hunter2')
  const saved = open({ encryptor }).readJson() as { tokenEnc: string; noneEnc: string }
  // An empty secret is stored as an empty string and not encrypted, which is why a store without
  // an encryptor can handle it too.
  expect(saved.noneEnc).toBe('')
  expect(store.decryptSecret(saved.tokenEnc)).toBe('hunter2')

  const otherKey = createSecretStorage({ keyFile: generateKeyFile(join(userDataPath, 'key2')) })
  // A value sealed with another key reads as empty and leaves one log line; the caller gets no
  // exception.
  expect(open({ encryptor: otherKey }).decryptSecret(saved.tokenEnc)).toBe('')
  expect(lines).toHaveLength(1)

  const plain = open()
  expect(plain.canEncrypt()).toBe(false)
  expect([plain.encryptSecret(''), plain.decryptSecret(saved.tokenEnc)]).toEqual(['', ''])
  expect(() => plain.encryptSecret('x')).toThrow(
    expect.objectContaining({
      code: 'CREDENTIALS_ENCRYPT_UNAVAILABLE',
      message: '当前系统无法加密存储凭据（creds.json）',
    }),
  )
  // Still the one line from the wrong key: having no encryptor at all is not logged.
  expect(lines).toHaveLength(1)
})

test('a damaged file is never overwritten, also not after a restart', () => {
  const { file, marker, lines, open } = setUp()
  writeFileSync(file, '{"half":')
  const store = open()
  expect(store.readJson()).toBeNull()
  expect(lines[0]).toContain('本次按空处理')
  expect(store.getHealth()).toMatchObject({ filePath: file, corrupt: true })
  expect(() => store.writeJson({})).toThrow(refused)

  const restarted = open()
  // The damage is reported before anything has been read through the new store.
  expect(restarted.getHealth().corrupt).toBe(true)
  expect(() => restarted.writeJson({})).toThrow(refused)
  expect(readFileSync(file, 'utf8')).toBe('{"half":')

  // Once the file parses again, the next write looks at it afresh, goes through and removes the
  // marker. The older store recovers as well with its next read.
  writeFileSync(file, '{"repaired":1}')
  restarted.writeJson({ next: 2 })
  expect(existsSync(marker)).toBe(false)
  expect(store.readJson()).toEqual({ next: 2 })
  expect(store.getHealth().corrupt).toBe(false)

  writeFileSync(file, 'broken')
  expect(() => open().writeJson({})).toThrow(refused) // before anybody has read it
  // The text null is valid JSON: it reads like a missing file but does not count as damage.
  writeFileSync(file, 'null')
  expect(open().readJson()).toBeNull()
  expect(open().getHealth().corrupt).toBe(false)
  // A marker that cannot be parsed does not make a good file corrupt.
  writeFileSync(marker, 'no JSON')
  expect(open().getHealth().corrupt).toBe(false)
})

test('an owner may have reading fail, and rebuilds through a backup', () => {
  const { userDataPath, file, marker, open } = setUp()
  const store = open({ label: 'channels', onCorrupt: 'throw', corruptCode: 'CHANNEL_STORE_CORRUPT' })
  expect(store.resetCorruptFile()).toEqual({ moved: false, backupPath: '' })
  writeFileSync(file, 'broken')
  expect(() => store.readJson()).toThrow(expect.objectContaining({ code: 'CHANNEL_STORE_CORRUPT' }))
  expect(existsSync(marker)).toBe(true)
  const { moved, backupPath } = store.resetCorruptFile()
  expect(moved).toBe(true)
  expect(readFileSync(backupPath, 'utf8')).toBe('broken')
  // The single entry left is the backup, so both the damaged file and its marker are gone and
  // writing can start afresh.
  expect(readdirSync(userDataPath)).toHaveLength(1)
  store.writeJson({ fresh: true })
  expect(store.readJson()).toEqual({ fresh: true })
})
