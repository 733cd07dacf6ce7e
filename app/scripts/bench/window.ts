// The desktop program on a real display, beside its browser alone with an empty page: start, bridge calls and idling.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempDisposableSync, readdirSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { chromium, type Page } from 'playwright-core'
import { MAIN_WINDOW_SIZE } from '../../src/main/window-size.ts'
import { browserFlags } from '../../src/services/shell/browser/profile.ts'
import {
  buildProgram,
  createDesktopUser,
  pageReady,
  spawnDesktop,
} from '../../test/fixtures/desktop/desktop-program.ts'
import { startXSession } from '../../test/fixtures/desktop/x-session.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor, timesFloor, under } from '../bench-report.ts'
import { median } from '../measure.ts'

/**
 * Measures the desktop program beside a plain browser on the same display, so that a figure can be
 * read against what the browser costs by itself. setUp builds the program, opens the display and
 * hands out two starters, each giving a page, a process id and a start time. Disposing what they
 * give ends the process. Each measure takes the desk first and the processes after it, because
 * `await using` disposes in reverse and the display and home folder must go last.
 */
const STARTS = 5
const CALLS = 1000
/** Until the code editor has loaded, and what the start left behind has been collected. */
const SETTLE_MS = 30_000
const IDLE_MS = 60_000
const TICK_MS = 10

interface Running extends AsyncDisposable {
  page: Page
  pid: number
  startedAt: number
}

/** One user on one display. The browser alone has a profile of its own there. */
async function setUp() {
  // Built before any clock starts, so that no build time gets into a start.
  buildProgram()
  const home = mkdtempDisposableSync(join(tmpdir(), 'zolvar-bench-'))
  const session = await startXSession(home.path)
  const user = createDesktopUser(home.path)
  user.configureModel('http://127.0.0.1:9/v1')

  async function startProgram(): Promise<Running> {
    // Wall-clock time, as it is compared with times from the page, whose performance.now() counts
    // from another origin.
    const startedAt = Date.now()
    const program = spawnDesktop(user, { env: session.env })
    const page = await program.connect()
    // Without a listener Playwright would dismiss each dialog itself; an empty one leaves it open.
    page.on('dialog', () => {}) // the shell answers them
    return { page, pid: program.pid, startedAt, [Symbol.asyncDispose]: async () => void (await program.quit()) }
  }

  // The default is a dot because a page without content never reports a first contentful paint.
  async function startBrowser(content = '.'): Promise<Running> {
    const profileDir = join(home.path, 'alone')
    const flags = browserFlags({ profileDir, windowSize: MAIN_WINDOW_SIZE, windowless: false })
    const startedAt = Date.now()
    const child = spawn(user.browser, [...flags, `--app=data:text/html,${content}`], {
      env: { PATH: process.env.PATH, HOME: home.path, ...session.env },
      stdio: ['ignore', 'ignore', 'pipe'],
    })
    // The browser prints its debugging address on standard error. A chunk without one matches null
    // and is passed over; once resolved, further matches change nothing. The listener stays, which
    // also keeps the pipe from filling up.
    const address = await new Promise<string>((resolve) =>
      child.stderr.on('data', (text) =>
        String(text)
          .match(/ws:\S+/)
          ?.forEach(resolve),
      ),
    )
    const context = (await chromium.connectOverCDP(address)).contexts()[0]!
    // The window may open only after the connection stands, so the page is awaited if it is not
    // there yet.
    const page = context.pages()[0] ?? (await context.waitForEvent('page'))
    await page.waitForURL(/^data:/)
    async function stop() {
      child.kill()
      // The next start uses the same profile folder, so this one must have ended first.
      await once(child, 'exit')
    }
    return { page, pid: child.pid!, startedAt, [Symbol.asyncDispose]: stop }
  }

  async function dispose() {
    await session[Symbol.asyncDispose]()
    home.remove()
  }
  return { startProgram, startBrowser, [Symbol.asyncDispose]: dispose }
}

async function timeToPaint({ page, startedAt }: Running): Promise<number> {
  // Asked again until the paint entry exists, as undefined does not end the wait. Time origin plus
  // start time is wall-clock time: an origin 400 ms after the spawn and a paint 250 ms later give
  // 650 ms.
  const painted = await page.waitForFunction(() => {
    const [paint] = performance.getEntriesByName('first-contentful-paint')
    return paint && performance.timeOrigin + paint.startTime
  })
  return Number(await painted.jsonValue()) - startedAt
}

async function timeToComposer({ page, startedAt }: Running): Promise<number> {
  await pageReady(page)
  return Date.now() - startedAt
}

/** By turns, so that both meet the same machine. The first starts make the profiles and do not count. */
async function measureStart(timeOf: (running: Running) => Promise<number>) {
  await using desk = await setUp()
  async function timeOne(start: () => Promise<Running>, time: typeof timeOf) {
    await using running = await start()
    // Without this await the process would be disposed of while the time is still being taken.
    return await time(running)
  }
  const [values, floors]: [number[], number[]] = [[], []]
  // Turns 0 to 5 make six pairs; the first is dropped below, and the median is the middle one of
  // the other five.
  for (let turn = 0; turn <= STARTS; turn++) {
    // The bare browser has no composer, so its floor is the first paint whichever time is asked of
    // the program.
    floors.push(await timeOne(desk.startBrowser, timeToPaint))
    values.push(await timeOne(desk.startProgram, timeOf))
  }
  return { value: median(values.slice(1)), floor: median(floors.slice(1)) }
}

async function measureCalls() {
  await using desk = await setUp()
  await using program = await desk.startProgram()
  await pageReady(program.page)
  await sleep(SETTLE_MS)
  // The function runs in the page and cannot see this module's constants, so the number of calls
  // goes in as an argument. Calls follow one another: 1000 in 250 ms make 0.25 ms each.
  return await program.page.evaluate(async (calls) => {
    async function timeOf(call: () => Promise<unknown>) {
      const start = performance.now()
      for (let i = 0; i < calls; i++) await call()
      return (performance.now() - start) / calls
    }
    // The browser's own way to its main process and back.
    const floor = await timeOf(() => navigator.permissions.query({ name: 'microphone' }))
    return { value: await timeOf(zolvia.getVersion), floor }
  }, CALLS)
}

/** Of a process and all below it. */
function processorMs(pid: number): number {
  // The command name stands in parentheses and may itself hold spaces, so fields are counted from
  // behind the last one. There, 11 to 14 are user and system time, of the process and then of its
  // ended children that it has waited for. Ticks of 30, 12, 5 and 3 make 500 ms.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
  const own = fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks) * TICK_MS, 0)
  const children = readdirSync('/proc').filter((entry) => /^\d+$/.test(entry) && parentOf(entry) === pid)
  return children.reduce((sum, child) => sum + processorMs(Number(child)), own)
}

function parentOf(pid: string): number {
  try {
    // A missing line gives NaN, which equals no process id, so such an entry is nobody's child.
    return Number(readFileSync(`/proc/${pid}/status`, 'utf8').match(/^PPid:\s*(\d+)/m)?.[1])
  } catch {
    return 0 // it has ended meanwhile
  }
}

async function measureIdling() {
  await using desk = await setUp()
  await using browser = await desk.startBrowser('<textarea autofocus></textarea>') // as in ours, a caret blinks
  await using program = await desk.startProgram()
  await sleep(SETTLE_MS)
  // Both idle through the same minute, so that other load on the machine falls on both alike.
  const [floorBefore, valueBefore] = [processorMs(browser.pid), processorMs(program.pid)]
  await sleep(IDLE_MS)
  // 1200 ms of processor time within the 60,000 make 2 %. Work on several cores adds up, so the
  // share can pass 100.
  const share = (pid: number, before: number) => (100 * (processorMs(pid) - before)) / IDLE_MS
  return { value: share(program.pid, valueBefore), floor: share(browser.pid, floorBefore) }
}

const ALONE = 'the browser alone'

export const rows: BenchRow[] = [
  {
    name: 'start to the first paint of the page',
    unit: 'ms',
    floor: ALONE,
    goal: timesFloor(1.5),
    measure: () => measureStart(timeToPaint),
  },
  {
    name: 'start to a composer that can send',
    unit: 'ms',
    floor: ALONE,
    goal: timesFloor(2.5),
    measure: () => measureStart(timeToComposer),
  },
  {
    name: 'a call over the bridge',
    unit: 'ms',
    floor: "a call to the browser's own process",
    goal: under(1),
    measure: measureCalls,
  },
  {
    name: 'processor time in an idle minute, of one core',
    unit: '%',
    floor: `${ALONE}, with a caret`,
    goal: onTopOfFloor(1),
    measure: measureIdling,
  },
]
