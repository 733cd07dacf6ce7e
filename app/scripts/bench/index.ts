// The code index over 10,000 real source files, taken from the installed packages.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { appendFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { CoreParams, IndexMethod } from '../../src/foundation/core-client/core-protocol.ts'
import { languageOf } from '../../src/foundation/workspace/source-files.ts'
import { loadGrammar } from '../../src/zolvar-core/index/build/outline.ts'
import { readSourceText } from '../../src/zolvar-core/index/source-text.ts'
import { startRealCore } from '../../test/fixtures/agent/real-core.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor, under } from '../bench-report.ts'
import { measureByTurns, medianTime } from '../measure.ts'
import { copySources } from '../real-sources.ts'

/**
 * Even, because the rebuild takes the file at half of it.
 */
const FILES = 10_000
/** The floor of a build is taken on every fifth file; on all of them it would be most of this bench. */
const FLOOR_STEP = 5

async function timeOf(run: () => unknown): Promise<number> {
  const startedAt = performance.now()
  await run()
  return performance.now() - startedAt
}

async function parseOnOneCore(files: string[]): Promise<number> {
  // Grouped by language, so that each grammar is loaded once, and outside the measured time. The
  // sample holds the files 0, 5, 10 and so on, 2,000 of the 10,000.
  const sample = Map.groupBy(
    files.filter((_, i) => i % FLOOR_STEP === 0),
    (file) => languageOf(file)!,
  )
  let total = 0
  for (const [language, some] of sample) {
    const { parser } = await loadGrammar(language)
    total += await timeOf(() => {
      // Reading is part of the time, since all sources of the group are read first, within the
      // call. Files that yield no text are passed over. Each tree is released at once, so that
      // they don't pile up.
      for (const source of some.map(readSourceText)) if ('text' in source) parser.parse(source.text)?.delete()
    })
  }
  // Scales the sample up to all files: 2 s for a fifth of them stand for 10 s.
  return total * FLOOR_STEP
}

async function measureAll() {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  // Declared before the core, and so deleted after it: resources are released in reverse order,
  // and the core never loses the folder it works in.
  using _folder = { [Symbol.dispose]: () => rmSync(root, { recursive: true }) }
  const files = copySources(root, FILES)
  await using core = await startRealCore()
  await core.bridge.configure({ data_dir: core.dataDir })
  const ask = <M extends IndexMethod>(method: M, params?: Omit<CoreParams<M>, 'workspaceRoot'>) =>
    core.bridge.invoke(method, { ...params, workspaceRoot: root } as CoreParams<M>)
  /** Of the core and the process that builds for it, without what all programs of this runtime share. */
  function ownMegabytes() {
    // Linux only: the kernel lists the child processes as numbers with spaces between them, and
    // the filter drops the empty piece at the end. Read anew on each call, because builders come
    // and go.
    const builders = readFileSync(`/proc/${core.pid()}/task/${core.pid()}/children`, 'utf8').split(' ').filter(Boolean)
    // The anonymous part of the resident memory, in KB. Pages mapped from files, such as the
    // runtime's own program, are not in it.
    const own = (pid: string | number) => /^RssAnon:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]
    return [core.pid(), ...builders].reduce<number>((sum, pid) => sum + Number(own(pid)) / 1024, 0)
  }
  // Returns a function that starts the search, for the measurement to call again and again. `-w`
  // takes whole words only, and the output is thrown away, so printing costs nothing.
  const ripgrep = (word: string) => () => once(spawn('rg', ['-w', word], { cwd: root, stdio: 'ignore' }), 'close')
  const rebuild = (method: 'graph.index' | 'codebase.index') =>
    medianTime(9, () => {
      // One more line each time, so that each run has a real change to index. Both kinds of
      // rebuild append to the same file.
      appendFileSync(files[FILES / 2]!, '\n// changed\n')
      return ask(method)
    })

  await ask('graph.status')
  // The floor of both memory rows: the core has answered one request and built nothing yet.
  const bareCore = ownMegabytes()
  const parsing = await parseOnOneCore(files)
  let building = true
  // Not awaited here, so that the loop below can watch the core while it builds. The flag falls on
  // failure too; the loop then ends, and the error comes out where `build` is awaited.
  const build = timeOf(() => Promise.all([ask('graph.index'), ask('codebase.index')])).finally(() => (building = false))
  let longestPing = 0
  let peak = 0
  for (; building; await pause(10)) {
    // One ping at a time, about 10 ms after the last one was answered. A core that is blocked for
    // 300 ms shows up as a ping of about that length.
    longestPing = Math.max(longestPing, await timeOf(() => core.bridge.invoke('core.ping', {})))
    peak = Math.max(peak, ownMegabytes())
  }

  // Ripgrep looks for one word, which is the query itself unless another is given. A query in
  // plain words needs one, since the whole phrase would hardly stand in a source.
  const search = (query: string, word = query) => measureByTurns(() => ask('codebase.search', { query }), ripgrep(word))
  const callers = (name: string) => measureByTurns(() => ask('graph.callers', { name }), ripgrep(name))
  // The entries are worked out from top to bottom, each awaited before the next begins, so no two
  // disturb each other. The queries run after the rebuilds, and the minute of rest comes last.
  return {
    build: { value: await build, floor: parsing },
    ping: { value: longestPing },
    graphRebuild: { value: await rebuild('graph.index') },
    snippetRebuild: { value: await rebuild('codebase.index') },
    name: await search('createServer'),
    words: await search('parse the header of a response', 'header'),
    commonWord: await search('value'),
    symbol: await measureByTurns(() => ask('graph.symbol_search', { query: 'Server' }), ripgrep('Server')),
    callers: await callers('isArrayLike'),
    commonCallers: await callers('get'),
    peak: { value: peak, floor: bareCore },
    after: { value: await pause(60_000).then(ownMegabytes), floor: bareCore },
  }
}

/**
 * All rows read from this one run. The first to be measured starts it and waits for everything,
 * the minute at the end included.
 */
let figures: ReturnType<typeof measureAll> | undefined

function row(key: keyof Awaited<ReturnType<typeof measureAll>>, name: string, rest: Partial<BenchRow> = {}): BenchRow {
  // `rest` comes after the unit, so that the memory rows can replace ms with MB, and before
  // `measure`, which it cannot replace.
  return { name, unit: 'ms', ...rest, measure: async () => (await (figures ??= measureAll()))[key] }
}

const BUILD = { floor: 'read, hash and parse on one core', goal: timesFloor(1.5) }
const REBUILD = { goal: under(100) }
/**
 * Ripgrep's time is shown for comparison, while the goal is a fixed 20 ms that doesn't depend on
 * it.
 */
const QUERY = { floor: 'ripgrep', goal: under(20) }
const MEMORY = { floor: 'before the build', unit: 'MB' }

export const rows: BenchRow[] = [
  row('build', `first build of snippets and graph, ${FILES} files`, BUILD),
  row('ping', 'longest wait for the core during that build'),
  row('graphRebuild', 'graph after one change', REBUILD),
  row('snippetRebuild', 'snippets after one change', REBUILD),
  row('name', 'search for a name', QUERY),
  row('words', 'search in plain words', QUERY),
  row('commonWord', 'search for a word that is everywhere', QUERY),
  row('symbol', 'symbols by a part of their name', QUERY),
  row('callers', 'callers of a function', QUERY),
  row('commonCallers', 'callers of a name that is called everywhere', QUERY),
  row('peak', 'memory that the core takes for itself, at its peak', MEMORY),
  row('after', 'and a minute later', { ...MEMORY, goal: under(100) }),
]
