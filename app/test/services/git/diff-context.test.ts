/*
 * Builds small repositories with known changes and checks the text that describes them, along with
 * the list of files and the reason given. The main test runs both locally and through a shell
 * session that stands for a remote host, and expects the same answer from each. The others go
 * through the reasons for an empty text, the cutting of long diffs, the fence around the diff and
 * the patch made up for a new file.
 */
import { symlinkSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import {
  getWorkspaceGitChangedAbsPaths,
  getWorkspaceGitDiffContext,
  synthesizeNewFilePatch,
} from '../../../src/services/git/diff-context.ts'
import { gitRepo, useTrickyGitConfig } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { shellHost } from '../../fixtures/ssh/shell-host.ts'

const sshExec = shellHost().session.exec

test.for([{}, { remote: true, sshExec }])('shows what has changed, open files first: %o', async (place) => {
  useTrickyGitConfig()
  const repo = gitRepo({ 'app/a.ts': 'one\n', 'app/src/b.ts': 'one\n', 'top.ts': 'one\n', 'image.png': 'x' })
  for (const name of ['app/a.ts', 'app/src/b.ts', 'top.ts']) repo.write(name, 'two\n')
  // The image has changed too, but it is missing from the expected files because it is not text.
  repo.write('image.png', 'y')
  repo.write('app/新.md', 'a\n')
  symlinkSync('/etc/passwd', path.join(repo.root, 'app/link.md'))
  // The open folder app/src moves b.ts to the front. The path outside the repository has no
  // effect.
  const { text, ...rest } = await getWorkspaceGitDiffContext(repo.root, [`${repo.root}/app/src`, '/etc/x'], place)
  const files = ['app/src/b.ts', 'app/a.ts', 'top.ts', 'app/link.md', 'app/新.md']
  expect(rest).toEqual({ ok: true, reason: 'ok', files })
  // Only the list of files puts open ones first. The diff below it keeps git's own order, where
  // app/a.ts comes before app/src/b.ts.
  expect(text.split('\n').slice(0, 7)).toEqual([
    '【Git 变更 · 相对 HEAD】',
    `仓库：${repo.root}`,
    `文件：${files.join(', ')}`,
    '说明：以下为未提交改动（含 staged/unstaged）；修 bug 时结合 diagnostics 与当前编辑器内容。',
    '',
    '```diff',
    'diff --git a/app/a.ts b/app/a.ts',
  ])
  expect(text.endsWith(`${synthesizeNewFilePatch('app/新.md', 'a\n')}\n\`\`\``)).toBe(true)
  expect(text, 'a link is not followed').toContain('+/etc/passwd')

  const inside = `${repo.root}/app`
  // Seen from a folder inside the repository, names are relative to that folder, and top.ts above
  // it does not count.
  expect(await getWorkspaceGitDiffContext(inside, [], { ...place, maxFiles: 1 })).toMatchObject({ files: ['a.ts'] })
  expect(await getWorkspaceGitChangedAbsPaths(`${inside}/`, { ...place, maxFiles: 2 })).toEqual([
    `${inside}/a.ts`,
    `${inside}/src/b.ts`,
  ])
})

test('says why there is nothing to show', async () => {
  const answer = (root: string) => getWorkspaceGitDiffContext(root)
  expect(await answer(' ')).toEqual({ ok: false, reason: 'not_git', text: '' })
  expect(await answer(tempDir())).toEqual({ ok: false, reason: 'not_git', text: '' })
  const repo = gitRepo({ 'a.ts': '1' })
  expect(await answer(repo.root)).toEqual({ ok: true, reason: 'clean', text: '', files: [] })
  repo.write('image.png')
  expect(await answer(repo.root)).toEqual({ ok: true, reason: 'no_text_changes', text: '', files: ['image.png'] })
  // An empty new file has no line to show, so it is listed while the text stays empty.
  repo.write('empty.ts', '')
  expect(await answer(repo.root)).toMatchObject({ reason: 'empty_diff', files: ['empty.ts'] })
  // Inside .git there is a repository but no working tree, so git status fails. That is told apart
  // from a folder without git, while the list of paths is simply empty.
  expect(await answer(`${repo.root}/.git`)).toEqual({ ok: false, reason: 'status_failed', text: '' })
  expect(await getWorkspaceGitChangedAbsPaths(`${repo.root}/.git`)).toEqual([])
})

test('a long diff is cut, and a repository without a commit shows its new files', async () => {
  const repo = gitRepo(null)
  repo.write('staged.ts')
  repo.git('add', 'staged.ts')
  repo.write('new.ts', 'x'.repeat(30_000))
  const { reason, text } = await getWorkspaceGitDiffContext(repo.root)
  expect(reason).toBe('truncated')
  // The notice counts a little over 12,000 characters although the file has 30,000, so the new
  // file's patch was already shortened before the whole text was cut.
  expect(text).toMatch(/\n\n…（git diff 已截断，原文 120\d\d 字符）\n```$/)
  expect(text).not.toContain('b/staged.ts')
})

test('a changed file cannot end the block that shows it', async () => {
  const repo = gitRepo({ 'a.md': '```\ncode\n```\n' })
  repo.write('a.md', '```\nother\n```\n')
  const { text } = await getWorkspaceGitDiffContext(repo.root)
  // Unchanged lines get one leading space in a diff, and Markdown still accepts a fence indented
  // that little as a closing one. The outer fence therefore has four backticks, one more than the
  // longest run inside.
  expect(text).toMatch(/\n````diff\n.*\n ```\n.*\n ```\n````$/s)
})

test('synthesizeNewFilePatch', () => {
  const head = 'diff --git a/a/b b/a/b\nnew file mode 100644\n--- /dev/null\n+++ b/a/b\n@@ -0,0 +1 @@\n'
  // Backslashes in the path become slashes and CRLF becomes LF. The final line break leaves an
  // empty added line.
  expect(synthesizeNewFilePatch('a\\b', 'x\r\n')).toBe(`${head}+x\n+`)
  expect(synthesizeNewFilePatch('a/b', 'long', { maxChars: 2 })).toBe(`${head}+lo\n+...(truncated)`)
  expect(synthesizeNewFilePatch('', 'x')).toBe('')
})
