/*
 * Saves the state of a repository at the start of a turn, reads it back as a staged and a working
 * tree, and compares both with trees that git writes itself. `keep` takes the snapshot from HEAD
 * and the status entries. The snapshot is small, so reading it needs that same HEAD to fill in the
 * rest.
 */
import { expect, test } from 'vitest'
import { readGitStatus } from '../../../src/services/git/git-status.ts'
import { createGitTarget } from '../../../src/services/git/git-target.ts'
import { captureTurnStartTree, readTurnStartTree } from '../../../src/services/git/turn-start-tree.ts'
import { type GitRepo, gitRepo, runScript, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'

async function keep({ root, git }: GitRepo) {
  const head = git('rev-parse', 'HEAD')
  const target = createGitTarget({ root })
  const { entries } = await readGitStatus(target, { untrackedMode: 'normal' })
  return { target, head, kept: await captureTurnStartTree(target, { head, entries }) }
}

/**
 * 700 names at once. The content is a parameter so that a second round changes the same files
 * after their commit.
 */
const writeMany = (content: number) => `for i in {1..700}; do echo ${content} > "a name that takes its room $i"; done`

test.for([
  [
    'every kind of change',
    `echo 2 > both; echo 2 > worktree; echo 2 > index; git add both index; echo 3 > both; git rm -q --cached forgotten
     git mv moved "新 名"; echo 2 >> "新 名"; rm gone; git rm -q removed; echo 1 > new; git add new; chmod +x new mode
     touch -d 2001-01-01 same`,
  ],
  [
    'files, folders and links that have changed places',
    'mv d e; ln -s e d; rm both; mkdir both; echo 1 > both/x; git add both; rm -r f; echo 1 > f; git add f',
  ],
  [
    'more names than a command line holds',
    `${writeMany(1)}; git add .; git -c user.name=t -c user.email=t commit -qm many; ${writeMany(2)}; rm *7; git add *3`,
  ],
  [
    'a line ending that git would refuse',
    'git config core.autocrlf true; git config core.safecrlf true; echo 2 > both',
  ],
] as const)('the tree of a turn’s start has %s', async ([, script]) => {
  useTrickyGitConfig()
  const names = ['both', 'worktree', 'index', 'forgotten', 'gone', 'removed', 'mode', 'same', 'd/b c', 'f/x']
  const repo = gitRepo({ ...Object.fromEntries(names.map((name) => [name, '1\n'])), moved: 'text\n'.repeat(9) })
  const { root, git } = repo
  runScript(root, script)
  const { target, head, kept } = await keep(repo)
  const trees = await readTurnStartTree(target, head, kept)
  const treeOf = (commit: string) => git('rev-parse', `${commit}^{tree}`)
  // The index is still as the script left it, so `write-tree` gives the staged tree. This has to
  // come before the next add.
  expect(treeOf(trees.stagedTree)).toBe(git('write-tree'))
  // `-u` takes in changed and deleted tracked files but no untracked ones. Without the override,
  // safecrlf would make git refuse the line ending in the last case.
  git('-c', 'core.safecrlf=false', 'add', '-u')
  expect(treeOf(trees.workingTree)).toBe(git('write-tree'))
})

test('a whole stash, which older records name, is read like the small one', async () => {
  const repo = gitRepo({ a: '1\n', b: '1\n', c: '1\n' })
  repo.write('a', '2\n')
  repo.git('add', 'a')
  repo.git('rm', '-q', 'b')
  repo.write('a', '3\n')
  const { target, head, kept } = await keep(repo)
  // The deleted b and the unchanged c are not in the snapshot: it holds just the file whose
  // content differs.
  expect(repo.git('ls-tree', '--name-only', kept)).toBe('a')
  // `stash create` makes the commit without touching files or index, so both forms describe the
  // same state.
  const stash = repo.git('stash', 'create')
  expect(await readTurnStartTree(target, head, stash)).toEqual(await readTurnStartTree(target, head, kept))
})
