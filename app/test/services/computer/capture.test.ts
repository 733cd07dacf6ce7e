/*
 * Grabs real pictures from a virtual X server, first empty and then with a window of one known
 * colour, and follows the pixels through cropping, scaling and encoding. The signature of a frame
 * tells whether the screen has changed.
 */
import sharp from 'sharp'
import { expect, test, vi } from 'vitest'
import { grabDisplay, listDisplays, pickDisplay } from '../../../src/services/computer/capture.ts'
import { encodeWithinBudget } from '../../../src/services/files/image-codec.ts'
import { startXvfb, xvfbAvailable } from '../../fixtures/desktop/xvfb.ts'

test.skipIf(!xvfbAvailable)('a real display is grabbed in its true colours and fitted to the budget', async () => {
  using xvfb = await startXvfb()
  vi.stubEnv('DISPLAY', xvfb.display)
  const display = pickDisplay(await listDisplays())
  expect(display).toEqual({ index: 0, primary: true, x: 0, y: 0, width: 1920, height: 1080 })
  const empty = (await grabDisplay(display)).signature()
  expect((await grabDisplay(display)).signature()).toBe(empty)

  xvfb.start('xlogo', '-bg', '#ff8010', '-fg', '#ff8010', '-geometry', '200x200+1000+500')
  // The window needs time to appear, so the screen is polled until it differs from the empty one.
  await expect.poll(async () => (await grabDisplay(display)).signature()).not.toBe(empty)
  const frame = await grabDisplay(display)
  const budget = { maxEdge: 960, maxBase64Chars: 1_000_000 }
  expect(await encodeWithinBudget(frame, budget)).toMatchObject({ width: 960, height: 540 })
  // The window covers 1000 to 1200 by 500 to 700, so this pixel lies inside it, and both its
  // colours are equal.
  const { base64 } = await encodeWithinBudget(frame.crop({ x: 1100, y: 600, width: 1, height: 1 }), budget)
  expect([...(await sharp(Buffer.from(base64, 'base64')).raw().toBuffer())]).toEqual([0xff, 0x80, 0x10])

  // 100 + 1920 reaches past the right edge.
  await expect(grabDisplay({ ...display, x: 100 })).rejects.toMatchObject({ code: 'CAPTURE_FAILED' })
  vi.stubEnv('DISPLAY', '')
  await expect(listDisplays().then(pickDisplay)).rejects.toThrow('没有可用的显示器')
})
