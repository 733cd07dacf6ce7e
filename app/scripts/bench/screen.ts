// What a screenshot costs beyond getting the pixels and encoding them.
import sharp from 'sharp'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../src/foundation/settings/agent-limits-schema.ts'
import { grabDisplay, listDisplays, pickDisplay } from '../../src/services/computer/capture.ts'
import { encodeWithinBudget } from '../../src/services/files/image-codec.ts'
import { openDisplay } from '../../src/services/shell/linux/display.ts'
import { SCREEN } from '../../test/fixtures/x-session.ts'
import { startXvfb } from '../../test/fixtures/xvfb.ts'
import type { BenchRow } from '../bench.ts'
import { measureByTurns } from '../measure.ts'

const BUDGET = { maxEdge: limits.visionShotMaxEdge, maxBase64Chars: limits.visionMaxBase64Chars }

async function screenshot() {
  const frame = await grabDisplay(pickDisplay(await listDisplays()))
  return [frame.signature(), await encodeWithinBudget(frame, BUDGET)]
}

async function measure() {
  using xvfb = await startXvfb()
  const former = process.env.DISPLAY ?? ''
  process.env.DISPLAY = xvfb.display
  xvfb.start('xlogo', '-render', '-geometry', '1600x900')
  const display = await openDisplay()

  /** On an open connection, and with blue and red left swapped. */
  async function grabAndEncode() {
    const pixels = await display.pixelsOf({ x: 0, y: 0, ...SCREEN })
    const rgb = await sharp(pixels, { raw: { ...SCREEN, channels: 4 } })
      .removeAlpha()
      .raw()
      .toBuffer()
    await sharp(rgb, { raw: { ...SCREEN, channels: 3 } })
      .resize(BUDGET.maxEdge)
      .png()
      .toBuffer()
  }

  try {
    return await measureByTurns(screenshot, grabAndEncode)
  } finally {
    display.close()
    process.env.DISPLAY = former
  }
}

export const rows: BenchRow[] = [
  { name: 'a full-HD screenshot within the vision budget', unit: 'ms', floor: 'grab and encode', measure },
]
