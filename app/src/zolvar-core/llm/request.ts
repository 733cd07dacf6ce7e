// One model call over HTTP: exactly the given headers, the answer as it comes, and an end at once when it is cancelled.

import type { ClientRequest, IncomingMessage } from 'node:http'
import { performance } from 'node:perf_hooks' // the global one would be loaded when the model is to be asked
import { StringDecoder } from 'node:string_decoder'
import { codedError } from '../../foundation/base/coded-error.ts'
import { startTimeLimit } from '../../foundation/base/time-limit.ts'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import { sleepMs } from '../../foundation/llm/llm-reconnect-retry.ts'
import { type Transport, transportFor } from '../../foundation/net/http-transport.ts'
import { isSecure } from '../../foundation/net/proxy.ts'
import { encodeBody } from './body-bytes.ts'
import { cancelledFailure, headerFailure, httpFailure, transportFailure, withoutSecrets } from './failure.ts'
import { createRepairedBody } from './repairs.ts'
import { createResendWaits, mayHavePassed } from './resend.ts'
import { createAnswerReader, type ModelAnswer, type OnPiece } from './stream.ts'

const CALL_TIMEOUT_MS = 600_000
// The system tries for more than two minutes where a network drops the packets.
const CONNECT_TIMEOUT_MS = 15_000
// While a model thinks, only this tells that the network has gone.
const KEEP_ALIVE_DELAY_MS = 2000
// Of a run. A model that is caught in a loop writes for ever.
const LONGEST_ANSWER_MS = 2 * 60 * 60_000
// How long a finished answer waits for its end mark and usage, and a read one for the end of its connection.
const END_MARK_WAIT_MS = 5000
const MAX_ERROR_BODY_CHARS = 64 * 1024

export interface HttpCall {
  url: string
  /** Complete: nothing is added but what the transport itself needs. */
  headers: Record<string, string> | undefined
  /** Its pieces, in order. */
  body: (string | Buffer)[]
  signal?: AbortSignal
  timeoutMs: number
  /** Called as the answer grows. With it, the time counts anew from each piece. */
  onGrowth?: (() => void) | undefined
}

interface ResponseReader<T> {
  /** True: nothing more is needed. */
  push(bytes: Buffer): boolean
  takeGrowth?(): boolean
  /** True when little or nothing is missing. */
  isFinished(): boolean
  finish(): T
}

/** Sends one POST and reads the response. Every failure leaves here with its code and without keys in its text. */
export function post<T>(call: HttpCall, reader: ResponseReader<T>): Promise<T> {
  const url = URL.parse(call.url)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:')
    return Promise.reject(codedError('LLM_INVALID_URL', '模型接口地址无效：须以 http:// 或 https:// 开头'))
  const target = url
  const headers = call.headers ?? { 'Content-Type': 'application/json' }
  const { promise, resolve, reject } = Promise.withResolvers<T>()
  let request: ClientRequest | undefined
  const startedAt = performance.now()
  let settled = false
  let endMarkTimer: NodeJS.Timeout | undefined

  function settle(): boolean {
    if (settled) return false
    settled = true
    limit.end()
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
    response.on('close', () => fail(httpFailure(response, text, target)))
  }

  function readAnswer(response: IncomingMessage): void {
    response.on('data', (bytes: Buffer) => {
      if (settled) return
      try {
        if (reader.push(bytes)) succeed(response)
        else if (reader.isFinished()) endMarkTimer ??= setTimeout(() => succeed(response), END_MARK_WAIT_MS)
        else if (call.onGrowth && reader.takeGrowth?.()) {
          if (performance.now() - startedAt < LONGEST_ANSWER_MS) limit.startAnew()
          call.onGrowth()
        }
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

  function send(transport: Transport): void {
    const { open, agent, proxy } = transport
    const sent = open(target, { method: 'POST', headers, agent })
    request = sent
    let answered = false
    let isConnected = false
    // Destroyed alone, the request would go on waiting for a proxy that reaches the service no better.
    const giveUp = () => {
      const error = codedError('ETIMEDOUT', `${CONNECT_TIMEOUT_MS / 1000} 秒内没有连上`)
      fail(transportFailure(error, target, false))
    }
    const connectTimer = setTimeout(giveUp, CONNECT_TIMEOUT_MS).unref()
    const onConnected = () => {
      isConnected = true
      clearTimeout(connectTimer)
    }
    sent.on('socket', (socket) => {
      // The agent's own never starts behind a proxy, and with its delay Node.js takes this one for set.
      socket.setKeepAlive(true, KEEP_ALIVE_DELAY_MS)
      if (!socket.connecting) onConnected()
      else socket.once(isSecure(target) ? 'secureConnect' : 'connect', onConnected)
    })
    sent.on('response', (response) => {
      answered = true
      const status = response.statusCode ?? 0
      if (status >= 200 && status < 300) readAnswer(response)
      else readError(response)
    })
    sent.on('error', (error) => {
      // A kept connection that the service had closed meanwhile: it never saw this request.
      if (!settled && !answered && sent.reusedSocket && /^(ECONNRESET|EPIPE)$/.test(codeOf(error))) send(transport)
      else if (!answered) fail(transportFailure(error, target, isConnected, proxy))
    })
    sent.setHeader(
      'Content-Length',
      call.body.reduce((sum, piece) => sum + Buffer.byteLength(piece), 0),
    )
    for (const piece of call.body) sent.write(piece)
    sent.end()
  }

  const onAbort = () => fail(cancelledFailure())
  const limit = startTimeLimit(call.timeoutMs, () =>
    fail(transportFailure(`${Math.round(call.timeoutMs / 1000)} 秒内没有完成回答`)),
  )
  call.signal?.addEventListener('abort', onAbort, { once: true })
  if (call.signal?.aborted) onAbort()
  else
    transportFor(target)
      .then((transport) => settled || send(transport))
      .catch((error) => fail(headerFailure(error)))
  return promise
}

export interface ModelRequest {
  url: string
  headers: Record<string, string> | undefined
  body: Record<string, unknown>
  stream: boolean
  signal: AbortSignal
  onPiece: OnPiece
  /**
   * Called as the answer grows, also by a tool call, of which no piece is told. With it only a silence ends the call: a
   * model on the user's own computer may write for an hour.
   */
  onGrowth?: () => void
  /** Takes the response's body as it comes. */
  raw?: { push(text: string): void } | undefined
  /** A passing failure is waited out here. For rounds that follow tools, which the host can't repeat. */
  resend?: boolean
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

/** One answer of a model. A body that the endpoint refuses for something that can be left out goes out again without it. */
export async function askModel(request: ModelRequest): Promise<ModelAnswer> {
  const { url, headers, stream, signal, raw, onGrowth } = request
  const body = createRepairedBody(url, {
    ...(stream && { stream_options: { include_usage: true } }),
    ...request.body,
    stream,
  })
  const nextWaitMs = createResendWaits(mayHavePassed)
  let streamed = false
  const onPiece: OnPiece = (content, reasoning) => {
    streamed = true
    request.onPiece(content, reasoning)
  }
  for (;;) {
    const reader = createAnswerReader(onPiece)
    try {
      const answer = await post(
        { url, headers, body: encodeBody(body.current()), signal, timeoutMs: CALL_TIMEOUT_MS, onGrowth },
        raw ? tap(reader, raw) : reader,
      )
      body.remember()
      return answer
    } catch (error) {
      if (streamed) throw error // the user would read it twice
      if (body.repairFor(error)) continue
      const waitMs = request.resend ? nextWaitMs(error) : null
      if (waitMs === null) throw error
      await sleepMs(waitMs, signal)
      onGrowth?.() // the host's own limit starts anew too
    }
  }
}
