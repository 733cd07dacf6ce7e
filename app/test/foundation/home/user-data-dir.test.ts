/*
 * Checks where the program keeps its data and how data from a former directory is taken over. The
 * location is worked out from options alone, so those tests touch no disk. The migration runs on
 * real temporary directories and leaves a marker file in the target that tells where the data came
 * from.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  configure,
  defaultAppDataDir,
  MIGRATION_MARKER,
  migrateLegacyUserData,
  resolveUserDataDir,
} from '../../../src/foundation/home/user-data-dir.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

const linux = { platform: 'linux', homedir: '/home/u' } as const

// The rows rise in precedence: home directory, XDG_CONFIG_HOME, a given appDataDir, overrideDir,
// ZOLVAR_USER_DATA. The last two name the directory itself, so no zolvaragent is appended; a blank
// variable is passed over, and a relative override is trimmed and resolved against the working
// directory.
test.each([
  [{ ...linux, env: {} }, '/home/u/.config/zolvaragent'],
  [{ ...linux, env: { XDG_CONFIG_HOME: '/x' } }, '/x/zolvaragent'],
  [{ ...linux, env: { XDG_CONFIG_HOME: '/x' }, appDataDir: '/given' }, '/given/zolvaragent'],
  [{ ...linux, env: { ZOLVAR_USER_DATA: '  ' }, overrideDir: ' data ' }, resolve('data')],
  [{ ...linux, env: { ZOLVAR_USER_DATA: '/a' }, overrideDir: '/b' }, '/a'],
])('resolves the user-data directory from %o', (options, expected) => {
  expect(resolveUserDataDir(options)).toBe(expected)
})

test('knows the application-data root of each platform', () => {
  expect(defaultAppDataDir({ platform: 'darwin', env: {}, homedir: '/u' })).toBe('/u/Library/Application Support')
  expect(defaultAppDataDir({ platform: 'win32', env: {}, homedir: '/u' })).toBe('/u/AppData/Roaming')
  expect(defaultAppDataDir({ platform: 'win32', env: { APPDATA: '/roam' }, homedir: '/u' })).toBe('/roam')
})

test('copies the former data once, without its sockets, and never merges', async () => {
  const root = tempDir()
  const legacy = join(root, 'tess-moor-agent')
  mkdirSync(join(legacy, 'logs'), { recursive: true })
  writeFileSync(join(legacy, 'logs', 'main.log'), 'old log')
  // A listening server leaves a socket among the files, and Node's recursive copy fails on
  // sockets, so the migration has to cope with it.
  const socket = createServer().listen(join(legacy, 'gateway.sock'))
  onTestFinished(() => {
    socket.close()
  })
  await waitFor(() => expect(existsSync(join(legacy, 'gateway.sock'))).toBe(true))
  // An empty value keeps a setting of the machine from sending configure elsewhere.
  vi.stubEnv('ZOLVAR_USER_DATA', '')

  const target = join(root, 'zolvaragent')
  expect(configure(root)).toBe(target)
  expect(readFileSync(join(target, 'logs', 'main.log'), 'utf8')).toBe('old log')
  expect(readFileSync(join(target, MIGRATION_MARKER), 'utf8')).toMatch(`from:${legacy}:`)
  // The former directory stays where it was, and no half-made copy is left beside the target.
  expect(readdirSync(root).sort()).toEqual(['tess-moor-agent', 'zolvaragent'])

  const present = join(root, 'present')
  mkdirSync(present)
  // The target exists, though empty, so nothing is copied into it and it only gets the marker.
  migrateLegacyUserData(present, legacy)
  expect(readdirSync(present)).toEqual([MIGRATION_MARKER])
  const fresh = join(root, 'fresh')
  migrateLegacyUserData(fresh, join(root, 'never-there'))
  // With no former data the directory is still created. The twelve characters after the T are a
  // time such as 12:34:56.789.
  expect(readFileSync(join(fresh, MIGRATION_MARKER), 'utf8')).toMatch(/^fresh:\d{4}-\d\d-\d\dT[\d:.]{12}Z$/)
})
