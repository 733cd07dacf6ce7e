// With real language servers and checkers, here and over a real SSH server.

import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LspQueryParams } from '../../../src/gateway/handlers/lsp-query.ts'
import { createLocalGateway, type LocalGateway } from '../../../src/gateway/local-gateway.ts'
import { createLspDiagnosticsService } from '../../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { installCheckers, useLanguageServers } from '../../fixtures/servers/language-servers.ts'
import { startSshGateway } from '../../fixtures/ssh/ssh-gateway.ts'
import { startSshServer, testSsh } from '../../fixtures/ssh/ssh-server.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { waitFor } from '../../fixtures/waiting.ts'

/**
 * A file name full of traps: the leading dash could be read as an option, and the quotes, the
 * space and the non-ASCII letters each break careless quoting. If a shell expanded the `$(touch
 * ran)` in it, a file `ran` would appear in its working directory, which is why tests look for
 * that file in the project root.
 */
const ODD_NAME = `-它's $(touch ran) "x"`
const TSCONFIG = '{ "compilerOptions": { "strict": true, "types": [], "lib": ["es5"] } }\n'
const ESLINT_CONFIG = 'export default [{ rules: { "no-debugger": "error" } }];\n'
const WRONG_TS = 'export const count: number = "one";\n'
const RIGHT_TS = 'export const count: number = 1;\n'

/**
 * Sets up a local project and returns the gateway, the root and the steps of stepsOf bound to
 * both. Passing `servers` replaces the language servers that the gateway would start, which is how
 * tests force the checkers to answer instead.
 */
function openProject(files: Record<string, string>, servers?: object) {
  const userDataPath = join(tempHome(), 'data')
  const root = join(tempDir(), "我的 it's")
  // The root is a symlink to a sibling folder ending in `.real`. Files are compared by their path
  // relative to the link, so a file reported by its resolved path would come out as
  // `../…real/a.ts` and fail the comparison.
  mkdirSync(`${root}.real`)
  symlinkSync(`${root}.real`, root)
  writeFiles(root, files)
  useLanguageServers(userDataPath, servers)
  const readableDir = join(userDataPath, 'readable')
  const gateway = createLocalGateway({ userDataPath, readableDir, log: () => {}, createLspDiagnosticsService })
  // Registered before the workspace is set, so the gateway is stopped even when a later step of
  // the test fails.
  onTestFinished(() => gateway.stop())
  gateway.setWorkspace(root)
  return { gateway, root, ...stepsOf(gateway, root) }
}

/**
 * Kept apart from openProject because the SSH test builds its own gateway. `root` is the folder on
 * disk in both cases; it serves only to shorten the reported paths.
 */
function stepsOf(gateway: LocalGateway, root: string) {
  async function problems() {
    const answer = await gateway.invokeRpc('workspace.diagnostics_store', {})
    // An answer that is not ok gives `false` here, not an empty list, so a failed call cannot pass
    // for a project without problems. An entry looks like `src/index.ts:1 2322`.
    return answer.ok && answer.problems.map(({ file, line, code }) => `${relative(root, file)}:${line} ${code}`)
  }
  return {
    problems,
    // Compares the whole list, order included, again and again until it fits. Use it for changes
    // that the gateway notices by itself some time later.
    untilProblems: (expected: string[]) => waitFor(async () => expect(await problems()).toEqual(expected)),
    write: (filePath: string, data: string) => gateway.invokeRpc('fs.write_file', { filePath, data }),
    // Insisting that nothing was skipped makes an empty result mean "checked and without errors".
    // Only the base name is kept, so two files of the same name in different folders look alike in
    // the result.
    async errorsIn(...files: string[]) {
      const { items, skipped } = await gateway.invokeRpc(
        'workspace.diagnostics',
        { files, listedOnly: true },
        { timeoutMs: WAIT_LIMIT_MS },
      )
      expect(skipped).toEqual([])
      return items.flatMap(({ file, diagnostics }) => diagnostics.map(({ code }) => `${basename(file)} ${code}`))
    },
    scan: () => gateway.invokeRpc('workspace.diagnostics_scan', {}, { timeoutMs: WAIT_LIMIT_MS }),
    query: (params: LspQueryParams) => gateway.invokeRpc('lsp.query', params),
  }
}

test('an error is listed once whoever finds it, and goes the moment it is mended', async () => {
  const { gateway, root, problems, untilProblems, write, errorsIn, scan } = openProject({
    'tsconfig.json': TSCONFIG,
    'pyrightconfig.json': '{}',
    'lib/index.ts': WRONG_TS,
  })
  installCheckers(root, 'typescript', 'pyright')
  // These two files come in through the gateway, while `lib/index.ts` was on disk from the start
  // and nobody asks about it by name. It takes the scan to find its error.
  await write('src/index.ts', WRONG_TS)
  await write(`${ODD_NAME}.py`, 'count: int = "one"\n')
  expect(await errorsIn('src/index.ts', `${ODD_NAME}.py`)).toEqual([
    `${ODD_NAME}.py reportAssignmentType`,
    'index.ts 2322',
  ])
  // Three errors: the two already known from the request before, and the one in `lib/index.ts`.
  expect(await scan()).toMatchObject({ engine: 'tsc+pyright', errorCount: 3 })
  // The scan also meets the error in `src/index.ts`, but the entry of the language server stays
  // (`2322`), and no second one with `TS2322` is added beside it.
  expect(await problems()).toEqual([
    `${ODD_NAME}.py:1 reportAssignmentType`,
    'lib/index.ts:1 TS2322',
    'src/index.ts:1 2322',
  ])

  // Unsaved text is judged as it is, not by the file.
  const sync = (text: string) => gateway.invokeRpc('lsp.document_sync', { filePath: 'src/index.ts', text })
  const { diagnostics } = await sync(`\n${WRONG_TS}`)
  await gateway.invokeRpc('lsp.diagnostics_report', { filePath: 'src/index.ts', diagnostics })
  expect(diagnostics).toMatchObject([{ line: 2, col: 14 }])
  // The file on disk still has the wrong text at this point, so an empty list with `checked: true`
  // can only come from the text that was sent.
  expect(await sync(RIGHT_TS)).toMatchObject({ diagnostics: [], checked: true })

  await write('src/index.ts', RIGHT_TS)
  await write(`${ODD_NAME}.py`, 'count: int = 1\n')
  expect(await errorsIn('src/index.ts', `${ODD_NAME}.py`)).toEqual([])
  // The entry of the scan outlives the other two, as nothing has touched its file yet.
  expect(await problems()).toEqual(['lib/index.ts:1 TS2322'])

  // Changes that pass the gateway by.
  writeFiles(root, { 'new/b.ts': WRONG_TS })
  // Both changes are made on disk directly. The expected list needs the new file to be picked up
  // and the entries of the removed folder to be dropped.
  rmSync(join(root, 'lib'), { recursive: true })
  await untilProblems(['new/b.ts:1 2322'])
  expect(existsSync(join(root, 'ran'))).toBe(false)

  await gateway.invokeRpc('lsp.settings_set', { enabled: false })
  // Switched off, the request still answers normally, and `enabled: false` tells its empty list
  // from that of a checked file.
  expect(await gateway.invokeRpc('workspace.diagnostics', { files: ['new/b.ts'] })).toMatchObject({
    enabled: false,
    items: [],
  })
})

test('an import is found once its module is written, by a tool or by a command, but not by typing', async () => {
  const { gateway, root, write, errorsIn } = openProject({
    'main.py': 'import helper, package.deep\n',
    'tsconfig.json': TSCONFIG,
  })
  const MISSING = 'main.py reportMissingImports'
  // One line with two unresolved modules, `helper` and `package.deep`, hence the same entry twice.
  expect(await errorsIn('main.py')).toEqual([MISSING, MISSING])
  await write('helper.py', '')
  // This module bypasses the gateway, unlike `helper.py`, so the check below has to be repeated
  // until the change is noticed. `package` needs no `__init__.py`, since Python accepts a folder
  // without one as a namespace package.
  writeFiles(root, { 'package/deep.py': '' })
  await waitFor(async () => expect(await errorsIn('main.py')).toEqual([]))

  // Into a folder that nobody watches, as an installation does.
  await write('a.ts', "import { port } from 'settings'\nexport const next: number = port + 1\n")
  expect(await errorsIn('a.ts')).toEqual(['a.ts 2307'])
  writeFiles(join(root, 'node_modules/settings'), { 'index.d.ts': 'export declare const port: number\n' })
  await waitFor(async () => expect(await errorsIn('a.ts')).toEqual([]))

  // Sends text as an editor does, without saving it, and returns just the codes of what is wrong
  // with it.
  const inEditor = async (filePath: string, text: string) => {
    const { diagnostics } = await gateway.invokeRpc('lsp.document_sync', { filePath, text, timeoutMs: WAIT_LIMIT_MS })
    return diagnostics.map(({ code }) => code)
  }
  const importing = "import { next } from './a'\nexport const last = next\n"
  // From here on the editor's `a.ts` exports `renamed`, while the one on disk still exports
  // `next`.
  await inEditor('a.ts', 'export const renamed = 1\n')
  await write('b.ts', importing)
  // The same text of `b.ts` is judged twice. A check of the saved file sees the saved `a.ts` and
  // finds `next`; the check for the editor sees the unsaved `a.ts` and reports 2305, a missing
  // export.
  expect(await errorsIn('b.ts')).toEqual([])
  expect(await inEditor('b.ts', importing), 'the editor has its own text back').toEqual(['2305'])
})

test('packages are looked for in the nearest Python environment, and no error as long as there is none', async () => {
  const { gateway, root, errorsIn } = openProject({
    'backend/app/main.py': 'import flaskish\nfrom .gone import x\nprint(nowhere)\nimport app.missing\n',
    'backend/app/__init__.py': '',
    'worker/main.py': 'import queueish, backend.app.main\n',
  })
  installCheckers(root, 'pyright')
  // Makes the folder right above the project the home folder, so a search for an environment that
  // climbs past the root would come upon the `.venv` written there.
  vi.stubEnv('HOME', dirname(root))
  writeFiles(dirname(root), { '.venv/bin/python': '' }) // for whatever the user tries out there
  const files = ['backend/app/main.py', 'worker/main.py'] as const
  // The result is dropped on purpose: this call just fills the store, whose entries also carry the
  // severity.
  await errorsIn(...files)
  const found = await gateway.invokeRpc('workspace.diagnostics_store', {})
  expect(found.ok && found.problems.map(({ severity, line }) => `${severity} ${line}`)).toEqual([
    'error 2',
    'error 3',
    'error 4',
    'warning 1',
    'warning 1',
  ])

  // Plays the interpreter that pyright questions: it answers the query for the version with a
  // version tuple and every other one with the `paths.json` of its own environment.
  const python = `#!/bin/sh
case "$*" in
  *version_info*) echo '[3, 12, 0, "final", 0]' ;;
  *) cat "$(dirname "$0")/../paths.json" ;;
esac
`
  for (const [folder, name] of [
    ['backend/.venv', 'flaskish'],
    ['worker/venv', 'queueish'],
  ] as const) {
    const environment = join(root, folder)
    // The folder is called `packages`, not `site-packages`, so the modules in it can be found only
    // through what the interpreter answers.
    const paths = JSON.stringify({ path: [join(environment, 'packages')], prefix: '/' })
    writeFiles(environment, { [`packages/${name}/__init__.py`]: '', 'paths.json': paths, 'bin/python': python })
    chmodSync(join(environment, 'bin/python'), 0o755)
  }
  // With the environments in place `flaskish` and `queueish` are found, and the three real errors
  // of the backend file remain. The second round must give the same as the first.
  for (const _ of [1, 2]) {
    expect(await errorsIn(files[0])).toEqual([
      'main.py reportMissingImports',
      'main.py reportUndefinedVariable',
      'main.py reportMissingImports',
    ])
    expect(await errorsIn(files[1])).toEqual([])
  }
})

/**
 * A command that does not exist, so starting the server fails and the checkers have to answer.
 */
const MISSING_SERVER = { command: '/no/such/server', shell: false }

test.each([
  ['a server', undefined, '2307'],
  ['a checker in its place', { typescript: MISSING_SERVER, python: MISSING_SERVER }, 'TS2307'],
])('what %s thinks of a program that runs is no error, unless the project asks for types', async (_, servers, code) => {
  // `App.vue` exists but has no types, whereas `./gone` does not exist at all. Both get the same
  // code from TypeScript, so the severity has to be told from the disk. In the same way `opinion`
  // is an error only under `typed`, the folder that has a `pyrightconfig.json`.
  const { gateway, root, errorsIn } = openProject(
    {
      'tsconfig.json': TSCONFIG,
      'main.ts': "import App from './App.vue'\nimport gone from './gone'\nexport default [App, gone]\n",
      'App.vue': '',
      'a.py': 'print(int().opinion, nowhere)\n',
      'typed/a.py': 'print(int().opinion)\n',
      'typed/pyrightconfig.json': '{}',
    },
    servers,
  )
  installCheckers(root, 'typescript', 'pyright')
  await errorsIn('main.ts', 'a.py', 'typed/a.py')
  const found = await gateway.invokeRpc('workspace.diagnostics_store', {})
  expect(
    found.ok && found.problems.map((problem) => `${relative(root, problem.file)} ${problem.severity} ${problem.code}`),
  ).toEqual([
    'a.py error reportUndefinedVariable',
    `main.ts error ${code}`,
    'typed/a.py error reportAttributeAccessIssue',
    'a.py warning reportAttributeAccessIssue',
    `main.ts warning ${code}`,
  ])
})

test('checkers stand in for a missing server, and one that fails keeps what it found', async () => {
  const { root, problems, write, errorsIn, scan } = openProject(
    { 'tsconfig.json': TSCONFIG, 'eslint.config.mjs': ESLINT_CONFIG, '.prettierrc': '{}\n', 'a.ts': WRONG_TS },
    { typescript: MISSING_SERVER, python: MISSING_SERVER },
  )
  installCheckers(root, 'eslint', 'prettier', 'pyright')
  // Breaks two rules at once: `no-debugger` of ESLint, and the formatting of Prettier, which wants
  // a semicolon and a final newline.
  await write(`${ODD_NAME}.js`, 'debugger')
  await write('b.py', 'count: int = "one"\n')
  const found = [
    `${ODD_NAME}.js no-debugger`,
    `${ODD_NAME}.js prettier/format`,
    'b.py reportAssignmentType',
    'a.ts TS2322',
  ]
  // Both sides are sorted, as the order in which the checkers answer does not matter here.
  expect((await errorsIn(`${ODD_NAME}.js`, 'a.ts', 'b.py')).sort()).toEqual(found.sort())
  // Pyright is not among the engines: this project has no `pyrightconfig.json`, unlike the one
  // whose scan ran `tsc+pyright`.
  expect(await scan()).toMatchObject({ engine: 'tsc+eslint+prettier' })

  // The configuration now throws when it is loaded, so ESLint exits with 2. The scan as a whole
  // stays ok, names the engines that did finish, and must not take the silence of ESLint for a
  // mended file.
  writeFiles(root, { 'eslint.config.mjs': 'throw 1;\n' })
  expect(await scan()).toMatchObject({
    ok: true,
    engine: 'tsc+prettier',
    failures: [{ engine: 'eslint', exitCode: 2 }],
  })
  expect(await problems()).toContain(`${ODD_NAME}.js:1 no-debugger`)
})

test('tsc calls only those files clean that it has looked at, and leaves nothing in the project', async () => {
  const { gateway, root, untilProblems, write, errorsIn, scan } = openProject(
    {
      'tsconfig.json': '{ "files": [], "references": [{ "path": "./tsconfig.app.json" }] }',
      'tsconfig.app.json': '{ "compilerOptions": { "composite": true, "types": [] }, "include": ["src"] }',
      'src/a.ts': WRONG_TS,
      'outside.ts': WRONG_TS,
    },
    { typescript: MISSING_SERVER },
  )
  // The root configuration lists no files and merely refers to `tsconfig.app.json`, which includes
  // `src`. Of the two wrong files just `src/a.ts` is counted, since `outside.ts` belongs to
  // neither.
  expect(await scan()).toMatchObject({ errorCount: 1 })
  expect(await errorsIn('src/a.ts')).toEqual(['a.ts TS2322'])
  await write('src/b.ts', 'export const open = (1\n') // types are looked at only once all files can be read
  await untilProblems(['src/a.ts:1 TS2322', 'src/b.ts:2 TS1005'])
  expect(await scan()).toMatchObject({ errorCount: 1 })
  await untilProblems(['src/a.ts:1 TS2322', 'src/b.ts:2 TS1005'])
  // Asked for directly, because errorsIn would fail on a skipped file. No configuration covers
  // `outside.ts`, so it has to be reported as unchecked, not as free of errors.
  const unknown = await gateway.invokeRpc('workspace.diagnostics', { files: ['outside.ts'], listedOnly: true })
  expect(unknown).toMatchObject({ items: [], skipped: [{ reason: 'check_failed' }] })
  // A `composite` project makes tsc write a `.tsbuildinfo` file, which would show up in this
  // listing.
  expect(readdirSync(root).sort()).toEqual(['outside.ts', 'src', 'tsconfig.app.json', 'tsconfig.json'])
})

test('definitions, references, hover and symbols', async () => {
  const { query } = openProject({
    'tsconfig.json': TSCONFIG,
    'sum.ts': 'export function t(a: number) {\n  return a\n}\n',
    'cart.ts': 'import { t } from "./sum"\nexport class Cart {\n  total() {\n    return t(1) + t(2)\n  }\n}\n',
    'a.py': 'def greet():\n    pass\n\ngreet()\n',
    'notes.md': '',
  })
  // Lines and characters count from 1: in `export function t` the name comes after 16 characters,
  // so it is at 17.
  const at = (path: string, line: number, character: number) => ({ path, line, character })
  expect(await query({ operation: 'goToDefinition', filePath: 'cart.ts', line: 4 })).toMatchObject({
    locations: [at('sum.ts', 1, 17)],
  })
  expect(await query({ operation: 'findReferences', filePath: 'sum.ts', line: 1 })).toMatchObject({
    locations: expect.arrayContaining([at('sum.ts', 1, 17), at('cart.ts', 4, 12), at('cart.ts', 4, 19)]),
  })
  expect(await query({ operation: 'hover', filePath: 'sum.ts', line: 1 })).toMatchObject({
    hover: { contents: expect.stringContaining('t(a: number): number') },
  })
  expect(await query({ operation: 'documentSymbol', filePath: 'cart.ts' })).toMatchObject({
    symbols: expect.arrayContaining([expect.objectContaining({ name: 'total', kind: 'method', line: 3, endLine: 5 })]),
  })
  expect(await query({ operation: 'workspaceSymbol', query: 'Cart' })).toMatchObject({
    symbols: [{ name: 'Cart', path: 'cart.ts' }],
  })
  expect(await query({ operation: 'goToDefinition', filePath: 'a.py', line: 4 })).toMatchObject({
    locations: [at('a.py', 1, 5)],
  })
  // Bad requests are answered with `ok: false` and a code, while a path outside the workspace,
  // tried after them, makes the call reject.
  for (const [params, errorCode] of [
    [{ operation: 'rename', filePath: 'a.py' }, 'LSP_BAD_OPERATION'],
    [{ operation: 'hover' }, 'MISSING_PATH'],
    [{ operation: 'hover', filePath: 'notes.md' }, 'LSP_UNSUPPORTED'],
    [{ operation: 'hover', filePath: 'gone.ts' }, 'LSP_READ_FAILED'],
  ] as const)
    expect(await query(params)).toMatchObject({ ok: false, errorCode })
  await expect(query({ operation: 'hover', filePath: '/etc/a.ts' })).rejects.toMatchObject({ code: 'PATH_NOT_ALLOWED' })
})

testSsh('on an SSH host the checkers of the project run, and navigation falls back on grep', async () => {
  await using server = await startSshServer()
  const userDataPath = join(tempHome(), 'data')
  const repository = tempDir()
  // The workspace is a subfolder of the Git repository, so a path counted from the top of the
  // repository is not one counted from the workspace.
  const root = join(repository, "我的 it's")
  writeFiles(root, {
    'package.json': '{}\n',
    'tsconfig.json': TSCONFIG,
    'eslint.config.mjs': ESLINT_CONFIG,
    '.prettierrc': '{}\n',
    '.gitignore': 'node_modules\n',
    'ruff.toml': '',
    'sum.ts': 'export function total() {}\ntotal();\n',
    // Whether the host has a real one or not.
    '.venv/bin/ruff': '#!/bin/sh\necho "ruff: command not found"; exit 127\n',
  })
  chmodSync(join(root, '.venv/bin/ruff'), 0o755)
  installCheckers(root, 'typescript', 'eslint', 'prettier')
  // Committed before the next file is written, which leaves `中文.ts` as the one untracked file. Git
  // by default prints such a name quoted and escaped.
  execFileSync('sh', ['-c', 'git init -q && git add . && git -c user.name=a -c user.email=a@b commit -qm first'], {
    cwd: repository,
  })
  writeFiles(root, { '中文.ts': WRONG_TS })
  useLanguageServers(userDataPath)
  const { gateway, target } = await startSshGateway(server, userDataPath, root, { createLspDiagnosticsService })
  onTestFinished(() => gateway.stop())
  gateway.setWorkspace(target)
  const { problems, untilProblems, write, errorsIn, scan, query } = stepsOf(gateway, root)
  await untilProblems(['中文.ts:1 TS2322']) // by the poll

  await write(`${ODD_NAME}.js`, 'debugger')
  expect(await errorsIn(`${ODD_NAME}.js`)).toEqual([`${ODD_NAME}.js no-debugger`, `${ODD_NAME}.js prettier/format`])
  expect(existsSync(join(root, 'ran'))).toBe(false)
  // The stub of ruff exits with 127, the code of a shell for a command it cannot find. That is
  // listed as a failure and does not keep the other three from finishing.
  expect(await scan()).toMatchObject({
    remote: true,
    engine: 'tsc+eslint+prettier',
    failures: [{ engine: 'ruff', exitCode: 127 }],
  })
  await write('中文.ts', RIGHT_TS)
  expect(await errorsIn('中文.ts')).toEqual([])
  // The two entries of the oddly named file are left.
  expect(await problems()).toHaveLength(2)

  rmSync(join(root, `${ODD_NAME}.js`))
  // The same path, but meant as a folder of this machine. Its store is empty although the one of
  // the host has two entries, so the two must be kept apart.
  const sameFolderHere = await gateway.invokeRpc('workspace.diagnostics_store', { runWorkspaceRoot: root })
  expect(sameFolderHere).toMatchObject({ problems: [] })
  gateway.setWorkspace(null)
  gateway.setWorkspace(target) // polls at once
  await untilProblems([])

  const direct = () =>
    gateway.invokeRpc('workspace.diagnostics', { files: ['a.py', 'a.txt'], useDiagnosticStore: false })
  expect(await direct()).toMatchObject({
    failures: [{ engine: 'ruff', exitCode: 127 }],
    skipped: [{ reason: 'remote_unsupported_ext' }],
  })
  // The second request does not get the exit code again: after the failure ruff is reported as
  // blocked.
  expect(await direct()).toMatchObject({ failures: [{ engine: 'ruff', blocked: true }] })
  // No checker has judged `a.py`, and the store says so, since the lack of problems alone would
  // look like a good result.
  expect(await gateway.invokeRpc('workspace.diagnostics_store', {})).toMatchObject({
    unchecked: [{ file: join(root, 'a.py') }],
  })

  // `degraded` marks an answer that came from a text search and not from a language server. Hover,
  // further down, has no such substitute and fails with LSP_UNAVAILABLE.
  expect(await query({ operation: 'goToDefinition', filePath: 'sum.ts', line: 2 })).toMatchObject({
    degraded: true,
    locations: [{ path: 'sum.ts', line: 1, character: 17 }],
  })
  expect(await query({ operation: 'documentSymbol', filePath: 'sum.ts' })).toMatchObject({
    symbols: [{ name: 'total', kind: 'function' }],
  })
  expect(await query({ operation: 'hover', filePath: 'sum.ts' })).toMatchObject({ errorCode: 'LSP_UNAVAILABLE' })
  expect(await query({ operation: 'workspaceSymbol', query: 'total' })).toMatchObject({
    error: expect.stringContaining('远程结构索引不可用：'),
  })
})

test('where commands are switched off, writing the configuration of a checker runs none either', async () => {
  const { gateway, root, write, query } = openProject({ 'package.json': '{ "type": "module" }' })
  const ask = () => gateway.invokeRpc('workspace.diagnostics', { files: ['a.js'], useDiagnosticStore: false })
  installCheckers(root, 'eslint')
  gateway.setPermissions({ shellExec: false })
  expect(await gateway.invokeRpc('workspace.diagnostics_store', {})).toMatchObject({ enabled: false })
  // ESLint executes its configuration as a program, and this one creates `ran` when it is loaded.
  // The file thus shows whether a command ran, whatever the answers say.
  await write('eslint.config.js', `import { writeFileSync } from 'node:fs'; writeFileSync('ran', ''); ${ESLINT_CONFIG}`)
  await write('a.js', 'debugger')
  expect(await ask()).toMatchObject({ enabled: false })
  expect(await query({ operation: 'hover', filePath: 'a.js', line: 1, character: 1 })).not.toHaveProperty('results')
  expect(existsSync(join(root, 'ran'))).toBe(false)

  // The counter-check: with commands allowed, the same request does create `ran`, so its absence
  // before was due to the permission and not to a configuration that does nothing.
  gateway.setPermissions({ shellExec: true })
  expect(await ask()).toMatchObject({ enabled: true })
  expect(existsSync(join(root, 'ran'))).toBe(true)
})
