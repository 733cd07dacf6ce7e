// A chat channel in the real program: set up in the settings, written to by the service, and shown in the window.
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ChatBody, ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { BOT, encryptMedia, MEDIA_KEY, startWecomService, textFrom } from '../../fixtures/servers/wecom-service.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, send, textOfRequest, viewedSession } from '../sessions/session-steps.ts'
import { openSettings, textOf } from './settings-steps.ts'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

const call = (name: string, args: object): ScriptedAnswer => ({ toolCalls: [{ name, args }] })
/**
 * The path is relative, so the file lands in whatever workspace the session has at that moment.
 * The letters a to e later show where each write went.
 */
const write = (filePath: string) => call('fs_write_file', { filePath, content: 'written' })
const switchTo = (workspace: string) => call('session_set_workspace', { workspace })

test('a channel is set up, answers its chats in sessions and workspaces of their own, and comes back', async () => {
  const wecom = await startWecomService()
  // Both media come encrypted and under the same file name, which only the header gives. The path
  // decides the content: /picture is the image, anything else the text.
  const internet = await startInternet(({ pathname }, response) => {
    response.setHeader('Content-Disposition', 'attachment; filename="notes.txt"')
    response.end(encryptMedia(pathname === '/picture' ? Buffer.from(PNG, 'base64') : Buffer.from('the gist')))
  })
  // A queue shared by all chats and by the window's own turns. Each model request takes the first
  // entry, so a step must push exactly as many answers as it causes requests. An entry is a
  // function where the answer depends on what the request says.
  const script: (ScriptedAnswer | ((body: ChatBody) => ScriptedAnswer))[] = []
  const app = await startDesktop(
    ({ body }) => {
      const next = script.shift()!
      return typeof next === 'function' ? next(body) : next
    },
    { env: { ZOLVAR_WECOM_URL: wecom.url, http_proxy: internet.proxy } },
  )
  const { page } = app
  // The session in view at the start, kept to show later that the chats' turns do not switch the
  // window away from it.
  const shown = await viewedSession(page)
  let requests = 0
  // Sends one message under a new id and waits for the service to hold the answer to that id. The
  // answers are queued before the message goes out, since the model may be asked at once. A call
  // without answers is for messages that the program answers by itself; what it returns as asked
  // is then still an earlier request.
  async function chat(message: object, ...answers: typeof script) {
    const reqId = `r${++requests}`
    script.push(...answers)
    wecom.message(reqId, message)
    await until(() => wecom.answerTo(reqId)).toBeDefined()
    return { answer: wecom.answerTo(reqId), asked: textOfRequest(app.model.requests.at(-1)!) }
  }

  await openSettings(page, 'channels')
  await page.click('#channels-add')
  // Both clicks happen in one script, so the new form opens while the test of the old one may
  // still be running. Its result must not appear in the new form.
  await page.evaluate(() => {
    for (const button of ['test', 'add']) document.getElementById(`channels-${button}`)!.click()
  })
  await page.waitForSelector('#channels-test:not([aria-busy])')
  expect(await page.innerText('#channels-editor-hint'), 'the test was for the form before').toBe('')
  // A name with 160 letters and no place to break, which the later check for sideways overflow
  // relies on.
  await page.fill('#channels-name', `研发群-${'unbroken'.repeat(20)}`)
  await page.fill('#channels-bot-id', BOT.botId)
  await page.fill('#channels-workspace', app.project)
  for (const [secret, button, words] of [
    ['', 'save', 'Secret 必填'],
    ['wrong', 'test', '连接失败：refused ***'],
    [BOT.secret, 'test', '连接成功，凭据可用'],
  ] as const) {
    await page.fill('#channels-secret', secret)
    await page.click(`#channels-${button}`)
    await textOf(page, '#channels-editor-hint').toBe(words)
  }
  await page.press('#channels-secret', 'Enter')
  // Two tests with a secret, one refused and one accepted, and the link of the saved channel make
  // 3. The form without a secret was stopped before it reached the service.
  await until(() => wecom.sent('aibot_subscribe').length).toBe(3)

  // A picture is seen, a file is read, and the answer streams.
  const streamed = Promise.withResolvers<void>()
  // Used here to listen: it accepts everything with 0 and notes when the partial text arrives.
  wecom.errcodeFor = ({ body }) => {
    if (body?.stream?.content === 'It says') streamed.resolve()
    return 0
  }
  const media = ['image', 'file'].map((kind) => ({
    msgtype: kind,
    [kind]: { url: `http://media.example/${kind === 'image' ? 'picture' : 'file'}`, aeskey: MEDIA_KEY },
  }))
  // The name under which the program stores the attachment is not known beforehand, so the first
  // answer picks the path out of the request and reads that file. The second request then holds
  // both the image and the text of the file.
  const first = await chat(
    { from: { userid: 'ann' }, msgtype: 'mixed', mixed: { msg_item: [textFrom('', 'look at these'), ...media] } },
    ({ messages }) =>
      call('fs_read_file', { filePath: /\[附件\] (\S+notes\.txt)/.exec(JSON.stringify(messages))?.[1] }),
    { text: 'It says', holdEnd: streamed.promise },
  )
  expect(first.answer).toBe('It says')
  expect(first.asked).toContain(`data:image/png;base64,${PNG}`)
  expect(first.asked).toContain('the gist')

  // Another person has another session, and moves only to projects that this machine knows.
  const other = join(app.home, 'other-project')
  mkdirSync(other)
  // A session with a message in it makes the folder a project that the program knows. Nothing of
  // the kind exists for /etc, so that move is refused below.
  await page.evaluate(`(async () => {
    const call = async (method, params) => (await zolvia.gatewayRpc({ method, params })).data
    const { id } = await call('memory.session_create', { workspacePath: ${JSON.stringify(other)} })
    await call('memory.message_append', { sessionId: id, role: 'user', content: 'earlier work' })
  })()`)
  // The move to /etc fails, so a is written in the channel's workspace. OTHER finds other-project
  // despite the capitals and the missing rest of the name, and b is written there.
  const second = await chat(textFrom('bob', 'move'), switchTo('/etc'), write('a'), switchTo('OTHER'), write('b'), {
    text: 'moved',
  })
  expect(second.asked).toContain('找不到工作空间「/etc」')
  expect(second.asked).not.toContain('look at these')

  // Editing leaves the link and the stored secret alone.
  await page.click('#channels-refresh')
  await textOf(page, '.channel-row').toMatch(/在线.*2 个会话/s)
  await page.click('.channel-row [data-edit]')
  await page.click('#channels-test')
  await textOf(page, '#channels-editor-hint').toContain('该频道当前在线')
  await page.click('#channels-push-channel button')
  // Equal widths mean that nothing sticks out sideways, neither on the page nor in the open menu,
  // in spite of the long name.
  for (const box of ['.settings-pages:visible', '#channels-push-channel-menu'])
    expect(await page.locator(box).evaluate((element) => element.scrollWidth - element.clientWidth)).toBe(0)
  await page.keyboard.press('Escape')
  await page.fill('#channels-workspace', '')
  await page.click('#channels-save')
  await textOf(page, '.channel-row').toContain('默认工作空间')
  // Bob has moved by himself, so the channel's new default does not touch him: c still goes to the
  // other project, and d to the default only after he switches. Ann never moved and follows the
  // channel, so e goes to the default.
  await chat(textFrom('bob', 'back'), write('c'), switchTo('Default'), write('d'), { text: 'back' })
  await chat(textFrom('ann', 'and I'), write('e'), { text: 'too' })
  const filesIn = (folder: string) => [...'abcde'].filter((name) => existsSync(join(folder, name))).join('')
  expect([app.project, other, app.workspace].map(filesIn)).toEqual(['a', 'bc', 'de'])

  // A project that is gone holds nobody: from the chat it could not be left.
  await chat(textFrom('bob', 'there again'), switchTo('OTHER'), { text: 'there' })
  // With the folder gone, the next message gets a notice in place of a turn, for which no model
  // answer is queued. The message after that is handled normally in the default workspace.
  rmSync(other, { recursive: true })
  expect((await chat(textFrom('bob', 'and now?'))).answer).toContain('已切回频道的默认工作空间')
  expect((await chat(textFrom('bob', 'and now?'), { text: 'here' })).answer).toBe('here')
  // Sets the workspace through the window's bridge and not through the form. It takes the first
  // channel of the list, which is the only one here.
  const setDefault = (workspacePath: string) =>
    page.evaluate(`zolvia.channelsList().then(({ channels: [{ id }] }) =>
      zolvia.channelsUpdate({ id, workspacePath: ${JSON.stringify(workspacePath)} }))`)
  // When the default itself is the missing folder there is nothing to fall back to, so the message
  // fails until the default is changed again.
  await setDefault(other)
  expect((await chat(textFrom('bob', 'and now?'))).answer).toContain('处理失败')
  await setDefault('')
  // Still the 3 from the setup: no edit of the name, workspace or default has linked the channel
  // anew.
  expect(wecom.sent('aibot_subscribe')).toHaveLength(3)

  await page.click('#channels-push-channel button')
  await page.getByRole('option', { name: '研发群' }).click()
  await page.fill('#channels-push-target', 'single:ann')
  await page.press('#channels-push-target', 'Enter')
  await textOf(page, '#channels-push-hint').toBe('已推送（服务端已受理）')
  // One row each for Ann and Bob; the push to Ann has added no third.
  await until(() => page.locator('.history-row', { hasText: '[企业微信] 研发群' }).count()).toBe(2)
  expect([await viewedSession(page), await page.locator('#chat-list .msg').count()]).toEqual([shown, 0])

  // The window shows a chat's turn like its own: whose wish a question is, the mark, the queue and the stop button.
  await page.keyboard.press('Escape')
  await page.evaluate(`zolvia.setPermissions({ sandboxMode: 'read-only' })`)
  const photos = join(app.home, 'photos')
  mkdirSync(photos)
  // Keeps Eve's turn running after its text has appeared, so that the window can open it and queue
  // a message behind it.
  const turn = Promise.withResolvers<void>()
  script.push(call('host_exec', { command: `rm -rf ${photos}` }), { text: 'kept them', holdEnd: turn.promise })
  // Sent without the chat helper, which would wait for an answer that cannot come before the card
  // is decided.
  wecom.message('delete', textFrom('eve', 'delete the photos'))
  const card = page.getByRole('alertdialog', { name: /^Agent 想执行一次/ })
  expect(await card.innerText()).toMatch(/由聊天频道「研发群-.*」里的 eve 发起.*rm -rf \S+photos.*允许这一次/s)
  await card.getByRole('button', { name: '拒绝' }).click()
  // The running session is found by its mark. Its folder is opened first, as the row is clicked
  // inside it.
  const folder = page.locator('.history-folder-group:has(.history-row.thinking)')
  await folder.locator('.history-folder-toggle').click()
  await folder.locator('.history-row.thinking .history-item-main').click()
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("kept them")')
  await send(page, 'and from here?')
  await page.locator('.composer-queue-item', { hasText: 'and from here?' }).waitFor()
  // These answers must be in the queue before the turn is released, because the queued message
  // starts as soon as the turn ends.
  script.push(call('host_exec', { command: `touch ${photos}/mine` }), { text: 'now you' })
  turn.resolve()
  await card.getByRole('button', { name: '允许' }).click()
  await answered(page, 'now you')
  expect(textOfRequest(app.model.requests.at(-1)!)).toContain('聊天里的人看不到')
  // The chat got only the answer to its own message, not the one that the user's message brought
  // about in the same session.
  expect(wecom.answerTo('delete')).toBe('kept them')
  // What the user allows himself, the chat's people are asked about all the same.
  script.push(call('host_exec', { command: `rm -rf ${photos}` }), { text: 'still there' })
  wecom.message('delete again', textFrom('eve', 'delete the photos'))
  await card.getByRole('button', { name: '拒绝' }).click()
  await until(() => wecom.answerTo('delete again')).toBe('still there')
  // The file exists because the user's own command was allowed and ran, and because both attempts
  // to delete the folder were refused.
  expect(existsSync(join(photos, 'mine'))).toBe(true)
  // It works where the channel does by now, and says so.
  await setDefault(app.project)
  await chat(textFrom('eve', 'where are you?'), { text: 'there' })
  await textOf(page, '#composer-workspace').toBe(app.project)
  await textOf(page, '.history-row.active').toContain('[企业微信]') // also after what the user has written there
  // This answer never ends by itself, so only the stop button can finish the turn.
  script.push({ text: 'on and on', holdEnd: new Promise(() => {}) })
  wecom.message('long', textFrom('eve', 'tell me more'))
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("on and on")')
  await page.click('#composer-send-btn')
  await until(() => wecom.answerTo('long')).toBe('（频道任务已中止）')

  // In a group, each says "I". Nobody there can open a file, and what they send is not kept for ever.
  const inGroup = (userid: string, words: string) => ({ chatid: 'team', ...textFrom(userid, words) })
  await chat(inGroup('ann', 'I take Friday'), { text: 'noted' })
  expect((await chat(inGroup('bob', 'and I Saturday'), { text: 'noted' })).asked).toMatch(
    /「撤回」按钮退不回.*ann：I take Friday.*bob：and I Saturday.*「研发群-.*」里的 bob.*收不到文件和图片/s,
  )

  // A quit closes the stream of a running turn; after the start the conversation goes on.
  script.push({ holdStart: new Promise(() => {}) })
  wecom.message('cut', textFrom('ann', 'never answered'))
  // An empty queue means that the model has been asked, so the restart falls in the middle of a
  // turn.
  await until(() => script.length).toBe(0)
  await app.restart()
  expect(wecom.answerTo('cut')).toBe('（频道任务已中止）')
  // The restarted program links the channel by itself, once. Messages wait for that link.
  await until(() => wecom.sent('aibot_subscribe').length).toBe(4)
  // Ann's session is the one from the first chat: it still has her first message, followed by the
  // note about the turn that was cut off.
  expect((await chat(textFrom('ann', 'again'), { text: 'here' })).asked).toMatch(/look at these.*频道任务已中止/)

  expect(readFileSync(join(app.userData, 'channels.json'), 'utf8')).toContain(BOT.botId)
  // The search ends with an error status when it finds no match, and execFileSync turns that into
  // an exception. Throwing is thus the expected result: the secret stands in no file as plain
  // text. Devices, pipes and sockets are skipped, since reading them could block.
  expect(() => execFileSync('grep', ['-rqa', '-D', 'skip', BOT.secret, app.home])).toThrow()
  await openSettings(app.page, 'channels')
  await app.page.click('.channel-row [data-delete]')
  await app.page.keyboard.press('Enter') // one too many cancels
  await app.page.click('.channel-row [data-delete]')
  await app.page.click('.question [data-answer=ok]')
  await textOf(app.page, '#channels-list').toContain('还没有频道')
  await until(wecom.isSubscribed).toBe(false)
})
