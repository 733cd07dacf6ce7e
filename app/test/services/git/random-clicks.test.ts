// SCM_SEEDS=1-1000 plays more: somebody clicks about in source control while he works in odd files.
import { execFileSync, spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { createGitTarget } from '../../../src/services/git/git-target.ts'
import {
  getScmStatus,
  SCM_GROUP_IDS,
  type ScmRow,
  scmCommit,
  scmDiscard,
  scmStage,
  scmUnstage,
} from '../../../src/services/git/scm.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../fixtures/files/look-at-folder.ts'
import { seededChoice, seedsOf } from '../../fixtures/seeds.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

/**
 * These names clash on purpose. Read as a pattern, 'st*r.txt' also matches 'star.txt', and 'dir'
 * as a file stands where 'dir/in ner' needs a folder.
 */
const NAMES = [
  '-dash',
  'st*r.txt',
  'star.txt',
  'dir',
  'dir/in ner',
  '中 文',
  ' lead',
  '"q"',
  '[a]',
  'a',
  'back\\slash',
  ':colon',
]
/**
 * Duplicates stay in, and text without a marker gives an empty list, since match returns null
 * there.
 */
const linesIn = (text: string): string[] => text.match(/<\d+>/g) ?? []
const CLICKS = 12

/**
 * Each written line carries its own number, so a marker found neither in the files nor in git
 * after an action is content that was lost.
 */
async function play(seed: number, isRemote: boolean) {
  const choose = seededChoice(seed)
  let count = 0
  const line = () => `<${count++}>`
  // If the chosen name is 'st*r.txt', the second key overwrites the first: `<0>` is then used up
  // but never written.
  const { root } = gitRepo({ [choose(NAMES)]: line(), 'st*r.txt': line(), star: line() })
  const target = isRemote
    ? createGitTarget({ kind: 'ssh', root, sshExec: shellHost().session.exec })
    : createGitTarget({ root })
  const done: string[] = []

  // These are functions so that a number is taken, and a target name chosen, just for a script
  // that is going to run.
  const changes = [
    () => `mkdir -p "$(dirname -- "$1")"; echo '${line()}' >> "$1"`,
    () => `rm -rf -- "$1"`,
    () => `rm -rf -- "$1"; mkdir -p -- "$1" && echo '${line()}' > "$1/inner"`,
    () => `mv -- "$1" ${choose(['moved', 'star.txt', 'a'])}`,
    () => `git mv -- "$1" renamed; echo '${line()}' > "$1"`,
  ]
  // A marker also counts when it stands in a removed line of a patch, because history still has
  // it.
  const linesNow = () => {
    const inFiles = Object.values(lookAtFolder(root)).flatMap(linesIn)
    const inGit = linesIn(
      execFileSync('sh', ['-c', 'git log --all -m -p --text; git diff --cached --text'], { cwd: root }).toString(),
    )
    return new Set([...inFiles, ...inGit])
  }

  for (let click = 0; click < CLICKS; click++) {
    for (const change of [choose(changes), choose(changes)]) {
      const [script, path] = [change(), choose(NAMES)]
      // The exit status is ignored: a script that can't work on this path, such as mv of a missing
      // file, is simply a click without effect.
      spawnSync('bash', ['-c', script, 'bash', `./${path}`], { cwd: root })
      done.push(`${path}: ${script}`)
    }
    const { groups } = await getScmStatus(target)
    const rows = SCM_GROUP_IDS.flatMap((id) => groups[id])
    const row = rows.length ? choose(rows) : null
    if (!row) continue
    // This and the row's own markers have to be read before the action, which may remove them.
    const before = linesNow()
    /** Only this may go: by a discard, or when a deletion is staged. */
    const ofRow = linesIn(readRow(row))
    const action = choose(['stage', 'unstage', 'discard', 'discard', 'commit'] as const)
    done.push(`${action} ${row.group} ${row.path}`)
    const { path, origPath, group } = row
    if (action === 'stage') await scmStage(target, [path])
    else if (action === 'unstage') await scmUnstage(target, [path, ...(origPath ? [origPath] : [])])
    else if (action === 'commit') await scmCommit(target, { message: 'x', paths: [path] })
    else
      await scmDiscard(target, {
        entries: [{ path, origPath, keepStaged: group === 'unstaged' }],
        deleteUntracked: true,
      })
    const lost = [...before.difference(linesNow())].filter((one) => !ofRow.includes(one))
    expect(lost, done.join('\n')).toEqual([])
  }

  /** What the file says, and what is staged of it or of a file in whose place its folder is now. */
  function readRow({ path }: ScmRow): string {
    // For 'dir/in ner' the second argument is 'dir', so the staged lines of a former file 'dir'
    // count too. The literal prefix keeps '*' and '[a]' from matching other files.
    const read = 'if [ -f "./$1" ]; then cat -- "./$1"; fi; git diff --cached --text -- ":(literal)$2"'
    return spawnSync('bash', ['-c', read, 'bash', path, path.split('/')[0]!], { cwd: root }).stdout.toString()
  }
}

test.for(seedsOf(process.env['SCM_SEEDS'] ?? '1-6'))('clicks in source control lose nothing else: seed %i', (seed) =>
  play(seed, seed % 4 === 0),
)
