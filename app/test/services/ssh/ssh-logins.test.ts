/*
 * Checks the store that keeps SSH logins in a JSON file, with their secrets encrypted. `openStore`
 * builds one on a folder with a simple reversible cipher, and the tests look at the result both
 * through the store and in the file itself. The order of saves matters, since the newest login is
 * the one found for a host. Rows that do not fit are read with care, and a damaged file is kept
 * until it is reset.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createSshCredentialsStore } from '../../../src/services/ssh/ssh-logins.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

function openStore({ available = true, userDataPath = tempDir() } = {}) {
  const encryptor = {
    isEncryptionAvailable: () => available,
    // XOR with the same byte undoes itself, so one step serves both directions while the file
    // still differs from the plain text.
    encryptString: (text: string) => Buffer.from(text).map((byte) => byte ^ 0x5a),
    decryptString: (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString(),
  }
  const file = join(userDataPath, 'ssh-profiles.json')
  return { store: createSshCredentialsStore({ encryptor, userDataPath }), userDataPath, file }
}
const codeOf = (action: () => unknown) => {
  try {
    action()
  } catch (error) {
    return (error as { code?: string }).code
  }
}
const alice = { host: ' web ', username: ' alice ', authType: 'password', password: 'hers', remember: true }

test('a login that is remembered is found again, and its secret is never in plain', () => {
  const { store, file } = openStore()
  // With the clock fixed both logins are equally old, so the later row wins; the save of `alice`
  // after the restore is newer and takes over.
  const now = vi.spyOn(Date, 'now').mockReturnValue(1)
  store.saveProfile(alice)
  store.saveProfile({ ...alice, username: 'bob', authType: 'key', passphrase: 'his', privateKeyPath: '/k' })
  now.mockRestore()
  expect(readFileSync(file, 'utf8')).not.toMatch(/hers|his/)
  expect(store.getProfile('web', 22, 'bob')).toEqual({
    authType: 'key',
    privateKeyPath: '/k',
    remember: true,
    hasSecret: true,
  })
  const secrets = { username: 'alice', authType: 'password', password: 'hers', privateKeyPath: '', passphrase: '' }
  expect(store.loadConnectSecrets('web', undefined, 'alice')).toEqual(secrets)
  expect(store.findSavedProfileForHost('web')).toMatchObject({ username: 'bob', passphrase: 'his' }) // later in the file
  store.saveProfile(alice)
  expect(store.findSavedProfileForHost('web')).toEqual(secrets)
  expect(store.findSavedProfileForHost('web', 2200)).toBeNull()

  const before = readFileSync(file, 'utf8')
  // None of these three calls may touch the file: not wishing to remember does not delete the
  // saved row, and a key login without a key path is turned down even though it carries a
  // password.
  store.saveProfile({ ...alice, remember: false, password: 'other' })
  expect(codeOf(() => store.saveProfile({ ...alice, authType: 'key' }))).toBe('CREDENTIALS_EMPTY')
  store.clearProfile('web', 22, 'nobody')
  expect(readFileSync(file, 'utf8')).toBe(before)
  store.clearProfile('web', 22, 'alice')
  expect(store.getProfile('web', 22, 'alice')).toBeNull()

  const keyOnly = openStore({ available: false }).store // there is no secret to encrypt
  keyOnly.saveProfile({ ...alice, authType: 'key', password: undefined, privateKeyPath: '/k' })
  expect(keyOnly.loadConnectSecrets('web', 22, 'alice')).toMatchObject({ privateKeyPath: '/k', passphrase: '' })
})

test('rows of other hands: no wish to remember, missing fields, a kind nobody knows', () => {
  const { store, file } = openStore()
  // The first row carries no wish to be remembered and is passed over. The second has an unknown
  // kind, which is read as a password login with empty secrets.
  const rows = {
    'a:22:x': { authType: 'password' },
    'b:2200:y': { remember: true, authType: 'agent', secretEnc: 'eA==' },
  }
  writeFileSync(file, JSON.stringify(rows))
  expect([store.getProfile('a', 22, 'x'), store.findSavedProfileForHost('a')]).toEqual([null, null])
  const nothing = { authType: 'password', password: '', passphrase: '' }
  expect(store.findSavedProfileForHost('b', 2200)).toMatchObject(nothing)
  expect(store.loadConnectSecrets('b', 2200, 'y')).toMatchObject({ ...nothing, username: 'y' })
})

test('without encryption nothing is saved or read, and a damaged file is not overwritten', () => {
  const { store, file, userDataPath } = openStore()
  store.saveProfile(alice)
  // A second store on the same folder: the login is still found, only without its secret.
  const { store: locked } = openStore({ available: false, userDataPath })
  expect(locked.getProfile('web', 22, 'alice')).toMatchObject({ hasSecret: false })
  expect(locked.loadConnectSecrets('web', 22, 'alice')).toMatchObject({ password: '' })
  expect(codeOf(() => locked.saveProfile(alice))).toBe('CREDENTIALS_ENCRYPT_UNAVAILABLE')

  // The JSON breaks off in the middle. Reading finds no login, but a save would wipe out what is
  // left, so it is refused until `resetStore` has put the content into a backup.
  writeFileSync(file, '{"web:22:al')
  expect(store.getProfile('web', 22, 'alice')).toBeNull()
  expect(store.readStoreHealth()).toMatchObject({ corrupt: true })
  expect(codeOf(() => store.saveProfile(alice))).toBe('SECRET_STORE_CORRUPT')
  const { backupPath } = store.resetStore()
  store.saveProfile(alice)
  expect(readFileSync(backupPath, 'utf8')).toBe('{"web:22:al')
})
