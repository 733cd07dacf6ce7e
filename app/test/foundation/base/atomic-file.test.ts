import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { atomicCopyFileSync, atomicWriteFileSync } from '../../../src/foundation/base/atomic-file.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('replaces a file whole, with its mode, in a folder that it makes', () => {
  const file = join(tempDir(), 'new', 'a.json')
  atomicWriteFileSync(file, 'one', { mode: 0o644 })
  atomicWriteFileSync(file, 'two', { mode: 0o600 })
  expect(readFileSync(file, 'utf8')).toBe('two')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  const copy = join(tempDir(), 'copy')
  atomicCopyFileSync(copy, file)
  expect(readFileSync(copy, 'utf8')).toBe('two')
})

test('a failure leaves the old file and nothing else', () => {
  const dir = tempDir()
  mkdirSync(join(dir, 'folder'))
  writeFileSync(join(dir, 'old'), 'old')
  expect(() => atomicWriteFileSync(join(dir, 'folder'), 'x')).toThrow(/EISDIR|ENOTEMPTY|EEXIST|EPERM/)
  expect(() => atomicCopyFileSync(join(dir, 'old'), join(dir, 'missing'))).toThrow(/ENOENT/)
  expect(readFileSync(join(dir, 'old'), 'utf8')).toBe('old')
  expect(readdirSync(dir).sort()).toEqual(['folder', 'old'])
})

test('a killed writer leaves the old or the new content', async () => {
  const file = join(tempDir(), 'state.json')
  const script = `
    const { atomicWriteFileSync } = await import(${JSON.stringify(join(import.meta.dirname, '../../../src/foundation/base/atomic-file.ts'))})
    for (let i = 0; ; i++) atomicWriteFileSync(${JSON.stringify(file)}, JSON.stringify({ i, text: 'x'.repeat(2_000_000) }))`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: 'inherit' })
  const ended = once(child, 'exit')
  while (!existsSync(file)) await new Promise((next) => setTimeout(next, 5))
  await new Promise((next) => setTimeout(next, 30))
  child.kill('SIGKILL')
  await ended
  expect(JSON.parse(readFileSync(file, 'utf8')).text).toHaveLength(2_000_000)
})
