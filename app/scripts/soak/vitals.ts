// What a running desktop program holds at one moment: memory, handles, processes and files.
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type DesktopUser, processesOf } from '../../test/fixtures/desktop/desktop-program.ts'

/**
 * Takes one reading of the program, with sizes in megabytes. The page is measured first, through
 * the browser's debugging protocol. The user's processes are then sorted by command line into
 * main, core, browser and servers. Main and core report their heaps themselves: a signal makes the
 * probe loaded through `PROBED_ENV` write a file, which is read here. The rest comes from `/proc`
 * and from the sizes of the user's files.
 */
const MB = 2 ** 20
/** With `SOAK_SNAPSHOTS=folder`, each look leaves heap snapshots there, to find who holds what has grown. */
const { SOAK_SNAPSHOTS } = process.env

/**
 * The program must be started with these, or the probe is missing. `--expose-gc` provides the `gc`
 * function that the probe calls before it measures.
 */
export const PROBED_ENV = {
  NODE_OPTIONS: `--expose-gc --import=${import.meta.resolve('./memory-probe.mjs')}`,
  SOAK_SNAPSHOTS,
}

export type Vitals = Awaited<ReturnType<typeof takeVitals>>

const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0)

function orZero(read: () => number) {
  try {
    return read()
  } catch {
    return 0 // the process or file has gone meanwhile
  }
}

/** Its own pages only: what it shares with others changes with what else runs on the machine. */
const residentOf = (pid: number) =>
  orZero(() => Number(/^RssAnon:\s*(\d+)/m.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1] ?? 0) / 1024)

const handlesOf = (pid: number) => orZero(() => readdirSync(`/proc/${pid}/fd`).length)

async function heapOf(pid: number, home: string) {
  const file = join(home, 'heap')
  // An earlier answer must go before the signal, or the loop would take it for the new one.
  rmSync(file, { force: true })
  // The process needs the probe's handler, since SIGUSR2 ends a process that has none.
  process.kill(pid, 'SIGUSR2')
  // The probe renames a finished file into place, so once it exists it is complete.
  while (!existsSync(file)) await sleep(20)
  return Number(readFileSync(file, 'utf8')) / MB
}

export async function heldByPage(page: Page) {
  // A toast still on show would add its nodes and listeners to the counts.
  await page.waitForFunction(() => !document.querySelector('.agent-toast'))
  const devtools = await page.context().newCDPSession(page)
  // The second pass frees what the first has taken from the document.
  for (let pass = 0; pass < 2; pass++) await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devtools.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  // Taken after the counters are read, so that the snapshot's own cost is not in them. The chunks
  // arrive as events before the command resolves.
  if (SOAK_SNAPSHOTS) {
    const chunks: string[] = []
    devtools.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => chunks.push(chunk))
    await devtools.send('HeapProfiler.takeHeapSnapshot')
    writeFileSync(join(SOAK_SNAPSHOTS, `page-${Date.now()}.heapsnapshot`), chunks.join(''))
  }
  await devtools.detach()
  return { heap: usedSize / MB, nodes, listeners: jsEventListeners }
}

const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))

const sizeOf = (files: string[]) => sum(files.map((file) => orZero(() => statSync(file).size))) / MB

export async function takeVitals(page: Page, user: DesktopUser) {
  const { heap: pageHeap, nodes, listeners } = await heldByPage(page)
  const processes = processesOf(user)
  const pidsOf = (pattern: RegExp) => processes.filter(({ command }) => pattern.test(command)).map(({ pid }) => pid)
  const [main, core] = [pidsOf(/main-entry/)[0]!, pidsOf(/zolvar-core/)[0]!]
  // One after the other, never together: both processes answer in the same file.
  const [mainHeap, coreHeap] = [await heapOf(main, user.home), await heapOf(core, user.home)]
  const browser = pidsOf(/chrom/)
  // Whatever is neither main, core nor browser counts as a server.
  const servers = processes.map(({ pid }) => pid).filter((pid) => ![main, core, ...browser].includes(pid))
  // The slice leaves the path below the data folder. The browser's folder is tested first, so a
  // database inside it counts as browser; elsewhere `x.db` and its companion `x.db-wal` both count
  // as databases.
  const files = Object.groupBy(filesIn(user.userData), (file) => {
    const name = file.slice(user.userData.length + 1)
    return name.startsWith('browser/') ? 'browser' : /\.(db|sqlite3?)(-\w+)?$/.test(name) ? 'databases' : 'rest'
  })
  return {
    mainHeap,
    mainResident: residentOf(main),
    coreHeap,
    coreResident: residentOf(core),
    pageHeap,
    nodes,
    listeners,
    browserResident: sum(browser.map(residentOf)),
    serversResident: sum(servers.map(residentOf)),
    handles: handlesOf(main) + handlesOf(core),
    processes: processes.length,
    databases: sizeOf(files.databases ?? []),
    profile: sizeOf(files.browser ?? []),
    otherData: sizeOf(files.rest ?? []),
    otherFiles: files.rest?.length ?? 0,
  }
}
