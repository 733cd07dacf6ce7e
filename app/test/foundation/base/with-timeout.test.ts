import { expect, test } from 'vitest'
import { withTimeout } from '../../../src/foundation/base/with-timeout.ts'

const never = () => new Promise<string>(() => {})
const failing = () => Promise.reject(new Error('own failure'))

test('passes on what comes in time', async () => {
  expect(await withTimeout('plain', 1000)).toBe('plain')
  expect(await withTimeout(Promise.resolve(5), 0)).toBe(5)
  await expect(withTimeout(failing(), 1000)).rejects.toThrow('own failure')
  await expect(withTimeout(failing(), 0)).rejects.toThrow('own failure')
  expect(await withTimeout(failing(), 1000, { mode: 'null' })).toBeNull()
  expect(await withTimeout(failing(), 0, { mode: 'null' })).toBeNull()
  expect(await withTimeout(Promise.resolve('late'), 1e12)).toBe('late')
})

test('ends the wait with an error or null', async () => {
  await expect(withTimeout(never(), '20')).rejects.toThrow('等待超时（20ms）')
  const options = { message: (ms: number) => `gave up after ${ms}`, code: 'TOO_LATE' }
  await expect(withTimeout(never(), 20, options)).rejects.toMatchObject({
    message: 'gave up after 20',
    code: 'TOO_LATE',
  })
  expect(await withTimeout(never(), 20, { mode: 'null' })).toBeNull()
})
