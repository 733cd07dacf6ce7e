// A long day's work in the real window: a project, the model's part in each kind of turn, and the user's.
import { execFileSync } from 'node:child_process'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { writeJsonFile } from '../../src/foundation/base/json-file.ts'
import { MCP_SERVERS_FILE } from '../../src/foundation/home/user-data-dir.ts'
import type { ChatBody, ScriptedAnswer } from '../../test/fixtures/agent/model-service.ts'
import { type DesktopUser, pageReady } from '../../test/fixtures/desktop/desktop-program.ts'
import { seedSession } from '../../test/fixtures/desktop/window-ledger.ts'
import { writeFiles } from '../../test/fixtures/files/write-files.ts'
import { useLanguageServers } from '../../test/fixtures/servers/language-servers.ts'
import { TINY_SERVER } from '../../test/fixtures/servers/mcp-programs.ts'

/**
 * Plays numbered turns against a scripted model. The number is what ties the two sides together:
 * `play` asks a question that contains it, and `answer` finds it in the messages and looks up the
 * calls for that kind of turn. `prepareProject` has to lay down the files that these calls name
 * before any turn runs. `startWork` then seeds the sessions and the plan that `play` uses. Turns
 * are to be played in sequence, since some rely on what the one before left on screen.
 */
const MODULES = 60
/** Turns. Each session's browser takes seconds to start. */
const BROWSE_EVERY = 50
/**
 * Shares no factor with the ten kinds, so a kind moves through the sessions: `read` at turns 0, 10
 * and 20 uses sessions 0, 1 and 2.
 */
const LASTING_SESSIONS = 3
const ANSWER = `## 结论\n\n${'慢在取客户名称，见 `findOrders`。'.repeat(3)}\n\n\`\`\`ts\nconst total = 1\n\`\`\`\n\n1. 分批\n2. 加索引`

/** A tool, its arguments, and a piece of its result that shows that it worked. */
type Call = [name: string, args: object, shows: string]

/**
 * Turn 61 comes back to `src/orders1.ts`. As 60 is a multiple of the ten kinds, a file meets the
 * same kind each time.
 */
const fileOf = (turn: number) => `src/orders${turn % MODULES}.ts`
const moduleText = (n: number, limit: number) =>
  `import { findOrders } from './find.ts'\n\nexport function countOrders${n}() {\n  return findOrders(${limit}).length\n}\n`

const read = (turn: number): Call => ['fs_read_file', { filePath: fileOf(turn) }, 'countOrders']
const write = (turn: number): Call => [
  'fs_write_file',
  { filePath: fileOf(turn), content: moduleText(turn % MODULES, turn) },
  fileOf(turn),
]
const exec = (command: string, shows: string): Call => ['host_exec', { command }, shows]

/** The calls of each kind of turn, one a round. The turns take the kinds in this order, again and again. */
const TURNS = {
  read: (turn) => [['fs_list_dir', { dirPath: 'src' }, 'find.ts'], read(turn)],
  // The edit adds a term and leaves `).length` in place for the next one: `findOrders(1)` becomes
  // `findOrders(1 + 1)` at turn 1 and `findOrders(1 + 1 + 61)` at turn 61. The file therefore
  // always differs, and the diff has something to show.
  edit: (turn) => [
    read(turn),
    ['fs_edit', { filePath: fileOf(turn), oldString: ').length', newString: ` + ${turn}).length` }, fileOf(turn)],
    exec('git diff --stat', 'changed'),
  ],
  search: () => [
    ['grep', { pattern: 'findOrders' }, 'orders1'],
    ['codebase_search', { query: 'findOrders' }, 'find.ts'],
    ['graph', { operation: 'callers', name: 'findOrders' }, 'countOrders'],
  ],
  // The file `begun` tells `stopTheCommand` that the shell is running. The expected text is empty,
  // which any result contains, so a stopped command is not counted as a failure.
  stopped: () => [exec('touch begun; sleep 300', '')],
  servers: (turn) => [
    ['lsp', { operation: 'hover', filePath: fileOf(turn), line: 4, character: 12 }, 'limit: number'],
    ['mcp_tiny__about', {}, 'version'],
  ],
  // `made.txt` comes last, and `takeBack` waits for it to disappear.
  takenBack: (turn) => [read(turn), write(turn), exec('seq 3000 > made.txt; wc -l made.txt', '3000')],
  // `--allow-empty` lets the commit succeed when no tracked file has changed.
  command: (turn) => [exec(`git commit -qam 'turn ${turn}' --allow-empty; seq 5000`, '5000')],
  /** These two in a session of their own, which is then deleted. */
  opening: (turn) => [read(turn), write(turn)],
  // This kind falls on turns ending in 8, so of 8, 18, 28, 38 and 48 only turn 8 opens the
  // browser, and then turn 58.
  closing: (turn) => [
    turn % BROWSE_EVERY < 10 ? ['browser_navigate', { url: 'page.html' }, 'Orders page'] : read(turn),
  ],
  plan: (turn) => [read(turn), ['glob', { pattern: 'src/*.ts' }, 'orders1']],
} satisfies Record<string, (turn: number) => Call[]>

const KINDS = Object.keys(TURNS) as (keyof typeof TURNS)[]
/**
 * Object keys keep the order in which they are written, so moving an entry of `TURNS` changes
 * which turn does what. Turn 13 is `stopped`, at index 3.
 */
const kindOf = (turn: number) => KINDS[turn % KINDS.length]!
/**
 * `answer` searches for exactly this wording around the number; change both together.
 */
const questionOf = (turn: number) => `第 ${turn} 件事: ${kindOf(turn)} (tiny about)`

export function prepareProject({ project, userData }: DesktopUser) {
  // With the whole library, each check of an edit would take seconds.
  const compilerOptions = { noEmit: true, allowImportingTsExtensions: true, lib: ['es5'], skipLibCheck: true }
  writeFiles(project, {
    ...Object.fromEntries(Array.from({ length: MODULES }, (_, n) => [fileOf(n), moduleText(n, 1)])),
    'src/find.ts': 'export function findOrders(limit: number) {\n  return Array<string>(limit)\n}\n',
    'page.html': '<title>Orders page</title><h1>Orders</h1>',
    'tsconfig.json': JSON.stringify({ compilerOptions }),
  })
  // The identity is set in the project, so the commit does not depend on the machine's git
  // settings. It also gives `git diff` a state to compare with.
  const commit = 'git init -q; git config user.name Ann; git config user.email a@b.c; git add .; git commit -qm start'
  execFileSync('sh', ['-c', commit], { cwd: project })
  useLanguageServers(userData)
  const tiny = { id: 'tiny', name: 'tiny', command: process.execPath, args: [TINY_SERVER] }
  writeJsonFile(join(userData, MCP_SERVERS_FILE), { custom: [tiny], enabled: { tiny: true } })
}

export function createModel() {
  /** Calls whose result did not show what it should. */
  const failures: string[] = []

  // Keeps no count of rounds: the tool results since the question tell how far the turn has come.
  // With none, the first call goes out; with two, the second is checked and the third goes out;
  // after the last call comes the closing text. The conversation must contain a numbered question,
  // or there is no kind to look up.
  function answer({ messages }: ChatBody): ScriptedAnswer {
    const turnOf = (content: unknown) => [...JSON.stringify(content ?? '').matchAll(/第 (\d+) 件事/g)].at(-1)?.[1]
    // The latest user message with a number starts the turn; user messages without one are passed
    // over.
    const start = messages.findLastIndex(({ role, content }) => role === 'user' && turnOf(content))
    const turn = Number(turnOf(messages[start]?.content))
    const results = messages.slice(start).filter(({ role }) => role === 'tool')
    const calls: Call[] = TURNS[kindOf(turn)](turn)
    // Before the first result the index is -1, which gives no call and so no check.
    const [last, result] = [calls[results.length - 1], String(results.at(-1)?.content)]
    if (last && !result.includes(last[2])) failures.push(`turn ${turn}, ${last[0]}: ${result.slice(0, 300)}`)
    const next = calls[results.length]
    // Splits after each full stop and keeps it, so the answer arrives in four pieces.
    if (!next) return { text: ANSWER.split(/(?<=。)/) }
    return { reasoning: ['先看看，', '再动手。'], toolCalls: [{ name: next[0], args: next[1] }] }
  }

  return { answer, failures }
}

// By the page's own means: the driver's locators would leave their own things in its heap.
const press = (page: Page, selector: string) =>
  until(selector, () =>
    page.evaluate((selector) => {
      // The last match belongs to the newest element. When there is none yet, false makes `until`
      // try again, and after the one click it stops.
      const last = [...document.querySelectorAll<HTMLElement>(selector)].at(-1)
      last?.click()
      return Boolean(last)
    }, selector),
  )

/**
 * Tests at once and then every 50 ms; after a minute it throws, naming what was awaited.
 */
async function until(what: string, holds: () => unknown) {
  for (const deadline = Date.now() + 60_000; !(await holds()); await sleep(50))
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${what}`)
}

export async function startWork(page: Page, user: DesktopUser) {
  const countOf = (selector: string) =>
    page.evaluate((selector) => document.querySelectorAll(selector).length, selector)
  const shown = (selector: string) => until(selector, () => countOf(selector))
  const viewed = () => page.evaluate(() => localStorage.getItem('zolvia.active.session.v1')!)
  const rowOf = (sessionId: string) => `.history-row[data-session-id="${sessionId}"]`

  const sessions: string[] = []
  for (let n = 0; n < LASTING_SESSIONS; n++)
    sessions.push(await seedSession(page, `lasting ${n}`, { workspacePath: user.project }))
  // The seeded sessions are looked for in the history list only after the page has loaded anew.
  await page.reload()
  await pageReady(page)
  await shown('.history-row')
  // The prompt carries number 9, the index of `plan`, so each run of the plan gets that kind's
  // calls, whichever turn started it. The yearly rule leaves the runs to `play`.
  const planId = await page.evaluate(async (plan) => (await zolvia.plansSave!(plan)).plan.id, {
    name: 'soak',
    prompt: questionOf(KINDS.indexOf('plan')),
    rrule: 'FREQ=YEARLY',
    workspace: user.project,
  })

  async function view(sessionId: string) {
    await press(page, `${rowOf(sessionId)} .history-item-main`)
    await shown(`${rowOf(sessionId)}.active`)
    await shown('#boot-chat-progress[aria-busy="false"]')
  }

  async function ask(turn: number, meanwhile?: () => Promise<unknown>) {
    // Submitting and watching for the stop button happen in one call inside the page, frame by
    // frame. A short turn could begin and end between two looks of `until`, and the wait would
    // then fail.
    await page.evaluate(async (text) => {
      document.querySelector<HTMLTextAreaElement>('#chat-input')!.value = text
      document.querySelector<HTMLFormElement>('#chat-form')!.requestSubmit()
      while (!document.querySelector('#composer-send-btn.stopping')) await new Promise(requestAnimationFrame)
    }, questionOf(turn))
    // Runs while the turn is still going, which is the only time that its command can be stopped.
    await meanwhile?.()
    await shown('#composer-send-btn:not(.stopping)')
  }

  async function stopTheCommand() {
    const begun = join(user.project, 'begun')
    await until('the command', () => existsSync(begun))
    // Left in place, the file would make the next `stopped` turn press the button before its
    // command had begun.
    rmSync(begun)
    await press(page, '#composer-send-btn.stopping')
  }

  async function takeBack() {
    await press(page, '[data-action=withdraw]')
    await until('the rollback', () => !existsSync(join(user.project, 'made.txt')))
    // An empty input is falsy, so this waits until the withdrawn question is back in it.
    await until('the question', () => page.evaluate(`document.querySelector('#chat-input').value`))
  }

  async function openNewSession() {
    // Read before the click, since the new session is recognised only by its id being different.
    const before = await viewed()
    await press(page, '.history-folder-group:has(.history-row.active) .history-folder-new')
    await until('a new session', async () => (await viewed()) !== before)
    await page.evaluate(() => zolvia.getWorkspace()) // answered after the calls that bind it
  }

  async function remove(sessionId: string) {
    await press(page, `${rowOf(sessionId)} .history-act-danger`)
    await press(page, '[data-answer="ok"]')
    await until('the deletion', async () => !(await countOf(rowOf(sessionId))))
  }

  // `closing` switches to no session: it works in the one that `opening` left on screen and then
  // deletes it, so it must directly follow that turn, as 8 follows 7. A plan runs without the chat
  // form and returns early.
  async function play(turn: number) {
    const kind = kindOf(turn)
    if (kind === 'plan') return page.evaluate((id) => zolvia.plansRunNow!(id), planId)
    if (kind === 'opening') await openNewSession()
    else if (kind !== 'closing') await view(sessions[turn % LASTING_SESSIONS]!)
    await ask(turn, kind === 'stopped' ? stopTheCommand : undefined)
    if (kind === 'takenBack') await takeBack()
    if (kind === 'closing') await remove(await viewed())
  }

  return { play, viewFirstSession: () => view(sessions[0]!) }
}
