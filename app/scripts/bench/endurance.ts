// What the real window keeps of 200 turns and as many switches between sessions, once it has warmed up.
import type { Page } from 'playwright-core'
import type { ModelScript } from '../../test/fixtures/agent/model-service.ts'
import { pageReady } from '../../test/fixtures/desktop/desktop-program.ts'
import { seedSession } from '../../test/fixtures/desktop/window-ledger.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { inRealWindow } from '../measure-page.ts'
import { heldByPage } from '../soak/vitals.ts'

/** Until each session's first page holds only turns of this kind, and the code is compiled. */
const WARM_UP_TURNS = 40
const TURNS = 200
const ANSWER = `## 结论\n\n${'慢在取客户名称，见 [文档](https://docs.test/) 和 `findOrders`。'.repeat(8)}\n\n1. 分批\n2. 加索引`

/**
 * A turn takes two replies from this script. The question is the last message at first and gets a
 * tool call; then the tool's result is last and gets the long answer.
 */
const script: ModelScript = ({ body }) =>
  body.messages.at(-1)?.role === 'tool'
    ? { text: ANSWER }
    : { reasoning: '先看目录。', toolCalls: [{ name: 'fs_list_dir', args: { dirPath: '.' } }] }

async function switchAndAsk(page: Page, sessionId: string, question: string) {
  await page.evaluate(
    async ([id, text]) => {
      async function until(selector: string) {
        while (!document.querySelector(selector)) await new Promise(requestAnimationFrame)
      }
      document.querySelector<HTMLElement>(`[data-session-id="${id}"] .history-item-main`)!.click()
      // The chosen session has to be loaded before the question is typed and sent.
      await until('#boot-chat-progress[aria-busy="false"]')
      document.querySelector<HTMLTextAreaElement>('#chat-input')!.value = text
      document.querySelector<HTMLFormElement>('#chat-form')!.requestSubmit()
      // The stop state must be seen coming before it is seen going. Right after the submit the
      // button may not have it yet, and the wait below would then end before the turn had begun.
      await until('#composer-send-btn.stopping')
      await until('#composer-send-btn:not(.stopping)')
    },
    [sessionId, question] as const,
  )
}

const measureWindow = () =>
  inRealWindow(script, async (page) => {
    const sessions = [await seedSession(page, 'one'), await seedSession(page, 'two')]
    await page.reload()
    await pageReady(page)
    await page.waitForSelector('.history-row')
    async function work(turns: number) {
      // Turn 0 goes to the first session, turn 1 to the second, and so on. Both counts of turns
      // are even, so the warm-up ends in the second session and the next round starts with a
      // switch too.
      for (let turn = 0; turn < turns; turn++) await switchAndAsk(page, sessions[turn % 2]!, `第 ${turn} 问`)
      return heldByPage(page)
    }
    // The two run in the order they are written, in the same page: the second figure includes what
    // the warm-up left behind.
    return { before: await work(WARM_UP_TURNS), after: await work(TURNS) }
  })

/**
 * Holds the promise, not its result, so that the three rows share one run of the window even if
 * they ask before it has ended.
 */
let measured: ReturnType<typeof measureWindow> | undefined

const row = (name: string, figure: 'heap' | 'nodes' | 'listeners', unit = ''): BenchRow => ({
  name,
  unit,
  floor: 'before them',
  goal: timesFloor(1.1), // level
  async measure() {
    const { before, after } = await (measured ??= measureWindow())
    return { value: after[figure], floor: before[figure] }
  },
})

export const rows = [
  row(`the page's heap after ${TURNS} turns and switches`, 'heap', 'MB'),
  row('its nodes', 'nodes'),
  row('its listeners', 'listeners'),
]
