// From the user's press in the browser pane to the frame that shows the page's answer: through the window, the main
// process and the partition's browser, and back as a picture.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { withTimeout } from '../../src/foundation/base/with-timeout.ts'
import { findBrowser } from '../../src/services/shell/browser/find-browser.ts'
import { WORLD_NAME } from '../../src/services/shell/wire.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor } from '../bench-report.ts'
import { median } from '../measure.ts'
import { inRealWindow } from '../measure-page.ts'

const ROUNDS = 21
/** So that each press meets a page at rest. */
const REST_MS = 200

const LAMP = `<!doctype html><body style="height: 100vh; margin: 0" onmousedown="style.background = style.background ? '' : 'blue'">
  ${'<p>Some text, so that a picture of the page has something to hold.</p>'.repeat(20)}`

/** The canvas lies in the shell's world. The page is still but for the press, so the next picture is its answer. */
const WATCH_PICTURES = `{
  const { transferFromImageBitmap: draw } = ImageBitmapRenderingContext.prototype
  addEventListener('mousedown', ({ timeStamp }) => {
    const { promise, resolve } = Promise.withResolvers()
    globalThis.delay = promise
    ImageBitmapRenderingContext.prototype.transferFromImageBitmap = function (bitmap) {
      draw.call(this, bitmap)
      requestAnimationFrame(() => resolve(performance.now() - timeStamp))
    }
  }, true)
}`

async function enterShellWorld(page: Page) {
  const session = await page.context().newCDPSession(page)
  const world = Promise.withResolvers<number>()
  session.on(
    'Runtime.executionContextCreated',
    ({ context }) => context.name === WORLD_NAME && world.resolve(context.id),
  )
  await session.send('Runtime.enable')
  const contextId = await world.promise
  return async (expression: string) => {
    const answer = session.send('Runtime.evaluate', { expression, contextId, awaitPromise: true })
    return (await withTimeout(answer, 10_000)).result.value
  }
}

/** From a press to the picture that the browser sends of it, without our window. */
async function measureFloor(): Promise<number> {
  const browser = await chromium.launch({ executablePath: findBrowser() })
  try {
    const page = await browser.newPage()
    await page.setContent(LAMP)
    const session = await page.context().newCDPSession(page)
    let picture = Promise.withResolvers<void>()
    session.on('Page.screencastFrame', ({ sessionId }) => {
      void session.send('Page.screencastFrameAck', { sessionId })
      picture.resolve()
    })
    await session.send('Page.startScreencast', { format: 'jpeg' })
    await page.mouse.move(100, 100)
    const delays: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      await sleep(REST_MS)
      picture = Promise.withResolvers()
      const pressedAt = performance.now()
      await Promise.all([picture.promise, page.mouse.down()])
      delays.push(performance.now() - pressedAt)
      await page.mouse.up()
    }
    return median(delays)
  } finally {
    await browser.close()
  }
}

const measure = () =>
  inRealWindow([], async (page, { workspace }) => {
    writeFileSync(join(workspace, 'lamp.html'), LAMP)
    await page.evaluate(() => zolvia.gatewayRpc({ method: 'browser.navigate', params: { url: 'lamp.html' } }))
    await sleep(2000) // the pane slides open, and the engine looks once whether the page has rendered
    const inShellWorld = await enterShellWorld(page)
    await inShellWorld(WATCH_PICTURES)
    const { x, y, width } = (await page.locator('#browser-viewport').boundingBox())!
    const delays: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      await page.mouse.click(x + width - 40, y + 100)
      delays.push(await inShellWorld('delay'))
      await sleep(REST_MS)
    }
    return { value: median(delays), floor: await measureFloor() }
  })

export const rows: BenchRow[] = [
  {
    name: 'click to pixel in the pane',
    unit: 'ms',
    floor: "the browser's own picture",
    goal: onTopOfFloor(50),
    measure,
  },
]
