// The failures of a model call, in the words and codes by which the host tells them apart.

import type { IncomingMessage } from 'node:http'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf, oneLine } from '../../foundation/base/unknown-value.ts'
import { LLM_TRANSPORT_CODE } from '../../foundation/llm/llm-reconnect-retry.ts'
import { SECRET_NAME_RE } from '../../foundation/llm/llm-request.ts'
import { parseRetryAfterMs } from './resend.ts'

const MAX_SERVICE_TEXT_CHARS = 800
const MIN_SECRET_CHARS = 8

const UNKNOWN_HOST = '找不到这个主机名'
/** In many offices only the proxy looks up names from outside. */
const PROXY_MAY_HELP = '；如果浏览器打得开它，可能需要代理'

/** What the system's words for a failed connection mean to a user. */
const CONNECTION_CAUSES: readonly (readonly [RegExp, string])[] = [
  [/ECONNREFUSED/, '这个地址和端口上没有服务'],
  [/ENOTFOUND|EAI_AGAIN/, UNKNOWN_HOST],
  [
    /self.signed certificate|unable to (?:verify the first|get (?:local )?issuer) certificate/,
    '系统不信任对方的证书；公司网络自己的证书要先装进系统，再重启本程序',
  ],
  [/wrong version number|packet length too long|record layer failure/, '对方说的不是 https，地址可能应以 http:// 开头'],
]
/** Before a connection stands: networks that block a service drop its packets or cut it off. */
const BLOCKED_CODES = /^(ETIMEDOUT|ECONNRESET)$/
/** Others answer that its name stands for no address. */
const NO_ADDRESS = /^connect \w+ (0\.0\.0\.0|::):/
const BLOCKED = '从当前网络连不上这个服务：请使用代理，或换一个接口地址'
/** Behind a proxy these are its own: nothing else is looked up or connected to. */
const UNANSWERED_CODES = /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN)$/
const PROXY_LOGIN_STATUS = 407
const PROXY_LOGIN = '它要求登录：请在环境变量 https_proxy 里写上 http://用户名:密码@主机:端口'
/** On how to run Node.js, which has been done. */
const RUNTIME_ADVICE = /; if the root CA is installed locally.*/

/** They say that nothing answers under this path. */
const WRONG_ADDRESS_STATUS = [404, 405]

/** Without login and query, where a key may stand. */
const addressOf = (url: URL) => url.origin + url.pathname

export const cancelledFailure = () => codedError('AGENT_CANCELLED', 'run 已取消')

/** Judged by its status as a service's is: to ask for a login, or to forbid the address, is no break of the connection. */
function proxyFailure(statusCode: number): Error {
  const advice = statusCode === PROXY_LOGIN_STATUS ? `（${PROXY_LOGIN}）` : ''
  return codedError('LLM_PROXY_REFUSED', `代理没有放行：HTTP ${statusCode}${advice}`, { statusCode })
}

/** No connection, a connection that was cut, or an answer that ends before its end. */
export function transportFailure(cause: unknown, url?: URL, isConnected = true, proxy?: string): Error {
  const { statusCode } = fieldsOf(cause) // of a proxy that opens no tunnel
  if (typeof statusCode === 'number') return proxyFailure(statusCode)
  // Trying several addresses of a host gives one error without a text of its own.
  const inner = cause instanceof AggregateError ? cause.errors[0] : cause
  const text = (inner instanceof Error ? inner.message : String(inner)).replace(RUNTIME_ADVICE, '')
  const isMisled = NO_ADDRESS.test(text) && url?.hostname !== '0.0.0.0'
  const isBlocked = !isConnected && (isMisled || BLOCKED_CODES.test(codeOf(inner)))
  const meaning = isBlocked ? BLOCKED : CONNECTION_CAUSES.find(([words]) => words.test(text))?.[1]
  const isProxy = proxy && UNANSWERED_CODES.test(codeOf(inner))
  const place = isProxy ? `代理 ${addressOf(new URL(proxy))}` : url && addressOf(url)
  const advice = meaning === UNKNOWN_HOST && !proxy ? PROXY_MAY_HELP : ''
  const where = [place, meaning].filter(Boolean).join('：') + advice
  return codedError(LLM_TRANSPORT_CODE, `模型接口传输失败：${oneLine(text)}${where && `（${where}）`}`)
}

/** The host takes these words for the user's own stop, which ends a turn without a word; a service speaks of a model. */
const withoutStopWords = (text: string) => text.replaceAll('已停止', '已经停止')

/** An HTTP error of the endpoint. */
export function httpFailure({ statusCode = 0, headers }: IncomingMessage, body: string, url: URL): Error {
  if (statusCode === PROXY_LOGIN_STATUS) return proxyFailure(statusCode)
  const where = WRONG_ADDRESS_STATUS.includes(statusCode) ? `（请求地址：${addressOf(url)}）` : ''
  const message = `模型接口返回 HTTP ${statusCode}：${withoutStopWords(serviceText(body))}${where}`
  return codedError('LLM_HTTP_ERROR', message, { statusCode, retryAfterMs: parseRetryAfterMs(headers['retry-after']) })
}

/** A header that HTTP does not allow. The system's text names the header and not its value. */
export const headerFailure = (cause: unknown) =>
  codedError(
    'LLM_INVALID_HEADER',
    `请求无法发出：API Key 或自定义请求头里有不能发送的字符，如省略号、中文或换行（${messageOf(cause)}）`,
  )

/** An error inside a response that began as a success. */
export const responseFailure = (message: string) => codedError('LLM_RESPONSE_ERROR', withoutStopWords(message))

/** The error text in a service's JSON, whichever of the usual places it has. */
export function serviceMessage(value: unknown): string {
  if (typeof value === 'string') return value.trim().slice(0, MAX_SERVICE_TEXT_CHARS)
  if (!value || typeof value !== 'object') return ''
  const { error, message, msg, detail } = value as Record<string, unknown>
  for (const candidate of [error, message, msg, detail]) {
    const text = serviceMessage(candidate)
    if (text) return text
  }
  return error || detail ? JSON.stringify(error || detail).slice(0, MAX_SERVICE_TEXT_CHARS) : ''
}

export function serviceText(body: string): string {
  try {
    // Some services wrap their error in a list.
    return [JSON.parse(body)].flat().map(serviceMessage).find(Boolean) || '（没有说明）'
  } catch {
    // A proxy's error page: only its words help.
    const words = body.replace(/<(style|script)\b.*?<\/\1>|<[^>]*>/gis, ' ').replace(/\s+/g, ' ')
    return words.trim().slice(0, MAX_SERVICE_TEXT_CHARS) || '（没有说明）'
  }
}

/** Services like to quote the key that they refuse, and error texts end up in logs and on screens. */
export function withoutSecrets(text: string, url: URL, headers: Record<string, string>): string {
  let result = text
  for (const [name, value] of [...Object.entries(headers), ...url.searchParams, ['auth', url.password] as const]) {
    if (!SECRET_NAME_RE.test(name)) continue
    // "Bearer" and the key are two words of one value.
    for (const word of String(value).split(/\s+/))
      if (word.length >= MIN_SECRET_CHARS) result = result.replaceAll(word, '***')
  }
  return result
}
