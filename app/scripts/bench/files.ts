// A folder of 10,000 entries in the files pane of the real window: entering it, and scrolling through it.
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { writeFiles } from '../../test/fixtures/files/write-files.ts'
import { fileRow, startInFolder } from '../../test/renderer/panes/files/files-steps.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { inRealWindow, recordPageWork } from '../measure-page.ts'

/**
 * The row's name repeats this number in words, so the two have to change together.
 */
const ENTRIES = 10_000
const SCROLL_STEPS = 50
/** The code editor loads by itself after the start, and is no part of this. */
const EDITOR_PRELOAD_MS = 6000

async function longestTask(page: Page, work: () => Promise<unknown>) {
  // The mark is set inside the page, on the page's own clock, and the work starts once it is
  // there. What the page did earlier lies before the mark.
  const marked = () => page.evaluate(() => performance.mark('start')).then(work)
  return (await recordPageWork(page, 'start', marked)).longest
}

async function browse(page: Page) {
  await fileRow(page, 'many').click()
  await page.waitForSelector('#artifacts-file-list [data-file-path]')
  await page.evaluate(async (steps) => {
    const list = document.getElementById('artifacts-file-list')!
    // Starts at 1 because the list is at the top already. Step 25 of 50 asks for half the height;
    // step 50 asks for all of it, which the browser cuts to the lowest position there is. The
    // height is read anew in each step, as it may change while rows are drawn.
    for (let step = 1; step <= steps; step++) {
      list.scrollTop = (list.scrollHeight * step) / steps
      // Gives the page a frame between two positions. Without it the loop would be one long task
      // of its own, and only the last position would be drawn.
      await new Promise(requestAnimationFrame)
    }
  }, SCROLL_STEPS)
}

const fetchAndSort = (page: Page, runWorkspaceRoot: string) =>
  page.evaluate(
    async (params) => {
      const reply = await zolvia.gatewayRpc({ method: 'fs.list_dir', params })
      // A refused call would otherwise pass as a very quick floor.
      if (!reply.ok) throw new Error(reply.error.message)
      ;(reply.data as { name: string }[]).map(({ name }) => name).sort(new Intl.Collator().compare)
    },
    { dirPath: join(runWorkspaceRoot, 'many'), runWorkspaceRoot },
  )

export const rows: BenchRow[] = [
  {
    name: 'the longest task while a folder of 10,000 entries is opened and scrolled',
    unit: 'ms',
    floor: 'its names fetched and sorted',
    goal: under(100),
    measure: () =>
      inRealWindow([], async (page, { project }) => {
        // Even numbers give names like `Report-0.txt`, odd ones `报表-1.txt`, so that sorting has to
        // compare two scripts.
        const names = Array.from({ length: ENTRIES }, (_, at) => `many/${at % 2 ? '报表' : 'Report'}-${at}.txt`)
        writeFiles(project, Object.fromEntries(names.map((name) => [name, ''])))
        await startInFolder(page, project)
        await page.waitForTimeout(EDITOR_PRELOAD_MS)
        const value = await longestTask(page, () => browse(page))
        // The floor comes second, in the same window, so that its fetch cannot prepare anything
        // for the browsing that is measured.
        return { value, floor: await longestTask(page, () => fetchAndSort(page, project)) }
      }),
  },
]
