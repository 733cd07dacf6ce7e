// The pet on a real display: the frames that reach its window, and what all the program's processes spend on them.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { createDesktopUser, pageReady, processesOf, spawnDesktop } from '../../test/fixtures/desktop/desktop-program.ts'
import { watchPet } from '../../test/fixtures/desktop/pet-on-screen.ts'
import { startXSession } from '../../test/fixtures/desktop/x-session.ts'
import type { BenchRow } from '../bench.ts'
import { atLeast, under } from '../bench-report.ts'

/**
 * Waited twice: after the page is ready and again after the pet is switched on, so neither start
 * falls into the figures.
 */
const SETTLE_MS = 5000
const SECONDS = 8

/** Hundredths of a second, in the program and in the system for it. */
function ticksOf(pid: number) {
  try {
    // The process name stands in brackets and may contain spaces, so the line is split at the last
    // ') '. What follows begins with the state, the third field of the file, so indexes 11 and 12
    // are fields 14 and 15, user and system time.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)!.split(' ')
    return Number(fields[11]) + Number(fields[12])
  } catch {
    return 0 // it has ended
  }
}

async function percentOfCore(pids: number[]) {
  const before = pids.map(ticksOf)
  await sleep(SECONDS * 1000)
  // A hundred ticks are one second of a core, so ticks per second are already percent: 160 ticks
  // in 8 seconds give 20. A process that ends meanwhile reads 0, and Math.max keeps its negative
  // difference from lowering the sum.
  return pids.reduce((sum, pid, index) => sum + Math.max(0, ticksOf(pid) - before[index]!), 0) / SECONDS
}

async function measureOnDisplay(folder: string) {
  await using session = await startXSession(folder)
  const user = createDesktopUser(join(folder, 'user'))
  // A function, not a list, since the program's processes may differ between the two measurements.
  const pids = () => processesOf(user).map(({ pid }) => pid)
  const pet = await watchPet(session)
  const program = spawnDesktop(user, { env: session.env })
  try {
    const page = await program.connect()
    await pageReady(page)
    await sleep(SETTLE_MS)
    await page.evaluate(() => zolvia.petSetEnabled!(true))
    await sleep(SETTLE_MS)
    const frames: number[] = []
    await pet.onFrame(() => frames.push(performance.now()))
    const load = await percentOfCore(pids())
    // Afterwards, since at first the program still has work of its start to do.
    await page.evaluate(() => zolvia.petSetEnabled!(false))
    await sleep(1000)
    const without = await percentOfCore(pids())
    // The rate runs from the first frame to the last, so the time after the pet is switched off
    // does not lower it: 241 frames over 8000 ms are 240 intervals, or 30 a second.
    return { without, load, rate: (1000 * (frames.length - 1)) / (frames.at(-1)! - frames[0]!) }
  } finally {
    pet.close()
    // The program must have quit before the X session is disposed of and the folder removed, which
    // both happen after this block.
    await program.quit()
  }
}

let figures: ReturnType<typeof measureOnDisplay> | undefined

function measureOnce() {
  // Both rows share one run. The promise itself is kept, so a second caller joins a run still
  // under way, and a failed run fails both rows.
  if (figures !== undefined) return figures
  const folder = mkdtempSync(join(tmpdir(), 'zolvar-bench-'))
  figures = measureOnDisplay(folder).finally(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return figures
}

export const rows: BenchRow[] = [
  {
    name: 'frames of the pet',
    unit: '/s',
    goal: atLeast(30),
    measure: async () => ({ value: (await measureOnce()).rate }),
  },
  {
    name: 'one core, all processes, with the pet',
    unit: '%',
    floor: 'without it',
    goal: under(25),
    measure: () => measureOnce().then(({ load, without }) => ({ value: load, floor: without })),
  },
]
