// A turn of many tool rounds in the real window. Times are those that the page's thread works, not those of the clock.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { ScriptedAnswer } from '../../test/fixtures/agent/model-service.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { inRealWindow, recordPageWork } from '../measure-page.ts'

/**
 * Rounds count from 0, so answers 0 to 199 call a tool and answer 200 ends the turn with text.
 */
const ROUNDS = 200
const SAMPLE = 30
const THOUGHT = '先读这个文件，再决定改哪里。The export reads its rows one by one. '

/**
 * Rounds go in fives: 0 to 3 read the file of their own number, and round 4 writes file-3, which
 * round 3 has just read.
 */
function answerOf(round: number): ScriptedAnswer {
  if (round >= ROUNDS) return { text: '做完了。' }
  const isWrite = round % 5 === 4 // of the file that it has read before
  const filePath = `file-${isWrite ? round - 1 : round}.txt`
  const call = isWrite
    ? { name: 'fs_write_file', args: { filePath, content: `${round}\n`.repeat(40) } }
    : { name: 'fs_read_file', args: { filePath } }
  // Four pieces of thought and one call: appendBare adds as many pieces in each of its rounds, so
  // the two must be changed together.
  return { reasoning: Array(4).fill(THOUGHT), toolCalls: [call], delayMs: 10 }
}

/**
 * Used for the turn and the bare page alike, so both are cut at the same steps. The early sample
 * passes over the first ten; the late one starts at 170, which is 200 - 30.
 */
async function record(page: Page, work: () => Promise<unknown>) {
  const { perStep, longest } = await recordPageWork(page, 'round', work)
  return { early: perStep(10, SAMPLE), late: perStep(ROUNDS - SAMPLE, SAMPLE), longest }
}

async function playTurn(page: Page) {
  // The listener is in place before Enter is pressed, so the first request gets its mark too.
  await page.evaluate(() => {
    zolvia.onAgentRustLoopPhase(({ phase }) => phase === 'llm_request' && performance.mark('round'))
  })
  await page.keyboard.press('Enter')
  // By hand: the driver's own helpers would be the longest tasks in the page.
  await page.evaluate(async (rounds) => {
    const until = async (holds: () => unknown) => {
      // Waiting half a second between checks keeps the waiting itself out of the work that is
      // measured.
      do await new Promise((resolve) => setTimeout(resolve, 500))
      while (!holds())
    }
    const drawnRounds = () => document.querySelector('.msg-thinking-body')?.childElementCount
    // The turn is over when its summary of changes is there and no rounds are drawn in the
    // thinking body, which may be missing or empty. Only then does the click open it, and the last
    // wait ends when all 200 rounds are drawn.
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
      // Runs to 200 inclusive, 201 steps, to match the 200 tool rounds and the closing answer.
      for (let round = 0; round <= rounds; round++) {
        performance.mark('round')
        const line = box.appendChild(document.createElement('p'))
        for (const piece of [thought, thought, thought, thought, `fs_read_file(file-${round}.txt)`]) {
          line.append(piece)
          // Reading scrollHeight forces a layout after every piece, a cost that following the text
          // cannot avoid.
          box.scrollTop = box.scrollHeight
          await new Promise(requestAnimationFrame)
        }
      }
    },
    [ROUNDS, THOUGHT] as const,
  )

const measureTurn = () =>
  inRealWindow(
    (_request, round) => answerOf(round),
    async (page, { workspace }) => {
      // Every round has its file before the turn starts, so no read fails for want of one.
      for (let round = 0; round < ROUNDS; round++) writeFileSync(join(workspace, `file-${round}.txt`), `${round}\n`)
      await page.fill('#chat-input', '开始')
      // The bare page comes second because appendBare clears the body, and with it the program's
      // window.
      return { turn: await record(page, () => playTurn(page)), bare: await record(page, () => appendBare(page)) }
    },
  )

let measured: ReturnType<typeof measureTurn> | undefined

const row = (name: string, figure: 'early' | 'late' | 'longest'): BenchRow => ({
  name,
  unit: 'ms',
  floor: 'its text appended, bare',
  goal: figure === 'longest' ? under(50) : undefined,
  async measure() {
    // The three rows read different figures of one run, which the first row to be measured starts.
    const { turn, bare } = await (measured ??= measureTurn())
    return { value: turn[figure], floor: bare[figure] }
  },
})

export const rows = [
  row(`one of the first of ${ROUNDS} tool rounds, in the page`, 'early'),
  row('one of the last', 'late'),
  row('the longest task, opening the finished turn included', 'longest'),
]
