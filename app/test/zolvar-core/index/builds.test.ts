/*
 * Runs real index cores on small folders in temporary places and checks what the text index and
 * the graph hold after each build. A test writes files, starts builds through the core, waits for
 * them and then compares counts and hits. Several tests share one data folder between two cores or
 * open the database directly, to see how builds deal with locks, killed processes and damaged
 * files.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { readSourceText } from '../../../src/zolvar-core/index/source-text.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { waitUntil } from '../../fixtures/waiting.ts'
import { indexFolder, startIndexCore } from './indexed-folder.ts'

/**
 * The -wal and -shm files that SQLite keeps beside a database end differently and are not counted.
 */
const indexesIn = (dataDir: string) => readdirSync(join(dataDir, 'index')).filter((name) => name.endsWith('.sqlite'))

test('a build follows changes, and only a forced one starts on a finished index that may stay', async () => {
  const { root, ask, buildBoth, found, dataDir } = await indexFolder({
    'a.ts': `import './b.ts'\nexport function alpha() {}\n`,
    'notes.md': '# 连接池\n重连之前先等待。\n',
  })
  expect(await ask('codebase.search', { query: 'alpha' })).toMatchObject({ results: [], needsIndex: true })
  expect(await ask('graph.callers', { name: 'alpha' })).toEqual({ sites: [], callGraphBuilt: false })
  // Questions alone must not create an index: the folder is still missing after both.
  expect(existsSync(join(dataDir, 'index'))).toBe(false)
  expect(await ask('graph.index.start', { skipIfReady: true })).toMatchObject({ started: true, indexing: true })
  // The build from the line before is still running, so this request joins it instead of starting
  // another.
  expect(await ask('graph.index.start')).toMatchObject({ started: false, alreadyRunning: true })
  expect(await buildBoth()).toMatchObject([
    { fileCount: 2, chunkCount: 2 },
    { symbolCount: 1, edgeCount: 0 },
  ])
  expect(await found('重连')).toEqual(['notes.md'])

  writeFiles(root, { 'b.ts': 'export const bravo = 1\n' })
  rmSync(join(root, 'notes.md'))
  // a.ts has not changed, yet its import now leads somewhere: edges have to be worked out anew
  // when a missing file appears.
  expect(await buildBoth()).toMatchObject([{ fileCount: 2 }, { symbolCount: 2, edgeCount: 1 }])
  expect([await found('重连'), await found('brav')]).toEqual([[], ['b.ts']])

  writeFiles(root, { 'a.ts': 'export function omega() {}\n' })
  expect(await buildBoth()).toMatchObject([{ chunkCount: 2 }, { symbolCount: 2, edgeCount: 0 }])
  expect([await found('alpha'), await found('omega')]).toEqual([[], ['a.ts']])
  // skipIfReady leaves a finished index alone; force outweighs it on the next line.
  expect(await ask('graph.index.start', { skipIfReady: true })).toMatchObject({ started: false, indexing: false })
  expect(await ask('graph.index.start', { skipIfReady: true, force: true })).toMatchObject({ started: true })
  expect(await buildBoth()).toMatchObject([{ chunkCount: 2 }, { symbolCount: 2 }])
})

test('a build of the paths that have changed leaves the same index as a build of everything', async () => {
  const { root, ask, idle, found } = await indexFolder({
    'a.ts': `import './b.ts'\nexport const needle = 1\n`,
    'b.ts': 'export const needle = 2\n',
    'old/c.ts': 'export const needle = 3\n',
    'old/deep/d.ts': 'export const needle = 4\n',
    'older.ts': 'export const needle = 5\n',
  })
  const build = async (...changedPaths: string[]) => {
    // Both starts return before their builds end, so the counts may be read only after both have
    // gone idle.
    await Promise.all([ask('codebase.index.start', { changedPaths }), ask('graph.index.start', { changedPaths })])
    await Promise.all([idle('codebase.status'), idle('graph.status')])
    const { fileCount, chunkCount } = await ask('codebase.status')
    const { symbolCount, edgeCount } = await ask('graph.status')
    return { files: (await found('needle')).sort(), fileCount, chunkCount, symbolCount, edgeCount }
  }
  // Each file is written so that it gives exactly one chunk and one symbol, which makes the three
  // counts equal.
  const counts = (count: number, edgeCount: number) => ({
    ...{ fileCount: count, chunkCount: count, symbolCount: count },
    edgeCount,
  })
  expect(await build('b.ts')).toMatchObject(counts(5, 1)) // the first one takes everything

  // unseen.ts is written but not named to the build, so it must stay unknown; finding it would
  // mean that the whole folder had been read.
  writeFiles(root, { 'a.ts': 'export const needle = 1\n', 'b.ts': 'export const other = 2\n', 'unseen.ts': 'needle' })
  rmSync(join(root, 'old'), { recursive: true })
  writeFiles(root, { 'new/e.ts': `import '../b.ts'\nimport '../older.ts'\nexport const needle = 6\n` })
  // Naming a removed folder drops all below it, but not older.ts, whose name only begins the same
  // way. a.ts, b.ts, older.ts and new/e.ts make 4 files, and both edges come from new/e.ts.
  expect(await build('a.ts', 'b.ts', 'old', 'new')).toEqual({
    files: ['a.ts', 'new/e.ts', 'older.ts'],
    ...counts(4, 2),
  })
  writeFiles(root, { '.gitignore': 'new\n' })
  // Changed ignore rules can affect any file, so this one path leads to a look at the whole
  // folder: unseen.ts comes in, and new/e.ts goes out with its two edges.
  expect(await build('.gitignore')).toMatchObject({ files: ['a.ts', 'older.ts', 'unseen.ts'], edgeCount: 0 })
})

test('a hit in a file that has changed since the build shows what stands there now, or nothing', async () => {
  const { root, ask } = await indexFolder({ 'a.txt': 'needle\nold\n', 'b.txt': 'needle\n', 'c.txt': 'needle\n' })
  await ask('codebase.index')
  writeFiles(root, { 'a.txt': '\n\nneedle\nnew\n', 'b.txt': 'other\n' })
  rmSync(join(root, 'c.txt'))
  expect((await ask('codebase.search', { query: 'needle' })).results).toMatchObject([
    { path: 'a.txt', startLine: 3, snippet: 'needle\nnew' },
  ])
})

test('what git ignores, secrets and links are left out, and odd files are counted', async () => {
  // The project lies one level below the repository, so the rules above it have to be found and
  // applied too.
  const repository = tempDir()
  const root = join(repository, 'app')
  writeFiles(repository, { '.git/info/exclude': 'mine.txt', '.gitignore': '/app/made\n*.log', 'outside.txt': 'needle' })
  const hidden = [
    'made/a.js',
    'mine.txt',
    'x.log',
    'sub/local.txt',
    'node_modules/p/i.js',
    '.env',
    'tls.key',
    '.bash_history',
    'data/keys.json',
  ]
  // Besides the hidden files, these bring a rule that takes kept.log back in from *.log, a NUL
  // byte, a single line of 9,000 characters and a file of 1.8 MB. The last three are the ones
  // counted as skipped.
  writeFiles(root, {
    ...Object.fromEntries([...hidden, 'kept.js', 'sub/kept.log'].map((name) => [name, 'needle()\n'])),
    'sub/.gitignore': 'local.txt\n!kept.log',
    'blob.js': 'needle\0',
    'bundle.js': 'needle();'.repeat(1000),
    'huge.js': 'needle()\n'.repeat(200_000),
  })
  // Following this link would lead round in circles, since it points at the folder that contains
  // it.
  symlinkSync(root, join(root, 'sub/loop'))
  symlinkSync(join(repository, 'outside.txt'), join(root, 'link.txt'))
  // Opening a pipe that has no writer would block the reader for good.
  execFileSync('mkfifo', [join(root, 'pipe.js')])
  await using core = await startIndexCore(root, { data_dir: join(root, 'data') })
  for (const status of await core.buildBoth())
    expect(status).toMatchObject({ indexed: true, lastError: '', skipped: { binary: 1, minified: 1, huge: 1 } })
  expect((await core.found('needle')).sort()).toEqual(['kept.js', 'sub/kept.log'])
  expect(readSourceText(join(root, 'link.txt'))).toEqual({ skipped: 'unreadable' })
})

test('a second core sees the build of the first, and finishes it when that one is killed', async () => {
  // 40 functions in each of 900 files make 36,000 symbols. Each file imports the next, and the
  // last one's target doesn't exist, hence 899 edges. The bulk also keeps the build running long
  // enough to be caught halfway.
  const source = (i: number) =>
    `import './f${i + 1}.js'\n${`export function f${i}() { return g(1, [2, 3]) }\n`.repeat(40)}`
  const first = await indexFolder(Object.fromEntries(Array.from({ length: 900 }, (_, i) => [`f${i}.js`, source(i)])))
  await using second = await startIndexCore(first.root, { data_dir: first.dataDir })
  await second.ask('graph.status')
  await first.ask('graph.index.start')
  // The progress is read through the second core, which proves that it sees the work of the first.
  // The short interval is there to catch the build before it ends.
  await expect.poll(async () => (await second.ask('graph.status')).filesDone, { interval: 1 }).toBeGreaterThan(0)
  expect(await second.ask('graph.index.start')).toMatchObject({
    alreadyRunning: true,
    filesTotal: 900,
    phase: 'parsing',
  })
  // SIGKILL leaves the first core no chance to clear its traces, so the second has to notice by
  // itself that the builder is gone.
  process.kill(first.pid(), 'SIGKILL')
  await second.idle('graph.status')
  expect(await second.ask('graph.status')).toMatchObject({ indexed: false, phase: '' })
  expect(await second.ask('graph.index')).toMatchObject({ fileCount: 900, symbolCount: 36_000, edgeCount: 899 })
})

test('a build that meets that of another core comes after it', async () => {
  const { root, ask, found, dataDir } = await indexFolder({ 'a.js': 'let alpha = 1\n' })
  await ask('codebase.index')
  using index = new DatabaseSync(join(dataDir, 'index', indexesIn(dataDir)[0]!), { timeout: 5000 })
  // Null becomes the JSON null and so frees the lock.
  const setLock = (lock: object | null) =>
    index.prepare(`UPDATE builds SET state = json_set(state, '$.lock', json(?))`).run(JSON.stringify(lock))
  // The lock names this test's own living process and a fresh beat, so it looks like a build in
  // progress elsewhere.
  setLock({ host: hostname(), pid: process.pid, beatAt: Date.now() })
  writeFiles(root, { 'a.js': 'let omega = 1\n' })
  const build = ask('codebase.index')
  await pause(500) // it must have met the lock
  expect(await found('omega')).toEqual([])
  setLock(null)
  await build
  expect(await found('omega')).toEqual(['a.js'])
})

// The bytes are overwritten from here to the end of the file. With SQLite's usual pages of 4096
// bytes, the second case leaves the first three, header included, intact.
test.each([
  ['its head', 0],
  ['its tables', 3 * 4096],
])('an index whose file has lost %s is made again', async (_what, from) => {
  const { ask, buildBoth, found, dataDir, idle, log } = await indexFolder({ 'a.js': 'function alpha() {}\n' })
  await buildBoth()
  const file = join(dataDir, 'index', indexesIn(dataDir)[0]!)
  // While a write-ahead log exists, newer pages may lie there and not in the main file, and the
  // damage could be missed.
  await waitUntil(() => !existsSync(`${file}-wal`))
  writeFileSync(file, readFileSync(file).fill(0xab, from))
  // The search may succeed or fail, but if it fails, it must be with this code.
  await found('alpha').catch((error) => expect(error.code).toBe('INDEX_DAMAGED'))
  expect(log.join()).toContain('索引库已损坏')
  // No build is asked for here: the core has to start both again by itself after it finds the
  // damage.
  await Promise.all([idle('codebase.status'), idle('graph.status')])
  expect(await found('alpha')).toEqual(['a.js'])
  expect(await ask('graph.status')).toMatchObject({ symbolCount: 1, lastError: '' })
})

test('a root that is gone fails its build, and the next core removes its index', async () => {
  const { root, ask, dataDir } = await indexFolder({ 'a.js': 'let a = 1\n' })
  await ask('graph.index')
  const moved = join(tempDir(), 'moved')
  renameSync(root, moved)
  // The missing folder is reported in the status; the request itself does not fail.
  expect(await ask('graph.index')).toMatchObject({ lastError: `工作区目录不存在：${root}` })
  const next = await startIndexCore(moved, { data_dir: dataDir })
  onTestFinished(next.stop)
  await next.ask('graph.index')
  // The moved folder has an index of its own, so a single file left means that the one of the old
  // path is gone. The removal isn't awaited by the build, hence the polling.
  await expect.poll(() => indexesIn(dataDir)).toHaveLength(1)
})

test('an index that lies inside the project is hidden from git', async () => {
  const { root, ask, bridge } = await indexFolder({ 'a.js': 'let a = 1\n' })
  await bridge.configure({ index_db_path: join(root, '.zolvar/index.sqlite') })
  // The count of 1 also shows that the index does not take in its own files.
  expect(await ask('codebase.index')).toMatchObject({ fileCount: 1 })
  const status = execFileSync('sh', ['-c', 'git init -q && git status --porcelain'], { cwd: root, encoding: 'utf8' })
  expect([status, existsSync(join(root, '.zolvar/index.sqlite'))]).toEqual(['?? a.js\n', true])
})
