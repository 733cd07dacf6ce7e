/*
 * Drives the browser service against a small test site while the on-screen view is replaced by a
 * few fake functions, so that work has to move between the view and a real headless automation
 * engine. The session `shown` is the one on screen at the start, and other session names mean work
 * in the background. Cookies come from a fake store whose `list` stands for what the view's
 * partition holds. The steps inside a test build on each other, because engine ownership, cookies
 * and the demand to look again carry over from call to call.
 */
import { expect, test, vi } from 'vitest'
import { codedError } from '../../../src/foundation/base/coded-error.ts'
import { buildA11yDomScanScript } from '../../../src/services/browser/in-page/observation.ts'
import { takeA11ySnapshot } from '../../../src/services/browser/shared/a11y-snapshot.ts'
import { killIfThere } from '../../fixtures/desktop/desktop.ts'
import { descendantsOf } from '../../fixtures/processes.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { waitFor } from '../../fixtures/waiting.ts'
import { startBesideBrokenView } from './broken-view.ts'

/**
 * The result is `ok: true` and yet blank, so a takeover has to be decided from `renderHealth`, not
 * from an error.
 */
const blank = { ok: true, engine: 'browserview', renderHealth: { likelyBlank: true } } as const

test('the automation engine takes over from a view that fails, unless the view was named', async () => {
  const who = { name: 'who', value: 'ann', domain: '127.0.0.1', path: '/', httpOnly: true, secure: false }
  // The second cookie has a name that no cookie may have. It must not keep `who` from being
  // copied. Since `who` is `httpOnly`, the later preview `who=ann` can only come from what the
  // server received, not from a script in the page.
  const { browser, site, shown } = await startBesideBrokenView(
    {
      snapshot: async () => blank,
      screenshot: () => Promise.reject(new Error('UnknownVizError')),
      pdf: async () => ({ ok: true, engine: 'browserview', base64: 'JVBERg==' }),
    },
    { list: async () => [who, { ...who, name: 'bad name;' }], set: async () => {}, remove: async () => {} },
  )
  expect(await browser.snapshot({})).toMatchObject({ engine: 'browserview' }) // it has no page to try elsewhere
  // From here on there is an address that the automation engine can open too. The two calls below
  // name the view, so they get its blank result and its error unchanged.
  shown.url = `${site.origin}/header?name=cookie`
  expect(await browser.snapshot({ engine: 'view' })).not.toHaveProperty('downgraded')
  await expect(browser.screenshot({ engine: 'view' })).rejects.toThrow('UnknownVizError')

  const moved = { ok: true, engine: 'playwright', downgraded: true, instanceId: 'playwright#shown' }
  expect(await browser.snapshot({})).toMatchObject({
    ...moved,
    downgradeReason: 'browserview_blank_capture',
    fallbackReason: 'browserview_blank',
    textPreview: 'who=ann',
    refEpoch: 1,
  })
  // The takeover above made the automation engine the owner of the page, so this call goes there
  // directly instead of trying the view and falling back once more.
  expect((await browser.snapshot({})).target.reason).toBe('auto_follows_navigation_owner')

  // Closing gives ownership back to the view. Without it the screenshot below would go straight to
  // the automation engine, and its `UnknownVizError` would never be met.
  await browser.close()
  expect(browser.status()).toMatchObject({
    activeEngine: 'browserview',
    snapshot: null,
    playwright: { hasBrowser: false },
  })
  expect(await browser.screenshot({})).toMatchObject({ ...moved, downgradeReason: 'browserview_capture_surface_error' })
  // Unlike a snapshot, a navigation moves over even when the view is named. The fake has no
  // `navigate`, and the failure it gives instead becomes the `fallbackReason`.
  expect(await browser.navigate(site.origin, { engine: 'view' })).toMatchObject({
    ...moved,
    title: 'Home',
    fallbackReason: 'the view is broken',
  })

  // A headed automation engine refuses to make a PDF. Naming that engine, or asking for a
  // background session, therefore ends in an error, while the session on screen can still fall
  // back the other way, to the view's own `pdf`.
  await browser.configure({ playwrightHeaded: true })
  await expect(browser.pdf({ engine: 'pw' })).rejects.toMatchObject({ code: 'PDF_HEADLESS_ONLY' })
  await expect(browser.pdf({ sessionId: 'other' })).rejects.toMatchObject({ code: 'PDF_HEADLESS_ONLY' })
  expect(await browser.pdf({})).toMatchObject({
    engine: 'browserview',
    downgradeReason: 'playwright_pdf_headless_only',
  })
})

test('when a page goes away under a call, nothing is done on the next one before it was seen', async () => {
  const done = async () => ({ ok: true })
  const { browser } = await startBesideBrokenView({
    typeText: () => Promise.reject(codedError('BROWSER_GONE', 'another session is shown')),
    click: done,
    screenshot: done,
  })
  await expect(browser.fill({ selector: '#name', text: 'Ann' })).rejects.toThrow('another session')
  // The fake `click` would succeed, so the refusal comes from the service: after `BROWSER_GONE`,
  // the selector could hit a button on a page that the caller has not seen. The screenshot below
  // counts as looking and lifts the block.
  expect(await browser.click({ selector: '#buy' })).toMatchObject({ ok: false, errorCode: 'PAGE_RELOADED' })
  await browser.screenshot({})
  expect(await browser.click({ selector: '#buy' })).toMatchObject({ ok: true })
})

test('a login made in the automation engine outlasts the copy of older cookies, and a pop-up that closes', async () => {
  const who = { name: 'who', value: 'guest', domain: '127.0.0.1', path: '/', httpOnly: false, secure: false }
  const { browser, site } = await startBesideBrokenView(
    {},
    { list: async () => [who], set: async () => {}, remove: async () => {} },
  )
  const call = { sessionId: 'other' }
  await browser.navigate(`${site.origin}/login?who=ann`, call)
  await browser.evaluate({ ...call, script: `window.open('/popup')` })
  // Snapshots follow the newest page of the session, here the pop-up. Once that has closed they
  // must return to the page that opened it, which says `welcome`. Both changes happen in their own
  // time, hence the polling.
  await waitFor(async () => expect(await browser.snapshot(call)).toMatchObject({ title: 'Popup' }))
  await browser.click({ ...call, selector: '#done' }).catch(() => {}) // its page is gone before the click has ended
  await waitFor(async () => expect(await browser.snapshot(call)).toMatchObject({ textPreview: 'welcome' }))
  await browser.navigate(`${site.origin}/header?name=cookie`, call)
  expect(await browser.snapshot(call)).toMatchObject({ textPreview: 'who=ann' })
})

test('a login made off screen stays when the user turns to its session, until he signs in there himself', async () => {
  const who = { name: 'who', value: 'ann', domain: '127.0.0.1', path: '/', httpOnly: false, secure: false }
  const partition: (typeof who)[] = []
  let isUsed = false
  const { browser, site } = await startBesideBrokenView(
    {
      activateSession: () => ({ ok: true, swapped: true, partition: '' }),
      isUsedSince: () => isUsed,
      async navigate() {
        // Replaces the single cookie, or inserts it while the list is still empty, so `partition`
        // holds one at most. It is written with `isUsed` false, which marks it as the site's doing
        // and not the user's.
        partition.splice(0, 1, { ...who, value: 'newcomer' }) // to whom the site gives a session of his own
        isUsed = false
        return { ok: true }
      },
    },
    { list: async () => [...partition], set: async () => {}, remove: async () => {} },
  )
  const call = { sessionId: 'other' }
  // Makes a new request and returns the cookie that the server saw, so it tests what is sent
  // rather than what is stored.
  async function visitor() {
    await browser.navigate(`${site.origin}/header?name=cookie`, call)
    return (await browser.snapshot(call)).textPreview
  }
  await browser.navigate(`${site.origin}/login?who=ann`, call)
  browser.setActiveViewSessionId('other')
  for (const _ of [1, 2]) expect(await visitor()).toBe('who=ann')
  browser.setActiveViewSessionId('shown')
  expect(await visitor()).toBe('who=ann')

  browser.setActiveViewSessionId('other')
  // Now the changed cookie comes together with a sign of use by the user. That is the case in
  // which the partition's login replaces the one made off screen.
  isUsed = true
  partition[0] = { ...who, value: 'eve' }
  await waitFor(async () => expect(await visitor()).toBe('who=eve'))
})

test('where the user has typed into the copy of a page, the agent goes on there, once it has looked', async () => {
  let isTyped = false
  const { browser, site } = await startBesideBrokenView({
    activateSession: () => ({ ok: true, swapped: true, partition: '' }),
    isTypedSince: () => isTyped,
    navigate: async () => ({ ok: true }),
    snapshot: async () => ({ ok: true, textPreview: 'We accept 600' }),
    click: async () => ({ ok: true, name: 'Send 600' }),
  })
  const call = { sessionId: 'other', selector: 'body' }
  await browser.navigate(site.origin, call)
  await browser.click(call)
  browser.setActiveViewSessionId('other')
  // Being shown is not enough to move the work: as long as nobody has typed into the view's copy,
  // the click stays in the automation engine, where the page already is.
  expect(await browser.click(call)).toMatchObject({ ok: true, engine: 'playwright' })
  isTyped = true
  // The typing makes the view's copy the one that counts, but the caller knows only the other. It
  // has to take a snapshot first, and the click after it then reaches the view, as the name `Send
  // 600` proves.
  expect(await browser.click(call)).toMatchObject({ ok: false, errorCode: 'PAGE_RELOADED' })
  expect(await browser.snapshot(call)).toMatchObject({ textPreview: 'We accept 600' })
  expect(await browser.click(call)).toMatchObject({ ok: true, name: 'Send 600' })
})

test('idle sessions are closed until their next call, but neither the one on screen nor one that waits or loads a file', async () => {
  vi.stubEnv('ZOLVAR_PW_IDLE_MS', '200')
  const { browser, site } = await startBesideBrokenView()
  const open = (sessionId: string) => browser.navigate(site.origin, { sessionId, engine: 'pw' })
  const sessions = () =>
    browser
      .status()
      .playwright.sessions.map(({ id }) => id)
      .sort()
  // Not awaited on purpose: the pending wait has to outlast the 200 ms limit. It is released
  // further down by setting `window.done`, after which `busy` is idle like the others and
  // disappears from the list.
  const waiting = browser.waitFor({
    sessionId: 'busy',
    kind: 'expression',
    value: 'window.done',
    timeoutMs: WAIT_LIMIT_MS,
  })
  await Promise.all([open('shown'), open('idle')])
  await browser.navigate(`${site.origin}/half`, { sessionId: 'loads' })
  await waitFor(() => expect(sessions()).toEqual(['busy', 'loads', 'shown']))
  await browser.evaluate({ sessionId: 'busy', script: 'window.done = true' })
  expect(await waiting).toMatchObject({ ok: true })
  await waitFor(() => expect(sessions()).toEqual(['loads', 'shown']))
  // The session was closed above, yet a snapshot alone brings it back with its page, so callers
  // need not navigate again.
  expect(await browser.snapshot({ sessionId: 'idle' })).toMatchObject({ title: 'Home' })
})

test('a browser that was lost is launched again, and its refs count no more', async () => {
  const { browser, site } = await startBesideBrokenView()
  const call = { sessionId: 'other' }
  await browser.navigate(site.origin, call)
  const { snapshotId } = await browser.snapshot(call)
  // Only headless processes below this test process are killed, which leaves other browsers on the
  // machine alone.
  for (const { pid, command } of descendantsOf(process.pid)) if (command.includes('--headless')) killIfThere(pid)
  await waitFor(() => expect(browser.status().playwright.hasBrowser).toBe(false))
  expect(await browser.click({ ...call, ref: `ref-0@${snapshotId}` })).toMatchObject({ errorCode: 'REF_NO_SNAPSHOT' })
  expect(browser.network(call)).toMatchObject({
    entries: expect.arrayContaining([expect.objectContaining({ status: 200 })]),
  })
})

test('without the accessibility tree, a scan of the document names what it can read', async () => {
  const { browser, site } = await startBesideBrokenView()
  const call = { sessionId: 'other' }
  await browser.navigate(`${site.origin}/frames`, call)
  const scanned = await takeA11ySnapshot(
    {},
    {
      countElements: async () => 9,
      fetchTree: () => Promise.reject(new Error('no protocol')),
      async scan(maxNodes) {
        const { json } = await browser.evaluate({
          ...call,
          script: `return JSON.stringify(${buildA11yDomScanScript(maxNodes)})`,
        })
        // Two layers of JSON: the script returns a string that it encoded itself, and `evaluate`
        // encodes that string again. The inner parse undoes the second encoding, the outer one the
        // first.
        return JSON.parse(JSON.parse(String(json)))
      },
    },
  )
  expect(scanned).toMatchObject({
    source: 'dom',
    fallbackReason: 'no protocol',
    blockedFrames: [{ path: '1', name: 'shop' }],
  })
  expect(scanned.nodes).toContainEqual({ role: 'button', name: 'Go', depth: 2, framePath: '0', selector: '#go' })
})
