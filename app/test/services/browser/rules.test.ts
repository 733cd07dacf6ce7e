/*
 * Checks the small rules of the browser service by calling them directly, with no browser started.
 * Tables of inputs and outcomes pin down how engines, element refs, addresses and route patterns
 * are read, and further tests cover downloads, pictures, page messages and journals. The tests do
 * not depend on each other. Those that need files work in temporary folders, and the one about
 * captures uses a fake session that imitates the shared state of a page.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test, vi } from 'vitest'
import { resolveIdleSessionMs } from '../../../src/services/browser/automation/session-table.ts'
import { checkRefOrigin, refSelector } from '../../../src/services/browser/element-refs.ts'
import { resolveTarget } from '../../../src/services/browser/engine-target.ts'
import { createJournalScope } from '../../../src/services/browser/journals/journal-scope.ts'
import { summarizeTimeline } from '../../../src/services/browser/journals/timeline.ts'
import { analyzeImage, classifyRenderHealth } from '../../../src/services/browser/render-health.ts'
import { resolveBrowserNavigateUrl } from '../../../src/services/browser/service/navigate-url.ts'
import { defaultBaselineName, diffBitmaps, withEngineTag } from '../../../src/services/browser/service/visual-diff.ts'
import { createDownloadList } from '../../../src/services/browser/shared/download-list.ts'
import { createPageNews } from '../../../src/services/browser/shared/page-news.ts'
import { matchUrlPattern, parseRemotePreviewTarget } from '../../../src/services/browser/url-policy.ts'
import { normalizeEmulation, normalizeViewport } from '../../../src/services/browser/viewport.ts'
import type { Session } from '../../../src/services/shell/browser/link.ts'
import { createViewDisplay } from '../../../src/services/shell/views/view-display.ts'
import { tempDir, tempHome } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { waitFor } from '../../fixtures/waiting.ts'

// The columns are request, owner, background, then the expected engine, reason and `downgraded`. A
// background session cannot use the view, but only the row that asked for the view counts as
// downgraded. Case and outer spaces of a request do not matter, and an unknown engine is reported
// as such even in the background.
test.each([
  [' PW ', 'browserview', false, 'playwright', 'explicit_request', false],
  ['', 'browserview', false, 'browserview', 'auto_default_browserview', false],
  ['auto', 'playwright', false, 'playwright', 'auto_follows_navigation_owner', false],
  ['view', 'browserview', true, 'playwright', 'browserview_singleton_background_session', true],
  [undefined, 'playwright', true, 'playwright', 'browserview_singleton_background_session', false],
  ['playwright', 'browserview', true, 'playwright', 'explicit_request', false],
  ['firefox', 'browserview', true, 'playwright', 'invalid_engine_request', false],
] as const)(
  'engine %j with owner %s, in the background: %s',
  (requested, ownerEngine, isBackgroundSession, engine, reason, downgraded) => {
    const target = resolveTarget({ requested, ownerEngine, isBackgroundSession, sessionId: 's-1' })
    expect(target).toMatchObject({ engine, reason, downgraded, instanceId: `${engine}#s-1` })
  },
)

test('a ref counts only in the snapshot that made it, and nothing else becomes a selector', () => {
  expect(checkRefOrigin(' ref-007@s1 ', 's1')).toEqual({ ok: true, seq: 7, snapshotId: 's1' })
  expect(checkRefOrigin('ref-3@s1', 'x9')).toMatchObject({ errorCode: 'REF_NO_SNAPSHOT' })
  // Here the two ids differ only in their number, so the ref is known to be outdated and the
  // caller learns the current snapshot. With `x9` above there is no such relation, and the answer
  // is `REF_NO_SNAPSHOT`.
  expect(checkRefOrigin('ref-3@s2', 's1')).toMatchObject({ errorCode: 'REF_EXPIRED', currentSnapshotId: 's1' })
  for (const ref of [undefined, 'ref-3', 'ref-3@S1', 'ref-1234567@s1', 'ref-3@s1"], body [a="']) {
    expect(checkRefOrigin(ref, 's1')).toMatchObject({ errorCode: 'REF_MALFORMED' })
    // The last sample tries to close a quoted attribute selector and add its own. `refSelector`
    // returns null for malformed refs, so such text does not get into a selector.
    expect(refSelector(ref)).toBeNull()
  }
})

test('what is typed becomes an address of the web or of an allowed file', async () => {
  const root = tempDir()
  // The file `example.com` exists and still the web address wins below, while `readme.md` opens
  // the file. A folder opens through its `index.html`, and `empty` has none, so it ends in
  // `FILE_NOT_FOUND`.
  writeFiles(root, { 'readme.md': '', 'site/index.html': '', 'empty/a.txt': '', 'example.com': '' })
  const file = (path: string) => pathToFileURL(join(root, path)).href
  for (const [input, outcome] of [
    ['localhost:3000', 'http://localhost:3000/'],
    ['172.20.0.5/a?b', 'http://172.20.0.5/a?b'],
    ['172.32.0.5', 'https://172.32.0.5/'],
    ['10.example.com', 'https://10.example.com/'],
    ['example.com', 'https://example.com/'],
    ['例子.中国', 'https://xn--fsqu00a.xn--fiqs8s/'],
    ['HTTP://LOCALHOST/x', 'http://localhost/x'],
    ['readme.md', file('readme.md')],
    ['./site', file('site/index.html')],
    [`${file('site/index.html')}#/route`, `${file('site/index.html')}#/route`],
    ['empty', 'FILE_NOT_FOUND'],
    ['999.1.1.1', 'FILE_NOT_FOUND'],
    ['javascript:alert(1)', 'FILE_NOT_FOUND'],
    ['../secret.txt', 'PATH_NOT_ALLOWED'],
    ['file:///etc/passwd', 'PATH_NOT_ALLOWED'],
    ['http://', 'INVALID_URL'],
    [' ', 'INVALID_URL'],
  ]) {
    const resolving = resolveBrowserNavigateUrl(input, { allowedRoots: [root], defaultCwd: root })
    // A rejection is turned into its code, so addresses and errors can share one column. The
    // second argument of `expect` names the input when a row fails.
    expect(await resolving.catch(({ code }) => code), input).toBe(outcome)
  }
})

test('only the loopback of a web address is a preview of the SSH host', () => {
  const ports = ['http://localhost', 'https://[::1]', 'http://0.0.0.0:81', 'ws://localhost', 'http://127.0.0.2']
  expect(ports.map((url) => parseRemotePreviewTarget(url)?.remotePort)).toEqual([80, 443, 81, undefined, undefined])
})

test.each([
  ['*', true],
  ['api', true],
  ['API', false],
  ['*/api/*', true],
  ['*/api', false],
  ['http://a/*v1*?x=1', true],
  ['http://a/api/v1?x=1*1', false],
])('route pattern %s', (pattern, matches) => expect(matchUrlPattern(pattern, 'http://a/api/v1?x=1')).toBe(matches))

test('a page chooses the name of its download, but neither the folder nor to replace a file', async () => {
  const home = tempHome()
  const folder = join(home, 'Downloads')
  vi.stubEnv('XDG_CONFIG_HOME', '')
  const downloads = createDownloadList()
  const arrived = Promise.withResolvers<string>()
  // The first name mixes both kinds of slash and ends in a hidden file; only `bashrc` may remain.
  // The shared promise holds back all three files until the user's own `a.csv` is in the folder.
  const rows = ['..\\../.bashrc', 'a.csv', 'a.csv'].map((name, at) =>
    downloads.add(
      'pw',
      '',
      name,
      arrived.promise.then((text) => {
        const file = join(home, String(at))
        writeFileSync(file, text)
        return file
      }),
    ),
  )
  mkdirSync(folder)
  writeFileSync(join(folder, 'a.csv'), 'saved by the user meanwhile')
  expect(downloads.isBusy()).toBe(true)
  arrived.resolve('new')
  await waitFor(() => expect(downloads.isBusy()).toBe(false))
  // The names have to be free when the files arrive, not when the downloads were added: `a.csv` is
  // taken by then, so the two rows become `a (1).csv` and `a (2).csv`. Sorting makes the order of
  // arrival irrelevant.
  expect(rows.map(({ path }) => basename(path)).sort()).toEqual(['a (1).csv', 'a (2).csv', 'bashrc'])
  expect(readFileSync(join(folder, 'a.csv'), 'utf8')).toBe('saved by the user meanwhile')
})

test('a download that the agent knows does not pass for the one that it waits for', async () => {
  const home = tempHome()
  const downloads = createDownloadList()
  const arrives = (name: string) => {
    writeFileSync(join(home, name), name)
    return downloads.add('bv', '', name, Promise.resolve(join(home, name)))
  }
  const waited = (timeoutMs?: number) => downloads.operate({ action: 'wait', timeoutMs })
  arrives('october.pdf')
  // This download was added before the wait began, but no call has told of it yet, so it counts.
  // Once reported it is known, and the next wait must pass over it and return `november.pdf`.
  expect(await waited()).toMatchObject({ ok: true, download: { fileName: 'october.pdf' } })
  const next = waited() // the site is still making the file
  arrives('november.pdf')
  expect(await next).toMatchObject({ ok: true, download: { fileName: 'november.pdf' } })
  expect(await waited(500)).toMatchObject({ ok: false, timeout: true, downloads: [{}, { status: 'completed' }] })
})

test('viewport and emulation are corrected or dropped', () => {
  const size = { width: 120, height: 4096, deviceScaleFactor: 4, mobile: false }
  // Values outside the range are moved to its edge: 10000 becomes 4096 and a scale of 10 becomes
  // 4. A width of null is raised to 120, whereas a missing width is an error.
  expect(normalizeViewport({ width: null, height: '10000', deviceScaleFactor: 10 })).toEqual(size)
  expect(() => normalizeViewport({ height: 800 })).toThrow('需要合法的 width 与 height')
  const permissions = [' geolocation', 'geolocation', 'camera', 'Notifications']
  // One bad coordinate drops the whole position, as a latitude ends at 90. Of the permissions, the
  // two spellings of `geolocation` become one, and the names that are not accepted exactly as
  // written are left out.
  expect(normalizeEmulation({ geolocation: { latitude: 91, longitude: 0 }, permissions })).toEqual({
    geolocation: null,
    timezone: '',
    locale: '',
    permissions: ['geolocation'],
  })
  // Zero is a setting of its own and is kept. Missing, unreadable and negative values give the
  // default of 600000 ms.
  expect([undefined, '', 'abc', '-5', '0', '200'].map(resolveIdleSessionMs)).toEqual([6e5, 6e5, 6e5, 6e5, 0, 200])
})

/** One row of pixels, each a grey. */
const bitmapOf = (greys: number[]) => ({
  width: greys.length,
  height: 1,
  data: Uint8Array.from(greys.flatMap((grey) => [grey, grey, grey, 255])),
})

// One white pixel in a hundred still counts as black, two do not. Black alone does not make a page
// blank: the page must also report that it has no text. An empty report proves as little as none.
test.each([
  [1, { textLength: 0 }, 'all_black_pixels_and_no_visible_content'],
  [2, { textLength: 0 }, 'rendered'],
  [0, { imageCount: 1 }, 'dark_theme_with_content'],
  [0, null, 'dark_pixels_content_unknown'],
  [0, {}, 'dark_pixels_content_unknown'],
])('a picture that is %i percent white, of a page that says %j', (white, page, blankReason) => {
  const visual = analyzeImage(bitmapOf(Array.from({ length: 100 }, (_, at) => (at < white ? 255 : 0))))
  expect(classifyRenderHealth({ visual, page })).toMatchObject({ blankReason })
})

test('a picture of the whole page is whole though another is taken meanwhile', async () => {
  let height = 0
  // Imitates a page with one height that all commands share. A capture sets it, waits a turn,
  // reads it and puts the old one back. If captures overlapped, the first would find 3000 where it
  // had set 800, so the expected heights appear only if they run one after another.
  const send = async (method: string, { height: wanted, clip }: { height?: number; clip?: { height: number } }) => {
    const found = height
    height = clip?.height ?? wanted ?? found
    if (method !== 'Page.captureScreenshot') return {}
    await new Promise(setImmediate)
    const data = String(height)
    height = found
    return { data }
  }
  const session = { send, tell: send, on() {} } as unknown as Session
  const { signal: gone } = new AbortController()
  const { capture } = createViewDisplay({ session, contexts: new Map(), window: undefined, gone })
  const format = 'png'
  const clip = { x: 0, y: 0, width: 500, height: 3000, scale: 1 }
  const taken = [capture({ format }), capture({ format, clip, captureBeyondViewport: true }), capture({ format })]
  expect(await Promise.all(taken)).toEqual(['800', '3000', '800'])
})

test('a repeated message does not hide what a page has to say', () => {
  const news = createPageNews()
  news.add('Not saved')
  for (let at = 0; at < 9; at++) news.add(`${at % 2 ? 'Ann' : 'Bob'} just bought this`)
  // Repeats are merged and placed by their latest arrival: Bob came first, but his last message
  // follows Ann's. Nine adverts thus take two places, and `Not saved` is still told.
  expect(news.tell<{ note?: string }>({}).note).toMatch(/^Not saved；Ann.*；Bob.*$/)
  expect(news.tell({})).toEqual({})
})

test('a baseline keeps its name, and a pixel changes beyond a tolerance', () => {
  // The names are written out because a stored baseline is found by its name: if the default
  // changed, existing pictures would no longer be compared.
  expect(defaultBaselineName({})).toBe('zolvar-visual-baseline-172b4t.png')
  expect(defaultBaselineName({ fullPage: true })).toBe('zolvar-visual-baseline-dwjqb4.png')
  // Tagging twice adds one tag only, and the dot in the folder `a.b` is not taken for the start of
  // an extension.
  expect(withEngineTag(withEngineTag('a.b/c.png', 'playwright'), 'playwright')).toBe('a.b/c.playwright.png')
  const { changedPixels, diffBitmap } = diffBitmaps(bitmapOf([12, 13]), bitmapOf([0, 0]))
  // A grey that differs by 12 counts as equal and is drawn as 166, one that differs by 13 counts
  // as changed and is drawn as 255, 0, 0.
  expect([changedPixels, ...diffBitmap.data]).toEqual([1, 166, 166, 166, 255, 255, 0, 0, 255])
})

test('the journals are bounded, filtered, and kept apart by session', () => {
  const journals = createJournalScope({ resolveDefaultSessionId: () => 'a' })
  const request = { method: 'GET', resourceType: 'xhr', engine: 'playwright' } as const
  // One more than the journal holds, so the oldest entry drops out and 500 remain. The name ` a `
  // is trimmed, and null below leads to the default session, so both reach the same journal.
  for (let at = 1; at <= 501; at++) journals.network(' a ').add({ ...request, url: `/(Login/${at}`, status: at })
  journals.network('b').add({ ...request, url: '/b', error: 'refused' })
  const network = journals.network(null)
  expect(network.status()).toEqual({ total: 500, recentFailed: 30 })
  expect([0, 1000, -5].map((limit) => network.list({ limit }).length)).toEqual([50, 200, 1])
  // The pattern is plain text without regard to case; as a regular expression the open bracket
  // would be invalid. It fits 40 and 400 to 409, but status 40 is no error, which leaves ten.
  expect(network.list({ urlPattern: '(login/40', types: 'XHR', errorsOnly: true })).toHaveLength(10)

  const timeline = journals.timeline('a')
  const row = { channel: 'timeline', type: 'input', source: 'agent', frame: 'iframe', key: 'x'.repeat(999) }
  for (const text of ['not json', '{"channel":"other"}', JSON.stringify(row)])
    timeline.addBindingPayload(text, 'playwright')
  journals.clear('a', ['network'])
  expect([network.status().total, journals.network('b').status().total]).toEqual([0, 1])
  // The payload called itself `agent`, but what arrives through the binding is recorded as `page`,
  // so a page cannot pass its events off as the agent's. The key of 999 characters is cut to 40,
  // and the two foreign payloads left no entry.
  expect(timeline.list({ frame: 'IFRAME' })).toMatchObject([{ source: 'page', key: 'x'.repeat(40) }])
  expect(summarizeTimeline(timeline.list({}), { includeInput: false })).toMatchObject({ count: 1, shown: 0 })
})
