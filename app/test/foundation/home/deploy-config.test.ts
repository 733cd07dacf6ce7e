/*
 * Checks the order of the settings layers: built-in defaults, then the user's file in the home
 * directory, then the local file in the repository root, then environment variables. The single
 * test goes through them in sequence, so files and stubbed variables of one step still count in
 * the next.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { writeJsonFile } from '../../../src/foundation/base/json-file.ts'
import { BUILTIN_DEFAULTS, getDeployConfig } from '../../../src/foundation/home/deploy-config.ts'
import { onFileMistake } from '../../../src/foundation/home/hand-written-file.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'

test('later layers win, and the record is read once', () => {
  const userFile = join(tempHome(), '.zolvar', 'deploy.json')
  const repoRoot = tempDir()
  const localFile = join(repoRoot, 'deploy.local.json')
  // A variable of blanks counts as unset, so the defaults come through whatever the machine's own
  // environment holds.
  for (const name of ['SERVER_URL', 'UPDATE_URL', 'UPDATE_URL_FALLBACK']) vi.stubEnv(name, ' ')
  const read = () => getDeployConfig({ repoRoot, reload: true })
  expect(read()).toEqual(BUILTIN_DEFAULTS)

  writeJsonFile(userFile, { monitor: { serverUrl: 'http://user' }, updates: { fallbackUrl: null } })
  writeJsonFile(localFile, { monitor: { serverUrl: 'http://local' }, more: [1] })
  const config = read()
  // Sections merge key by key: the user's null replaces the default fallback, while primaryUrl,
  // which neither file names, survives.
  expect(config).toEqual({
    monitor: { serverUrl: 'http://local' },
    updates: { primaryUrl: BUILTIN_DEFAULTS.updates.primaryUrl, fallbackUrl: null },
    more: [1],
  })
  vi.stubEnv('SERVER_URL', ' http://env ')
  // Without reload the same object comes back although SERVER_URL has changed. The next read with
  // reload takes the new value and trims it.
  expect(getDeployConfig({ repoRoot })).toBe(config)
  expect(read().monitor.serverUrl).toBe('http://env')

  writeFileSync(userFile, 'no JSON')
  writeJsonFile(localFile, { monitor: null, updates: 'off' })
  expect(read()).toMatchObject({ monitor: { serverUrl: 'http://env' }, updates: {} })

  // Whoever wrote the file is told what was wrong, once.
  const mistakes: string[] = []
  onFileMistake((mistake) => mistakes.push(mistake))
  for (let reads = 0; reads < 2; reads++) read()
  expect(mistakes).toEqual([expect.stringMatching(/deploy\.json：没有生效：.*JSON/)])
})
