/*
 * Checks the commit history shown in source control: lane layout and ref names as pure functions,
 * then pages, file lists and diffs against real repositories. Layout gives back the ids it still
 * waits for, and a following page takes them as `resume` so that its lines continue. Requests that
 * can't be met come back as `ok: false` instead of throwing.
 */
import { expect, test } from 'vitest'
import { createGitTarget } from '../../../src/services/git/git-target.ts'
import type { ScmFileDiff } from '../../../src/services/git/scm.ts'
import {
  getScmCommitDiff,
  getScmCommitFiles,
  getScmLog,
  layoutCommitLanes,
  parseLogDecorations,
  type ScmLogPage,
} from '../../../src/services/git/scm-log.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'

const commit = (sha: string, ...parents: string[]) => ({
  sha,
  shortSha: sha,
  parents,
  author: '',
  time: 0,
  subject: '',
  refs: parseLogDecorations('', new Set()),
})

// A row reads: id, lane, 'new' if no line led to it, incoming rails, edges, column count. M waits
// for A on lane 0 and for B on lane 1. B's parent A is already awaited on lane 0, hence B's edge
// 1>0. The last list holds parents that are still awaited when the page ends.
test.for([
  [
    'a merge',
    [commit('M', 'A', 'B'), commit('B', 'A'), commit('A', 'R'), commit('R')],
    ['M 0 new [0] 0>0 0>1 /2', 'B 1 [0,1] 1>0 /2', 'A 0 [0] 0>0 /1', 'R 0 [0] /1'],
    [],
  ],
  [
    'two tips of one parent, and the end of the page',
    [commit('X', 'P'), commit('Y', 'P'), commit('P', 'Q')],
    ['X 0 new [0] 0>0 /1', 'Y 1 new [0,1] 1>0 /2', 'P 0 [0] 0>0 /1'],
    ['Q'],
  ],
] as const)('lanes: %s', ([, commits, expected, open]) => {
  const { commits: rows, active } = layoutCommitLanes(commits)
  // The filter compares with false because lane 0 is falsy too and has to stay in the text.
  const shown = rows.map(({ sha, lane, appears, inRails, edges, columns }) =>
    [sha, lane, appears && 'new', `[${inRails}]`, ...edges.map(({ from, to }) => `${from}>${to}`), `/${columns}`]
      .filter((part) => part !== false)
      .join(' '),
  )
  expect(shown).toEqual(expected)
  expect(active).toEqual(open)
})

test('only the list of remotes tells a remote branch from a local one', () => {
  // 'origin/main' and 'feature/x' look alike. With 'origin' as the one known remote, the second
  // counts as a local branch.
  const text = 'HEAD -> main, origin/main, origin/HEAD, tag: v1.0, feature/x, refs/stash'
  expect(parseLogDecorations(text, new Set(['origin']))).toEqual({
    head: 'main',
    branches: ['main', 'feature/x'],
    remotes: ['origin/main', 'origin/HEAD'],
    tags: ['v1.0'],
  })
})

test('the history comes page by page, and its lines go on', async () => {
  useTrickyGitConfig()
  // A file called HEAD makes a bare HEAD ambiguous for git, which could mean the revision or the
  // path.
  const repo = gitRepo({ HEAD: 'a file of that name' })
  for (let i = 0; i < 5; i++) repo.commit(`第 ${i} 次 "x"`)
  const target = createGitTarget({ root: repo.root })
  const page = async (params: object) => (await getScmLog(target, params)) as ScmLogPage
  const first = await page({ limit: 4 })
  // There are six commits. The first page ends at HEAD~3, so its parent HEAD~4 is still awaited,
  // and `total` counts the rows up to here.
  expect(first).toMatchObject({ done: false, total: 4, active: [repo.git('rev-parse', 'HEAD~4')] })
  expect(first.commits[0]).toMatchObject({ subject: '第 4 次 "x"', author: 'Test', refs: { head: 'main' } })
  // An entry that is no commit id must not disturb the lanes. The first row doesn't appear as new,
  // since its line comes from the page before.
  const second = await page({ limit: 4, skip: 4, resume: ['no id', ...first.active] })
  expect(second).toMatchObject({ done: true, total: 6, active: [], commits: [{ appears: false }, { parents: [] }] })
  // Zero, a negative number and a word don't give an empty page: the whole history of six comes
  // back.
  for (const limit of [0, -1, 'x', 500]) expect((await page({ limit })).commits).toHaveLength(6)
  const empty = gitRepo(null)
  expect(await getScmLog(createGitTarget({ root: empty.root }), {})).toMatchObject({ ok: false })
})

test('a commit tells its files and their diffs', async () => {
  useTrickyGitConfig()
  // Twenty equal lines keep the rename recognisable: 100 bytes become 105, far above git's default
  // similarity threshold of 50 %.
  const text = 'line\n'.repeat(20)
  const repo = gitRepo({ '旧 name': text, c: '1\n', link: 'x' })
  const root = repo.git('rev-parse', 'HEAD')
  repo.git('mv', '旧 name', ' new')
  const sha = repo.commit('second', { ' new': `${text}more\n`, c: '2\n' })
  const target = createGitTarget({ root: repo.root })
  expect(await getScmCommitFiles(target, { sha })).toMatchObject({
    ok: true,
    files: [
      { path: ' new', origPath: '旧 name', status: 'R', statusLabel: '重命名', added: 1, removed: 0 },
      { path: 'c', origPath: '', status: 'M', added: 1, removed: 1 },
    ],
  })
  const diff = async (params: object) => (await getScmCommitDiff(target, params)) as ScmFileDiff
  // The old name isn't passed in, so the diff has to find the rename itself to get the text
  // before.
  expect(await diff({ sha, path: ' new' })).toMatchObject({ status: 'R', beforeText: text, added: 1, created: false })
  // A first commit has no parent to compare with, so its files count as created from nothing.
  expect(await diff({ sha: root, path: 'c' })).toMatchObject({
    group: 'commit',
    sha: root,
    status: 'A',
    created: true,
    beforeText: '',
    afterText: '1\n',
    patch: expect.stringContaining('+++ b/c'),
  })
  // The merge has the same tree as its second parent. Its changes show up only in a comparison
  // with the first one.
  const merge = repo.git('commit-tree', `${sha}^{tree}`, '-p', root, '-p', sha, '-m', 'merge')
  expect(await getScmCommitFiles(target, { sha: merge })).toMatchObject({ files: [{ path: ' new' }, { path: 'c' }] })
  expect(await diff({ sha: merge, path: 'c' })).toMatchObject({ added: 1, patch: expect.stringContaining('+2') })
  // The option-like id must be refused before git sees it. Forty f's have the right form but name
  // no commit, hence the other error.
  for (const [params, error] of [
    [{ sha: 'abc' }, '无效的提交'],
    [{ sha: '--output=x' }, '无效的提交'],
    [{ sha: 'f'.repeat(40) }, '无法读取提交内容'],
  ] as const)
    expect(await getScmCommitFiles(target, params)).toEqual({ ok: false, error })
  expect(await diff({ sha, path: '..' })).toEqual({ ok: false, error: '缺少有效的文件路径' })
})
