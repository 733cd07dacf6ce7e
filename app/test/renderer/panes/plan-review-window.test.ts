// The review of a plan's worktrees and their settings page, in the real window.
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import type { ModelScript } from '../../fixtures/agent/model-service.ts'
import { switchPlannerOn } from '../../fixtures/agent/planner-host.ts'
import { acting, PLANNER_ANSWER, plannerModel, roleOf, writeCall } from '../../fixtures/agent/planner-model.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { until } from '../../fixtures/waiting.ts'
import { workIn as workInCopy } from '../../services/worktree/worktree-steps.ts'
import { answered, newChat, rowOf, send, view, viewedSession } from '../sessions/session-steps.ts'
import { showPane, workIn } from './pane-steps.ts'

const FAN_OUT = { name: 'fan_out', args: { reason: '互不相干', subtasks: [{ title: '甲', instruction: '做甲' }] } }

test('a review follows the running plan, guards the user’s edits, and ends only by their word', async () => {
  // The first promise holds back the workers' writes, the second their last answers. Between the
  // two, the plan is running with its files already written.
  const [mayWrite, mayEnd] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const model = plannerModel({
    tasks: { 'src/a.ts': 'A', 'b.md': 'B' },
    // A tool result at the end means that the plan has come back, so plain text closes the turn.
    // Otherwise the model would start plan after plan.
    other: ({ messages }) => (messages.at(-1)?.role === 'tool' ? { text: '分头做。' } : { toolCalls: [FAN_OUT] }),
    // Each worker writes its own file and `shared.txt` with its own name in it. This gives four
    // rows, two of them rival versions of one file.
    work: (turn) => ({
      ...acting(turn, writeCall(turn.taskId, 'new\n'), writeCall('shared.txt', `${turn.worker}\n`)),
      holdEnd: (turn.hasActed ? mayEnd : mayWrite).promise,
    }),
  })
  const programs = tempDir()
  const broken = join(programs, 'broken')
  const failing = `[ -e '${broken}' ] && case "$*" in *'status --porcelain'*) exit 128;; esac`
  writeFileSync(join(programs, 'git'), `#!/bin/sh\n${failing}\nexec /usr/bin/git "$@"\n`, { mode: 0o755 })
  // The folder comes first in the PATH, so the program finds this git before the system's.
  const app = await startDesktop(model, {
    env: { PATH: `${programs}:${process.env.PATH}` },
    prepare: ({ userData }) => switchPlannerOn(userData),
  })
  // `b.md` is not in the repository, so the plan creates it, while it changes the other two files.
  const { root, git } = gitRepo({ 'shared.txt': 'old\n', 'src/a.ts': 'old\n' }, tempDir())
  const { page } = app
  const textsOf = (selector: string) => until(() => page.locator(selector).allTextContents())
  // Takes the last match, as an earlier toast with the same text may still be in the page.
  const toast = (text: string) => page.locator('.agent-toast', { hasText: text }).last().waitFor()
  const read = (name: string) => readFileSync(join(root, name), 'utf8')
  await workIn(page, root)

  await send(page, '都做了')
  await textsOf('.changes-plan-preview-item bdi').toEqual(['a.ts', 'a.ts', 'b.md'])
  mayWrite.resolve()
  await textsOf('.changes-review-item bdi').toEqual(['b.md', 'shared.txt (A)', 'shared.txt (B)', 'src/a.ts'])
  await textsOf('.changes-preview-live').toEqual(['Plan · 写入中…'])
  // The files can be looked at during the run, but applied only after it.
  expect(await page.isDisabled('#changes-review-apply')).toBe(true)
  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  // The workspace cannot be changed now, because the review belongs to this one.
  await toast('它的改动要在这个工作空间里审核')

  // What can't be read at the end of the plan still waits.
  writeFileSync(broken, '')
  // Must come after `broken` is written, so that the look at the copies when the plan ends is the
  // one that fails.
  mayEnd.resolve()
  await answered(page, PLANNER_ANSWER)
  await toast('请在侧栏「变更」中逐文件审核并应用')
  await textsOf('#changes-summary').toEqual(['无 worktree 待审文件'])
  await page.click('#changes-review-dismiss')
  await page.getByText('不能恢复').waitFor()
  // Escape answers the question with no. The dismissal would be final, and the files that could
  // not be read would be lost with it.
  await page.keyboard.press('Escape')
  rmSync(broken)
  const session = await viewedSession(page)
  // Leaving the conversation and coming back makes the program read the copies again, now with a
  // git that works.
  await newChat(page)
  await view(page, session)
  // The two rows without a rival are chosen from the start, the two versions of `shared.txt` are
  // not: 2 of 4.
  await textsOf('#changes-review-meta').toEqual(['Worktree 待合并 · 已选 2 / 4'])

  await page.click('.changes-review-item button')
  // The arrow moves from `b.md` to worker A's `shared.txt`, and the space bar selects it, which
  // makes 3 of 4.
  for (const key of ['ArrowDown', 'Space']) await page.keyboard.press(key)
  await textsOf('.changes-preview-detail').toEqual(['执行器 A · 修改 · +1 -1 · 多路冲突'])
  await textsOf('#changes-review-meta').toEqual(['Worktree 待合并 · 已选 3 / 4'])
  await page.check('#changes-review-select-all')
  await page.click('#changes-review-apply')
  await toast('同一文件选择了多个 worker 版本')
  // With both versions deselected, `shared.txt` takes no part in the apply and keeps its old text
  // to the end.
  for (const box of await page.locator('.is-conflict input').all()) await box.uncheck()

  // The run under review is safe from the settings; an older one is archived.
  await workInCopy(root, 'older', 'A', 'echo older > shared.txt')
  await page.click('#menu-app-trigger')
  await page.click('.settings-nav-item:text-is("Worktree")')
  await page.click('#worktrees-run-list .setting-row:has(.tag) button')
  await toast('该 run 仍在「变更」待审')
  await page.fill('#worktrees-max-runs', '2')
  // Starts from 2 and steps down to 1, so the button is tested along with the field. One run over
  // the limit is then removed.
  await page.click('#worktrees-max-runs-minus')
  await page.click('#worktrees-cleanup-save')
  await textsOf('#worktrees-settings-hint').toEqual(['已保存 · 自动清理 1 个旧 run'])
  // The clean-up takes the run's copy away, but its work stays on the branch.
  expect(git('show', 'zolvar/agent-older-A:shared.txt')).toBe('older')
  await page.click('#settings-close')

  // An edit made after the list was drawn is asked about all the same, and so is one behind the question.
  writeFiles(root, { 'src/a.ts': 'mine\n' })
  await page.click('#changes-review-apply')
  await page.getByText('· src/a.ts').waitFor()
  await page.keyboard.press('Escape')
  await page.click('#changes-review-apply')
  await page.getByText('· src/a.ts').waitFor()
  // The first question was cancelled and the second is still open, so nothing may have been
  // written by now.
  expect(existsSync(join(root, 'b.md'))).toBe(false)
  // Appears while the question about `src/a.ts` is open. The yes covers only the file that was
  // named, so a new question must follow before anything is overwritten.
  writeFiles(root, { 'b.md': 'mine too\n' })
  await page.click('.question [data-answer=ok]')
  await page.getByText('· b.md').waitFor()
  expect([read('src/a.ts'), read('b.md')]).toEqual(['mine\n', 'mine too\n'])
  await page.click('.question [data-answer=ok]')
  await page.waitForSelector('#changes-review-restore:enabled')
  // Both of the user's files now hold the plan's text, and the deselected file is untouched.
  expect([read('src/a.ts'), read('b.md'), read('shared.txt')]).toEqual(['new\n', 'new\n', 'old\n'])

  await page.click('#changes-review-restore')
  // Restoring brings back the user's own edits, not the committed text, so both files are marked
  // as changed in the project.
  await textsOf('.is-main-dirty bdi').toEqual(['b.md', 'src/a.ts'])
  await page.click('#changes-review-dismiss')
  await page.click('.question [data-answer=ok]')
  await toast('Worktree 变更已丢弃')
  expect([read('src/a.ts'), read('b.md')]).toEqual(['mine\n', 'mine too\n'])
  // Dismissing deletes the branches of the reviewed run and leaves the archived one alone.
  expect(git('branch', '--format=%(refname:short)')).toBe('main\nzolvar/agent-older-A')
})

test('a plan waits for its review behind later messages and plans, a restart, and the clean-up of another conversation', async () => {
  // Counts the plans and goes into the file names, so `a1.txt` comes from the first plan and
  // `a2.txt` from the second.
  let round = 0
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: ({ messages }) => {
      const last = messages.at(-1)!
      // The tool result is looked at first, so `round` grows once for each plan and not again when
      // the plan returns.
      if (last.role === 'tool') return { text: '分头做。' }
      if (!String(last.content).includes('都做了')) return { text: '在的' }
      round++
      return { toolCalls: [FAN_OUT] }
    },
    work: (turn) => acting(turn, writeCall(`${turn.taskId}${round}.txt`, 'new\n')),
  })
  const app = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const { root } = gitRepo({ 'a.txt': 'old\n' }, tempDir())
  // Compares the whole list, so a row left over from another plan would fail too.
  const listed = (...names: string[]) =>
    until(() => app.page.locator('.changes-review-item bdi').allTextContents()).toEqual(names)
  await workIn(app.page, root)
  await send(app.page, '都做了')
  await answered(app.page, PLANNER_ANSWER)
  // An ordinary message starts no plan and must not push the waiting review away.
  await send(app.page, '还在吗')
  await answered(app.page, '在的')
  const session = await viewedSession(app.page)
  await app.restart()
  await showPane(app.page, 'changes')
  await listed('a1.txt', 'b1.txt')

  await newChat(app.page)
  await workIn(app.page, root)
  // Gives the repository a second run, so a limit of 1 has one to remove.
  await workInCopy(root, 'newer', 'A', 'echo newer > a.txt')
  await app.page.click('#menu-app-trigger')
  await app.page.click('.settings-nav-item:text-is("Worktree")')
  await app.page.waitForSelector('#worktrees-run-list .tag')
  await app.page.fill('#worktrees-max-runs', '1')
  await app.page.click('#worktrees-cleanup-save')
  await app.page.getByText('已保存 · 自动清理 1 个旧 run').waitFor()
  await app.page.click('#settings-close')

  await view(app.page, session)
  // The clean-up was started from another conversation, yet the run under review here is still
  // complete.
  await listed('a1.txt', 'b1.txt')
  await send(app.page, '再都做了')
  await listed('a2.txt', 'b2.txt')
  // Apply is enabled once the plan has ended, so the restart does not cut it short.
  await app.page.waitForSelector('#changes-review-apply:enabled')
  await app.restart()
  await showPane(app.page, 'changes')
  await listed('a2.txt', 'b2.txt')
  await app.page.click('#changes-review-apply:enabled')
  // With the newer plan applied, the older one that waited behind it comes up for review.
  await listed('a1.txt', 'b1.txt')
  expect(existsSync(join(root, 'a2.txt'))).toBe(true)
  await app.page.locator('.msg-turn').last().hover()
  await app.page.locator('[data-action=withdraw]').last().click()
  // Withdrawing the last message also takes back what was applied from its plan, so the new file
  // disappears.
  await until(() => existsSync(join(root, 'a2.txt'))).toBe(false)
  await app.page.locator('#changes-applied-bar').waitFor({ state: 'hidden' })
})

test('an apply that came only halfway before the program ended is told of at the next start, and can go back', async () => {
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: ({ messages }) => (messages.at(-1)?.role === 'tool' ? { text: '分头做。' } : { toolCalls: [FAN_OUT] }),
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const app = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const { root, write } = gitRepo({ 'a.txt': 'old\n' }, tempDir())
  await workIn(app.page, root)
  await send(app.page, '都做了')
  await answered(app.page, PLANNER_ANSWER)
  // Makes `b.txt` a folder, so that file cannot be written. `a.txt` is written before it, which
  // leaves the apply halfway.
  write('b.txt/in the way', '')
  await app.page.click('#changes-review-apply:enabled')
  await until(() => readFileSync(join(root, 'a.txt'), 'utf8')).toBe('new\n')
  // Ends the program without an orderly quit, once the first file is seen on disk.
  await app.kill()
  await app.restart()
  await showPane(app.page, 'changes')
  // The count can only come from what was recorded before the end, as the new start has applied
  // nothing itself.
  await app.page.getByText('已写回 1 个文件').waitFor()
  await app.page.click('#changes-review-restore')
  await until(() => readFileSync(join(root, 'a.txt'), 'utf8')).toBe('old\n')
  // After the way back, the review is open again and can be applied anew.
  await app.page.waitForSelector('#changes-review-apply:enabled')
})

test('a review stays behind when its conversation leaves the workspace, and is there when it comes back', async () => {
  const { root } = gitRepo({}, tempDir())
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other({ messages }) {
      if (messages.at(-1)?.role === 'tool') return { text: '好了。' }
      // The same script serves both messages: the one that asks to come back gets the call that
      // sets the workspace, any other starts a plan.
      const isBack = String(messages.at(-1)?.content).includes('回来')
      return { toolCalls: [isBack ? { name: 'session_set_workspace', args: { workspace: root } } : FAN_OUT] }
    },
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const { page } = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const listed = (...names: string[]) =>
    until(() => page.locator('.changes-review-item bdi').allTextContents()).toEqual(names)
  await page.evaluate(() => zolvia.setPermissions({ sandboxMode: 'danger-full-access' }))
  await workIn(page, root)
  await send(page, '都做了')
  await answered(page, PLANNER_ANSWER)
  await listed('a.txt', 'b.txt')
  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '默认' }).click()
  // Called without names, it expects an empty list: the review is not shown in the other
  // workspace.
  await listed()
  await send(page, '回来')
  await answered(page, '好了。')
  // The rows are back although no new plan ran, so leaving has not discarded them.
  await listed('a.txt', 'b.txt')
})

test('who deletes a conversation is told of the plan’s work that is not applied, and its branches keep it', async () => {
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: ({ messages }) => (messages.at(-1)?.role === 'tool' ? { text: '分头做。' } : { toolCalls: [FAN_OUT] }),
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const app = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const { root, git } = gitRepo({}, tempDir())
  await workIn(app.page, root)
  await send(app.page, '都做了')
  await answered(app.page, PLANNER_ANSWER)
  const session = await viewedSession(app.page)
  await newChat(app.page)
  await app.restart() // the program has not met the conversation since

  const row = rowOf(app.page, session)
  await row.hover()
  await row.locator('.history-act-danger').click()
  // The warning has to count the files from what is stored, since this start has not opened the
  // conversation.
  await app.page.getByText('2 个文件的改动还没有应用到项目').waitFor()
  await app.page.click('.question [data-answer=ok]')
  await row.waitFor({ state: 'detached' })
  // The run's part of the branch name is not known beforehand, so the branch of worker B is looked
  // up by its ending.
  expect(git('show', `${/zolvar\/agent-\S+-B/.exec(git('branch'))}:b.txt`)).toBe('new')
  // One line is the main folder itself, so the workers' copies are gone and only their branches
  // remain.
  expect(git('worktree', 'list').split('\n')).toHaveLength(1)
})

test('what a worker has left where no review looks is told of, and kept', async () => {
  const model = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: ({ messages }) => (messages.at(-1)?.role === 'tool' ? { text: '分头做。' } : { toolCalls: [FAN_OUT] }),
    // Worker A writes inside a submodule and worker B into an ignored folder. Neither change
    // appears as an ordinary changed file of the repository.
    work: (turn) =>
      acting(turn, {
        name: 'host_exec',
        args: { command: turn.worker === 'A' ? 'echo x > lib/new' : 'mkdir results; echo x > results/model' },
      }),
  })
  const app = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const { root, git } = gitRepo({ '.gitignore': 'results/\n' }, tempDir())
  // Git refuses submodules from a local path by default, so this one command allows them. The
  // commit below puts `lib` into the state from which the copies are made.
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', gitRepo({ x: 'x' }, tempDir()).root, 'lib')
  git('commit', '-qm', 'lib')
  await workIn(app.page, root)
  await send(app.page, '都做了')
  const toast = await app.page.locator('.agent-toast', { hasText: '没有交付' }).innerText()
  expect(toast).toContain('无法归档的内容：lib')
  // The toast itself names the folder of the copies, so the test finds the work just as the user
  // would.
  const copies = /\.zolvar\S+/.exec(toast)![0]
  // What could not be archived stays in the worker's copy, which is therefore kept.
  expect(readFileSync(join(root, copies, 'A/lib/new'), 'utf8')).toBe('x\n')
  // Ignored results are put aside under the name of the run and the worker, and the answer gives
  // their path.
  const results = join(root, '.zolvar/worktrees/.results', basename(copies), 'B/results')
  await answered(app.page, results)
  expect(readFileSync(join(results, 'model'), 'utf8')).toBe('x\n')
})

test('in a folder without git the pane waits for the plan, shows what it expects, and then what the trace tells', async () => {
  const [mayPlan, mayWrite] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  // Read at each write, so the second plan makes files with other names than the first.
  let ending = ''
  const answer = plannerModel({
    tasks: { 'src/a.ts': 'A', 'b.md': 'B' },
    other: ({ messages }) => (messages.at(-1)?.role === 'tool' ? { text: '分头做。' } : { toolCalls: [FAN_OUT] }),
    work: (turn) => ({ ...acting(turn, writeCall(turn.taskId + ending, 'new\n')), holdEnd: mayWrite.promise }),
  })
  // Holds back only the planner's answer, so the pane can be seen while there are no tasks yet.
  const model: ModelScript = (request) =>
    roleOf(request.body) === '规划' ? { ...answer(request), holdEnd: mayPlan.promise } : answer(request)
  const { page } = await startDesktop(model, { prepare: ({ userData }) => switchPlannerOn(userData) })
  const log: string[] = []
  // Collects just the word after the prefix. Other console lines have no match and add nothing.
  page.on('console', (message) => log.push(...(/(?<=^\[plan-trace-diff:)[\w-]+/.exec(message.text()) ?? [])))
  const textsOf = (selector: string) => until(() => page.locator(selector).allTextContents())
  const folder = tempDir()
  await workIn(page, folder)

  await send(page, '都做了')
  await textsOf('#changes-summary').toEqual(['Plan 规划中 · 等待任务拆解'])
  mayPlan.resolve()
  await textsOf('.changes-plan-preview-item bdi').toEqual(['a.ts', 'a.ts', 'b.md'])
  mayWrite.resolve()
  await answered(page, PLANNER_ANSWER)
  // The order of the rows is left open, because both workers write at the same time.
  await textsOf('#changes-file-list bdi').toEqual(expect.arrayContaining(['a.ts', 'b.md']))
  expect(log.toSorted(), 'in whatever order the answers came').toEqual(['artifacts', 'begin', 'begin', 'mode'])

  // A repository without a commit has no copies either.
  gitRepo(null, folder)
  ending = '.bak'
  await send(page, '再做一份')
  await textsOf('#changes-file-list bdi').toEqual(expect.arrayContaining(['a.ts.bak', 'b.md.bak']))
})
