// The long connection of one bot: it subscribes, keeps the link alive, comes back when it is lost, and hands each
// message to its owner once.
import type { WebSocket } from 'ws'
import { codeOf, fieldsOf, messageOf, textOf } from '../../../foundation/base/unknown-value.ts'
import {
  type ChannelAttachment,
  conversationKeyOf,
  type InboundFrame,
  newStreamId,
  normalizeInboundBody,
  type OutboundFrame,
  parseFrame,
  pingFrame,
  pushFrame,
  senderOf,
  streamFrame,
  subscribeFrame,
  type WecomCredentials,
  welcomeFrame,
} from './frames.ts'
import { openSocket, quoteFrame, tearDown, withoutSecret } from './socket.ts'

const HEARTBEAT_MS = 25_000
const DEAD_CONNECTION_MS = 4 * HEARTBEAT_MS
const RECONNECT_BASE_MS = 3000
const RECONNECT_MAX_MS = 60_000
const ACK_WAIT_MS = 5000
const PUSH_TRIES = 5
const REMEMBERED_CALLBACKS = 500

export type WecomState = 'connecting' | 'subscribed' | 'online' | 'error' | 'disconnected' | 'stopped'

/** The service does not always answer, so a frame without an answer counts as delivered. */
export type Delivery =
  | { ok: true; ack: 'ok' | 'timeout' }
  | { ok: false; ack: 'rejected'; errcode: number; errmsg: string }
  | { ok: false; error: 'SEND_FAILED' | 'STOPPED' }

/** In the chat it shows as text being typed. */
export interface ReplyHandle {
  stream(content: string): void
  final(content: string): Promise<Delivery>
}

export interface InboundMessage {
  conversationKey: string
  sender: string
  text: string
  attachments: ChannelAttachment[]
  reply: ReplyHandle
}

export interface WecomClientOptions extends WecomCredentials {
  channelId: string
  log(line: string): void
  onMessage(message: InboundMessage): void
  onEvent(event: { eventtype: string; welcomeReply(text: string): void }): void
}

export type WecomClient = ReturnType<typeof startWecomChannelClient>

/** Tells whether an id is new, among the latest ones. An empty id always is. */
function createFirstSeen() {
  const seen = new Set<string>()
  return (id: string) => {
    if (seen.has(id)) return false
    if (id) seen.add(id)
    if (seen.size > REMEMBERED_CALLBACKS) seen.delete(seen.values().next().value!)
    return true
  }
}

export function startWecomChannelClient(options: WecomClientOptions) {
  const { channelId, log } = options
  const isNewRequest = createFirstSeen()
  const isNewMessage = createFirstSeen()
  const awaitedAcks = new Map<string, (delivery: Delivery) => void>()
  /** Of each stream, by its request: how many frames have no receipt yet. Theirs come before that of its last one. */
  const unansweredFrames = new Map<string, number>()
  const awaitingLink: (() => void)[] = []
  const stopped = new AbortController()
  let state: WecomState
  let lastError = ''
  let socket: WebSocket | undefined
  /** The heartbeat while there is a socket, and otherwise the wait for the next one. */
  let timer: NodeJS.Timeout | undefined
  let subscription = ''
  let lastFrameAt = 0
  let failures = 0

  function setState(next: WecomState, detail = '') {
    state = next
    lastError = detail || lastError
    if (state === 'online' || state === 'stopped') for (const resume of awaitingLink.splice(0)) resume()
  }

  // ---- Sending ----

  const isOpen = () => socket !== undefined && socket.readyState === socket.OPEN

  function send(frame: OutboundFrame) {
    if (!isOpen()) return false
    socket!.send(
      JSON.stringify(frame),
      (error) => error && log(`[channels] 发送失败 cmd=${frame.cmd}：${error.message}`),
    )
    return true
  }

  async function deliver(frame: OutboundFrame): Promise<Delivery> {
    if (!send(frame)) return { ok: false, error: 'SEND_FAILED' }
    const { promise: acknowledged, resolve } = Promise.withResolvers<Delivery>()
    const wait = setTimeout(() => resolve({ ok: true, ack: 'timeout' }), ACK_WAIT_MS).unref()
    awaitedAcks.set(frame.headers.req_id, resolve)
    return acknowledged.finally(() => {
      clearTimeout(wait)
      awaitedAcks.delete(frame.headers.req_id)
      unansweredFrames.delete(frame.headers.req_id)
    })
  }

  function takeReceipt(reqId: string) {
    const earlier = unansweredFrames.get(reqId)
    if (earlier) unansweredFrames.set(reqId, earlier - 1)
    else awaitedAcks.get(reqId)?.({ ok: true, ack: 'ok' })
  }

  function replyHandleFor(reqId: string): ReplyHandle {
    const id = newStreamId()
    return {
      stream(content) {
        if (send(streamFrame(reqId, { id, finish: false, content })))
          unansweredFrames.set(reqId, (unansweredFrames.get(reqId) ?? 0) + 1)
      },
      final: (content) => deliver(streamFrame(reqId, { id, finish: true, content })),
    }
  }

  // ---- Receiving ----

  function tellOwner(callback: 'onMessage' | 'onEvent', tell: () => void) {
    try {
      tell()
    } catch (error) {
      log(`[channels] ${callback} 异常：${messageOf(error)}`)
    }
  }

  /** A repeat may come in a request of its own, and is then known by the message's id. */
  function takeMessage({ reqId, body }: InboundFrame) {
    if (!isNewRequest(reqId) || !isNewMessage(textOf(body.msgid)))
      return log(`[channels] ${channelId} 忽略重投回调 req_id=${reqId}（同一条消息只跑一轮）`)
    const message = {
      ...normalizeInboundBody(body),
      conversationKey: conversationKeyOf(body, reqId),
      sender: senderOf(body),
    }
    tellOwner('onMessage', () => options.onMessage({ ...message, reply: replyHandleFor(reqId) }))
  }

  function takeEvent({ reqId, body }: InboundFrame) {
    if (!isNewRequest(reqId)) return
    const eventtype = textOf(fieldsOf(body.event).eventtype ?? body.eventtype)
    const welcomeReply = (text: string) => void send(welcomeFrame(reqId, text))
    tellOwner('onEvent', () => options.onEvent({ eventtype, welcomeReply }))
  }

  function takeRefusal({ reqId, errcode = 0, ...frame }: InboundFrame, text: string) {
    const errmsg = withoutSecret(frame.errmsg, options)
    lastError = `errcode=${errcode} errmsg=${errmsg}`
    log(`[channels] 服务端错误 ${lastError} · ${quoteFrame(text, options)}`)
    awaitedAcks.get(reqId)?.({ ok: false, ack: 'rejected', errcode, errmsg })
  }

  function receive(text: string) {
    lastFrameAt = Date.now()
    const frame = parseFrame(text)
    // A bot that the service turns away is not online, however open its socket is.
    if (frame?.errcode && frame.reqId === subscription) {
      takeRefusal(frame, text)
      return reconnectLater('error', '', ++failures)
    }
    failures = 0
    setState('online')
    if (frame?.cmd === 'aibot_msg_callback') takeMessage(frame)
    else if (frame?.cmd === 'aibot_event_callback') takeEvent(frame)
    else if (frame?.errcode) takeRefusal(frame, text)
    else if (frame) takeReceipt(frame.reqId)
  }

  // ---- The link ----

  const startHeartbeat = () => void (timer = setInterval(beat, HEARTBEAT_MS).unref())

  /** The silence may have been this machine's own, in its sleep: a message that came meanwhile is still to be read. */
  function beat() {
    send(pingFrame())
    const heardAt = lastFrameAt
    if (Date.now() - heardAt <= DEAD_CONNECTION_MS) return
    clearInterval(timer)
    timer = setTimeout(() => {
      if (lastFrameAt !== heardAt) return startHeartbeat()
      log(`[channels] ${channelId} 100s 没收到任何回帧，按断线重连`)
      reconnectLater('disconnected', '心跳无响应', failures)
    }, ACK_WAIT_MS).unref()
  }

  function subscribe() {
    log(`[channels] ${channelId} 已连接，发送订阅`)
    const frame = subscribeFrame(options)
    subscription = frame.headers.req_id
    lastFrameAt = Date.now()
    send(frame)
    startHeartbeat()
    setState('subscribed')
  }

  async function connect() {
    setState('connecting')
    try {
      const opened = await openSocket()
      if (stopped.signal.aborted) return tearDown(opened)
      socket = opened
        .on('open', subscribe)
        .on('message', (data) => receive(String(data)))
        .on('error', (error) => setState('error', error.message || codeOf(error)))
        // The error before a close says more than its code.
        .on('close', (code) =>
          reconnectLater('disconnected', state === 'error' ? '' : `连接关闭 code=${code}`, ++failures),
        )
    } catch (error) {
      reconnectLater('error', `连接失败：${messageOf(error)}`, failures)
    }
  }

  function dropLink(error: 'SEND_FAILED' | 'STOPPED') {
    clearTimeout(timer)
    if (socket) tearDown(socket)
    socket = undefined
    for (const settle of awaitedAcks.values()) settle({ ok: false, error })
    unansweredFrames.clear()
  }

  function reconnectLater(next: WecomState, detail: string, backOffSteps: number) {
    dropLink('SEND_FAILED')
    setState(next, detail)
    timer = setTimeout(connect, Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** backOffSteps)).unref()
  }

  const sendProactiveText = (conversationKey: string, text: string) => deliver(pushFrame(conversationKey, text))

  /** Also settles when the client is stopped. */
  async function untilOnline() {
    if (!(state === 'online' && isOpen()) && state !== 'stopped')
      await new Promise<void>((resume) => awaitingLink.push(resume))
  }

  const pause = (ms: number) =>
    new Promise<void>((resume) => {
      setTimeout(resume, ms).unref()
      stopped.signal.addEventListener('abort', () => resume(), { once: true })
    })

  void connect()

  return {
    getStatus: () => ({ channelId, state, lastError, connected: state === 'online' }),
    sendProactiveText,
    untilOnline,
    /**
     * Again when the link is lost under it, and after a while when the service refuses it: it may be busy, or count what a
     * chat gets in a minute. The text itself may be why: so not for ever.
     */
    async pushWhenOnline(conversationKey: string, text: string) {
      for (let tries = 1; ; tries++) {
        await untilOnline()
        const sent = await sendProactiveText(conversationKey, text)
        if (sent.ok || state === 'stopped' || tries === PUSH_TRIES) return sent.ok
        if (!('error' in sent)) await pause(RECONNECT_BASE_MS * 2 ** tries)
      }
    },
    stop() {
      dropLink('STOPPED')
      setState('stopped')
      stopped.abort()
    },
  }
}
