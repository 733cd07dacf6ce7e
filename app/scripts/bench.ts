// Measures what the program itself costs. Every file in bench/ covers one subject and exports its rows; each row gives
// its figure beside a floor that is measured in the same run, so that numbers from two machines can be compared.
//
//   npm run bench             all subjects but those that export `onlyWhenNamed`
//   npm run bench -- ledger   the rows of bench/ledger.ts
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import path from 'node:path'
import { closingTable, figureLine, type Goal, type Measured } from './bench-report.ts'

export interface BenchRow {
  name: string
  /** Of "/s" more is better, of any other less. */
  unit: string
  /** What the floor is; a row without one has nothing below it to compare with. */
  floor?: string
  goal?: Goal
  measure(): Promise<{ value: number; floor?: number }>
}

const folder = path.join(import.meta.dirname, 'bench')

async function measureSubject(subject: string, isNamed: boolean) {
  const { rows, onlyWhenNamed }: { rows: BenchRow[]; onlyWhenNamed?: boolean } = await import(`./bench/${subject}.ts`)
  if (onlyWhenNamed && !isNamed) return
  const startedAt = performance.now()
  console.log(`\n${subject}`)
  for (const { name, unit, floor: floorName, goal, measure } of rows) {
    const measured: Measured = { subject, name, unit, floorName, goal, ...(await measure()) }
    console.log(figureLine(measured))
    await new Promise((sent) => process.send!(measured, sent))
  }
  console.log(`  (${Math.round((performance.now() - startedAt) / 1000)} s)`)
}

/** Each subject in a process of its own: it meets nothing that another has left, and its failure ends no other. */
async function measureAll(named: string[]): Promise<number> {
  const subjects = readdirSync(folder).map((file) => path.basename(file, '.ts'))
  const unknown = named.filter((subject) => !subjects.includes(subject))
  if (unknown.length) {
    console.error(`No such subject: ${unknown.join(', ')}. One of: ${subjects.join(', ')}`)
    return 2
  }
  const rows: Measured[] = []
  const failed: string[] = []
  for (const subject of named.length ? named : subjects) {
    const child = fork(import.meta.filename, [subject, named.length ? 'named' : ''])
    child.on('message', (row: Measured) => rows.push(row))
    const [code] = await once(child, 'close')
    if (code !== 0) failed.push(subject)
  }
  console.log(`\n${closingTable(rows)}`)
  if (failed.length) console.error(`Could not be measured: ${failed.join(', ')}`)
  return failed.length ? 1 : 0
}

const args = process.argv.slice(2)
if (process.send) {
  await measureSubject(args[0]!, args[1] === 'named')
  process.exit()
}
process.exitCode = await measureAll(args)
