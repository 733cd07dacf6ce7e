/*
 * Checks the raw log of LLM calls, which an environment variable switches on, and the accumulator
 * that keeps a long answer within bounds. Records go through a buffered rotating log, so the test
 * has to flush before it reads the file. Both parts clip text in the middle and state how many
 * characters are gone.
 */
import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, test, vi } from 'vitest'
import {
  captureLlmRaw,
  createRawAccumulator,
  llmRawTapFile,
  MAX_CAPTURE_CHARS,
  safeUrl,
} from '../../../src/foundation/llm/llm-raw-tap.ts'
import { flushLog } from '../../../src/foundation/logs/rotating-log.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

test.each([undefined, '', '  ', 'OFF', 'False', '0'])('capture is off for %j', (value) => {
  vi.stubEnv('ZOLVAR_LLM_RAW_LOG', value)
  expect(llmRawTapFile()).toBe('')
  expect(captureLlmRaw({ raw: 'x' })).toBe(false)
})

test('writes readable records without secrets, clipped in the middle', () => {
  const file = join(tempDir(), 'raw.log')
  vi.stubEnv('ZOLVAR_LLM_RAW_LOG', relative(process.cwd(), file))
  expect(captureLlmRaw({ raw: 'a'.repeat(MAX_CAPTURE_CHARS), url: 'https://u:p@host:1/v1/chat?key=SECRET#f' })).toBe(
    true,
  )
  // One character over the limit: a single one is left out of the middle and the final b survives.
  expect(
    captureLlmRaw({ raw: `${'a'.repeat(MAX_CAPTURE_CHARS)}b`, mode: 'stream', tag: { runId: 'r' }, note: 'n' }),
  ).toBe(true)
  flushLog(file)
  const text = readFileSync(file, 'utf8').replace(/a{1000,}/g, 'A')
  expect(text.replace(/RAW \S+Z/g, 'RAW T')).toBe(`
===== LLM RAW T =====
mode: unknown
url: https://host:1/v1/chat
tag: {}
rawChars: ${MAX_CAPTURE_CHARS} truncated: false
--- raw ---
A
--- end ---

===== LLM RAW T =====
mode: stream
url: 
tag: {"runId":"r"}
rawChars: ${MAX_CAPTURE_CHARS + 1} truncated: true
note: n
--- raw ---
A
…（中段省略 1 字符）…
Ab
--- end ---
`)
})

test('a URL that does not parse loses its query too', () => {
  expect(safeUrl('/v1/chat?key=SECRET')).toBe('/v1/chat')
})

test('the accumulator keeps both ends and counts what it left out', () => {
  const collected = createRawAccumulator(2000)
  collected.push('h'.repeat(1000))
  collected.push('m'.repeat(1500))
  // The limit of 2000 is not applied at once: 2500 characters are still held whole, and the next
  // one triggers the cut to 1000 at each end, which drops 2501 - 2000 = 501.
  expect(collected.text()).toHaveLength(2500)
  collected.push('t')
  expect(collected.text()).toBe(`${'h'.repeat(1000)}\n…（中段省略 501 字符）…\n${'m'.repeat(999)}t`)
  collected.push('e'.repeat(1000))
  expect(collected.text()).toBe(`${'h'.repeat(1000)}\n…（中段省略 1501 字符）…\n${'e'.repeat(1000)}`)
  expect(collected.droppedChars()).toBe(1501)

  const smallest = createRawAccumulator(10)
  // A limit of 10 is raised, since 1280 characters still fit.
  smallest.push('x'.repeat(1280))
  expect(smallest.droppedChars()).toBe(0)
})
