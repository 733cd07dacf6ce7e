/*
 * Workspace searches are run twice, once with ripgrep and once with a PATH on which it cannot be
 * found, and the two answers are compared. One repository, filled before the first test, serves
 * most tables; tests with special names, encodings or sizes build their own folder. Together they
 * fix which files a search covers, how text in other encodings is matched, what an answer says
 * about files it passed over, and that errors and slow patterns end in a clear result. Since PATH
 * belongs to the whole process, it has to be restored after each pair of searches.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { comparePaths } from '../../../src/services/files/file-walk.ts'
import { type GlobOptions, globWorkspace, grepWorkspace } from '../../../src/services/files/search.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

/**
 * The folder is made while the module loads, not in beforeAll, because a row of the glob table
 * builds an absolute pattern from its path.
 */
const workspace = mkdtempSync(join(tmpdir(), 'zolvar-search-'))
const plainFolder = mkdtempSync(join(tmpdir(), 'zolvar-search-'))
const PATH = process.env['PATH']

beforeAll(() => {
  execFileSync('git', ['init', '-q', workspace])
  // The files come in pairs that separate similar rules: /only-here.txt hides the file at the root
  // but not the one in sub, keep.tmp is taken back from *.tmp, and /a/x.txt counts from src/deep.
  // The NUL in data.dat makes it binary, and big.log is just over 1 MiB.
  writeFiles(workspace, {
    '.gitignore': '# made by tools\ngenerated/\n*.tmp \n/only-here.txt\n!keep.tmp\n[z-a]\n',
    'src/one.ts': 'const alpha = 1\n\nfoo(a.b(1))\n\nconst Beta = 2\nlast line',
    'src/two.js': 'alpha\nfooXa.b(1)\n',
    'src/deep/three.ts': 'first\nsecond alpha\nthird\n',
    'src/deep/.gitignore': 'secret.txt\n/a/x.txt\n',
    'src/deep/secret.txt': 'alpha',
    'src/deep/a/x.txt': 'alpha',
    'src/deep/a/a/x.ts': 'alpha',
    'generated/alpha.ts': 'alpha',
    'sub/generated/alpha.ts': 'alpha',
    'sub/only-here.txt': 'alpha',
    'only-here.txt': 'alpha',
    'junk.tmp': 'alpha',
    'keep.tmp': 'alpha',
    'node_modules/pkg/index.js': 'alpha',
    'dist/bundle.ts': 'alpha',
    'data.dat': Buffer.from('alpha\0'),
    '.github/workflows/ci.yml': 'run: gamma',
    '.venv/lib/gamma.py': 'gamma',
    '.cache/.gitignore': '*',
    '.cache/gamma.json': 'gamma',
    'docs/many.md': 'row\n'.repeat(60),
    'docs/more.md': 'row\n'.repeat(3),
    'logs/big.log': `alpha delta ${'x'.repeat(1024 * 1024)}`,
  })
  // This folder is no git repository, yet it has a .gitignore.
  writeFiles(plainFolder, { '.gitignore': 'out.txt\n', 'out.txt': 'alpha', 'in.txt': 'alpha' })
})
afterAll(() => {
  for (const folder of [workspace, plainFolder]) rmSync(folder, { recursive: true })
})

/** The same search with ripgrep and without it. */
async function bothRoads<T>(search: () => Promise<T>): Promise<[T, T]> {
  const withRg = await search()
  // The program must be looked up again for each search; a remembered location would make the
  // second run use ripgrep too.
  process.env['PATH'] = '/nowhere'
  try {
    return [withRg, await search()]
  } finally {
    // This runs even when the search throws. Otherwise later tests would find neither ripgrep nor
    // git.
    process.env['PATH'] = PATH
  }
}

// The expected string also fixes the order of the hits. A file left out by default is searched
// once the path or glob asks for it: junk.tmp appears for "*.tmp" and dist/bundle.ts for the path
// dist. A limit of 61.5 is rounded down, which leaves 60 rows of many.md and one of more.md.
test.each([
  [
    { pattern: 'alpha' },
    'keep.tmp:1 src/deep/a/a/x.ts:1 src/deep/three.ts:2 src/one.ts:1 src/two.js:1 sub/only-here.txt:1',
  ],
  [{ pattern: 'ALPHA', caseInsensitive: true, type: 'ts' }, 'src/deep/a/a/x.ts:1 src/deep/three.ts:2 src/one.ts:1'],
  [{ pattern: 'a.b(' }, 'src/one.ts:3 src/two.js:2'],
  [{ pattern: 'foo[X]a\\.b\\(\\d', regex: true }, 'src/two.js:2'],
  [{ pattern: '^const \\w+ = \\d$', regex: true, glob: 'src/*.ts' }, 'src/one.ts:1 src/one.ts:5'],
  [{ pattern: 'alpha', glob: '*.ts', path: 'src/deep/a' }, 'src/deep/a/a/x.ts:1'],
  [{ pattern: 'alpha', path: 'src/two.js' }, 'src/two.js:1'],
  [{ pattern: 'gamma' }, '.github/workflows/ci.yml:1'],
  [{ pattern: 'alpha', glob: '*.js, *.tmp' }, 'junk.tmp:1 keep.tmp:1 src/two.js:1'],
  [{ pattern: 'alpha', glob: '!**/deep/**' }, 'keep.tmp:1 src/one.ts:1 src/two.js:1 sub/only-here.txt:1'],
  [{ pattern: 'made by tools' }, '.gitignore:1'],
  [{ pattern: 'gamma', path: '.github' }, '.github/workflows/ci.yml:1'],
  [{ pattern: 'gamma', glob: '.github/**' }, '.github/workflows/ci.yml:1'],
  [{ pattern: 'alpha', path: 'node_modules/pkg' }, 'node_modules/pkg/index.js:1'],
  [{ pattern: 'alpha', path: 'dist' }, 'dist/bundle.ts:1'],
  [{ pattern: 'alpha', path: 'generated' }, 'generated/alpha.ts:1'],
  [{ pattern: 'second', context: 3, beforeContext: 0 }, 'src/deep/three.ts:2'],
  [{ pattern: 'second alpha\nthird', multiline: true }, 'src/deep/three.ts:2'],
  [
    { pattern: 'row', maxResults: 61.5 },
    `${Array.from({ length: 60 }, (_, n) => `docs/many.md:${n + 1}`).join(' ')} docs/more.md:1`,
  ],
  [{ pattern: '(?<=const )Beta', regex: true }, 'src/one.ts:5'],
])('grep answers the same with and without ripgrep: %j', async (options, hits) => {
  const [rg, js] = await bothRoads(() => grepWorkspace(workspace, options))
  // Narrows both results to the successful type, so that matches can be read below.
  if (!rg.ok || !js.ok) throw new Error('search failed')
  expect(rg.matches.map(({ path, line }) => `${path}:${line}`).join(' ')).toBe(hits)
  const multiline = 'multiline' in options // the two roads cut such a match differently
  // For a multiline match the text is taken from ripgrep's answer, so path, line and the remaining
  // fields are still compared.
  expect({
    ...js,
    matches: js.matches.map((hit) => (multiline ? { ...hit, text: rg.matches[0]?.text } : hit)),
  }).toEqual({
    ...rg,
    source: 'js',
  })
})

test('a text that no UTF-8 file has is found in the tables that Excel saves in the encoding of its Windows', async () => {
  const folder = tempDir()
  // In UTF-8 "ü" is the two bytes C3 BC, which read singly as "Ã¼". The last search of this test
  // looks for that pair and must not hit this file.
  const utf8 = '姓名,1\nMüller,3\n'
  const gbk = Buffer.from('\xd0\xd5\xc3\xfb,1\n\xc0\xee\xcb\xc4,2\n', 'latin1') // 姓名,1 李四,2
  writeFiles(folder, { 'utf8.csv': utf8, 'gbk.csv': gbk })
  const options = { pattern: '李四|no', regex: true, context: 1 }
  // The line before the match has to be decoded as well, not just the match.
  const hit = { path: 'gbk.csv', line: 2, text: '李四,2', before: [{ line: 1, text: '姓名,1' }] }
  for (const answer of await bothRoads(() => grepWorkspace(folder, options)))
    expect(answer).toMatchObject({ matches: [hit] })
  for (const answer of await bothRoads(() => grepWorkspace(folder, { ...options, count: true })))
    expect(answer).toMatchObject({ count: 1 })
  // Here "é" is the single byte E9, which is not valid UTF-8 in this place.
  writeFiles(folder, { 'ansi.csv': Buffer.from('name\nJosé\n', 'latin1') })
  expect(await grepWorkspace(folder, { pattern: 'José' })).toMatchObject({
    matches: [{ path: 'ansi.csv', text: 'José' }],
  })
  // UTF-16 puts a zero byte into characters such as the line break, so the file must be recognised
  // as text despite its NULs.
  writeFiles(folder, { 'unicode.txt': Buffer.from('\ufeff姓名\n王五\n', 'utf16le') })
  for (const answer of await bothRoads(() => grepWorkspace(folder, { pattern: '王五' })))
    expect(answer).toMatchObject({ matches: [{ path: 'unicode.txt', line: 2, text: '王五' }] })
  // So do the bytes of "ü" look there.
  expect(await grepWorkspace(folder, { pattern: 'Ã¼' })).toMatchObject({ matches: [] })
})

test('a name from a Mac, which spells "Ü" with two characters, is found as it is typed', async () => {
  const root = tempDir()
  // The name is stored as U plus a combining mark. The answer returns this stored spelling,
  // although the pattern matched in another one.
  writeFiles(root, { 'U\u0308bung.txt': 'a' })
  expect(await globWorkspace(root, { pattern: '*Übung*' })).toMatchObject({ files: ['U\u0308bung.txt'] })
})

test('ignored files are found where asked for', async () => {
  const { root } = gitRepo({ '.gitignore': 'data/\n*.tsv\n', 'clean.py': 'load()' }, tempDir())
  writeFiles(root, { 'data/raw/sales.csv': 'ACME,7', 'b.tsv': 'ACME,8' })
  // A folder, a file inside it, a single ignored file and a glob that merely names the folder all
  // count as asking. The search without a scope at the end still leaves the same files out.
  for (const scope of [{ path: 'data' }, { path: 'data/raw/sales.csv' }, { path: 'b.tsv' }, { glob: 'data' }])
    expect(await grepWorkspace(root, { pattern: 'ACME', ...scope })).toMatchObject({ matches: [{ line: 1 }] })
  expect(await globWorkspace(root, { pattern: 'data/**/*.csv' })).toMatchObject({ files: ['data/raw/sales.csv'] })
  expect(await grepWorkspace(root, { pattern: 'ACME' })).toMatchObject({ matches: [] })
})

test('of a long paragraph the part with the match is shown', async () => {
  const folder = tempDir()
  // The first part is 7 × 200 = 1400 characters long, so the match begins at 1400. The excerpt
  // runs from 1200 to 1600: 200 characters before the match and 400 in all, with an ellipsis in
  // front.
  const [before, after] = ['大海是灰色的。'.repeat(200), '她走了。'.repeat(200)]
  writeFiles(folder, { 'ch1.md': `第一章\n${before}玛尔塔的眼睛是绿色的。${after}\n` })
  for (const { matches } of (await bothRoads(() => grepWorkspace(folder, { pattern: '玛尔塔' }))) as {
    matches: object[]
  }[])
    expect(matches).toEqual([
      { path: 'ch1.md', line: 2, text: `…${`${before}玛尔塔的眼睛是绿色的。${after}`.slice(1200, 1600)}` },
    ])
})

test('outside a repository the caches in hidden folders stay out', async () => {
  const root = tempDir()
  // No .gitignore covers .cache here, so the folder has to be left out by the search's own rule.
  writeFiles(root, { '.cache/a.txt': 'old_name(1)', 'b.txt': 'old_name(2)' })
  for (const answer of await bothRoads(() => grepWorkspace(root, { pattern: 'old_name' })))
    expect(answer).toMatchObject({ matches: [{ path: 'b.txt' }] })
})

test('upper and lower case keep no file out of a list', async () => {
  const root = tempDir()
  writeFiles(root, { 'IMG_1.JPG': '', 'über/b.jpg': '', 'über/c.Jpeg': '', 'Dist/d.jpg': '' })
  // Case is ignored in extensions, names and character ranges alike, and the answer keeps the
  // spelling on disk. Dist/d.jpg is listed, whereas dist/bundle.ts in the shared workspace is not
  // found by "*.ts".
  for (const [pattern, files] of Object.entries({
    '*.jpg': ['Dist/d.jpg', 'IMG_1.JPG', 'über/b.jpg'],
    'über/*.{jpg,jpeg}': ['über/b.jpg', 'über/c.Jpeg'],
    'img_[0-9].jpg': ['IMG_1.JPG'],
  }))
    expect(await globWorkspace(root, { pattern })).toMatchObject({ files })
})

test('a line in another encoding is found with what can be read of it', async () => {
  const folder = tempDir()
  // The pattern is plain ASCII, so the line matches without knowing the encoding. Each of the two
  // unreadable bytes becomes one replacement character.
  writeFiles(folder, { 'gbk.c': Buffer.from('int alpha; // \xd6\xd0\n', 'latin1') })
  for (const answer of await bothRoads(() => grepWorkspace(folder, { pattern: 'alpha' })))
    expect(answer).toMatchObject({ matches: [{ path: 'gbk.c', line: 1, text: 'int alpha; // \ufffd\ufffd' }] })
})

// A pattern without a slash matches at any depth, and one with a slash starts at the root. "docs/"
// stands for what lies below it, and an absolute pattern inside the workspace works like a
// relative one. Naming dist or generated inside braces is enough to open them.
test.each([
  [{ pattern: '*.ts' }, ['src/deep/a/a/x.ts', 'src/deep/three.ts', 'src/one.ts']],
  [{ pattern: 'src/*.ts' }, ['src/one.ts']],
  [{ pattern: '**/deep/**/?.ts' }, ['src/deep/a/a/x.ts']],
  [{ pattern: '*.md', maxResults: 1 }, ['docs/many.md']],
  [{ pattern: 'none' }, []],
  [{ pattern: '**/*.yml' }, ['.github/workflows/ci.yml']],
  [{ pattern: '.github/workflows/ci.yml' }, ['.github/workflows/ci.yml']],
  [{ pattern: '**/.git*/**/*.{yml,yaml}' }, ['.github/workflows/ci.yml']],
  [
    { pattern: '{node_modules/pkg,dist,generated}/*s' },
    ['dist/bundle.ts', 'generated/alpha.ts', 'node_modules/pkg/index.js'],
  ],
  [{ pattern: './*.txt' }, ['only-here.txt']],
  [{ pattern: 'docs/' }, ['docs/many.md', 'docs/more.md']],
  [{ pattern: 'Three.ts' }, ['src/deep/three.ts']],
  [{ pattern: join(workspace, 'src/*.js') }, ['src/two.js']],
  [{ pattern: '**/*', maxResults: 3 }, ['.github/workflows/ci.yml', '.gitignore', 'data.dat']],
])('glob answers the same with and without ripgrep: %j', async (options: GlobOptions, files) => {
  const [rg, js] = await bothRoads(() => globWorkspace(workspace, options))
  // Without a limit the comparison is with undefined and gives false. In the rows with a limit
  // more files exist than are returned, so a full list means a truncated one.
  expect(js).toEqual({ ok: true, files, truncated: options.maxResults === files.length, source: 'js' })
  expect(rg).toEqual({ ...js, source: 'rg' })
})

test('a .gitignore file counts outside a git repository too, and count mode counts a single file', async () => {
  for (const result of await bothRoads(() => grepWorkspace(plainFolder, { pattern: 'alpha' })))
    expect(result).toMatchObject({ matches: [{ path: 'in.txt' }] })
  // An empty path covers the whole workspace, where the two files hold 60 + 3 = 63 rows. Count
  // mode gives no matches, just the number.
  for (const path of ['', 'docs/more.md'])
    for (const result of await bothRoads(() => grepWorkspace(workspace, { pattern: 'row', count: true, path })))
      expect(result).toMatchObject({ matches: [], count: path ? 3 : 63, countOnly: true, truncated: false })
})

test('lines that match are left out of the context with ripgrep, and kept without it', async () => {
  const options = { pattern: 'r', path: 'docs/more.md', context: 1 }
  const [rg, js] = await bothRoads(() => grepWorkspace(workspace, options))
  expect(rg).toMatchObject({ context: { before: 1, after: 1 }, matches: { length: 3 } })
  expect(rg.ok && rg.matches[1]).toEqual({ path: 'docs/more.md', line: 2, text: 'row' })
  expect(js.ok && js.matches[1]).toMatchObject({
    before: [{ line: 1, text: 'row' }],
    after: [{ line: 3, text: 'row' }],
  })
})

test('an answer without a hit names large files that were not searched', async () => {
  // Count mode needs the note too, because a bare 0 would otherwise read as a full search.
  for (const count of [false, true])
    for (const result of await bothRoads(() => grepWorkspace(workspace, { pattern: 'delta', count }))) {
      if (!result.ok) throw new Error(result.error)
      expect(result.oversizeSkipped).toMatchObject({ count: 1, examples: ['logs/big.log'], truncated: false })
      expect(result.note).toMatch(/^0 命中，但搜索范围内有 1 个 >1MB 的文件\*\*没有参与搜索\*\*（如 logs\/big\.log）；/)
    }
  // Only the ripgrep answer is taken here. With the large file named as the path, there is no
  // skipped file to report.
  const [file] = await bothRoads(() => grepWorkspace(workspace, { pattern: 'delta', path: 'logs/big.log' }))
  expect(file).not.toHaveProperty('note')
})

test('documents are listed, and an answer without a hit says how many were not searched', async () => {
  const folder = tempDir()
  // Four of these are documents and the picture is not, which gives the 4 expected for a search
  // without a scope. The upper-case extension has to count as well.
  const names = ['合同/甲方.DOCX', '报表.xlsx', '照片.jpg', '说明.pdf', '通知.wps']
  writeFiles(folder, { ...Object.fromEntries(names.map((name) => [name, 'PK\0'])), '读我.txt': '王经理' })
  for (const answer of await bothRoads(() => globWorkspace(folder, { pattern: '**/*' })))
    expect(answer).toMatchObject({ files: [...names, '读我.txt'].toSorted(comparePaths) })
  // The number follows the scope: a glob, path or type that takes in no document leaves the note
  // out, so the caller is not told of files it did not ask for.
  for (const [options, count] of [
    [{}, 4],
    [{ glob: '*.{docx,txt}' }, 1],
    [{ path: '合同/甲方.DOCX' }, 1],
    [{ glob: '*.txt' }, 0],
    [{ type: 'md' }, 0],
  ] as const)
    for (const answer of await bothRoads(() => grepWorkspace(folder, { pattern: '李经理', ...options })))
      expect(answer).toEqual(
        count
          ? expect.objectContaining({ note: expect.stringContaining(` ${count} 个 Word`) })
          : expect.not.objectContaining({ note: expect.anything() }),
      )
})

test('a search that cannot run never looks like one that found nothing', async () => {
  // A file is refused as the root of a search, although it is accepted as the path. The same codes
  // are required with and without ripgrep, so the checks may not depend on the program that runs.
  for (const [root, options, errorCode] of [
    [join(workspace, 'none'), { pattern: 'x' }, 'SEARCH_ROOT_UNREADABLE'],
    [join(workspace, 'src/one.ts'), { pattern: 'x' }, 'SEARCH_ROOT_UNREADABLE'],
    [workspace, { pattern: 'x', path: 'none' }, 'SEARCH_ROOT_UNREADABLE'],
    [workspace, { pattern: 'x', path: '../x' }, 'PATH_OUTSIDE'],
    [workspace, { pattern: '' }, 'MISSING_PATTERN'],
    [workspace, { pattern: '(', regex: true }, 'INVALID_REGEX'],
  ] as const)
    for (const result of await bothRoads(() => grepWorkspace(root, options)))
      expect(result, JSON.stringify(options)).toMatchObject({ ok: false, errorCode })
  expect(await globWorkspace(join(workspace, 'none'), { pattern: '*' })).toMatchObject({ ok: false })
})

// Left to run, each of these searches would take far longer than a test may.
test('neither a glob nor a regular expression can stall the program', async () => {
  const folder = tempDir()
  // The name has 200 a's but no b, so a matcher that backtracks would try a vast number of ways to
  // share them among the stars before giving up. The content does the same to a regular
  // expression: the final "!" makes every split of the 40 a's fail.
  writeFiles(folder, { '.gitignore': `${'*a'.repeat(20)}*b\n`, ['a'.repeat(200)]: `${'a'.repeat(40)}!` })
  // Only the answer without ripgrep is kept, since that is where the program's own matcher meets
  // both the glob and the ignore rule.
  const [, glob] = await bothRoads(() => globWorkspace(folder, { pattern: `${'**/*a*a'.repeat(9)}*b` }))
  expect(glob).toMatchObject({ files: [], source: 'js' })
  // Ripgrep's default engine has no lookahead, so (?=a) leads to the JavaScript search even with
  // ripgrep present. That search is cut off, and truncated tells the caller that the empty result
  // is not a complete one.
  const slow = await grepWorkspace(folder, { pattern: '(?=a)(a+)+$', regex: true })
  expect(slow).toMatchObject({ matches: [], truncated: true, source: 'js' })
})
