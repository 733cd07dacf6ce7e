// When a search has failed, and what the model should do next. A page without results is a failure, never a list of its links.
import { ENGINE_NAMES, type SearchEngineDef } from './search-engines.ts'
import type { WebResponse } from './transport.ts'
import type { WebFailure } from './web-fetch.ts'

/**
 * Each marker must be written in lower case, because it is looked up in a lower-cased page.
 */
const CAPTCHA_MARKERS = ['验证码', '安全验证', '异常流量', 'unusual traffic', 'verify you are human', 'captcha']
const CAPTCHA_SCAN_CHARS = 30_000
/**
 * Compared with the lower-cased path alone, so `/?q=x` counts as a home page while `/search?q=x`
 * does not.
 */
const HOME_PATHS = new Set(['/', '/home', '/index.htm', '/index.html', '/webhp'])

export interface Search {
  engine: SearchEngineDef
  query: string
  searchUrl: string
}

/**
 * The engine that has just failed is left out, so the advice never sends the model back to it.
 */
const otherEngines = ({ engine }: Search) => ENGINE_NAMES.filter((name) => name !== engine.name).join('|')
const enginesHint = (search: Search) => `可换 engine=${otherEngines(search)}，或换更具体的关键词`
const browserHint = ({ searchUrl }: Search) =>
  `若怀疑是 JS 渲染或需要登录态，可用 browser_navigate 打开 ${searchUrl}，再 browser_snapshot 读结果。`

const failure = (errorCode: string, error: string, suggestedFix: string, retryable = false): WebFailure => ({
  errorCode,
  error,
  retryable,
  suggestedFix,
})

/**
 * The transport's code is passed on unchanged. Each such failure is marked as retryable, whatever
 * the code.
 */
export function unreachableFailure(search: Search, { code, error }: { code: string; error: string }): WebFailure {
  const advice = search.engine.needsProxy ? '该引擎国内需代理，建议改用 engine=bing。' : enginesHint(search)
  return failure(code, `搜索请求失败：${error}`, `网络层不通。${advice}`, true)
}

/** Null when the engine has answered with a result page. */
export function refusalOf(search: Search, { status, body, url }: WebResponse): WebFailure | null {
  // This has to stand before the test for 400 and above, which would turn a 429 into a plain
  // HTTP_ERROR.
  if (status === 429)
    return failure('RATE_LIMITED', '引擎限流（HTTP 429）', `等待一段时间，或换 engine=${otherEngines(search)}`)
  // A 503 may be retried as it is, a 404 may not.
  if (status >= 400) return failure('HTTP_ERROR', `引擎返回 HTTP ${status}`, enginesHint(search), status >= 500)
  // Tested before the path, so a captcha served at `/` is reported as a captcha and not as a
  // redirect.
  if (asksForCaptcha(body, search.query))
    return failure(
      'BLOCKED_BY_CAPTCHA',
      '引擎要求验证码/人机验证',
      `换引擎或稍后重试；${browserHint(search)}；不要重复同一 query`,
    )
  if (HOME_PATHS.has(new URL(url).pathname.toLowerCase()))
    return failure(
      'REDIRECTED_TO_HOME',
      `引擎没有返回结果页（被重定向到 ${url}），通常是反爬或 cookie 缺失`,
      `换 engine=${otherEngines(search)}，或稍后重试；${browserHint(search)}`,
    )
  return null
}

/**
 * For a page that `refusalOf` has let through but that gave no hits.
 */
export function noResultsFailure(search: Search, { bytes }: WebResponse): WebFailure {
  return failure(
    'SERP_PARSE_FAILED',
    `页面已取到（${bytes} 字节）但未解析出任何结果`,
    `可能是引擎改版或返回了空结果页。${enginesHint(search)}；${browserHint(search)}；不要重复同一 query`,
  )
}

/** A result page repeats the query, so a word of the query proves nothing. */
function asksForCaptcha(body: string, query: string): boolean {
  // For the query "captcha solver" the marker "captcha" is ignored, but "unusual traffic" in the
  // page still counts.
  const start = body.slice(0, CAPTCHA_SCAN_CHARS).toLowerCase()
  return CAPTCHA_MARKERS.some((marker) => start.includes(marker) && !query.toLowerCase().includes(marker))
}
