/*
 * Runs a phone's page against a started desktop or web server, with a scripted model behind it,
 * and checks that phone and computer agree on messages, turns and their ends. A test pairs the
 * phone by its address, then acts in turn at the desk (`app.page`) and on the phone (`page`), and
 * waits for what becomes visible. Scripted replies are used up in the order of the model's
 * requests, so moving a message changes which text answers it. Held replies keep a turn open until
 * the test lets it end, and the network fixture cuts or mutes the phone's connection in between.
 */
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { tryFileLock } from '../../../src/foundation/base/file-lock.ts'
import { fileNameOf } from '../../../src/foundation/base/file-name.ts'
import { packMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { RUNTIME_BY_TIER_FILE } from '../../../src/foundation/settings/model-runtime-by-tier.ts'
import { buildSilentWav } from '../../../src/services/speech/wav.ts'
import { switchPlannerOn } from '../../fixtures/agent/planner-host.ts'
import { acting, plannerModel, writeCall } from '../../fixtures/agent/planner-model.ts'
import { type Desktop, SESSION_TITLE, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { startPhone } from '../../fixtures/desktop/phone.ts'
import { startWebServer } from '../../fixtures/desktop/web-server.ts'
import { gitRepo } from '../../fixtures/files/git-repo.ts'
import { addSpeechModels, loudnessOf, spokenAs, startSpeechService } from '../../fixtures/servers/speech-service.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { until } from '../../fixtures/waiting.ts'
import { workIn } from '../panes/pane-steps.ts'
import {
  answered,
  newChat,
  questions,
  reload,
  send,
  textOfRequest,
  view,
  viewedSession,
} from '../sessions/session-steps.ts'

/**
 * Nothing can settle this promise, so one is enough for all the replies held by it. A turn that
 * waits for it ends only from outside, by a stop, a reload or a restart.
 */
const never = new Promise(() => {})

/**
 * Reads the camera's result from the last tool message of the latest model request. Call it only
 * once the request that carries the result has gone out: with no tool message there, JSON.parse
 * fails on the text "undefined".
 */
const photoGivenTo = ({ model }: Pick<Desktop, 'model'>) =>
  JSON.parse(String(model.requests.at(-1)!.body.messages.findLast(({ role }) => role === 'tool')?.content))

/**
 * Takes the address from the desktop's own dialog, as a user would who copies it. The dialog is
 * closed again and waited for, because the tests go on to click in the window beneath it.
 */
async function pairingAddress({ page }: Desktop) {
  await page.click('#menu-connect-trigger')
  await page.waitForSelector('#mobile-connect-qr')
  expect(await page.innerText('#mobile-connect-status')).toBe('内网服务已启动 · 端口 17331')
  await page.click('#mobile-connect-copy')
  await page.waitForSelector('#mobile-connect-hint.ok')
  const address = await page.inputValue('#mobile-connect-url')
  await page.keyboard.press('Escape')
  await page.waitForSelector('#connect-overlay', { state: 'hidden' })
  return address
}

/** Without a page. */
async function otherPhone({ host, hash }: URL) {
  const socket = new WebSocket(`ws://${host}/ws`)
  const heard: string[] = []
  // Listening starts before the socket is open, so that `heard` holds the frames from the very
  // first one.
  socket.on('message', (data) => heard.push(String(data)))
  await once(socket, 'open')
  // The token is what follows "#token=" up to the end of the hash, so the address may carry
  // nothing else there.
  socket.send(JSON.stringify({ type: 'auth', token: hash.slice('#token='.length) }))
  await until(() => heard.join()).toContain('auth_ok')
  return { socket, heard }
}

test('a phone follows, sends and stops the turns of the desktop, also across a lost network', async () => {
  // Each promise holds the end of one reply: `own` that of "From the window", `sent` that of the
  // answer about the note, and `missed` that of "Ended while away".
  const [own, sent, missed] = [Promise.withResolvers(), Promise.withResolvers(), Promise.withResolvers()]
  const app = await startDesktop(
    [
      { text: 'From the window', holdEnd: own.promise },
      { reasoning: 'First I read it.', toolCalls: [{ name: 'fs_read_file', args: { filePath: 'note.txt' } }] },
      { text: 'It says <b>milk</b>', holdEnd: sent.promise },
      { text: 'Never ends', holdEnd: never },
      { text: 'Ended elsewhere' },
      { text: 'Begun at the desk', holdEnd: never },
      { text: 'Ended while away', holdEnd: missed.promise },
      { text: 'Lost in a reload', holdEnd: never },
    ],
    { prepare: ({ workspace }) => writeFileSync(join(workspace, 'note.txt'), 'milk') },
  )
  const address = await pairingAddress(app)

  // It pairs in the middle of a turn that was begun in the window.
  await send(app.page, 'Hello')
  // The request must be with the model before the phone starts. Otherwise the phone might pair
  // before the turn and see it begin, which is the easier case.
  await until(() => app.model.requests.length).toBe(1)
  const { page, bubbles, shows, network, ...phone } = await startPhone(address)
  await until(bubbles).toEqual(['Hello', 'From the window'])
  await shows('#stop')
  own.resolve(null)
  await shows('#voice-toast', '任务完成')

  await phone.send('What does the note say?')
  // The tags have to appear as they were written. An answer put into the page as HTML would read
  // "It says milk".
  await shows('.msg-answer-pending', 'It says <b>milk</b>')
  await until(bubbles).toEqual(['Hello', 'From the window', 'What does the note say?', 'It says <b>milk</b>'])
  // Three requests have been made by now. The first is that of the desk, and the other two both
  // belong to the phone's question, because the result of the file tool goes back in a request of
  // its own.
  const isToldOfPhone = app.model.requests.map((request) => textOfRequest(request).includes('只看到你答复的文字'))
  expect(isToldOfPhone).toEqual([false, true, true])
  await page.tap('#think-dock.is-compact')
  await shows('.trace-round-body', /First I read it\.\s+fs_read_file: /)
  await page.tap('#think-sheet-close')

  network.lose()
  await shows('#voice-toast', /连接断开|连接失败/)
  // Emptied, so that the "live" frame awaited below can only come from the new connection. The
  // answer is still held then, which makes the phone take up a turn that is under way.
  phone.heard.length = 0
  network.restore()
  await until(() => phone.heard.join()).toContain('"live":true')
  await shows('.msg-answer-pending', 'It says')
  sent.resolve(null)
  await answered(app.page, 'It says')
  await page.tap('.msg:last-child .msg-thinking-entry')
  await shows('.trace-round-body', 'First I read it.')
  await page.tap('#think-sheet-close')

  await phone.send('Go on for ever')
  await shows('.msg-answer-pending', 'Never ends')
  const followed = await viewedSession(app.page)
  await newChat(app.page)
  await send(app.page, 'Meanwhile')
  // The end of the other task must have reached the phone before the next check, which would
  // otherwise pass merely because nothing had arrived yet. The s flag lets the pattern run over
  // line breaks.
  await until(() => phone.heard.join()).toMatch(/task\.completed.*Ended elsewhere/s)
  expect(await page.innerText('.msg-answer-pending'), 'another task has ended').toBe('Never ends')
  await view(app.page, followed)
  await page.tap('#stop')
  await shows('#voice-toast', '任务已停止')
  await send(app.page, 'Work on')
  await shows('.msg-answer-pending', 'Begun at the desk')
  await page.tap('#stop')
  await shows('#send')

  // The phone sleeps through the end, and wakes with a socket that only looks open.
  await phone.send('One more')
  await shows('.msg-answer-pending', 'Ended while away')
  // Lost silently, the connection gives the page no sign of its end. The turn then ends at the
  // desk, and the focus event after the network is back stands for the user who returns to the
  // page.
  network.lose({ silently: true })
  missed.resolve(null)
  await answered(app.page, 'Ended while away')
  network.restore()
  await page.evaluate('dispatchEvent(new Event("focus"))')
  await shows('#send')
  await shows('[data-message-id]', 'Ended while away')
  // The finished answer takes the place of the pending one. Were either element left over, the
  // phone would show a turn that no longer runs.
  expect(await page.locator('.msg-answer-pending, #think-dock:visible').count()).toBe(0)
  expect(await page.innerText('#top-session-label')).toBe(SESSION_TITLE)

  await phone.send('And the last')
  await shows('.msg-answer-pending', 'Lost in a reload')
  await reload(app.page) // which ends the task: the phone has nothing left to stop
  await shows('#send')

  // Another program has the session, and the computer's is started anew before the task could begin.
  const lock = join(app.userData, 'session-locks', fileNameOf(await viewedSession(app.page)))
  let unlock: ReturnType<typeof tryFileLock> = null
  // The lock may still be held for a moment after the last turn, so it is tried until it is got.
  // `??=` keeps the first release function; without it a further poll would try to take the lock
  // again and lose the function that frees it.
  await until(() => (unlock ??= tryFileLock(lock))).not.toBe(null)
  await phone.send('Never begun')
  await shows('#stop')
  // Takes effect with the restart: the computer comes back without a model, which is why it
  // refuses the task when it is sent again below.
  writeFileSync(join(app.userData, 'model-settings.json'), '{}')
  await app.restart()
  await until(() => page.inputValue('#input')).toBe('Never begun')
  // Freed only after the text has come back to the field, so that the task had no chance to begin
  // in the meantime.
  unlock!()

  // Nor is the text lost when the computer refuses the task.
  await page.tap('#send')
  await shows('#voice-toast', '尚未配置可用模型')
  await until(() => page.inputValue('#input')).toBe('Never begun')
})

test('a phone that was away, or whose window was loaded anew, learns what became of each message and turn', async () => {
  // Holds the turn of "A quick one" open until the phone has tried to stop something from a third
  // conversation, while two turns are running elsewhere.
  const quick = Promise.withResolvers()
  const app = await startDesktop([
    { text: 'Ready' },
    { text: 'Done unheard' },
    { text: 'Done here' },
    { text: 'Done before the restart' },
    { text: 'Cut off', holdEnd: never },
    { text: 'Goes on', holdEnd: never },
    { text: 'Long done' },
    { text: 'Quickly done', holdEnd: quick.promise },
    { text: 'Half an answer', holdEnd: never },
  ])
  const { page, shows, network, ...phone } = await startPhone(await pairingAddress(app))
  await send(app.page, 'Hello')
  await shows('[data-message-id]', 'Ready')

  // No receipt has come, and the task waits: it counts as sent. Once it is taken back, it can be sent again.
  const lock = join(app.userData, 'session-locks', fileNameOf(await viewedSession(app.page)))
  let unlock: ReturnType<typeof tryFileLock> = null
  await until(() => (unlock ??= tryFileLock(lock))).not.toBe(null)
  network.loseAnswers()
  // The phone gets no more answers, though what it sends still arrives. A second connection is
  // therefore needed to learn that the task was queued.
  const other = await otherPhone(phone.url)
  await phone.send('Pay the bill')
  await until(() => other.heard.join()).toContain('task.queued')
  network.lose()
  await until(() => page.inputValue('#input')).toBe('Pay the bill')
  network.restore()
  // On reconnecting the page finds the message on the computer and empties the field. If the text
  // stayed there, the user would send the same message twice.
  await shows('.msg.user', 'Pay the bill')
  expect(await page.inputValue('#input')).toBe('')
  await page.tap('#stop')
  await until(() => page.inputValue('#input')).toBe('Pay the bill')

  // It falls asleep before its task begins, and others write there before it wakes.
  await phone.send('Pay the bill')
  // The request id in the stored draft shows that the page has noted its sending. Cutting the
  // network earlier could test a message that never left.
  await until(() => page.evaluate(`sessionStorage.getItem('zolvar.mobile.draft')`)).toContain('"requestId"')
  network.lose({ silently: true })
  // Lets the waiting task begin while the phone is away. "Something else" follows it, so on waking
  // the page has to find its message further up and not as the last one.
  unlock!()
  await answered(app.page, 'Done unheard')
  await send(app.page, 'Something else')
  await answered(app.page, 'Done here')
  network.restore()
  await page.evaluate('dispatchEvent(new Event("focus"))')
  await shows('[data-message-id]', 'Done here')
  expect(await page.inputValue('#input')).toBe('')

  // No receipt has come, and a computer that was started anew would take the same message for another one.
  network.loseAnswers()
  await phone.send('Pay the other bill')
  await answered(app.page, 'Done before the restart')
  network.lose()
  await until(() => page.inputValue('#input')).toBe('Pay the other bill')
  await app.restart()
  network.restore()
  await shows('[data-message-id]', 'Done before the restart')
  await until(() => page.inputValue('#input')).toBe('')

  // Nobody but the page would have told of the end of the user's own turn.
  await send(app.page, 'Mine')
  await shows('.msg-answer-pending', 'Cut off')
  await reload(app.page)
  await shows('#send')

  // From a third conversation no turn is stopped for another one, and the end of one leaves the other its stop.
  await send(app.page, 'The long one')
  await shows('.msg-answer-pending', 'Goes on')
  await newChat(app.page)
  await send(app.page, 'An old one')
  await answered(app.page, 'Long done')
  await newChat(app.page)
  await send(app.page, 'A quick one')
  await until(() => phone.heard.join()).toContain('Quickly done')
  // Finds a conversation by its question, as part of its text. The questions used here must
  // therefore not occur in the entry of another conversation.
  const open = async (question: string) => {
    await page.tap('#sessions-open')
    await page.tap(`.session:has-text("${question}")`)
  }
  await open('An old one')
  await shows('.bubble', 'An old one')
  // Two turns are running, and neither is in the conversation on view. The phone asks the user to
  // open one instead of choosing for him.
  await page.tap('#stop')
  await shows('#voice-toast', '请先打开要停止的会话')
  await until(() => page.textContent('#sessions')).toContain('A quick one')
  quick.resolve(null)
  // The notice may name the conversation by its title or by its question, and both will do here.
  await shows('#voice-toast', /(测试会话|A quick one)\s+任务完成/)
  await shows('#send')
  await open('Hello')
  await shows('.msg-answer-pending', 'Goes on')
  await page.tap('#stop')
  // The last three requests are those of "The long one", "An old one" and "A quick one", so the
  // third from the end is the turn just stopped. Its connection closes only if the stop got as far
  // as the model.
  await app.model.requests.at(-3)!.hungUp

  // Dropped and loaded anew, it shows the conversation that the user was in, and not the newest.
  await shows('#send')
  await open('An old one')
  await shows('.bubble', 'Long done')
  await page.reload()
  await shows('.bubble', 'Long done')
  await open('Hello')
  await shows('.bubble', 'Hello')

  // A text that did not get through comes back where it was written.
  network.lose({ silently: true })
  await phone.send('For this one')
  await open('An old one')
  // The first loss was silent, so the page still took its socket for open. This one it notices,
  // and only then does it know that the text never arrived.
  network.lose()
  network.restore()
  await until(() => page.inputValue('#input')).toBe('For this one')
  await shows('.bubble', 'Hello')

  // The program ends during its task, and nobody opens the conversation at the desk, which would close the turn.
  await page.tap('#send')
  await shows('.msg-answer-pending', 'Half an answer')
  await newChat(app.page)
  await app.page.fill('#chat-input', 'where the desk stays')
  await app.restart()
  await shows('.msg:last-child', '任务还没有做完')
})

test('a phone stops what it shows: a task that goes on at the desk, and not the message behind a turn', async () => {
  // Requests 0 to 14 each call a tool and so use up the 15 rounds allowed to one turn, which then
  // stops unfinished. Going on from the desk makes request 15, hence the text "Never ends 15".
  // Later texts carry their index too: 16 for "Go on for ever", 18 for "Tell a story" and 19 for
  // "Once more for ever".
  const ROUNDS = 15
  const app = await startDesktop(
    ({ body }, index) => {
      if (index < ROUNDS)
        return { toolCalls: [{ name: 'fs_write_file', args: { filePath: 'a', content: `${index}` } }] }
      // Request 17 is told by its last message and not by its index. It is the only one after the
      // rounds that ends by itself.
      const isNext = /And then/.test(String(body.messages.at(-1)?.content))
      return isNext ? { text: 'The next one' } : { text: `Never ends ${index}`, holdEnd: never }
    },
    {
      prepare: ({ userData }) =>
        writeFileSync(join(userData, RUNTIME_BY_TIER_FILE), JSON.stringify({ default: { agentMaxRounds: ROUNDS } })),
    },
  )
  const { page, shows, url, heard, ...phone } = await startPhone(await pairingAddress(app))
  await phone.send('Count')
  await shows('#voice-toast', '任务还没有做完')
  await app.page.click('.msg-continue-row button')
  await shows('.msg-answer-pending', `Never ends ${ROUNDS}`)
  await page.tap('#stop')
  await shows('#voice-toast', '任务已停止')

  await send(app.page, 'Go on for ever')
  await shows('.msg-answer-pending', `Never ends ${ROUNDS + 1}`)
  const other = await otherPhone(url)
  const sessionId = await viewedSession(app.page)
  const submission = { type: 'call', id: '1', method: 'task.submit', params: { text: 'And then', sessionId } }
  other.socket.send(JSON.stringify(submission))
  // `[^}]*` keeps the match inside one object, so that the text cannot come from a different frame
  // than "task.queued". The message has to be waiting before the stop, or the stop would have
  // nothing to spare.
  await until(() => heard.join()).toMatch(/task\.queued[^}]*And then/)
  await page.tap('#stop')
  await answered(app.page, 'The next one')
  // The stop ended the running request, number 16, while the message behind it was answered.
  await app.model.requests[ROUNDS + 1]!.hungUp

  // What somebody at the desk has begun in another conversation goes on, though the phone offers nothing but to stop it.
  await shows('#send')
  // Only written for now. It stays in the field through the next steps and is sent at a chosen
  // moment further down.
  await page.fill('#input', 'Delete it')
  await newChat(app.page)
  await send(app.page, 'Tell a story')
  await shows('#stop')
  await page.tap('#stop')
  await shows('#voice-toast', '请先打开要停止的会话')
  // The desk's turn is still loading after the phone's stop was turned down. It is then stopped
  // with the desk's own button.
  await app.page.locator('.msg.assistant.loading', { hasText: `Never ends ${ROUNDS + 3}` }).waitFor()
  await app.page.click('#composer-send-btn')
  await answered(app.page, `Never ends ${ROUNDS + 3}`)
  await view(app.page, sessionId)

  // It sends before it hears that another one has begun. What the user takes back then is his own message.
  await shows('#send')
  // `busy` tells that the page is blocked, and `begun` sets it free. Between the two, another
  // client can start a turn of which the page cannot hear.
  const [busy, begun] = [Promise.withResolvers(), Promise.withResolvers()]
  await page.route('**/begun', async (route) => {
    busy.resolve(null)
    await begun.promise
    await route.fulfill()
  })
  // A synchronous request blocks the page's only thread, so arriving frames wait. The click comes
  // in the same script, before any of them is handled. The call is not awaited here, because it
  // returns only after `begun` is resolved below.
  const sent = page.evaluate(`{
    const wait = new XMLHttpRequest()
    wait.open('GET', '/begun', false)
    wait.send()
    document.querySelector('#send').click()
  }`)
  await busy.promise
  const first = { ...submission, params: { text: 'Once more for ever', sessionId } }
  other.socket.send(JSON.stringify(first))
  // The other turn must really be running before the page is let go. Otherwise the phone's message
  // might come first and there would be nothing for it to wait behind.
  await until(() => other.heard.join()).toContain(`Never ends ${ROUNDS + 4}`)
  begun.resolve(null)
  await sent
  await shows('.msg.user', 'Delete it')
  await shows('.msg-answer-pending', `Never ends ${ROUNDS + 4}`)
  // The phone's own message waits behind a turn that it did not start. The first stop takes back
  // that message, and the button stays enabled for the turn itself.
  await page.tap('#stop')
  await until(() => page.inputValue('#input')).toBe('Delete it')
  await shows('#stop:enabled')
  expect(await page.innerText('.msg-answer-pending')).toBe(`Never ends ${ROUNDS + 4}`)
  other.socket.close()
})

test('what a stop holds back at the desk does not follow on a message from a phone, which does not show it', async () => {
  const app = await startDesktop([
    { text: 'Copying', holdEnd: never },
    { text: 'The disk is full' },
    { text: 'Not yet' },
  ])
  const { page, shows, ...phone } = await startPhone(await pairingAddress(app))
  await send(app.page, 'Copy the photos')
  await shows('.msg-answer-pending', 'Copying')
  // The reply before it never ends, so this message has to queue at the desk. The stop from the
  // phone pauses that queue.
  await send(app.page, 'Delete the originals')
  await page.tap('#stop')
  await shows('#voice-toast', '任务已停止')
  await phone.send('What went wrong?')
  await shows('[data-message-id]', 'The disk is full')
  // A second message shows that the end of the first one does not release the queue either. Had
  // "Delete the originals" been sent, it would also have used up a reply, and the texts would no
  // longer match.
  await phone.send('Is it all there?')
  await answered(app.page, 'Not yet')
  expect(await questions(app.page)).toEqual(['Copy the photos', 'What went wrong?', 'Is it all there?'])
  expect(await app.page.innerText('#composer-queue.is-paused')).toContain('Delete the originals')
})

test('nor does what waits at the desk behind a turn that has reached its limit', async () => {
  // Holds the first of the 15 rounds open. Without it the turn could reach its limit before the
  // second message was in the queue.
  const queued = Promise.withResolvers()
  const copyPart = { toolCalls: [{ name: 'fs_write_file', args: { filePath: 'copied', content: 'half' } }] }
  const limits = JSON.stringify({ default: { agentMaxRounds: 15 } })
  // One held write and 14 more make 15, exactly the limit set below. The next reply is therefore
  // left for the phone's first question.
  const app = await startDesktop(
    [
      { ...copyPart, holdEnd: queued.promise },
      ...Array(14).fill(copyPart),
      { text: 'Half of them' },
      { text: 'Not yet' },
    ],
    { prepare: ({ userData }) => writeFileSync(join(userData, RUNTIME_BY_TIER_FILE), limits) },
  )
  const { shows, ...phone } = await startPhone(await pairingAddress(app))
  await send(app.page, 'Copy the photos')
  // The first turn has to be running before the next message is sent, so that this one queues
  // behind it.
  await until(() => app.model.requests.length).toBe(1)
  await send(app.page, 'Delete the originals')
  queued.resolve(null)
  await shows('#voice-toast', '任务还没有做完')
  await phone.send('How many are there?')
  await shows('[data-message-id]', 'Half of them')
  await phone.send('Is it all there?')
  await answered(app.page, 'Not yet')
  expect(await questions(app.page)).toEqual(['Copy the photos', 'How many are there?', 'Is it all there?'])
  expect(await app.page.innerText('#composer-queue.is-paused')).toContain('Delete the originals')
})

test('a phone dictates, reads aloud and lends its camera, and learns no key', async () => {
  const speech = await startSpeechService()
  const app = await startDesktop(
    [
      { toolCalls: [{ name: 'camera_look', args: { focus: 'desk' } }] },
      { text: '看到了。' },
      { text: 'Begun anew' },
      { text: 'Gone on' },
    ],
    { prepare: (user) => addSpeechModels(user, speech.baseUrl, { ttsAutoRead: true }) },
  )
  // The camera is used only with the computer's leave, besides that of the phone's browser.
  await app.page.evaluate('zolvia.setPermissions({ camera: true })')
  const { page, shows, heard, send } = await startPhone(await pairingAddress(app))
  await shows('#messages', '这条会话还没有消息')

  await page.tap('#voice-toggle')
  await page.tap('#composer-voice-cancel')
  await page.fill('#input', 'Look: ')
  // The first attempt fails and the recording is kept. The second tap on confirm sends it again
  // without any new speech, which is why the service hears more than one request.
  speech.transcribe = () => ({ status: 503, body: 'busy' })
  await page.tap('#voice-toggle')
  await shows('#composer-voice-timer', /0:0[2-9]|0:[1-9]/)
  await page.tap('#composer-voice-confirm')
  await shows('#composer-voice-status', '录音已保留')
  speech.transcribe = () => ({ body: { text: ' what is on my desk? ' } })
  await page.tap('#composer-voice-confirm')
  // The transcript is trimmed and set below what was already in the field, parted from it by an
  // empty line.
  await until(() => page.inputValue('#input')).toBe('Look: \n\nwhat is on my desk?')
  expect(speech.heard.length).toBeGreaterThan(1)
  // Shows that the phone sent real sound. A silent or broken recording would also have got the
  // scripted transcript.
  expect(loudnessOf(await (speech.heard[0]!.form.get('file') as File).bytes())).toBeGreaterThan(-50)

  // Holds the spoken answer back, so that the button can be seen in its speaking state before the
  // service fails.
  const sound = Promise.withResolvers<void>()
  speech.speak = () => sound.promise.then(() => ({ status: 500, body: 'out of voice' }))
  await page.tap('#send')
  await shows('.msg-tts-btn.is-speaking', '停止')
  expect(photoGivenTo(app)).toMatchObject({ ok: true, facing: 'environment', mime: 'image/jpeg', width: 1280 })
  sound.resolve()
  await shows('#voice-toast', '朗读失败：')

  speech.speak = () => spokenAs(buildSilentWav())
  // The page plays through an Audio object that is not in the document. Wrapping `play` keeps the
  // latest one in `window.sound`, where its state can be read, and still plays it.
  await page.evaluate(`{
    const { play } = Audio.prototype
    Audio.prototype.play = function () {
      window.sound = this
      return play.call(this)
    }
  }`)
  await page.tap('.msg-tts-btn')
  await until(() => page.evaluate('window.sound?.ended')).toBe(true)
  await shows('.msg-tts-btn', '朗读')
  expect(speech.spoken.at(-1)?.text).toBe('看到了。')

  // An answer that is taken back on the computer takes the button away by which its reading could be stopped.
  speech.speak = () => spokenAs(buildSilentWav(WAIT_LIMIT_MS))
  await page.tap('.msg-tts-btn')
  // Must be seen playing first. A sound that ends by itself also counts as paused, so this one
  // lasts as long as the limit for waiting, and only the withdrawal can pause it in time.
  await until(() => page.evaluate('window.sound.paused')).toBe(false)
  await app.page.locator('[data-action=withdraw]').last().click()
  await until(() => app.page.locator('#chat-list .msg').count()).toBe(0)
  await page.evaluate('dispatchEvent(new Event("focus"))')
  await until(() => page.evaluate('window.sound.paused')).toBe(true)

  // Nor does it stay in a conversation that was deleted there, where nothing could be sent.
  const params = JSON.stringify({ sessionId: await viewedSession(app.page) })
  await app.page.evaluate(`zolvia.gatewayRpc({ method: 'memory.session_delete', params: ${params} })`)
  await send('Is anybody there?')
  await shows('#voice-toast', '会话不存在或已删除')
  await until(() => page.textContent('#sessions')).toContain('暂无会话')
  // The refused text has stayed in the field. By now the deleted conversation has been left, so
  // the same text begins a new one.
  await page.tap('#send')
  await shows('[data-message-id]', 'Begun anew')

  // Opened anew over a slow link, it sends before it knows the conversations.
  await page.addInitScript(`{
    const { send } = WebSocket.prototype
    const listed = new Promise((resolve) => (window.list = resolve))
    WebSocket.prototype.send = async function (frame) {
      if (frame.includes('sessions.list')) await listed
      send.call(this, frame)
    }
  }`)
  // Marks where the frames of the new load begin, as `heard` goes on from the old one. Without it
  // the first "auth_ok" would satisfy the wait at once.
  const before = heard.length
  await page.reload()
  await until(() => heard.slice(before).join()).toContain('auth_ok')
  await send('Go on')
  // Only now does the held request for the list go out; the message went before it. It must still
  // land in the conversation that was open before the reload, which "Begun anew" proves.
  await page.evaluate('list()')
  await shows('[data-message-id]', 'Gone on')
  await shows('.bubble', 'Begun anew')
  expect(heard.join()).not.toMatch(/(test|speech|tts)-key/)
})

test('a phone is told what a plan has answered, and not of each round of a goal, but of its end in a restart', async () => {
  // The date lies far off, so the plan runs only when it is told to below, and not by the clock.
  const plan = { name: 'Pills', prompt: 'Remind me', onceAt: '2100-01-01T09:00:00' }
  const app = await startDesktop([
    { toolCalls: [{ name: 'plan_create', args: plan }] },
    { text: 'I will' },
    { text: 'Take your pills' },
    { toolCalls: [{ name: 'goal_start', args: { objective: 'It is green', checks: ['false'] } }] },
    { text: 'Round one' },
    { text: 'Round two', holdEnd: never },
    { text: 'Something else' },
  ])
  const { page, shows, ...phone } = await startPhone(await pairingAddress(app))
  await phone.send('Remind me of my pills')
  await shows('[data-message-id]', 'I will')
  await app.page.evaluate('zolvia.plansList().then(([plan]) => zolvia.plansRunNow(plan.id))')
  await shows('[data-message-id]', 'Take your pills')

  // `told` is created by the first notice, so undefined means that there has been none. It is set
  // up after the plan's answer, which therefore does not count.
  await page.evaluate('window.ZolvarApp = { notify: (title) => (window.told ??= []).push(title) }')
  await phone.send('Work until it is green')
  await shows('.msg-answer-pending', 'Round two')
  // The check `false` cannot succeed, so the goal goes on to a second round. With "Round two" on
  // view the first round is over, and it must not have been announced as an end.
  expect(await page.evaluate('window.told'), 'nothing has ended').toBeUndefined()

  // The computer is started anew at night, and opens another conversation.
  await newChat(app.page)
  await send(app.page, 'Elsewhere')
  await answered(app.page, 'Something else')
  await app.kill()
  await app.restart()
  await shows('.msg:last-child', '任务还没有做完')
  expect(await page.innerText('#messages')).toContain('Round one')
})

test('a phone is told when a goal stands still, as it does while the changes of a plan wait at the desk', async () => {
  // Replies for the requests that are not part of a planned task, taken from the front one by one.
  // The first two belong to "Make both" and the others to the goal. Once the list is empty, a
  // further request fails with status 400.
  const others = [
    { toolCalls: [{ name: 'fan_out', args: { reason: 'two things', subtasks: [] } }] },
    { text: 'Over to them.' },
    { toolCalls: [{ name: 'goal_start', args: { objective: 'It is green', checks: ['false'] } }] },
    { text: 'Round one' },
  ]
  const script = plannerModel({
    tasks: { a: 'A', b: 'B' },
    other: () => others.shift() ?? { status: 400 },
    work: (turn) => acting(turn, writeCall(`${turn.taskId}.txt`, 'new\n')),
  })
  const app = await startDesktop(script, {
    prepare({ userData, project }) {
      switchPlannerOn(userData)
      gitRepo({}, project)
    },
  })
  await workIn(app.page, app.project)
  const phone = await startPhone(await pairingAddress(app))
  await send(app.page, 'Make both')
  await phone.shows('#voice-toast', '改动要在电脑上确认后才会写入')
  await phone.page.evaluate('window.ZolvarApp = { notify: (...told) => (window.told = told) }')
  await phone.send('Work until it is green')
  // Each notice overwrites `told` with its arguments, so the last one counts: first the title,
  // which says that confirmation is needed at the computer, then the text of the round that was
  // reached.
  await until(() => phone.page.evaluate('window.told')).toEqual([expect.stringContaining('在电脑上确认'), 'Round one'])
})

test('a phone gets to its microphone and camera over https, and takes along what it keeps', async () => {
  const look = { toolCalls: [{ name: 'camera_look', args: {} }] }
  const app = await startDesktop([look, { text: 'Saw nothing' }, look, { text: 'Saw it' }])
  await app.page.evaluate('zolvia.setPermissions({ camera: true })')
  // Browsers open the microphone and camera only to secure pages, such as https or localhost.
  // `isElsewhere` gives the phone a plain address to which this applies, hence the failed first
  // look.
  const { page, shows, send } = await startPhone(await pairingAddress(app), { isElsewhere: true })
  await shows('#messages', '这条会话还没有消息')
  await page.tap('#settings-open')
  await page.tap('[value="en"]')
  await page.tap('#settings-close')
  await send('Look')
  await shows('[data-message-id]', 'Saw nothing')
  expect(photoGivenTo(app)).toMatchObject({ ok: false, errorCode: 'CAMERA_NO_BRIDGE' })
  await page.tap('#secure-page button')

  await page.fill('#input', 'Look again')
  await page.tap('#voice-toggle')
  // Both addresses are read before leaving the page: the link is opened once more later, and the
  // plain address is needed at the end.
  const [plainAddress, address] = [page.url(), (await page.getAttribute('#secure-page-open', 'href'))!]
  await page.tap('#secure-page-open')
  await page.click('#details-button') // the browser's warning
  await page.click('#proceed-link')
  // The English label shows that the language chosen on the plain page was taken along. The
  // browser keeps storage apart for each origin, so the https page could not have read it there.
  await shows('.msg-meta', /^You · /)
  expect(await page.inputValue('#input')).toBe('Look again')
  await page.tap('#send')
  await shows('[data-message-id]', 'Saw it')
  expect(photoGivenTo(app)).toMatchObject({ ok: true })
  await page.tap('#voice-toggle')
  await shows('#composer-voice-timer', /0:0[1-9]/)
  await page.tap('#composer-voice-cancel')

  await app.restart()
  // The browser's exception holds for the certificate it was given for. A restart that made a new
  // one would bring the warning back.
  await page.reload() // without another warning
  await shows('.msg-meta', /^You · /)

  // Another day, the browser offers the whole address again.
  await page.goto('about:blank')
  // The limit for the draft is set to a time long past, as in an address that is kept and used
  // again. The draft in it must not return, or a message already sent would lie in the field once
  // more.
  await page.goto(address.replace(/draftUntil=\d+/, 'draftUntil=1'))
  await shows('.msg-meta', /^You · /)
  expect(await page.inputValue('#input')).toBe('')

  // What was sent there does not wait here to be sent again.
  await page.goto(plainAddress)
  // The text was sent from the https page, whose storage this page does not share. The copy left
  // here has to go all the same.
  await until(() => page.inputValue('#input')).toBe('')
})

test('a camera that gives no picture does not stay on', async () => {
  const app = await startDesktop([{ toolCalls: [{ name: 'camera_look', args: {} }] }, { text: 'Saw nothing' }])
  await app.page.evaluate('zolvia.setPermissions({ camera: true })')
  const { page, shows, send } = await startPhone(await pairingAddress(app))
  await shows('#messages', '这条会话还没有消息')
  // Installed before the message is sent, so that the camera's time limit runs on the test's clock
  // and the 18 seconds need not be waited out.
  await page.clock.install()
  // So it is when another app has the camera.
  await page.evaluate(`navigator.mediaDevices.getUserMedia = async () =>
    (window.camera = document.createElement('canvas').captureStream(0))`)
  await send('Look')
  // A canvas captured at rate 0 gives a live stream without delivering pictures by itself. The
  // clock may move only once the page has the stream, or the time would pass before its limit was
  // set.
  await until(() => page.evaluate('window.camera?.active')).toBe(true)
  await page.clock.fastForward(18_000)
  await shows('.bubble', 'Saw nothing')
  expect(photoGivenTo(app)).toMatchObject({ ok: false, errorCode: 'CAMERA_TIMEOUT' })
  // A stream is active as long as one of its tracks is live. The page must therefore stop the
  // tracks also when it gives up.
  expect(await page.evaluate('window.camera.active')).toBe(false)
})

test('against a server: a first task, the drawers, the phone app, and pairings that do not hold', async () => {
  const server = await startWebServer([
    { toolCalls: [{ name: 'fs_read_file', args: { filePath: 'none.txt' } }] },
    { text: 'Nothing there' },
    { reasoning: 'Thinking it over\nat length', holdEnd: never },
    { toolCalls: [{ name: 'camera_look', args: { focus: 'face' } }] },
    { text: 'A line\n'.repeat(100) },
    { text: 'While he speaks' },
    { text: 'In another session' },
    { text: 'Sent once' },
  ])
  // Others go on in these: what the user writes gets into them only when told to.
  const gateway = await server.connect('/gateway')
  // Packs what began the conversation along with the text. The list of sessions is checked further
  // down for showing only the text.
  const triggered = (kind: string) => packMessageMeta(`hi from ${kind}`, { trigger: { kind } }, { role: 'user' })
  const ofPeer = '【内网 Agent 来信 · bob】\n来源 peerId：b；对端会话：-；跳数：1\n\nhi from a peer'
  for (const content of [triggered('channel'), ofPeer, triggered('alive')]) {
    const { id: sessionId } = await gateway.call('memory.session_create')
    await gateway.call('memory.message_append', { sessionId, role: 'user', content })
  }
  // None of the three conversations just made may open by itself, so the phone starts with an
  // empty one.
  const { page, bubbles, shows, swipe, send, network, url, heard } = await startPhone(
    `${server.origin}/#token=${server.token}`,
  )
  await shows('#messages', '这条会话还没有消息')
  await send('Look around')
  await shows('.msg-thinking-entry', /思考过程 · \d 轮/)
  expect(await bubbles()).toEqual(['Look around', 'Nothing there'])
  await send('Go on')
  await shows('#think-dock:not(.is-compact)', /执行中 · 第 \d 轮\s*Thinking it over\s*▸/)
  await page.tap('#stop')
  await shows('#voice-toast', '任务已停止')

  const openDrawer = () => page.locator('.drawer.open').evaluateAll((drawers) => drawers.map(({ id }) => id).join())
  // The rows share one page, so each starts from what the row before left. The second moves 40
  // across but 60 down and opens nothing; the third, 50 across and 5 down from the left edge,
  // opens the sessions. The fourth leaves that drawer open, while the fifth, higher up at y 30,
  // closes it. The sixth starts at the right edge and opens the settings.
  for (const [from, to, drawer] of [
    [[200, 400], [260, 400], ''],
    [[30, 400], [70, 460], ''],
    [[30, 400], [80, 405], 'session-drawer'],
    [[200, 400], [100, 400], 'session-drawer'],
    [[200, 30], [100, 30], ''],
    [[370, 400], [300, 400], 'settings-drawer'],
  ] as const) {
    await swipe([...from], [...to])
    await until(openDrawer).toBe(drawer)
    await until(() => page.evaluate('document.getAnimations().length')).toBe(0) // the next touch must find it in place
  }
  // Here the keyboard lies over the page, and the browser never tells that it has gone.
  const bodyHeight = () => page.evaluate('document.body.clientHeight')
  // Shadows the browser's own height with 400 and announces it, as a keyboard that covers part of
  // the page would.
  const tellHeight = `
    Object.defineProperty(visualViewport, 'height', { value: 400 })
    visualViewport.dispatchEvent(new Event('resize'))`
  await page.tap('#settings-close')
  await page.tap('#input')
  await page.evaluate(tellHeight)
  await until(bodyHeight).toBe(400)
  await page.evaluate('document.activeElement.blur()')
  // The viewport still claims 400 here. The full 780 must come back because the field lost its
  // focus, not because of another resize.
  await until(bodyHeight).toBe(780)
  await page.tap('#settings-open')

  await page.click('#theme-light')
  expect(await page.evaluate(`getComputedStyle(document.querySelector('.drawer')).backgroundColor`)).toBe(
    'rgb(236, 238, 236)',
  )
  // Looks for the CSS function `light-dark()` and for lookbehind in regular expressions in what is
  // really served. A lookbehind that a browser cannot parse would stop the whole script from
  // loading.
  for (const file of ['styles.css', 'page.js'])
    expect(await (await fetch(`${server.origin}/${file}`)).text(), 'what older browsers can’t read').not.toMatch(
      /light-dark\(|\(\?<[=!]/,
    )
  await page.click('[value="en"]')
  await shows('#settings-version', /^v\d/)

  // Inside the phone app, opened without the token in its address.
  await page.addInitScript(`
    window.asked = []
    window.ZolvarApp = {
      pageReady: () => asked.push('ready'),
      checkForUpdates: () => asked.push('update'),
      capturePhoto: (id, facing, edge) => __zolvarCameraResult(id, true, 'AAAA', edge, 3),
      notify: (title) => asked.push(title),
      changeComputer() { throw new Error('broken') },
    }`)
  // The script added above runs with this load, so `asked` starts empty and the page finds the
  // app's functions from its first line on.
  await page.goto(url.origin)
  await shows('[data-theme="light"] .msg-meta', /^You · /)

  const speech = await startSpeechService()
  addSpeechModels(server, speech.baseUrl)
  speech.transcribe = () => ({ body: { text: 'Look at me' } })
  const otherPage = await server.connect('/ws')
  await otherPage.call('desktop.set_permissions', { permissions: { camera: true } })
  await page.tap('#voice-toggle')
  await shows('#composer-voice-timer', /0:0[1-9]|0:[1-9]/)
  await page.tap('#composer-voice-confirm')
  await until(() => page.inputValue('#input')).toBe('Look at me')
  await page.tap('#send')
  await shows('[data-message-id]', 'A line')
  expect(photoGivenTo(server)).toMatchObject({ ok: true, facing: 'user', width: 1280, height: 3 })

  // The list follows its end, unless the user has left it.
  const toEnd = () => page.evaluate('messages.scrollHeight - messages.scrollTop - messages.clientHeight')
  // The distance between the view and the end of the list. Less than 2 leaves room for fractions
  // of a pixel, and so does the 298 after a move of 300.
  await until(toEnd).toBeLessThan(2)
  await page.mouse.move(200, 300)
  await page.mouse.wheel(0, -300)
  await until(toEnd).toBeGreaterThan(298)
  await page.tap('#settings-open')
  // A change of language writes the labels anew, which must not pull the list back to its end.
  await page.tap('[value="en"]')
  await page.tap('#settings-close')
  expect(await toEnd()).toBeGreaterThan(298)

  // What the user is saying is for the conversation in view, which therefore stays.
  await page.tap('#voice-toggle')
  await shows('#composer-voice-timer', /0:0[1-9]|0:[1-9]/)
  // Sent without a session, this opens a new conversation. The phone hears of it but stays where
  // it is while recording; the same call after the recording is cancelled does take it along.
  await otherPage.call('task.submit', { text: 'Meanwhile' })
  await until(() => heard.join()).toMatch(/task\.completed.*While he speaks/s)
  await shows('#voice-toast', 'Task completed')
  expect(await bubbles()).toContain('Look at me')
  await page.tap('#composer-voice-cancel')

  await otherPage.call('task.submit', { text: 'From elsewhere' })
  await until(bubbles).toEqual(['From elsewhere', 'In another session'])
  await page.tap('#sessions-open')
  // The trace of packed data would be an opening brace with a quote, as in the messages appended
  // at the start.
  expect(await page.textContent('#sessions'), 'what a message carries beside its text').not.toContain('{"')
  await page.tap('.session:has-text("Look around")')
  await shows('.bubble', 'Look around')
  expect(await page.evaluate('messages.scrollTop')).toBe(0)

  // It arrives, and the phone never hears that it did.
  network.loseAnswers()
  await send('Send the mail')
  // The phone can no longer hear the end of its task, so the other connection is asked for it.
  // Only then is the network cut.
  await otherPage.nextEvent(({ type, summary }) => type === 'task.completed' && summary === 'Sent once')
  network.lose()
  await until(() => page.inputValue('#input')).toBe('Send the mail')
  network.restore()
  await shows('[data-message-id]', 'Sent once')
  // The page has not been loaded again since the app came in, so this is one list. The three
  // notices are for "Look at me", "Meanwhile" and "From elsewhere"; the end of "Send the mail"
  // went unheard and adds none.
  expect(await page.evaluate('asked')).toEqual(['ready', 'ready', ...Array(3).fill('Task completed'), 'ready'])
  await page.tap('#settings-open')
  await page.tap('#settings-reconnect') // which loads the page anew, with what was in the field
  await page.waitForURL(url.origin)
  await shows('[data-message-id]', 'Sent once')
  await page.tap('#send')
  await until(() => page.inputValue('#input')).toBe('')
  await until(async () => (await bubbles()).slice(-2)).toEqual(['Send the mail', 'Sent once'])
  // The script has eight replies, and they were used up before the last tap on send. A ninth
  // request would mean that the mail had been sent twice.
  expect(server.model.requests).toHaveLength(8)

  network.lose()
  await shows('#voice-toast', /reconnecting|Connection failed/)
  await send('Not lost')
  await until(() => page.inputValue('#input')).toBe('Not lost')
  expect(await bubbles()).not.toContain('Not lost')
  for (const button of ['#settings-check-update', '#settings-change-computer']) {
    await page.tap('#settings-open')
    await page.tap(button)
  }
  await shows('#voice-toast', 'Scan the computer QR code again')
  // The list began anew with the page that the reconnect loaded. `changeComputer` throws and
  // leaves no entry, and the user gets the advice to scan the code again instead.
  expect(await page.evaluate('asked')).toEqual(['ready', 'ready', 'update'])

  network.restore()
  await page.goto(`${url.origin}/#token=wrong`)
  await shows('#voice-toast', 'Pairing expired')
  // The bare address was enough earlier, thanks to the kept pairing. After a token that was
  // refused, the page has none to fall back on.
  await page.goto(`${url.origin}/index.html`)
  await shows('#voice-toast', 'Missing pairing token')
})
