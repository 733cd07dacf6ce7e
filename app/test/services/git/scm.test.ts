/*
 * Runs status, diff, stage, unstage, commit and discard against real repositories, mostly by
 * changing files and the index with git and then comparing the answers. The block under `places`
 * runs once on a local target and once through an ssh-like session, with the same expectations for
 * both. The later tests cover single dangers: conflicts, hooks, signing, a host that fails midway
 * and very many files. Failures are expected as answers with a code or an error text, not as
 * exceptions.
 */
import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { createGitTarget, type GitTarget } from '../../../src/services/git/git-target.ts'
import {
  getScmFileDiff,
  getScmStatus,
  SCM_GROUP_IDS,
  type ScmFileDiff,
  scmCommit,
  scmDiscard,
  scmStage,
  scmUnstage,
} from '../../../src/services/git/scm.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

const places: Record<string, (root: string) => GitTarget> = {
  local: (root) => createGitTarget({ root }),
  ssh: (root) => createGitTarget({ kind: 'ssh', root, sshExec: shellHost().session.exec }),
}

/**
 * Puts each row into one string, in the order of the groups. A row without an old path adds
 * nothing between its letter and its path, and a count that isn't known prints as 'null'.
 */
async function rowsOf(target: GitTarget) {
  const { groups } = await getScmStatus(target)
  return SCM_GROUP_IDS.flatMap((id) =>
    groups[id].map(
      (row) => `${id} ${row.status} ${row.origPath && `${row.origPath} > `}${row.path} ${row.added} ${row.removed}`,
    ),
  )
}

describe.each(Object.entries(places))('%s', (_, targetAt) => {
  test('every state has its group, its letter and its own counts', async () => {
    useTrickyGitConfig()
    const text = 'line\n'.repeat(20)
    const repo = gitRepo({ twice: 'a\n', '旧 "name"': text, image: 'a\0', gone: 'x\n', mode: 'x' })
    // HEAD has a, the index a and b, the file c. Staged is thus 1 added, 0 removed; unstaged is 1
    // added, 2 removed. Counting against HEAD would mix the two.
    repo.write('twice', 'a\nb\n')
    repo.git('add', 'twice')
    repo.write('twice', 'c\n')
    // The new name starts with a space and contains the braces and arrow that git itself uses to
    // shorten renames in its statistics, so splitting on those would break it.
    repo.git('mv', '旧 "name"', ' dir {=> x}')
    repo.write(' dir {=> x}', `${text}more\n`)
    repo.git('add', ' dir {=> x}')
    // The NUL byte makes this binary for git, which has no line counts for it; the row says 0 0.
    repo.write('image', 'b\0')
    rmSync(path.join(repo.root, 'gone'))
    repo.write('new/file')
    expect((await rowsOf(targetAt(repo.root))).toSorted()).toEqual([
      'staged M twice 1 0',
      'staged R 旧 "name" >  dir {=> x} 1 0',
      'unstaged D gone 0 1',
      'unstaged M image 0 0',
      'unstaged M twice 1 2',
      'untracked ? new/file null 0',
    ])
  })

  test('what is discarded follows from git, not from what the user saw', async () => {
    const repo = gitRepo({ 'changed *.txt': '1', 'changed b.txt': '1', old: 'some text\n', gone: '1', unstaged: '1' })
    const target = targetAt(repo.root)
    for (const name of ['changed *.txt', 'changed b.txt']) repo.write(name, '2')
    repo.git('mv', 'old', 'renamed')
    repo.git('rm', '-q', 'gone')
    // Git now shows this file both as a staged deletion and as untracked. HEAD still has it, so
    // discarding has to restore it, not delete it.
    repo.git('rm', '-q', '--cached', 'unstaged')
    repo.write('staged')
    repo.git('add', 'staged')
    repo.write('untracked')
    repo.write('kept')
    // With deletion switched off, an untracked file is skipped and the answer as a whole is not
    // ok.
    expect(await scmDiscard(target, { entries: [{ path: 'kept' }], deleteUntracked: false })).toMatchObject({
      ok: false,
      failed: [{ action: 'skipped', error: '未启用删除未跟踪 / 新增文件' }],
    })
    // '../x' leads out of the repository. It gets no result of its own and doesn't spoil `ok`:
    // seven entries go in, six results come out.
    const paths = ['changed *.txt', 'gone', 'unstaged', 'staged', 'untracked', '../x']
    const entries = [...paths.map((name) => ({ path: name })), { path: 'renamed', origPath: 'old' }]
    // `deleteUntracked` is left out here, and the new files are deleted: just an explicit false
    // holds that back.
    const answer = await scmDiscard(target, { entries })
    expect(answer.results.map((result) => `${result.path}: ${result.action}`)).toEqual([
      'changed *.txt: restored',
      'gone: restored',
      'unstaged: restored',
      'staged: deleted',
      'untracked: deleted',
      'renamed: restored',
    ])
    expect(answer.ok).toBe(true)
    // Taken as a pattern, 'changed *.txt' would have restored 'changed b.txt' as well. That file
    // must still be modified, and 'kept' must still be there.
    expect(repo.git('status', '--porcelain').split('\n')).toEqual([' M "changed b.txt"', '?? kept'])
    expect(await scmDiscard(target, { entries: [] })).toEqual({ ok: false, error: '未选择文件', results: [] })
  })

  test('staging and committing, from the first commit on', async () => {
    const { ran } = useTrickyGitConfig()
    const repo = gitRepo(null)
    const target = targetAt(repo.root)
    // Together these are about 44,000 characters of paths, all handed over in one call.
    const names = Array.from({ length: 900 }, (_, i) => `a long folder name for many/files of one kind ${i}`)
    for (const name of names) repo.write(name, 'x')
    // The first name is given twice: 901 go in, and 900 come back in their order.
    expect(await scmStage(target, [...names, names[0]])).toEqual({ ok: true, paths: names })
    // There is no commit yet, so unstaging can't reset to HEAD. The index has to end up empty
    // while the files stay.
    expect(await scmUnstage(target, names)).toEqual({ ok: true, paths: names })
    expect(repo.git('ls-files')).toBe('')
    expect(await scmCommit(target, { message: ' \n' })).toMatchObject({ code: 'EMPTY_MESSAGE' })
    // A message that begins with a dash must reach git as text. With nothing staged, the answer
    // then is about the missing changes, not about the message.
    expect(await scmCommit(target, { message: '-m nothing' })).toMatchObject({ code: 'NOTHING_TO_COMMIT' })
    // Neither the shell nor git may interpret this message: it has to come back from the log with
    // its quotes, dollar sign and blank line.
    const commit = await scmCommit(target, { message: '--amend "x" $HOME\n\n正文', paths: names.slice(0, 1) })
    expect(commit).toMatchObject({ ok: true, sha: repo.git('rev-parse', '--short', 'HEAD') })
    expect(repo.git('log', '--format=%an|%B')).toBe('Ann|--amend "x" $HOME\n\n正文\n')
    expect(readFileSync(ran, 'utf8'), 'with the hooks').toContain('post-commit')
    expect(await scmStage(target, ['missing'])).toMatchObject({
      ok: false,
      error: expect.stringMatching(/missing/),
      paths: ['missing'],
    })
    expect(await scmUnstage(target, undefined)).toEqual({ ok: false, error: '未选择文件' })
  })
})

test('the diff of a file shows both sides', async () => {
  useTrickyGitConfig()
  const text = 'line\n'.repeat(20)
  const repo = gitRepo({
    'a.txt': 'one\n',
    gone: 'x\n',
    old: text,
    grown: 'short\n',
    link: 'x',
    '1:b': 'x\n',
    big: 'a',
  })
  const target = createGitTarget({ root: repo.root })
  repo.write('a.txt', 'two\n')
  // In git's syntax `:1:b` means stage 1 of the file b, so this name is misread if it is simply
  // put behind a colon to read the index.
  repo.write('1:b', 'y\n')
  repo.write('added', 'x\n')
  repo.git('mv', 'old', 'renamed')
  repo.git('add', 'added')
  repo.write('grown', 'x'.repeat(300_000))
  repo.write('untracked', 'a\nb\nc\n')
  repo.write('binary', 'a\0')
  for (const name of ['gone', 'link']) rmSync(path.join(repo.root, name))
  // The link is not followed: its text after the change is the path it points to, not the contents
  // found there.
  symlinkSync('/etc/passwd', path.join(repo.root, 'link'))
  // A request without a group, or with an unknown one, is answered as unstaged. The renamed file
  // gives equal texts and no added line, because its old path supplies the side before.
  const cases: [Parameters<typeof getScmFileDiff>[1], Partial<ScmFileDiff>][] = [
    [
      { path: 'a.txt', status: 'm' },
      { group: 'unstaged', statusLabel: '修改', beforeText: 'one\n', afterText: 'two\n', added: 1, removed: 1 },
    ],
    [
      { path: '1:b', group: 'other' },
      { group: 'unstaged', beforeText: 'x\n', afterText: 'y\n' },
    ],
    [
      { path: 'gone', group: 'unstaged' },
      { beforeText: 'x\n', afterText: '', created: false, removed: 1 },
    ],
    [
      { path: 'added', group: 'staged' },
      { beforeText: '', afterText: 'x\n', created: true, added: 1 },
    ],
    [
      { path: 'renamed', group: 'staged', origPath: 'old' },
      { beforeText: text, afterText: text, created: false, added: 0 },
    ],
    [
      { path: 'grown', group: 'unstaged' },
      { beforeText: 'short\n', truncated: true },
    ],
    [{ path: 'link', group: 'unstaged' }, { afterText: '/etc/passwd' }],
    [
      { path: 'untracked', group: 'untracked' },
      { created: true, added: 4, afterText: 'a\nb\nc\n' },
    ],
    [
      { path: 'binary', group: 'untracked' },
      { created: true, binary: true, patch: '', afterText: '', added: 0 },
    ],
  ]
  for (const [params, expected] of cases)
    expect(await getScmFileDiff(target, params), params.path).toMatchObject(expected)
  const { patch } = (await getScmFileDiff(target, { path: 'a.txt' })) as ScmFileDiff
  // Without the m flag `$` is the very end, so the patch must not end with a newline.
  expect(patch).toMatch(/^diff --git a\/a\.txt b\/a\.txt\n[\s\S]*\n-one\n\+two$/)
  expect(await getScmFileDiff(target, { path: '../a' })).toEqual({ ok: false, error: '缺少有效的文件路径' })
})

test('a conflict is compared with the own version, and discarding it brings that back', async () => {
  const { root, git, commit } = gitRepo({ a: 'base\n' })
  git('checkout', '-qb', 'other')
  commit('theirs', { a: 'theirs\n', b: 'theirs\n' })
  git('checkout', '-q', 'main')
  commit('ours', { a: 'ours\n' })
  // The merge has to stop here; without a conflict the rest would test nothing.
  expect(() => git('merge', 'other')).toThrow()
  // With an identity set, the refused commit below can fail because of the unmerged file and not
  // for want of a name.
  git('config', 'user.name', 'Ann')
  git('config', 'user.email', 'ann@example.com')
  const target = createGitTarget({ root })
  // Just 'a' was changed on both sides. The other branch's new 'b' merged without trouble and is
  // already staged.
  expect(await rowsOf(target)).toEqual(['conflicted U a 0 0', 'staged A b 1 0'])
  expect(await getScmFileDiff(target, { path: 'a', group: 'conflicted' })).toMatchObject({
    beforeText: 'ours\n',
    created: false,
  })
  expect(await scmCommit(target, { message: 'x' })).toMatchObject({
    code: 'COMMIT_FAILED',
    error: expect.stringMatching(/unmerged/),
  })
  // Discarding goes back to 'ours', the version in HEAD, and not to the common 'base' or to a file
  // with conflict markers.
  await scmDiscard(target, { entries: [{ path: 'a' }] })
  expect(readFileSync(path.join(root, 'a'), 'utf8')).toBe('ours\n')
})

test('a refused commit says why, in every language and whatever a hook prints', async () => {
  const { hooks } = useTrickyGitConfig()
  const { root, write, git } = gitRepo()
  const target = createGitTarget({ root })
  write('a')
  git('add', 'a')
  const hook = path.join(hooks, 'pre-commit')
  // The hook prints words that also occur in git's own messages. The code must still be
  // COMMIT_FAILED and not the one for a missing identity or for nothing to commit.
  writeFileSync(hook, '#!/bin/sh\necho "user.name is undefined, nothing to commit" >/dev/stderr; exit 1\n', {
    mode: 0o755,
  })
  expect(await scmCommit(target, { message: 'x' })).toMatchObject({
    code: 'COMMIT_FAILED',
    error: expect.stringMatching(/is undefined/),
  })
  // What a hook leaves running must not hold up the answer.
  writeFileSync(hook, '#!/bin/sh\nsleep 600 &\necho $! > pid\n')
  // The hook is done at once, but its sleep inherits the output streams. Waiting for those to
  // close would take ten minutes.
  expect(await scmCommit(target, { message: 'x' })).toMatchObject({ ok: true })
  process.kill(Number(readFileSync(path.join(root, 'pid'), 'utf8')))
  rmSync(hook)
  // `useConfigOnly` stops git from making up an identity from the user and host name, so the
  // commit really lacks one.
  useTrickyGitConfig('[user]\n\tname =\n\temail =\n\tuseConfigOnly = true\n')
  write('a', 'again')
  expect(await scmCommit(target, { message: 'x', paths: ['a'] })).toMatchObject({ code: 'GIT_IDENTITY_MISSING' })
})

test('signing never asks in the terminal that the program was started from', async () => {
  const { root, write } = gitRepo()
  const signer = path.join(tempDir(), 'signer')
  // The sixth field of the stat line is the session id. The signer reads the same field of its own
  // process and hangs if the two are equal or GPG_TTY is set, so the test passes quickly only if
  // signing runs in another session without that variable.
  const ownSession = readFileSync('/proc/self/stat', 'utf8').split(' ')[5]!
  // As the real one would, it waits for an answer where it finds that terminal.
  const script = `#!/bin/sh
read -r _ _ _ _ _ session _ < /proc/$$/stat
if [ "$GPG_TTY" ] || [ "$session" = ${ownSession} ]; then sleep 600; fi
echo 'gpg: signing failed' >&2
exit 2
`
  writeFileSync(signer, script, { mode: 0o755 })
  // Without this the variable might be missing anyway, and the signer's check of it would prove
  // nothing.
  vi.stubEnv('GPG_TTY', '/dev/pts/0')
  useTrickyGitConfig(`[user]\n\tname = t\n\temail = t@t\n[commit]\n\tgpgSign = true\n[gpg]\n\tprogram = ${signer}\n`)
  write('a')
  expect(await scmCommit(createGitTarget({ root }), { message: 'x', paths: ['a'] })).toMatchObject({
    code: 'COMMIT_FAILED',
    error: expect.stringMatching(/^提交未能签名/),
  })
})

test('a host that stops answering loses no file', async () => {
  const { root, write } = gitRepo({ a: '1' })
  write('a', 'mine')
  const { exec } = shellHost().session
  const target = createGitTarget({
    kind: 'ssh',
    root,
    // Commands that name HEAD fail as if timed out, and the others really run. Discard then can't
    // learn whether 'a' is committed, and must not take that for a new file to delete.
    sshExec: async (command, ...rest) => {
      if (command.includes("'HEAD'")) throw new Error('超时')
      return exec(command, ...rest)
    },
  })
  expect(await scmDiscard(target, { entries: [{ path: 'a' }] })).toMatchObject({
    failed: [{ action: 'error', error: '超时' }],
  })
  expect(await scmUnstage(target, ['a'])).toMatchObject({ ok: false, error: '超时' })
  expect(existsSync(path.join(root, 'a'))).toBe(true)
})

test('many new files are cut, and a plain folder has no state', async () => {
  const { root, write } = gitRepo(null)
  for (let i = 0; i < 600; i++) write(`f${i}`)
  // Of 600 new files 500 are listed, and a flag tells that the list was cut. `unborn` is true
  // because nothing has been committed.
  expect(await getScmStatus(createGitTarget({ root }))).toMatchObject({
    unborn: true,
    total: 500,
    untrackedTruncated: true,
  })
  const groups = { conflicted: [], staged: [], unstaged: [], untracked: [] }
  expect(await getScmStatus(createGitTarget({ root: tempDir() }))).toMatchObject({ isRepo: false, total: 0, groups })
})
