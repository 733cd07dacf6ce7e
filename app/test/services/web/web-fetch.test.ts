import dns from 'node:dns'
import { isIPv6 } from 'node:net'
import { expect, type Mock, test, vi } from 'vitest'
import { extractMainContent } from '../../../src/services/web/extract.ts'
import { htmlToText } from '../../../src/services/web/text.ts'
import { lookupPublic } from '../../../src/services/web/url-guard.ts'
import { webFetch } from '../../../src/services/web/web-fetch.ts'
import { startInternet } from '../../fixtures/network/internet.ts'

/**
 * Text of an exact length, since the choice of the main content depends on how much text a
 * candidate has.
 */
const long = (letter: string, length = 60) => letter.repeat(length)

// Each case gives the body, the expected text and the mode: 'main' if a part of the page was
// chosen, 'plain' if the whole page is returned. An article is taken at its word even when short,
// while a part guessed by its class has to be long enough and links do not count as text. So the
// article of 90 letters and 10 of a link wins over a guess of 120.
test.for([
  ['a short article stands', '<p>page</p><article>Hi.</article>', 'Hi.', 'main'],
  ['a short guess does not', '<p>page</p><div class="content">little</div>', 'page\n\nlittle', 'plain'],
  ['links alone never win', `<p>page</p><main><a>${long('l')}</a></main>`, `page\n\n${long('l')}`, 'plain'],
  [
    'an article beats a somewhat longer guess',
    `<div class="content">${long('d', 120)}</div><article>${long('a', 90)}<a>${long('l', 10)}</a></article>`,
    long('a', 90) + long('l', 10),
    'main',
  ],
  [
    'of a list of articles none is left out',
    `<p>page</p><div>${['a', 'b', 'c'].map((room) => `<article>${long(room)}</article>`).join('')}</div>`,
    ['a', 'b', 'c'].map((room) => long(room)).join('\n\n'),
    'main',
  ],
  [
    'an article stands without its teasers',
    `<article>${long('a', 99)}</article><p>page</p><article>more</article>`,
    long('a', 99),
    'main',
  ],
  [
    'a form around a table is content',
    '<main>Trains<form><table><tr><td>08:00</td></tr></table><button>Book</button></form><form>Search</form></main>',
    'Trains\n\n08:00',
    'main',
  ],
  [
    'a table keeps its rows and columns, whatever spans them or is only drawn',
    `<main><table><tr><th colspan="4">Winter</th></tr><tr><th>Day<th>Saver<th>Flex<th>Meal</tr>
      <tr><td rowspan="2">Mon<td> </td><td>89</td><td><img alt="yes"></td></tr>
      <tr><td colspan="2">full</td><td><i class="fa-cross" title="R&D only"></i></td></tr></table><table><td></td><td>x</td></table></main>`,
    ['Winter', 'Day | Saver | Flex | Meal', 'Mon | （无文字） | 89 | yes', 'Mon | full | full | R&D only', 'x'].join(
      '\n\n',
    ),
    'main',
  ],
  [
    'what is hidden, crossed out or raised says so',
    '<main><p hidden>Sold out</p><p style="display: none"></p><del>29</del> 19<sup>99</sup> EUR</main>',
    '（默认不显示：Sold out）\n\n~~29~~ 19⁹⁹ EUR',
    'main',
  ],
  [
    'a drawing is told by its own words',
    `<main><div class="card-header">Free</div><ul><li><svg aria-label="Included"><path d="M6 18"/></svg>Mail</li>
      <li><svg><title>Missing</title></svg>Login</li></ul></main>`,
    'Free\n\nIncluded Mail\n\nMissing Login',
    'main',
  ],
  [
    'an article keeps its title and date, but not the menu above it',
    `<main><header><nav>Menu</nav></header><article><header class="entry-header"><h1>Strike</h1><time>3 May 2019</time></header>
      <p>No trains.</p></article></main>`,
    'Strike\n3 May 2019\n\nNo trains.',
    'main',
  ],
  [
    'an answer keeps its question',
    '<main><h3><button>Refunds?</button></h3><div>None.<button>Help</button></div></main>',
    'Refunds?\n\nNone.',
    'main',
  ],
  [
    'noise goes by whole words',
    '<main class="nav"><nav>x</nav><i class="post-sidebar">x</i><i id="sideBar">x</i><i class="address">kept</i></main>',
    'kept',
    'main',
  ],
  ['a guess that was all noise', `<p>page</p><div class="post">a<form>${long('x')}</form></div>`, 'page\n\na', 'plain'],
  [
    'code keeps its comments and references, without its colouring',
    '<article><pre><code><span class="token comment">// &amp;lt; is &lt;</span></code></pre></article>',
    '// &lt; is <',
    'main',
  ],
  [
    'code keeps its indentation',
    '<article>  So:\n <pre><code>if a:\n    <b>b</b>(1,  2)\n\tc()\n  </code></pre>  <p> a  b</p> </article>',
    'So:\n\nif a:\n    b(1,  2)\n\tc()\n  \n\na b',
    'main',
  ],
])('main content: %s', ([, body, text, mode]) => {
  expect(extractMainContent(`<title> T </title><body>${body}</body>`)).toMatchObject({ title: 'T', text, mode })
})

test('plain text of markup', () => {
  // Entity names match in any case, and one the conversion does not know, such as the euro, stays
  // as written. Numbers that are no character are dropped: D800 is half of a surrogate pair, and
  // 1114112 is one past the last code point. A style element that is never closed swallows the
  // rest.
  const html = '<h1>A&AMP;B</h1><!-- x --><SCRIPT>x</script>1<br/>&euro;&#xD800;&#1114112;&#20013; <style>never closed'
  expect(htmlToText(html)).toBe('A&B\n1\n&euro;中')
})

test('every hop passes the guard, and gets only its own cookies', async () => {
  const { requests } = await startInternet((url, response) => {
    const hops = Number(url.searchParams.get('hops'))
    // The location has no scheme, so https is kept. From hops=5 the way leads over h5, h4, h3 and
    // h2 to h1, which has 0 left and answers: five redirects, six requests.
    const location = url.searchParams.get('to') ?? (hops > 0 && `//h${hops}.example/?hops=${hops - 1}`)
    response.writeHead(location ? 302 : 200, location ? { location } : {}).end('there')
  })
  const cookiesFor = async (url: string) => (url.includes('start') ? [{ name: 'login', value: 'ann' }] : [])

  expect(await webFetch('https://start.example/?hops=5', { cookiesFor })).toMatchObject({
    ...{ url: 'https://h1.example/?hops=0', redirects: 5, text: 'there', session: 'browser' },
  })
  // The cookie goes to the first host alone. Carrying it along would hand a login to the five
  // others.
  expect(requests.map(({ headers }) => headers.cookie ?? '-').join(' ')).toBe('login=ann - - - - -')
  await webFetch('https://start.example/', { cookiesFor, session: 'default' })
  expect(requests.at(-1)?.headers.cookie).toBeUndefined()

  // Five redirects were still followed above; the sixth is one too many.
  expect(await webFetch('https://a.example/?hops=6')).toMatchObject({ errorCode: 'TOO_MANY_REDIRECTS' })
  // The first address is harmless and the target is not. The result names the address that was
  // asked for, and the target must not receive a request.
  const url = 'https://a.example/?to=http://localhost./admin'
  expect(await webFetch(url)).toMatchObject({ errorCode: 'URL_NOT_ALLOWED', url, suggestedFix: '' })
  expect(requests.map(({ url }) => url.pathname)).not.toContain('/admin')
})

test('a page that scripts draw does not pass for an empty one', async () => {
  // Almost no text and a script: the reader is told to use the browser instead. The other page is
  // just as short but has no script, so its few words are taken as all there is.
  const shell = '<!doctype html><div id="app">Loading</div><script src="app.js"></script>'
  await startInternet(({ pathname }, response) =>
    response.end(pathname === '/app' ? shell : '<!doctype html><p>Closed'),
  )
  expect(await webFetch('https://shop.example/app')).toMatchObject({
    note: expect.stringContaining('browser_navigate'),
  })
  expect(Object(await webFetch('https://shop.example/hours')).note).toBeUndefined()
})

test('whoever has logged in meanwhile gets the page anew, and not the login page that was kept', async () => {
  // Echoes the cookie, so the text shows for whom the page was made.
  await startInternet((_url, response, { headers }) => response.end(headers.cookie ?? 'please log in'))
  const fetchAs = async (...cookies: { name: string; value: string }[]) =>
    webFetch('https://inbox.example/', { cookiesFor: async () => cookies })
  expect(await fetchAs()).toMatchObject({ text: 'please log in' })
  // The same address with other cookies must miss the cache. The third call has the same cookies
  // as this one and may use it.
  expect(await fetchAs({ name: 'login', value: 'ann' })).toMatchObject({ text: 'login=ann', cached: false })
  expect(await fetchAs({ name: 'login', value: 'ann' })).toMatchObject({ text: 'login=ann', cached: true })
})

test('a name that leads to an inner address is refused, and the others connect to just what was judged', async () => {
  // Emptied so that a proxy set in the surrounding environment has no say in how the names are
  // resolved.
  for (const name of ['http_proxy', 'https_proxy', 'HTTP_PROXY', 'HTTPS_PROXY']) vi.stubEnv(name, '')
  const inner = ['127.0.0.1', '10.1.2.3', '::1', '::ffff:192.168.0.1', 'fd00::1'].map((address) => ({
    address,
    family: isIPv6(address) ? 6 : 4,
  }))
  // Replaces lookup on the module object itself, so the guard has to call it through that object
  // for the answers below to reach it.
  const found = vi.spyOn(dns, 'lookup') as unknown as Mock
  found.mockImplementation((_host, _options, done) => done(null, inner))
  expect(await webFetch('http://rebound.example/')).toMatchObject({ errorCode: 'URL_NOT_ALLOWED', retryable: false })
  for (const [address, reason] of [
    ['10.1.2.3', '内网'],
    ['0.0.0.0', '镜像站'],
  ]) {
    found.mockImplementation((_host, _options, done) => done(null, [{ address, family: 4 }]))
    expect(await webFetch('http://raw.example/')).toMatchObject({ error: expect.stringContaining(reason!) })
  }

  // Of a mixed answer the inner addresses are left out and the remaining one is passed on, so the
  // connection cannot pick one that was refused.
  found.mockImplementation((_host, _options, done) => done(null, [...inner, { address: '192.0.2.1', family: 4 }]))
  const answer = vi.fn()
  lookupPublic('mixed.example', { all: true }, answer)
  expect(answer).toHaveBeenCalledWith(null, [{ address: '192.0.2.1', family: 4 }])
})

const GBK_CHINA = Buffer.from([0xd6, 0xd0])

// The charset comes from the header or, failing that, from the meta tag; an unknown one does not
// prevent reading as UTF-8. Without a content type the body decides whether it is HTML. Markup
// nested 4000 deep falls back to plain text. At 12,001 characters the text is cut, while length
// still reports the full count.
test.for([
  [403, 'text/html', '', { errorCode: 'ACCESS_DENIED', retryable: false }],
  [503, 'text/html', '', { errorCode: 'HTTP_ERROR', retryable: true }],
  [304, '', '', { errorCode: 'REDIRECT_NO_LOCATION', status: 304 }],
  [200, 'application/pdf', '%PDF', { errorCode: 'UNSUPPORTED_CONTENT_TYPE' }],
  [200, 'image/svg+xml', '<svg/>', { mode: 'raw', text: '<svg/>' }],
  [200, '', ' <!DOCTYPE html><main>Hi</main>', { mode: 'main', text: 'Hi' }],
  [200, 'text/html', `<main>${'<div>'.repeat(4000)}deep${'</div>'.repeat(4000)}`, { mode: 'plain', text: 'deep' }],
  [200, 'text/plain; charset=GBK', GBK_CHINA, { text: '中' }],
  [200, 'text/html', Buffer.concat([Buffer.from('<meta charset="gb2312">'), GBK_CHINA]), { text: '中' }],
  [200, 'text/plain; charset=nonsense', '中', { text: '中' }],
  [200, 'text/plain', long('x', 12_001), { length: 12_001, truncated: true }],
] as const)('an answer %i of type "%s"', async ([status, type, body, result]) => {
  await startInternet((_, response) => response.writeHead(status, type ? { 'content-type': type } : {}).end(body))
  expect(await webFetch('https://example.com/', { skipCache: true })).toMatchObject(result)
})

test('a page that is made to be slow is read all the same, and holds nothing up', async () => {
  // Each of the 900 nested elements is a candidate for the main content and contains the same
  // 500,000 characters. Measuring every one from scratch would multiply the work; the second page
  // does the same to the parser with 700,000 paragraphs that are never closed.
  const nested = `<title>T</title>${'<div class="content">'.repeat(900)}${'word '.repeat(100_000)}`
  const bodies = [`${nested}${'</div>'.repeat(900)}`, `<article>${'<p>x'.repeat(700_000)}`]
  await startInternet(({ pathname }, response) =>
    response.writeHead(200, { 'content-type': 'text/html' }).end(bodies[Number(pathname.slice(1))]),
  )
  let turns = 0
  // Ticks can only be counted while the event loop is free. If the page were read in one go on
  // this thread, the count would stay near zero.
  const clock = setInterval(() => turns++, 1)
  for (const page of [0, 1]) {
    turns = 0
    const read = await webFetch(`http://slow.example/${page}`)
    expect(read).toMatchObject({ ok: true, text: expect.stringMatching(/^(word|x\s+x)/) })
    expect(turns, 'while it was read').toBeGreaterThan(5)
  }
  clearInterval(clock)
})

test('an endless body is cut, a silent one and a broken one fail', async () => {
  await startInternet(({ pathname }, response) => {
    if (pathname === '/broken') return response.destroy()
    // Sends the next mebibyte once the last one is gone, and stops at the error that comes when
    // the reader hangs up.
    const flood = () => response.write(long('x', 1 << 20), (error) => error || flood())
    // The silent page sends a beginning and never ends, so nothing but the time limit can finish
    // it.
    pathname === '/endless' ? flood() : response.write('a start')
  })
  // Asked twice, because a body that was cut must not be kept: the second call has to fetch it
  // again.
  for (const _time of ['first', 'second'])
    expect(await webFetch('http://example.com/endless')).toMatchObject({ truncatedBody: true, cached: false })
  expect(await webFetch('http://example.com/silent', { timeoutMs: 1 })).toMatchObject({ errorCode: 'TIMEOUT' })
  expect(await webFetch('http://example.com/broken')).toMatchObject({ errorCode: 'NETWORK_ERROR', retryable: true })
})

test('a page is remembered for ten minutes', async () => {
  let version = 0
  await startInternet((_, response) => response.end(String(++version)))
  // Only the date is faked. Timers stay real, or the network traffic in this test could stall.
  vi.useFakeTimers({ toFake: ['Date'] })
  const url = 'https://news.example/'
  await webFetch(url)
  expect(await webFetch(url)).toMatchObject({ text: '1', cached: true })
  // Skips reading the cache but still stores the new answer, which is why the next call gets '2'
  // from it.
  await webFetch(url, { skipCache: true })
  expect(await webFetch(url)).toMatchObject({ text: '2', cached: true })
  // Exactly ten minutes, with the faked clock standing still otherwise: at that age the entry
  // already counts as expired.
  vi.advanceTimersByTime(600_000)
  expect(await webFetch(url)).toMatchObject({ text: '3', cached: false })
})
