// What grows with the age and the size of what a user has: each figure at one, four and sixteen times the size, and the
// exponent with which it grows. 0: it costs the same; 1: it costs as much more as there is more.
import { execFileSync } from 'node:child_process'
import { appendFileSync, globSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { LEDGER_FILE } from '../../src/foundation/home/user-data-dir.ts'
import { invokeByName } from '../../src/gateway/methods.ts'
import { openStore } from '../../src/zolvar-core/store/open.ts'
import { startCoreGateway } from '../../test/fixtures/agent/core-gateway.ts'
import { startRealCore } from '../../test/fixtures/agent/real-core.ts'
import { toolRow } from '../../test/fixtures/agent/trace-tool.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { median, medianTime } from '../measure.ts'
import { copySources } from '../real-sources.ts'

export const onlyWhenNamed = true

/**
 * Has to rise and to begin with 1. The last entry is taken for the largest size and also for the
 * ratio between the largest and the smallest, which is true only if the first is 1.
 */
const SCALES = [1, 4, 16]

interface Growth {
  name: string
  unit: string
  /** The exponent has to stay below it. */
  limit: number
  /** At the largest size. */
  most?: number
  /**
   * Builds its own data of the given scale and returns one figure in `unit`. The time it takes to
   * prepare that data is not part of the figure.
   */
  measure(scale: number): Promise<number>
}

/**
 * Turns one description into four rows: one for each scale, and one for the exponent. They share
 * `values`, so they have to be measured in the order in which they are returned, each once.
 */
function rowsOf({ name, unit, limit, most, measure }: Growth): BenchRow[] {
  const values: number[] = []
  const atScales = SCALES.map((scale) => ({
    name: `${name}, ${scale} ×`,
    unit,
    goal: most && scale === SCALES.at(-1) ? under(most) : undefined,
    async measure() {
      const value = await measure(scale)
      values.push(value)
      return { value }
    },
  }))
  // The slope between the first and the last figure on logarithmic scales; the middle one has no
  // part in it. From 10 ms to 20 ms over 16 times the size it is log 2 / log 16 = 0.25, and from
  // 10 ms to 160 ms it is 1. A figure that shrinks counts as 0.
  const exponent = async () => ({
    value: Math.max(0, Math.log(values.at(-1)! / values[0]!) / Math.log(SCALES.at(-1)!)),
  })
  return [...atScales, { name: `${name}: exponent`, unit: '', goal: under(limit), measure: exponent }]
}

function scratchFolder() {
  const folder = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  return { folder, [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true }) }
}

/**
 * At scale 1. The largest project has 16 times as many, 80,000.
 */
const FILES = 5000
const FOLDER_FILES = 50

/** A project whose files import their neighbour. */
function writeProject(root: string, count: number): string[] {
  return Array.from({ length: count }, (_, i) => {
    // 50 files to a part and 20 parts to an area. Module 1234 is in the 24th group, counted from
    // 0, so it lies in `area1/part4`.
    const folder = path.join(
      root,
      `area${Math.floor(i / FOLDER_FILES / 20)}`,
      `part${Math.floor(i / FOLDER_FILES) % 20}`,
    )
    if (i % FOLDER_FILES === 0) mkdirSync(folder, { recursive: true })
    const file = path.join(folder, `module${i}.ts`)
    // Twelve calls to names out of a fixed set of 997. Module 0 calls `handle0` to `handle11`,
    // module 1 `handle7` to `handle18`. A larger project has more callers for each name, not more
    // names.
    const body = Array.from(
      { length: 12 },
      (_, k) => `  const step${k} = handle${(i * 7 + k) % 997}(input, ${k})\n`,
    ).join('')
    writeFileSync(
      file,
      `import { run${i - 1} } from './module${i - 1}.ts'\n\nexport function run${i}(input: string) {\n${body}  return run${i - 1}(input)\n}\n`,
    )
    return file
  })
}

async function withIndexes<T>(
  root: string,
  measure: (core: Awaited<ReturnType<typeof startRealCore>>) => T,
): Promise<Awaited<T>> {
  await using core = await startRealCore()
  const { configure, invoke } = core.bridge
  // The core has to know its data folder before it is asked to build an index.
  await configure({ data_dir: core.dataDir })
  // Both builds are awaited here, so that `measure` finds complete indexes and its figure holds
  // nothing of the first build.
  await Promise.all([invoke('codebase.index', { workspaceRoot: root }), invoke('graph.index', { workspaceRoot: root })])
  // Without the `await` the core would be released before an asynchronous `measure` had ended.
  return await measure(core)
}

/** Of both indexes, from the call to the end of the build. */
async function refreshAfterOneLine(scale: number): Promise<number> {
  using scratch = scratchFolder()
  const root = scratch.folder
  const files = writeProject(root, scale * FILES)
  // From the middle of the project. The count is even at all scales, so the division gives a whole
  // index.
  const file = files[files.length / 2]!
  const changedPaths = [path.relative(root, file)]
  return await withIndexes(root, ({ bridge: { invoke } }) =>
    medianTime(9, async () => {
      // One more line in each run, so that the content differs from what was indexed the time
      // before.
      appendFileSync(file, '// changed\n')
      // One index after the other, so the time is the sum of both. The starting call only sets the
      // build going; its end is seen in the status.
      for (const kind of ['codebase', 'graph'] as const) {
        await invoke(`${kind}.index.start`, { workspaceRoot: root, changedPaths })
        // Asks again without a pause, so the end is noticed at most about one request late. Each
        // request is awaited, which leaves the core free to work between them.
        while ((await invoke(`${kind}.status`, { workspaceRoot: root })).indexing);
      }
    }),
  )
}

async function sizeBesideSources(scale: number): Promise<number> {
  using scratch = scratchFolder()
  const sizeOf = (paths: string[]) => paths.reduce((sum, file) => sum + statSync(file).size, 0)
  const sources = copySources(scratch.folder, scale * 600)
  // The indexes lie in the core's data folder, not beside the sources, and are measured while the
  // core still runs.
  const size = await withIndexes(scratch.folder, ({ dataDir }) =>
    sizeOf(globSync(path.join(dataDir, 'index/*.sqlite'))),
  )
  return size / sizeOf(sources)
}

const CONVERSATIONS = 100
const TEXT = 'The request handler asks the session store for the turn, and waits until it has ended. '.repeat(12)

/** The ledger's size beside that of a new one with the conversations that are left. */
async function ledgerAfterDeletions(scale: number): Promise<number> {
  using scratch = scratchFolder()
  const file = path.join(scratch.folder, LEDGER_FILE)
  const store = openStore(scratch.folder)
  store.forgetDeleted()
  // Twenty messages in each conversation, by user and assistant in turn: 2,000 messages at scale 1
  // and 32,000 at scale 16.
  const ids = Array.from({ length: scale * CONVERSATIONS }, () => {
    const { id: sessionId } = store.sessions.create({})
    for (let i = 0; i < 20; i++)
      store.messages.append({ sessionId, role: i % 2 ? 'assistant' : 'user', content: `${i} ${TEXT}` })
    return sessionId
  })
  // Keeps the conversations 0, 10, 20 and so on. Of the 100 at scale 1, ten are left.
  for (const [i, id] of ids.entries()) if (i % 10) store.sessions.remove(id)
  // Closed before the file is opened again and measured, so that no open connection of the store
  // is involved.
  store.close()
  using db = new DatabaseSync(file)
  // Writes a compact copy without free pages and leaves the ledger itself as it is. A quotient of
  // 1 means that the deletions left no unused space; 1.5 means half as much again as is needed.
  db.prepare('VACUUM INTO ?').run(`${file}.new`)
  return statSync(file).size / statSync(`${file}.new`).size
}

/**
 * Must not exceed the 100 lines of the smallest file, because each edit takes a line of its own.
 */
const EDITS = 50

/** What one edit of a line adds to the ledger, in KB. */
async function ledgerPerEdit(scale: number): Promise<number> {
  const { gateway, dataDir, stop } = await startCoreGateway()
  const call = (method: string, params: object) => invokeByName(gateway, method, params) as Promise<{ id: string }>
  using ledger = new DatabaseSync(path.join(dataDir, LEDGER_FILE), { readOnly: true })
  const pages = () => Number(Object.values(ledger.prepare('PRAGMA page_count').get()!)[0])
  const { id: sessionId } = await call('memory.session_create', {})
  const lines = Array.from({ length: scale * 100 }, (_, i) => `const value${i} = compute(${i}, 'a line of the file')`)
  // Counted once the session exists, so that its own rows are not charged to the edits.
  const before = pages()
  for (let edit = 0; edit < EDITS; edit++) {
    // Both full texts go along although one line differs, as 100, 400 or 1,600 lines. A ledger
    // that kept them whole would grow with the file, and the exponent would show it. The text
    // before has to be joined before the line below changes it.
    const diff = { beforeText: lines.join('\n'), afterText: '', added: 1, removed: 1 }
    lines[edit] += ' // edited'
    diff.afterText = lines.join('\n')
    const tools = [toolRow('fs_edit', { filePath: '/project/file.ts' }, { result: { ok: true, diff } })]
    // A different run for each edit, so that the traces add up instead of replacing one another.
    await call('agent.trace_save', { runId: `run${edit}`, sessionId, trace: [{ round: 1, tools }], phase: 'done' })
  }
  const added = pages() - before
  await gateway.stop()
  await stop()
  // Counts a page as 4 KB, SQLite's default. 100 new pages over 50 edits would be 8 KB for each,
  // just the bound of the row.
  return (added * 4) / EDITS
}

const MEMORIES = 50_000
const DIMS = 768

/** Among so many facts with vectors, whose words are as unevenly common as in a language. */
async function withMemories(
  scale: number,
  measure: (memories: ReturnType<typeof openStore>['memories']) => Promise<number>,
) {
  using scratch = scratchFolder()
  const store = openStore(scratch.folder)
  // Here the constant is the largest size, unlike the counts above: 3,125 memories at scale 1,
  // 12,500 at 4 and 50,000 at 16.
  const count = (MEMORIES * scale) / SCALES.at(-1)!
  for (let at = 0; at < count; at += 500) {
    // In batches of 500, the last one cut to what is left: 3,125 memories are six full batches and
    // one of 125. The ids are needed first, as the vectors are stored by id.
    const added = Array.from({ length: Math.min(500, count - at) }, () => store.memories.add(newMemory()).id)
    store.memories.setVectors(
      'model',
      added.map((id) => ({ id, vector: randomVector() })),
    )
  }
  const value = await measure(store.memories)
  store.close()
  return value
}

/**
 * The logarithm of the number is evenly spread, so small numbers are far more common. A random 0.5
 * gives the square root of 20,000, `word141`; everything below 0.07 gives `word1`, so about one
 * word in fourteen is that one.
 */
const randomWord = () => `word${Math.floor(Math.exp(Math.random() * Math.log(20_000)))}`
const randomWords = (count: number) => Array.from({ length: count }, randomWord).join(' ')
/**
 * Centred on zero, so that the vectors point in all directions instead of sharing one half of each
 * axis.
 */
const randomVector = () => Array.from({ length: DIMS }, () => Math.random() - 0.5)
const newMemory = () => ({ content: randomWords(25), kind: 'fact', importance: 3, scope: 'global', source: 'bench' })

/**
 * The fifty new memories stay in the store, but they are few beside the 3,125 of the smallest
 * size, so the scale holds.
 */
const addMemory = (scale: number) => withMemories(scale, (memories) => medianTime(50, () => memories.add(newMemory())))

const recallMemory = (scale: number) =>
  withMemories(scale, (memories) =>
    medianTime(50, () => memories.find(randomWords(8), 'global', 8, { model: 'model', vector: randomVector() })),
  )

async function endOfIdleTurn(scale: number): Promise<number> {
  using scratch = scratchFolder()
  const workspaceRoot = scratch.folder
  writeProject(workspaceRoot, scale * 2000)
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=bench', '-c', 'user.email=bench@localhost', ...args], { cwd: workspaceRoot })
  // Everything is committed before the first turn, so the turns begin and end on a project without
  // changes.
  git('init', '-q')
  git('add', '-A')
  git('commit', '-q', '-m', 'first')
  const { gateway, stop } = await startCoreGateway()
  gateway.setSessionWorkspaceContext('bench', workspaceRoot)
  const times: number[] = []
  for (let turn = 0; turn < 10; turn++) {
    // Each turn has its own id; beginning and end find each other by it.
    const ids = { sessionId: 'bench', turnId: `turn${turn}` }
    await invokeByName(gateway, 'undo.turn_begin', { ...ids, workspaceRoot, runWorkspaceRoot: workspaceRoot })
    // Starts after the beginning of the turn is done, so that only its end is counted.
    const startedAt = performance.now()
    await invokeByName(gateway, 'undo.turn_finalize', ids)
    times.push(performance.now() - startedAt)
  }
  await gateway.stop()
  await stop()
  return median(times)
}

export const rows: BenchRow[] = [
  { name: 'the indexes after one changed line', unit: 'ms', limit: 0.2, measure: refreshAfterOneLine },
  { name: 'the indexes beside their sources', unit: '×', limit: 0.1, most: 0.33, measure: sizeBesideSources },
  {
    name: 'the ledger beside what 90 % deletions left',
    unit: '×',
    limit: 0.1,
    most: 1.5,
    measure: ledgerAfterDeletions,
  },
  { name: 'the ledger by an edit of one line', unit: 'KB', limit: 0.1, most: 8, measure: ledgerPerEdit },
  { name: 'a new memory', unit: 'ms', limit: 0.2, most: 10, measure: addMemory },
  { name: 'recall of a memory', unit: 'ms', limit: 0.9, most: 50, measure: recallMemory },
  { name: 'the end of a turn that did nothing', unit: 'ms', limit: 0.2, measure: endOfIdleTurn },
].flatMap(rowsOf)
