// What a screenshot costs beyond getting the pixels and encoding them.
import { setTimeout as sleep } from 'node:timers/promises'
import sharp from 'sharp'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../src/foundation/settings/agent-limits-schema.ts'
import { grabDisplay, listDisplays, pickDisplay } from '../../src/services/computer/capture.ts'
import { encodeWithinBudget } from '../../src/services/files/image-codec.ts'
import { X11_SCREEN } from '../../src/services/shell/linux/screen.ts'
import { SCREEN } from '../../test/fixtures/desktop/x-session.ts'
import { startXvfb } from '../../test/fixtures/desktop/xvfb.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { measureByTurns } from '../measure.ts'

/**
 * The program's own default limits. The floor scales to the same maxEdge, so both sides encode a
 * picture of comparable size.
 */
const BUDGET = { maxEdge: limits.visionShotMaxEdge, maxBase64Chars: limits.visionMaxBase64Chars }

async function screenshot() {
  // The displays are listed for each screenshot, so that cost is part of the time, as is the
  // signature below. The floor has neither.
  const frame = await grabDisplay(pickDisplay(await listDisplays()))
  return [frame.signature(), await encodeWithinBudget(frame, BUDGET)]
}

async function measure() {
  using xvfb = await startXvfb()
  const former = process.env.DISPLAY ?? ''
  // The variable belongs to the whole process, so it must point to the virtual screen before the
  // first grab.
  process.env.DISPLAY = xvfb.display
  xvfb.start('xlogo', '-render', '-geometry', '1600x900')

  const grab = () => X11_SCREEN.grab({ x: 0, y: 0, ...SCREEN })
  let rgb: Uint8Array | undefined

  /** The picture is put into the encoder's layout only once. */
  async function grabAndEncode() {
    const pixels = await grab()
    // A pixel has four bytes, and the filter drops the last of each. Going through a whole screen
    // this way is slow, so it is done for the first grab only; later runs still grab afresh but
    // encode that first picture.
    rgb ??= pixels.filter((_, at) => at % 4 < 3)
    await sharp(rgb, { raw: { ...SCREEN, channels: 3 } })
      .resize(BUDGET.maxEdge)
      .png()
      .toBuffer()
  }

  try {
    while (!(await grab()).includes(255)) await sleep(50) // until the logo is drawn
    // The await is needed: without it, the finally block and the disposal of the virtual screen
    // would come while the measurement still runs.
    return await measureByTurns(screenshot, grabAndEncode)
  } finally {
    process.env.DISPLAY = former
  }
}

export const rows: BenchRow[] = [
  {
    name: 'a full-HD screenshot within the vision budget',
    unit: 'ms',
    floor: 'grab and encode',
    goal: timesFloor(1.3),
    measure,
  },
]
