/*
 * Drives the composer of the running desktop app against a scripted model service, and checks both
 * what the page shows and what the service received. The tests cover the choice of model, the
 * queue, attachments, input methods, parallel sessions and what survives a reload or a killed
 * browser. The answers hold their start or end on promises, so a test decides when a turn is over
 * and can act while it runs. Requests are counted from 1 in order of arrival, so a message sent
 * too early or twice shifts the later checks.
 */
import { randomBytes } from 'node:crypto'
import { globSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { ReceivedRequest } from '../../fixtures/agent/model-service.ts'
import { type Desktop, killIfThere, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { pageReady } from '../../fixtures/desktop/desktop-program.ts'
import { answered, newChat, view, viewedSession } from '../sessions/session-steps.ts'

/**
 * The same string serves as file content and as clipboard data, and is searched for in the
 * request, so this picture has to reach the model byte for byte.
 */
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

/**
 * The send button carries the class "stopping" while a turn runs, so its absence means that the
 * session is free.
 */
const idle = (page: Page) => page.locator('#composer-send-btn:not(.stopping)').waitFor()
/**
 * Gives back a poll, not a result: the caller has to await the matcher, which reads the texts anew
 * until they fit or time runs out.
 */
const texts = (page: Page, selector: string) => expect.poll(() => page.locator(selector).allTextContents())
const lastMessage = ({ body }: ReceivedRequest) => body.messages.at(-1)?.content

/** A new session shows a moment before it takes messages; until then Enter leaves the text where it is. */
async function submit(page: Page, text: string) {
  await page.fill('#chat-input', text)
  // Each try presses Enter again and then reads the box. Once the text has been taken the box is
  // empty and the polling ends, so no message goes out twice.
  const leftAfterEnter = () => page.press('#chat-input', 'Enter').then(() => page.inputValue('#chat-input'))
  await expect.poll(leftAfterEnter).toBe('')
}

/** The models need the address of the service, which is known only after the first start. */
async function useModels(app: Desktop, settings: (baseUrl: string) => object) {
  // The page has already started with other settings by now, so it must be reloaded before the new
  // ones count.
  app.configureModel(app.model.baseUrl, settings(app.model.baseUrl))
  await app.page.reload()
  await pageReady(app.page)
}

test('the picked model and level reach the request, stay with their session, and leave the keys alone', async () => {
  const app = await startDesktop(() => ({ text: 'done' }))
  // The keys of the supplier and of "paid" both begin with "sk-", and "free" has none. This lets
  // one search for "sk-" show whether a key has strayed into a request or into the browser's
  // storage.
  await useModels(app, (baseUrl) => ({
    modelSuppliers: [
      {
        id: 's',
        baseUrl,
        apiKey: 'sk-supplier',
        enabledModels: { quick: true, deep: true },
        thinkingSupportByModel: { deep: 'supported' },
      },
    ],
    customModels: [
      { id: 'paid', name: 'paid', baseUrl: 'http://127.0.0.1:1/v1', apiKey: 'sk-paid' },
      { id: 'free', name: 'free', baseUrl },
    ],
  }))
  const { page, model } = app
  const file = () => readFileSync(join(app.userData, 'model-settings.json'), 'utf8')
  // Nothing to set yet: the control for the thinking level shows up once a model that supports it
  // has been picked.
  expect(await page.isVisible('#composer-think-trigger')).toBe(false)

  // All by keyboard: Enter opens the model list, the arrows and Enter pick "deep", Tab goes on to
  // the level, and ArrowUp with Enter picks High.
  await page.press('#composer-model-trigger', 'Enter')
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter', 'Tab', 'Enter', 'ArrowUp', 'Enter'])
    await page.keyboard.press(key)
  await texts(page, '#composer-model-trigger-label, #composer-think-trigger-label').toEqual(['deep', 'High'])
  await submit(page, 'one')
  const first = await model.received(1)
  expect(first.body).toMatchObject({ model: 'deep', reasoning_effort: 'high' })
  expect(first.headers.authorization).toBe('Bearer sk-supplier')
  await idle(page)

  await page.click('#chat-new')
  // The new session must be in view before a model is picked, or the pick would go to the old one.
  await texts(page, '#chat-list .msg').toEqual([])
  await page.click('#composer-model-trigger')
  await page.click('[data-selection="custom:free"]')
  await submit(page, 'two')
  const second = await model.received(2)
  expect(second.body.model).toBe('free')
  // The level High belonged to "deep" in the other session. It must not come along to a model that
  // was not set up for thinking.
  expect(second.body.reasoning_effort).toBeUndefined()
  expect(JSON.stringify(second.headers)).not.toContain('sk-')
  await idle(page)

  // After the reload the session in view has its own model again, and the other one gets back its
  // model and its level when it is opened.
  await page.reload()
  await texts(page, '#composer-model-trigger-label').toEqual(['free'])
  await page.click('.history-row:not(.active) .history-item-main')
  await texts(page, '#composer-model-trigger-label, #composer-think-trigger-label').toEqual(['deep', 'High'])

  expect(await page.evaluate(() => JSON.stringify([localStorage, sessionStorage]))).not.toContain('sk-')
  // A save would have written the defaults too.
  expect(file()).not.toContain('contextWindow')
})

test('messages wait in the queue, can be edited, moved and sent at once, and a stop pauses them across a reload', async () => {
  // The first answer ends when the test says so. The ones that hang on "never" can end only by a
  // stop or by being interrupted.
  const held = Promise.withResolvers<void>()
  const never = new Promise(() => {})
  const app = await startDesktop([
    { text: 'first answer', holdEnd: held.promise },
    { text: 'stopped', holdEnd: never },
    { text: 'for bob' },
    { text: 'interrupted', holdEnd: never },
    { text: 'fourth answer' },
    { text: 'fifth answer' },
  ])
  const { page, model } = app
  const queue = () => texts(page, '.composer-queue-text')
  const rowButton = (text: string, title: string) =>
    page.locator('.composer-queue-item', { hasText: text }).getByTitle(title)
  await submit(page, 'first')
  await model.received(1)
  // The first turn is still running, so all five go into the queue instead of to the model.
  for (const text of ['unwanted', 'third', 'secnod', 'last', 'urgent']) await submit(page, text)
  await rowButton('unwanted', '移出队列').dblclick() // the button that clears the queue comes to lie under the pointer
  await rowButton('secnod', '上移').click()
  // Four rows are left, so the second click of the double click did no harm, and "secnod" has
  // changed places with "third".
  await queue().toEqual(['secnod', 'third', 'last', 'urgent'])

  // The edit borrows the input box. The draft that stood there is set aside and has to come back
  // when the edit is cancelled, and likewise when it is saved.
  await page.fill('#chat-input', 'a draft')
  await rowButton('third', '编辑').click()
  await page.fill('#chat-input', 'thought better of')
  await page.click('#composer-queue-edit-cancel')
  expect(await page.inputValue('#chat-input')).toBe('a draft')

  // The turn ends during the edit: the queue waits for the save, and goes on after it.
  await rowButton('secnod', '编辑').click()
  // The first row is the one being edited. If the queue went on at this point, the model would get
  // "secnod" instead of the corrected text.
  held.resolve()
  await idle(page)
  await page.fill('#chat-input', 'second')
  await page.press('#chat-input', 'Enter')
  expect(await page.inputValue('#chat-input')).toBe('a draft')
  expect(lastMessage(await model.received(2))).toContain('second')

  // The second answer never ends by itself, so this stop is what ends the turn. It also has to
  // pause the queue, or "third" would go out next.
  await page.click('#composer-send-btn.stopping')
  await texts(page, '.composer-queue-title').toEqual(['条待发送 · 已暂停'])
  await rowButton('last', '编辑').click()
  await page.fill('#chat-input', 'last of all')
  // The reload comes in the middle of an edit. The changed text must be found in its row, and the
  // draft in the box, not the other way round.
  await page.reload()
  await pageReady(page)
  await queue().toEqual(['third', 'last of all', 'urgent'])
  expect(await page.inputValue('#chat-input')).toBe('a draft')

  // Another machine's letter does not set going what the user has stopped.
  await submit(page, '【内网 Agent 来信 · bob】\n来源 peerId：peer_b；跳数：1\n\nhello')
  await answered(page, 'for bob')
  await texts(page, '.composer-queue-title').toEqual(['条待发送 · 已暂停'])

  // An edit that was left in the middle is kept, and is not sent before the user says so.
  await rowButton('third', '编辑').click()
  await page.fill('#chat-input', 'third, edited')
  const sessionId = await viewedSession(page)
  await newChat(page)
  await view(page, sessionId)
  await queue().toEqual(['third, edited', 'last of all', 'urgent'])
  // Sends the top row, with the text from the unfinished edit. Its answer hangs on "never", so the
  // turn is still running at the next step.
  await page.click('#composer-queue-send-next')
  expect(lastMessage(await model.received(4))).toContain('third, edited')

  // Sending at once has to break off the running turn, since request 5 could not come otherwise.
  // When "urgent" is answered the queue goes on by itself with "last of all", so the pause is
  // over.
  await rowButton('urgent', '立即发送').click()
  expect(lastMessage(await model.received(5))).toContain('urgent')
  expect(lastMessage(await model.received(6))).toContain('last')
  await page.getByText('fifth answer').first().waitFor()
  // The messages stand in the order in which they were sent, not typed: "urgent" was queued last
  // and still comes before "last of all". The removed message is missing.
  await texts(page, '#chat-list .msg.user').toEqual([
    ...['first', 'second', expect.stringContaining('hello')],
    ...['third, edited', 'urgent', 'last of all'],
  ])
  expect(await page.isVisible('#composer-queue')).toBe(false)
})

test('pictures and files come in by picker, paste and drop, and reach the model', async () => {
  const app = await startDesktop(() => ({ text: 'seen' }))
  // "blind" comes first and no model is picked by hand. That the request goes to "seeing" is
  // therefore due to the pictures.
  await useModels(app, (baseUrl) => ({
    customModels: [
      { id: 'blind', name: 'blind', baseUrl },
      { id: 'seeing', name: 'seeing', baseUrl, kind: 'vision' },
    ],
  }))
  const { page, model } = app
  const chips = () => texts(page, '.attachment-name')
  function fileOf(name: string, content: string | Buffer) {
    writeFileSync(join(app.home, name), content)
    return join(app.home, name)
  }
  const picture = Buffer.from(PNG, 'base64')
  const hostile = '<img src=x onerror=alert(1)>.txt'

  // The wait has to begin before the click, or the event could pass unnoticed. It is awaited
  // further down for the same reason.
  const chooser = page.waitForEvent('filechooser')
  await page.click('#btn-upload-file')
  // The empty file is turned down with a notice that names it, and does not keep the other two
  // from coming in. The name with markup must appear as plain text.
  const picked = [fileOf('empty.txt', ''), fileOf('picked.png', picture), fileOf(hostile, 'picked text')]
  await (await chooser).setFiles(picked)
  await chips().toEqual(['picked.png', hostile])
  await page.locator('.agent-toast', { hasText: 'empty.txt' }).waitFor()

  // The browser lets a page write to the clipboard only while it has the focus.
  await page.focus('#chat-input')
  await page.evaluate(async (base64) => {
    const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0))
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': new Blob([bytes], { type: 'image/png' }) })])
  }, PNG)
  await page.keyboard.press('Control+V')
  await chips().toEqual(['picked.png', hostile, expect.stringMatching(/^paste-\d+\.png$/)])

  // Drag events sent through the browser's protocol can carry real paths on disk, which a
  // DataTransfer built by a script in the page cannot.
  const browser = await page.context().newCDPSession(page)
  async function drop(data: { files?: string[]; items?: { mimeType: string; data: string }[] }) {
    const box = (await page.locator('#chat-input').boundingBox())!
    const drag = { x: box.x + 20, y: box.y + 20, data: { items: [], dragOperationsMask: 1, ...data } }
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await browser.send('Input.dispatchDragEvent', { type, ...drag })
  }
  // Noise hardly compresses. 2400 × 1800 × 3 gives 12,960,000 raw bytes, and as JPEG still more
  // than 2,000,000, enough to make the app shrink the picture.
  const noise = { width: 2400, height: 1800, channels: 3 } as const
  const photo = await sharp(randomBytes(2400 * 1800 * 3), { raw: noise })
    .jpeg()
    .toBuffer()
  await drop({
    files: [fileOf('dropped.md', 'dropped ``` text'), fileOf('photo.jpg', photo), fileOf('unwanted.png', picture)],
  })
  // Three chips from before and three dropped files. The last one, unwanted.png, is taken out
  // again and must not be sent.
  await chips().toHaveLength(6)
  await page.locator('.attachment-remove').last().click()
  await page.fill('#chat-input', 'compare')
  // Dropped text goes below what is already there, after an empty line, and its Windows line
  // ending becomes a plain one.
  await drop({ items: [{ mimeType: 'text/plain', data: 'a\r\nb' }] })
  await expect.poll(() => page.inputValue('#chat-input')).toBe('compare\n\na\nb')

  await page.locator('.attachment-thumb').first().click()
  expect(await page.textContent('#image-lightbox-name')).toBe('picked.png')
  await page.keyboard.press('Escape')
  expect(await page.isVisible('#image-lightbox')).toBe(false)

  await page.click('#composer-send-btn')
  const request = await model.received(1)
  expect(request.body.model).toBe('seeing')
  const sent = JSON.stringify(lastMessage(request))
  // The two are picked.png and the pasted picture. A third would mean that the removed file was
  // sent after all.
  expect(sent.match(/data:image\/png;base64,/g)).toHaveLength(2)
  expect(photo.length).toBeGreaterThan(2_000_000)
  // In base64 2,000,000 bytes would take about 2,670,000 characters. Fewer than 1,400,000 means
  // that the photo was made smaller on its way.
  expect(sent.match(/data:image\/jpeg;base64,[^"]*/)![0].length).toBeLessThan(1_400_000)
  // The dropped file contains three backticks, so the fence around it needs four, or the file's
  // own would close it. The line breaks are escaped because the message is compared as JSON.
  for (const text of [PNG, 'compare', 'picked text', '````\\ndropped ``` text\\n````']) expect(sent).toContain(text)
  await chips().toEqual([])

  await idle(page)
  await page.waitForSelector('#chat-input:focus') // which ends a selection
  const answer = page.locator('.msg-answer').getByText('seen')
  await answer.selectText()
  await answer.dragTo(page.locator('#chat-input'), { sourcePosition: { x: 8, y: 10 }, steps: 5 })
  await expect.poll(() => page.inputValue('#chat-input')).toBe('seen')
  // The mark that the input box wears while text is dragged over it must be gone after the drop.
  expect(await page.locator('.is-text-drop-target').count()).toBe(0)

  async function paste(type: string, text: string) {
    await page.evaluate((item) => navigator.clipboard.write([new ClipboardItem(item)]), { [type]: text })
    await page.press('#chat-input', 'Control+V')
  }
  await page.fill('#chat-input', '')
  // The path of a picture that exists turns into an attachment, although the clipboard holds
  // nothing but text.
  await paste('text/plain', fileOf('by-path.png', picture))
  await chips().toEqual(['by-path.png'])
  await paste('text/html', `<img src="data:image/png;base64,${PNG}">`)
  await chips().toHaveLength(2)
  // A relative path and the path of a missing file stay text. The two pastes follow each other
  // directly, hence no space between them in the box.
  await paste('text/plain', 'img/a.png')
  await paste('text/plain', '/gone/b.png')
  await expect.poll(() => page.inputValue('#chat-input')).toBe('img/a.png/gone/b.png')
  // With neither a picture nor any text worth inserting, the paste has to say that it found no
  // picture.
  await paste('text/plain', ' ')
  await page.getByText('剪贴板中未检测到图片').waitFor()

  // Sent in the same instant.
  await page.evaluate((item) => navigator.clipboard.write([new ClipboardItem(item)]), {
    'text/html': `<img src="data:image/png;base64,${PNG}">`,
  })
  await page.fill('#chat-input', 'and this?')
  // Enter follows without waiting for the paste to be read. The send has to wait for the picture,
  // or the model would get two pictures instead of three.
  for (const key of ['Control+V', 'Enter']) await page.keyboard.press(key)
  const pictures = JSON.stringify(lastMessage(await model.received(2)))
  expect(pictures.match(/data:image/g)).toHaveLength(3)
  expect(pictures, 'where the file lies that is to be used').toMatch(/附件图 1\/3: \/[^\]]+by-path\.png\]/)
  await chips().toEqual([])
})

test('an input method keeps its Enter, a mention goes by keyboard, and a refused send keeps everything', async () => {
  // Without settings there is no model to send to, so the send near the end is bound to be
  // refused.
  const { page } = await startDesktop([], { settings: null })
  const input = () => expect.poll(() => page.inputValue('#chat-input'))

  await page.focus('#chat-input')
  const browser = await page.context().newCDPSession(page)
  // Opens a composition as an input method does. The Enter that follows belongs to it and must not
  // send the message; the text is committed by insertText after that.
  await browser.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 })
  await browser.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 13 })
  await browser.send('Input.insertText', { text: '你好' })
  for (const key of ['Shift+Enter', '@', 'Tab', 'Enter']) await page.keyboard.press(key)
  await input().toBe('你好\n@Codebase ')
  // Neither the Enter of the input method nor the one pressed for the mention may have sent
  // anything.
  expect(await page.locator('#chat-list .msg').count()).toBe(0)

  // The DataTransfer has to be made in the page, and is handed to the event by its handle. A file
  // made like this has a name and bytes but no path, and must be accepted all the same.
  const dataTransfer = await page.evaluateHandle(() => {
    const transfer = new DataTransfer()
    transfer.items.add(new File(['bytes without a path'], 'note.txt'))
    return transfer
  })
  await page.dispatchEvent('#chat-input', 'drop', { dataTransfer })
  await texts(page, '.attachment-name').toEqual(['note.txt'])
  await page.press('#chat-input', 'Enter')
  await page.locator('.msg.error', { hasText: '尚未配置可用模型' }).waitFor()
  await input().toBe('你好\n@Codebase ')
  await texts(page, '.attachment-name').toEqual(['note.txt'])

  // A stored queue that can't be sent is kept too, and stops trying.
  await page.evaluate(() => {
    // Queues are stored by session id, so the planted one must carry the id of the session that
    // will be in view after the reload.
    const sessionId = localStorage.getItem('zolvia.active.session.v1')!
    localStorage.setItem('zolvar.composer-queue.v1', JSON.stringify({ [sessionId]: [{ text: 'left over' }] }))
  })
  await page.reload()
  await page.locator('#composer-queue.is-paused', { hasText: 'left over' }).waitFor()
})

test("a queued turn that runs in one session does not hold up another session's queue", async () => {
  const held = {
    a1: Promise.withResolvers<void>(),
    b1: Promise.withResolvers<void>(),
    b2: Promise.withResolvers<void>(),
    b3: Promise.withResolvers<void>(),
  }
  // The answers are used up in the order in which the requests arrive: a1, a2, b1, b2, b3, "b3
  // again", b4. The second one never ends, which keeps session a busy to the end.
  const { page, model } = await startDesktop([
    { text: 'done', holdEnd: held.a1.promise },
    { text: 'runs on', holdEnd: new Promise(() => {}) },
    { text: 'done', holdEnd: held.b1.promise },
    { text: 'done', holdEnd: held.b2.promise },
    { status: 402, holdStart: held.b3.promise },
    { text: 'done' },
    { text: 'done' },
  ])
  await submit(page, 'a1')
  await model.received(1)
  await submit(page, 'a2')
  // The end of a1 lets a2 out of the queue. What now blocks session a is thus a queued turn, not
  // one sent by hand.
  held.a1.resolve()
  await model.received(2)

  await page.click('#chat-new')
  await texts(page, '#chat-list .msg').toEqual([])
  await submit(page, 'b1')
  await model.received(3)
  await submit(page, 'b2')
  held.b1.resolve()
  // b2 has left its queue while a2 is still running in the other session.
  expect(lastMessage(await model.received(4))).toContain('b2')

  // Only in view does a queue go on.
  await submit(page, 'b3')
  const b = await viewedSession(page)
  await newChat(page)
  held.b2.resolve()
  // The notice tells that b2 has ended out of sight. Without waiting for it, the count of four
  // requests would hold merely because the turn was still going on.
  await page.getByText('后台任务已完成').waitFor()
  expect(model.requests).toHaveLength(4)
  await view(page, b)
  expect(lastMessage(await model.received(5))).toContain('b3')

  // It is not used up on a model that fails.
  await submit(page, 'b4')
  // Now b3 gets its 402. The queue pauses with b4 still in it, where going on would have lost b4
  // to the same failure.
  held.b3.resolve()
  await texts(page, '.composer-queue-title').toEqual(['条待发送 · 已暂停'])
  // Whoever now asks what became of b3 has read that b4 follows his question.
  await texts(page, '.composer-queue-hint').toEqual([expect.stringContaining('下一条消息完成后会接着发出')])
  // A message typed by hand goes ahead of the waiting one. Once it is answered, b4 follows without
  // another click, just as the hint promised.
  await submit(page, 'b3 again')
  expect(lastMessage(await model.received(6))).toContain('b3 again')
  expect(lastMessage(await model.received(7))).toContain('b4')
})

test('what is typed and queued reaches the disk at once, and outlasts a browser that is killed', async () => {
  // The answer never ends, so the next message has to stay in the queue.
  const app = await startDesktop([{ text: 'busy', holdEnd: new Promise(() => {}) }])
  await submit(app.page, 'first')
  await app.model.received(1)
  // Latin-1 turns every byte into one character, so binary files can be read and searched for
  // ASCII text.
  const onDisk = () =>
    globSync(join(app.userData, '**/Local Storage/leveldb/*.log')).map((file) => readFileSync(file, 'latin1'))
  // Browsers that spare the disk write nothing more for minutes after so much.
  await app.page.evaluate(`localStorage.setItem('much', 'x'.repeat(3e6) + 'the end')`)
  // The large write must have reached the disk before the real texts are typed, or it would not
  // yet weigh on their saving.
  await expect.poll(() => onDisk().join('')).toContain('the end')
  await submit(app.page, 'queued')
  await app.page.fill('#chat-input', 'half a thought')
  await expect.poll(() => onDisk().join('')).toContain('half a thought')

  // The child processes of Chromium carry a --type switch, the main one does not. Killing that one
  // gives the page no chance to save on closing.
  const browser = app.processes().find(({ command }) => /--app=/.test(command) && !/--type=/.test(command))!
  killIfThere(browser.pid)
  // Connecting is for the new browser, so the loss of the old one must have been noticed first.
  // The page is reached through app.page throughout, since the old one is gone by then.
  await expect.poll(app.mainLog).toContain('浏览器进程已退出')
  await app.connect()
  expect(await app.page.inputValue('#chat-input')).toBe('half a thought')
  await texts(app.page, '.composer-queue-text').toEqual(['queued'])
})
