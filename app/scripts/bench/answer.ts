// An answer of 50,000 characters that streams into the real window at 200 pieces a second.
import type { Page } from 'playwright-core'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { inRealWindow, recordPageWork } from '../measure-page.ts'

/**
 * 50 steps of 1,000 characters make the 50,000. In pieces of 20 that is 2,500 pieces, 50 to a
 * step, so with 5 ms between pieces a step lasts about 250 ms.
 */
const STEPS = 50
const STEP_CHARS = 1000
const PIECE_CHARS = 20
const PIECE_MS = 5
const SAMPLE = 8

const SENTENCE = '慢在取客户名称，不在写文件。The export reads its rows **one by one**. '
const SHAPES = {
  'a long answer': `## 改法\n\n${SENTENCE.repeat(3)}\n\n- ${SENTENCE}\n- \`rows\`\n\n\`\`\`ts\nwrite(rows)\n\`\`\`\n\n`,
  'one long paragraph': SENTENCE,
}

function piecesOf(unit: string) {
  // padEnd repeats the unit and cuts the last copy short, so both shapes come to exactly the same
  // length, whatever the length of their unit.
  const text = ''.padEnd(STEPS * STEP_CHARS, unit)
  return Array.from({ length: text.length / PIECE_CHARS }, (_, at) =>
    text.slice(at * PIECE_CHARS, (at + 1) * PIECE_CHARS),
  )
}

async function streamAnswer(page: Page) {
  // Not awaited yet: the observer has to be asked for before Enter starts the answer, and the
  // promise resolves only once the answer has ended.
  const finished = page.evaluate(
    (stepChars) =>
      new Promise<void>((resolve) => {
        let steps = 0
        new MutationObserver(() => {
          const shown = document.querySelector('.msg-answer-pending')?.textContent.length ?? 0
          // Marks the start of each step. The first character sets the first mark and the 1,001st
          // the second; if one change brings the text to 2,500 characters, the loop catches up
          // with three marks.
          for (; steps * stepChars < shown; steps++) performance.mark('step')
          // The answer is over when the pending element is gone or empty and a footer stands. The
          // half second lets work that follows the end fall into the recording; later changes may
          // set further timers, but resolving again does nothing.
          if (!shown && document.querySelector('.msg-turn-footer')) setTimeout(resolve, 500)
        }).observe(document.querySelector('#chat-list')!, { subtree: true, childList: true, characterData: true })
      }),
    STEP_CHARS,
  )
  await page.keyboard.press('Enter')
  await finished
}

/** The same pieces, appended to a box that follows them. */
const appendBare = (page: Page, pieces: string[]) =>
  page.evaluate(
    async ([all, piecesPerStep, pause]) => {
      const box = document.createElement('div')
      box.style.cssText = 'height: 100vh; width: 732px; overflow: auto; white-space: pre-wrap'
      // This throws away what the window showed, so measureAnswer has to record the real answer
      // first.
      document.body.replaceChildren(box)
      for (const [at, piece] of all.entries()) {
        if (at % piecesPerStep === 0) {
          performance.mark('step')
          box.append(document.createElement('div'))
        }
        box.lastElementChild!.append(piece)
        requestAnimationFrame(() => box.scrollTo(0, box.scrollHeight))
        await new Promise((resolve) => setTimeout(resolve, pause))
      }
    },
    [pieces, STEP_CHARS / PIECE_CHARS, PIECE_MS] as const,
  )

async function record(page: Page, work: () => Promise<unknown>) {
  const { perStep, longest } = await recordPageWork(page, 'step', work)
  // The late sample is taken at 50 - 8 - 2 = 40, which moves along when STEPS or SAMPLE changes.
  return { early: perStep(2, SAMPLE), late: perStep(STEPS - SAMPLE - 2, SAMPLE), longest }
}

const measureAnswer = (pieces: string[]) =>
  inRealWindow([{ text: pieces, delayMs: PIECE_MS }], async (page) => {
    await page.fill('#chat-input', '开始')
    return {
      answer: await record(page, () => streamAnswer(page)),
      bare: await record(page, () => appendBare(page, pieces)),
    }
  })

export const rows = Object.entries(SHAPES).flatMap(([shape, unit]) => {
  // The three rows of a shape share one run: whichever is measured first starts it, and the others
  // await the same promise. If it fails, it fails for them too.
  let measured: ReturnType<typeof measureAnswer> | undefined
  const row = (name: string, figure: 'early' | 'late' | 'longest'): BenchRow => ({
    name,
    unit: 'ms',
    floor: 'its text appended, bare',
    goal: figure === 'longest' ? under(50) : undefined,
    async measure() {
      const { answer, bare } = await (measured ??= measureAnswer(piecesOf(unit)))
      return { value: answer[figure], floor: bare[figure] }
    },
  })
  return [
    row(`1,000 characters at the start of ${shape}`, 'early'),
    row('1,000 at its end', 'late'),
    row('the longest task, drawing its markdown included', 'longest'),
  ]
})
