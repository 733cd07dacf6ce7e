// A switch to a long session in the real window, from the click until its newest turn is painted.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { createDesktopUser, spawnDesktop } from '../../test/fixtures/desktop/desktop-program.ts'
import { seedSession } from '../../test/fixtures/desktop/window-ledger.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { median } from '../measure.ts'
import { timeToPaint } from '../measure-page.ts'

/**
 * A turn is two messages, a question and an answer, hence the doubled number in the row's name.
 */
const TURNS = 1000
const SAMPLES = 7
/**
 * Bold text, inline code, a list and a code block, so a switch has to show formatted answers and
 * not just plain text.
 */
const ANSWER = `\n\n${'导出在 **第三步** 超时，原因是 `findOrders` 逐行查询。'.repeat(6)}\n\n- 分批读取\n- 加索引\n\n\`\`\`ts\n${'const rows = await findOrders(month)\n'.repeat(8)}\`\`\``

/**
 * Source text, not an element: it is pasted into the expressions that run in the page.
 */
const LIST = `document.getElementById('chat-list')`

async function measureSwitch(page: Page) {
  const rested = () => page.waitForSelector('#boot-chat-progress.is-idle', { state: 'attached' })
  // The switch counts as done when the session's own text is in the list and the list is no longer
  // being rebuilt. The text must occur in that session alone, or the old content would satisfy the
  // condition at once.
  const timeSwitch = (sessionId: string, text: string) =>
    timeToPaint(
      page,
      `document.querySelector('[data-session-id="${sessionId}"] .history-item-main').click()`,
      `${LIST}.textContent.includes('${text}') && !${LIST}.classList.contains('is-rebuilding')`,
    )
  await page.waitForSelector('#history-list > *')
  const long = await seedSession(page, 'long', { turns: TURNS, answerTail: ANSWER })
  const short = await seedSession(page, 'short')
  const [switches, floors]: [number[], number[]] = [[], []]
  for (let sample = 0; sample < SAMPLES; sample++) {
    await page.reload() // nothing is cached, and no code is warm
    await page.waitForSelector('.history-row')
    await rested()
    switches.push(await timeSwitch(long, `long a${TURNS}`))
    await rested()
    // Assigning textContent turns the whole list into one text node, so the browser lays out the
    // same words without their elements. This wrecks the list, so it must come after the measured
    // switch.
    floors.push(await timeToPaint(page, `${LIST}.textContent += ''`, 'true'))
    // Not recorded. It leaves the short session open, so that the next click on the long one is a
    // real switch again.
    await timeSwitch(short, 'short a1')
  }
  return { value: median(switches), floor: median(floors) }
}

export const rows: BenchRow[] = [
  {
    name: `switch to a session of ${2 * TURNS} messages, until painted`,
    unit: 'ms',
    floor: 'its shown text, bare',
    goal: under(100),
    async measure() {
      const home = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
      const program = spawnDesktop(createDesktopUser(home))
      try {
        // The await keeps the program running until the figures are in; only then does the block
        // below quit it and remove its folder, in that order.
        return await measureSwitch(await program.connect())
      } finally {
        await program.quit()
        rmSync(home, { recursive: true, force: true, maxRetries: 5 })
      }
    },
  },
]
