// One model call over HTTP: exactly the given headers, the answer as it comes, and an end at once when it is cancelled.
import type { ClientRequest, IncomingMessage } from 'node:http'
import { StringDecoder } from 'node:string_decoder'
import { isContextOverflowError, parseHttpStatus } from '../../foundation/llm/llm-reconnect-retry.ts'
import { mapChatImages } from '../../foundation/llm/outbound-images.ts'
import { invalidParams } from '../params.ts'
import { cancelledFailure, httpFailure, transportFailure, withoutSecrets } from './failure.ts'
import { createAnswerReader, type ModelAnswer, type OnPiece } from './stream.ts'

// Importing them would load every member, a whole second HTTP client among them, and double the core's start.
const http = process.getBuiltinModule('node:http')
const https = process.getBuiltinModule('node:https')

const CALL_TIMEOUT_MS = 600_000
// The host gives up on the whole request at 660 s, a second sending included.
const REQUEST_TIMEOUT_MS = 650_000
// Rounds of a run follow each other closely: an open connection saves its set-up.
const IDLE_CONNECTION_MS = 50_000
// How long a finished answer waits for its end mark and usage, and a read one for the end of its connection.
const END_MARK_WAIT_MS = 5000
const MAX_ERROR_BODY_CHARS = 64 * 1024

const COMMA = Buffer.from(',')
const IMAGE_LEFT_OUT = '（图片已省略：模型接口不接受）'

const agentOptions = { keepAlive: true, timeout: IDLE_CONNECTION_MS }
const agents = { 'http:': new http.Agent(agentOptions), 'https:': new https.Agent(agentOptions) }

export interface HttpCall {
  url: string
  /** Complete: nothing is added but what the transport itself needs. */
  headers: Record<string, string> | undefined
  body: string | Buffer
  signal?: AbortSignal
  timeoutMs: number
}

interface ResponseReader<T> {
  /** True: nothing more is needed. */
  push(bytes: Buffer): boolean
  /** True when little or nothing is missing. */
  isFinished(): boolean
  finish(): T
}

/** Sends one POST and reads the response. Every failure leaves here with its code and without keys in its text. */
export function post<T>(call: HttpCall, reader: ResponseReader<T>): Promise<T> {
  const url = URL.parse(call.url)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
    return Promise.reject(invalidParams('模型接口地址无效：须以 http:// 或 https:// 开头'))
  const target = url
  const headers = call.headers ?? { 'Content-Type': 'application/json' }
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  let request: ClientRequest | undefined
  let settled = false
  let endMarkTimer: NodeJS.Timeout | undefined

  function settle(): boolean {
    if (settled) return false
    settled = true
    clearTimeout(timer)
    clearTimeout(endMarkTimer)
    call.signal?.removeEventListener('abort', onAbort)
    return true
  }

  function fail(error: Error): void {
    if (!settle()) return
    request?.destroy()
    error.message = withoutSecrets(error.message, target, headers)
    reject(error)
  }

  function succeed(response: IncomingMessage): void {
    if (settled) return
    try {
      const result = reader.finish()
      if (settle()) resolve(result)
    } catch (error) {
      fail(error as Error)
      return
    }
    // The connection is free for the next round once the service has closed this response.
    if (response.complete) return
    const endTimer = setTimeout(() => response.destroy(), END_MARK_WAIT_MS).unref()
    response.on('close', () => clearTimeout(endTimer))
  }

  function readError(response: IncomingMessage): void {
    let text = ''
    response.setEncoding('utf8')
    response.on('data', (piece: string) => {
      if (text.length < MAX_ERROR_BODY_CHARS) text += piece
    })
    // Half an error page still tells more than the cut connection.
    response.on('error', () => {})
    response.on('close', () => fail(httpFailure(response.statusCode ?? 0, text)))
  }

  function readAnswer(response: IncomingMessage): void {
    response.on('data', (bytes: Buffer) => {
      if (settled) return
      try {
        if (reader.push(bytes)) succeed(response)
        else if (reader.isFinished()) endMarkTimer ??= setTimeout(() => succeed(response), END_MARK_WAIT_MS)
      } catch (error) {
        fail(error as Error)
      }
    })
    response.on('end', () => succeed(response))
    response.on('error', (error) => {
      if (reader.isFinished()) succeed(response)
      else fail(transportFailure(error))
    })
  }

  function send(): void {
    const { request: open } = target.protocol === 'https:' ? https : http
    const agent = agents[target.protocol as keyof typeof agents]
    const sent = open(target, { method: 'POST', headers, agent })
    request = sent
    let answered = false
    sent.on('response', (response) => {
      answered = true
      const status = response.statusCode ?? 0
      if (status >= 200 && status < 300) readAnswer(response)
      else readError(response)
    })
    sent.on('error', (error) => {
      // A kept connection that the service had closed meanwhile: it never saw this request.
      if (!settled && !answered && sent.reusedSocket && /^(ECONNRESET|EPIPE)$/.test(String(errorCode(error)))) send()
      else if (!answered) fail(transportFailure(error))
    })
    sent.end(call.body)
  }

  const onAbort = () => fail(cancelledFailure())
  const timer = setTimeout(
    () => fail(transportFailure(`${Math.round(call.timeoutMs / 1000)} 秒内没有完成回答`)),
    call.timeoutMs,
  )
  call.signal?.addEventListener('abort', onAbort, { once: true })
  if (call.signal?.aborted) {
    onAbort()
  } else {
    try {
      send()
    } catch (error) {
      fail(invalidParams(`请求无法发出：${(error as Error).message}`)) // a header that HTTP does not allow
    }
  }
  return promise
}

const errorCode = (error: unknown) => (error as { code?: unknown }).code

export interface ModelRequest {
  url: string
  headers: Record<string, string> | undefined
  body: Record<string, unknown>
  stream: boolean
  signal: AbortSignal
  onPiece: OnPiece
  /** Takes the response's body as it comes. */
  raw?: { push(text: string): void } | undefined
}

function tap<T>(reader: ResponseReader<T>, raw: { push(text: string): void }): ResponseReader<T> {
  const decoder = new StringDecoder('utf8')
  return {
    ...reader,
    push(bytes) {
      raw.push(decoder.write(bytes))
      return reader.push(bytes)
    },
  }
}

/**
 * A text that was cut inside a character leaves half of it, and services refuse the whole request for that. JSON writes
 * such a half, and nothing else, as an escape of the surrogate range.
 */
function toJson(body: object): string {
  const json = JSON.stringify(body)
  if (!json.includes('\\ud')) return json
  return json.replace(/(?<!\\)((?:\\\\)*)\\ud[89a-f][0-9a-f]{2}/g, '$1\ufffd')
}

// Each round sends the whole transcript again. Its messages never change, so their bytes are kept.
const encoded = new WeakMap<object, Buffer>()

function encodeMessage(message: object): Buffer {
  let bytes = encoded.get(message)
  if (!bytes) encoded.set(message, (bytes = Buffer.from(toJson(message))))
  return bytes
}

function encodeBody({ messages, ...fields }: Record<string, unknown>): Buffer {
  const json = toJson(fields)
  if (!Array.isArray(messages)) return Buffer.from(json)
  const list = messages.flatMap((message: object) => [COMMA, encodeMessage(message)]).slice(1)
  return Buffer.concat([Buffer.from(`${json.slice(0, -1)},"messages":[`), ...list, Buffer.from(']}')])
}

/** The body without what the endpoint refused in it, or null when that was something else. */
function repairBody(body: Record<string, unknown>, error: unknown): Record<string, unknown> | null {
  if (parseHttpStatus(error) !== 400 || isContextOverflowError(error)) return null
  const { message } = error as Error
  if (body.stream_options && message.includes('stream_options')) {
    const { stream_options: _refused, ...rest } = body
    return rest
  }
  if (!/image|图片|图像|多模态|multimodal|vision/i.test(message) || !Array.isArray(body.messages)) return null
  const copy = { ...body, messages: body.messages.map((message: object) => ({ ...message })) }
  return mapChatImages(copy, () => ({ type: 'text', text: IMAGE_LEFT_OUT })) ? copy : null
}

/** Endpoints that refused to be asked for usage; asking again would cost every round a second request. */
const withoutStreamOptions = new Set<string>()

/** One answer of a model. A body that the endpoint refuses for its images or options goes out once more without them. */
export async function askModel(request: ModelRequest): Promise<ModelAnswer> {
  const { url, headers, stream, signal } = request
  const deadline = Date.now() + REQUEST_TIMEOUT_MS
  let body: Record<string, unknown> = { ...request.body, stream }
  if (stream && !withoutStreamOptions.has(url)) body.stream_options ??= { include_usage: true }
  for (;;) {
    const reader = createAnswerReader(request.onPiece)
    const timeoutMs = Math.min(CALL_TIMEOUT_MS, deadline - Date.now())
    const call = { url, headers, body: encodeBody(body), signal, timeoutMs }
    try {
      return await post(call, request.raw ? tap(reader, request.raw) : reader)
    } catch (error) {
      const repaired = repairBody(body, error)
      if (!repaired) throw error
      if (body.stream_options && !repaired.stream_options) withoutStreamOptions.add(url)
      body = repaired
    }
  }
}
