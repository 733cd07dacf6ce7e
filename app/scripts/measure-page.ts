// Measuring in the real window. Times are those that the page's thread works, not those of the clock.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { withTimeout } from '../src/foundation/base/with-timeout.ts'
import { type ModelScript, startModelService } from '../test/fixtures/agent/model-service.ts'
import {
  createDesktopUser,
  type DesktopUser,
  pageReady,
  spawnDesktop,
} from '../test/fixtures/desktop/desktop-program.ts'

/** A page that never gets to what is awaited would hold up every subject after it. */
const LONGEST_MS = 5 * 60_000

interface TraceEvent {
  name: string
  tid: number
  ts: number
  /** Microseconds of the thread's own time. */
  tdur?: number
}

export async function inRealWindow<T>(
  script: ModelScript,
  measure: (page: Page, user: DesktopUser) => Promise<T>,
  env?: NodeJS.ProcessEnv,
) {
  const user = createDesktopUser(mkdtempSync(join(tmpdir(), 'zolvar-bench-')))
  await using model = await startModelService(script, { aside: ({ stream }) => (stream ? null : { text: '标题' }) })
  user.configureModel(model.baseUrl)
  const program = spawnDesktop(user, { env })
  try {
    const page = await program.connect()
    await pageReady(page)
    return await withTimeout(measure(page, user), LONGEST_MS)
  } finally {
    await program.quit()
    rmSync(user.home, { recursive: true, force: true, maxRetries: 5 })
  }
}

/** `work` begins each of its steps with `performance.mark(markName)`; one more mark ends the last. */
export async function recordPageWork(page: Page, markName: string, work: () => Promise<unknown>) {
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline', 'blink.user_timing'] })
  await work()
  const events: TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents
  const marks = events.filter(({ name }) => name === markName).sort((a, b) => a.ts - b.ts)
  const tasks = events.filter(({ name, tid }) => name === 'RunTask' && tid === marks[0]?.tid)
  const msOf = ({ tdur = 0 }: TraceEvent) => tdur / 1000
  const perStep = (from: number, count: number) =>
    tasks
      .filter(({ ts }) => ts >= marks[from]!.ts && ts < marks[from + count]!.ts)
      .reduce((sum, task) => sum + msOf(task), 0) / count
  return { perStep, longest: tasks.reduce((most, task) => Math.max(most, msOf(task)), 0) }
}

/** Milliseconds from the action until the end of the first frame in which the condition holds. */
export const timeToPaint = (page: Page, action: string, condition: string): Promise<number> =>
  page.evaluate(`(async () => {
    const start = performance.now()
    ${action}
    do await new Promise(requestAnimationFrame)
    while (!(${condition}))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  })()`)
