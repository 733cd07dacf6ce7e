/*
 * Drives the desktop app through whole turns against a scripted model, and compares what the
 * window shows, what the ledger holds and what the model was sent. Script entries are used up in
 * the order of the requests, so a turn that calls a tool takes at least two, and the request
 * numbers below follow from that. Promises hold an answer open while a test acts in the middle of
 * a turn. What is written or drawn a little later is polled with `until`. The steps of a test
 * build on one another and can't be reordered; between tests only constants and helpers are
 * shared.
 */
import { once } from 'node:events'
import { existsSync, globSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import type { AgentServiceEvent } from '../../../src/entrances/agent-service.ts'
import { unpackMessageMeta } from '../../../src/foundation/messages/message-meta.ts'
import { RUNTIME_BY_TIER_FILE } from '../../../src/foundation/settings/model-runtime-by-tier.ts'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { type DesktopOptions, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { until } from '../../fixtures/waiting.ts'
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
import { openSettings } from '../settings/settings-steps.ts'
import { answers, call, NEVER, replies, stored, toasts, writes } from './turn-steps.ts'

/**
 * The `s` flag lets `.*` run across line breaks: the notice must open the text, while the tool's
 * name may stand on any later line.
 */
const RECOVERED = expect.stringMatching(
  /^上一轮没有收尾（程序重启 \/ 连接断开 \/ 运行被中断），以下为已保存的思考过程。.*fs_write_file/s,
)

/** What a crash leaves in the ledger of a turn that has written a file. */
const checkpointed = { status: 'running', tools: [{ name: 'fs_write_file' }] }

/**
 * The settings are written as a file into the user data folder, under the key `default`, by the
 * `prepare` step of the desktop options.
 */
const withRuntime = (values: object): DesktopOptions => ({
  prepare: ({ userData }) => writeFileSync(join(userData, RUNTIME_BY_TIER_FILE), JSON.stringify({ default: values })),
})

test('a turn with tools is shown and stored, the next one builds on it, and a restart finds both', async () => {
  // Holds the end of the first answer, so that the menu can be opened while the turn still runs.
  const firstAnswer = Promise.withResolvers<void>()
  const app = await startDesktop([
    writes('a.txt'),
    { text: ['It is ', '**written**.'], holdEnd: firstAnswer.promise },
    { text: 'Welcome.' },
    writes('a.txt'),
    { text: 'It was changed.' },
  ])
  await send(app.page, 'write a file')
  // The asterisks are still there because the answer is open. Once it has ended the same text
  // reads 'It is written.', so the two forms tell a running turn from a finished one.
  await until(() => answers(app.page)).toEqual(['It is **written**.'])
  // Must come before the release below: the later check on the menu says something only if the
  // menu was open when the turn ended.
  await app.page.click('#composer-workspace-trigger')
  firstAnswer.resolve()
  await answered(app.page, 'It is written.')
  expect(readFileSync(join(app.workspace, 'a.txt'), 'utf8')).toBe('hello\n')
  expect(await replies(app.page).textContent()).toContain('变更：1 个文件')
  expect(textOfRequest(app.model.requests[0]!), 'the turn is told nothing of itself').not.toContain('工作记忆')

  // The ledger keeps the Markdown source, the window shows the rendered text. That is why the
  // expected strings differ by the asterisks.
  const { rows, texts, run, tools } = await stored(app.page)
  expect(texts).toEqual(['write a file', 'It is **written**.'])
  expect(run).toMatchObject({ status: 'completed', userMessageId: rows[0]?.id, assistantMessageId: rows[1]?.id })
  expect(rows[1]?.reasoning).toBe('I write a.txt')
  expect(unpackMessageMeta(rows[1]?.content).meta).toMatchObject({
    traceRunId: run?.runId,
    modelId: 'scripted',
    undoTurnId: expect.stringMatching(/^turn-/),
  })
  expect(tools).toMatchObject([{ name: 'fs_write_file', diff: { created: true } }])
  expect(await app.page.isVisible('#composer-workspace-menu'), 'the end of a turn closes no menu').toBe(true)

  await send(app.page, 'thanks')
  await answered(app.page, 'Welcome.')
  // The first turn took requests 0 and 1, one for the tool call and one for the text, so index 2
  // is the first of the second turn. The list must have exactly four messages: the earlier turn
  // comes back as question and answer with its reasoning, without separate tool messages.
  expect(app.model.requests[2]?.body.messages).toMatchObject([
    { role: 'system' },
    { role: 'user', content: 'write a file' },
    { role: 'assistant', content: 'It is **written**.', reasoning_content: 'I write a.txt' },
    { role: 'user', content: expect.stringContaining('thanks') },
  ])
  expect(await app.page.locator('.msg-turn-footer').count()).toBe(2)

  await app.restart()
  await until(() => answers(app.page)).toEqual(['It is written.', 'Welcome.'])
  // Until its class for loading is gone, the thinking of the old turn isn't filled in yet.
  await replies(app.page).first().locator('.msg-thinking-outer:not(.msg-thinking-hydrating)').waitFor()

  // The agent still has its old text before it.
  writeFileSync(join(app.workspace, 'a.txt'), 'mended by hand\n')
  // The script writes a.txt once more, but the file has changed on disk since the agent wrote it.
  // The tool must refuse, tell the model so in the next request, and leave the text written by
  // hand.
  await send(app.page, 'write it again')
  await answered(app.page, 'It was changed.')
  expect(textOfRequest(app.model.requests.at(-1)!)).toContain('FILE_NOT_SEEN')
  expect(readFileSync(join(app.workspace, 'a.txt'), 'utf8')).toBe('mended by hand\n')
})

test('a stopped and a failed turn keep their thinking, and the session goes on after each', async () => {
  // Entries 1 and 2 serve the stopped turn, 3 and 4 the failed one, and 5 the turn that succeeds.
  const { page, model } = await startDesktop([
    { ...writes('a.txt'), text: 'The first chapter' },
    { text: 'half an ans', holdEnd: NEVER },
    { ...writes('b.txt'), text: 'The second one' },
    { text: 'As I was say', streamError: { message: 'no such thing' } },
    { text: 'Done after all.' },
  ])
  // The next turn knows what has been said and done.
  const whatWasDone = expect.stringMatching(/^half an ans\n\n已停止生成。.*fs_write_file：a.txt.*The first chapter$/s)
  await send(page, 'start')
  await until(() => answers(page)).toEqual(['half an ans'])
  // While a turn runs, the send button stops it.
  await page.click('#composer-send-btn')
  // Request 2 is the one held open. Waiting for its hang-up shows that the stop reached the
  // model's connection and not just the window.
  await (await model.received(2)).hungUp
  await until(() => stored(page)).toMatchObject({
    status: 'stopped',
    texts: ['start', whatWasDone],
    tools: [{ name: 'fs_write_file' }],
  })
  // The window shows less than the ledger has: the tool and the text of the first round are stored
  // for the next turn, but are not part of the visible answer.
  expect(await answers(page)).toEqual(['half an ans\n\n已停止生成。'])
  await page.waitForSelector('[data-action=withdraw]')
  const sessionId = await viewedSession(page)
  // Leaving the session and coming back has the list built again from what is stored, so the
  // summary below doesn't rest on what was drawn during the turn.
  await newChat(page)
  await view(page, sessionId)
  expect(await page.locator('.msg-thinking-outer-summary').allInnerTexts()).toEqual(['已停止'])

  await send(page, 'go on')
  await until(() => stored(page)).toMatchObject({ status: 'failed', tools: [{ name: 'fs_write_file' }] })
  const failure = expect.stringMatching(
    /^调用失败：.*no such thing.*As I was say.*fs_write_file：b.txt.*The second one$/s,
  )
  expect(await page.locator('.msg.assistant.error > .msg-answer').innerText()).toMatch(/^调用失败：.*no such thing/)

  await send(page, 'once more')
  await answered(page, 'Done after all.')
  // Two rows a turn, also for the stopped and the failed one. Questions and answers keep
  // alternating, and no partial answer is stored beside its closing text.
  expect((await stored(page)).texts).toEqual(['start', whatWasDone, 'go on', failure, 'once more', 'Done after all.'])

  // Read again, in English, neither of the two ends passes for a success.
  await page.locator('.language-choice[data-language=en]').dispatchEvent('click')
  await reload(page)
  // Two summaries for three turns: the last one had neither tools nor reasoning to show.
  await until(() => page.locator('.msg-thinking-outer-summary').allInnerTexts()).toEqual(['Stopped', 'Stopped'])
  expect(await page.locator('.msg.assistant.error > .msg-answer').innerText()).toMatch(
    /^The request failed: .*no such thing/,
  )
})

test('a turn pauses at its round limit, and goes on from there, also after a reload', async () => {
  const ROUNDS = 15
  // Tells by the request itself whether the turn was continued. The script can then be a function
  // that answers with yet another file until the limit stops it, and no count of entries has to
  // fit.
  const isContinued = (request: { body: object }) =>
    /本段工具轮次已达上限|继续上次任务/.test(JSON.stringify(request.body))
  const { page, model } = await startDesktop(
    (request, index) => (isContinued(request) ? { text: 'All written.' } : writes(`f${index}.txt`)),
    withRuntime({ agentMaxRounds: ROUNDS }),
  )
  await send(page, 'write many')
  await page.waitForSelector('.msg-continue-row')
  const paused = await stored(page)
  expect(paused.status).toBe('stopped')
  // Each round makes one tool call, so the tool count and the round count are both 15: the text
  // reads 工具 15/600，最多 15 轮.
  expect(paused.texts[1]).toContain(`（本段预算用完（工具 ${ROUNDS}/600，最多 ${ROUNDS} 轮），已在断点处停下`)

  // An empty message is enough to go on with a paused turn. It adds no question of its own.
  await send(page, '')
  await answered(page, 'All written.')
  const { messages } = model.requests.at(-1)!.body
  expect(messages[1]?.content).toContain('write many')
  expect(messages.at(-1)?.content, 'a picture goes along only once').toContain('图片')
  // The continued request still carries the results of all 15 rounds, so the model needn't repeat
  // any of them.
  expect(messages.filter(({ role }) => role === 'tool')).toHaveLength(ROUNDS)
  expect(await answers(page)).toEqual(['All written.'])
  expect(await page.locator('.msg-continue-row').count()).toBe(0)
  const done = await stored(page)
  // Going on keeps the run: its id is the one from before the pause, and its trace still has 15
  // tools, neither lost nor doubled.
  expect(done.run).toMatchObject({ runId: paused.run?.runId, status: 'completed' })
  expect(done.tools).toHaveLength(ROUNDS)

  // Both of its stored replies go with it.
  await page.hover('.msg-turn')
  await page.click('[data-action=withdraw]')
  await until(() => stored(page)).toMatchObject({ texts: [] })

  // Bound since to a peer, which gets what the user types there: it is none that could go on with this.
  await send(page, 'write more')
  // This second turn reaches the limit the same way, as its requests hold none of the words that
  // `isContinued` looks for.
  await page.waitForSelector('.msg-continue-row')
  await page.evaluate(`zolvia.peerLinkSession('${await viewedSession(page)}', 'peer_bob')`)
  // After the reload nothing of the pause is left in the page's memory, so the row and what it
  // needs must come from storage.
  await reload(page)
  await page.click('.msg-continue-row button')
  await answered(page, 'All written.')
  // The pattern takes any number, because the request index has moved on since the first turn and
  // the files no longer begin at f0.
  expect(textOfRequest(model.requests.at(-1)!), 'the model knows what it has done').toMatch(/fs_write_file：f\d+\.txt/)
})

test('a turn that loses the network waits, and goes on when the user says so, with the settings as they are then', async () => {
  // 18 characters taken 30 times make 540, and `trim` takes the last space, which leaves 539.
  // Without it the space would stand before the line breaks in `whole`.
  const chapter = 'She has no house. '.repeat(30).trim()
  const whole = `${chapter}\n\nBack again.`
  const begins = { ...writes('a.txt'), text: chapter }
  // The second entry breaks the connection after 'half', and the third answers the attempt after
  // it.
  const { page, model } = await startDesktop([begins, { text: 'half', drop: true }, { text: 'Back again.' }])
  await send(page, 'write')
  await page.waitForSelector('.msg-continue-row')
  expect(await toasts(page)).toContain('模型连接中断')
  expect(await answers(page)).toEqual(['half'])
  // A lost connection leaves the run at 'running' and stores no answer yet. This differs from the
  // round limit, which sets the run to 'stopped' and stores a closing text.
  expect(await stored(page)).toMatchObject({ status: 'running', texts: ['write'], tools: [{ name: 'fs_write_file' }] })

  // The key is replaced during the pause. The third request has to carry the new one, which shows
  // that going on reads the settings again.
  await openSettings(page, 'defined')
  await page.click('#defined-model-list button')
  await page.fill('#defined-model-editor-api-key', 'sk-mended')
  await page.click('#defined-model-editor-save')
  await page.waitForSelector('#defined-model-list')
  await page.keyboard.press('Escape')
  await send(page, '继续') // as the toast has it
  await answered(page, 'Back again.')
  expect(model.requests[2]?.headers.authorization).toBe('Bearer sk-mended')
  // The chapter of the completed round is kept, and the broken 'half' is replaced by the new
  // attempt: `whole` has the first and not the second.
  expect(await answers(page)).toEqual([whole])
  const last = { role: 'tool', content: expect.stringContaining('图片') }
  expect(model.requests[2]?.body.messages.at(-1), 'the model knows what it has done, and does not see').toMatchObject(
    last,
  )
  expect(await stored(page)).toMatchObject({
    status: 'completed',
    texts: ['write', whole],
    tools: [{ name: 'fs_write_file' }],
  })
})

test('a paused turn offers to go on until it is taken back or a newer message ends it, also one that waited', async () => {
  const lost = { text: 'half', drop: true }
  const planned = Promise.withResolvers<void>()
  // One line for each paused turn: requests 1 to 3, then 4 and 5, then 6 to 9, where 8 belongs to
  // the plan and 9 to the newer message.
  const { page, model } = await startDesktop([
    ...[writes('a.txt'), lost, { text: 'Back again.' }],
    ...[writes('b.txt'), lost],
    ...[writes('c.txt'), lost, { text: 'Planned.', holdEnd: planned.promise }, { text: 'Newer.' }],
  ])
  const other = await viewedSession(page)
  await call(page, 'memory.message_append', { sessionId: other, role: 'user', content: 'elsewhere' })
  const sessionId = await newChat(page)
  // Going to the other session and back removes the row from view, so the second wait shows that
  // the offer is made again and was not just left standing.
  async function pauseAndReturn(text: string) {
    await send(page, text)
    await page.waitForSelector('.msg-continue-row')
    await view(page, other)
    await view(page, sessionId)
    await page.waitForSelector('.msg-continue-row')
  }
  await pauseAndReturn('write')
  expect(await stored(page)).toMatchObject({ status: 'running', texts: ['write'] })
  await page.click('.msg-continue-row button')
  await answered(page, 'Back again.')
  expect(await stored(page)).toMatchObject({ status: 'completed', texts: ['write', 'Back again.'] })

  await pauseAndReturn('write more')
  await page.locator('.msg-turn').last().hover()
  // All three actions run in one script, with no round trip between them. Separate clicks would
  // give the withdrawal time to finish, and the button would be gone before it could be pressed.
  await page.evaluate(`{
    const row = document.querySelector('.msg-continue-row button')
    ;[...document.querySelectorAll('[data-action=withdraw]')].at(-1).click()
    row.click()
    document.getElementById('chat-form').requestSubmit()
  }`)
  await until(() => questions(page)).toEqual(['write'])
  // Three requests of the first turn and two of this one make five. A sixth would come from the
  // button or the form.
  expect(model.requests, 'what is being taken back does not go on').toHaveLength(5)
  expect(await page.locator('.msg-continue-row').count()).toBe(0)

  await pauseAndReturn('write on')
  // `void` drops the promise of `plansRunNow`, so `evaluate` returns without waiting for it and
  // the test can act while the plan runs.
  await page.evaluate(`zolvia.plansSave({ name: 'p', prompt: 'go', trigger: 'idle', sessionId: '${sessionId}' })
    .then(({ plan }) => void zolvia.plansRunNow(plan.id))`)
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("Planned.")')
  // The plan's answer is still held, so this message has to queue. It is sent once `planned` is
  // resolved.
  await send(page, 'something else')
  await page.waitForSelector('.composer-queue-item')
  planned.resolve()
  await answered(page, 'Newer.')
  // The four rows skipped are the first question and its answer, 'write on' and the plan's
  // question. The closing text of the paused turn comes after the plan's answer: it is the newer
  // message that ends the pause, not the plan.
  expect((await stored(page)).texts.slice(4)).toEqual([
    'Planned.',
    expect.stringContaining('fs_write_file：c.txt'),
    'something else',
    'Newer.',
  ])
  expect(textOfRequest(model.requests.at(-1)!), 'the model knows what was done').toContain('fs_write_file：c.txt')
})

test('a question and an answer that could not be stored are shown, and the user is told', async () => {
  const { page, userData } = await startDesktop([{ text: 'Kept nowhere.' }])
  // `using` closes this second connection when the test ends. The timeout lets it wait for a lock
  // that the app may hold on the same database.
  using store = new DatabaseSync(join(userData, globSync('**/ledger.sqlite', { cwd: userData })[0]!), {
    timeout: WAIT_LIMIT_MS,
  })
  // Inserts into `messages` fail from here on, while the other tables can still be written. The
  // turn itself can therefore run to its end.
  store.exec(`CREATE TRIGGER full BEFORE INSERT ON messages BEGIN SELECT RAISE(FAIL, 'disk full'); END`)
  await send(page, 'hello')
  for (const notice of ['消息未能保存', '回答未能保存']) await until(() => toasts(page)).toContain(notice)
  await until(() => answers(page)).toEqual(['Kept nowhere.'])
})

test('a turn that a reload or a crash cut off is closed at the next visit, and nothing is sent after it unasked', async () => {
  const hangs = { holdStart: NEVER }
  const answersLater = [{ text: 'Still here.' }, { text: 'Committed.' }]
  // Each file is followed by a request that never gets an answer, so both turns are cut off in
  // their second round. The last two entries are for the time after the restart.
  const app = await startDesktop([writes('a.txt'), hangs, writes('b.txt'), hangs, ...answersLater])
  await send(app.page, 'first')
  const cutOff = await app.model.received(2)
  // The checkpoint must be in the ledger before the page goes, or there would be nothing to
  // recover the turn from.
  await until(() => stored(app.page)).toMatchObject(checkpointed)
  await reload(app.page)
  await cutOff.hungUp
  await until(() => answers(app.page)).toEqual([RECOVERED])

  await send(app.page, 'second')
  await app.model.received(4)
  await until(() => stored(app.page)).toMatchObject(checkpointed)
  // Sent during a running turn, so it waits in the queue and is still there when the app is
  // killed.
  await send(app.page, 'now commit')
  await app.page.waitForSelector('.composer-queue-item')
  await app.kill()
  // The restart waits until no process of the old app is left.
  await until(app.processes).toEqual([])
  await app.restart()
  await until(() => answers(app.page)).toEqual([RECOVERED, RECOVERED])
  const recovered = await stored(app.page)
  expect(recovered).toMatchObject({ ...checkpointed, status: 'stopped' })
  const facts = unpackMessageMeta(recovered.rows.at(-1)?.content).meta
  expect(facts).toMatchObject({ modelId: 'scripted', undoTurnId: expect.stringMatching(/^turn-/) })
  expect(await replies(app.page).locator('.msg-thinking-outer').count()).toBe(2)

  // The queued message survives the crash but is held back. The count stays at the four requests
  // made before the kill.
  await app.page.waitForSelector('#composer-queue.is-paused')
  expect(app.model.requests).toHaveLength(4)

  // It can still be taken back, with its file.
  await app.page.locator('.msg-turn').last().hover()
  await app.page.locator('[data-action=withdraw]').last().click()
  await until(() => readdirSync(app.workspace)).not.toContain('b.txt')
  await until(() => questions(app.page)).toEqual(['first'])
  // The user's own message sets the queue going again: 'third' gets 'Still here.', then 'now
  // commit' gets 'Committed.', which is the answer waited for below.
  await send(app.page, 'third')
  await answered(app.page, 'Committed.')
  // Index 4 is the request of 'third'. It knows of a.txt from the first turn, which was recovered
  // and not taken back.
  expect(textOfRequest(app.model.requests[4]!), 'the model knows what it has done').toMatch(/fs_write_file[：（]a\.txt/)
  const later = ['third', 'Still here.', 'now commit', 'Committed.']
  expect((await stored(app.page)).texts).toEqual(['first', RECOVERED, ...later])
})

test('a check that failed after a change is noted under the answer, and kept from the model', async () => {
  // The command prints 1 to 99 and a line of its own, then exits with 1. `verify` marks it as a
  // check, and the model calls the work done all the same.
  const { page, model } = await startDesktop([
    writes('a.js'),
    { toolCalls: [{ name: 'host_exec', args: { command: 'seq 99; echo "2 failed"; exit 1', verify: true } }] },
    { text: 'All is well.' },
    { text: 'Sorry.' },
  ])
  await send(page, 'change it')
  await answered(page, 'All is well.')
  expect(await replies(page).locator('blockquote').innerText()).toContain('完成验收')
  expect(await stored(page)).toMatchObject({
    status: 'completed',
    texts: ['change it', expect.stringContaining('完成验收')],
  })

  await reload(page)
  await page.click('.msg-thinking-outer:not(.msg-thinking-hydrating) > summary')
  // The step shows the exit code and then the output from its first lines, 1 and 2.
  expect(await page.locator('.msg-thinking-tool-failed').textContent()).toMatch(/ → exit 1 · 1\n2\n/)

  await send(page, 'is it?')
  // `toBe` compares the whole string, so the note under the answer, which is stored with it, must
  // not be in the request. The first turn took three requests, which makes this the fourth.
  expect((await model.received(4)).body.messages[2]?.content).toBe('All is well.')
})

test('a question too long to be sent whole is told, a history beyond the budget folded, and the fold archived', async () => {
  const { page, model } = await startDesktop([{ text: 'Short again.' }], withRuntime({ contextWindow: 32_768 }))
  const sessionId = await viewedSession(page)
  // Five characters taken 1200 times make 6000, so the twelve rows below hold 72,000 characters.
  const long = '很长的话。'.repeat(1200)
  for (let i = 0; i < 12; i++)
    await call(page, 'memory.message_append', { sessionId, role: i % 2 ? 'assistant' : 'user', content: long })
  // The rows were written past the window, which reads them only now.
  await reload(page)
  // The instruction stands at the very end, after 30,000 letters. It reaches the model only if the
  // shortening keeps the tail.
  await send(page, `${'a'.repeat(30_000)} sum it up`)
  await until(() => toasts(page)).toContain('消息太长，模型只会看到开头和结尾')
  await until(() => toasts(page)).toContain('上下文已压缩')
  await answered(page, 'Short again.')
  const request = textOfRequest(await model.received(1))
  expect(request).toContain('sum it up')
  // The history alone has 72,000 characters and the question comes on top, so a request below that
  // can't contain everything.
  expect(request.length).toBeLessThan(12 * long.length)
  expect(await call(page, 'memory.compaction_recent', { sessionId })).toContainEqual(
    expect.objectContaining({ summaryText: expect.stringMatching(/^折叠：/) }),
  )
})

test('a turn that ends while another session is in view stays out of that one, but its failure is told', async () => {
  const [slow, late] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const { page, model } = await startDesktop([
    { text: 'For the first.', holdEnd: slow.promise },
    { text: 'For the second.' },
    { status: 402, holdStart: late.promise, body: { error: { message: 'no money left' } } },
  ])
  const first = await viewedSession(page)
  await send(page, 'slow one')
  await model.received(1)
  const second = await newChat(page)
  await send(page, 'quick one')
  await answered(page, 'For the second.')
  // The first session's turn is still open at this point, and nothing of it may get into the
  // request of the second.
  expect(textOfRequest(await model.received(2))).not.toContain('slow one')

  slow.resolve()
  // Waits until no session is marked as thinking, which is when the first turn has ended. Checked
  // earlier, the next line would pass without showing anything.
  await page.waitForSelector('.history-row.thinking', { state: 'detached' })
  expect(await answers(page)).toEqual(['For the second.'])
  await view(page, first)
  await until(() => answers(page)).toEqual(['For the first.'])

  await send(page, 'in vain')
  await model.received(3)
  // The view changes before the answer is released, so the failure arrives while its session is
  // out of sight.
  await view(page, second)
  late.resolve()
  await page.locator('.agent-toast', { hasText: '任务未完成' }).getByText('no money left').waitFor()
})

test('an answer that was cut off is told as not done', async () => {
  const { page } = await startDesktop([{ text: 'Half of', finishReason: 'length' }])
  await send(page, 'go')
  await page.locator('.agent-toast', { hasText: '任务未完成' }).getByText('Half of').waitFor()
})

test('tasks of the agent service run in the window, each when its session is free, and hear of their stop and end', async () => {
  const server = createServer()
  onTestFinished(() => void server.close())
  // Listens before the app starts, so the connection can't be missed. `once` resolves to the list
  // of the event's arguments, hence the tuple.
  const connected = once(server, 'connection') as Promise<[Socket]>
  // The app's Node processes load the tap module at their start through NODE_OPTIONS, and it
  // learns the port of this server from the environment.
  const env = {
    AGENT_SERVICE_TAP_PORT: String(await listen(server)),
    NODE_OPTIONS: `--import ${new URL('../../fixtures/desktop/agent-service-tap.ts', import.meta.url)}`,
  }
  // The test adds entries to this list as it goes, and requests take them from the front. Once it
  // is empty the answer is 'Done.', so a section must have used up its entries before the next one
  // adds more.
  const script: ScriptedAnswer[] = [{ holdStart: NEVER }, { text: 'Task done.' }]
  const { page, model } = await startDesktop(() => script.shift() ?? { text: 'Done.' }, { env })
  const [socket] = await connected
  const events: AgentServiceEvent[] = []
  createInterface({ input: socket }).on('line', (line) => events.push(JSON.parse(line)))
  const ask = (request: object) => socket.write(`${JSON.stringify(request)}\n`)
  const ends = () => events.filter(({ type }) => /completed|failed|stopped/.test(type))

  const before = await viewedSession(page)
  // Without a `sessionId` the task gets a session of its own, and the window moves there.
  ask({ submit: { text: 'from the phone' } })
  await model.received(1)
  const sessionId = await viewedSession(page)
  expect(sessionId).not.toBe(before)
  // The first task still holds the session, so this one waits. The stop right after it ends only
  // the running one, and the waiting one then gets 'Task done.'.
  ask({ submit: { text: 'a little early', sessionId } })
  ask({ stop: { sessionId } })
  await answered(page, 'Task done.')
  await until(ends).toMatchObject([
    { type: 'task.stopped', sessionId },
    { type: 'task.completed', sessionId, summary: 'Task done.' },
  ])
  expect((await stored(page)).texts).toEqual(['from the phone', '已停止生成。', 'a little early', 'Task done.'])

  // The user is in the middle of a sentence, which must not go to the task's conversation.
  await newChat(page)
  await page.focus('#chat-input')
  // The task arrives after the first word, while the typing goes on. The sentence must stay whole
  // in its own chat, and the view changes after it.
  for (const word of ['meant', ' for', ' me']) {
    await page.keyboard.type(word)
    if (word === 'meant') ask({ submit: { text: 'in between', sessionId } })
  }
  await until(() => viewedSession(page)).toBe(sessionId)
  await until(() => ends().length).toBe(3)
  // Typed into the task's session just after the change of view, and dropped there. The draft
  // found again in the new chat doesn't have it either.
  await page.keyboard.type('lost')
  expect(await page.inputValue('#chat-input')).toBe('')
  await newChat(page)
  await until(() => page.inputValue('#chat-input')).toBe('meant for me')

  // A task that waits for the next pause can be stopped meanwhile, and ends once however often that is asked.
  ask({ submit: { text: 'delete it all', sessionId } })
  // Typing keeps the user busy, so the task stays queued long enough to be stopped. Each pass that
  // finds it queued asks three times, and the full list of ends below has just one for it, with an
  // empty summary.
  while (ends().length < 4) {
    await page.keyboard.type('x')
    if (events.at(-1)!.type === 'task.queued') for (const _tap of '123') ask({ stop: { sessionId } })
  }
  await page.fill('#chat-input', '')

  for (const text of ['one', 'and another at once']) ask({ submit: { text } })
  await until(() => ends().map(({ summary }) => summary)).toEqual([
    '已停止生成。',
    'Task done.',
    'Done.',
    '',
    'Done.',
    'Done.',
  ])

  // Through all doors of one session at once: each is answered before the next is asked.
  const shared = await newChat(page)
  await page.evaluate(`zolvia.plansSave({ name: 'p', prompt: 'go', trigger: 'idle', sessionId: '${shared}' })
    .then(({ plan }) => void zolvia.plansRunNow(plan.id))`)
  for (const text of ['by phone', 'by phone again']) ask({ submit: { text, sessionId: shared } })
  for (const text of ['here', 'here again']) await send(page, text)
  // Questions stand at the even places only if each is followed by its own answer. Two turns
  // running into each other would shift the list.
  const asked = async () => (await stored(page)).texts.filter((_text, at) => at % 2 === 0)
  await until(async () => (await stored(page)).texts.filter((text) => text === 'Done.')).toHaveLength(5)
  // Sorted, as the order in which the doors get their turn is not fixed.
  expect((await asked()).toSorted()).toEqual([
    expect.stringContaining('计划'),
    ...['by phone', 'by phone again', 'here', 'here again'],
  ])

  // A task that has lost its model, or its page, keeps nobody out of the session.
  const lost = [writes('a.txt'), { text: 'half', drop: true }]
  const submit = (text: string) => ask({ submit: { text, sessionId: shared } })
  // Three tasks lose the model after writing a file. The first is continued, the second is ended
  // by a newer message and the third by a reload, in that order.
  script.push(...lost, { text: 'Back again.' }, ...lost, { text: 'Instead.' }, ...lost, { text: 'All is well.' })
  submit('lost')
  await page.click('.msg-continue-row button')
  await answered(page, 'Back again.')
  submit('lost again')
  await page.waitForSelector('.msg-continue-row')
  await send(page, 'something else')
  await answered(page, 'Instead.')
  submit('lost with its page')
  await page.waitForSelector('.msg-continue-row')
  await reload(page)
  // The three ways out give three kinds of end: completed after going on, stopped by the newer
  // message, failed with the page.
  await until(() => ends().slice(-3)).toMatchObject([
    { type: 'task.completed', summary: 'Back again.' },
    { type: 'task.stopped' },
    { type: 'task.failed', error: '任务执行器未连接' },
  ])
  await send(page, 'after all')
  await answered(page, 'All is well.')

  // A task ends the user's own paused turn, like any newer message.
  script.push(...lost, { text: 'From afar.' })
  await send(page, 'mine')
  await page.waitForSelector('.msg-continue-row')
  submit('from the phone after all')
  await answered(page, 'From afar.')
  // Third from the end is the closing text of the user's paused turn; the task's question and its
  // answer follow it.
  expect((await stored(page)).texts.slice(-3)[0]).toContain('fs_write_file：a.txt')

  // One that waits begins in the new page, which is still opening its first conversation.
  script.push({ holdStart: NEVER }, { text: 'It has waited.' })
  for (const text of ['running', 'behind it']) submit(text)
  // One entry left means that the first task has made its request and hangs, while the second
  // hasn't begun. A reload before that would hit another state.
  await until(() => script.length).toBe(1)
  await reload(page)
  await until(() => ends().slice(-2)).toMatchObject([
    { type: 'task.failed', error: '任务执行器未连接' },
    { type: 'task.completed', summary: 'It has waited.' },
  ])

  // A plan that runs there meanwhile is no part of the task that is stopped.
  const planned = Promise.withResolvers<void>()
  script.push(...lost, { text: 'Planned.', holdEnd: planned.promise })
  submit('lost beside a plan')
  await page.waitForSelector('.msg-continue-row')
  // Runs the plan saved further up once more. It gets its answer while the task in the same
  // session is paused.
  await page.evaluate('zolvia.plansList().then(([plan]) => void zolvia.plansRunNow(plan.id))')
  await page.waitForSelector('#chat-list .msg.assistant.loading:has-text("Planned.")')
  ask({ stop: { sessionId: shared } })
  await until(() => ends().at(-1)).toMatchObject({ type: 'task.stopped' })
  planned.resolve()
  await answered(page, 'Planned.')

  // A newer task also ends one that has lost its model. Until then, whoever gave that one is told what it waits for.
  script.push(...lost, { text: 'The next.' })
  submit('lost and left')
  // Whoever gave the task sees the text so far and then the notice of the pause, both in the
  // streamed content.
  await until(() => events.at(-1)?.streamContent).toMatch(/half.*任务已暂停/s)
  submit('the next')
  await answered(page, 'The next.')
  await until(() => ends().slice(-2)).toMatchObject([
    { type: 'task.stopped' },
    { type: 'task.completed', summary: 'The next.' },
  ])

  // Whoever has set a goal from afar is not told after its first round that it is done.
  const start = { name: 'goal_start', args: { objective: 'all green' } }
  const round = Promise.withResolvers<void>()
  // The first two entries are the round that sets the goal. The third is the goal's next round,
  // held open so that the letter arrives during it.
  script.push({ toolCalls: [start] }, { text: 'Begun.' }, { text: 'Not yet.', holdStart: round.promise })
  ask({ submit: { text: 'until all is green' } })
  // The round is over but the goal is not, and `unfinished` says so.
  await until(() => ends().at(-1)).toMatchObject({ type: 'task.completed', summary: 'Begun.', unfinished: true })

  // The goal is none of a peer's, whose letter is answered, and it goes on after that.
  await until(() => script.length).toBe(0) // else the letter is answered before that round
  // The letter takes the first entry. The second keeps the goal's following round hanging, so no
  // further end can come after the letter's.
  script.push({ text: 'For bob.' }, { holdStart: NEVER })
  const letter = '【内网 Agent 来信 · bob】\n来源 peerId：peer_b\n\nhello'
  ask({ submit: { text: letter, source: 'peer', sessionId: ends().at(-1)!.sessionId } })
  await until(() => events.at(-1)).toMatchObject({ type: 'task.queued' })
  round.resolve()
  await until(() => ends().at(-1)).toMatchObject({ type: 'task.completed', summary: 'For bob.' })
  expect(ends().at(-1)).not.toHaveProperty('unfinished')
})

test('messages go only once the files are back, also after a crash, and what others wrote is shown where it lies', async () => {
  const app = await startDesktop([
    writes('a.txt'),
    { text: 'Written.' },
    writes('b.txt'),
    { text: 'half', holdEnd: NEVER },
    { text: 'Hello.' },
    writes('c.txt'),
    { text: 'Written again.' },
  ])
  // Takes back the last turn on the page. The pointer goes over the turn first, before its button
  // is pressed.
  const withdraw = async () => {
    await app.page.locator('.msg-turn').last().hover()
    await app.page.locator('[data-action=withdraw]').last().click()
  }
  const notice = () => app.page.locator('.agent-toast', { has: app.page.locator('code') })
  const read = (name: string) => readFileSync(join(app.workspace, name), 'utf8')
  await send(app.page, 'write')
  await answered(app.page, 'Written.')
  const sessionId = await viewedSession(app.page)
  writeFileSync(join(app.workspace, 'a.txt'), 'mine\n')

  const ofPhone = { sessionId, turnId: 'phone', taskId: 'phone' }
  // Marks the session as busy with a turn of another task. Until that is ended below, the
  // withdrawal is refused.
  await app.page.evaluate(`zolvia.agentBeginTurn(${JSON.stringify(ofPhone)})`)
  await withdraw()
  await until(() => toasts(app.page)).toContain('现在不能撤回')
  await app.page.evaluate(`zolvia.agentEndTurn(${JSON.stringify(ofPhone)})`)

  const question = () => app.page.locator('dialog[open] > .question > .question-text')
  const asideFolder = join(app.userData, 'undo-sessions', `${sessionId}.aside`)
  // A plain file lies where the folder would be, so nothing can be put into it. The withdrawal
  // must then ask, and Escape leaves both the message and the file as they were.
  writeFileSync(asideFolder, 'nothing can be set aside there')
  await withdraw()
  await until(() => question().innerText()).toContain('没能撤回文件')
  await app.page.keyboard.press('Escape')
  expect([await questions(app.page), read('a.txt')]).toEqual([['write'], 'mine\n'])
  rmSync(asideFolder)
  await withdraw()
  await until(() => notice().innerText()).toContain('a.txt')
  const place = await notice().locator('code').innerText()
  // The file was changed after the turn wrote it, so the changed text is kept in the place that
  // the notice names. The workspace loses the file, as the turn had created it.
  expect(readFileSync(join(place, 'files/a.txt'), 'utf8')).toBe('mine\n')
  expect(existsSync(join(app.workspace, 'a.txt'))).toBe(false)
  await until(() => questions(app.page)).toEqual([])
  // No field is focused here on purpose. The taken-back question is in the input again, and typing
  // adds to it.
  await app.page.keyboard.type(' it') // the notice leaves the keyboard to the message
  await until(() => app.page.inputValue('#chat-input')).toBe('write it')
  await notice().getByRole('button', { name: '关闭' }).click()
  await until(() => notice().count()).toBe(0)
  await app.page.keyboard.type(' again')
  expect(await app.page.inputValue('#chat-input')).toBe('write it again')

  await send(app.page, 'more')
  await until(() => answers(app.page)).toEqual(['half'])
  // Only what was stored before the kill can tell the next start which file to take back.
  await until(() => stored(app.page)).toMatchObject(checkpointed)
  await app.kill()
  await app.restart()
  await until(() => answers(app.page)).toEqual([RECOVERED])
  expect(read('b.txt')).toBe('hello\n')
  await withdraw()
  await until(() => questions(app.page)).toEqual([])
  expect(existsSync(join(app.workspace, 'b.txt'))).toBe(false)

  // Without a record the files stay, and who has changed some is asked.
  const loseRecords = () => rmSync(join(app.userData, 'undo-sessions', `${sessionId}.json`))
  await send(app.page, 'hello')
  await answered(app.page, 'Hello.')
  // A turn that used no tools can be taken back without its record and without a question.
  loseRecords()
  await withdraw()
  await until(() => questions(app.page)).toEqual([])
  await send(app.page, 'write again')
  await answered(app.page, 'Written again.')
  loseRecords()
  await withdraw()
  await until(() => question().innerText()).toContain('没找到这一轮的撤回记录')
  expect(await questions(app.page)).toEqual(['write again'])
  // After the user agrees the messages go, but c.txt stays: without the record its former state is
  // unknown.
  await app.page.click('dialog[open] [data-answer=ok]')
  await until(() => questions(app.page)).toEqual([])
  expect(read('c.txt')).toBe('hello\n')
})
