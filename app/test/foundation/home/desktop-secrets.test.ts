// In processes of their own: the key ring's library reads the environment by itself.

import { execFileSync, spawnSync } from 'node:child_process'
import { globSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import { withoutPeers } from '../../fixtures/desktop/without-peers.ts'
import { startBusSession, xSessionAvailable } from '../../fixtures/desktop/x-session.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const MODULE = join(APP_ROOT, 'src/foundation/home/desktop-secrets.ts')

function createUser() {
  const home = tempDir()
  const userData = join(home, 'data')
  withoutPeers(userData)
  const bare = { HOME: home, ZOLVAR_USER_DATA: userData, DBUS_SESSION_BUS_ADDRESS: `unix:path=${home}/none` }

  function withSecrets(expression: string, env?: NodeJS.ProcessEnv) {
    const script = `const log = { info() {}, warn() {} }
      require(${JSON.stringify(MODULE)}).openDesktopSecrets({ userData: process.env.ZOLVAR_USER_DATA, log }).${expression}`
    return execFileSync(process.execPath, ['-p', script], { env: { ...bare, ...env }, encoding: 'utf8' }).trim()
  }
  const headlessLog = () =>
    String(spawnSync(process.execPath, [join(APP_ROOT, 'src/headless/main.ts'), 'self-test'], { env: bare }).stderr)
  const keyFiles = () => globSync('.local/**/secret.key', { cwd: home }).map((name) => join(home, name))
  return { home, withSecrets, headlessLog, keyFiles }
}

test('without a key ring the key is made once, in a private file, and a headless run finds it', () => {
  const { withSecrets, headlessLog, keyFiles } = createUser()
  expect(headlessLog()).toContain('未配置 ZOLVAR_SECRET_KEY_FILE')
  expect(keyFiles()).toEqual([])

  const sealed = withSecrets(`encryptString('sk-密钥').toString('base64')`)
  expect(withSecrets(`decryptString('${sealed}')`)).toBe('sk-密钥')
  expect(keyFiles().map((file) => statSync(file).mode & 0o777)).toEqual([0o600])
  expect(headlessLog()).not.toContain('未配置 ZOLVAR_SECRET_KEY_FILE')
})

test.skipIf(!xSessionAvailable)('a key ring keeps the key, and no second one is made while it is away', async () => {
  const { home, withSecrets, keyFiles } = createUser()
  const session = await startBusSession(home)
  onTestFinished(session[Symbol.asyncDispose])
  await session.startKeyRing()

  const sealed = withSecrets(`encryptString('sk-密钥').toString('base64')`, session.env)
  expect(withSecrets('isEncryptionAvailable()')).toBe('false')
  expect(withSecrets(`decryptString('${sealed}')`, session.env)).toBe('sk-密钥')
  expect(keyFiles()).toEqual([])
})
