// One web search: the engine's ranked results, on request the text of the first pages, and all of it as a text for the model.

import { clampCount } from '../../foundation/base/clamp.ts'
import { clipped } from '../../foundation/base/clipped.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { createCache } from './result-cache.ts'
import {
  buildSearchUrl,
  DEFAULT_ENGINE,
  ENGINE_NAMES,
  ENGINES,
  parseSearchResults,
  type WebSearchHit,
} from './search-engines.ts'
import { noResultsFailure, refusalOf, type Search, unreachableFailure } from './search-failures.ts'
import { clampMaxChars } from './text.ts'
import { request, sessionOf, type WebTransportResult } from './transport.ts'
import { type WebFailure, type WebFetchOptions, webFetch } from './web-fetch.ts'

/**
 * Larger requests are brought down to this. Without `fetchTop` no page is fetched at all.
 */
const MAX_FETCH_TOP = 3
const TOTAL_PAGE_CHARS = 12_000
const MAX_PAGE_CHARS_EACH = 4000
const MIN_PAGE_CHARS_EACH = 800
/** Of the whole text, what the list of results is expected to take. */
const RESULT_LIST_CHARS = 2000

/**
 * `mode` is left out: the top pages are fetched in the default mode of `webFetch`.
 */
export interface WebSearchOptions extends Omit<WebFetchOptions, 'mode'> {
  engine?: unknown
  site?: unknown
  page?: unknown
  fetchTop?: unknown
}

export interface WebSearchPage extends Omit<WebSearchHit, 'snippet'> {
  ok: boolean
  error: string
  mode: string
  length: number
  text: string
}

/**
 * A success carries `errorCode` and `error` as empty strings, so `ok` is what tells the two
 * outcomes apart.
 */
export interface WebSearchResult extends Partial<WebFailure> {
  ok: boolean
  query: string
  engine: string
  resultCount: number
  results: WebSearchHit[]
  pages: WebSearchPage[]
  text: string
  length: number
  truncated: boolean
  cached: boolean
  guidance?: string
  diagnostics?: object
}

/**
 * Spread into each failure without a deep copy, so all of them share these two empty arrays:
 * nobody may push to them.
 */
const NOTHING = { resultCount: 0, results: [], pages: [], text: '', length: 0, truncated: false, cached: false }
/**
 * Holds successful searches only, because every failure returns before the `set` at the end of
 * `webSearch`.
 */
const searchCache = createCache<WebSearchResult>()

/**
 * Checks the input, looks in the cache, asks the engine, rules out refusals, parses the hits, then
 * fetches the top pages and formats everything. Bad input and a failing engine give a result with
 * `ok: false`.
 */
export async function webSearch(rawQuery: string, options: WebSearchOptions = {}): Promise<WebSearchResult> {
  const query = rawQuery.trim()
  // Names are matched in lower case, so "Bing" finds `bing`. An empty name takes the default
  // engine.
  const name = trimmed(options.engine).toLowerCase() || DEFAULT_ENGINE
  const refused = { ok: false, query, engine: name, ...NOTHING }
  if (!query) return { ...refused, error: 'query 必填', errorCode: 'INVALID_QUERY' }
  const engine = ENGINES.find((known) => known.name === name)
  if (!engine) return { ...refused, ...unknownEngine(name) }

  const site = trimmed(options.site)
  const page = clampCount(options.page, 1, Number.MAX_SAFE_INTEGER, 1)
  const fetchTop = clampCount(options.fetchTop, 0, MAX_FETCH_TOP, 0)
  const key = JSON.stringify([sessionOf(options), name, query, site, page, fetchTop])
  const known = !options.skipCache && searchCache.get(key)
  if (known) return { ...known, cached: true }

  // The address is built once: the request uses it, and the hints and diagnostics of a failure
  // show the same one.
  const search = { engine, query, searchUrl: buildSearchUrl(engine, query, site, page) }
  const response = await request(search.searchUrl, options)
  if (!response.ok) return failed(search, response, unreachableFailure(search, response))
  // Must come before parsing, or a captcha or home page would be reported as a result page that
  // could not be parsed, with the wrong advice.
  const refusal = refusalOf(search, response)
  if (refusal) return failed(search, response, refusal)
  // The address after redirects is handed over, not the one that was asked for.
  const results = parseSearchResults(response.body, engine, response.url)
  if (!results.length) return failed(search, response, noResultsFailure(search, response))

  const maxChars = clampMaxChars(options.maxChars)
  // With `fetchTop` 0 the slice is empty and nothing more is requested.
  const pages = await fetchTopPages(results.slice(0, fetchTop), maxChars, options)
  const text = clipped(formatResultsText(engine.label, page, results, pages), maxChars)
  // The guidance depends on whether at least one page brought text: if all fetches failed, the
  // model is told to fetch pages itself.
  const found = {
    ok: true,
    ...factsOf(search, response),
    resultCount: results.length,
    results,
    pages,
    text,
    length: text.length,
    truncated: text.length >= maxChars,
    cached: false,
    guidance: pages.some((fetched) => fetched.text)
      ? '正文已附在上面，可直接基于它回答；信息不足再 web_fetch 具体 URL。'
      : '已返回结构化 URL。需要具体推荐/事实核验时，请继续 web_fetch 1-3 个最相关 URL 后再回答。',
    errorCode: '',
    error: '',
  }
  searchCache.set(key, found)
  return found
}

const unknownEngine = (engine: string) => ({
  error: `未知搜索引擎：${engine}`,
  errorCode: 'INVALID_ENGINE',
  suggestedFix: `可选 engine=${ENGINE_NAMES.join('|')}（默认 ${DEFAULT_ENGINE}）`,
  diagnostics: { engine, knownEngines: ENGINE_NAMES },
})

/**
 * Without an answer there is no content type, size or session to report, so only what was asked,
 * the address and the status remain.
 */
function factsOf({ engine, query, searchUrl }: Search, response: WebTransportResult) {
  const asked = { query, engine: engine.name, searchUrl, url: response.url, status: response.status }
  if (!response.ok) return asked
  const { contentType, redirects, transport, session, bytes } = response
  return { ...asked, contentType, redirects, transport, session, bytes }
}

/**
 * `failure` is spread after `NOTHING`, and `diagnostics` comes last. Spreading `answered` adds no
 * fields when it is `false`, as it is after a network failure.
 */
function failed(search: Search, response: WebTransportResult, failure: WebFailure): WebSearchResult {
  const { engine, searchUrl } = search
  const answered = response.ok && { finalUrl: response.url, bytes: response.bytes }
  const diagnostics = { engine: engine.name, searchUrl, status: response.status, ...answered }
  return { ok: false, ...factsOf(search, response), ...NOTHING, ...failure, diagnostics }
}

/** A page that can't be had does not fail the search. */
function fetchTopPages(hits: WebSearchHit[], maxChars: number, { timeoutMs, cookiesFor }: WebSearchOptions) {
  // What the result list is expected to need is set aside first. For `maxChars` 12,000 this leaves
  // 10,000; for 32,000 the total limit holds it at 12,000; for 500 the lower bound gives 2000.
  const budget = Math.min(TOTAL_PAGE_CHARS, Math.max(maxChars - RESULT_LIST_CHARS, RESULT_LIST_CHARS))
  // A budget of 10,000 gives three pages about 3333 each, and a single page 4000. A budget of 2000
  // for three pages would be about 667 each and is raised to 800, so the sum may exceed the
  // budget; the final clipping in `webSearch` still holds the whole text to `maxChars`.
  const each = clampCount(budget / hits.length, MIN_PAGE_CHARS_EACH, MAX_PAGE_CHARS_EACH, MIN_PAGE_CHARS_EACH)

  async function fetchPage({ rank, url, title }: WebSearchHit): Promise<WebSearchPage> {
    const missing = { rank, url, title, ok: false, mode: '', length: 0, text: '' }
    try {
      const page = await webFetch(url, { maxChars: each, timeoutMs, cookiesFor })
      if (!page.ok) return { ...missing, url: page.url, error: page.error }
      const { mode, length, text } = page
      // The page's own title wins, and the engine's stands in when the page has none. The address
      // is the one reached after redirects.
      return { rank, url: page.url, title: page.title || title, ok: true, error: '', mode, length, text }
    } catch (error) {
      // Caught here because one rejection would make `Promise.all` reject, and the hits already
      // found would be lost.
      return { ...missing, error: messageOf(error) }
    }
  }

  // The pages are fetched at the same time, yet the array keeps the order of the hits.
  return Promise.all(hits.map(fetchPage))
}

/**
 * Hits come first and page texts last, so that clipping from the end costs page text before it
 * costs links.
 */
function formatResultsText(label: string, page: number, results: WebSearchHit[], pages: WebSearchPage[]): string {
  const lines = [`【结构化搜索结果】（引擎 ${label}${page > 1 ? `，第 ${page} 页` : ''}）`]
  for (const { rank, title, url, snippet } of results)
    lines.push(`${rank}. ${title}`, `URL: ${url}`, ...(snippet ? [`摘要: ${snippet}`] : []))
  lines.push(
    '',
    pages.length
      ? '【已抓取页面正文】'
      : '建议：需要做推荐、事实核验或引用具体信息时，下一步用 web_fetch 抓取上面 1-3 个最相关 URL。',
  )
  // A failed page keeps its heading with the reason, so the model can see that it was tried. The
  // empty string sets a blank line between pages, and the final `trim` drops the last one.
  for (const { rank, title, url, ok, error, text } of pages) {
    const trouble = ok ? '' : `（抓取失败：${error || '未知错误'}）`
    lines.push(`--- #${rank} ${title}${trouble} ---`, `URL: ${url}`, ...(text ? [text] : []), '')
  }
  return lines.join('\n').trim()
}
