// Each chat session has a browser of its own, on screen or not, and a turn of the agent works through it.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ReceivedRequest, ScriptedAnswer, ScriptedCall } from '../../fixtures/agent/model-service.ts'
import { shownTexts } from '../../fixtures/desktop/desktop.ts'
import { descendantsOf, isRunning } from '../../fixtures/processes.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, textOfRequest, view } from '../../renderer/sessions/session-steps.ts'
import { ENGINES, rowsOf, startBrowserDesk } from './browser-steps.ts'

// Two sessions look at one site in turn, and the page's own text tells which cookies the server
// got. What is set while a session is off screen must still hold when its page returns to the
// view.
test('sessions never see each other’s cookies, and a page follows its session off screen and back', async () => {
  const { app, site, shownSession, visitor } = await startBrowserDesk([{ text: 'hello' }])
  await send(app.page, 'hi') // an empty session would be used again
  await answered(app.page, 'hello')
  const ann = visitor({ sessionId: shownSession })
  await ann.open('/login?who=ann')
  // This page prints the request header that it is asked for, so its text shows what reached the
  // server, and 'none' when the header was missing.
  await ann.open('/header?name=cookie')

  const bobId = await newChat(app.page)
  // The id goes in as an argument because the callback runs inside the app's page, where the
  // test's variables do not exist.
  const turnTo = (sessionId: string) =>
    app.page.evaluate((id) => zolvia.browserSetActiveSession?.({ sessionId: id }), sessionId)
  await turnTo(shownSession)
  await turnTo(bobId) // before the page is there again
  // Nothing has opened a page for this session since the switch. Finding 'who=ann' here means that
  // both the address and the cookie moved to the background engine with it.
  expect(await ann.call('snapshot')).toMatchObject({
    engine: 'playwright',
    backgroundSession: true,
    textPreview: 'who=ann',
  })
  // Bob opens the page with each engine, as neither may hand him the cookie of the other session.
  for (const engine of ENGINES) {
    const bob = visitor({ sessionId: bobId, engine })
    await bob.open('/header?name=cookie')
    expect(await bob.text()).toBe('none')
  }

  // Before this the header is 'who=ann'. Adding mood and deleting who must leave exactly
  // 'mood=good' on the next request.
  await ann.call('cookies', { action: 'set', url: site.origin, name: 'mood', value: 'good' })
  await ann.call('cookies', { action: 'delete', domain: '127.0.0.1', name: 'who' })
  // The name matches but the domain does not. Nothing is removed, which is no failure either, and
  // the mood cookie has to survive until the reload below.
  const elsewhere = { action: 'delete', domain: 'example.org', name: 'mood' }
  expect(await ann.call('cookies', elsewhere)).toMatchObject({ removed: 0, failed: 0 })
  await ann.call('reload')
  expect(await ann.text()).toBe('mood=good')
  expect(await visitor({ sessionId: bobId }).call('cookies')).toMatchObject({ count: 0 })

  await view(app.page, shownSession)
  // Bringing the page back into the view takes a while, so this polls. The text proves that
  // changes made off screen came along.
  await until(() => visitor({ sessionId: shownSession, engine: 'browserview' }).text()).toBe('mood=good')

  // The child processes have to be listed before the program quits, since afterwards there is no
  // parent left to find them by.
  const started = descendantsOf(app.program.pid)
  await app.program.quit()
  await until(() => started.filter(({ pid }) => isRunning(pid))).toEqual([])
})

test('what the agent sets holds for its own session’s pages, on screen or not, and for no other’s', async () => {
  const { app, shownSession, visitor } = await startBrowserDesk()
  const [ann, bob] = [visitor({ sessionId: shownSession }), visitor({ sessionId: 'bob' })]
  await ann.open('/dialogs')
  // The route, the dialog policy and the viewport are set once, before the loop. They have to
  // outlast each later navigation and each move on or off the screen.
  await ann.call('route', { action: 'add', urlPattern: '*/inner', body: 'mocked', contentType: 'text/html' })
  await ann.call('dialog', { action: 'policy', policy: 'dismiss' })
  await ann.call('viewport', { width: 400, height: 600 })

  // Inside this function the name answered is the prompt's result and hides the imported helper.
  // It is read before '/inner' replaces the page that holds it.
  async function look({ open, call, text, read, said }: typeof ann) {
    await open('/dialogs')
    await call('click', { selector: '#ask' })
    const answered = await said()
    await open('/inner')
    return [answered, await text(), await read('innerWidth === 400')]
  }
  // The first round has Ann on screen and Bob off, the second the reverse. Ann gets null from the
  // dismissed prompt, the mocked text and a width of 400; Bob gets the default answer 'Ann', the
  // real 'Go' and another width.
  for (const viewed of [shownSession, 'bob']) {
    await app.page.evaluate((sessionId) => zolvia.browserSetActiveSession?.({ sessionId }), viewed)
    expect(await look(ann)).toEqual(['null;', 'mocked', true])
    expect(await look(bob)).toEqual(['Ann;', 'Go', false])
  }

  await ann.call('dialog', { action: 'policy', policy: 'manual' })
  await ann.open('/dialogs')
  await ann.call('click', { selector: '#ask' })
  // Bob has to try while Ann's prompt is still open. Once she has answered it, his refusal would
  // prove nothing.
  expect(await bob.attempt('dialog', { action: 'handle' })).toMatchObject({ ok: false })
  await ann.call('dialog', { action: 'handle', promptText: 'Eve' })
  expect(await ann.said()).toBe('Eve;')
  await ann.open('/files')
  await ann.call('click', { selector: '#get' })
  // Waiting for the end of Ann's download makes sure that there is something which Bob's empty
  // list could have shown.
  await ann.call('downloads', { action: 'wait' })
  expect(await bob.call('downloads')).toMatchObject({ downloads: [] })
})

test('a turn that closes its browser leaves the pages of other chats as they are', async () => {
  const close = { toolCalls: [{ name: 'browser_close', args: {} }] }
  const { app, shownSession, visitor } = await startBrowserDesk([close, { text: 'closed' }])
  const [ann, bob] = [visitor({ sessionId: shownSession }), visitor({ sessionId: 'bob' })]
  // Both forms are left half filled, because a page that was closed or loaded anew would show it
  // by losing the text.
  for (const { open, call } of [ann, bob]) {
    await open('/form')
    await call('fill', { selector: '[name=user]', text: 'half' })
  }
  await send(app.page, 'close it')
  await answered(app.page, 'closed')
  expect(await bob.read('document.forms[0].user.value')).toBe('half')
  // The same turn must have closed Ann's own browser, so a call that needs a page is refused
  // there.
  expect(await ann.attempt('frames')).toMatchObject({ ok: false })
})

test('nothing is sent from a page that has lost what was filled in, before the agent has seen it', async () => {
  const { app, shownSession, visitor } = await startBrowserDesk()
  const { open, attempt, call, read } = visitor({ sessionId: shownSession })
  const lost = { ok: false, errorCode: 'PAGE_RELOADED' }
  await open('/form')
  await call('fill', { selector: '[name=user]', text: 'bob' })
  // Showing another session sends this one's page off screen, where it is loaded again without the
  // text 'bob'.
  await app.page.evaluate(() => zolvia.browserSetActiveSession?.({ sessionId: 'another' }))
  // Two clicks are tried because the refusal must stand until the agent has looked, not just for
  // the first call.
  for (const selector of ['[name=agree]', 'button']) expect(await attempt('click', { selector })).toMatchObject(lost)
  // The snapshot carries the note about the reload and lifts the block, so the same checkbox can
  // be clicked right after it.
  expect(await call('snapshot')).toMatchObject({ title: 'Form', note: expect.stringContaining('重新加载') })
  await call('click', { selector: '[name=agree]' })

  await app.page.evaluate((sessionId) => zolvia.browserSetActiveSession?.({ sessionId }), shownSession)
  const shown = visitor({ sessionId: shownSession, engine: 'browserview' })
  await shown.open('/frames')
  await shown.call('fill', { selector: '#note', text: 'gift' })
  // This snapshot clears the state left by the return to the screen. The refusal that follows can
  // then come only from the change of engine, which loses 'gift'.
  await shown.call('snapshot')
  const pay = { selector: '#pay', timeoutMs: 60_000 } // in a frame of another site, for which the engine changes
  expect(await attempt('click', pay)).toMatchObject({ ...lost, engine: 'playwright' })
  // Observing counts as seeing the page, just as a snapshot does, and the click that was refused
  // now goes through.
  await call('observe')
  await call('click', pay)
  expect(await read('said.textContent', '1')).toBe('paid;')
})

test.each(ENGINES)('%s saves no form of which the model filled in only a part', async (engine) => {
  const answers: ScriptedAnswer[] = []
  // The answers are looked up at the time of a request, so the list may start empty and grow with
  // each turn.
  const { app, shownSession, visitor } = await startBrowserDesk((_, index) => answers[index]!)
  const { open, call, read } = visitor({ sessionId: shownSession, engine })
  await open('/')
  // The page keeps its sum in the row's text and changes it at each input. Submitting stays on the
  // page and writes an array into the title, which becomes text such as 'Cake,3,25'.
  await call('evaluate', {
    script: `
      document.body.innerHTML = '<form><p><b>Cake</b> <input name="count" value="1"> <input name="price" value="4"> <i>4 €</i></p>' +
        '<p><b>Bread</b> <input name="count" value="2"> <input name="price" value="2"> <i>4 €</i></p><button>Save</button></form>'
      const [name, count, price, sum] = document.querySelector('p').children
      document.body.oninput = () => { sum.textContent = count.value * price.value + ' €' }
      document.forms[0].onsubmit = (event) => {
        event.preventDefault()
        document.title = [name.textContent, count.value, price.value]
      }`,
  })
  // The fields come in page order, and the two gaps skip the Bread row. These refs are used for
  // the rest of the test, so they were taken while the row still said Cake.
  const [count, price, , , save] = rowsOf((await call('snapshot')).elements).map(({ ref }) => ref)
  const fill = (ref: unknown, text: string) => ({ name: 'browser_fill', args: { engine, ref, text } })
  const click = { name: 'browser_click', args: { engine, ref: save } }
  const enter = { name: 'browser_press_key', args: { engine, key: 'Enter' } }
  async function saved(...toolCalls: ScriptedCall[]) {
    // The length is read before the push, giving 'done 0', 'done 2' and so on. A reply from an
    // earlier turn can therefore not be taken for this one.
    const done = `done ${answers.length}`
    answers.push({ toolCalls }, { text: done })
    await send(app.page, 'save it')
    await answered(app.page, done)
    return read('document.title')
  }
  expect(await saved(fill(count, '3'), fill(price, '25'), click)).toBe('Cake,3,25') // the sum is the page's own
  await call('evaluate', { script: `document.querySelector('b').textContent = 'Tart'` })
  // The row has a new name, so the fill is refused. Enter and the click must be held back with it,
  // or the old price would be saved under Tart.
  expect(await saved(fill(price, '30'), enter, click)).toBe('Cake,3,25')
  // One match for each of the three calls, telling the model that the row it knew as Cake now
  // belongs to Tart.
  expect(textOfRequest(app.model.requests.at(-1)!).match(/「[^」]*Cake[^」]*」，现在属于「[^」]*Tart/g)).toHaveLength(3)
  // After that answer the same ref may be used again in a new turn.
  expect(await saved(fill(price, '30'), enter)).toBe('Tart,3,30')
  await call('evaluate', { script: `document.querySelector('b').style = 'position: fixed; left: -99px'` })
  const folded = { name: 'browser_click', args: { engine, selector: 'b', timeoutMs: 500 } }
  // A click that fails for another reason has the same effect: the form is not sent, and the price
  // of 30 stays saved.
  expect(await saved(folded, fill(price, '40'), enter)).toBe('Tart,3,30')
})

test('a click that still waits for its button when the user stops the run is never made', async () => {
  // Each turn is stopped during its first call and asks the model once, so the index of the
  // request is also the index of the engine.
  const script = (_: ReceivedRequest, index: number) => ({
    toolCalls: [{ name: 'browser_click', args: { selector: '#off', engine: ENGINES[index] } }],
  })
  const { app, shownSession, visitor } = await startBrowserDesk(script)
  for (const engine of ENGINES) {
    const { open, read } = visitor({ sessionId: shownSession, engine })
    await open('/pointer')
    await send(app.page, `click with ${engine}`)
    // The stop must come while the click is waiting for the disabled button, which this message
    // shows.
    await app.page.locator('.msg.loading', { hasText: 'browser_click' }).waitFor()
    await app.page.click('#composer-send-btn.stopping')
    await app.page.waitForSelector('.history-row.active:not(.thinking)')
    // The button is enabled only after the run has ended. The page then waits 1.5 seconds, so that
    // a click still pending would leave its word in the text.
    const later = '(off.disabled = false, new Promise((tell) => setTimeout(() => tell(said.textContent), 1500)))'
    expect(await read(later)).toBe('')
  }
})

test('a login moves in and out only when the user agrees', async () => {
  const { app, site, shownSession, visitor } = await startBrowserDesk()
  const { open, attempt, call, read } = visitor({ sessionId: shownSession })
  async function asked(action: string, params: object, summary: string, keys: string[]) {
    // The call is not awaited here, as it cannot finish before the question is answered. The keys
    // are pressed once the summary is on screen.
    const answer = attempt(action, params)
    await until(() => shownTexts(app)).toContain(summary)
    for (const key of keys) await app.page.keyboard.press(key)
    return answer
  }
  // Enter alone refuses, so agreeing takes a deliberate step to the other button.
  const [refuse, agree] = [['Enter'], ['Tab', 'Enter']]
  await open('/')
  // One cookie is complete, one has no name and one no value. The summary counts all three, while
  // the result has one applied and one failed out of a total of three.
  const cookies = [{ name: 'who', value: 'ann', url: site.origin }, { value: 'nameless' }, { name: 'nowhere' }]
  const login = { cookies, localStorage: { token: 7 } }
  const summary = 'Cookie 3 条；localStorage 1 项'

  expect(await asked('import_storage', login, summary, refuse)).toMatchObject({ errorCode: 'IMPORT_CANCELLED' })
  expect(await call('cookies')).toMatchObject({ count: 0 })
  expect(await asked('import_storage', login, summary, agree)).toMatchObject({
    cookies: { applied: 1, failed: 1, total: 3 },
    localStorage: { applied: 1 },
  })
  // The number 7 went in, but localStorage holds strings, so it comes back as '7'.
  expect(await read('[document.cookie, localStorage.token]')).toEqual(['who=ann', '7'])

  const whole = '当前浏览器分区的 Cookie + localStorage'
  // The whole refused answer is searched as text, so that the cookie's value cannot slip out in
  // some other field.
  expect(JSON.stringify(await asked('export_storage', {}, whole, refuse))).not.toContain('ann')
  expect(await asked('export_storage', {}, whole, agree)).toMatchObject({
    cookies: [{ name: 'who', value: 'ann', domain: '127.0.0.1', sameSite: 'Lax' }],
    localStorage: { token: '7' },
  })
})

test('in a turn the model sees the page, acts by its refs, and is then offered the advanced tools', async () => {
  // The site's address is known only after the desk has started. The script reads this variable at
  // each request, by which time it has been filled in.
  let origin = ''
  const callOf = (name: string, args: object = {}) => ({ toolCalls: [{ name, args }] })
  // The first five requests get a tool call each, and later ones a text. The list is built anew
  // for each request, and the click takes its ref from the text of the request that carries the
  // observation.
  const script = (request: ReceivedRequest, index: number) =>
    [
      callOf('browser_navigate', { url: `${origin}/` }),
      callOf('browser_observe'),
      callOf('browser_click', { ref: /(ref-\d+@s\w+)[^{}]*Form/.exec(textOfRequest(request))?.[1] }),
      callOf('browser_expect', { assertions: [{ kind: 'url', expected: '/form' }] }),
      callOf('browser_screenshot', { filePath: 'form.png' }),
    ][index] ?? { text: `done ${index}` }
  const { app, site, shownSession, visitor } = await startBrowserDesk(script, {
    prepare(user) {
      const file = join(user.userData, 'model-settings.json')
      const settings = JSON.parse(readFileSync(file, 'utf8'))
      // The model is marked as one that takes pictures, which the image in the third request
      // depends on.
      settings.customModels[0].modalitySetting = 'vision'
      writeFileSync(file, JSON.stringify(settings))
    },
  })
  origin = site.origin
  const offered = (at: number) => JSON.stringify(app.model.requests.at(at)?.body.tools)

  await send(app.page, 'open the form')
  await answered(app.page, 'done')
  // Request 0 holds the user's words and each later one the result of the call before it, so index
  // 2 has the observation and index 4 the checked assertion.
  const [, , observed, , checked] = app.model.requests.map(textOfRequest)
  expect(observed).toMatch(/"image_url".*data:image\/(png|jpeg);base64,/)
  expect(checked).toContain('\\"passed\\":1')
  await until(() => app.page.locator('.msg-answer-figures .answer-figure').count()).toBe(2) // each picture once
  expect(offered(0)).toContain('"browser_click"')
  expect(offered(0)).not.toContain('"browser_pdf"')

  const browser = visitor({ sessionId: shownSession })
  expect(await browser.call('network')).not.toMatchObject({ count: 0 })
  // After the first turn there are six requests, so the next answer is 'done 6'. Counting them
  // here keeps the test free of a fixed number.
  const asked = app.model.requests.length
  await send(app.page, 'again')
  await answered(app.page, `done ${asked}`)
  expect(offered(-1)).toContain('"browser_pdf"')
  // A new turn empties the network journal, and the note says so, lest the agent take the zero for
  // a silent page.
  expect(await browser.call('network')).toMatchObject({ count: 0, note: expect.stringContaining('清空') })
})
