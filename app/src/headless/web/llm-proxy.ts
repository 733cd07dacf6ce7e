// Carries a page's own model requests to their endpoint, which a browser would not let the page ask itself.
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http'
import { pipeline } from 'node:stream'
import { UPSTREAM_HEADER } from '../../bridge/web/web-protocol.ts'
import { messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { transportFor } from '../../foundation/net/http-transport.ts'
import { answerText, OWN_ORIGIN_ONLY } from './page-access.ts'

const KEPT_FROM_UPSTREAM = [UPSTREAM_HEADER, 'cookie', 'host', 'origin', 'referer', 'connection', 'content-length']
/** The answer counts as this server's: it must not replace or clear the page's cookie, nor undo our own headers. */
const KEPT_FROM_PAGE = [
  'set-cookie',
  'clear-site-data',
  ...Object.keys(OWN_ORIGIN_ONLY).map((name) => name.toLowerCase()),
]

const without = (headers: IncomingHttpHeaders, names: string[]) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name)))

/** For a request whose token and origin have been checked: any address may be asked for. */
export async function handleLlmProxy(request: IncomingMessage, response: ServerResponse, log: (line: string) => void) {
  if (request.method !== 'POST') return answerText(response, 405, '只接受 POST', { Allow: 'POST' })
  const target = URL.parse(textOf(request.headers[UPSTREAM_HEADER]))
  if (!target) return answerText(response, 400, `缺少或非法的 ${UPSTREAM_HEADER}`)
  if (!/^https?:$/.test(target.protocol)) return answerText(response, 400, '只支持 http/https 上游')

  const fail = (error: unknown) => {
    if (response.destroyed) return // the page has given up
    log(`LLM 转发失败 ${target.origin}${target.pathname}: ${messageOf(error)}`)
    if (response.headersSent) response.destroy()
    else answerText(response, 502, `上游请求失败: ${messageOf(error)}`)
  }
  const relay = (answer: IncomingMessage) => {
    try {
      response.writeHead(answer.statusCode ?? 502, { ...without(answer.headers, KEPT_FROM_PAGE), ...OWN_ORIGIN_ONLY })
    } catch (error) {
      return fail(error) // a status that can be received but not sent
    }
    answer.once('error', fail)
    pipeline(answer, response, () => {})
  }

  const { open, agent } = await transportFor(target)
  if (response.destroyed) return
  const headers = without(request.headers, KEPT_FROM_UPSTREAM)
  const upstream = open(target, { method: 'POST', headers, agent }, relay)
  upstream.on('error', fail)
  upstream.on('upgrade', (_answer, socket) => {
    socket.destroy()
    fail(new Error('101 Switching Protocols'))
  })
  response.once('close', () => upstream.destroy())
  request.pipe(upstream)
}
