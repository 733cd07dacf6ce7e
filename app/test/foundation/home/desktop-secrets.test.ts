// In processes of their own: the key ring's library reads the environment by itself.

import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { withoutPeers } from '../../fixtures/desktop/without-peers.ts'
import { startBusSession, xSessionAvailable } from '../../fixtures/desktop/x-session.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const MODULE = join(APP_ROOT, 'src/foundation/home/desktop-secrets.ts')

/**
 * Sets up a throwaway home and returns helpers that each start Node processes against it. Nothing
 * stays in memory between two calls, so a value can be decrypted later only if its key was kept
 * outside the process.
 */
function createUser() {
  const home = tempDir()
  const userData = join(home, 'data')
  withoutPeers(userData)
  // The bus address names a socket that is not there, so a key ring on the machine running the
  // tests is not reached unless a test passes the env of its own session.
  const bare = { HOME: home, ZOLVAR_USER_DATA: userData, DBUS_SESSION_BUS_ADDRESS: `unix:path=${home}/none` }

  const open = `const log = { info() {}, warn() {} }
    const secrets = require(${JSON.stringify(MODULE)}).openDesktopSecrets({ userData: process.env.ZOLVAR_USER_DATA, log });`
  // With -p Node prints the value of the expression, so results arrive as text: a boolean becomes
  // 'false', and encrypted bytes have to be turned into base64 first.
  const withSecrets = (expression: string, env?: NodeJS.ProcessEnv) =>
    execFileSync(process.execPath, ['-p', `${open} secrets.${expression}`], {
      env: { ...bare, ...env },
      encoding: 'utf8',
    }).trim()
  /** Prints whether there is a key, each time that this changes, and ends once there is one. */
  function watchKey(env: NodeJS.ProcessEnv) {
    // The argument of process.exit is evaluated first, so true is printed before the process ends.
    const script = `${open} console.log(secrets.isEncryptionAvailable())
      setInterval(() => secrets.isEncryptionAvailable() && process.exit(console.log(true)), 50)`
    return spawn(process.execPath, ['-e', script], { env: { ...bare, ...env } })
  }
  // Unlike execFileSync, spawnSync does not throw when the program exits with an error, and it
  // hands over stderr, where the message is expected.
  const headlessLog = () =>
    String(spawnSync(process.execPath, [join(APP_ROOT, 'src/headless/main.ts'), 'self-test'], { env: bare }).stderr)
  const keyFiles = () => globSync('.local/**/secret.key', { cwd: home }).map((name) => join(home, name))
  return { home, withSecrets, watchKey, headlessLog, keyFiles }
}

test('without a key ring the key is made once, in a private file, and a headless run finds it', () => {
  const { withSecrets, headlessLog, keyFiles } = createUser()
  expect(headlessLog()).toContain('未配置 ZOLVAR_SECRET_KEY_FILE')
  // The headless run only looks for a key; it must not make one.
  expect(keyFiles()).toEqual([])

  const sealed = withSecrets(`encryptString('sk-密钥').toString('base64')`)
  expect(withSecrets(`decryptString('${sealed}')`)).toBe('sk-密钥')
  // Two processes have run by now and there is one file, so the second used the key of the first.
  // The mask leaves just the permission bits.
  expect(keyFiles().map((file) => statSync(file).mode & 0o777)).toEqual([0o600])
  expect(headlessLog()).not.toContain('未配置 ZOLVAR_SECRET_KEY_FILE')
})

test.skipIf(!xSessionAvailable)('a key ring keeps the key, and no second one is made while it is away', async () => {
  const { home, withSecrets, watchKey, keyFiles } = createUser()
  const session = await startBusSession(home)
  onTestFinished(session[Symbol.asyncDispose])
  await session.startKeyRing()

  const sealed = withSecrets(`encryptString('sk-密钥').toString('base64')`, session.env)
  // This process gets the unreachable bus address, and must report no encryption instead of
  // falling back to a key file.
  expect(withSecrets('isEncryptionAvailable()')).toBe('false')
  expect(withSecrets(`decryptString('${sealed}')`, session.env)).toBe('sk-密钥')
  expect(keyFiles()).toEqual([])

  // At the next login the program comes before the key ring.
  await session[Symbol.asyncDispose]()
  const next = await startBusSession(home, { startsServices: false })
  onTestFinished(next[Symbol.asyncDispose])
  const program = watchKey(next.env)
  onTestFinished(() => void program.kill())
  // The program prints at its start and then only when the key appears, so two successive chunks
  // of output show both states of one running process.
  expect(String((await once(program.stdout, 'data'))[0])).toBe('false\n')
  await next.startKeyRing()
  expect(String((await once(program.stdout, 'data'))[0])).toBe('true\n')
})
