// The socket to the smart-bot service, and the test of a bot's credentials.
// The service allows one connection per bot: a new subscription displaces the one before it.
import { WebSocket } from 'ws'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { transportFor } from '../../../foundation/net/http-transport.ts'
import { type ProbeResult, parseFrame, subscribeFrame, type WecomCredentials } from './frames.ts'

const ENDPOINT = 'wss://openws.work.weixin.qq.com'
const HANDSHAKE_TIMEOUT_MS = 15_000
const MAX_FRAME_BYTES = 8 * 1024 * 1024
const PROBE_TIMEOUT_MS = 15_000
const QUOTED_FRAME_CHARS = 300

export async function openSocket() {
  const url = new URL(process.env.ZOLVAR_WECOM_URL || ENDPOINT)
  const { agent } = await transportFor(url)
  return new WebSocket(url, { agent, handshakeTimeout: HANDSHAKE_TIMEOUT_MS, maxPayload: MAX_FRAME_BYTES })
}

/** Closing in the middle of the handshake raises an error, which without a listener would end the process. */
export function tearDown(socket: WebSocket) {
  socket.removeAllListeners().on('error', () => {})
  socket.close()
}

/** A service may quote the request that it refuses. */
export const withoutSecret = (text: string, { secret }: WecomCredentials) => text.replaceAll(secret, '***')

export const quoteFrame = (text: string, credentials: WecomCredentials) =>
  withoutSecret(text, credentials).slice(0, QUOTED_FRAME_CHARS)

function judgeFirstFrame(text: string, credentials: WecomCredentials): ProbeResult {
  const frame = parseFrame(text)
  const raw = quoteFrame(text, credentials)
  if (!frame) return { ok: false, error: '服务端返回了无法解析的帧', raw }
  const { errcode, errmsg } = frame
  if (errcode === undefined) return { ok: false, error: '未收到订阅回执', raw }
  return errcode === 0 ? { ok: true, errcode } : { ok: false, errcode, errmsg: withoutSecret(errmsg, credentials), raw }
}

/** It only subscribes: nothing is posted to any chat. */
export async function probeWecomCredentials(credentials: WecomCredentials): Promise<ProbeResult> {
  if (!credentials.botId || !credentials.secret) return { ok: false, error: 'Bot ID / Secret 不完整' }
  const { promise: outcome, resolve } = Promise.withResolvers<ProbeResult>()
  const fail = (error: string) => resolve({ ok: false, error })
  const socket = (await openSocket())
    .on('open', () => socket.send(JSON.stringify(subscribeFrame(credentials))))
    .on('message', (data) => resolve(judgeFirstFrame(String(data), credentials)))
    .on('error', (error) => fail(messageOf(error)))
    .on('close', (code) => fail(`连接被关闭（code=${code}）`))
  const timer = setTimeout(fail, PROBE_TIMEOUT_MS, '连接超时（15s 内没有收到订阅回执）').unref()
  try {
    return await outcome
  } finally {
    clearTimeout(timer)
    tearDown(socket)
  }
}
