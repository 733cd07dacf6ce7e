// A turn of many tool rounds in the real window. Times are those that the page's thread works, not those of the clock.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { createDesktopUser, pageReady, spawnDesktop } from '../../test/fixtures/desktop-program.ts'
import { type ScriptedAnswer, startModelService } from '../../test/fixtures/model-service.ts'
import type { BenchRow } from '../bench.ts'

const ROUNDS = 200
const SAMPLE = 30
const THOUGHT = '先读这个文件，再决定改哪里。The export reads its rows one by one. '

interface TraceEvent {
  name: string
  tid: number
  ts: number
  /** Microseconds of the thread's own time. */
  tdur?: number
}

function answerOf(round: number): ScriptedAnswer {
  if (round >= ROUNDS) return { text: '做完了。' }
  const filePath = `file-${round}.txt`
  const call =
    round % 5
      ? { name: 'fs_read_file', args: { filePath } }
      : { name: 'fs_write_file', args: { filePath, content: `${round}\n`.repeat(40) } }
  return { reasoning: Array(4).fill(THOUGHT), toolCalls: [call], delayMs: 10 }
}

/** `work` marks each round with `performance.mark`; one more mark ends the last. */
async function record(page: Page, work: () => Promise<unknown>) {
  const browser = page.context().browser()!
  await browser.startTracing(page, { categories: ['disabled-by-default-devtools.timeline', 'blink.user_timing'] })
  await work()
  const events: TraceEvent[] = JSON.parse(String(await browser.stopTracing())).traceEvents
  const marks = events.filter(({ name }) => name === 'round').sort((a, b) => a.ts - b.ts)
  const tasks = events.filter(({ name, tid }) => name === 'RunTask' && tid === marks[0]?.tid)
  const msOf = ({ tdur = 0 }: TraceEvent) => tdur / 1000
  const perRound = (from: number) =>
    tasks
      .filter(({ ts }) => ts >= marks[from]!.ts && ts < marks[from + SAMPLE]!.ts)
      .reduce((sum, task) => sum + msOf(task), 0) / SAMPLE
  const longest = tasks.reduce((most, task) => Math.max(most, msOf(task)), 0)
  return { early: perRound(10), late: perRound(ROUNDS - SAMPLE), longest }
}

async function playTurn(page: Page) {
  await page.evaluate(() => {
    zolvia.onAgentRustLoopPhase(({ phase }) => phase === 'llm_request' && performance.mark('round'))
  })
  await page.keyboard.press('Enter')
  // By hand: the driver's own helpers would be the longest tasks in the page.
  await page.evaluate(async (rounds) => {
    const until = async (holds: () => unknown) => {
      do await new Promise((resolve) => setTimeout(resolve, 500))
      while (!holds())
    }
    const drawnRounds = () => document.querySelector('.msg-thinking-body')?.childElementCount
    await until(() => document.querySelector('.msg-file-change-summary') && !drawnRounds())
    document.querySelector<HTMLElement>('.msg-thinking-outer-summary')?.click()
    await until(() => drawnRounds() === rounds)
  }, ROUNDS)
}

/** The same texts, a piece a frame, appended to a box that follows them. */
const appendBare = (page: Page) =>
  page.evaluate(
    async ([rounds, thought]) => {
      const box = document.createElement('div')
      box.style.cssText = 'height: 100vh; overflow: auto'
      document.body.replaceChildren(box)
      for (let round = 0; round <= rounds; round++) {
        performance.mark('round')
        const line = box.appendChild(document.createElement('p'))
        for (const piece of [thought, thought, thought, thought, `fs_read_file(file-${round}.txt)`]) {
          line.append(piece)
          box.scrollTop = box.scrollHeight
          await new Promise(requestAnimationFrame)
        }
      }
    },
    [ROUNDS, THOUGHT] as const,
  )

async function measureTurn() {
  const user = createDesktopUser(mkdtempSync(join(tmpdir(), 'zolvar-bench-')))
  await using model = await startModelService((_request, round) => answerOf(round), {
    aside: ({ stream }) => (stream ? null : { text: '标题' }),
  })
  user.configureModel(model.baseUrl)
  for (let round = 0; round < ROUNDS; round++) writeFileSync(join(user.workspace, `file-${round}.txt`), `${round}\n`)
  const program = spawnDesktop(user)
  try {
    const page = await program.connect()
    await pageReady(page)
    await page.fill('#chat-input', '开始')
    return { turn: await record(page, () => playTurn(page)), bare: await record(page, () => appendBare(page)) }
  } finally {
    await program.quit()
    rmSync(user.home, { recursive: true, force: true, maxRetries: 5 })
  }
}

let measured: ReturnType<typeof measureTurn> | undefined

const row = (name: string, figure: 'early' | 'late' | 'longest'): BenchRow => ({
  name,
  unit: 'ms',
  floor: 'its text appended, bare',
  async measure() {
    const { turn, bare } = await (measured ??= measureTurn())
    return { value: turn[figure], floor: bare[figure] }
  },
})

export const rows = [
  row(`one of the first of ${ROUNDS} tool rounds, in the page`, 'early'),
  row('one of the last', 'late'),
  row('the longest task, opening the finished turn included', 'longest'),
]
