// Opening a long file in the real window once the code editor is loaded, from the click until its lines are painted.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startInFolder } from '../../test/renderer/panes/files/files-steps.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { median } from '../measure.ts'
import { inRealWindow, timeToPaint } from '../measure-page.ts'

/** The code editor takes 200,000 characters: so many usual lines stay below that, and long ones don't. */
const LINES = 5000
const SAMPLES = 7
const IN_EDITOR = `.querySelector('.view-lines')?.textContent`

/**
 * At most 37 characters and a line break, so 5,000 lines stay near 190,000. The 7 more of longLine
 * bring them to about 225,000, past the limit.
 */
const usualLine = (at: number) => `const value${at} = compute(${at % 99}, 'text')`
const longLine = (at: number) => `export ${usualLine(at)}`

/**
 * The last parameter is code, not text to look for: it is appended to the shell's selector and
 * reads what the editor or the text area holds.
 */
function openingRow(where: string, type: string, lineOf: (at: number) => string, shownText: string): BenchRow {
  const textOf = (lines: number) => Array.from({ length: lines }, (_, at) => lineOf(at)).join('\n')
  return {
    name: `open a file of ${LINES} lines in ${where}`,
    unit: 'ms',
    floor: 'one of 10 lines in the editor',
    goal: under(150),
    measure: () =>
      inRealWindow([], async (page, { project }) => {
        writeFileSync(join(project, 'README.md'), '# bench')
        for (let sample = 0; sample < SAMPLES; sample++) {
          // The first line names the file, and the others make up the count: 1 + 4,999 here, 1 + 9
          // for the short one.
          writeFileSync(join(project, `long${sample}.${type}`), `//long${sample}.${type}\n${textOf(LINES - 1)}`)
          writeFileSync(join(project, `short${sample}.ts`), `//short${sample}.ts\n${textOf(9)}`)
        }
        await startInFolder(page, project)
        // Waits until an editor has drawn lines, so that loading it does not fall into the first
        // sample.
        await page.waitForSelector('.view-line')
        // Done when the shown text holds the name from the file's first line, which the file
        // opened before cannot satisfy.
        const timeOpening = (name: string, text: string) =>
          timeToPaint(
            page,
            `document.querySelector('[data-file-path$="/${name}"]').click()`,
            `document.querySelector('.artifacts-editor-shell')${text}?.includes('//${name}')`,
          )
        const [long, short]: [number[], number[]] = [[], []]
        // Each sample opens files of its own, so none is timed on a second opening, and short and
        // long alternate under the same conditions.
        for (let sample = 0; sample < SAMPLES; sample++) {
          short.push(await timeOpening(`short${sample}.ts`, IN_EDITOR))
          long.push(await timeOpening(`long${sample}.${type}`, shownText))
        }
        return { value: median(long), floor: median(short) }
      }),
  }
}

export const rows: BenchRow[] = [
  openingRow('the code editor', 'ts', usualLine, IN_EDITOR),
  openingRow('the code editor, of a language that it does not know', 'rs', usualLine, IN_EDITOR),
  openingRow('the text area, being too long for the editor', 'ts', longLine, `.querySelector('textarea').value`),
]
