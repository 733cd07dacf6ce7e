import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readJsonFile, writeJsonFile } from '../../../src/foundation/base/json-file.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('reads what it wrote, and the fallback for everything that is no JSON', () => {
  const file = join(tempDir(), 'new', 'cache.json')
  expect(readJsonFile(file)).toBeNull()
  writeJsonFile(file, { a: [1] })
  expect(readFileSync(file, 'utf8')).toBe('{\n  "a": [\n    1\n  ]\n}')
  expect(readJsonFile(file)).toEqual({ a: [1] })
  writeFileSync(file, '\uFEFF{"a":2}')
  expect(readJsonFile(file)).toEqual({ a: 2 })
  writeFileSync(file, '{"a":2} trailing')
  expect(readJsonFile(file, 'nothing')).toBe('nothing')

  const withoutHandles = () => {
    throw Object.assign(new Error('too many open files'), { code: 'EMFILE' })
  }
  expect(() => readJsonFile(file, 'nothing', withoutHandles), 'that says nothing about the file').toThrow(
    'too many open files',
  )
})
