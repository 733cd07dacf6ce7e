// What the start of a turn costs in a large repository, beside the status that git itself needs for it.
import { execFile, execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { captureGitWorkingBaseline } from '../../src/services/git/turn-baseline.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { measureByTurns } from '../measure.ts'

const FILES = 50_000
const CHANGED_FILES = 30

function createRepository() {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  const nameOf = (file: number) => path.join(root, `package${Math.floor(file / 1000)}`, `file${file}.ts`)
  for (let file = 0; file < FILES; file++) {
    if (file % 1000 === 0) mkdirSync(path.dirname(nameOf(file)))
    writeFileSync(nameOf(file), `export const value${file} = ${file}\n`)
  }
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=bench', '-c', 'user.email=bench@localhost', ...args], { cwd: root })
  git('init', '-q')
  git('add', '-A')
  git('commit', '-q', '-m', 'first')
  return {
    root,
    stage: () => git('add', '-u'),
    change() {
      for (let i = 0; i < CHANGED_FILES; i++) appendFileSync(nameOf((i * FILES) / CHANGED_FILES), '// changed\n')
    },
    [Symbol.dispose]: () => rmSync(root, { recursive: true }),
  }
}

const run = promisify(execFile)

function turnStartRow(name: string, state: 'clean' | 'changed' | 'staged'): BenchRow {
  return {
    name: `start of a turn, ${FILES} files, ${name}`,
    unit: 'ms',
    floor: 'git status',
    goal: timesFloor(1.5),
    async measure() {
      using repository = createRepository()
      const { root } = repository
      if (state !== 'clean') repository.change()
      if (state === 'staged') repository.stage()
      return await measureByTurns(
        () => captureGitWorkingBaseline(root, { turnStartState: true }),
        () => run('git', ['status', '--porcelain'], { cwd: root }),
      )
    },
  }
}

export const rows: BenchRow[] = [
  turnStartRow('clean', 'clean'),
  turnStartRow(`${CHANGED_FILES} changed`, 'changed'),
  turnStartRow(`${CHANGED_FILES} staged`, 'staged'),
]
