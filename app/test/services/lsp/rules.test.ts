/*
 * Collects the rules of the language services that can be tested without a server: reading checker
 * output, matching reported names to files, choosing columns, quoting commands, softening
 * findings, and handling settings, project roots and the refresh queue. Most tests pass a table or
 * a small temporary folder to one function and compare the plain result. For the output readers,
 * null and an empty list mean different things, and the callers' idea of a clean file rests on
 * that.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { buildCmdLine } from '../../../src/services/commands/windows-command.ts'
import { createNameLookup } from '../../../src/services/lsp/checkers/findings.ts'
import * as formats from '../../../src/services/lsp/checkers/output-formats.ts'
import { createRefreshQueue } from '../../../src/services/lsp/diagnostics/refresh-queue.ts'
import { getServerSpec } from '../../../src/services/lsp/language-registry.ts'
import { loadLspSettings, saveLspSettings } from '../../../src/services/lsp/lsp-settings.ts'
import { resolveCharacter0 } from '../../../src/services/lsp/navigate-service.ts'
import {
  withoutClangdOpinions,
  withoutPythonOpinions,
  withoutTypeScriptOpinions,
} from '../../../src/services/lsp/opinions.ts'
import { findProjectRoot } from '../../../src/services/lsp/project-roots.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

/**
 * Two spans share a line, and the primary one comes second, so taking the first span would give
 * column 12 instead of 18.
 */
const cargoLine = (level: string) =>
  JSON.stringify({
    reason: 'compiler-message',
    message: {
      level,
      message: 'mismatched types',
      code: { code: 'E0308' },
      spans: [
        { file_name: 'src/main.rs', line_start: 2, column_start: 12, is_primary: false },
        { file_name: 'src/main.rs', line_start: 2, column_start: 18, is_primary: true },
      ],
    },
  })
/**
 * Indented on purpose: the JSON runs over several lines, and the warning put before it contains a
 * square bracket of its own.
 */
const RUFF = JSON.stringify(
  [{ filename: '/p/a.py', location: { row: 1, column: 8 }, code: 'F401', message: 'unused' }],
  null,
  2,
)
/**
 * The log path looks like a listed file, but the tool never ran, so the readers have to return
 * null.
 */
const NPM_FAILURE = 'npm error code ENOTCACHED\nnpm error A complete log is in: /root/.npm/_logs/debug-0.log'

// An empty list means checked and clean; null means that the output is no verdict on the files.
// The exit code does not settle this alone: pyright with code 0 but no JSON gives null, while
// cargo with 101 gives findings if compiler messages came. Cargo's note is dropped, and the tsc
// path keeps its own parentheses, since the position is taken from the last pair.
test.for<[string, formats.OutputReader, number, string, string[] | null]>([
  [
    'tsc, both forms',
    formats.parseTscOutput,
    2,
    'b.ts:2:3 - warning TS1: w\r\napp/(x)/a.ts(1,7): error TS2322: no\r\n  more',
    ['app/(x)/a.ts:1:7 error TS2322 no', 'b.ts:2:3 warning TS1 w'],
  ],
  ['tsc, clean', formats.parseTscOutput, 0, '', []],
  ['tsc without inputs', formats.parseTscOutput, 1, 'error TS18003: No inputs were found', null],
  [
    'pyright text',
    formats.parsePyrightTextOutput,
    1,
    '/p/a.py\n  /p/a.py:1:5 - error: bad (reportX)',
    ['/p/a.py:1:5 error reportX bad'],
  ],
  ['pyright without JSON', formats.parsePyrightJsonOutput, 0, 'hello', null],
  [
    'ruff behind a warning',
    formats.parseRuffJsonOutput,
    1,
    `warning: [tool.ruff] is old\n${RUFF}`,
    ['/p/a.py:1:8 error F401 unused'],
  ],
  ['eslint without a configuration', formats.parseEslintJsonOutput, 2, 'Oops! Something went wrong! :(', null],
  [
    'cargo',
    formats.parseCargoJsonMessages,
    101,
    `${cargoLine('error')}\n${cargoLine('note')}\nerror: could not compile`,
    ['src/main.rs:2:18 error E0308 mismatched types'],
  ],
  ['cargo without a manifest', formats.parseCargoJsonMessages, 101, 'error: could not find `Cargo.toml`', null],
  ['go vet', formats.parseGoVetOutput, 2, '# m\nvet: ./a.go:3:30: cannot use', ['./a.go:3:30 warning  cannot use']],
  [
    'prettier list',
    formats.parsePrettierListOutput,
    1,
    'npm warn x/y\n说 明.md\nword',
    ['说 明.md:1:1 warning prettier/format File is not formatted according to Prettier'],
  ],
  [
    'prettier list beside a broken file',
    formats.parsePrettierListOutput,
    2,
    'b.ts\n[error] a.ts: SyntaxError: Expression expected. (1:11)\n[error] > 1 | const a = ;',
    ['b.ts:1:1 warning prettier/format File is not formatted according to Prettier'],
  ],
  ['prettier not fetched', formats.parsePrettierListOutput, 1, NPM_FAILURE, null],
  ['prettier check not fetched', formats.prettierCheckReader('a.md'), 1, NPM_FAILURE, null],
  ['prettier check of a broken file', formats.prettierCheckReader('a.ts'), 2, '[error] a.ts: SyntaxError', null],
])('output: %s', ([, read, code, stdout, expected]) => {
  const found = read({ code, stdout, stderr: '' })
  // go vet reports no code, which leaves two spaces in its expected line.
  expect(found?.map((d) => `${d.file}:${d.line}:${d.col} ${d.severity} ${d.code} ${d.message}`) ?? null).toEqual(
    expected,
  )
})

// A tail that matches is enough for a path from elsewhere, such as one behind a link or one
// relative to a higher folder. /w/pkg/lib/src/index.ts has the same tail, but it lies inside the
// project and is therefore plainly another file.
test.for([
  ['./src/index.ts', true],
  ['/w/pkg/src/index.ts', true],
  ['/behind/link/src/index.ts', true],
  ['pkg/src/index.ts', true],
  ['lib/index.ts', false],
  ['/w/pkg/lib/src/index.ts', false],
  ['../other/src/index.ts', false],
] as const)('a finding in %s belongs to /w/pkg/src/index.ts: %s', ([reported, belongs]) => {
  expect(createNameLookup([reported], { projectRoot: '/w/pkg' })('/w/pkg/src/index.ts')).toEqual(
    belongs ? [reported] : [],
  )
})

// Columns come in counted from 1 and go out counted from 0. Column 9 falls within the keyword
// const and moves on to t at 13; column 5 falls within total and goes back to its start at 2.
// Column 15 must find the word it at 14, not the beginning of item at 8.
test.for([
  ['export const t = 1', undefined, 13],
  ['export const t = 1', 9, 13],
  ['  total(item, it)', 5, 2],
  ['  total(item, it)', 15, 14],
  ['', 7, 6],
] as const)('the column in "%s" at %s', ([line, column, expected]) => {
  expect(resolveCharacter0(line, column)).toBe(expected)
})

test('a command line for cmd.exe keeps every argument whole', () => {
  // The final backslash is doubled so that it does not escape the closing quote. The percent signs
  // stand outside the quotes, where a caret works, so cmd.exe does not put in the variable's
  // value.
  expect(buildCmdLine('npx', ['-y', 'C:\\a b\\', 'x"&y', '%PATH%', ''])).toBe(
    'npx -y "C:\\a b\\\\" "x""&y" ""^%"PATH"^%"" ""',
  )
})

test('without one of its headers a C file has no errors, for what they declare is unknown', () => {
  const codes = ['undeclared_var_use', 'pp_file_not_found_angled_include_not_fatal', 'pp_file_not_found']
  const found = codes.map((code) => ({
    ...{ severity: 'error' as const, line: 1, col: 1, message: '', code, source: 'clang' },
  }))
  const severities = (list: typeof found) => withoutClangdOpinions(list).map(({ severity }) => severity)
  // With the last code in the list, every finding drops to a warning. Without it the undeclared
  // name stays an error, and just the angled include is softened.
  expect([severities(found), severities(found.slice(0, 2))]).toEqual([
    ['warning', 'warning', 'warning'],
    ['error', 'warning'],
  ])
})

test('a component that only its own compiler reads is missing when it is not there', () => {
  const root = tempDir()
  writeFiles(root, { 'App.vue': '' })
  const found = ['./App.vue', './Gone.vue', '@/Gone.vue'].map((name) => ({
    ...{ severity: 'error' as const, line: 1, col: 1, code: '2307', source: 'ts' },
    message: `Cannot find module '${name}' or its corresponding type declarations.`,
  }))
  const judged = withoutTypeScriptOpinions(found, join(root, 'main.ts'))
  // Relative names are looked up beside main.ts: App.vue is there, so the complaint is softened,
  // while Gone.vue is truly missing. The @ name is no path that could be looked up, so it gets the
  // benefit of the doubt.
  expect(judged.map(({ severity }) => severity)).toEqual(['warning', 'error', 'warning'])
})

test('a folder named like an installed package does not make its modules the project’s own', () => {
  const root = tempDir()
  writeFiles(root, { 'shop/__init__.py': '', 'shop/stripe/__init__.py': '' })
  const found = ['stripe.error', 'shop.gone'].map((name) => ({
    ...{ severity: 'error' as const, line: 1, col: 1, code: 'reportMissingImports', source: 'Pyright' },
    message: `Import "${name}" could not be resolved`,
  }))
  const fileOf = () => join(root, 'shop/stripe/pay.py')
  const judged = withoutPythonOpinions(found, { root, python: undefined, fileOf })
  // shop lies at the root, so shop.gone should exist and stays an error. stripe is a folder just
  // inside shop, so stripe.error may mean an installed package.
  expect(judged.map(({ severity }) => severity)).toEqual(['warning', 'error'])
})

test('settings are read leniently and saved within their bounds', () => {
  const dir = tempDir()
  writeFiles(dir, { 'lsp-settings.json': '{"timeoutMs":0,"maxFiles":"3","minSeverity":"info","enabled":null}' })
  // A value that cannot be used gives way to its default, so 0 becomes 8000 and info becomes
  // warning, whereas "3" is readable as a number.
  expect(loadLspSettings(dir)).toMatchObject({ enabled: true, timeoutMs: 8000, maxFiles: 3, minSeverity: 'warning' })
  saveLspSettings(dir, { timeoutMs: 10, maxFiles: 0, minSeverity: 'error' })
  saveLspSettings(dir, { enabled: false })
  // 10 is raised to the lower bound of 1000, but 0 files is refused and the earlier 3 stays. The
  // second save names one field and must leave the others as they were.
  expect(loadLspSettings(dir)).toMatchObject({ enabled: false, timeoutMs: 1000, maxFiles: 3, minSeverity: 'error' })
})

test('a file belongs to the nearest project inside the workspace, whose own server is preferred', () => {
  const top = tempDir()
  const root = join(top, 'w')
  writeFiles(top, {
    'tsconfig.json': '{}',
    'w/pkg/tsconfig.json': '{}',
    'w/py/pyproject.toml': '[TOOL.PYRIGHT]',
    'w/py/sub/pyproject.toml': '[tool.pyright.x]',
    'w/py/node_modules/pyright/langserver.index.js': '',
    'lsp.json': '{"go":{"command":"my-gopls","args":[1]},"python":{"args":["x"]}}',
  })
  expect(findProjectRoot(join(root, 'pkg/src/a.ts'), root, 'typescript')).toBe(join(root, 'pkg'))
  // The tsconfig.json in top lies above the workspace, so the search stops at the root.
  expect(findProjectRoot(join(root, 'lib/a.ts'), root, 'typescript')).toBe(root)
  // The header in sub names a table below tool.pyright, which does not make sub a project; the
  // search goes on to py.
  expect(findProjectRoot(join(root, 'py/sub/a.py'), root, 'python')).toBe(join(root, 'py'))
  expect(getServerSpec('go', top, root)).toMatchObject({ id: 'go', command: 'my-gopls', args: ['1'], shell: true })
  // The user's entry for python has no command, so the choice stays built in: the project's own
  // pyright run by this Node, or npx where there is none, as in the next line.
  expect(getServerSpec('python', top, join(root, 'py')).command).toBe(process.execPath)
  expect(getServerSpec('python', top, root).command).toBe('npx')
})

test('a mass write is refreshed newest first in batches, and a file that keeps failing is given up', async () => {
  vi.useFakeTimers()
  const [refreshed, log]: [string[], string[]] = [[], []]
  async function refresh(file: string) {
    refreshed.push(file)
    if (file === '/w/449') throw new Error('broken')
    return { count: 0 }
  }
  const queue = createRefreshQueue({ root: '/w', refresh, log: (line) => log.push(line), logDebug() {} })
  // The wait starts with this add and is not put off by the later ones: nothing has been refreshed
  // after 400 ms, and the first batch is out at 450.
  queue.add('/w/449')
  await vi.advanceTimersByTimeAsync(400)
  for (let file = 0; file < 450; file++) queue.add(`/w/${file}`)
  // The queue holds 400 files and drops the oldest, here 0 to 49, which is why /w/50 comes last.
  expect(queue.size()).toBe(400)
  await vi.advanceTimersByTimeAsync(50)
  // One batch takes 24 files, from 449 down to 426.
  expect([refreshed.length, refreshed[0], refreshed.at(-1)]).toEqual([24, '/w/449', '/w/426'])
  await vi.runAllTimersAsync()
  // 400 files and one retry of 449 make 401 calls, in 17 batches of up to 24. The log counts 399
  // files, without the one given up, and both of its failures.
  expect([refreshed.length, refreshed.at(-1)]).toEqual([401, '/w/50'])
  expect(log).toEqual([
    '[diagnostics] watch 放弃 /w/449（连续失败 2 次）: broken',
    '[diagnostics] watch batch /w files=399 batches=17 withDiagnostics=0 failed=2',
  ])
})
