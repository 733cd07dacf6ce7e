/*
 * Builds a temporary home that doubles as the workspace, fills it with credential files, ordinary
 * files and symlinks, and runs the gateway's file tools against it by name. openHome() prepares
 * the disk before the gateway exists and returns a call() bound to session 's'. One test names the
 * files directly and expects refusals; the other searches from above and expects them to be left
 * out of matches and counts.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createSecretStorage } from '../../../src/foundation/home/secret-storage.ts'
import { createLocalGateway } from '../../../src/gateway/local-gateway.ts'
import { invokeByName } from '../../../src/gateway/methods.ts'
import { tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

const CREDENTIALS = [
  'data/model-settings.json',
  'data/model-settings.json.corrupt-2026-01-01',
  'data/.model-settings.json.swp',
  'data/.zolvar-atomic-1-2-ab.tmp',
  'data/gateway-token.txt',
  'data/browser/Default/Cookies',
  'dotfiles/logins.json',
  'share/zolvaragent/secret.key',
  'keys/noted.key',
  'keys/given.key',
]
/**
 * Both hold the same text as the credentials, so content can not be what decides. The second even
 * shares a credential file's name, but lies outside the data folder.
 */
const OTHERS = ['data/logs/main.txt', 'project/model-settings.json']

/** The home folder is the workspace, and everything may be read. */
function openHome() {
  const home = tempHome()
  vi.stubEnv('XDG_DATA_HOME', join(home, 'share'))
  writeFiles(home, {
    ...Object.fromEntries([...CREDENTIALS, ...OTHERS].map((name) => [name, 'sk-123\n'])),
    'data/secret-key-place.json': JSON.stringify({ keyFile: join(home, 'keys/noted.key') }),
  })
  // No file written above names keys/given.key; this call is what makes it known as a key file.
  createSecretStorage({ keyFile: join(home, 'keys/given.key') })
  symlinkSync('../dotfiles/logins.json', join(home, 'data/ssh-profiles.json'))
  // project/link/ssh-profiles.json now passes two links, first to data and then to
  // dotfiles/logins.json.
  symlinkSync('../data', join(home, 'project/link'))
  const userDataPath = join(home, 'data')
  const gateway = createLocalGateway({
    userDataPath,
    readableDir: userDataPath,
    sandboxModeOverride: 'danger-full-access',
  })
  gateway.setSessionWorkspaceContext('s', home)
  return {
    home,
    call: (method: string, params: object) => invokeByName(gateway, method, { ...params, sessionId: 's' }),
  }
}

test('no file tool hands out what a file of credentials holds', async () => {
  const { home, call } = openHome()
  const refusal = { code: 'CREDENTIAL_FILE', retryable: false }
  for (const path of [...CREDENTIALS, 'project/link/ssh-profiles.json', `local:${home}/data/gateway-token.txt`]) {
    await expect(call('fs.read_file', { filePath: path }), path).rejects.toMatchObject(refusal)
    await expect(call('fs.grep', { pattern: 'sk', path }), path).rejects.toMatchObject(refusal)
  }
  for (const filePath of OTHERS) expect(await call('fs.read_file', { filePath })).toMatchObject({ data: 'sk-123\n' })

  const filePath = 'data/model-settings.json'
  const edit = { filePath, oldString: 'sk', newString: 'x' }
  // An edit reports the refusal in its result, while reading and searching reject.
  expect(await call('fs.edit_file', edit)).toMatchObject({ ok: false, errorCode: 'CREDENTIAL_FILE' })
  // Replacing the whole file is allowed, but the diff must be null, because it would show the old
  // content.
  expect(await call('fs.write_file', { filePath, data: '{}' })).toMatchObject({ ok: true, diff: null })
})

test.each(['rg', 'js'])('a search from a folder above leaves them out (%s)', async (source) => {
  const { call } = openHome()
  if (source === 'js') vi.stubEnv('PATH', '')
  const grep = (params: object) => call('fs.grep', { pattern: 'sk-1', ...params })
  expect(await grep({})).toMatchObject({ source, matches: OTHERS.map((path) => ({ path })) })
  expect(await grep({ count: true })).toMatchObject({ count: OTHERS.length })
  // Below the link only data/logs/main.txt may count, hence 1.
  if (source === 'rg') expect(await grep({ path: 'project/link', count: true })).toMatchObject({ count: 1 })
})
