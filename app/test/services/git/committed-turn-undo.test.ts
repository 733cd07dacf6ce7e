/*
 * Undoes turns in real repositories and compares the report with what git then says about
 * branches, index and files. Most tests start from one fixture, in which a turn's worktree was
 * merged into the main checkout, so an undo has two places to change: a revert commit there and
 * the turn's own branch here. The tests cover the full undo, a repeated one, the states of the
 * other checkout that stop it, and histories without a plain line of commits.
 */
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { undoCommittedTurn } from '../../../src/services/git/committed-turn-undo.ts'
import { createGitTarget } from '../../../src/services/git/git-target.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const message = 'revert: 撤回本轮改动（turn-1）'

/** A turn in a worktree of its own made two commits, which were merged into the main checkout. */
function mergedTurn() {
  const main = gitRepo({ a: '1\n', b: '1\n', c: '1\n' })
  const folder = path.join(tempDir(), 'turn')
  main.git('worktree', 'add', '-q', '-b', 'turn', folder)
  main.git('branch', 'backup')
  main.git('tag', 'main') // a name that git would rather take for the tag
  main.git('tag', 'turn')
  const turn = { root: folder, git: (...args: string[]) => main.git('-C', folder, ...args) }
  const headAtStart = turn.git('rev-parse', 'HEAD')
  // The path leads out of the main checkout and into the worktree, because the helper that writes
  // belongs to main.
  main.write(path.relative(main.root, path.join(folder, 'a')), '2\n')
  turn.git('commit', '-qam', 'one')
  main.write(path.relative(main.root, path.join(folder, 'new')), '2\n')
  turn.git('add', '-A')
  turn.git('commit', '-qam', 'two')
  // Main now has a commit that the turn lacks. Its change to c must outlive the revert.
  main.commit('of somebody else', { c: '2\n' })
  // The full ref is needed: the tag of the same name still points to the starting commit, so
  // merging a plain "turn" would bring in nothing.
  main.git('merge', '-q', '--no-ff', '-m', 'merge', 'refs/heads/turn')
  // This branch now contains both commits of the turn but is checked out nowhere. The undo reports
  // it as skipped.
  main.git('branch', '-f', 'backup', 'refs/heads/turn')
  const undo = (options = {}) =>
    undoCommittedTurn(createGitTarget({ root: folder }), { headAtStart, message, ...options })
  const at = (file: string) => readFileSync(path.join(main.root, file), 'utf8')
  return { main, turn, headAtStart, undo, at }
}

test('a merged turn is reverted in the main checkout with one commit, and its own branch goes back', async () => {
  // Commits are to be signed by a program that does not exist, so a revert that obeyed this
  // setting would fail.
  const { ran } = useTrickyGitConfig('[commit]\n\tgpgSign = true\n[gpg]\n\tprogram = /nowhere\n')
  const { main, turn, headAtStart, undo, at } = mergedTurn()
  // The turn did not touch b, so an uncommitted change in it neither stops the revert nor gets
  // lost.
  main.write('b', 'not committed\n')
  // The list has the newest commit first, and the report must keep that order.
  const commits = turn.git('rev-list', `${headAtStart}..HEAD`).split('\n')
  const report = await undo()
  const commit = main.git('rev-parse', 'HEAD')
  expect(report).toMatchObject({
    reset: true,
    branch: 'turn',
    commits,
    integrations: [{ branch: 'main', path: main.root, ok: true, commit }],
    skippedBranches: ['backup'],
  })
  expect(main.git('log', '-1', '--format=%an|%cn|%s')).toBe(`zolvar-agent|zolvar-agent|${message}`)
  expect([at('a'), at('b'), at('c'), existsSync(path.join(main.root, 'new'))]).toEqual([
    '1\n',
    'not committed\n',
    '2\n',
    false,
  ])
  expect(turn.git('rev-parse', 'HEAD')).toBe(headAtStart)
  // Only the branch moves back, as in a soft reset. The index still holds the turn's versions, so
  // both files differ from the new HEAD.
  expect(turn.git('diff', '--cached', '--name-only'), 'the index stays').toBe('a\nnew')
  expect(existsSync(ran)).toBe(false)
  expect(await undo(), 'nothing is left to do').toBeNull()
})

test('a second attempt finds the revert of the first', async () => {
  const { main, turn, headAtStart, undo } = mergedTurn()
  const head = turn.git('rev-parse', 'HEAD')
  await undo()
  const reverted = main.git('rev-parse', 'HEAD')
  // Puts the turn's branch back on its commits while the revert stays in main, as if the first
  // attempt had ended between the two steps. The second must not revert again: it reports a noop
  // with an empty commit and only moves the branch.
  turn.git('reset', '-q', '--soft', head)
  expect(await undo()).toMatchObject({
    reset: true,
    integrations: [{ branch: 'main', ok: true, noop: true, commit: '' }],
  })
  expect([main.git('rev-parse', 'HEAD'), turn.git('rev-parse', 'HEAD')]).toEqual([reverted, headAtStart])
})

test.for([
  [
    'staged changes',
    ({ main }) => {
      main.write('c', 'staged\n')
      main.git('add', 'c')
    },
    '该分支的索引里有已暂存改动，未自动撤回',
  ],
  ['changes in the same file', ({ main }) => main.write('a', 'mine\n'), /local changes/],
  [
    'later commits to the same lines',
    ({ main }) => void main.commit('later', { a: '3\n' }),
    /could not revert|CONFLICT/,
  ],
  [
    'a merge that the user has begun',
    ({ main }) => {
      // The new commit has the tree of HEAD but another place in history, so git does not call the
      // merge up to date. With the strategy "ours" nothing changes in the index or the files, and
      // MERGE_HEAD alone tells that a merge is under way.
      const other = main.git('commit-tree', 'HEAD^{tree}', '-p', 'HEAD~1', '-m', 'other')
      main.git('merge', '-q', '--no-commit', '-s', 'ours', other)
    },
    '该分支上有未完成的合并、还原或拣选，未自动撤回',
  ],
] as [string, (turn: ReturnType<typeof mergedTurn>) => void, string | RegExp][])(
  '%s in the other checkout stop the undo and stay',
  async ([, change, error]) => {
    const merged = mergedTurn()
    const { main, turn, undo } = merged
    change(merged)
    // Taken before and after the attempt. Equal values mean that a revert which failed halfway was
    // rolled back with no sequencer state left behind, and that the turn's branch did not move
    // although its own side had no obstacle.
    const look = () => [
      main.git('status', '--porcelain'),
      main.git('rev-parse', 'HEAD'),
      turn.git('rev-parse', 'HEAD'),
      existsSync(path.join(main.root, '.git/MERGE_HEAD')),
      existsSync(path.join(main.root, '.git/sequencer')),
    ]
    const before = look()
    const report = await undo()
    expect(report).toMatchObject({ reset: false, integrations: [{ branch: 'main', ok: false }] })
    expect(report?.integrations[0]?.error).toMatch(error)
    expect(look()).toEqual(before)
  },
)

test('history that was rewritten is left alone, and a turn of merges only goes back by itself', async () => {
  const { root, git, commit } = gitRepo({ a: '1' })
  const target = createGitTarget({ root })
  const first = git('rev-parse', 'HEAD')
  git('checkout', '-qb', 'side')
  commit('side', { b: '1' })
  git('checkout', '-q', 'main')
  const start = commit('start', { c: '1' })
  git('merge', '-q', '--no-ff', '-m', 'merge', 'side')
  // The merged commit is not of the turn's branch, but it came with the turn.
  expect(await undoCommittedTurn(target, { headAtStart: start })).toMatchObject({ reset: true, commits: [{}] })
  // The tip of side does not descend from start, so there is no range of commits to undo and the
  // branch must stay.
  git('reset', '-q', '--hard', 'side')
  expect(await undoCommittedTurn(target, { headAtStart: start })).toMatchObject({
    reset: false,
    skipped: 'not-ancestor',
  })
  // Both parents are start or older, so the range from start holds the merge commit alone. There
  // is no plain commit to revert, yet the branch still goes back.
  const merge = git('commit-tree', `${start}^{tree}`, '-p', start, '-p', first, '-m', 'merge')
  git('reset', '-q', '--hard', merge)
  expect(await undoCommittedTurn(target, { headAtStart: start })).toMatchObject({ reset: true, skipped: 'merge-only' })
})
