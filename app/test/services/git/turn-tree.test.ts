/*
 * Captures what a workspace looks like when a turn begins, lets shell commands change it, and
 * checks that the rollback brings it back. `beginTurn` starts the turn, takes the checkpoint and
 * returns the record with a `rollBack` function; tests may alter the record in between to play a
 * loss of data. The capture functions are also called directly to see what they store. `look`
 * compares files, index and HEAD together, since a rollback that restores just the files would
 * leave staged changes behind.
 */
import { existsSync } from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { parseNameStatus } from '../../../src/services/git/tree-changes.ts'
import {
  captureGitWorkingBaseline,
  captureRemoteGitWorkingBaseline,
  mergeBaselineFilesInto,
} from '../../../src/services/git/turn-baseline.ts'
import { undoGateway } from '../../fixtures/agent/undo-gateway.ts'
import { type GitRepo, gitRepo, runScript, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { lookAtFolder } from '../../fixtures/files/look-at-folder.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

const { session } = shellHost()
/**
 * Both take the same option and give the same shape, so one expectation serves for both.
 */
const places = {
  local: (root: string) => captureGitWorkingBaseline(root, { turnStartState: true }),
  ssh: (root: string) => captureRemoteGitWorkingBaseline(session, root, { turnStartState: true }),
}

/** A turn that is about to run commands. `rollBack` ends it first. */
async function beginTurn(root: string, place: keyof typeof places = 'local') {
  const { gateway, begin, checkpoint, call, rollback } = undoGateway(root, { isRemote: place === 'ssh' })()
  await begin()
  await checkpoint({ fullSnapshot: true })
  return { record: gateway.turnUndo.getRecord('s', 't')!, rollBack: () => call('undo.turn_finalize').then(rollback) }
}

/**
 * The raw form lists modes and blob ids per path, so staged content that differs shows even where
 * the files are equal. Renames stay off so that each path has its own line.
 */
const look = ({ root, git }: GitRepo) => ({
  files: lookAtFolder(root),
  staged: git('diff', '--cached', '--raw', '--no-renames'),
  head: git('rev-parse', 'HEAD'),
})

describe.each(['local', 'ssh'] as const)('%s', (place) => {
  test('whatever shell commands did to a turn is taken back, the index included', async () => {
    const { ran } = useTrickyGitConfig()
    const repo = gitRepo({
      '中文 名.txt': '原文\n',
      "it's": 'one\n',
      'gbk.txt': Buffer.from([0xd6, 0xd0, 10]),
      'image.bin': Buffer.from([0, 1, 2]),
      'gone.txt': 'x\n',
      'dir/inner.txt': 'x\n',
      'staged.txt': 'one\n',
      'removed-before.txt': 'x\n',
      '.gitignore': 'ignored\n',
      '*.md': 'pattern\n',
      'other.md': 'x\n',
    })
    // HEAD, index and file now hold one, two and three. The rollback has to bring back both of the
    // later two.
    repo.write('staged.txt', 'two\n')
    repo.git('add', 'staged.txt')
    repo.write('staged.txt', 'three\n')
    repo.write('other.md', 'changed by the user\n')
    repo.write('mine/new file', 'untracked\n')
    repo.write('ignored', 'secret\n')
    runScript(repo.root, 'rm removed-before.txt; ln -s gone.txt link')
    const before = look(repo)
    const { record, rollBack } = await beginTurn(repo.root, place)
    expect(look(repo), 'the capture changes nothing').toEqual(before)
    // The ignored file is not listed, though it is there. The list decides later which files
    // existed before the turn.
    expect(record.gitUntrackedAtStart?.toSorted()).toEqual(['link', 'mine/new file'])

    // The quoted '*.md' removes the file of that name, and other.md with the user's change must
    // survive its restoring. `git add deep mine` also stages a file the user had left untracked,
    // so that has to be undone without deleting it.
    runScript(
      repo.root,
      `sed -i s/原文/改/ *名.txt; echo x >> "it's"; echo x >> gbk.txt; echo x >> image.bin; rm gone.txt '*.md'
       rm -r dir; echo file > dir; echo four > staged.txt; echo x > removed-before.txt
       echo new > $'line\\nbreak'; echo new > ./-rf; mkdir -p deep/er; echo new > deep/er/x; git add deep mine
       mkdir -p .zolvar/terminals; echo log > .zolvar/terminals/1`,
    )
    expect(await rollBack()).toMatchObject({ errors: [], uncovered: [], leftAlone: [], committedTurn: null })
    const after = look(repo)
    // The terminal log is left out of the comparison. It may not show up in `uncovered` or
    // `leftAlone` either, as those are empty above.
    delete after.files['.zolvar/terminals/1']
    expect(after).toEqual(before)
    expect(existsSync(ran), 'no hook and no configured program ran').toBe(false)
  })

  test('a workspace inside a repository is taken back alone', async () => {
    const repo = gitRepo({ 'top.txt': '1\n', 'app/a.txt': '1\n' })
    repo.write('app/a.txt', 'mine\n')
    const { record, rollBack } = await beginTurn(path.join(repo.root, 'app'), place)
    // Keys are relative to the workspace, not to the root of the repository.
    expect(Object.keys(record.files)).toEqual(['a.txt'])
    runScript(repo.root, 'echo 2 > top.txt; echo 2 > app/a.txt; echo 2 > app/new.txt; echo 2 > new.txt')
    // Two paths go back: a.txt to the user's uncommitted text, and new.txt to not existing. What
    // the same commands did outside app stays, as the last check shows.
    expect(await rollBack()).toMatchObject({ restored: 2, errors: [], setAside: ['new.txt', 'a.txt'], leftAlone: [] })
    expect(existsSync(path.join(repo.root, 'app/new.txt'))).toBe(false)
    expect(runScript(repo.root, 'cat app/a.txt top.txt new.txt')).toBe('mine\n2\n2\n')
  })

  test('the rest of the repository goes back with the branch, and what stays there is told', async () => {
    const repo = gitRepo({ 'lib/a.txt': '1\n', 'lib/mine.txt': '1\n', 'lock.txt': '1\n', 'app/a.txt': '1\n' })
    repo.git('checkout', '-qb', 'other')
    repo.commit('other', { 'lib/a.txt': '2\n', 'lib/new.txt': '2\n', 'app/a.txt': '2\n' })
    repo.git('checkout', '-q', 'main')
    repo.write('lib/mine.txt', 'mine\n')
    repo.write('app/b.txt', 'mine\n')
    const before = look(repo)
    const { rollBack } = await beginTurn(path.join(repo.root, 'app'), place)
    // The checkout changes files in lib and app together with the branch, while lock.txt is edited
    // by hand outside the workspace. The first goes back with the branch; the second is merely
    // named in the warning, as seen from the workspace.
    runScript(repo.root, 'git checkout -q other; echo 2 > app/b.txt; echo 2 > lock.txt')
    const { errors, warning } = await rollBack()
    expect({ errors, warning }).toEqual({
      errors: [],
      warning: expect.stringMatching(/工作空间之外.*：\.\.\/lock\.txt。/),
    })
    // Once that single file is put right, nothing else may differ from the start, HEAD and the
    // user's own edits in lib included.
    repo.write('lock.txt', '1\n')
    expect(look(repo)).toEqual(before)
  })

  test('contents of changed files are kept exactly', async () => {
    const repo = gitRepo({ gbk: 'x', deleted: 'x', unstaged: 'x', moved: 'some text\n' })
    // These two bytes are not valid UTF-8, so they are kept as base64 ('1tA='). The next file
    // would be valid text, but its NUL byte sends it the same way.
    repo.write('gbk', Buffer.from([0xd6, 0xd0]))
    repo.write('nul', Buffer.from([1, 0]))
    // One byte more than 4 MiB: this file is missing from the expected list below.
    repo.write('large', Buffer.alloc(4 * 1024 * 1024 + 1, 'x'))
    repo.write('folder/inner')
    runScript(repo.root, 'rm deleted')
    repo.git('rm', '-q', '--cached', 'unstaged')
    repo.git('mv', 'moved', 'to here')
    const { files } = await places[place](repo.root)
    // `before` is the content at the start of the turn, not in HEAD: a file deleted by then has
    // null, and the moved one is listed under its new name alone.
    const kept = Object.entries(files).map(([name, { before, encoding }]) => [name, before, encoding])
    expect(kept.toSorted()).toEqual([
      ['deleted', null, 'utf8'],
      ['folder/inner', 'folder/inner\n', 'utf8'],
      ['gbk', '1tA=', 'base64'],
      ['nul', 'AQA=', 'base64'],
      ['to here', 'some text\n', 'utf8'],
      ['unstaged', 'x', 'utf8'],
    ])
  })
})

// `untracked: null` means that the list is not known, while an empty list means that there are no
// such files. The rollback treats the two differently.
test.for([
  ['without a repository', () => tempDir(), { isRepo: false, head: '', stashSha: '', untracked: null }],
  ['without a commit', () => gitRepo(null).root, { isRepo: true, head: '', stashSha: '', untracked: [] }],
  [
    'in the middle of a merge',
    () => {
      const { root, git, commit } = gitRepo({ a: '1' })
      git('checkout', '-qb', 'other')
      commit('theirs', { a: '2' })
      git('checkout', '-q', 'main')
      commit('ours', { a: '3' })
      expect(() => git('merge', 'other')).toThrow()
      return root
    },
    { isRepo: true, stashSha: '' },
  ],
  [
    'with too many changes',
    () => {
      const { root, write } = gitRepo()
      // The loop runs to 2000 inclusive, so there are 2001 new files.
      for (let i = 0; i <= 2000; i++) write(`f${i}`)
      return root
    },
    { isRepo: true, stashSha: '', untracked: null },
  ],
] as const)('the start of a turn %s', async ([, open, expected]) => {
  const baseline = await captureGitWorkingBaseline(open(), { turnStartState: true })
  expect(baseline).toMatchObject(expected)
  expect(Object.keys(baseline.files).length).toBeLessThanOrEqual(120)
})

test('a clean tree is HEAD itself, and a user without a name has a tree too', async () => {
  useTrickyGitConfig('[user]\n\tname =\n\temail =\n\tuseConfigOnly = true\n')
  const { root, git, write } = gitRepo({ a: '1' })
  const start = () => captureGitWorkingBaseline(root, { turnStartState: true })
  expect(await start()).toMatchObject({ stashSha: git('rev-parse', 'HEAD'), untracked: [], files: {} })
  // This small change is held in the record itself, so no tree is written: `stashSha` stays HEAD,
  // and `leftOut` names the file that HEAD doesn't describe.
  write('a', '2')
  expect(await start(), 'what is held needs no tree').toMatchObject({
    stashSha: git('rev-parse', 'HEAD'),
    gitStart: { leftOut: ['a'] },
  })
  // At 4,194,305 bytes the content is too large to be held in the record, so now it must be in a
  // tree. That has to work without a user name.
  write('a', '2'.padEnd(4 * 1024 * 1024 + 1))
  expect(git('cat-file', '-s', `${(await start()).stashSha}:a`)).toBe('4194305')
})

test('without the list of untracked files nothing is deleted', async () => {
  const { root, git, write } = gitRepo({ a: '1' })
  const { record, rollBack } = await beginTurn(root)
  // Null stands for a list that could not be taken. The new files can't be told from the user's
  // own any more, so they stay and are reported; 'added' merely leaves the index.
  record.gitUntrackedAtStart = null
  write('new')
  write('added')
  git('add', 'added')
  expect(await rollBack()).toMatchObject({ restored: 0, errors: [], leftAlone: ['added', 'new'] })
  expect(git('status', '--porcelain').split('\n')).toEqual(['?? added', '?? new'])
})

test('a tree that git no longer has fails the rollback', async () => {
  const { record, rollBack } = await beginTurn(gitRepo({ a: '1' }).root)
  // An id of the right form that names no object. The error has an empty path because it concerns
  // the whole rollback and not one file.
  record.gitStashSha = 'f'.repeat(40)
  expect(await rollBack()).toMatchObject({ ok: false, errors: [{ path: '' }], committed: false })
})

test('what a new ignore file hides is removed with it', async () => {
  const repo = gitRepo({ a: '1' })
  const { rollBack } = await beginTurn(repo.root)
  // Removing this file would make node_modules visible as untracked. Both belong to the turn, so
  // both have to go in one rollback.
  repo.write('.gitignore', 'node_modules\n')
  repo.write('node_modules/x/index.js')
  expect(await rollBack()).toMatchObject({ errors: [], setAside: ['.gitignore', 'node_modules/x/index.js'] })
  expect(lookAtFolder(repo.root)).toEqual({ a: '644 1' })
})

test('submodules and the repositories in a workspace don’t stand in the way', async () => {
  const inner = gitRepo({ f: '1' })
  const repo = gitRepo({ a: '1' })
  repo.git('submodule', 'add', '-q', inner.root, 'sub')
  repo.commit('with a submodule')
  // Git shows a repository inside another as one untracked entry with a slash at its end, hence
  // 'nested/'.
  gitRepo({ own: '1' }, path.join(repo.root, 'nested'))
  runScript(repo.root, 'echo 2 > sub/f; git -C sub -c user.name=a -c user.email=a commit -qam 2; echo 3 > sub/f')
  const { record, rollBack } = await beginTurn(repo.root)
  expect(record.gitUntrackedAtStart).toEqual(['nested/'])
  // Without its .git the nested folder's files become visible one by one. None was in the list at
  // the start by its own name, yet they lie under 'nested/' and must stay.
  runScript(repo.root, 'echo 2 > a; rm -rf nested/.git')
  expect(await rollBack()).toMatchObject({ restored: 1, errors: [], leftAlone: ['nested/'] })
  expect(existsSync(path.join(repo.root, 'nested/own'))).toBe(true)
})

test('a path that can’t be brought back is told, and the others are back', async () => {
  const repo = gitRepo({ a: '1', b: '1', c: '1', '.gitattributes': 'b filter=broken\n' })
  const { rollBack } = await beginTurn(repo.root)
  for (const name of ['a', 'b', 'c']) repo.write(name, '2')
  // The filter is configured after the capture and the writes, so it fails when b is written back.
  // `required` makes git treat that as an error instead of using the unfiltered content.
  useTrickyGitConfig('[filter "broken"]\n\tsmudge = exit 1\n\trequired = true\n\tclean = cat\n')
  expect(await rollBack()).toMatchObject({ ok: false, restored: 2, errors: [{ path: 'b' }] })
  expect(runScript(repo.root, 'cat a c')).toBe('11')
})

test('parseNameStatus and mergeBaselineFilesInto', () => {
  // Status and path alternate, separated by NUL. The small d is read as D, the space before 中
  // belongs to the name, and the path leading outside and the T without a path are dropped.
  expect(parseNameStatus('M\0a b\0d\0 中\0A\0../x\0T')).toEqual([
    { status: 'M', path: 'a b' },
    { status: 'D', path: ' 中' },
  ])
  const entry = (before: string) => ({ before, encoding: 'utf8' as const })
  // Without a prototype the record has no inherited `constructor`, so a file of that name counts
  // as new. The entry for 'a' stays, since the first content seen is the one from the start.
  const record = Object.assign(Object.create(null), { a: entry('first') })
  expect(mergeBaselineFilesInto(record, { a: entry('later'), constructor: entry('x') })).toEqual({
    merged: 1,
    mergedKeys: ['constructor'],
  })
  expect(record.a.before).toBe('first')
})
