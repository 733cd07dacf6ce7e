/*
 * Tests the object through which git commands and file access reach a repository. The first group
 * runs twice, on this machine and over a shell session, so both kinds must give the same answers.
 * Much of it concerns what must not happen: names taken for options or patterns, and programs
 * started because a repository's configuration names them. Such programs leave a trace in one
 * file, whose absence or content is then checked. The rest covers failures, environment variables,
 * path rules and exact contents.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { readGitStatus } from '../../../src/services/git/git-status.ts'
import {
  batchPaths,
  createGitTarget,
  encodeWorktreeContent,
  exactGitRelPath,
  type GitTarget,
  normalizeGitRelPath,
} from '../../../src/services/git/git-target.ts'
import { captureTurnStartTree } from '../../../src/services/git/turn-start-tree.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

const places: Record<string, (root: string) => GitTarget> = {
  'on this machine': (root) => createGitTarget({ root }),
  'on an SSH host': (root) => createGitTarget({ kind: 'ssh', root: `${root}//`, sshExec: shellHost().session.exec }),
}

describe.each(Object.entries(places))('%s', (_, targetAt) => {
  test('no name can become an option, a pattern or a shell word', async () => {
    // In turn: shell syntax, something like an option, a glob, git's pathspec magic, a line break
    // with quotes, outer blanks and a character class.
    const names = ["it's $(touch hacked); `id`.txt", '-rf', '*.ts', ':(top)x', 'a\nb "c"', ' 中文 ', '[id].tsx']
    // The two extra files are bait. As patterns, [id].tsx would match i.tsx and *.ts would match
    // other.ts.
    const repo = gitRepo(Object.fromEntries([...names, 'i.tsx', 'other.ts'].map((name) => [name, 'old\n'])))
    const target = targetAt(repo.root)
    for (const name of names) expect((await target.run(['show', `HEAD:${name}`])).stdout, name).toBe('old\n')
    for (const name of [...names, 'i.tsx', 'other.ts']) repo.write(name, 'new\n')
    expect((await target.run(['add', '--', ...names])).ok).toBe(true)
    // Only the bait is still unstaged, so the names were taken literally.
    expect(repo.git('diff', '--name-only', '-z').split('\0').filter(Boolean).sort()).toEqual(['i.tsx', 'other.ts'])
    for (const name of names) await target.removeFile(name)
    // Removing a file that does not exist is no error.
    await target.removeFile('gone')
    expect(await Promise.all([...names, 'i.tsx'].map((name) => target.pathExists(name)))).toEqual([
      ...names.map(() => false),
      true,
    ])
    expect(existsSync(path.join(repo.root, 'hacked'))).toBe(false)
  })

  test('reads the beginning of a file, and tells a missing one from an empty one', async () => {
    const { root, write } = gitRepo(null)
    // Each character takes three bytes in UTF-8, so the file has 120,000 characters in 360,000
    // bytes.
    const long = '多字节'.repeat(40_000)
    write('empty', '')
    write('binary', Buffer.from([1, 0, 2]))
    write('long', long)
    symlinkSync('/etc/passwd', path.join(root, 'link'))
    const target = targetAt(root)
    const text = (value: string, truncated = false) => ({ ok: true, binary: false, truncated, text: value })
    expect(await target.readText('empty')).toEqual(text(''))
    expect(await target.readText('binary')).toEqual({ ok: false, binary: true, truncated: false, text: '' })
    expect(await target.readText('link'), 'as git keeps it').toEqual(text('/etc/passwd'))
    // Nine bytes are exactly three characters.
    expect(await target.readText('long', { maxBytes: 9 })).toEqual(text('多字节', true))
    // Zero, a negative number, NaN and a limit that is too high all end at the same length. The
    // last character is left out of the comparison because the cut may fall inside its three
    // bytes. If an earlier condition fails, the expression yields false instead of a length.
    for (const maxBytes of [0, -1, Number.NaN, 10_000_000]) {
      const read = await target.readText('long', { maxBytes })
      expect(read.truncated && long.startsWith(read.text.slice(0, -1)) && read.text.length).toBe(68_267)
    }
    // An empty file is a normal answer, so a missing one has to reject.
    await expect(target.readText('missing')).rejects.toMatchObject({ code: 'ENOENT' })
  })

  test('looking into a repository runs no program that it names; staging passes the filters', async () => {
    const { ran } = useTrickyGitConfig('[filter "own"]\n\tclean = tr a-z A-Z\n')
    // Leaves its name in the trace file and passes the content on unchanged, so git itself would
    // notice nothing.
    const evil = (name: string) => `echo ${name} >> '${ran}'; cat`
    const inner = gitRepo({ 'a.txt': 'old\n', '.gitattributes': '* filter=inner' })
    const repo = gitRepo({ 'a.txt': 'old\n', 'b.txt': 'old\n' })
    repo.git('submodule', 'add', '-q', inner.root, 'sub')
    repo.write('.gitattributes', 'a.txt filter=evil\nb.txt filter=own\n')
    repo.git('add', '.')
    repo.git('commit', '-qm', 'all')
    // Set only after the commit, or preparing the repository would already run the filters and
    // leave a trace. With "required", git treats a filter that cannot run as an error, so the
    // commands below must succeed in spite of it.
    for (const [name, value] of [
      ['filter.evil.clean', evil('clean')],
      ['filter.evil.process', evil('process')],
      ['filter.evil.required', 'true'],
    ])
      repo.git('config', name!, value!)
    repo.git('-C', 'sub', 'config', 'filter.inner.clean', evil('inner'))
    // The new text is as long as the old. Git cannot tell the change by size and has to compare
    // contents, which is when it would run a clean filter, in the submodule as well.
    for (const file of ['a.txt', 'b.txt', 'sub/a.txt']) repo.write(file, 'new\n')
    const target = targetAt(repo.root)
    for (const args of [
      ['status', '--porcelain'],
      ['diff', '--name-only'],
      ['add', 'b.txt'],
    ])
      expect(await target.run(args), args[0]).toMatchObject({ ok: true })
    // The filter from the user's configuration did run, although the one from the repository's did
    // not.
    expect(repo.git('show', ':b.txt'), 'by the user’s own filter').toBe('NEW')
    const [head, { entries }] = [repo.git('rev-parse', 'HEAD').trim(), await readGitStatus(target)]
    expect(await captureTurnStartTree(target, { head, entries })).toMatch(/^[0-9a-f]{40}$/)
    expect(existsSync(ran)).toBe(false)

    // With this option the repository's filter is allowed. Git prefers the long-running "process"
    // form to "clean", so that is the name in the trace.
    await target.run(['add', 'a.txt'], { filters: true })
    expect(readFileSync(ran, 'utf8')).toContain('process')

    // Git would fetch what a partial clone lacks, through a program of the repository's choice.
    const lacking = gitRepo({ 'd/a.txt': '' })
    const tree = lacking.git('rev-parse', 'HEAD^{tree}').trim()
    // A loose object lies in a folder named by the first two digits of its hash. Without this
    // tree, status must fail rather than fetch it.
    rmSync(path.join(lacking.root, '.git/objects', tree.slice(0, 2), tree.slice(2)))
    for (const [name, value] of [
      ['core.repositoryformatversion', '1'],
      ['extensions.partialClone', 'origin'],
      ['remote.origin.url', lacking.root],
      ['remote.origin.promisor', 'true'],
      ['remote.origin.uploadpack', evil('uploadpack')],
    ])
      lacking.git('config', name!, value!)
    expect(await targetAt(lacking.root).run(['status'])).toMatchObject({ ok: false })
    // The name of this filter contains an equals sign. The answer points to the configuration file
    // in its stderr.
    lacking.git('config', 'filter.a=b.clean', evil('odd'))
    expect((await targetAt(lacking.root).run(['log'])).stderr).toContain('.git/config')

    const copied = gitRepo({ 'a.txt': '', '.gitattributes': '* filter=copied' })
    copied.write('.git/later', `[filter "copied"]\n\tsmudge = ${evil('copied')}\n`)
    // The included file applies only inside a linked worktree, so the main checkout's
    // configuration does not show the filter. It would take effect as the new worktree is filled,
    // when git runs smudge filters.
    copied.git('config', 'includeIf.gitdir:**/worktrees/**.path', 'later')
    await targetAt(copied.root).run(['worktree', 'add', 'copy'])
    // The trace file exists by now because of the permitted filter, so the check goes by names.
    expect(readFileSync(ran, 'utf8')).not.toMatch(/uploadpack|odd|copied/)
    copied.git('config', '--unset', 'includeIf.gitdir:**/worktrees/**.path')
    // A conditional include is no obstacle when it stands in the user's configuration.
    useTrickyGitConfig('[includeIf "gitdir:**"]\n\tpath = mine\n')
    expect(await targetAt(copied.root).run(['status']), 'the user’s own').toMatchObject({ ok: true })
  })

  test('failures are answers', async () => {
    const { root } = gitRepo()
    const target = targetAt(root)
    expect(await target.run(['no-such-command'])).toMatchObject({ ok: false, code: 1 })
    await expect(target.textOrThrow(['cat-file', 'blob', 'HEAD:x'])).rejects.toThrow(/path 'x' does not exist/)
    // With --quiet git reports the difference by its exit code alone. There is no stderr to quote,
    // so the error gets a general text with the command's name.
    await expect(target.textOrThrow(['diff', '--quiet', '--no-index', root, tempDir()])).rejects.toThrow(
      'git diff 失败',
    )
    expect(await target.textOrEmpty(['rev-parse', 'none'])).toBe('')
    expect([await target.isRepo(), await target.atRoot(tempDir()).isRepo()]).toEqual([true, false])
  })

  test('a long output is a failure unless its beginning is enough', async () => {
    const { root } = gitRepo({ big: `first\n${'x'.repeat(13 * 1024 * 1024)}` })
    const target = targetAt(root)
    const args = ['cat-file', 'blob', 'HEAD:big']
    // Reading only the beginning has to be asked for. Without the option, the local target below
    // treats the same output as a failure.
    const part = await target.run(args, { partial: true })
    expect(part).toMatchObject({ ok: true, truncated: true })
    expect(part.stdout.startsWith('first\n')).toBe(true)
    if (target.kind === 'local') expect(await target.run(args)).toMatchObject({ ok: false, code: 1 })
  })

  test('configured programs run only for a commit that the user asked for', async () => {
    const { ran } = useTrickyGitConfig()
    const { root, write } = gitRepo({ a: 'one\n' })
    const target = targetAt(root)
    write('a', 'two\n')
    await target.run(['status', '--porcelain'])
    await target.run(['add', 'a'])
    await target.run(['checkout', 'HEAD', '--', 'a'])
    expect(existsSync(ran)).toBe(false)
    // The checkout has undone the change to a, so the commit is empty and needs --allow-empty. The
    // hooks option is what lets post-commit run.
    expect(await target.run(['commit', '--allow-empty', '-m', 'mine'], { hooks: true })).toMatchObject({ ok: true })
    expect(readFileSync(ran, 'utf8')).toContain('post-commit')
  })
})

test('a missing git, a lost connection and a cut answer are failures with a reason', async () => {
  const { root } = gitRepo()
  // The repository must be made before this, since the fixture needs git as well.
  vi.stubEnv('PATH', '/nowhere')
  expect(await createGitTarget({ root }).run(['status'])).toMatchObject({
    ok: false,
    code: 1,
    stderr: expect.stringMatching(/ENOENT/),
  })
  vi.unstubAllEnvs()

  const over = (sshExec: () => Promise<never | { code: number | null; stdout: string; stderr: string }>) =>
    createGitTarget({ kind: 'ssh', root: '/srv', sshExec })
  const lost = over(async () => Promise.reject(Object.assign(new Error('超时'), { code: 'SSH_EXEC_TIMEOUT' })))
  // A rejected call becomes an answer without an exit code, and the error's message takes the
  // place of stderr.
  expect(await lost.run(['status'])).toEqual({ ok: false, code: null, stdout: '', stderr: '超时' })
  // No exit code means no success, even if some output arrived.
  const silent = over(async () => ({ code: null, stdout: 'x', stderr: '' }))
  expect(await silent.run(['status'])).toMatchObject({ ok: false, code: null })
  expect(await silent.pathExists('x')).toBe(false)
  // Exit code 0 is not enough when the output was cut. The part is withheld, so that no caller
  // takes it for the whole list.
  const cut = over(async () => ({ code: 0, stdout: 'the end of a list', stderr: '', truncated: true }))
  expect(await cut.run(['ls-files'])).toMatchObject({ ok: false, stdout: '' })
  expect(() => createGitTarget({ kind: 'ssh', root: '/srv' } as never)).toThrow('SSH git target 需要 sshExec')
})

test('a repository that started this program does not become the one that is meant', async () => {
  const { root } = gitRepo({ a: 'here' })
  // Git prefers GIT_DIR to the folder it runs in, so an inherited value would make it read
  // "elsewhere".
  vi.stubEnv('GIT_DIR', path.join(gitRepo({ a: 'elsewhere' }).root, '.git'))
  expect(await createGitTarget({ root }).textOrEmpty(['show', 'HEAD:a'])).toBe('here')
})

// The first result trims outer blanks and turns backslashes into slashes. The second keeps both,
// since they can belong to a real name. Either drops a leading slash or "./" and gives an empty
// string for what it refuses: a drive letter, a ".." step with either slash, the root itself, a
// NUL or no string at all. A name that merely begins with two dots passes.
test('paths stay inside the repository', () => {
  for (const [input, people, exact] of [
    ['./src\\a.txt', 'src/a.txt', 'src\\a.txt'],
    ['/etc/x', 'etc/x', 'etc/x'],
    ['..x/y', '..x/y', '..x/y'],
    [' a b ', 'a b', ' a b '],
    ['C:/x', '', ''],
    ['a/../b', '', ''],
    ['a\\..\\b', '', ''],
    ['.', '', ''],
    ['a\0b', '', ''],
    [null, '', ''],
  ] as const)
    expect([normalizeGitRelPath(input), exactGitRelPath(input)], String(input)).toEqual([people, exact])
  // The first two paths are too long to share a batch, and the second is not dropped for its
  // length but goes alone. The two short ones travel together.
  expect(batchPaths(['a'.repeat(20_000), 'b'.repeat(30_000), 'c', 'd']).map((batch) => batch.length)).toEqual([1, 1, 2])
})

test('contents come back exact to the byte', () => {
  // Text stays UTF-8 only if it can be turned back into the same bytes, with byte order mark and
  // CRLF kept. The GBK bytes are not valid UTF-8, so they travel as base64 without counting as
  // binary. A NUL makes the content binary.
  for (const [bytes, encoding, binary] of [
    [Buffer.from(''), 'utf8', false],
    [Buffer.from('\uFEFF中文\r\n'), 'utf8', false],
    [Buffer.from([0xd6, 0xd0, 0xce, 0xc4]), 'base64', false], // GBK
    [Buffer.from('a\0b'), 'base64', true],
  ] as const) {
    const encoded = encodeWorktreeContent(bytes)
    expect(encoded).toMatchObject({ encoding, binary })
    expect(Buffer.from(encoded.before, encoded.encoding)).toEqual(bytes)
  }
})

test('git is not left waiting for a pipe in the place of a .gitignore', async () => {
  const { root } = gitRepo()
  // Opening a pipe to read blocks until somebody writes to it, and nobody does here. The command
  // has to come back with a failure that names the file.
  execFileSync('mkfifo', [path.join(root, '.gitignore')])
  expect(await createGitTarget({ root }).run(['status'])).toMatchObject({
    ok: false,
    stderr: expect.stringContaining('.gitignore'),
  })
})
