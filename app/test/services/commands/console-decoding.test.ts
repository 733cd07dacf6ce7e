/*
 * Checks how console output that mixes UTF-8 and GBK becomes text, both in one piece and as a
 * stream. The encoding is settled line by line. A stream decoder holds back a character cut at the
 * end of a chunk and joins it to the next chunk, so chunks must arrive in order and every stream
 * needs a decoder of its own.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { APP_ROOT } from '../../../src/foundation/base/app-root.ts'
import {
  createOutputStreamDecoder,
  decodeConsoleBytes,
  gbkIncompleteTailLen,
  utf8IncompleteTailLen,
} from '../../../src/services/commands/console-decoding.ts'

const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : Buffer.from(part))))
const ZHONG = [0xd6, 0xd0] // 中 in GBK
const WEN = [0xce, 0xc4] // 文

// Each chunk has its expected text at the same index. In the second case D6 D0 CE gives 中 and
// keeps CE, which then joins C4 to make 文.
for (const [why, chunks, texts] of [
  ['a UTF-8 character cut after its first byte', [bytes('a', [0xe4]), bytes([0xb8, 0xad], 'b')], ['a', '中b']],
  ['a GBK character cut in half', [bytes(ZHONG, [0xce]), bytes([0xc4], 'x')], ['中', '文x']],
  ['UTF-8 again after a complete GBK character', [bytes(ZHONG, 'a'), bytes('中')], ['中a', '中']],
  ['each line by itself', [bytes('中\n', ZHONG, '\n文\n', [0xe6]), bytes([0x96, 0x87])], ['中\n中\n文\n', '文']],
  ['a GBK character cut in the last line', [bytes('中\n', ZHONG, [0xce]), bytes([0xc4], '\n文')], ['中\n中', '文\n文']],
  ['an empty chunk keeps what is carried', [bytes([0xe4, 0xb8]), bytes(), bytes([0xad])], ['', '', '中']],
  ['a byte order mark is text', [bytes([0xef, 0xbb, 0xbf], 'a')], ['\ufeffa']],
] as const)
  test(`stream: ${why}`, () => {
    const decode = createOutputStreamDecoder()
    expect(chunks.map((chunk) => decode(chunk))).toEqual(texts)
  })

// Cut characters at either end are dropped, not shown as damage: B8 AD is the rest of 中 without
// its E4. But 81 40 is a full GBK pair, although dropping 81 would leave valid UTF-8.
for (const [why, input, text] of [
  ['UTF-8', bytes('中文'), '中文'],
  ['GBK', bytes(ZHONG, WEN), '中文'],
  ['a start inside a UTF-8 character', bytes([0xb8, 0xad], '文'), '文'],
  ['GBK bytes that look like such a start', bytes([0x81, 0x40], 'a'), '丂a'],
  ['lines of both, cut at both ends', bytes([0xad], '文\n', ZHONG, '\n中文', [0xe4, 0xb8]), '文\n中\n中文'],
  ['nothing', bytes(), ''],
] as const)
  test(`whole: ${why}`, () => expect(decodeConsoleBytes(input)).toBe(text))

// FC 6C in Müller and F6 DF in Größe are also valid GBK pairs, so the bytes alone cannot decide
// and the system's language has to. The cut after three bytes leaves F6 at the end of a chunk.
test('on a German system the names of a table that Excel has saved come out whole', () => {
  const module = join(APP_ROOT, 'src/services/commands/console-decoding.ts')
  const script = `import(${JSON.stringify(pathToFileURL(module))}).then(({ decodeConsoleBytes, createOutputStreamDecoder }) => {
    const [name, size] = ['Müller', 'Größe'].map((word) => Buffer.from(word, 'latin1'))
    const decode = createOutputStreamDecoder()
    console.log(decodeConsoleBytes(name), decode(size.subarray(0, 3)) + decode(size.subarray(3)))
  })`
  // The locale is set for a child process because Node takes its default locale from the
  // environment at startup.
  const env = { ...process.env, LC_ALL: 'de_DE.UTF-8' }
  expect(execFileSync(process.execPath, ['-e', script], { env, encoding: 'utf8' })).toBe('Müller Größe\n')
})

test('cut characters at the end are found', () => {
  expect(
    [[0xf0, 0x9f, 0x98], [0xf0, 0x9f, 0x98, 0x80], [0x41], []].map((b) => utf8IncompleteTailLen(bytes(b))),
  ).toEqual([3, 0, 0, 0])
  // A last byte of 81 is not enough to tell: after another 81 it completes a pair and gives 0,
  // after the ASCII byte 41 it opens one and gives 1.
  expect([[0x81], [0x81, 0x81], [0x41, 0x81], [0x41]].map((b) => gbkIncompleteTailLen(bytes(b)))).toEqual([1, 0, 1, 0])
})
