/*
 * Checks the filter that images pass before they go out to an LLM API. For inline data the first
 * bytes decide the type, not the declared one. An address is kept, corrected or turned into an
 * empty string, while a request body is changed in place and gets a placeholder for an image that
 * cannot be sent.
 */
import { expect, test } from 'vitest'
import {
  normalizeVisionImageMime,
  sanitizeChatBodyImagesForApi,
  sanitizeImageUrlForApi,
  sniffImageMimeFromBytes,
  UNSUPPORTED_IMAGE_PLACEHOLDER,
} from '../../../src/foundation/llm/outbound-images.ts'

/**
 * latin1 maps each character to one byte, as the signatures need; UTF-8 would turn 0x89 or 0xff
 * into two.
 */
const base64 = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => Buffer.from(part as string, 'latin1'))).toString('base64')
const PNG = base64('\x89PNG\r\n\x1a\n', 'rest of the image')
const JPEG = base64('\xff\xd8\xff\xe0', 'rest of the image')
const BMP = base64('BM', 'rest of the image')

test('types are told by the first bytes', () => {
  const sniff = (text: string) => sniffImageMimeFromBytes(Buffer.from(text, 'latin1'))
  expect(sniff('GIF89a')).toBe('image/gif')
  expect(sniff('RIFF1234WEBP')).toBe('image/webp')
  // Cut-off signatures do not count, and RIFF alone is not enough: WEBP must follow at offset 8.
  for (const text of ['\xff\xd8', '\x89PNG\r\n', 'RIFF1234WAVE', '<svg>']) expect(sniff(text)).toBe('')
  expect(normalizeVisionImageMime(' IMAGE/JPG ')).toBe('image/jpeg')
  expect(normalizeVisionImageMime('image/svg+xml')).toBe('')
})

test.each([
  [`data:image/png;base64,${PNG}`, `data:image/png;base64,${PNG}`],
  [`DATA:image/png;x=1;base64,${JPEG.slice(0, 5)} \n${JPEG.slice(5)}`, `data:image/jpeg;base64,${JPEG}`],
  [PNG, `data:image/png;base64,${PNG}`],
  [`data:image/png;base64,${BMP}`, ''],
  ['data:image/png;base64,', ''],
  ['/home/me/a.png', ''],
  ['blob:http://x/1', ''],
  ['https://x/a.svg.png', 'https://x/a.svg.png'],
  ['https://x/a.SVG?v=1', ''],
])('address %s', (address, safe) => {
  // Whitespace inside the payload is dropped, bare base64 gets a data prefix, and the last
  // extension of the path decides about SVG, so a.svg.png passes while a.SVG?v=1 does not.
  expect(sanitizeImageUrlForApi(address)).toBe(safe)
})

test('a request body keeps its good images, has wrong types corrected and bad ones replaced', () => {
  const wrong = `data:image/png;base64,${JPEG}`
  const right = `data:image/jpeg;base64,${JPEG}`
  const source = (data: string) => ({ type: 'image', source: { type: 'base64', media_type: 'image/png', data } })
  const text = { type: 'text', text: 'hi' }
  const kept = { role: 'user', content: [text, source(JPEG), { type: 'input_image', image_url: right }] }
  const keptParts = kept.content
  const body = {
    messages: [
      { role: 'system', content: 'plain' },
      kept,
      {
        role: 'user',
        content: [
          { type: 'image_url', image_url: { url: wrong, detail: 'low' } },
          { type: 'image_url', url: wrong },
          text,
          source(BMP),
        ],
      },
    ],
  }
  expect(sanitizeChatBodyImagesForApi(body)).toBe(true)
  // toBe compares identity: this message must keep the array it came with, not get a rebuilt copy.
  expect(kept.content).toBe(keptParts)
  expect(body.messages[2]!.content).toEqual([
    { type: 'image_url', image_url: { url: right, detail: 'low' } },
    { type: 'image_url', url: right },
    text,
    UNSUPPORTED_IMAGE_PLACEHOLDER,
  ])
  // The result tells whether the body was altered, and a second run finds nothing left to change.
  expect(sanitizeChatBodyImagesForApi(body)).toBe(false)
  expect(sanitizeChatBodyImagesForApi({})).toBe(false)
})
