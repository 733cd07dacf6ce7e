/*
 * Checks which messages the headless logger writes and in what form, and that a stream which fails
 * does no harm. The first test stays in process, with a collecting stream; the second also starts
 * a real process whose standard error loses its reader.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createLogger, normalizeLevel } from '../../src/headless/log.ts'

/**
 * The clock stands at 42 ms after the epoch, so whole lines can be compared.
 */
function capture(level?: unknown) {
  const lines: string[] = []
  const log = createLogger({ level, stream: { write: (text) => lines.push(text) }, now: () => new Date(42) })
  return { log, lines }
}

test('writes the levels that are wanted, one line a message', () => {
  const { log, lines } = capture(' WARN ')
  log('dropped')
  log.info('dropped')
  log.debug('dropped')
  log.warn(5)
  log.error()
  expect(lines).toEqual([
    '[zolvar-headless] 1970-01-01T00:00:00.042Z WARN 5\n',
    '[zolvar-headless] 1970-01-01T00:00:00.042Z ERROR \n',
  ])
  const all = capture('debug')
  all.log('hi')
  expect(all.lines).toEqual(['[zolvar-headless] 1970-01-01T00:00:00.042Z INFO hi\n'])
  expect([all.log.level, all.log.isDebug()]).toEqual(['debug', true])
  // 'toString' is inherited by plain objects, so a bare lookup in a table of levels would find a
  // function instead of falling back to 'info'.
  expect([normalizeLevel('toString'), normalizeLevel(undefined)]).toEqual(['info', 'info'])
})

test('never throws, and a closed pipe does not end the process', () => {
  const broken = {
    write() {
      throw new Error('full')
    },
  }
  expect(() => createLogger({ stream: broken }).error('x')).not.toThrow()
  const script = `
    const { createLogger } = await import(${JSON.stringify(join(import.meta.dirname, '../../src/headless/log.ts'))})
    const log = createLogger()
    for (let i = 0; i < 5; i++) { log('line'); await new Promise((next) => setTimeout(next, 20)) }
    console.log('alive')`
  // head leaves after one byte, so later lines meet a pipe without a reader; the 20 ms pauses give
  // it time to go.
  const shell = `"${process.execPath}" --input-type=module -e "$SCRIPT" 2> >(exec head -c 1 >/dev/null)`
  const run = spawnSync('bash', ['-c', shell], { env: { ...process.env, SCRIPT: script }, encoding: 'utf8' })
  expect(run.stdout).toBe('alive\n')
})
