// What the whole desktop program keeps of 500 turns with a plan, an MCP server, a language server, the index and the
// browser at work. `SOAK_TURNS` sets another multiple of 50.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type ChatBody, startModelService } from '../../test/fixtures/agent/model-service.ts'
import { createDesktopUser, pageReady, processesOf, spawnDesktop } from '../../test/fixtures/desktop/desktop-program.ts'
import type { BenchRow } from '../bench.ts'
import { type Goal, timesFloor, under } from '../bench-report.ts'
import { PROBED_ENV, takeVitals, type Vitals } from '../soak/vitals.ts'
import { createModel, prepareProject, startWork } from '../soak/workload.ts'

/**
 * Plays one long run of the desktop program against a scripted model, takes its vitals after every
 * 50 turns, and makes rows that compare the last look with the one after turn 100. The rows share
 * that single run: the first measure starts it, and the others await the same promise. Page errors
 * and error lines of the log join the model's own failures in one array, and processes that
 * outlive the program are counted after it has quit.
 */
export const onlyWhenNamed = true

/**
 * An unset, unreadable or zero value gives 500. The rows read the looks at this turn and at turn
 * 100, so it must be at least 100 as well.
 */
const TURNS = Number(process.env.SOAK_TURNS) || 500
const TURNS_PER_LOOK = 50
/** Until then code is compiled, and caches, undo records and each session's first page fill. */
const WARM_UP_TURNS = 100

const describe = (vitals: Vitals) =>
  Object.entries(vitals)
    .map(([name, value]) => `${name} ${Number(value.toFixed(1))}`)
    .join(', ')

async function soak() {
  const user = createDesktopUser(mkdtempSync(join(tmpdir(), 'zolvar-bench-')))
  // Handed to the program as TMPDIR, so that what it leaves there can be listed after quitting and
  // goes with the home folder.
  const temporary = join(user.home, 'tmp')
  mkdirSync(temporary)
  prepareProject(user)
  const { answer, failures } = createModel()
  const aside = ({ stream }: ChatBody) => (stream ? null : { text: '标题' })
  await using model = await startModelService(({ body }) => answer(body), { aside })
  user.configureModel(model.baseUrl)
  const program = spawnDesktop(user, { env: { ...PROBED_ENV, TMPDIR: temporary } })
  const looks: Record<string, Vitals> = {}
  try {
    const page = await program.connect()
    page.on('pageerror', ({ message }) => failures.push(message))
    await pageReady(page)
    const work = await startWork(page, user)
    for (let turn = 0; turn < TURNS; ) {
      // The turn is played under its old number and counted at once: play gets 0 to 49 before the
      // first look, which is stored under 50.
      await work.play(turn++)
      // The service keeps its requests; emptying them stops this process from piling up the
      // transcripts of hundreds of turns.
      for (const { body } of model.requests) body.messages = body.tools = []
      if (turn % TURNS_PER_LOOK) continue
      await work.viewFirstSession()
      looks[turn] = await takeVitals(page, user)
      console.log(`  after ${turn}: ${describe(looks[turn]!)}`)
    }
    // Must come before the log and the processes are read, since only what is still running after
    // it counts as left.
    await program.quit()
    const logged = readFileSync(join(user.userData, 'logs', 'main.log'), 'utf8').split('\n')
    failures.push(...logged.filter((line) => line.includes('[error]')))
    const left = processesOf(user).map(({ command }) => command)
    // Two are not ours: the TypeScript server leaves a folder at each start, and the compiler keeps its cache there.
    console.log(`  left in the temporary folder: ${readdirSync(temporary).join(', ')}`)
    for (const line of [...failures, ...left]) console.error(`  ${line}`)
    return { looks, failures: failures.length, left: left.length }
  } finally {
    // Needed when something above throws. After a good run it is the second call, so quitting
    // twice must do no harm.
    await program.quit()
    rmSync(user.home, { recursive: true, force: true, maxRetries: 5 })
  }
}

let result: ReturnType<typeof soak> | undefined

/**
 * Keeps the promise, not its result, so that a row asking while the run is under way joins it. A
 * failed run fails each row that awaits it.
 */
const soaked = () => (result ??= soak())

const level = (figure: keyof Vitals, name: string, unit: string, goal?: Goal): BenchRow => ({
  name,
  unit,
  goal,
  floor: `after ${WARM_UP_TURNS}`,
  async measure() {
    const { looks } = await soaked()
    return { value: looks[TURNS]![figure], floor: looks[WARM_UP_TURNS]![figure] }
  },
})

/**
 * Counts are whole numbers, so a goal under 1 leaves room for zero only.
 */
const none = (figure: 'failures' | 'left', name: string): BenchRow => ({
  name,
  unit: '',
  goal: under(1),
  measure: async () => ({ value: (await soaked())[figure] }),
})

/**
 * A heap of 100 MB after the warm-up may reach 115 MB by the last turn.
 */
const HELD = timesFloor(1.15)
/** The system takes freed memory back late. */
const RESIDENT = timesFloor(1.5)

export const rows = [
  level('mainHeap', `the main process's heap after ${TURNS} turns`, 'MB', HELD),
  level('mainResident', 'its resident memory', 'MB', RESIDENT),
  level('coreHeap', "the core's heap", 'MB', HELD),
  level('coreResident', 'its resident memory', 'MB', RESIDENT),
  level('pageHeap', "the page's heap", 'MB', HELD),
  level('nodes', 'its nodes', '', HELD),
  level('listeners', 'its listeners', '', HELD),
  level('browserResident', "the browser's resident memory", 'MB', RESIDENT),
  level('serversResident', 'that of language and MCP servers', 'MB', RESIDENT),
  level('handles', 'open files of main process and core', '', HELD),
  level('processes', 'processes', '', HELD),
  level('databases', 'ledger and index, which hold the history', 'MB'),
  level('profile', "the browser's folders", 'MB'),
  level('otherData', 'the other data: logs and undo records', 'MB'),
  none('failures', 'failed tool calls and errors in page and log'),
  none('left', 'processes left after quitting'),
]
