/*
 * Checks the log writer that gathers text in memory, appends it in the background and rotates
 * files by size. A path keeps its writer until it is closed, and the module functions that flush,
 * truncate and close find it by that path. Order and completeness are the point: forced writes,
 * truncation and process exit must all reckon with a background write that is still on its way.
 */
import { spawnSync } from 'node:child_process'
import { pbkdf2 } from 'node:crypto'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { closeLog, flushLog, getRotatingLog, truncateLog } from '../../../src/foundation/logs/rotating-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { waitFor } from '../../fixtures/waiting.ts'

const read = (file: string) => readFileSync(file, 'utf8')

test('collects lines and appends them in order', async () => {
  const file = join(tempDir(), 'new', 'a.log')
  const log = getRotatingLog(file, { flushIntervalMs: 5 })!
  log.write('')
  log.write('1\n')
  log.write('2\n')
  expect(existsSync(file)).toBe(false)
  await waitFor(() => expect(read(file)).toBe('1\n2\n'))
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777, 'for its owner only').toBe(0o600)

  for (let i = 0; i < 8; i++) pbkdf2('', '', 20_000, 64, 'sha512', () => {}) // keeps the threads that write files busy
  log.write('3\n')
  log.flush() // still on its way when the next lines are forced out
  log.write('4\n')
  // The forced flush must put 3 before 4 although the background write of 3 may not have finished.
  expect(flushLog(file)).toBe(true)
  expect(read(file)).toBe('1\n2\n3\n4\n')
  expect(getRotatingLog(file, { maxBytes: 5000 })).toBe(log)
  expect(closeLog(file)).toBe(true)
  log.write('after the end')
  expect(flushLog(file)).toBe(false)
  // 8 is the length of the four lines on disk, so the text written after closing is gone, and the
  // new writer takes the new limit.
  expect(getRotatingLog(file, { maxBytes: 5000 })!.stats()).toMatchObject({ size: 8, maxBytes: 5000, pendingChars: 0 })
  expect(getRotatingLog('')).toBeNull()
})

test('a file above its limit becomes the first backup', () => {
  const file = join(tempDir(), 'a.log')
  const log = getRotatingLog(file, { maxBytes: 10, backups: 3 })! // 1024 is the least
  const add = (text: string) => {
    log.write(text)
    log.flushSync()
  }
  writeFileSync(`${file}.1`, 'b1')
  writeFileSync(`${file}.2`, 'b2')
  writeFileSync(`${file}.3`, 'b3')
  add('x'.repeat(1024))
  add('y')
  // The limit is tested before a write against the size so far: 1024 is not above 1024, so y still
  // goes in, and only z finds 1025 and starts a new file.
  expect(log.stats().size).toBe(1025)
  add('z')
  expect([read(file), read(`${file}.1`).length, read(`${file}.2`), read(`${file}.3`)]).toEqual(['z', 1025, 'b1', 'b2'])
})

test('memory stays bounded: the newest text is kept', () => {
  const file = join(tempDir(), 'a.log')
  const log = getRotatingLog(file)!
  log.write('old'.padEnd(300 * 1024, '.'))
  // 300 KiB are 307,200 characters; 262,144 stay and 45,056 are dropped from the front.
  expect(log.stats()).toMatchObject({ pendingChars: 256 * 1024, droppedChars: 45_056 })
  for (let i = 0; i < 10; i++) log.write(`${i}`.repeat(100 * 1024))
  log.flushSync()
  expect(read(file)).toBe('7'.repeat(56 * 1024) + '8'.repeat(100 * 1024) + '9'.repeat(100 * 1024))
})

test('emptied lines do not come back', async () => {
  const file = join(tempDir(), 'a.log')
  const log = getRotatingLog(file, { flushIntervalMs: 0 })!
  log.write('in flight\n')
  log.write('pending\n')
  expect(truncateLog(file)).toBe(true)
  // Gives a late background write time to land, which would show as text in the emptied file.
  await new Promise((next) => setTimeout(next, 20))
  expect(read(file)).toBe('')
  expect(truncateLog(join(file, 'below-a-file'))).toBe(false)
  expect(() => getRotatingLog(join(file, 'below-a-file'), { flushIntervalMs: 0 })!.write('lost')).not.toThrow()
})

test('everything written is there after the process has ended', () => {
  const file = join(tempDir(), 'a.log')
  // The child exits with its worker threads busy, so the first line can still be in flight and the
  // second in memory; both have to be written on the way out.
  const script = `
    import { pbkdf2 } from 'node:crypto'
    const { getRotatingLog } = await import(${JSON.stringify(join(import.meta.dirname, '../../../src/foundation/logs/rotating-log.ts'))})
    const log = getRotatingLog(${JSON.stringify(file)})
    for (let i = 0; i < 8; i++) pbkdf2('', '', 20_000, 64, 'sha512', () => {})
    log.write('in flight\\n')
    log.flush()
    log.write('pending\\n')
    process.exit()`
  spawnSync(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' })
  expect(read(file)).toBe('in flight\npending\n')
})
