// What turn undo costs in a large repository, beside the status that git itself needs for it.
import { execFile, execFileSync } from 'node:child_process'
import { appendFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { createGitTarget } from '../../src/services/git/git-target.ts'
import { captureGitWorkingBaseline } from '../../src/services/git/turn-baseline.ts'
import { captureTurnEnd } from '../../src/services/git/turn-end.ts'
import { noteTrackedFiles } from '../../src/services/git/turn-file-facts.ts'
import { createLocalDisk } from '../../src/services/undo/local-disk.ts'
import type { BenchRow } from '../bench.ts'
import { timesFloor } from '../bench-report.ts'
import { measureByTurns } from '../measure.ts'

const FILES = 50_000
const CHANGED_FILES = 30

function createRepository() {
  const root = mkdtempSync(path.join(tmpdir(), 'zolvar-bench-'))
  // A thousand files share a folder: file 1999 lies in `package1`, and 50,000 files fill 50
  // folders.
  const nameOf = (file: number) => path.join(root, `package${Math.floor(file / 1000)}`, `file${file}.ts`)
  for (let file = 0; file < FILES; file++) {
    // The first file of each thousand creates the folder for those that follow, so the files have
    // to be written in order.
    if (file % 1000 === 0) mkdirSync(path.dirname(nameOf(file)))
    writeFileSync(nameOf(file), `export const value${file} = ${file}\n`)
  }
  // The name and the address are passed along with each command, so that the commit works on a
  // machine where git knows no user.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=bench', '-c', 'user.email=bench@localhost', ...args], { cwd: root })
  git('init', '-q')
  git('add', '-A')
  git('commit', '-q', '-m', 'first')
  // The list lies beside the repository and not in it, where git would report it as a new file. It
  // therefore has to be deleted separately, and may be absent, since some rows don't use it.
  return {
    root,
    list: `${root}.tracked`,
    stage: () => git('add', '-u'),
    change() {
      for (let i = 0; i < CHANGED_FILES; i++) appendFileSync(nameOf((i * FILES) / CHANGED_FILES), '// changed\n')
    },
    [Symbol.dispose]() {
      rmSync(root, { recursive: true })
      rmSync(`${root}.tracked`, { force: true })
    },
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
      // A new repository for each row, because the states differ and would otherwise add up. It is
      // deleted when the function is left, hence the `return await` below: a bare `return` would
      // delete it under the running measurement.
      using repository = createRepository()
      const { root } = repository
      // The staged state is built on the changed one: there has to be a change before there is
      // something to stage.
      if (state !== 'clean') repository.change()
      if (state === 'staged') repository.stage()
      return await measureByTurns(
        () => captureGitWorkingBaseline(root, { turnStartState: true }),
        () => run('git', ['status', '--porcelain'], { cwd: root }),
      )
    },
  }
}

/** What its first command waits for, unless other tools have run before. */
const firstCommandRow: BenchRow = {
  name: `before a turn's first command, ${FILES} files`,
  unit: 'ms',
  floor: 'git status',
  goal: timesFloor(3),
  async measure() {
    using repository = createRepository()
    const { root, list } = repository
    // Both sides work on the same repository, and nothing changes in it between the runs.
    return await measureByTurns(
      () => noteTrackedFiles(createGitTarget({ root }), list, Date.now()),
      () => run('git', ['status', '--porcelain'], { cwd: root }),
    )
  },
}

const turnEndRow: BenchRow = {
  name: `end of a turn with a command, ${FILES} files, ${CHANGED_FILES} changed`,
  unit: 'ms',
  floor: 'git status',
  goal: timesFloor(4),
  async measure() {
    using repository = createRepository()
    const { root, list } = repository
    const target = createGitTarget({ root })
    // The facts of the start are taken from the clean repository. They have to be complete before
    // `change` runs below, or the changes would belong to the start and the end would find no
    // difference.
    const start = await captureGitWorkingBaseline(root, { turnStartState: true })
    // One record serves all runs: each captures the end of the same turn anew. It claims that a
    // command has changed files, which is the case this row is about.
    const turn = {
      gitHead: start.head,
      gitStashSha: start.stashSha,
      gitUntrackedAtStart: start.untracked,
      gitStart: start.gitStart,
      gitTracked: await noteTrackedFiles(target, list, Date.now()),
      startedAt: Date.now(),
      shellMutated: true,
      hasForeignCommits: false,
    }
    // Takes the place of the command's work, and stays outside the measured time.
    repository.change()
    // Empty lists and maps: no path is held and no write is noted, by this turn or by others.
    const nobodyElse = { heldPaths: [], ownWrites: new Map(), writtenByOthers: new Map(), wasAtWork: () => true }
    return await measureByTurns(
      () => captureTurnEnd(target, createLocalDisk(root), turn, nobodyElse),
      () => run('git', ['status', '--porcelain'], { cwd: root }),
    )
  },
}

export const rows: BenchRow[] = [
  turnStartRow('clean', 'clean'),
  turnStartRow(`${CHANGED_FILES} changed`, 'changed'),
  turnStartRow(`${CHANGED_FILES} staged`, 'staged'),
  firstCommandRow,
  turnEndRow,
]
