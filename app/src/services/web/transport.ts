// How the web tools take a page from the network: as a browser would ask, within limits, and decoded to text.
import { clampCount } from '../../foundation/base/clamp.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { guardedFetch } from './guarded-fetch.ts'

const MAX_BODY_BYTES = 3 * 1024 * 1024
const DEFAULT_TIMEOUT_MS = 60_000
const COOKIE_WAIT_MS = 5000
const OWN_CODES = new Set(['INVALID_URL', 'URL_NOT_ALLOWED', 'TOO_MANY_REDIRECTS', 'REDIRECT_NO_LOCATION'])
const HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 Safari/537.36 ZolvarAgent/1.4',
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,application/json;q=0.9,*/*;q=0.8',
  'Accept-Language': 'zh-CN,zh;q=0.9,en;q=0.8',
}

/** The cookies that the in-app browser would send to an address. */
export type CookieSource = (url: string) => Promise<readonly { name: string; value: string }[]>

export interface RequestOptions {
  timeoutMs?: unknown
  /** 'default' goes without the browser's cookies. */
  session?: unknown
  /** Only a program with a window has them. */
  cookiesFor?: CookieSource
}

export interface WebResponse {
  ok: true
  url: string
  status: number
  contentType: string
  redirects: number
  bytes: number
  truncatedBody: boolean
  transport: 'fetch'
  session: 'browser' | 'default' | 'none'
  body: string
}

export type WebTransportResult = WebResponse | { ok: false; url: string; status: number; code: string; error: string }

/** Whose page an answer may be: what was read with the user's logins is not kept for others. */
export function sessionOf({ session, cookiesFor }: RequestOptions) {
  if (!cookiesFor) return 'none'
  return session === 'default' ? 'default' : 'browser'
}

/** What the in-app browser would send along. Empty too when it doesn't tell in time. */
export async function cookieHeaderOf(url: string, options: RequestOptions) {
  const { cookiesFor, timeoutMs } = options
  if (!cookiesFor || sessionOf(options) !== 'browser' || !URL.canParse(url)) return ''
  const waitMs = Math.min(COOKIE_WAIT_MS, timeLimitOf(timeoutMs) / 2)
  const cookies = await withTimeout(cookiesFor(url), waitMs, { mode: 'null' }).catch(() => null)
  return cookies?.map(({ name, value }) => `${name}=${value}`).join('; ') ?? ''
}

const timeLimitOf = (timeoutMs: unknown) => clampCount(timeoutMs, 3000, 120_000, DEFAULT_TIMEOUT_MS)

/** Never fails. A status of 400 or more is an answer like any other. */
export async function request(rawUrl: string, options: RequestOptions = {}): Promise<WebTransportResult> {
  const signal = AbortSignal.timeout(timeLimitOf(options.timeoutMs))
  const session = sessionOf(options)
  let urlInHand = rawUrl

  async function headersFor(url: string) {
    urlInHand = url
    const Cookie = await cookieHeaderOf(url, options)
    return Cookie ? { ...HEADERS, Cookie } : HEADERS
  }

  try {
    const { url, status, redirects, headers, read } = await guardedFetch(rawUrl, { signal, headersFor })
    const contentType = headers.get('content-type') ?? ''
    const { bytes, received, isCut } = await read(MAX_BODY_BYTES)
    const body = decodeBody(bytes, contentType)
    const facts = { url, status, contentType, redirects, bytes: received, truncatedBody: isCut }
    return { ok: true, ...facts, transport: 'fetch', session, body }
  } catch (error) {
    const failed = { ok: false, url: urlInHand, status: Number(Object(error).status) || 0 } as const
    if (OWN_CODES.has(codeOf(error))) return { ...failed, code: codeOf(error), error: messageOf(error) }
    if (signal.aborted) return { ...failed, code: 'TIMEOUT', error: '请求超时' }
    const { cause } = Object(error)
    const detail = cause ? ` (${codeOf(cause) || messageOf(cause)})` : ''
    return { ...failed, code: 'NETWORK_ERROR', error: messageOf(error) + detail }
  }
}

const CHARSET = /charset\s*=\s*["']?([\w-]+)/i
const META_CHARSET = new RegExp(`<meta[^>]*${CHARSET.source}`, 'i')

function decodeBody(bytes: Buffer, contentType: string): string {
  const label = (CHARSET.exec(contentType) ?? META_CHARSET.exec(bytes.toString('latin1', 0, 4096)))?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(/^(gb2312|(x-)?gbk)$/i.test(label) ? 'gb18030' : label).decode(bytes)
  } catch {
    return new TextDecoder().decode(bytes) // a label that names no encoding
  }
}
