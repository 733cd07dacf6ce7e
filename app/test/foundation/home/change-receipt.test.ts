import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import {
  changeReceipt,
  fingerprintJson,
  fingerprintText,
  recordSelfChange,
  selfChangesPath,
} from '../../../src/foundation/home/change-receipt.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test('a receipt is on disk when it is returned, with fingerprints in place of contents', () => {
  const userData = tempDir()
  const receipt = changeReceipt(userData, {
    target: ' skill:notes ',
    before: fingerprintText('旧𝄞'),
    after: fingerprintText(''),
    verifyWith: 'plan_list',
  })
  expect(receipt).toEqual({
    target: 'skill:notes',
    before: { hash: expect.stringMatching(/^[0-9a-f]{12}$/), chars: 3 },
    after: { hash: 'da39a3ee5e6b', chars: 0 },
    effectiveFrom: 'immediate',
    verifyWith: 'plan_list',
    at: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
  })
  const text = readFileSync(selfChangesPath(userData), 'utf8')
  expect(text).toMatch(/^\{"ts":\d+,"target":"skill:notes","before":.*\}\n$/)
  expect(JSON.parse(text)).toMatchObject(receipt!)
})

test('what cannot be recorded changes nothing for the tool', () => {
  const userData = tempDir()
  expect(changeReceipt(userData, { target: '  ' })).toBeNull()
  expect(existsSync(selfChangesPath(userData))).toBe(false)
  const receipt = changeReceipt('', { target: 'plan:1' })
  expect(receipt).toMatchObject({ target: 'plan:1', before: null, after: null })
  mkdirSync(selfChangesPath(userData))
  expect([recordSelfChange(userData, receipt), recordSelfChange(userData, null)]).toEqual([false, false])

  const circle: { self?: object } = {}
  circle.self = circle
  expect([fingerprintJson(circle), fingerprintText(null)]).toEqual([null, null])
  expect(fingerprintJson(undefined)).toEqual(fingerprintText('null'))
})
