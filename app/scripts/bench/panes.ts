// The longest task that a long history, a long diff and a flood of terminal output cause in the real window.
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import type { ModelScript } from '../../test/fixtures/agent/model-service.ts'
import { pageReady } from '../../test/fixtures/desktop/desktop-program.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { inRealWindow, recordPageWork } from '../measure-page.ts'

/**
 * The repository, the condition that ends the scrolling and the bare text all use this number, so
 * they stay in step when it changes.
 */
const COMMITS = 10_000
const DIFF_LINES = 5000
const FLOOD_MB = 50

const git = (cwd: string, args: string[], input?: string) => execFileSync('git', args, { cwd, input })
/**
 * The word stands once in every line. Replacing read by load therefore changes all 5000 lines,
 * which is what both diff rows rely on.
 */
const textOf = (word: string) => Array.from({ length: DIFF_LINES }, (_, at) => `  ${word}(${at}) // 行`).join('\n')

/** Every fifth commit merges a side branch. The last one holds `long.ts`. */
function createRepository(root: string) {
  // fast-import expects the length in bytes, not in characters: 行 is one character but three bytes
  // in UTF-8. With a wrong length it would misread the rest of the stream.
  const data = (text: string) => `data ${Buffer.byteLength(text)}\n${text}\n`
  // Marks count from 1, and the first commit has no parent. Commits 3 and 4 both start from 2, and
  // 5 follows 4 and merges 3; the same shape repeats every five. Each commit is a second younger
  // than the one before, so order by date is also order by mark.
  const commitOf = (mark: number) =>
    [
      `commit refs/heads/main\nmark :${mark}\ncommitter Ann <ann@localhost> ${1_700_000_000 + mark} +0000\n`,
      data(`修改第 ${mark} 处: keep the export in step`),
      mark > 1 ? `from :${mark % 5 === 4 ? mark - 2 : mark - 1}\n` : '',
      mark % 5 ? '' : `merge :${mark - 2}\n`,
      mark === COMMITS ? `M 644 inline long.ts\n${data(textOf('read'))}` : '',
    ].join('')
  git(root, ['init', '-q', '-b', 'main'])
  // One stream to one process makes the whole history; a git commit for each would start thousands
  // of processes.
  git(root, ['fast-import', '--quiet'], Array.from({ length: COMMITS }, (_, at) => commitOf(at + 1)).join(''))
  // fast-import writes objects and moves the branch but leaves the working tree alone. The reset
  // is what puts long.ts on disk, where the turn later edits it.
  git(root, ['reset', '-q', '--hard'])
}

/**
 * The session that the page shows is tied to the project's folder, and the page is then loaded
 * anew, so it must be ready again before a scene begins.
 */
async function bindViewedSession(page: Page, workspacePath: string) {
  await page.evaluate(async (workspacePath) => {
    // The page must already have an active session, for its id is read from local storage.
    const params = { sessionId: localStorage.getItem('zolvia.active.session.v1')!, workspacePath }
    await zolvia.gatewayRpc({ method: 'memory.session_workspace_set', params })
    await zolvia.setActiveSessionWorkspace?.(params)
  }, workspacePath)
  await page.reload()
  await pageReady(page)
}

/** By hand: the driver's own helpers would be the longest tasks in the page. */
const clickAndAwait = (page: Page, button: string, condition: string) =>
  page.evaluate(`(async () => {
    performance.mark('begin')
    document.querySelector('${button}').click()
    do await new Promise((resolve) => setTimeout(resolve, 20))
    while (!(${condition}))
    await new Promise((resolve) => setTimeout(resolve, 500))
  })()`)

/**
 * A scene runs in the order prepare, play, bare text. Only the last two are recorded.
 */
interface Scene {
  script?: ModelScript
  /** Not measured. */
  prepare?(page: Page, project: string): Promise<unknown>
  /**
   * Must set the mark 'begin' in the page, which recordPageWork is told to look for. The scenes do
   * so through clickAndAwait.
   */
  play(page: Page): Promise<unknown>
  /** The same text, put into a bare page at once. */
  bareText: string
}

const row = (name: string, { script = [], prepare, play, bareText }: Scene): BenchRow => ({
  name: `longest task: ${name}`,
  unit: 'ms',
  floor: 'its text in a bare page',
  goal: under(100),
  // Every row opens a window and makes a repository of its own, so no scene sees what another has
  // changed.
  measure: () =>
    inRealWindow(script, async (page, { project }) => {
      createRepository(project)
      await bindViewedSession(page, project)
      await page.waitForSelector('.monaco-editor .view-line') // start-up opens a file, which is not measured here
      await prepare?.(page, project)
      const { longest: value } = await recordPageWork(page, 'begin', () => play(page))
      // The floor has to come last, since showBare replaces the whole body and leaves nothing of
      // the program to play in.
      const { longest: floor } = await recordPageWork(page, 'begin', () => showBare(page, bareText))
      return { value, floor }
    }),
})

const showBare = (page: Page, textContent: string) =>
  page.evaluate(async (textContent) => {
    performance.mark('begin')
    document.body.replaceChildren(Object.assign(document.createElement('pre'), { textContent }))
    // Leaves time for layout and painting, which come after the script, to fall within the
    // recording.
    await new Promise((resolve) => setTimeout(resolve, 500))
  }, textContent)

/**
 * Also pasted between single quotes into the shell script below, so it must not contain a single
 * quote itself.
 */
const FLOOD_LINE = '\x1b[32m编译\x1b[0m src/export/customer-report.ts: 120 rows written in 4 ms'

export const rows = [
  row(`scrolling through ${COMMITS} commits`, {
    // The condition 'true' holds at once, so this only opens the tab and lets it rest for half a
    // second.
    prepare: (page) => clickAndAwait(page, '#side-tab-scm', 'true'),
    // The condition does the scrolling itself: every check sends the list to its end again, until
    // all the commits have rows. An assignment yields the value assigned, here 1e9, so the && goes
    // on to the count however far the list really moved.
    play: (page) =>
      clickAndAwait(
        page,
        '#scm-modes [data-mode=history]',
        `(document.getElementById('scm-history-list').scrollTop = 1e9) && document.getElementsByClassName('scm-commit').length === ${COMMITS}`,
      ),
    bareText: '修改第 1 处: keep the export in step\n'.repeat(COMMITS),
  }),
  row(`a turn's diff, ${DIFF_LINES} lines rewritten`, {
    script: [
      {
        toolCalls: [
          { name: 'fs_edit', args: { filePath: 'long.ts', oldString: 'read', newString: 'load', replaceAll: true } },
        ],
      },
      { text: '做完了。' },
    ],
    // The whole turn, with its edit of 5000 lines, is over before the recording; only opening the
    // diff is measured.
    async prepare(page) {
      await page.fill('#chat-input', '开始')
      await page.keyboard.press('Enter')
      await page.waitForSelector('.msg-file-change-summary')
    },
    play: (page) => clickAndAwait(page, '#side-tab-changes', `document.querySelector('#changes-file-view .diff-add')`),
    bareText: textOf('read') + textOf('load'),
  }),
  row('the same in source control', {
    // The last commit holds the text with read, so writing load straight to disk leaves an
    // uncommitted change in every line, without any turn of the agent.
    prepare: async (_page, project) => writeFileSync(join(project, 'long.ts'), textOf('load')),
    play: (page) => clickAndAwait(page, '#side-tab-scm', `document.querySelector('#scm-file-view .diff-add')`),
    bareText: textOf('read') + textOf('load'),
  }),
  row(`${FLOOD_MB} MB of terminal output, half of it one line`, {
    // Each half is 25 MB: first coloured lines, then words whose line breaks tr turns into spaces,
    // which makes a single line. The echo ends that line, so END stands on its own. FLOOD_MB must
    // be even, as head takes no fraction.
    async prepare(page, project) {
      const half = `head -c ${FLOOD_MB / 2}M`
      writeFileSync(
        join(project, 'flood'),
        `sleep 1; yes '${FLOOD_LINE}' | ${half}; yes word | tr '\\n' ' ' | ${half}; echo; echo END`,
      )
      await page.click('#side-tab-terminal')
      await page.click('#terminal-pane')
      await page.keyboard.type('sh flood')
    },
    // Enter is pressed before the mark is set, and the script's sleep of one second keeps the
    // flood from starting ahead of it.
    async play(page) {
      await page.keyboard.press('Enter')
      await clickAndAwait(
        page,
        '#terminal-pane',
        `document.getElementById('terminal-lines').lastChild?.textContent.endsWith('END\\n')`,
      )
    },
    bareText: `${FLOOD_LINE}\n`.repeat(4000),
  }),
]
