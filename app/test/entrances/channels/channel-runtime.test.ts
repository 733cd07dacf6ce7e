// The runtime and its client against the service on loopback. The turns are the test's, and so is the clock.
import { once } from 'node:events'
import { setImmediate as nextTick } from 'node:timers/promises'
import { WSClient } from '@wecom/aibot-node-sdk'
import { expect, onTestFinished, test, vi } from 'vitest'
import { userError } from '../../../src/agent/turn/turn-model.ts'
import { createChannelRuntime } from '../../../src/entrances/channels/channel-runtime.ts'
import { createChannelStore } from '../../../src/entrances/channels/channel-store.ts'
import type { ChannelTurnContext } from '../../../src/entrances/channels/channel-turn.ts'
import {
  type ChannelAttachment,
  conversationKeyOf,
  normalizeInboundBody,
} from '../../../src/entrances/channels/wecom/frames.ts'
import { codedError } from '../../../src/foundation/base/coded-error.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { BOT, startWecomService, textFrom } from '../../fixtures/servers/wecom-service.ts'

/** Waits for the sockets while the clock stands still. */
async function until(isMet: () => unknown) {
  // Polls with setImmediate, which stays real when the timers are faked, so socket events get
  // their turn between the checks.
  while (!isMet()) await nextTick()
}

/**
 * Brings up a service, a store and a runtime with one channel, and returns once the first login
 * has either worked or failed. A test then plays both sides: it sends messages through the service
 * and settles the turns by hand.
 */
async function startChannel(secret = BOT.secret) {
  const service = await startWecomService()
  vi.stubEnv('ZOLVAR_WECOM_URL', service.url)
  // setImmediate is left out of this list on purpose of the polling: until would never return if
  // it were faked too.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  const logged: string[] = []
  const log = (line: string) => void logged.push(line)
  // Stands in for the system's secret storage; the text survives the round trip but is not
  // encrypted.
  const secretStorage = { isEncryptionAvailable: () => true, encryptString: Buffer.from, decryptString: String }
  const store = createChannelStore({ userData: tempDir(), secretStorage, log })
  const { id } = store.createChannel({ ...BOT, secret, welcomeText: 'welcome' })
  const turns: (ChannelTurnContext & PromiseWithResolvers<string>)[] = []
  function runTurn(context: ChannelTurnContext) {
    // The context and the promise's resolve and reject share one object, so a test can read what a
    // turn was given and decide how it ends. An abort also settles it, which lets stopAll finish.
    const turn = { ...context, ...Promise.withResolvers<string>() }
    context.signal.addEventListener('abort', () => turn.resolve('aborted'))
    turns.push(turn)
    return turn.promise
  }
  const fetched: string[] = []
  // Nothing is downloaded. The address comes back as the problem text, which shows later which
  // attachment reached which turn.
  async function fetchAttachments(attachments: readonly ChannelAttachment[]) {
    fetched.push(...attachments.map(({ url }) => url))
    return attachments.map(({ url }) => ({ problem: url }))
  }
  const runtime = createChannelRuntime({ store, log, fetchAttachments, runTurn })
  // The runtime is stopped while the clock is still fake, because its timers belong to that clock.
  onTestFinished(async () => {
    await runtime.stopAll()
    vi.useRealTimers()
  })
  runtime.startEnabled()
  const state = () => runtime.statusOf(id)?.state
  await until(() => state() === 'online' || state() === 'error')
  return { service, store, runtime, id, turns, fetched, logged, state }
}

test("the service's own client takes the test's service for the real one", async () => {
  const service = await startWecomService()
  const logger = { debug() {}, info() {}, warn() {}, error() {} }
  const client = new WSClient({ ...BOT, wsUrl: service.url, logger }).connect()
  onTestFinished(() => client.disconnect())
  // The listener is attached before the message is sent, so the login has to be complete at this
  // point.
  await once(client as never, 'authenticated')
  service.message('r1', textFrom('ann', 'hi'))
  const [frame] = await once(client as never, 'message.text')
  await client.replyStream(frame, 's-1', 'hello', true)
  expect(service.streamOf('r1')).toEqual([{ id: 's-1', finish: true, content: 'hello' }])
})

test('what a message says, and whose conversation it is', () => {
  const image = { msgtype: 'image', image: { pic_url: ' u ', aeskey: 'k' } }
  // Text is trimmed and joined by line breaks, and voice counts as text. An image without a body
  // and a null item are skipped without spoiling the rest.
  const items = [textFrom('', ' a '), image, { msgtype: 'image' }, { msgtype: 'voice', voice: { content: 'b' } }, null]
  expect(normalizeInboundBody({ msgtype: 'mixed', mixed: { msg_item: items } })).toEqual({
    text: 'a\nb',
    attachments: [{ kind: 'image', url: 'u', name: '', aeskey: 'k' }],
  })
  // A group goes before the sender. With neither, the request id is used, so unrelated messages do
  // not end up in one conversation.
  const bodies = [{ chatid: 'g', from: { userid: 'ann' } }, { from: { userid: 'ann' } }, {}]
  expect(bodies.map((body) => conversationKeyOf(body, 'r1'))).toEqual(['g', 'single:ann', 'unknown:r1'])
})

test('a conversation runs one turn at a time, and a repeated message none', async () => {
  const { service, runtime, id, turns, fetched, logged } = await startChannel()
  service.message('r1', { ...textFrom('ann', 'first'), msgid: 'm1' })
  // A repeat is recognised by the request id here and by the message id in the next line, so
  // neither starts a turn.
  service.message('r1', textFrom('ann', 'repeat'))
  service.message('r2', { ...textFrom('ann', 'repeat'), msgid: 'm1' })
  service.message('r3', { ...textFrom('ann', ''), msgtype: 'image', image: { url: 'expires-soon' } })
  service.message('r4', textFrom('bob', 'beside'))
  // The welcome answers the last frame sent. Once it is there, the messages before it have been
  // handled and the turns can be counted.
  service.event('e1', { event: { eventtype: 'enter_chat' } })
  await until(() => service.sent('aibot_respond_welcome_msg').length)
  expect(turns.map(({ text }) => text)).toEqual(['first', 'beside'])
  expect(runtime.statusOf(id)?.busyConversations).toBe(2)
  // The image is fetched while its message still waits behind the first turn, since its address
  // may expire before that turn ends.
  expect(fetched).toEqual(['expires-soon'])

  // Each push carries the whole text so far. The three fall into one interval, so only 'one' is
  // sent.
  for (const text of ['o', 'on', 'one']) turns[0]!.sink.push(text)
  vi.advanceTimersByTime(1000)
  // A user error is shown as it is. The plain error after it gives a general answer without the
  // path, and the details go to the log only.
  turns[0]!.reject(userError('未配置 API Key'))
  turns[1]!.reject(new Error('ENOENT /home/ann/private'))
  await until(() => turns.length === 3 && service.answerTo('r4'))
  expect(service.streamOf('r1').map(({ content }) => content)).toEqual(['已收到，正在处理…', 'one', '未配置 API Key'])
  expect(service.answerTo('r4')).toMatch(/^处理失败[^/]*$/)
  expect(logged.join()).toContain('/home/ann/private')
  expect(turns[2]!.attachments).toEqual([{ problem: 'expires-soon' }])

  service.message('r5', textFrom('ann', 'waits'))
  // Of these thirty, twenty are fetched, as the number of waiting messages is limited. The one
  // image from before makes 21 in all.
  for (let sent = 0; sent < 30; sent++)
    service.message(`flood${sent}`, { ...textFrom('ann', ''), msgtype: 'image', image: { url: `${sent}` } })
  await until(() => service.streamOf('flood29').length)
  expect(fetched.length, 'of what waits').toBe(1 + 20)
  await runtime.stopAll()
  await until(() => service.answerTo('r5'))
  // The running turn and the waiting message get the same notice. The turn's own result,
  // 'aborted', is not sent, and stopping starts no further turn.
  expect([service.answerTo('r3'), service.answerTo('r5'), turns.length]).toEqual([
    '（频道任务已中止）',
    '（频道任务已中止）',
    3,
  ])
})

test('a conversation stays in its project when its session is deleted under a turn', async () => {
  const { service, store, id, turns } = await startChannel()
  store.setConversationSession(id, 'single:ann', 's1')
  store.setConversationWorkspace(id, 'single:ann', '/other')
  service.message('r1', textFrom('ann', 'hi'))
  await until(() => turns.length)
  // The session is lost but the conversation's workspace must not be reset along with it, or the
  // next message would run in another project.
  turns[0]!.reject(codedError('SESSION_NOT_FOUND', 'gone'))
  await until(() => service.answerTo('r1'))
  expect(store.getConversation(id, 'single:ann')?.workspacePath).toBe('/other')
})

test('an answer outlasts a lost link, an expired stream and the size of a message', async () => {
  const { service, turns, state } = await startChannel()
  service.message('r1', textFrom('ann', 'hi'))
  await until(() => turns.length)
  service.dropLink()
  await until(() => state() === 'disconnected')
  // Only replies to the message are refused, so the answer has to go out as a push.
  service.errcodeFor = ({ cmd }) => (cmd === 'aibot_respond_msg' ? 846608 : 0)
  // Each character takes three bytes in UTF-8. 6826 of them make 20,478 bytes, and one more would
  // pass 20,480, so the text is cut there and the other 3174 go into a second message.
  const answer = '长'.repeat(10_000)
  turns[0]!.resolve(answer)
  // The answer is ready while the link is down and has to be kept until the reconnect, which comes
  // at exactly six seconds.
  await vi.advanceTimersByTimeAsync(5999)
  expect(state()).toBe('disconnected')
  vi.advanceTimersByTime(1)
  await until(() => service.sent('aibot_send_msg').length === 2)
  expect(service.sent('aibot_send_msg').map(({ body }) => body)).toEqual(
    [answer.slice(0, 6826), answer.slice(6826)].map((content) => ({
      msgtype: 'text',
      text: { content },
      userid: 'ann',
    })),
  )
})

test('an answer is sent until a link has lasted for it, whatever receipt came for the words before it', async () => {
  const { service, turns, state } = await startChannel()
  let drops = 0
  // Cuts the link on each of the first three frames that carry the answer and sends no receipt.
  // Other frames are accepted, so a receipt for earlier words must not be taken as one for the
  // answer.
  service.errcodeFor = ({ cmd, body }) => {
    if (drops === 3 || !(cmd === 'aibot_send_msg' || body?.stream?.finish)) return 0
    drops++
    service.dropLink()
    return null
  }
  service.message('r1', textFrom('ann', 'hi'))
  await until(() => turns.length) // the receipt for "received" is still on its way
  turns[0]!.resolve('yes')
  for (const lost of [1, 2, 3]) {
    await until(() => drops === lost && state() === 'disconnected')
    // A minute is enough for the longest wait between two attempts to connect.
    vi.advanceTimersByTime(60_000)
  }
  // The first loss hits the end of the stream, the next two hit pushes, and the third push is
  // taken.
  await until(() => service.sent('aibot_send_msg').length === 3)
  expect(service.sent('aibot_send_msg').at(-1)!.body).toMatchObject({ userid: 'ann', text: { content: 'yes' } })
})

test('an answer that the service refuses for a while arrives whole, and one that it never takes is given up', async () => {
  const { service, turns, logged } = await startChannel()
  const pushed = () => service.sent('aibot_send_msg').map(({ body }) => body!.text!.content)
  // Walks through the retries. For each wait it lets the refusals in the log catch up with the
  // pushes, gives the retry timer a chance to be set, and moves the clock. Moving it earlier would
  // pass no timer, and the next push would never come.
  async function passRefusals(...waits: number[]) {
    for (const seconds of waits) {
      const count = pushed().length
      await until(() => logged.filter((line) => line.includes('refused aibot_send_msg')).length === count)
      await nextTick()
      vi.advanceTimersByTime(seconds * 1000)
      await until(() => pushed().length > count)
    }
  }
  const answer = '长'.repeat(10_000)
  const rest = answer.slice(6826)
  // A push is counted before its code is chosen, so the first two are refused and the third is
  // taken.
  service.errcodeFor = ({ cmd }) => (cmd === 'aibot_send_msg' && pushed().length < 3 ? 45009 : 0)
  service.message('r1', textFrom('ann', 'the price list'))
  await until(() => turns.length)
  turns[0]!.resolve(answer)
  await until(() => pushed().length)
  await passRefusals(6, 12)
  // The first part went out as the reply and is not sent again; only the refused rest is repeated.
  expect([service.answerTo('r1'), ...pushed()]).toEqual([answer.slice(0, 6826), rest, rest, rest])

  logged.push('refused aibot_send_msg') // so that each push counts: the third was taken
  service.errcodeFor = ({ body }) => (body?.text?.content === 'unwanted' || body?.stream?.finish ? 40058 : 0)
  service.message('r2', textFrom('ann', 'more'))
  await until(() => turns.length === 2)
  turns[1]!.resolve('unwanted')
  await until(() => pushed().length === 4)
  // The wait doubles after each refusal. With the first push that makes five attempts over 90
  // seconds, and then the answer is given up and logged.
  await passRefusals(6, 12, 24, 48)
  await until(() => logged.join().includes('回复未能送达'))
  expect(pushed().slice(3)).toEqual(Array(5).fill('unwanted'))
})

test('a silent link is given up, and a push tells what became of it', async () => {
  const { service, runtime, id, state } = await startChannel()
  expect(await runtime.pushText(id, 'group', 'hi')).toMatchObject({ ack: 'ok' })
  expect(service.sent('aibot_send_msg')[0]!.body).toMatchObject({ chatid: 'group' })
  // A refusal is an answer too: the push fails, but the link stays online.
  service.errcodeFor = () => 93006
  await expect(runtime.pushText(id, 'group', 'hi')).rejects.toThrow('errcode=93006')
  expect(state()).toBe('online')

  // From here on nothing is answered, pings included. One ping goes out every 25 seconds, so four
  // are sent in 100 seconds.
  service.errcodeFor = () => null
  const unanswered = runtime.pushText(id, 'group', 'hi')
  vi.advanceTimersByTime(100_000)
  expect([(await unanswered).ack, state()]).toEqual(['timeout', 'online'])
  await until(() => service.sent('ping').length === 4)
  // The fifth ping goes at 125 seconds and the link still counts as online. Five seconds later the
  // silence has lasted 130 seconds and the link is dropped.
  vi.advanceTimersByTime(25_000)
  await until(() => service.sent('ping').length === 5)
  expect(state()).toBe('online')
  vi.advanceTimersByTime(5000)
  expect(runtime.statusOf(id)).toMatchObject({ state: 'disconnected', lastError: '心跳无响应' })
  await expect(runtime.pushText(id, 'group', 'hi')).rejects.toThrow('未连接')

  vi.advanceTimersByTime(3000)
  expect(state()).toBe('connecting')
  runtime.stopChannel(id) // in the middle of the handshake, which must raise no uncaught error
})

test('a message that came while the machine slept is read, and the link lasts', async () => {
  const { service, turns, state } = await startChannel()
  service.message('r1', textFrom('ann', 'are you up?'))
  // Moves the date without firing a timer, as sleep does. The next heartbeat then sees a silence
  // longer than the limit, although the message is already waiting in the socket.
  vi.setSystemTime(Date.now() + 200_000)
  vi.advanceTimersByTime(25_000)
  await until(() => turns.length)
  vi.advanceTimersByTime(30_000)
  await until(() => service.sent('ping').length === 2)
  // A single subscription shows that the link was kept and not replaced by a new one.
  expect([state(), service.sent('aibot_subscribe').length]).toEqual(['online', 1])
})

test('a bot that is turned away is not online, tries ever less often, and its secret stays out of the log', async () => {
  const { runtime, id, logged, state } = await startChannel('wrong-secret')
  expect(runtime.statusOf(id)).toMatchObject({ connected: false, lastError: 'errcode=853000 errmsg=refused ***' })
  // The wait doubles from six seconds and stays at sixty. Each round checks one millisecond before
  // the end and then the end itself.
  for (const seconds of [6, 12, 24, 48, 60, 60]) {
    vi.advanceTimersByTime(seconds * 1000 - 1)
    expect(state()).toBe('error')
    vi.advanceTimersByTime(1)
    expect(state()).toBe('connecting')
    // The next wait begins only with the new refusal, so the clock must not move before it has
    // arrived.
    await until(() => state() === 'error')
  }
  expect(logged.join()).not.toContain('wrong-secret')
})
