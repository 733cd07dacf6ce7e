// Turns in the real window that are refused, overtaken, given up or left without a core.
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startModelService } from '../../fixtures/agent/model-service.ts'
import { shownTexts, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { ledger, seedSession } from '../../fixtures/desktop/window-ledger.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { until } from '../../fixtures/waiting.ts'
import { workIn } from '../panes/pane-steps.ts'
import {
  answered,
  questions,
  reload,
  send,
  started,
  textOfRequest,
  view,
  viewedSession,
} from '../sessions/session-steps.ts'
import { answers, call, NEVER, replies, stored, toasts, writes } from './turn-steps.ts'

test('a turn that the reviewer refuses is stored as blocked, and a stop during the review leaves the answer', async () => {
  const verdict = { accepted: false, reason: '文件内容不对', missing: ['第二行'], nextAction: '补上' }
  // The first review refuses; the second never begins to answer, so the second turn stays in
  // review until it is stopped.
  const reviewer = await startModelService([{ text: JSON.stringify(verdict) }, { holdStart: NEVER }])
  onTestFinished(reviewer.close)
  const { page } = await startDesktop(
    [writes('a.txt'), { text: 'All done.' }, writes('b.txt'), { text: 'The whole answer.' }],
    {
      settings: { reviewerEnabled: true, reviewerModel: 'judge', reviewerBaseUrl: reviewer.baseUrl },
    },
  )
  await send(page, 'write two lines')
  await answered(page, '文件内容不对')
  expect(textOfRequest(await reviewer.received(1))).toContain('write two lines')
  // The refused answer stays in the reply, with the note below it. The `s` flag lets the dots
  // cross the line breaks between them.
  expect(await answers(page)).toEqual([expect.stringMatching(/^All done\..*完成验收.*文件内容不对/s)])
  expect(await stored(page)).toMatchObject({ status: 'blocked', tools: [{ name: 'fs_write_file' }] })

  await send(page, 'once more')
  // By now the model has given its whole answer. Without this wait the stop could hit the answer
  // itself, which is another case.
  await reviewer.received(2)
  await page.click('#composer-send-btn.stopping')
  // The turn counts as completed and not as stopped, because only the review was cut off.
  await until(() => stored(page)).toMatchObject({ status: 'completed', tools: [{ name: 'fs_write_file' }] })
  expect((await stored(page)).texts.at(-1)).toBe('The whole answer.')
  expect((await answers(page)).at(-1)).toBe('The whole answer.')
})

/** A git that stands still while it is held, as in a repository of many files on a slow disk. */
function slowGit() {
  // The directory goes first on the PATH, so a program that looks up `git` there finds this
  // script. It passes on to the real one by its full path, since the bare name would find the
  // script again.
  const programs = tempDir()
  const held = join(programs, 'held')
  const script = `#!/bin/sh\nwhile [ -e '${held}' ]; do sleep 0.1; done\nexec /usr/bin/git "$@"\n`
  writeFileSync(join(programs, 'git'), script, { mode: 0o755 })
  return {
    env: { PATH: `${programs}:${process.env.PATH}` },
    // The mere existence of the file is the switch. It holds a git that starts from now on, not
    // one that has already got past the loop.
    hold: () => writeFileSync(held, ''),
    release: () => rmSync(held),
  }
}

/**
 * Overwrites the committed 'old' with 'x', so that git has a change to report after the turn.
 */
const command = { toolCalls: [{ name: 'host_exec', args: { command: 'echo x > a.txt' } }] }

async function workInRepo(page: Page) {
  await page.evaluate(() => zolvia.setPermissions({ sandboxMode: 'danger-full-access' }))
  await workIn(page, gitRepo({ 'a.txt': 'old' }, tempDir()).root)
}

// The program is killed three times: while the answer still streams, while the reviewer is silent,
// and while git stands still after an accepted answer. The first two leave a partial reply to
// recover, the third an answer already stored.
test('an answer that was read outlasts the end of the program, though it, its check or the look at its files went on', async () => {
  const git = slowGit()
  // The first turn never gets as far as a review, so these two belong to the second and third
  // turns.
  const reviewer = await startModelService([{ holdStart: NEVER }, { text: '{"accepted":true}' }])
  onTestFinished(reviewer.close)
  // Trimmed because the stored partial reply is compared with it exactly: 60 times 18 characters,
  // less the last space.
  const story = 'He had seen much. '.repeat(60).trim()
  const script = [
    { text: story, holdEnd: NEVER },
    ...[writes('b.txt'), { text: 'The first answer.' }],
    ...[command, { text: 'The second answer.' }],
  ]
  const answerInTurn = () => {
    const answer = script.shift()!
    // Git is held when the last answer is handed out. The command before it has run by then, so
    // only the look at the files after the answer gets stuck.
    if (!script.length) git.hold()
    return answer
  }
  const settings = { reviewerEnabled: true, reviewerModel: 'judge', reviewerBaseUrl: reviewer.baseUrl }
  const app = await startDesktop(answerInTurn, { env: git.env, settings })
  await workInRepo(app.page)
  const endOnceKept = async (partialReply: string) => {
    // The kill has to wait for this checkpoint, as the text on the screen may be ahead of what is
    // stored.
    await until(async () => (await stored(app.page)).run?.stateSnapshot).toMatchObject({ partialReply })
    await app.kill()
    await app.restart()
    // This note is added by the recovery after the restart, so once it is there the reply is the
    // recovered one.
    await until(async () => (await answers(app.page)).at(-1)).toMatch(/上一轮没有收尾/)
    expect((await answers(app.page)).at(-1)?.startsWith(partialReply)).toBe(true)
  }

  await send(app.page, 'tell a story')
  await endOnceKept(story)

  await send(app.page, 'look')
  await reviewer.received(1)
  // The answer is on the screen while its review still hangs.
  await until(async () => (await answers(app.page)).at(-1)).toBe('The first answer.')
  await endOnceKept('The first answer.')

  await send(app.page, 'again')
  await until(async () => (await stored(app.page)).texts.at(-1)).toBe('The second answer.')
  await app.kill()
  // Let go only after the kill, so that the look at the files cannot finish before the program
  // ends.
  git.release()
  await app.restart()
  // Compared as a whole: this answer was stored before the kill, so it carries no note of an
  // unfinished turn.
  await until(async () => (await answers(app.page)).at(-1)).toBe('The second answer.')
})

test('what was sent is a draft again when the program ends before it is stored', async () => {
  const git = slowGit()
  // The dropped stream pauses the first turn, which leaves the row that offers to go on.
  const app = await startDesktop([command, { text: 'half', drop: true }], { env: git.env })
  await workInRepo(app.page)
  await send(app.page, 'first')
  await app.page.waitForSelector('.msg-continue-row')
  git.hold() // the paused turn is closed before the next begins
  await send(app.page, 'a long letter')
  // The empty box shows that the message was taken. Had the kill come earlier, the text would
  // simply have stayed a draft.
  await until(() => app.page.inputValue('#chat-input')).toBe('')
  await app.kill()
  git.release()
  await app.restart()
  await until(() => app.page.inputValue('#chat-input')).toBe('a long letter')
  // The letter is only in the box and not also among the questions, so sending it again does not
  // double it.
  await until(() => questions(app.page)).toEqual(['first'])
})

test('a second message in the same instant is queued, and a stop in that instant is not lost', async () => {
  const { page } = await startDesktop([{ text: 'One.' }, { text: 'Two.' }])
  const submit = (text: string) => `input.value = '${text}'; input.form.requestSubmit();`
  // All steps run as one script inside the page, so the window gets no chance to redraw or to
  // handle a reply between them. Separate Playwright calls would leave such gaps.
  const atOnce = (steps: string) => page.evaluate(`{ const input = document.getElementById('chat-input'); ${steps} }`)

  await atOnce(submit('first') + submit('second'))
  await answered(page, 'Two.')
  // The button that sends is also the one that stops, so this click comes when the turn has barely
  // begun.
  await atOnce(`${submit('third')} document.getElementById('composer-send-btn').click()`)
  // 'second' waited for 'One.' before its own turn. 'third' has only the note of the stop, and the
  // script holds no answer for it.
  await until(() => stored(page)).toMatchObject({ texts: ['first', 'One.', 'second', 'Two.', 'third', '已停止生成。'] })
})

test('a run that a newer one of its session takes over ends as stopped, with what it has said', async () => {
  const { page, model } = await startDesktop([{ text: 'half', holdEnd: NEVER }, { text: 'Newer.' }, { text: 'Again.' }])
  await send(page, 'older')
  await until(() => answers(page)).toEqual(['half'])

  // Started through the bridge and not the composer, which would have queued the message behind
  // the running turn.
  const newer = {
    sessionId: await viewedSession(page),
    startParams: { messages: [{ role: 'user', content: 'newer' }] },
  }
  expect(await page.evaluate(`zolvia.agentRustLoopRun(${JSON.stringify(newer)})`)).toMatchObject({ content: 'Newer.' })
  // The first request is the older run's, and its stream never ends by itself. That the connection
  // closes shows that the run was really given up.
  await (await model.received(1)).hungUp
  // The newer run leaves no question or answer of its own in the window's record.
  await until(() => stored(page)).toMatchObject({ status: 'stopped', texts: ['older', 'half\n\n已停止生成。'] })

  await send(page, 'once more')
  await answered(page, 'Again.')
  expect(await answers(page)).toEqual(['half\n\n已停止生成。', 'Again.'])
})

test('another message after a loss of the network, or a reload, keeps what the paused turn has said and done', async () => {
  // Each use takes two requests: one that writes the file, and one whose stream breaks off after
  // 'half'.
  const lost = [writes('a.txt'), { text: 'half', drop: true }]
  const { page, model } = await startDesktop([...lost, { text: 'Very well.' }, ...lost])
  await send(page, 'write')
  await page.waitForSelector('.msg-continue-row')
  await send(page, 'something else')
  await answered(page, 'Very well.')

  // The partial text comes first, then the note of the stop, then the list of tools used, which
  // tells the next turn what has already been done.
  const whatWasDone = expect.stringMatching(/^half\n\n已停止生成。.*fs_write_file：a\.txt/s)
  expect((await stored(page)).texts).toEqual(['write', whatWasDone, 'something else', 'Very well.'])
  // The third request is the first one for the new message, after the two of the paused turn. The
  // model thus reads the same text as the ledger holds.
  expect(model.requests[2]?.body.messages[2]).toMatchObject({ role: 'assistant', content: whatWasDone })

  await send(page, 'write again')
  await page.waitForSelector('.msg-continue-row')
  await reload(page)
  // A reload leaves another note than a new message does, but the text and the list of tools are
  // kept just the same.
  await until(async () => (await stored(page)).texts.at(-1)).toMatch(/^half\n\n上一轮没有收尾.*fs_write_file：a\.txt/s)
})

test('what was read before a loss of the network outlasts a stop of what goes on, and makes way for the whole answer', async () => {
  const story = 'He had seen much. '.repeat(60)
  const lost = { text: story, drop: true }
  const { page, model } = await startDesktop([lost, { holdStart: NEVER }, lost, { text: `${story}The end.` }])
  const goOn = async (question: string) => {
    await send(page, question)
    await page.waitForSelector('.msg-continue-row')
    // Enter with nothing typed goes on with the paused turn instead of sending a message.
    await page.press('#chat-input', 'Enter')
  }
  await goOn('tell a story')
  // The second request is the continuation. Stopping before it arrives would test the pause and
  // not what follows it.
  await model.received(2)
  await page.click('#composer-send-btn.stopping')
  // The continuation said nothing, so the note of the stop leads and the text read earlier stands
  // below it.
  await until(async () => (await stored(page)).texts.at(-1)).toMatch(/^已停止生成。.*He had seen much\.$/s)

  await goOn('again')
  await answered(page, 'The end.')
  // The exact match shows that the story is there once: the full answer replaces the partial text
  // and is not appended to it.
  await until(async () => (await stored(page)).texts.at(-1)).toBe(`${story}The end.`)
})

test('a handoff is told in every turn, and the end of a background job until a model has answered', async () => {
  const build = { name: 'host_exec', args: { command: 'echo built', detached: true } }
  const refused = { status: 400, body: { error: { message: 'bad key' } } }
  // The six requests are, in order: 'go on' refused, 'again' with its tool call and then its
  // answer, 'and?' refused, 'and now?', and 'later'.
  const script = [
    refused,
    { toolCalls: [build] },
    { text: 'Started.' },
    refused,
    { text: 'Built.' },
    { text: 'Later.' },
  ]
  const app = await startDesktop(script)
  const from = await seedSession(app.page, 'lamp')
  await ledger(app.page, 'memory.handoff_save', { sessionId: from, title: 'lamp', payload: 'wick chosen' })
  await reload(app.page)
  await view(app.page, from)
  await app.page.click('#chat-new')
  await app.page.click('[data-history-new=continue]')
  await until(() => toasts(app.page)).toContain('已接手「lamp」')
  // No row leads back to a new chat that was left before its first message.
  await view(app.page, from)
  await app.page.click('#chat-new')
  await app.page.click('[data-history-new=continue]')
  await until(() => viewedSession(app.page)).not.toBe(from)
  // With the source session gone, the new chat must still have the handoff. The reload shows that
  // this also holds before its first message.
  await ledger(app.page, 'memory.session_delete', { sessionId: from })
  await reload(app.page)
  await send(app.page, 'go on')
  await answered(app.page, '调用失败')

  await app.restart()
  await started(app.page)
  // The number is the turn's last request, counted from the start of the test; 'again' takes two,
  // so it ends at 3.
  for (const [question, answer, request] of [
    ['again', 'Started.', 3],
    ['and?', '调用失败', 4],
    ['and now?', 'Built.', 5],
    ['later', 'Later.', 6],
  ] as const) {
    await send(app.page, question)
    await app.model.received(request) // the failure before looks the same
    await answered(app.page, answer)
  }
  const requestsWith = (text: string) =>
    app.model.requests.map((request) => Number(textOfRequest(request).includes(text)))
  expect(requestsWith('wick chosen')).toEqual([1, 1, 1, 1, 1, 1])
  // The job's end is first told in request 4, which is refused, so request 5 tells it again. That
  // one is answered, and request 6 leaves it out.
  expect(requestsWith('后台任务已结束')).toEqual([0, 0, 0, 1, 1, 0])
})

test('a picture for a model that cannot see fails the turn by name, and comes back with a withdrawal', async () => {
  const { page, model, home } = await startDesktop()
  const picture = join(home, 'dot.png')
  writeFileSync(picture, await page.screenshot({ clip: { x: 0, y: 0, width: 16, height: 16 } }))
  // The wait begins before the click, as the event could otherwise pass unseen.
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btn-upload-file')
  await (await chooser).setFiles(picture)
  await page.waitForSelector('.attachment-name')
  await send(page, 'what is this?')

  await until(() => answers(page)).toEqual([expect.stringMatching(/^调用失败：当前模型「scripted」不支持识图/)])
  await until(() => stored(page)).toMatchObject({ status: 'failed' })
  // The turn fails before any request goes out, so the picture never reaches the model.
  expect(model.requests).toEqual([])
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  await until(() => page.locator('.attachment-name').allTextContents()).toEqual(['dot.png'])
})

test('who takes back the start of a job is asked whether it ends, and earlier jobs go on', async () => {
  // Sleeps of ten minutes outlast the test, and the different lengths tell the two jobs apart.
  const starts = (command: string) => ({ toolCalls: [{ name: 'host_exec', args: { command, detached: true } }] })
  const { page } = await startDesktop([starts('sleep 601'), { text: 'One.' }, starts('sleep 602'), { text: 'Two.' }])
  await page.evaluate(() => zolvia.setPermissions({ sandboxMode: 'danger-full-access' }))
  for (const answer of ['One.', 'Two.']) {
    await send(page, 'start')
    await answered(page, answer)
  }
  const sessionId = await viewedSession(page)
  const running = async () =>
    (await call(page, 'host.proc_list', { sessionId })).processes.map(({ command }) => command).sort()
  expect(await running()).toEqual(['sleep 601', 'sleep 602'])

  await page.locator('.msg-turn').last().hover()
  await page.locator('[data-action=withdraw]').last().click()
  const question = page.locator('dialog[open] .question-text')
  await until(() => question.innerText()).toContain('sleep 602')
  // The question names only the job of the turn taken back, not the one that an earlier turn
  // started.
  expect(await question.innerText()).not.toContain('sleep 601')
  await page.click('dialog[open] [data-answer=ok]')
  await until(() => questions(page)).toEqual(['start'])
  // Agreeing ends 'sleep 602' alone.
  expect(await running()).toEqual(['sleep 601'])
})

test('a tool call that has failed can be run again through the bridge', async () => {
  const read = { name: 'fs_read_file', args: { filePath: 'late.txt' } }
  const { page, workspace } = await startDesktop([{ toolCalls: [read] }, { text: 'It is missing.' }])
  await send(page, 'read it')
  await answered(page, 'It is missing.')
  expect((await stored(page)).tools).toMatchObject([{ failed: true }])

  // The file appears only after the call has failed, so the same arguments can now succeed.
  writeFileSync(join(workspace, 'late.txt'), 'here at last')
  const request = JSON.stringify({ ...read, sessionId: await viewedSession(page) })
  // Searched as JSON, so the test does not depend on where in the result the text stands.
  expect(JSON.stringify(await page.evaluate(`zolvia.agentRetryTool(${request})`))).toContain('here at last')
})

test('a core that dies in mid-turn fails the turn, and the session goes on with a new one', async () => {
  const app = await startDesktop([writes('a.txt'), { text: 'half', holdEnd: NEVER }, { text: 'Back again.' }])
  const { page } = app
  await send(page, 'write')
  await until(() => answers(page)).toEqual(['half'])

  const core = app.processes().find(({ command }) => command.includes('serve-stdio'))
  // SIGKILL cannot be caught, so the core has no chance to store anything on its way out.
  process.kill(core!.pid, 'SIGKILL')
  await until(() => answers(page)).toEqual([expect.stringMatching(/^调用失败：zolvar-core 已退出/)])
  // With no core to write to, the failed answer exists only in the window for now.
  await until(() => toasts(page)).toContain('回答未能保存')
  expect(await replies(page).count()).toBe(1)
  await page.waitForSelector('#composer-send-btn:not(.stopping)')

  await until(() => shownTexts(app)).toContain('重新启动 zolvar-core')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // Reading the ledger fails until a core runs again; the catch turns that into one more try. At
  // first only the question is there.
  await until(() => stored(page).catch(() => null)).toMatchObject({ texts: ['write'] })
  await send(page, 'go on')
  await answered(page, 'Back again.')
  expect(await questions(page)).toEqual(['write', 'go on'])
  const failed = expect.stringMatching(/^调用失败：zolvar-core 已退出.*half.*fs_write_file：a\.txt/s)
  // The lost answer is written after all, and in its place before 'go on', not at the end.
  expect((await stored(page)).texts, 'with the answer that could not be saved').toEqual([
    ...['write', failed],
    ...['go on', 'Back again.'],
  ])
})
