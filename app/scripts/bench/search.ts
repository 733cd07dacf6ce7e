// Searches of a large folder, beside ripgrep run on its own.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { globWorkspace, grepWorkspace } from '../../src/services/files/search.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { measureByTurns } from '../measure.ts'

const FILES = 50_000

function createWorkspace() {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  for (let file = 0; file < FILES; file++) {
    // Fifty files to a module, twenty modules to a package: file 1234 lands in package1/module4,
    // as floor(1234 / 50) is 24 and 24 % 20 is 4.
    const folder = path.join(root, `package${Math.floor(file / 1000)}`, `module${Math.floor(file / 50) % 20}`)
    // The first file of each fifty makes the folder for the rest, so the files have to be written
    // in order.
    if (file % 50 === 0) mkdirSync(folder, { recursive: true })
    const text = `export const value${file} = ${file}\n`.repeat(20)
    // Every 997th file, beginning with file 0, ends in a needle. That makes 51 files with a hit
    // among the 50,000.
    writeFileSync(path.join(folder, `file${file}.ts`), file % 997 ? text : `${text}// needle\n`)
  }
  return { root, [Symbol.dispose]: () => rmSync(root, { recursive: true }) }
}

async function runRipgrep(root: string, args: string[]) {
  // The exit code is not looked at, because ripgrep ends with 1 when nothing matches, as in the
  // row without a hit. If rg cannot be started, once rejects on the error event.
  await once(spawn('rg', args, { cwd: root, stdio: 'ignore' }), 'close')
}

function searchRow(name: string, search: (root: string) => Promise<unknown>, args: string[]): BenchRow {
  return {
    name: `${name} in ${FILES} files`,
    unit: 'ms',
    floor: 'ripgrep alone',
    goal: timesFloor(1.2),
    async measure() {
      // Created before the timing starts and deleted when measure ends, which is why the return
      // below has to await.
      using workspace = createWorkspace()
      const { root } = workspace
      return await measureByTurns(
        () => search(root),
        () => runRipgrep(root, args),
      )
    },
  }
}

/**
 * The pattern is given twice in each row, once for the program's search and once for ripgrep; the
 * two must ask for the same thing or the ratio means nothing.
 */
export const rows: BenchRow[] = [
  searchRow('grep with hits', (root) => grepWorkspace(root, { pattern: 'needle' }), ['needle']),
  searchRow('grep without a hit', (root) => grepWorkspace(root, { pattern: 'nowhere' }), ['nowhere']),
  searchRow('glob', (root) => globWorkspace(root, { pattern: '**/*.ts' }), ['--files', '-g', '**/*.ts']),
]
