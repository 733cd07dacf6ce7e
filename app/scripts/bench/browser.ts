// What the agent's browser adds to the driver's own call, on a page of 5,000 elements. Each figure is a median, and
// goes the whole way of a gateway call in the real program.
import { chromium, type Page } from 'playwright-core'
import type { Engine } from '../../src/services/browser/engine-target.ts'
import { VIEWPORT_DEFAULT } from '../../src/services/browser/viewport.ts'
import { findBrowser } from '../../src/services/shell/browser/find-browser.ts'
import { startBrowserSite } from '../../test/fixtures/servers/browser-site.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { inRealWindow } from '../measure-page.ts'

const ROUNDS = 9
const ENGINES: Engine[] = ['browserview', 'playwright']

/**
 * One action of the gateway, under its key in OPERATIONS, and the driver's call that does the same
 * on its own page.
 */
interface Operation {
  params?: object
  /** What the view waits on purpose, for the page to settle. */
  viewPauseMs?: number
  floor: string
  byDriver(page: Page): Promise<unknown>
}

const OPERATIONS: Record<string, Operation> = {
  snapshot: { floor: "the driver's own snapshot", byDriver: (page) => page.locator('body').ariaSnapshot() },
  click: {
    params: { selector: '#hit' },
    viewPauseMs: 300,
    floor: "the driver's",
    byDriver: (page) => page.click('#hit'),
  },
  screenshot: { floor: "the driver's", byDriver: (page) => page.screenshot() },
}

/**
 * Sorts a copy, by number, since the default order compares as text. Of nine times it takes index
 * 4, the middle one; of an even count it would take the upper of the middle two.
 */
const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

/** Timed in the page, so that the way back to this script does not count. */
const timeCall = (window: Page, action: string, params: object) =>
  window.evaluate(
    async (request) => {
      const start = performance.now()
      const reply = await zolvia.gatewayRpc(request)
      // Both the reply and the action's own result must say ok, or a quick failure would count as
      // a quick call. Object() turns missing data into an empty object, so that case throws this
      // error too.
      if (!reply.ok || !Object(reply.data).ok) throw new Error(JSON.stringify(reply))
      return performance.now() - start
    },
    { method: `browser.${action}`, params },
  )

async function measureEngine(window: Page, own: Page, engine: Engine) {
  const scope = engine === 'playwright' ? { engine, sessionId: 'background' } : { engine }
  await timeCall(window, 'viewport', { ...scope, ...VIEWPORT_DEFAULT })
  // The engine loads the address that the driver's page already shows, at the same viewport size,
  // so both sides work on the same content. The own page must therefore have navigated before this
  // is called.
  await timeCall(window, 'navigate', { ...scope, url: own.url() })
  const figures = new Map<string, { value: number; floor: number }>()
  for (const [action, { params, viewPauseMs = 0, byDriver }] of Object.entries(OPERATIONS)) {
    const [ours, floors]: [number[], number[]] = [[], []]
    // The two sides take turns within a round, so a machine that slows down midway weighs on both
    // medians and not on one.
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(await timeCall(window, action, { ...scope, ...params }))
      const start = performance.now()
      await byDriver(own)
      floors.push(performance.now() - start)
    }
    // Only the view makes the pause, so only its figure is reduced: a median click of 340 ms
    // counts as 40. Operations that name no pause lose 0.
    figures.set(action, { value: median(ours) - (engine === 'browserview' ? viewPauseMs : 0), floor: median(floors) })
  }
  return figures
}

async function measureAll() {
  const site = await startBrowserSite()
  const driver = await chromium.launch({ executablePath: findBrowser() })
  try {
    const own = await driver.newPage({ viewport: VIEWPORT_DEFAULT })
    await own.goto(`${site.origin}/large`)
    // The await matters: without it the finally block would close the driver and the site while
    // the engines are still being measured. The engines run one after the other, so neither
    // competes with the other for the machine.
    return await inRealWindow([], async (window) => ({
      browserview: await measureEngine(window, own, 'browserview'),
      playwright: await measureEngine(window, own, 'playwright'),
    }))
  } finally {
    await driver.close()
    site.close()
  }
}

let measured: ReturnType<typeof measureAll> | undefined

export const rows: BenchRow[] = ENGINES.flatMap((engine) =>
  Object.entries(OPERATIONS).map(([action, { floor, viewPauseMs }]) => ({
    name: `${engine}: ${action}${engine === 'browserview' && viewPauseMs ? `, less its pause of ${viewPauseMs} ms` : ''}`,
    unit: 'ms',
    floor,
    goal: timesFloor(1.5),
    async measure() {
      // Importing the module starts nothing; the first row that is measured starts the run, and
      // the remaining rows read their figures from the same result.
      measured ??= measureAll()
      return (await measured)[engine].get(action)!
    },
  })),
)
