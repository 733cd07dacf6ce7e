/*
 * Checks what is removed from screen, camera and browser results before they go to the model.
 * sanitizeToolResultForApi chooses by tool name: image data is replaced by a flag and its length,
 * fields that say little are dropped, and long page text is cut at 8000 characters. Failed
 * results, other tools and values that are not objects come back untouched.
 */
import { expect, test } from 'vitest'
import { sanitizeToolResultForApi } from '../../../src/agent/tool-results/tool-result-sanitize.ts'
import { previewOf } from '../../../src/services/browser/in-page/text-preview.ts'

const base64 = 'iVBORw0KGgo='
const omitted = { base64Omitted: true, base64Length: base64.length }
const longText = 'x'.repeat(9000)

test('a screen action keeps its facts and loses its pixels', () => {
  // `typed: 0` is a fact and stays, whereas false, null, the empty list and zero vision tokens are
  // left out. The warnings are dropped too.
  const result = {
    ok: true,
    applied: false,
    typed: 0,
    changed: null,
    imagePaths: [],
    visionTokens: 0,
    warnings: ['w'],
    base64,
  }
  expect(sanitizeToolResultForApi('computer', result)).toEqual({
    ok: true,
    typed: 0,
    ...omitted,
    note: '已截取当前屏幕画面；图片本体不随工具结果返回',
  })
  // A note that is already there is kept, and the sentence about the missing image is appended to
  // it.
  expect(
    sanitizeToolResultForApi('computer', { applied: true, imagePaths: ['a.png'], note: '画面已附上。', base64 }),
  ).toEqual({
    applied: true,
    imagePaths: ['a.png'],
    ...omitted,
    note: '画面已附上。图片本体不随工具结果返回',
  })
})

// The camera tools differ: the phone's result loses `device` and gets a note, the desktop's keeps
// both its device and its own note. An outputFile spares the text of a snapshot from the cut, but
// not that of an observation, whose image sits one level deeper in `screenshot`.
test.each<[tool: string, result: unknown, sanitized: unknown]>([
  [
    'camera_look',
    { ok: true, facing: 'front', device: 'd', base64 },
    { ok: true, facing: 'front', ...omitted, note: '手机已拍好一张照片；图片本体不随工具结果返回' },
  ],
  [
    'desktop_camera_look',
    { device: 'd', visionTokens: 9, note: 'n', base64 },
    { device: 'd', visionTokens: 9, ...omitted, note: 'n' },
  ],
  [
    'browser_screenshot',
    { path: 'a.png', warning: 'blank', extra: 1, base64 },
    { path: 'a.png', warning: 'blank', ...omitted, note: 'Screenshot captured; PNG kept out of this tool payload' },
  ],
  ['browser_snapshot', { textPreview: longText }, { textPreview: `${longText.slice(0, 8000)}…` }],
  ['browser_snapshot', { textPreview: longText, outputFile: 'f' }, { textPreview: longText, outputFile: 'f' }],
  [
    'browser_observe',
    {
      textPreview: longText,
      outputFile: 'f',
      screenshot: { mime: 'image/png', width: 8, height: 6, engine: 'cdp', base64 },
    },
    {
      textPreview: `${longText.slice(0, 8000)}…`,
      outputFile: 'f',
      screenshot: { mime: 'image/png', width: 8, height: 6, ...omitted },
    },
  ],
])('%s', (tool, result, sanitized) => {
  expect(sanitizeToolResultForApi(tool, result)).toEqual(sanitized)
})

test('the opened mail beside a full inbox reaches the model', () => {
  // The frame text comes last in the combined preview. previewOf must leave room for it within the
  // 8000 characters, or the cut that follows would remove the end of the mail.
  const page = { textPreview: previewOf(longText, [{ path: '0', text: `${longText.slice(0, 1900)} Yours, Ann` }]) }
  expect(page.textPreview).toMatch(/Ann$/)
  expect(sanitizeToolResultForApi('browser_snapshot', page)).toEqual(page)
})

test('everything else passes as it is', () => {
  // A failed photo has no image to explain, so neither a note nor the omission flags are added.
  const failed = { ok: false, error: 'no camera', facing: 'front' }
  for (const [tool, result] of [
    ['camera_look', failed],
    ['grep', { base64 }],
    ['computer', null],
    ['browser_snapshot', 'text'],
    ['browser_observe', 3],
  ] as const)
    expect(sanitizeToolResultForApi(tool, result)).toBe(result)
})
