// Turns one web address into text for the model.
import { clipped } from '../../foundation/base/clipped.ts'
import type { PageText } from './page-text.ts'
import { readPage } from './read-page.ts'
import { createCache } from './result-cache.ts'
import { clampMaxChars } from './text.ts'
import { cookieHeaderOf, type RequestOptions, request, sessionOf, type WebResponse } from './transport.ts'

export interface WebFetchOptions extends RequestOptions {
  maxChars?: unknown
  /** 'plain' gives the text of the whole page. */
  mode?: unknown
  /**
   * Skips only the look-up: the fresh page is still stored and replaces the older entry under the
   * same key.
   */
  skipCache?: boolean
}

/**
 * `length` counts the clipped `text`, not the whole page, and `truncated` tells whether something
 * is missing.
 */
export type FetchedPage = Omit<WebResponse, 'body'> &
  PageText & { cached: boolean; truncated: boolean; length: number; note?: string }

/** Of a page that scripts draw there is hardly more than "Loading". */
const SHELL_CHARS = 200
const NEEDS_BROWSER =
  '正文几乎为空：这个页面的内容多半由脚本生成，不代表网站上没有。改用 browser_navigate 打开，再 browser_snapshot 读取'

/** The fields that the tool layer passes on to the model. */
export interface WebFailure {
  errorCode: string
  error: string
  retryable: boolean
  suggestedFix: string
}

export type WebFetchResult =
  FetchedPage | ({ ok: false; url: string; status: number; diagnostics: object } & WebFailure)

/**
 * Shared by all calls in the process, including those that `webSearch` makes for its top pages.
 */
const fetchCache = createCache<FetchedPage>()

/**
 * Looks in the cache, then requests, checks the status, extracts the text and clips it. Expected
 * failures come back as `ok: false` with advice for the model.
 */
export async function webFetch(rawUrl: string, options: WebFetchOptions = {}): Promise<WebFetchResult> {
  const maxChars = clampMaxChars(options.maxChars)
  const isPlain = options.mode === 'plain'
  // With its cookies: who has logged in meanwhile must not be shown the login page again.
  const cookies = await cookieHeaderOf(rawUrl.trim(), options)
  // `maxChars` belongs to the key because the stored text is already clipped: an entry made for
  // 500 characters can't serve a call that wants 12,000.
  const key = [sessionOf(options), rawUrl.trim(), isPlain, maxChars, cookies].join('|')
  const known = !options.skipCache && fetchCache.get(key)
  // A copy, so the stored entry keeps `cached: false`.
  if (known) return { ...known, cached: true }

  const response = await request(rawUrl.trim(), options)
  const { url, status } = response
  if (!response.ok) return failed({ url, status }, transportFailure(response))
  const { body, ...facts } = response
  const where = { url, status, contentType: facts.contentType }
  // Checked before the page is read, or the text of an error page would pass for the content asked
  // for.
  if (status >= 400) return failed(where, statusFailure(status))
  const content = await readPage({ ...response, isPlain })
  if (!content) return failed(where, contentTypeFailure(facts.contentType))

  const text = clipped(content.text, maxChars)
  // Two cuts count: the text was longer than `maxChars`, or the transport stopped reading the body
  // at its byte limit.
  const truncated = content.text.length > maxChars || facts.truncatedBody
  // Both signs are needed: a page with 50 characters of text and no script is just short, and gets
  // no note.
  const isShell = content.mode !== 'raw' && text.length < SHELL_CHARS && /<script\b/i.test(body)
  const note = isShell ? NEEDS_BROWSER : undefined
  // The order matters: the clipped `text` must come after `content`, whose own `text` is the full
  // one.
  const page = { ...facts, cached: false, ...content, text, truncated, length: text.length, note }
  // A page whose body was cut is not kept, so the next call asks the network again.
  if (!facts.truncatedBody) fetchCache.set(key, page)
  return page
}

const failed = (where: { url: string; status: number }, failure: WebFailure): WebFetchResult => ({
  ok: false,
  ...where,
  ...failure,
  diagnostics: where,
})

/**
 * A refused or invalid address gets no advice, since the hint to open the same URL in the browser
 * is meant for pages that need a login or scripts.
 */
function transportFailure({ code, error }: { code: string; error: string }): WebFailure {
  const isRefused = code === 'URL_NOT_ALLOWED' || code === 'INVALID_URL'
  const advice =
    '若是需要登录/JS 渲染/被反爬拦截的站点，改用 browser_navigate 打开同一 URL，再 browser_snapshot 读正文。'
  return { errorCode: code, error, retryable: code === 'NETWORK_ERROR', suggestedFix: isRefused ? '' : advice }
}

/**
 * Expects a status of 400 or more. 401 and 403 point to the browser, 404 to a new search; 429 and
 * 5xx are the ones marked as retryable.
 */
function statusFailure(status: number): WebFailure {
  const error = `HTTP ${status}`
  if (status === 401 || status === 403)
    return {
      errorCode: 'ACCESS_DENIED',
      error,
      retryable: false,
      suggestedFix: '该页需要登录或被反爬拦截，改用 browser_navigate 打开（复用浏览器 cookie），再 browser_snapshot。',
    }
  return {
    errorCode: 'HTTP_ERROR',
    error,
    retryable: status === 429 || status >= 500,
    suggestedFix: status === 404 ? 'URL 不存在，先 web_search 确认正确链接，不要重复抓同一地址。' : '',
  }
}

/**
 * The header comes from the server and may be of any length, so the message takes at most 80
 * characters of it.
 */
const contentTypeFailure = (contentType: string): WebFailure => ({
  errorCode: 'UNSUPPORTED_CONTENT_TYPE',
  error: `不支持的内容类型: ${contentType.slice(0, 80)}`,
  retryable: false,
  suggestedFix: '这是二进制/媒体文件，web_fetch 只取正文。需要文件本身请用 host_exec 下载到工作区。',
})
