import { expect, test, vi } from 'vitest'
import { createQuitSequence } from '../../src/main/quit.ts'

test('the steps run once and in order, and none that fails or hangs keeps the program from ending', async () => {
  vi.useFakeTimers()
  const seen: unknown[] = []
  const quit = createQuitSequence({ info() {}, warn() {} }, (code) => seen.push(code))
  quit.onStep('ssh', () => seen.push('ssh'))
  quit.onStep('services', () => new Promise(() => seen.push('services')))
  quit.onStep('tray', () => {
    seen.push('tray')
    throw new Error('no bus')
  })
  quit.begin(1)
  quit.begin()
  await vi.runAllTimersAsync()
  expect(seen).toEqual(['tray', 'services', 'ssh', 1])
})
