// From an edit to its diagnostic in the store, beside the same language server asked directly; and what a watch and a
// project full of errors cost.
import { spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { Page } from 'playwright-core'
import { fieldsOf, listOf } from '../../src/foundation/base/unknown-value.ts'
import { watchTree } from '../../src/services/files/tree-watch.ts'
import { createLspDiagnosticsService } from '../../src/services/lsp/diagnostics/diagnostics-service.ts'
import { WATCH_DEBOUNCE_MS } from '../../src/services/lsp/diagnostics/refresh-queue.ts'
import { buildInitializeOptions } from '../../src/services/lsp/language-registry.ts'
import { DIAG_DEBOUNCE_MS } from '../../src/services/lsp/lsp-client.ts'
import { createFrameReader, fileUriFromAbs, frameOf } from '../../src/services/lsp/protocol.ts'
import type { DesktopUser } from '../../test/fixtures/desktop/desktop-program.ts'
import { writeFiles } from '../../test/fixtures/files/write-files.ts'
import { INSTALLED_SERVERS, useLanguageServers } from '../../test/fixtures/servers/language-servers.ts'
import { startInFolder } from '../../test/renderer/panes/files/files-steps.ts'
import { answered, send } from '../../test/renderer/sessions/session-steps.ts'
import type { BenchRow } from '../bench.ts'
import { onTopOfFloor, under } from '../bench-report.ts'
import { median, medianTime } from '../measure.ts'
import { inRealWindow } from '../measure-page.ts'

const TURNS = 4
const WATCHED_FILES = 50_000
const FILES_WITH_ERRORS = 8000
const PROJECTS = 3
const ANSWERS = ['第一个回答', '第二个回答']

/**
 * Made for `using`: the folder is removed when the block that holds it ends, also when it ends
 * with an error.
 */
function createFolder() {
  const root = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
  return { root, [Symbol.dispose]: () => rmSync(root, { recursive: true }) }
}

/**
 * The counter makes each text differ from the one before, so that a write is a real change. A
 * string given to a number is the error to be found.
 */
let edits = 0
const wrongText = () => `export const count: number = '${++edits}'\n`

async function startBareServer(root: string) {
  const { command, args } = INSTALLED_SERVERS.typescript
  const child = spawn(command, args, { cwd: root })
  const events = new EventEmitter()
  const send = (message: object) => child.stdin.write(frameOf(message))
  child.stdout.on(
    'data',
    createFrameReader(({ id, method, params }) => {
      // An id without a method marks an answer. The server's own requests carry both, and must not
      // pass for the reply to initialize.
      if (id !== undefined && !method) events.emit('answer')
      // An empty list only clears earlier findings, as may follow a close, so it must not end the
      // wait of the next check.
      if (listOf(fieldsOf(params).diagnostics).length) events.emit('found')
    }),
  )
  const initializationOptions = buildInitializeOptions('typescript', root, root)
  const capabilities = { textDocument: { publishDiagnostics: {} } }
  // The protocol fixes this order: initialize, its answer, initialized, and only then documents.
  send({ id: 1, method: 'initialize', params: { rootUri: fileUriFromAbs(root), capabilities, initializationOptions } })
  await once(events, 'answer')
  send({ method: 'initialized', params: {} })
  const uri = fileUriFromAbs(join(root, 'a.ts'))
  return {
    // The text travels in the message itself, so neither the disk nor a watch has a part in this
    // time. The close at the end is needed because a document that is open must not be opened
    // again.
    async check() {
      const textDocument = { uri, languageId: 'typescript', version: 1, text: wrongText() }
      send({ method: 'textDocument/didOpen', params: { textDocument } })
      await once(events, 'found')
      send({ method: 'textDocument/didClose', params: { textDocument: { uri } } })
    },
    [Symbol.dispose]: () => child.kill(),
  }
}

async function measureEdit() {
  // Disposal runs in reverse order: the bare server is killed first, then the project it runs in
  // is removed, then the data folder.
  using data = createFolder()
  using project = createFolder()
  const { root } = project
  const file = join(root, 'a.ts')
  writeFileSync(join(root, 'tsconfig.json'), '{}')
  writeFileSync(file, '')
  useLanguageServers(data.root)
  const events = new EventEmitter()
  const onStoreUpdated = () => events.emit('stored')
  const service = createLspDiagnosticsService({ userDataPath: data.root, log() {}, logDebug() {}, onStoreUpdated })
  service.startWorkspaceDiagnosticsWatch(root)
  using bare = await startBareServer(root)

  async function edit() {
    writeFileSync(file, wrongText())
    // The write returns before the watch can report it, so the listener is in place in time. An
    // update alone proves little, so the next line checks that the store holds something.
    await once(events, 'stored')
    if (!service.getWorkspaceStoreSnapshot(root).length) throw new Error('The error was not found')
  }

  const [values, floors]: [number[], number[]] = [[], []]
  try {
    for (let turn = 0; turn < TURNS; turn++) {
      // Service and bare server take turns, one timing each, so a change in the machine's load
      // reaches both.
      values.push(await medianTime(1, edit))
      floors.push(await medianTime(1, bare.check))
    }
  } finally {
    await service.shutdown()
  }
  // The waits are deliberate and the bare server has none of them, so they are added to the floor.
  // What remains above it is the service's own cost.
  return { value: median(values), floor: median(floors) + WATCH_DEBOUNCE_MS + DIAG_DEBOUNCE_MS }
}

async function measureWatchStall() {
  using workspace = createFolder()
  for (let file = 0; file < WATCHED_FILES; file++) {
    // Makes 50 packages of 20 modules with 50 files each. File 1,050 goes to package1/module1, and
    // as 1,050 divides by 50 it is also the one that creates the folder.
    const folder = join(workspace.root, `package${Math.floor(file / 1000)}`, `module${Math.floor(file / 50) % 20}`)
    if (file % 50 === 0) mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, `file${file}.ts`), '')
  }
  // Enabled only after the files are written, since the synchronous writes above block the loop
  // far longer than a watch should.
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  const watch = watchTree(workspace.root, {
    ignoredDirs: new Set(),
    onFile() {},
    onRemoved() {},
    onError: console.error,
  })
  await watch.ready
  watch.close()
  delay.disable()
  // The monitor counts in nanoseconds; divided by a million they are milliseconds.
  return { value: delay.max / 1e6 }
}

/** A monorepo before its install: no file finds its packages, and a syntax error keeps tsc from one of the projects. */
function writeBareMonorepo(root: string) {
  const projects = Array.from({ length: PROJECTS }, (_, at) => `packages/provider-${at}`)
  // Files go round the projects in turn, 64 numbers to an area: file 100 becomes
  // packages/provider-1/src/area1/module100.ts.
  const files = Array.from({ length: FILES_WITH_ERRORS }, (_, at) => [
    `${projects[at % PROJECTS]}/src/area${at >> 6}/module${at}.ts`,
    `import { z } from 'zod'\nimport { app } from '@acme/app'\nexport const value${at} = z.object({ app })\n`,
  ])
  writeFiles(root, {
    'tsconfig.json': JSON.stringify({ files: [], references: [...projects, 'broken'].map((path) => ({ path })) }),
    'broken/index.ts': 'export const = ;\n',
    ...Object.fromEntries([...projects, 'broken'].map((path) => [`${path}/tsconfig.json`, '{}'])),
    ...Object.fromEntries(files),
  })
}

/** A first scan has filled the store, and while each message is sent another one replaces its findings. */
async function measureMainTasks(write: (root: string) => void) {
  using folder = createFolder()
  // The notes lie in a folder of their own, outside the project, so that writing them does not
  // touch what is being scanned.
  const noted = join(folder.root, 'tasks')
  const env = { NODE_OPTIONS: `--import ${join(import.meta.dirname, '../main-tasks.mjs')}`, MAIN_TASKS_FILE: noted }
  const work = async (page: Page, { project, userData }: DesktopUser) => {
    write(project)
    useLanguageServers(userData)
    await startInFolder(page, project)
    const scan = () =>
      page.evaluate(`ZolvarGateway.gatewayCall('workspace.diagnostics_scan', {}, { timeoutMs: 300000 })`)
    await scan()
    // Empties the notes, so that the tasks of the start and of the first scan don't count. It also
    // makes sure that there is a file to read at the end.
    writeFileSync(noted, '')
    for (const answer of ANSWERS) {
      // Left running while the message is sent, which is the point of the measurement. It is
      // awaited before the next turn, so two scans never overlap and the last one is over before
      // the notes are read.
      const scanning = scan()
      await send(page, '继续')
      await answered(page, answer)
      await scanning
    }
    // One number to a line; the empty text after the last line break counts as 0, and so does a
    // run with no notes.
    return Math.max(0, ...readFileSync(noted, 'utf8').split('\n').map(Number))
  }
  return await inRealWindow(
    ANSWERS.map((text) => ({ text })),
    work,
    env,
  )
}

export const rows: BenchRow[] = [
  {
    name: 'from an edit to its diagnostic in the store',
    unit: 'ms',
    floor: `the server alone, and the waits of ${WATCH_DEBOUNCE_MS} and ${DIAG_DEBOUNCE_MS}`,
    goal: onTopOfFloor(50),
    measure: measureEdit,
  },
  {
    name: `longest task of the main process, a message sent among ${FILES_WITH_ERRORS} errors`,
    unit: 'ms',
    floor: 'in an empty folder',
    goal: under(200),
    // Two runs, one after the other, each with a window of its own, so the floor is free of the
    // load of the large project.
    measure: async () => ({
      value: await measureMainTasks(writeBareMonorepo),
      floor: await measureMainTasks((root) => writeFiles(root, { 'a.txt': '' })),
    }),
  },
  { name: `longest stall while a watch of ${WATCHED_FILES} files starts`, unit: 'ms', measure: measureWatchStall },
]
