/*
 * Runs webSearch against simulated servers: the handler given to startInternet answers the
 * requests, and its requests list shows what was really fetched. The tests follow a search from
 * the engine's address, through parsing and filtering of the result page, to the fetched pages,
 * the cache and the error codes. The network has to be started before the search.
 */
import { expect, test } from 'vitest'
import { webSearch } from '../../../src/services/web/web-search.ts'
import { startInternet } from '../../fixtures/network/internet.ts'

const TARGET = 'https://target.example/a?b=1'
const escaped = encodeURIComponent(TARGET)
/**
 * The icon link comes before the heading link, so a parser that takes the first link of the block
 * would return /icon instead of href.
 */
const bingHit = (href: string, title = 'Title') =>
  `<li class="b_algo"><a href="/icon">i</a><h2><a href="${href}">${title}</a></h2><div class="b_caption"><p>About it</p></div></li>`
const html = { 'content-type': 'text/html' }

// Page 3 means skipping twenty results, which Bing counts from one (first=21) and Baidu and Google
// from zero (pn=20, start=20). The DuckDuckGo address carries no offset.
test.for([
  [
    'bing',
    'www.bing.com/search?q=a+b+site%3Adocs.example&form=QBLH&first=21',
    bingHit(`https://www.bing.com/ck/a?u=a1${Buffer.from(TARGET).toString('base64url')}`),
  ],
  [
    'baidu',
    'www.baidu.com/s?wd=a+b+site%3Adocs.example&ie=utf-8&pn=20',
    `<div id="content_left"><div class="result" mu="${TARGET}"><h3><a href="/link">Title</a></h3>
     <i class="c-abstract"> </i><i class="x content-right_8Zs">About\n it</i></div></div>`,
  ],
  [
    'google',
    'www.google.com/search?q=a+b+site%3Adocs.example&num=10&hl=zh-CN&start=20',
    `<h3>No link</h3><div><a href="/url?q=${escaped}"><h3>Title</h3></a><span class="VwiC3b">About it</span></div>`,
  ],
  [
    'duckduckgo',
    'html.duckduckgo.com/html/?q=a+b+site%3Adocs.example&kl=cn-zh',
    `<div class="result"><a class="result__a" href="//duckduckgo.com/l/?uddg=${escaped}&rut=1">Title</a>
     <a class="result__snippet">About it</a></div>`,
  ],
])('%s: the address of the third page, and a result with its real target', async ([engine, address, page]) => {
  const { requests } = await startInternet((_, response) => response.writeHead(200, html).end(page))
  const { results } = await webSearch(' a b ', { engine, site: 'https://docs.example/guide', page: 3 })
  expect(requests.map(({ url }) => url.href)).toEqual([`http://${address}`])
  expect(results).toEqual([{ rank: 1, title: 'Title', url: TARGET, snippet: 'About it' }])
})

test('ten different public results, and the first pages with them', async () => {
  // None of these may take a place among the ten: a script address, a private address, an unusual
  // port, and a repeat of /1 that differs in nothing but its fragment.
  const dropped = ['javascript:x()', 'http://10.0.0.1/', 'https://a.example:8080/', 'https://r.example/1#again']
  const kept = Array.from({ length: 11 }, (_, index) => `https://r.example/${index + 1}`)
  const { requests } = await startInternet(({ pathname }, response) => {
    if (pathname === '/2') return response.writeHead(404).end()
    // The sixteen hits hold eleven different acceptable addresses, and the cap of ten cuts off
    // /11.
    const list = [kept[0]!, ...dropped, ...kept].map((href) => bingHit(href)).join('')
    response.writeHead(200, html).end(pathname === '/search' ? `<title>captcha</title>${list}` : '<main>Body</main>')
  })

  const found = await webSearch('solve a CAPTCHA', { fetchTop: 2 })
  expect(found.results.map(({ url }) => url)).toEqual(kept.slice(0, 10))
  expect(found.text).toContain(
    '【结构化搜索结果】（引擎 Bing）\n1. Title\nURL: https://r.example/1\n摘要: About it\n2.',
  )
  expect(found.text).toContain(
    '--- #1 Title ---\nURL: https://r.example/1\nBody\n\n--- #2 Title（抓取失败：HTTP 404） ---',
  )
  expect(await webSearch('solve a CAPTCHA', { fetchTop: 2 })).toEqual({ ...found, cached: true })
  // One search page and two top pages make three requests; the repeated call is answered from the
  // cache and adds none.
  expect(requests).toHaveLength(3)
})

test('every failure names its reason', async () => {
  await startInternet((url, response) => {
    const query = url.searchParams.get('q')
    if (query === 'broken') return response.destroy()
    if (query === 'home') return response.writeHead(302, { location: '/' }).end()
    // Numeric queries become the status, while words give NaN and fall back to 200, so 'robot' and
    // 'portal' fail on the page's content alone.
    response.writeHead(Number(query) || 200, html)
    response.end(query === 'robot' ? `Unusual traffic ${bingHit(TARGET)}` : `<a href="${TARGET}">A portal</a>`)
  })
  const codes = {
    ...{ ' ': 'INVALID_QUERY', broken: 'NETWORK_ERROR', 429: 'RATE_LIMITED', 500: 'HTTP_ERROR' },
    ...{ robot: 'BLOCKED_BY_CAPTCHA', home: 'REDIRECTED_TO_HOME', portal: 'SERP_PARSE_FAILED' },
  }
  for (const [query, errorCode] of Object.entries(codes))
    expect(await webSearch(query), query).toMatchObject({ ok: false, errorCode, results: [] })
  expect((await webSearch('a', { engine: 'ask' })).suggestedFix).toBe(
    '可选 engine=bing|baidu|google|duckduckgo（默认 bing）',
  )
})
