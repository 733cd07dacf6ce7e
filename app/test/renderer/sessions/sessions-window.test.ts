/*
 * Plays longer stories of a user and their sessions in a running desktop window, from the first
 * chat to a ledger that fails. A test starts its own desktop with a scripted model, seeds sessions
 * into the ledger where it needs history, and reloads so that the window lists them. It then acts
 * through the page and checks the outcome on the screen, in the ledger, on disk or in the requests
 * that the model received. Where timing matters, promises hold replies back, and `until` repeats a
 * reading until it fits.
 */
import { existsSync, globSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { SESSION_TITLE, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { ledger, seedSession } from '../../fixtures/desktop/window-ledger.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { until } from '../../fixtures/waiting.ts'
import {
  answered,
  newChat,
  questions,
  reload,
  rowOf,
  send,
  started,
  textOfRequest,
  view,
  viewedSession,
} from './session-steps.ts'

test('the first chat is stored, named, and found again after a restart', async () => {
  const app = await startDesktop([{ text: '你好呀' }])
  await started(app.page)
  expect(await app.page.innerText('#history-list')).toBe('暂无历史')
  await send(app.page, '第一句话')
  await answered(app.page, '你好呀')
  // The name may come later than the answer, so the row is polled. Once it is there, the title bar
  // is read without waiting.
  await until(() => app.page.innerText('.history-row.active .history-item-title')).toBe(SESSION_TITLE)
  expect(await app.page.innerText('#titlebar-session')).toBe(SESSION_TITLE)
  // Left unsent on purpose: the draft has to outlive the restart together with the stored
  // messages.
  await app.page.fill('#chat-input', 'half a thought')

  await app.restart()
  await answered(app.page, '你好呀')
  expect(await questions(app.page)).toEqual(['第一句话'])
  expect(await app.page.inputValue('#chat-input')).toBe('half a thought')

  // A chat without a message has no row, but it may hold what was typed in it.
  await newChat(app.page)
  await app.page.fill('#chat-input', 'another thought')
  await reload(app.page)
  expect(await app.page.inputValue('#chat-input')).toBe('another thought')
  // The empty chat has no row, so this click leads to the first chat and its own draft.
  await app.page.click('.history-item-main')
  await until(() => app.page.inputValue('#chat-input')).toBe('half a thought')
  await reload(app.page)
  await newChat(app.page)
  await until(() => app.page.inputValue('#chat-input')).toBe('another thought')
})

test('the list groups by project, and hands off, archives and deletes', async () => {
  // The two kinds of request are told apart by streaming: a chat turn streams its answer, while
  // the summary for a hand-off is asked for in one piece.
  const app = await startDesktop(({ body }) => ({ text: body.stream ? '接着做' : '交接要点：先修登录' }))
  const { page, project } = app
  await started(page)
  const loose = await seedSession(page, 'loose')
  // The awaits in the array run one after another, so `third` is the newest session, and the list
  // is expected to start with it.
  const [first, second, third] = [
    await seedSession(page, 'first', { workspacePath: project }),
    await seedSession(page, 'second', { workspacePath: project }),
    await seedSession(page, 'third', { workspacePath: project }),
  ]
  await reload(page)
  const folder = page.locator('.history-folder-group').first()
  // The buttons of a row are found by their sign: ⇄ hands off, ⊟ archives and × deletes.
  const act = async (sessionId: string, sign: string) => {
    await rowOf(page, sessionId).hover()
    await rowOf(page, sessionId).getByText(sign).click()
  }
  const confirm = () => page.getByRole('button', { name: '确定' }).click()
  // Reads the text content, which includes titles inside collapsed folders, so the whole list is
  // compared whichever folders are open.
  const listed = () => page.locator('.history-item-title').allTextContents()

  // The stored session has no message, so the newest one is shown, in its workspace.
  expect(await page.locator('.history-folder-name').allInnerTexts()).toEqual(['project', '未绑定工作区'])
  expect([await viewedSession(page), await page.innerText('#composer-workspace')]).toEqual([third, project])
  expect(await rowOf(page, loose).isVisible()).toBe(false)
  await page.getByRole('button', { name: '未绑定工作区' }).click()
  // The folder stays open across the reload; otherwise the row of `loose` could not be clicked
  // next.
  await reload(page)
  await view(page, loose)
  expect(await page.innerText('#composer-workspace')).toBe('~/.zolvar/workspace')

  // It closes once the view has left it.
  await page
    .locator('.history-folder-group.is-collapsed', { hasText: 'project' })
    .locator('.history-folder-toggle')
    .click()
  await act(first, '⇄')
  // Appears once the summary is ready. The mark need not be visible, so being attached is enough.
  await rowOf(page, first).getByText('✓').waitFor({ state: 'attached' })
  await page.click('#chat-new')
  await page.locator('#history-continue-item', { hasText: '来自「first」' }).click()
  await page.getByText('已接手「first」').waitFor()
  // The unbound session was in view before, so the project folder must have come from the session
  // that was handed off.
  expect(await page.innerText('#composer-workspace')).toBe(project)
  await send(page, '继续')
  await answered(page, '接着做')
  expect(textOfRequest(app.model.requests.at(-1)!)).toContain('先修登录')
  const continued = await viewedSession(page)

  await act(continued, '⊟')
  await until(listed).toEqual(['third', 'second', 'first', 'loose'])
  // Archiving takes the row out of the list but keeps the session in the ledger.
  expect(await ledger(page, 'memory.session_get', { sessionId: continued })).toMatchObject({ archived: 1 })
  // The view moves on to an empty chat that keeps the project of the archived one.
  expect([await questions(page), await page.innerText('#composer-workspace')]).toEqual([[], project])

  await view(page, second)
  // This draft has to go with its session. The input is checked to be empty once the view has
  // moved to `third`.
  await page.fill('#chat-input', 'unsent')
  await act(second, '×')
  await page.getByText('确定删除这条对话？').waitFor()
  await confirm()
  await until(() => questions(page)).toEqual(['third q1'])
  expect(await page.inputValue('#chat-input')).toBe('')
  expect(await ledger(page, 'memory.session_get', { sessionId: second })).toBeNull()

  await until(listed).toEqual(['third', 'first', 'loose'])
  await folder.locator('.history-folder').hover()
  await folder.locator('.history-folder-remove').click()
  // `third` and `first` are the two that count; `second` is deleted, and the archived session is
  // left out.
  await page.getByText('确定移除「project」及其下的 2 条对话？').waitFor()
  await confirm()
  await until(listed).toEqual(['loose'])
  await until(() => questions(page)).toEqual(['loose q1'])

  // In a chat's conversation others go on, and hear of what is written there: none opens by itself.
  const { id: ofChat } = await ledger(page, 'memory.session_create', { title: 'a chat' })
  const content = packMessageMeta('hi', { trigger: { kind: 'channel' } }, { role: 'user' })
  await ledger(page, 'memory.message_append', { sessionId: ofChat, role: 'user', content })
  // With `loose` gone, this conversation is the one row left. The view must still not move to it,
  // neither now nor after a reload.
  await act(loose, '×')
  await confirm()
  await until(listed).toEqual(['a chat'])
  expect(await viewedSession(page)).not.toBe(ofChat)
  await reload(page)
  expect(await viewedSession(page)).not.toBe(ofChat)
})

test('two sessions run at once, each with its own answer and draft', async () => {
  // These hold the ends of the two answers, so the test decides which session finishes first.
  const ends = { alpha: Promise.withResolvers<void>(), beta: Promise.withResolvers<void>() }
  const { page } = await startDesktop((request) => {
    // The request carries the conversation, so the question in it tells which session is asking.
    const name = textOfRequest(request).includes('ask-alpha') ? 'alpha' : 'beta'
    // The text is sent at once but the reply stays open, which keeps the answer loading in the
    // window.
    return { text: `${name} says`, holdEnd: ends[name].promise }
  })
  const streams = (text: string) => page.locator('.msg.assistant.loading', { hasText: text }).waitFor()
  const replies = () => page.locator('#chat-list .msg.assistant').count()
  await started(page)
  const alpha = await viewedSession(page)
  await send(page, 'ask-alpha')
  await streams('alpha says')
  await page.fill('#chat-input', 'draft of alpha')

  // A chat without a message has no row to come back by, so the next new one brings what was typed there.
  await newChat(page)
  expect(await page.inputValue('#chat-input')).toBe('')
  await page.fill('#chat-input', 'a first thought')
  await view(page, alpha)
  const beta = await newChat(page)
  await until(() => page.inputValue('#chat-input')).toBe('a first thought')
  await send(page, 'ask-beta')
  await streams('beta says')
  await until(() => page.locator('.history-row.thinking').count()).toBe(2)
  // `beta` is in view, so the row of `alpha` has to say that it is running in the background.
  expect(await rowOf(page, alpha).getByRole('status').getAttribute('title')).toBe('后台运行中')

  await view(page, alpha)
  // Coming back in the middle of a run has to show what has been streamed so far, together with
  // the draft.
  await streams('alpha says')
  expect([await questions(page), await page.inputValue('#chat-input')]).toEqual([['ask-alpha'], 'draft of alpha'])

  ends.beta.resolve()
  // The count falls when `beta` has ended, so the check that follows cannot pass merely by coming
  // too early.
  await until(() => page.locator('.history-row.thinking').count()).toBe(1)
  expect(await page.innerText('#chat-list')).not.toContain('beta')
  ends.alpha.resolve()
  await answered(page, 'alpha says')
  // The session was left and reopened during the run, and the answer must still stand there once,
  // not twice.
  expect(await replies()).toBe(1)

  await view(page, beta)
  await answered(page, 'beta says')
  expect([await questions(page), await replies()]).toEqual([['ask-beta'], 1])
  await view(page, alpha)
  await answered(page, 'alpha says')
})

test('a long session is paged back to its start, and of quick switches the last one wins', async () => {
  const { page, model } = await startDesktop([{ text: 'The very first.' }])
  await started(page)
  const long = await seedSession(page, 'long', { turns: 80 })
  const other = await seedSession(page, 'other')
  const short = await seedSession(page, 'short')
  await reload(page)
  expect(await page.locator('.chat-history-edge').count()).toBe(0)

  // The three clicks happen in one script, so no load can finish between them. The order matters:
  // `long` is clicked last and has to be the one shown.
  await page.evaluate(`for (const id of ${JSON.stringify([other, short, long])})
    document.querySelector('[data-session-id="' + id + '"] .history-item-main').click()`)
  // A page holds 32 messages. At two messages a turn that makes 16 turns, which are q65 to q80 of
  // 80.
  await until(async () => (await questions(page)).join()).toMatch(/^long q65,.*,long q80$/)

  await page.locator('#chat-list').hover()
  // Older messages are added above and push the top away again, so the wheel is turned anew on
  // every try until the edge reports the start.
  await until(async () => {
    await page.mouse.wheel(0, -5000)
    return page.innerText('.chat-history-edge')
  }).toBe('已到会话开头')
  // Comparing the full list shows that the pages join without gaps or repeats.
  expect(await questions(page)).toEqual(Array.from({ length: 80 }, (_, at) => `long q${at + 1}`))

  await view(page, short)
  await view(page, long)
  // The pages loaded earlier are not kept: on return the view starts again with the last 16 turns.
  expect([(await questions(page)).length, await page.innerText('.chat-history-edge')]).toEqual([16, '加载更早'])
  // The session is already in view, and clicking its row again must not change how many turns are
  // shown.
  await view(page, long)
  await until(async () => (await questions(page)).length).toBe(16)

  await send(page, 'what did I ask first?')
  // The view holds q65 and later, so finding q1 in the request shows that the model is not limited
  // to the loaded page. The text is JSON, hence the escaped line break.
  expect(textOfRequest(await model.received(1)), 'the model knows more than is shown').toContain('[user] long q1\\n')
  await answered(page, 'The very first.')
})

test('withdrawing a turn restores its files and its text, also after a restart', async () => {
  const write = (filePath: string) => ({ name: 'fs_write_file', args: { filePath, content: 'new' } })
  const read = { name: 'fs_read_file', args: { filePath: 'old.txt' } }
  // The first three replies make up the turn that changes the old file, and the last two the turn
  // that creates a new one.
  const app = await startDesktop([
    { toolCalls: [read] },
    { toolCalls: [write('old.txt')] },
    { text: '改好了' },
    { toolCalls: [write('made.txt')] },
    { text: '建好了' },
  ])
  const [old, made] = ['old.txt', 'made.txt'].map((name) => join(app.project, name)) as [string, string]
  writeFileSync(old, 'old')
  await started(app.page)
  const sessionId = await seedSession(app.page, 'files', { workspacePath: app.project })
  await reload(app.page)
  // Takes back the last turn. Each of the two turns wrote one file, so the notice names one file
  // both times.
  async function withdraw() {
    await app.page.locator('.msg-turn').last().hover()
    await app.page.locator('[data-action="withdraw"]').last().click()
    await app.page.getByText('已恢复 1 个文件').waitFor()
  }

  await send(app.page, '改文件')
  await answered(app.page, '改好了')
  await send(app.page, '建文件')
  await answered(app.page, '建好了')
  expect([readFileSync(old, 'utf8'), existsSync(made)]).toEqual(['new', true])

  await withdraw()
  // `made.txt` did not exist before the withdrawn turn, so restoring it means removing it.
  // `old.txt` belongs to the earlier turn and keeps its new content.
  expect([readFileSync(old, 'utf8'), existsSync(made)]).toEqual(['new', false])
  await until(async () => [await questions(app.page), await app.page.inputValue('#chat-input')]).toEqual([
    ['files q1', '改文件'],
    '建文件',
  ])

  await app.restart()
  // Waits for the stored turn to be on screen again, since the buttons belong to its messages.
  await answered(app.page, '改好了')
  await withdraw()
  expect(readFileSync(old, 'utf8')).toBe('old')
  // What remains is the seeded turn with its question and answer.
  await until(() => ledger(app.page, 'memory.messages_recent', { sessionId })).toHaveLength(2)
})

test('a folder is picked for the session, and a withdrawn turn gives its attachments back', async () => {
  const { page, project, home, model } = await startDesktop(() => ({ text: '看到了' }))
  await started(page)
  await page.click('#composer-workspace-trigger')
  await page.getByRole('menuitem', { name: '本地' }).click()
  // The dialog is the shell's, and out of the page's reach.
  const devtools = await page.context().newCDPSession(page)
  // The accessibility tree as text is how the test follows the dialog: the folder's name is there
  // while its parent is listed, and gone once the path has been entered.
  const onScreen = async () => JSON.stringify(await devtools.send('Accessibility.getFullAXTree'))
  await until(onScreen).toContain('"project"')
  await page.keyboard.insertText(project)
  await page.keyboard.press('Enter')
  await until(onScreen).not.toContain('"project"')
  // Four steps lead from the path field to the button that confirms. The number depends on the
  // controls of the dialog and has to follow if they change.
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Enter']) await page.keyboard.press(key)
  await until(() => page.innerText('#composer-workspace')).toBe(project)

  writeFileSync(join(home, 'note.txt'), 'attached words')
  // The wait is set up before the click, or the event could be missed.
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btn-upload-file')
  await (await chooser).setFiles(join(home, 'note.txt'))
  await page.waitForSelector('.attachment-name')
  await send(page, '看附件')
  await answered(page, '看到了')
  // After the reload the turn comes from storage, so the withdrawal below cannot lean on what the
  // window had in memory.
  await reload(page)
  expect(await page.innerText('#composer-workspace')).toBe(project)

  await page.hover('.msg-turn')
  await page.click('[data-action="withdraw"]')
  await until(() => page.locator('.attachment-name').allInnerTexts()).toEqual(['note.txt'])
  expect(await page.inputValue('#chat-input')).toBe('看附件')
  await page.press('#chat-input', 'Enter')
  // Sent again, the file's text must appear once. A second match would mean that the withdrawn
  // turn is still part of the conversation.
  expect(textOfRequest(await model.received(2)).match(/attached words/g)).toHaveLength(1)
})

test('a folder that is away keeps its session, files stay with theirs, and a session goes with all that it runs', async () => {
  const write = { name: 'fs_write_file', args: { filePath: 'a.txt', content: 'new' } }
  const serve = { name: 'host_exec', args: { command: 'sleep 4321', detached: true } }
  // The first two replies make one complete turn. The third never starts, which keeps the last run
  // open until the window drops it.
  const { page, project, home, model, processes } = await startDesktop([
    { toolCalls: [write, serve] },
    { text: '写好了' },
    { holdStart: new Promise(() => {}) },
  ])
  await started(page)
  const elsewhere = await seedSession(page, 'elsewhere', { workspacePath: project })
  const sessionId = await seedSession(page, 'drive', { workspacePath: project })
  const away = `${project}-away`
  // Renaming stands for a folder that is temporarily away, like one on a drive that is not
  // connected. It is renamed back further down.
  renameSync(project, away)
  await reload(page)
  await view(page, sessionId)
  await send(page, '写')
  await answered(page, `找不到工作空间文件夹 ${project}`)
  // The turn fails before the model is asked, and the missing folder is not created in its place.
  expect([existsSync(project), model.requests]).toEqual([false, []])
  renameSync(away, project)
  await send(page, '再写')
  await answered(page, '写好了')
  expect(readFileSync(join(project, 'a.txt'), 'utf8')).toBe('new')
  // The command line has to start with the command, which leaves out a shell that merely mentions
  // it.
  const servers = () => processes().filter(({ command }) => command.startsWith('sleep 4321'))
  expect(servers()).toHaveLength(1)

  // The files are chosen here, and copied while another session is in view.
  writeFileSync(join(home, 'note.txt'), 'attached words')
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btn-upload-file')
  // The chooser stays open while the view changes. Its files must land in the session where it was
  // opened, not in the one in view when they are set.
  const dialog = await chooser
  await view(page, elsewhere)
  await dialog.setFiles(join(home, 'note.txt'))
  const chips = () => page.locator('.attachment-name').allInnerTexts()
  await view(page, sessionId)
  await until(chips).toEqual(['note.txt'])
  await view(page, elsewhere)
  expect(await chips()).toEqual([])

  await view(page, sessionId)
  // Stores a checkpoint for the session, so that the end of the test can tell whether it is
  // removed too.
  await page.evaluate(`zolvia.agentCheckpointSave('plan', { sessionId: '${sessionId}', status: 'running' })`)
  await send(page, '慢慢来')
  const running = await model.received(3)
  await page.locator('.history-folder').first().hover()
  await page.locator('.history-folder-remove').first().click()
  await page.getByRole('button', { name: '确定' }).click()
  // The reply would never come, so this settles only if removing the folder cuts off the run.
  await running.hungUp
  await until(() => rowOf(page, sessionId).count()).toBe(0)
  expect(await ledger(page, 'memory.messages_recent', { sessionId })).toEqual([])
  // The detached process has outlived its turn, but it must not outlive its session.
  expect(servers()).toEqual([])
  expect(await page.evaluate('zolvia.agentCheckpointList()')).toEqual({ ok: true, items: [] })
})

test('a ledger that fails loses neither the view nor the list, and a retry goes on', async () => {
  const { page, userData } = await startDesktop()
  await started(page)
  const other = await seedSession(page, 'other')
  const long = await seedSession(page, 'long', { turns: 20 })
  await reload(page)
  await page.fill('#chat-input', 'draft')
  // A second connection to the ledger that the desktop is using. The path is searched for below
  // the user data, and the timeout makes a statement wait for a lock instead of failing at once.
  using store = new DatabaseSync(join(userData, globSync('**/ledger.sqlite', { cwd: userData })[0]!), {
    timeout: WAIT_LIMIT_MS,
  })
  // With the table renamed, reading messages fails while the rows stay intact, and renaming it
  // back ends the failure.
  store.exec('ALTER TABLE messages RENAME TO hidden')

  await view(page, other)
  await page.getByText('对话加载失败，请重试').waitFor()
  await page.getByText('列表刷新较慢，显示上次结果').waitFor()
  // The failed switch leaves the view on `long`, with its draft, its messages and its active row.
  expect([await viewedSession(page), await page.inputValue('#chat-input')]).toEqual([long, 'draft'])
  expect([(await questions(page)).at(-1), await page.innerText('.history-row.active .history-item-title')]).toEqual([
    'long q20',
    'long',
  ])

  // `long` has 20 turns and shows 16, so scrolling up asks for older ones. That read fails too,
  // and the edge offers a retry.
  await page.locator('#chat-list').hover()
  await until(async () => {
    await page.mouse.wheel(0, -5000)
    return page.innerText('.chat-history-edge')
  }).toBe('重新加载')

  await rowOf(page, other).hover()
  // Deleting has to fail as a whole: the session is opened again at the end and must still have
  // its question.
  await rowOf(page, other).getByText('×').click()
  await page.getByRole('button', { name: '确定' }).click()
  await page.locator('.agent-toast-error', { hasText: '删除对话失败' }).waitFor()
  store.exec('ALTER TABLE hidden RENAME TO messages')
  // The same edge now brings in the four turns that were missing, without a reload of the window.
  await page.click('.chat-history-edge-btn')
  await until(async () => (await questions(page)).length).toBe(20)

  await view(page, other)
  // The hint about an outdated list has to go by itself once the ledger answers again.
  await page.waitForSelector('.history-list-stale-hint', { state: 'detached' })
  expect(await questions(page)).toEqual(['other q1'])
})
