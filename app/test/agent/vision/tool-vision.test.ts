// Pictures on their way from a tool's result to the model's next request.
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import {
  absorbMcpVision,
  absorbScreenshot,
  type CallVision,
  invokeVisionImageRead,
} from '../../../src/agent/vision/tool-vision.ts'
import {
  buildVisionMessage,
  resolveVisionLimits,
  takePendingVisionImages,
} from '../../../src/agent/vision/vision-buffer.ts'
import { storeVisionImage } from '../../../src/agent/vision/vision-image-store.ts'
import { visionTokensForSize } from '../../../src/agent/vision/vision-tokens.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

/**
 * A fresh run id and temporary folder for each call keep one test's pending pictures and stored
 * copies out of another's.
 */
const visionWith = (limits = {}): CallVision => ({
  runId: crypto.randomUUID(),
  limits: resolveVisionLimits(limits),
  store: { workspacePath: tempDir() },
})

/**
 * Random pixels hardly compress, so the PNG stays about as large as the raw data and size limits
 * really bite. For 400 × 1600 that is 400 · 1600 · 3 = 1,920,000 bytes, which the note below gives
 * as 1.8 MB, counted in units of 1,048,576 bytes.
 */
async function noise(width: number, height: number) {
  const png = await sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } })
    .png()
    .toBuffer()
  return { ok: true, base64: png.toString('base64'), width, height }
}

// The cost does not follow the pixel count alone: a strip of 10,000 × 1 costs 1024, more than the
// 968 of 3840 × 2160. An edge of 0 means no picture and costs nothing.
test.each([
  [1, 1, 184],
  [640, 480, 206],
  [1000, 1000, 602],
  [3840, 2160, 968],
  [1080, 1920, 986],
  [10_000, 1, 1024],
  [1, 41, 254],
  [0, 9, 0],
])('%d × %d costs %d tokens', (width, height, tokens) => {
  expect(visionTokensForSize(width, height)).toBe(tokens)
})

test('a large screenshot arrives smaller, and its copy keeps every pixel', async () => {
  // The edge limit scales 1600 down to 512, a factor of 0.32, which makes 400 into 128. Raw pixels
  // of 128 × 512 would still take 262,144 Base64 characters, above the 200,000 allowed, so noise
  // has to be compressed with loss to fit.
  const vision = visionWith({ visionShotMaxEdge: 512, visionMaxBase64Chars: 200_000 })
  const result = (await absorbScreenshot(await noise(400, 1600), 'computer', vision)) as {
    note: string
    imagePaths: string[]
  }
  // Type and size in the note belong to the stored copy: the preview that is injected is a JPEG,
  // as the last assertion shows.
  expect(result.note).toMatch(
    /^图片 sha256:\w{64}，预览 128×512（image\/png，1.8 MB，.*400×1600 的图已缩到 128×512 注入/,
  )
  expect(await sharp(result.imagePaths[0]).metadata()).toMatchObject({ width: 400, height: 1600 })
  expect(takePendingVisionImages(vision.runId)).toMatchObject([{ source: 'computer', mime: 'image/jpeg', height: 512 }])
})

/**
 * Gives an unencoded pipeline, so that each caller chooses the format and its quality.
 */
const photoOf = (width: number, height: number) =>
  sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } })

test('a photo goes to the model at 1 MB', async () => {
  const photo = await photoOf(2500, 2000).jpeg({ quality: 95 }).toBuffer()
  const vision = visionWith()
  const read = async () => ({ path: '/p/发票.jpg', data: photo.toString('base64') })
  expect(await invokeVisionImageRead({ filePath: '发票.jpg' }, vision, read)).toMatchObject({ visionInjected: true })
  const [seen] = takePendingVisionImages(vision.runId)
  // Base64 spends 4 characters on 3 bytes, so 1 MB of 1,048,576 bytes takes 1,398,104 characters,
  // just under this bound.
  expect(seen!.base64.length).toBeLessThan(1_400_000)
})

test('a scan in TIFF is converted, and what can not be decoded is refused with what to do', async () => {
  // Joined as animated, the two pictures become pages of one TIFF instead of one wide image. The
  // note has to mention the page count, since the model is given a PNG.
  const pages = await sharp([await photoOf(40, 30).png().toBuffer(), await photoOf(40, 30).png().toBuffer()], {
    join: { animated: true },
  })
    .tiff()
    .toBuffer()
  // The reader obeys the encoding it is asked for, as a real file read would, so the answer also
  // depends on which encoding the tool requests.
  const answerFor = (path: string, bytes: Buffer, vision = visionWith()) =>
    invokeVisionImageRead({ filePath: path }, vision, async ({ encoding }) => ({
      path,
      data: bytes.toString(encoding as 'base64'),
    }))
  expect(await answerFor('扫描.tif', pages)).toMatchObject({
    mime: 'image/png',
    note: expect.stringContaining('有 2 页'),
  })
  // With latin1 each character becomes one byte. These few bytes hold a file type and no pixels,
  // so there is nothing to decode.
  const heic = Buffer.from('\0\0\0\x18ftypheic\0\0\0\0', 'latin1')
  expect(await answerFor('IMG_1.HEIC', heic)).toMatchObject({ ok: false, error: expect.stringContaining('JPG') })
  // A wrong extension must not cost the model the content: it gets the text itself, not its Base64
  // form PGh0bWw+.
  expect(await answerFor('logo.png', Buffer.from('<html>')), 'no picture at all').toMatchObject({ data: '<html>' })
})

test('the model is told when it does not get a picture', async () => {
  const shot = await noise(400, 400)
  const noteOf = async (tool: string, vision: CallVision | null) =>
    ((await absorbScreenshot(shot, tool, vision)) as { note?: string }).note
  // No encoding of 400 × 400 noise fits into 100 characters. The picture is dropped, but the note
  // still leads to the copy on disk.
  expect(await noteOf('computer', visionWith({ visionMaxBase64Chars: 100 }))).toMatch(
    /超过单张上限 100）.*只读副本仍在：\//,
  )
  expect(await noteOf('computer', null)).toContain('当前模型未开启视觉输入')
  // The empty context names no folder for a copy, so here the note must not promise one.
  expect(absorbMcpVision({ visionImages: [{ base64: 'BM', mime: 'image/bmp' }] }, 'mcp_a__b', null, {})).toMatchObject({
    visionInjected: false,
    visionImagesDropped: 1,
    note: expect.stringContaining('没有留下可读副本'),
  })
})

test('a picture of an MCP server is kept also when the model can not see it', () => {
  // Two different reasons for the same outcome. The limit of 3 lies one below the 4 characters of
  // BBBB.
  for (const [reason, vision] of [
    ['当前模型未开启视觉输入', null],
    ['超出单张体积', visionWith({ visionMaxBase64Chars: 3 })],
  ] as const) {
    const ctx = { workspacePath: tempDir() }
    const result = absorbMcpVision({ visionImages: [{ base64: 'BBBB' }] }, 'mcp_a__b', vision, ctx)
    const { imagePaths, note } = result as { imagePaths: string[]; note: string }
    // Reading the file back as Base64 shows that the decoded bytes were stored, not the Base64
    // text.
    expect(imagePaths.map((path) => readFileSync(path, 'base64'))).toEqual(['BBBB'])
    expect(note).toMatch(new RegExp(`${reason}.*只读副本：${imagePaths[0]}`))
  }
})

test('each source keeps its newest pictures, and a photo is never written down', async () => {
  const vision = visionWith()
  await absorbScreenshot({ base64: 'AAAA', width: 4, height: 3 }, 'camera_look', vision)
  // The store does have a workspace here, so the empty folder comes from the source being the
  // camera.
  expect(readdirSync(vision.store.workspacePath!)).toEqual([])
  const visionImages = ['BBBB', 'CCCC', 'DDDD'].map((base64) => ({ base64, mime: 'image/JPG' }))
  // Of the four, the BMP is dropped for its type and BBBB because two newer pictures of the same
  // source push it out. The camera's AAAA is older still and stays, because the limit counts by
  // source.
  const result = absorbMcpVision(
    { visionImages: [...visionImages, { base64: 'EEEE', mime: 'image/bmp' }] },
    'mcp_a__b',
    vision,
    {},
  )
  expect(result).toMatchObject({
    visionImagesProvided: 4,
    visionImagesDropped: 2,
    note: expect.stringContaining('（2 张）'),
  })
  expect(buildVisionMessage(takePendingVisionImages(vision.runId)).content).toEqual([
    {
      type: 'text',
      text: expect.stringMatching(/^以下是 MCP 工具返回的画面（2 张，来自 mcp_a__b）.*\n以下是手机摄像头/),
    },
    ...['AAAA', 'CCCC', 'DDDD'].map((data) => ({
      type: 'image_url',
      image_url: { url: `data:image/jpeg;base64,${data}` },
    })),
  ])
})

test('only the newest copies stay, and none is written through a link', () => {
  const options = { workspacePath: tempDir(), limits: { visionImageKeepFiles: 2 } }
  const paths = ['AAAA', 'BBBB', 'CCCC'].map((base64, at) => {
    const { path } = storeVisionImage({ base64 }, options)!
    // Files written in quick succession could share a modification time. Setting them to 0, 1 and
    // 2 seconds makes the order certain: when CCCC arrives, AAAA is the oldest and goes.
    utimesSync(path, at, at)
    return path
  })
  expect(paths.map(existsSync)).toEqual([false, true, true])
  // A remote workspace can't be written to as a local folder. The copy still gets a path, relative
  // and without the temporary folder in it.
  expect(storeVisionImage({ base64: 'AAAA' }, { workspacePath: 'ssh://a@b/c', userDataPath: tempDir() })?.path).toMatch(
    /^\.zolvar\/tool-output\/vision\/\w\w\/\w{64}\.png$/,
  )

  // The link sits where the store's own folder would be and points out of the workspace. Storing
  // gives null, and no picture lands in the folder behind it.
  const workspacePath = tempDir()
  mkdirSync(join(workspacePath, '.zolvar/tool-output'), { recursive: true })
  symlinkSync(tempDir(), join(workspacePath, '.zolvar/tool-output/vision'))
  expect(storeVisionImage({ base64: 'AAAA' }, { workspacePath })).toBeNull()
})
