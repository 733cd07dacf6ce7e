// What grows with the age and the size of what a user has: each figure at one, four and sixteen times the size, and the
// exponent with which it grows. 0: it costs the same; 1: it costs as much more as there is more.
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { startRealCore } from '../../test/fixtures/agent/real-core.ts'
import type { BenchRow } from '../bench.ts'
import { under } from '../bench-report.ts'
import { medianTime } from '../measure.ts'

export const onlyWhenNamed = true

const SCALES = [1, 4, 16]

interface Growth {
  name: string
  unit: string
  /** The exponent has to stay below it. */
  limit: number
  measure(scale: number): Promise<number>
}

function rowsOf({ name, unit, limit, measure }: Growth): BenchRow[] {
  const values: number[] = []
  const atScales = SCALES.map((scale) => ({
    name: `${name}, ${scale} ×`,
    unit,
    async measure() {
      const value = await measure(scale)
      values.push(value)
      return { value }
    },
  }))
  const exponent = async () => ({
    value: Math.max(0, Math.log(values.at(-1)! / values[0]!) / Math.log(SCALES.at(-1)!)),
  })
  return [...atScales, { name: `${name}: exponent`, unit: '', goal: under(limit), measure: exponent }]
}

const FILES = 5000
const FOLDER_FILES = 50

/** A project whose files import their neighbour. */
function writeProject(root: string, count: number): string[] {
  return Array.from({ length: count }, (_, i) => {
    const folder = path.join(
      root,
      `area${Math.floor(i / FOLDER_FILES / 20)}`,
      `part${Math.floor(i / FOLDER_FILES) % 20}`,
    )
    if (i % FOLDER_FILES === 0) mkdirSync(folder, { recursive: true })
    const file = path.join(folder, `module${i}.ts`)
    const body = Array.from(
      { length: 12 },
      (_, k) => `  const step${k} = handle${(i * 7 + k) % 997}(input, ${k})\n`,
    ).join('')
    writeFileSync(
      file,
      `import { run${i - 1} } from './module${i - 1}.ts'\n\nexport function run${i}(input: string) {\n${body}  return run${i - 1}(input)\n}\n`,
    )
    return file
  })
}

/** Of both indexes, from the call to the end of the build. */
async function refreshAfterOneLine(scale: number): Promise<number> {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  using _folder = { [Symbol.dispose]: () => rmSync(root, { recursive: true }) }
  const files = writeProject(root, scale * FILES)
  await using core = await startRealCore()
  await core.bridge.configure({ data_dir: core.dataDir })
  const { invoke } = core.bridge
  await Promise.all([invoke('codebase.index', { workspaceRoot: root }), invoke('graph.index', { workspaceRoot: root })])
  const file = files[files.length / 2]!
  const changedPaths = [path.relative(root, file)]
  return await medianTime(9, async () => {
    appendFileSync(file, '// changed\n')
    for (const kind of ['codebase', 'graph'] as const) {
      await invoke(`${kind}.index.start`, { workspaceRoot: root, changedPaths })
      while ((await invoke(`${kind}.status`, { workspaceRoot: root })).indexing);
    }
  })
}

export const rows: BenchRow[] = [
  { name: 'the indexes after one changed line', unit: 'ms', limit: 0.2, measure: refreshAfterOneLine },
].flatMap(rowsOf)
