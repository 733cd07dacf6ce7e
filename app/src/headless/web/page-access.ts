// Who may use the pages that a browser gets: whoever has the token, in the address or in the cookie that it earns.
import type { IncomingMessage, OutgoingHttpHeaders, ServerResponse } from 'node:http'
import { tokensMatch } from '../../foundation/base/same-secret.ts'

const COOKIE_NAME = 'zolvar_web'

/** The cookie also goes with requests that a page on another port of this host makes. Such a page gets to use no answer. */
export const OWN_ORIGIN_ONLY = {
  'Cross-Origin-Resource-Policy': 'same-origin',
  'X-Content-Type-Options': 'nosniff',
  'Referrer-Policy': 'same-origin',
}

export const pageCookie = (token: string) =>
  `${COOKIE_NAME}=${encodeURIComponent(token)}; Path=/; SameSite=Lax; HttpOnly`

function cookieOf({ headers }: IncomingMessage): string | undefined {
  const pairs = (headers.cookie ?? '').split(';').map((pair) => /^([^=]+)=(.*)$/.exec(pair))
  return pairs.findLast((pair) => pair?.[1]?.trim() === COOKIE_NAME)?.[2]?.trim()
}

export const tokenAccepted = (request: IncomingMessage, url: URL, token: string) =>
  tokensMatch(url.searchParams.get('token'), token) || tokensMatch(cookieOf(request), encodeURIComponent(token))

export function answerText(response: ServerResponse, status: number, text: string, headers?: OutgoingHttpHeaders) {
  response.writeHead(status, { ...OWN_ORIGIN_ONLY, 'Content-Type': 'text/plain; charset=utf-8', ...headers })
  response.end(text)
}
