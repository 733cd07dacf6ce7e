import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { APP_ROOT } from '../../src/foundation/base/app-root.ts'
import { claimSingleInstance } from '../../src/main/single-instance.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { waitFor } from '../fixtures/waiting.ts'

function launch(userData: string) {
  const onSecondLaunch = vi.fn()
  const log = { info() {}, warn() {} }
  return { onSecondLaunch, role: claimSingleInstance({ userData, log, onSecondLaunch, isEnding: () => false }) }
}

test.for([
  ['a short path', 'data'],
  ['a path too long for a socket', '很长'.repeat(30)],
])('of two launches at once one stays, and hears of the other: %s', async ([, name]) => {
  const userData = join(tempDir(), name!)
  mkdirSync(userData)
  const [first, second] = [launch(userData), launch(userData)]
  expect([await first.role, await second.role].sort()).toEqual(['duplicate', 'primary'])
  const primary = (await first.role) === 'primary' ? first : second
  expect(await launch(userData).role).toBe('duplicate')
  await waitFor(() => expect(primary.onSecondLaunch).toHaveBeenCalledTimes(2))
  expect(await launch(tempDir()).role).toBe('primary')
})

test('the socket of a killed instance keeps nobody out, and lets only one in', async () => {
  const userData = tempDir()
  const socket = join(userData, 'instance.sock')
  const script = `net.createServer().listen(process.argv[1], () => process.kill(process.pid, 'SIGKILL'))`
  spawnSync(process.execPath, ['-e', script, socket])
  expect(existsSync(socket)).toBe(true)
  const roles = await Promise.all([launch(userData).role, launch(userData).role])
  expect(roles.sort()).toEqual(['duplicate', 'primary'])
})

test('a launch waits for an instance that is ending, and takes its place', async () => {
  const userData = tempDir()
  const module = join(APP_ROOT, 'src/main/single-instance.ts')
  const script = `const { claimSingleInstance } = await import(${JSON.stringify(module)})
    const log = { info() {}, warn() {} }
    await claimSingleInstance({ userData: ${JSON.stringify(userData)}, log, onSecondLaunch() {}, isEnding: () => true })
    console.log('up')
    process.stdin.resume().on('end', () => process.exit())`
  const ending = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['pipe', 'pipe', 'inherit'] })
  await once(ending.stdout, 'data')
  const next = launch(userData)
  const soon = new Promise((resolve) => setTimeout(resolve, 1000, 'waits'))
  expect(await Promise.race([next.role, soon])).toBe('waits')
  ending.stdin.end()
  expect(await next.role).toBe('primary')
})
