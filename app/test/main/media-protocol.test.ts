/*
 * Checks how a `zolvar-media:` address becomes bytes: first the parser of the range header alone,
 * then the handler with a real gateway, then an audio element in the real window. The handler
 * takes the path from the address, depends on the gateway for what may be read, and answers with a
 * status, headers and a body. The files to be served are therefore put into the workspace.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createMediaProtocolHandler, MEDIA_CHUNK_MAX_BYTES, parseByteRange } from '../../src/main/media-protocol.ts'
import { startCoreGateway } from '../fixtures/agent/core-gateway.ts'
import { startDesktop } from '../fixtures/desktop/desktop.ts'
import { tempDir, tempHome } from '../fixtures/files/temp-dir.ts'

const addressOf = (path: string) => `zolvar-media://file?p=${encodeURIComponent(path)}`

// Null means that no range can be taken from the header: `-0` asks for nothing, `9-5` runs
// backwards, and a list of ranges is not accepted.
test.for([
  ['bytes=0-', { start: 0 }],
  [' BYTES=5-5 ', { start: 5, end: 5 }],
  ['bytes=-500', { suffix: 500 }],
  ...[undefined, 'bytes=-0', 'bytes=-', 'bytes=9-5', 'bytes=0-1,5-9', 'bytes= 0-1', 'items=0-1'].map(
    (header) => [header, null] as const,
  ),
] as const)('the range %s', ([header, range]) => expect(parseByteRange(header)).toEqual(range))

test('a file is served in ranges, as far as the gateway allows', async () => {
  tempHome()
  const { gateway } = await startCoreGateway()
  const folder = tempDir()
  await gateway.setWorkspace(folder)
  writeFileSync(join(folder, 'a.MP3'), '0123456789')
  writeFileSync(join(folder, 'empty.wav'), '')
  writeFileSync(join(folder, 'long.bin'), Buffer.alloc(MEDIA_CHUNK_MAX_BYTES + 1))
  const handle = createMediaProtocolHandler({ gateway, log() {} })
  const get = (path: string, range?: string, method = 'GET') => handle({ url: addressOf(path), method, range })

  // A request without a range still gets 206 and its bounds. An end past the file is cut, so
  // `8-99` of ten bytes gives 8-9, while a start at 10 lies behind the last byte and gives 416.
  for (const [path, range, status, served, text] of [
    ['a.MP3', undefined, 206, 'bytes 0-9/10', '0123456789'],
    ['a.MP3', 'bytes=0-0', 206, 'bytes 0-0/10', '0'],
    ['a.MP3', 'bytes=8-99', 206, 'bytes 8-9/10', '89'],
    ['a.MP3', 'bytes=-3', 206, 'bytes 7-9/10', '789'],
    ['a.MP3', 'bytes=10-', 416, 'bytes */10', ''],
    ['empty.wav', undefined, 404, undefined, 'empty or unreadable'],
    ['empty.wav', 'bytes=-10', 416, undefined, 'unknown size'],
    ['missing.wav', undefined, 404, undefined, expect.any(String)],
    [' ', undefined, 400, undefined, 'missing p'],
  ] as const) {
    const { body = '', ...answer } = await get(path, range)
    expect([answer.status, answer.headers['Content-Range'], String(body)], `${path} ${range}`).toEqual([
      status,
      served,
      text,
    ])
  }
  // HEAD passes over the range: 50 lies past the end, yet the answer is 200 with the full length.
  expect(await get('a.MP3', 'bytes=50-', 'HEAD')).toMatchObject({
    status: 200,
    headers: { 'Content-Length': '10', 'Content-Type': 'audio/mpeg' },
  })
  expect((await get('long.bin')).headers).toMatchObject({
    'Content-Length': String(MEDIA_CHUNK_MAX_BYTES),
    'Content-Type': 'application/octet-stream',
  })
  expect((await get('/etc/passwd')).status).toBeGreaterThanOrEqual(400)
})

test('the window seeks in a long recording', async () => {
  const app = await startDesktop()
  const [rate, seconds] = [8000, 1500]
  const wav = Buffer.alloc(44 + rate * seconds, 128)
  wav.write('RIFF....WAVEfmt ....................data')
  // Each write fills four bytes, so two 16-bit header fields can share one number, low half first:
  // 0x8_0001 is a block of 1 byte and 8 bits a sample.
  const fields = { 4: wav.length - 8, 16: 16, 20: 0x1_0001, 24: rate, 28: rate, 32: 0x8_0001, 40: rate * seconds }
  for (const [offset, value] of Object.entries(fields)) wav.writeUInt32LE(value, Number(offset))
  const file = join(app.workspace, '录音 1.wav')
  writeFileSync(file, wav)

  const played = await app.page.evaluate(async (address) => {
    const audio = new Audio(address)
    const next = (type: string) =>
      new Promise((resolve, reject) => {
        audio.addEventListener(type, resolve)
        audio.onerror = () => reject(new Error(audio.error?.message))
      })
    await next('loadedmetadata')
    audio.currentTime = 1400
    await next('seeked')
    return [audio.duration, audio.currentTime]
  }, addressOf(file))
  expect(played).toEqual([seconds, 1400])
})
