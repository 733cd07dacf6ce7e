// The source control pane on real repositories.
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { gitRepo, runScript } from '../../fixtures/files/git-repo.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, view, viewedSession } from '../sessions/session-steps.ts'
import { showPane, workIn } from './pane-steps.ts'

/**
 * Serves as a file name as well as message text, so it holds no slash, which would turn it into a
 * path. Its tag, `$(...)`, quote, `*` and `%s` must come out unchanged wherever the pane draws it
 * or hands it to git.
 */
const HOSTILE = `<img src=x onerror="alert(1)"> $(touch pwned) '*%s`

const summaryIs = (page: Page, text: string) => until(() => page.textContent('#scm-summary')).toBe(text)
const rowOf = (page: Page, group: string, path: string) =>
  page.locator(`[data-group="${group}"] .scm-row`, { hasText: path })
/**
 * Collects just the removed and added lines, in page order. Context such as `same` is left out, so
 * a one-line edit gives a pair of old and new text.
 */
const markedIn = (page: Page, view: string) =>
  until(() => page.locator(`${view} :is(.diff-del, .diff-add)`).allTextContents())

test('stage, unstage, discard and commit', async () => {
  const { page, project } = await startDesktop([{ text: 'hello' }])
  await workIn(page, project)
  await showPane(page, 'scm')
  await summaryIs(page, '非 git 仓库')

  const { git, write } = gitRepo(
    { 'a.txt': 'one\nsame\n', 'old.txt': 'moved\n', 'b.bin': Buffer.from([0, 1]) },
    project,
  )
  git('config', 'user.name', 'Ann')
  git('config', 'user.email', 'ann@example.com')
  // Staging `two` and then writing `three` puts a.txt in two groups at once. With the rename
  // counted as one entry, the summary is two staged (a.txt, new.txt), two unstaged (a.txt, b.bin)
  // and one untracked.
  write('a.txt', 'two\nsame\n')
  git('add', 'a.txt')
  write('a.txt', 'three\nsame\n')
  write('b.bin', Buffer.from([0, 2]))
  git('mv', 'old.txt', 'new.txt')
  write(HOSTILE, '<script>alert(2)</script>')
  await page.click('#scm-refresh')
  await summaryIs(page, 'main · 已暂存 2 · 未暂存 2 · 未跟踪 1')
  // No row has been clicked yet: the view opens on the staged a.txt, comparing the last commit
  // (`one`) with the index (`two`). The unstaged row then compares the index with the file on
  // disk.
  await markedIn(page, '#scm-file-view').toEqual(['one', 'two'])
  await rowOf(page, 'unstaged', 'a.txt').click()
  await markedIn(page, '#scm-file-view').toEqual(['two', 'three'])
  await rowOf(page, 'unstaged', 'b.bin').click()
  await page.getByText('二进制文件，不展示文本 diff').waitFor()
  await rowOf(page, 'untracked', HOSTILE).click()
  await markedIn(page, '#scm-file-view').toEqual(['<script>alert(2)</script>'])

  // The text is 25,000 + 18,000 + 25,000 characters long. The view keeps the first and last
  // 25,000, so the lines of `c` between them vanish, and the cuts fall right after `b` and right
  // before `d`. Clicking the row reads the file anew, without a refresh.
  write(HOSTILE, `${'a'.repeat(24_999)}b${'c\n'.repeat(9000)}d${'e'.repeat(24_999)}`)
  await rowOf(page, 'untracked', HOSTILE).click()
  await markedIn(page, '#scm-file-view').toEqual([`${'a'.repeat(24_999)}b`, `d${'e'.repeat(24_999)}`])

  // Unstaging a rename must reset both of its paths: old.txt becomes an unstaged deletion (2 to 3)
  // and new.txt becomes untracked (1 to 2), while staged drops from 2 to 1.
  await rowOf(page, 'staged', 'new.txt').getByLabel('取消暂存').click()
  await summaryIs(page, 'main · 已暂存 1 · 未暂存 3 · 未跟踪 2')
  // Discarding a deletion brings the file back from the index, so unstaged falls to 2 again.
  await rowOf(page, 'unstaged', 'old.txt').getByLabel('丢弃该文件的改动').click()
  await page.click('[data-answer="ok"]')
  await summaryIs(page, 'main · 已暂存 1 · 未暂存 2 · 未跟踪 2')
  expect(readFileSync(join(project, 'old.txt'), 'utf8')).toBe('moved\n')
  // Cancel comes first because the same row is needed twice, and `ok` deletes the file behind it.
  for (const [answer, stays] of [
    ['cancel', true],
    ['ok', false],
  ] as const) {
    await rowOf(page, 'untracked', 'new.txt').getByLabel('丢弃该文件的改动').click()
    expect(await page.textContent('dialog[open] .question-text')).toBe(
      '删除该未跟踪文件？\n\nnew.txt\n\n此操作不可撤销。',
    )
    await page.click(`[data-answer="${answer}"]`)
    await summaryIs(page, `main · 已暂存 1 · 未暂存 2 · 未跟踪 ${stays ? 2 : 1}`)
    expect(existsSync(join(project, 'new.txt'))).toBe(stays)
  }

  // `getByLabel` matches parts of labels by default, so `exact` keeps other labels containing 暂存
  // out. The row is worked by key because staging moves it to another group, and focus must still
  // be inside the list afterwards for a keyboard user to carry on.
  await rowOf(page, 'untracked', HOSTILE).getByLabel('暂存', { exact: true }).press('Enter')
  await summaryIs(page, 'main · 已暂存 2 · 未暂存 2')
  expect(await page.locator('#scm-file-list :focus').count()).toBe(1)
  await page.getByRole('button', { name: '全部暂存' }).click()
  await summaryIs(page, 'main · 已暂存 3')
  // Three files are staged but the message is empty, which alone keeps the button disabled.
  expect(await page.isDisabled('#scm-commit')).toBe(true)
  // A message that begins like an option must reach git as text. Were it read as `--amend`, the
  // first commit would be rewritten and the log would show one entry instead of two.
  await page.fill('#scm-commit-message', `--amend ${HOSTILE}`)
  await page.keyboard.press('Control+Enter')
  await summaryIs(page, 'main · 干净')
  expect(git('log', '--format=%s')).toBe(`--amend ${HOSTILE}\nfirst`)
  expect(await page.inputValue('#scm-commit-message')).toBe('')

  // The tree is clean, so git has nothing to commit. A failed commit must leave the message in the
  // box, whereas the successful one above emptied it.
  await page.fill('#scm-commit-message', 'nothing')
  await page.click('#scm-commit')
  await page.getByText('提交失败：没有可提交的改动').waitFor()
  expect(await page.inputValue('#scm-commit-message')).toBe('nothing')
  await page.click('#scm-modes [data-mode="history"]')
  await until(() => page.locator('.scm-subject').allTextContents()).toEqual([`--amend ${HOSTILE}`, 'first'])
  // The file name and the subject contain tags, and both have to be drawn as text without creating
  // elements.
  expect(await page.locator('#scm-pane :is(img, script)').count()).toBe(0)

  // Another repository's box does not hold this one's message.
  const message = () => until(() => page.inputValue('#scm-commit-message'))
  await send(page, 'hi')
  await answered(page, 'hello')
  const here = await viewedSession(page)
  await newChat(page)
  await message().toBe('')
  await view(page, here)
  await message().toBe('nothing')

  // Moving to the default workspace must also clear the history rows listed for the project.
  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  await until(() => page.locator('.scm-commit').count()).toBe(0)
})

test('a conflict is resolved and committed, and discarding a later edit keeps the staged resolution', async () => {
  const { page, project } = await startDesktop()
  const { git, write } = gitRepo({ 'a.txt': 'base\n' }, project)
  git('config', 'user.name', 'Ann')
  git('config', 'user.email', 'ann@example.com')
  // `git merge` exits with an error on a conflict, so `|| true` lets the script end normally with
  // the merge still open.
  runScript(
    project,
    `git checkout -qb side; echo theirs > a.txt; git commit -qam side
     git checkout -q main; echo ours > a.txt; git commit -qam main; git merge -q side || true`,
  )
  await workIn(page, project)
  await showPane(page, 'scm')
  await summaryIs(page, 'main · 冲突 1')
  // `ours` is missing from the marked lines because the comparison is with the current branch,
  // where that line is unchanged.
  await markedIn(page, '#scm-file-view').toEqual(['<<<<<<< HEAD', '=======', 'theirs', '>>>>>>> side'])
  // The resolution is written without a refresh, and staging takes the file as it is on disk at
  // the click.
  write('a.txt', 'both\n')
  await page.getByLabel('标记为已解决（暂存）').click()
  await summaryIs(page, 'main · 已暂存 1')

  write('a.txt', 'slip\n')
  await page.click('#scm-refresh')
  const discard = () => rowOf(page, 'unstaged', 'a.txt').getByLabel('丢弃该文件的改动').click()
  await discard()
  expect(await page.textContent('dialog[open] .question-text')).toContain('已暂存的内容会保留')
  // The file changes while the question is open, so the answer was given for content that is no
  // longer there. The discard is refused and the newer text stays.
  write('a.txt', 'written behind the question\n')
  await page.click('[data-answer="ok"]')
  await page.getByText('「a.txt」刚刚又有改动，没有丢弃').waitFor()
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('written behind the question\n')
  // Here the file changes before the question is asked. The view shows the new text first, so
  // confirming applies to what the user sees, and the file returns to the staged `both` rather
  // than to the committed version.
  write('a.txt', 'not listed yet\n')
  await discard()
  await markedIn(page, '#scm-file-view').toEqual(['both', 'not listed yet'])
  await page.click('[data-answer="ok"]')
  await summaryIs(page, 'main · 已暂存 1')
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('both\n')
  await page.fill('#scm-commit-message', 'merged')
  await page.click('#scm-commit')
  await summaryIs(page, 'main · 干净')
  // `--merges` lists only commits with more than one parent, which proves that the discards left
  // the open merge intact.
  expect(git('log', '--merges', '--format=%s')).toBe('merged')
})

test('a commit takes what was shown, to the branch that was shown, and no click beside it is lost', async () => {
  const { page, project } = await startDesktop()
  const { git, write } = gitRepo({ 'a.txt': 'one\n', 'b.txt': 'one\n' }, project)
  git('config', 'user.name', '王小明')
  git('config', 'user.email', 'ann@example.com')
  // These settings change what git log prints: its encoding, and full ref names such as
  // `refs/heads/other`. The history must still show readable Chinese text and the short name
  // `other`.
  for (const setting of ['i18n.commitEncoding GBK', 'i18n.logOutputEncoding GBK', 'log.decorate full'])
    git('config', ...setting.split(' '))
  const [begun, goOn] = [join(project, '.git/begun'), join(project, '.git/go-on')]
  // The hook reports that the commit has begun and then holds it until the second file appears.
  // This gives the test a commit that is certainly still running when it clicks elsewhere.
  const hook = `#!/bin/sh\ntouch '${begun}'; until [ -e '${goOn}' ]; do sleep 0.05; done\n`
  writeFileSync(join(project, '.git/hooks/pre-commit'), hook, { mode: 0o755 })
  for (const name of ['a.txt', 'b.txt']) write(name, 'two\n')
  await workIn(page, project)
  await showPane(page, 'scm')
  await summaryIs(page, 'main · 未暂存 2')
  // Both clicks happen in one script run, so the second comes before the first can have finished.
  // Neither file may be left unstaged.
  await page.evaluate(`document.querySelectorAll('.scm-row [data-action=stage]').forEach((button) => button.click())`)
  await summaryIs(page, 'main · 已暂存 2')

  const refusal = page.getByText('暂存的内容或分支刚刚变了')
  await page.fill('#scm-commit-message', '修改税率')
  // The index changes behind the pane, so a.txt is no longer staged as shown. The commit is
  // refused and the view moves on to the new content, which the next click could then accept.
  write('a.txt', 'not seen\n')
  git('add', 'a.txt')
  await page.click('#scm-commit')
  await refusal.waitFor()
  await markedIn(page, '#scm-file-view').toEqual(['one', 'not seen'])
  // The second attempt fails on the branch instead: the pane still shows `main`. `--all` covers
  // both branches, so a log of just `first` proves that neither attempt made a commit.
  git('checkout', '-q', '-b', 'other')
  await page.click('#scm-commit')
  await summaryIs(page, 'other · 已暂存 2')
  expect(git('log', '--all', '--format=%s')).toBe('first')

  // Staged content and branch now match what is shown, so this click goes through to the hook.
  await page.click('#scm-commit')
  await until(() => existsSync(begun)).toBe(true)
  // A click during the commit is answered with a message instead of being dropped silently, and
  // b.txt stays in the commit.
  await rowOf(page, 'staged', 'b.txt').getByLabel('取消暂存').click()
  await page.getByText('上一个操作还没完成').waitFor()
  writeFileSync(goOn, '')
  await summaryIs(page, 'other · 干净')
  await page.click('#scm-modes [data-mode="history"]')
  const newest = page.locator('.scm-commit').first()
  await until(() => newest.locator('.scm-subject, .scm-ref, .scm-commit-meta > span bdi').allTextContents()).toEqual([
    '修改税率',
    'other',
    '王小明',
  ])
})

/** Where the lines of each row of the graph cross its top and its bottom edge. */
const lineEnds = (page: Page) =>
  page.$$eval('.scm-commit path', (paths) =>
    paths.map((path) => {
      // Returns the distinct x positions matched by the pattern. `a ?? b` takes whichever
      // alternative captured, and the set merges lines meeting at one point. The sort compares
      // strings, which is enough because both edges are sorted the same way.
      const ends = (pattern: RegExp) =>
        [
          ...new Set(
            path
              .getAttribute('d')!
              .matchAll(pattern)
              .map(([, a, b]) => a ?? b),
          ),
        ].sort()
      // A row spans y 0 to 46 with its middle at 23. `M7 0V` gives 7 at the top; `M7 23V46`, or a
      // curve ending in ` 7 46`, gives 7 at the bottom.
      return { top: ends(/M(\d+) 0V/g), bottom: ends(/M(\d+) 23V46| (\d+) 46/g) }
    }),
  )

test('a history with merges, page by page', async () => {
  const { page, project } = await startDesktop()
  // With null the repository has no commits, so the history has to show its empty text.
  gitRepo(null, project)
  await workIn(page, project)
  await showPane(page, 'scm')
  await page.click('#scm-modes [data-mode="history"]')
  await page.getByText('暂无提交').waitFor()

  // Each round makes four edits and two merges, so the history has 1 + 9 × 6 = 55 commits. Only
  // edits raise `n`, which ends at 1 + 9 × 4 = 37. Fixed, rising dates keep the order stable, and
  // each merge shares the second of the edit before it.
  runScript(
    project,
    `n=0; edit() { n=$((n+1)); echo $n > $1.txt; git add .; GIT_COMMITTER_DATE="@$((1700000000+n)) +0000" git commit -qm "$1 $n"; }
     edit main
     for round in 1 2 3 4 5 6 7 8 9; do
       git checkout -qB left main; edit left; git checkout -qB right main; edit right; git checkout -q main; edit main
       export GIT_COMMITTER_DATE="@$((1700000000+n)) +0000"
       git merge -q --no-edit right; git merge -q --no-edit left; edit main
     done
     git tag v1`,
  )
  await page.click('#scm-refresh')
  const commits = page.locator('.scm-commit')
  await until(() => commits.count()).toBe(50)
  expect(await commits.first().locator('.scm-ref').allTextContents()).toEqual(['main', 'v1'])
  await commits.first().click()
  // The last round edits main.txt at 36 before the merges and at 37 after them.
  await markedIn(page, '#scm-commit-diff').toEqual(['36', '37'])
  expect(await page.textContent('#scm-commit-bar')).toBe('main.txt修改 · +1 -1')
  // This is the merge of `left`, made last. Compared with its first parent it changes left.txt
  // alone. Opening it also closes the commit opened before, hence one file list.
  await commits.nth(1).click()
  await until(() => page.textContent('#scm-commit-bar')).toBe('left.txt修改 · +1 -1')
  expect(await page.locator('.scm-commit-files').count()).toBe(1)

  // The first page holds 50 commits; reaching the end loads the other 5.
  await page.keyboard.press('End')
  await until(() => commits.count()).toBe(55)
  const rows = await lineEnds(page)
  // At most three lines run side by side: main, left and right.
  expect(Math.max(...rows.map(({ top }) => top.length))).toBe(3)
  // Lines leaving a row at the bottom must enter the next one at the same positions, including
  // across the page boundary between rows 50 and 51. Nothing leaves the oldest commit.
  expect(rows.map(({ bottom }) => bottom)).toEqual([...rows.slice(1).map(({ top }) => top), []])
})

test('what a turn has changed is shown when it ends, and gone when it is taken back', async () => {
  const { page, project } = await startDesktop([
    { toolCalls: [{ name: 'host_exec', args: { command: 'echo new > a.txt' } }] },
    { text: 'changed' },
  ])
  gitRepo({ 'a.txt': 'old\n' }, project)
  await workIn(page, project)
  await showPane(page, 'scm')
  await summaryIs(page, 'main · 干净')
  await send(page, 'go')
  await answered(page, 'changed')
  // No refresh is clicked here or after the withdrawal: the pane follows the turn by itself, and
  // taking the turn back restores a.txt.
  await summaryIs(page, 'main · 未暂存 1')
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  await summaryIs(page, 'main · 干净')
})
