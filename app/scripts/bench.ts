// Measures what the program itself costs. Every file in bench/ covers one subject and exports its rows; each row gives
// its figure beside a floor that is measured in the same run, so that numbers from two machines can be compared.
//
//   npm run bench             all rows
//   npm run bench -- ledger   the rows of bench/ledger.ts
import { readdirSync } from 'node:fs'
import path from 'node:path'

export interface BenchRow {
  name: string
  unit: string
  /** What the floor is; a row without one has nothing below it to compare with. */
  floor?: string
  measure(): Promise<{ value: number; floor?: number }>
}

const folder = path.join(import.meta.dirname, 'bench')
const wanted = process.argv.slice(2)
const subjects = readdirSync(folder).map((file) => path.basename(file, '.ts'))
const unknown = wanted.filter((subject) => !subjects.includes(subject))
if (unknown.length) {
  console.error(`No such subject: ${unknown.join(', ')}. One of: ${subjects.join(', ')}`)
  process.exit(2)
}

const round = (value: number) => (value < 10 ? value.toFixed(2) : value < 100 ? value.toFixed(1) : value.toFixed(0))

for (const subject of wanted.length ? wanted : subjects) {
  const { rows } = (await import(path.join(folder, `${subject}.ts`))) as { rows: BenchRow[] }
  console.log(`\n${subject}`)
  for (const row of rows) {
    const { value, floor } = await row.measure()
    const beside = floor === undefined ? '' : `   ${row.floor}: ${round(floor)} ${row.unit}`
    console.log(`  ${row.name.padEnd(58)} ${round(value).padStart(8)} ${row.unit.padEnd(4)}${beside}`)
  }
}
