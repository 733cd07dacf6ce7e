// The browser pane in the real window: the user sees the agent's page, works in it, and moves between its tabs.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { decodeBitmap } from '../../../src/services/browser/png.ts'
import type { ScriptedAnswer } from '../../fixtures/agent/model-service.ts'
import { type Desktop, startDesktop } from '../../fixtures/desktop/desktop.ts'
import { ledger } from '../../fixtures/desktop/window-ledger.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'
import { startBrowserSite } from '../../fixtures/servers/browser-site.ts'
import { until } from '../../fixtures/waiting.ts'
import { answered, newChat, send, view, viewedSession } from '../sessions/session-steps.ts'
import { showPane } from './pane-steps.ts'

/**
 * The body is 3000px high, so the page can scroll. Its children are 40px high and start at 0, 50
 * and 100, so a click at y 20 hits the lamp, y 70 the note and y 120 the select.
 */
const LAMP = `<!doctype html><meta charset="utf-8"><title>Lamp</title>
  <style>body { margin: 0; height: 3000px } body > * { position: absolute; left: 0; width: 200px; height: 40px }</style>
  <div style="top: 0; background: red" onclick="style.background = 'blue'; document.title = 'Lit'"></div>
  <input id="note" style="top: 50px">
  <select id="size" style="top: 100px"><option>Small<option>Large</select>`

const opens = (url: string) => ({ toolCalls: [{ name: 'browser_navigate', args: { url } }] })

function paneOf(app: Desktop) {
  const { page } = app
  // Measured anew at each use, because the pane moves and changes its width while a test runs.
  const area = async () => (await page.locator('#browser-viewport').boundingBox())!

  // Goes through the window's own bridge and fails the test unless the reply is ok. An action that
  // was refused is ok as well: its errorCode lies in the data.
  async function call(action: string, params: object = {}) {
    const reply = await page.evaluate((request) => zolvia.gatewayRpc(request), { method: `browser.${action}`, params })
    expect(reply).toMatchObject({ ok: true })
    return Object(reply).data
  }
  // Takes one expression, not statements, since it is put behind a return. The value comes back as
  // JSON text, so it must be something that JSON can hold.
  const read = async (expression: string) =>
    JSON.parse((await call('evaluate', { script: `return ${expression}` })).json)

  return {
    call,
    read,
    /** The page in the view has the size of the pane. */
    fitted: () => until(async () => Math.abs((await read('innerWidth')) - (await area()).width) <= 1).toBe(true),
    // The place is counted from the top left corner of the pane. The click is one of the window's
    // mouse, so it takes the same way as the user's.
    async click(x: number, y: number) {
      const { x: left, y: top } = await area()
      await page.mouse.click(left + x, top + y)
    },
    /** As the user sees it, at the place of the lamp. */
    async colour() {
      // Takes one pixel from a screenshot of the window, 20px into the pane each way, so anything
      // that covers the page there is seen too.
      const { x, y } = await area()
      const { data } = await decodeBitmap(
        await page.screenshot({ clip: { x: x + 20, y: y + 20, width: 1, height: 1 } }),
      )
      // Each part becomes true or false: 255, 0, 0 gives true, false, false and reads as red.
      // White has green in it, and in black red equals blue, so both read as none.
      const [red, green, blue] = [...data].map((part) => part > 128)
      return green || red === blue ? 'none' : red ? 'red' : 'blue'
    },
    async enter(address: string) {
      await page.fill('#browser-url-input', address)
      await page.keyboard.press('Enter')
    },
    tabs: () => page.locator('#browser-tabs .artifacts-tab-name').allInnerTexts(),
    address: () => page.inputValue('#browser-url-input'),
    badge: () => page.innerText('#browser-status'),
    toast: (text: string) => page.locator('.agent-toast', { hasText: text }).waitFor(),
  }
}

test('the pane shows the page of a turn, takes the user’s input, and closes again unless it is pinned', async () => {
  // Each promise holds the end of a turn open. The pane closes when the first turn ends, so
  // everything the user does in it has to happen before watched is resolved.
  const [watched, seenAgain] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const app = await startDesktop(
    [
      ...[opens('lamp.html'), { text: 'First done', holdEnd: watched.promise }],
      ...[opens('lamp.html'), { text: 'Second done', holdEnd: seenAgain.promise }],
      ...[opens('lamp.html'), { text: 'Third done' }],
    ],
    { prepare: ({ workspace }) => writeFiles(workspace, { 'lamp.html': LAMP }) },
  )
  const { page } = app
  const pane = paneOf(app)
  await send(page, '在浏览器里打开 lamp.html')
  await page.waitForSelector('#browser-viewport')
  await until(pane.colour).toBe('red')
  await pane.fitted()
  expect(await pane.address()).toMatch(/^file:.*\/lamp\.html$/)

  await pane.click(20, 20)
  await until(pane.colour).toBe('blue')
  await until(pane.tabs).toEqual(['Lit'])

  // The click puts the focus into the note. Typing over the selected "old" gives "Hi!x", and
  // Backspace leaves "Hi!", so keys, shortcuts and editing keys have all arrived.
  await pane.click(20, 70)
  await page.keyboard.type('old')
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Hi!x')
  await page.keyboard.press('Backspace')
  // The keyboard of the page has no call for a composition, so the input method is played through
  // the protocol. The inserted text takes the place of the unfinished "ni" and is not added to it.
  const inputMethod = await page.context().newCDPSession(page)
  await inputMethod.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 })
  await until(() => pane.read('note.value')).toBe('Hi!ni')
  await inputMethod.send('Input.insertText', { text: '你' })
  await until(() => pane.read('note.value')).toBe('Hi!你')
  // None of the typing may have landed in the chat field of the window.
  expect(await page.inputValue('#chat-input')).toBe('')

  // The clipboard is the window's, in both directions. The cut waits for its copy, although the page is busy.
  await page.keyboard.press('Control+a')
  // The timeout lets the call return before the loop starts. From then on the page is blocked for
  // 1200 ms, and the cut comes in that time.
  await pane.call('evaluate', {
    script: 'setTimeout(() => { for (const end = Date.now() + 1200; Date.now() < end; ); })',
  })
  await page.keyboard.press('Control+x')
  await until(() => pane.read('note.value')).toBe('')
  // The copy may arrive late, so the paste is repeated. Each round empties the chat field first,
  // which also focuses it; without that, repeated pastes would pile up.
  await until(async () => {
    await page.fill('#chat-input', '')
    await page.keyboard.press('Control+v')
    return page.inputValue('#chat-input')
  }).toBe('Hi!你')
  await pane.click(20, 70)
  await page.keyboard.press('Control+v')
  await until(() => pane.read('note.value')).toBe('Hi!你')
  await page.keyboard.press('F6')
  expect(await page.evaluate('document.activeElement.id')).toBe('chat-input')

  await pane.click(20, 120)
  // An open list is not enough: the option needs a height, because its rectangle is where the next
  // click goes. The page is not scrolled yet, so its coordinates are those of the pane.
  await until(() => pane.read(`size.matches(':open') && size.options[1].offsetHeight > 0`)).toBe(true)
  const option = await pane.read('size.options[1].getBoundingClientRect().toJSON()')
  await pane.click(option.x + 30, option.y + option.height / 2)
  await until(() => pane.read('[size.value, getComputedStyle(size).appearance]')).toEqual(['Large', 'auto'])

  // What he has just done there, the agent looks at first: he may have sent it himself.
  const agentClicks = async () => (await pane.call('click', { selector: '#note' })).errorCode
  await pane.click(20, 70)
  await until(agentClicks).toBe('USER_ACTED')
  // Scrolling by the agent does not lift the refusal, even though the call itself succeeds. Only
  // after the snapshot does the click go through.
  await pane.call('scroll', { amount: 0 })
  expect(await agentClicks()).toBe('USER_ACTED')
  await pane.call('snapshot')
  expect(await agentClicks()).toBeUndefined()

  // The open menu takes the view off the window, and Escape brings it back. Another side tab does
  // the same, and the lamp is still blue afterwards, so the page was kept and not loaded again.
  await page.click('#menu-app-trigger')
  await until(async () => (await pane.call('status')).browserview.panelOpen).toBe(false)
  await page.keyboard.press('Escape')
  await until(pane.colour).toBe('blue')
  await page.click('[data-side-tab=files]')
  await until(async () => (await pane.call('status')).browserview.panelOpen).toBe(false)
  await page.click('[data-side-tab=browser]')
  await until(pane.colour).toBe('blue')

  // At 300, 300 there is none of the page's elements, and the mouse rests there for the wheel.
  // Scrolled by 200, the tested pixel shows y 220 of the page, below the select that ends at 140.
  await pane.click(300, 300)
  await page.mouse.wheel(0, 200)
  await until(() => pane.read('scrollY')).toBe(200)
  await until(pane.colour).toBe('none')

  watched.resolve()
  await answered(page, 'First done')
  await page.waitForSelector('#artifacts-panel', { state: 'hidden' })

  const session = await viewedSession(page)
  await newChat(page)
  await view(page, session)
  // The title is "Lamp" again and not "Lit", which tells a new load from the old page. While there
  // is no page to read, the failed call counts as an empty title.
  await until(() => pane.read('document.title').catch(() => '')).toBe('Lamp') // loaded again, for nobody to see yet
  expect(await page.isHidden('#artifacts-panel')).toBe(true)

  // The user has the files open before this turn. The browser takes their place while the turn
  // runs, and they have to be back when it ends.
  await showPane(page, 'files')
  await page.focus('#chat-input')
  await send(page, '再用浏览器打开一次')
  await page.waitForSelector('#browser-viewport')
  seenAgain.resolve()
  await answered(page, 'Second done')
  await page.waitForSelector('#artifacts-panel.is-open [data-side-pane=files]')

  // This time the user chose the browser tab himself, so the end of the turn leaves the panel
  // open. The lamp is red because the page was loaded anew.
  await page.click('[data-side-tab=browser]')
  await page.click('#browser-reload')
  await send(page, '再用浏览器打开一次')
  await answered(page, 'Third done')
  await until(pane.colour).toBe('red')
  expect(await page.getAttribute('#artifacts-panel', 'class')).toBe('is-open')
})

test('the agent takes no pane away in which the user types, to browse or with another folder', async () => {
  // These hold back the start of the second navigation and of the move, so that the user is
  // already typing in the terminal when each of them happens.
  const [again, move] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const script: ScriptedAnswer[] = [opens('lamp.html'), { ...opens('lamp.html'), holdStart: again.promise }]
  const { page, model, project } = await startDesktop(script, {
    prepare: ({ workspace }) => writeFiles(workspace, { 'lamp.html': LAMP }),
  })
  // The project folder is known only after the start, so the answers are added to the array that
  // the model service is already reading from.
  const moves = { toolCalls: [{ name: 'session_set_workspace', args: { workspace: project } }] }
  script.push({ ...moves, holdStart: move.promise }, { text: 'Done' })
  await page.evaluate(() => zolvia.setPermissions({ sandboxMode: 'danger-full-access' }))
  await send(page, '在浏览器里打开 lamp.html')
  // A request with the result of a tool call means that the call is over. So the second request
  // marks the end of the first navigation, and the third that of the second one.
  await model.received(2)
  await showPane(page, 'browser')
  await showPane(page, 'terminal')
  await page.click('#terminal-pane')
  await page.keyboard.type('echo a')
  again.resolve()
  await model.received(3)
  // Typed without another click: "echo ab" in one line proves that the focus stayed in the
  // terminal during the navigation. "echo c" proves the same for the change of folder.
  await page.keyboard.type('b')
  const terminal = () => page.innerText('#terminal-output')
  await until(terminal).toContain('echo ab')
  await page.keyboard.press('Enter')
  move.resolve()
  await answered(page, 'Done')
  await until(terminal).toContain(`# ${project}\n`)
  await page.keyboard.type('echo c')
  await until(terminal).toContain('echo c')
})

test('address bar, history, tabs and viewport chip; each session has its own page', async () => {
  const site = await startBrowserSite()
  onTestFinished(site.close)
  const app = await startDesktop([{ text: 'Noted' }])
  const { page } = app
  const pane = paneOf(app)
  await send(page, 'Hello')
  await answered(page, 'Noted')
  await page.click('[data-side-tab=browser]')

  await pane.enter('missing.html')
  await pane.toast('打开网页失败')
  await pane.enter(`127.0.0.1:${site.port}`)
  await until(pane.badge).toBe('Home')
  // The failed address has left no entry in the history, so there is nothing before Home to go
  // back to.
  await page.click('#browser-back')
  await pane.toast('无法后退（历史记录为空）')
  await pane.call('click', { selector: '#next' })
  await until(pane.address).toBe(`${site.origin}/form`)
  await page.click('#browser-back')
  await until(pane.address).toBe(`${site.origin}/`)

  // The button only prepares a tab. Escape drops it and brings back the address of the current
  // page; the tab comes into being when an address is entered.
  await page.click('#browser-new-tab')
  await page.keyboard.press('Escape')
  expect([await page.getAttribute('#browser-new-tab', 'aria-pressed'), await pane.address()]).toEqual([
    'false',
    `${site.origin}/`,
  ])
  await page.click('#browser-new-tab')
  await pane.enter(`${site.origin}/shadow`)
  await until(pane.tabs).toEqual(['Home', 'Shadow'])
  // The void drops the window object, which could not be sent back as JSON. The new tab stays
  // pending under its host and path, and gets its title once the user clicks it.
  await pane.read(`void open('/dialogs')`)
  await until(pane.tabs).toEqual(['Home', 'Shadow', '127.0.0.1/dialogs'])
  await page.click('#browser-tabs .is-pending .artifacts-tab-name')
  await until(pane.tabs).toEqual(['Home', 'Shadow', 'Dialogs'])
  // Makes the agent the last to act in this tab before the user closes it, so that its next
  // snapshot has to tell it of the closing.
  await pane.call('press_key', { key: 'Shift' })
  await page.click('[aria-label="关闭 Dialogs"]')
  await until(pane.badge).toBe('Shadow')
  expect((await pane.call('snapshot')).note).toContain('页面已关闭') // what the agent has done there may hold
  await page.getByRole('tab', { name: 'Home' }).click({ button: 'middle' })
  await until(pane.tabs).toEqual(['Shadow'])

  await pane.call('viewport', { width: 375, height: 600 })
  await page.getByText('视口 375×600').click()
  await pane.toast('已还原视口')
  await pane.fitted()
  expect(await page.isHidden('#browser-viewport-chip')).toBe(true)

  await pane.read(`document.cookie = 'visit=first'`) // it has no expiry, so no disk keeps it
  const first = await viewedSession(page)
  // The title changes every 5 ms, so the page is still busy when the session is left. The new
  // session must show no tabs and no address in spite of it.
  await pane.read(`void setInterval(() => (document.title = document.title === 'Shadow' ? 'Shade' : 'Shadow'), 5)`)
  await newChat(page)
  await page.click('[data-side-tab=browser]')
  await until(pane.tabs).toEqual([])
  expect(await pane.address()).toBe('')
  // The processes of the session that was left have to end. The cookie read further down must
  // therefore have outlived them.
  await until(() => app.processes().filter(({ command }) => command.includes('partitions'))).toEqual([])
  await view(page, first)
  await until(pane.badge).toBe('Shadow')
  await until(() => pane.read('document.cookie').catch(() => '')).toBe('visit=first')

  // The folder of a session's browser data ends in the session's id. Deleting the session has to
  // remove this folder and the processes that name the id.
  const stored = () => readdirSync(join(app.userData, 'browser/partitions')).filter((name) => name.endsWith(first))
  expect(stored()).toHaveLength(1)
  await ledger(page, 'memory.session_delete', { sessionId: first })
  await until(stored).toEqual([])
  await until(() => app.processes().filter(({ command }) => command.includes(first))).toEqual([])
})
