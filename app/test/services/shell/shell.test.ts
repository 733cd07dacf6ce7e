// The shell on a real browser without a display, showing a small page of the test's own.

import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test, vi } from 'vitest'
import { codedError } from '../../../src/foundation/base/coded-error.ts'
import { buildEditContextMenuTemplate } from '../../../src/main/edit-menu.ts'
import { createShell } from '../../../src/services/shell/create-shell.ts'
import type { HostLink } from '../../../src/services/shell/in-page/host-link.page.ts'
import { servePageFile } from '../../../src/services/shell/page-files.ts'
import type { AppWindow, ContentHandler, WindowEvents } from '../../../src/services/shell/shell.ts'
import { CALL_BINDING, ORIGIN, WORLD_BINDING, WORLD_OBJECT } from '../../../src/services/shell/wire.ts'
import { createDesktopUser } from '../../fixtures/desktop/desktop-program.ts'
import { skipWithoutBrowser } from '../../fixtures/desktop/needs-browser.ts'
import { smallDisk, testWithMounts } from '../../fixtures/files/small-disk.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { isRunning } from '../../fixtures/processes.ts'
import { WAIT_LIMIT_MS } from '../../fixtures/time-limits.ts'
import { until, waitFor } from '../../fixtures/waiting.ts'

/**
 * Only a type for the functions that run inside the page, where the bridge script sets the real
 * object.
 */
declare const link: HostLink

const PAGE = `<!doctype html><html lang="zh-CN"><textarea id="text"></textarea>
  <a id="outside" href="https://example.invalid/a">outside</a><div id="drop" style="height: 200px"></div>`

/**
 * Bundled once for all tests, as the page needs a single script without imports. connectToHost may
 * return nothing, and then no global is set, which the test with the frames relies on.
 */
const bridgeScript = buildSync({
  stdin: {
    contents: `import { connectToHost } from '../../../src/services/shell/in-page/host-link.page.ts'
      const link = connectToHost()
      if (link) globalThis.link = link`,
    resolveDir: import.meta.dirname,
  },
  bundle: true,
  write: false,
}).outputFiles[0]!.text

/** Under the policy of the real page. */
const content: ContentHandler = async (request) =>
  request.url.endsWith('/test.html')
    ? { ...(await servePageFile({ url: `${ORIGIN}/` })), body: PAGE }
    : servePageFile(request)

/**
 * Resolves with the arguments of the next such event. It does not see events of the past, so it
 * has to be called before the action that causes the event.
 */
const next = <E extends keyof WindowEvents>(window: AppWindow, event: E) =>
  new Promise<WindowEvents[E]>((resolve) => window.on(event, (...details) => resolve(details)))

function createUser(home = tempDir()) {
  const user = createDesktopUser(home)
  // Left by a browser that was cut off when the computer had another name.
  mkdirSync(join(user.userData, 'browser'))
  // The lock is a link whose target is a host name and a process number, not an existing file.
  symlinkSync('former-name-1', join(user.userData, 'browser/SingletonLock'))
  return user
}

/**
 * Returns while the browser is still starting. A test that needs the page calls connect, and one
 * that expects the start to fail awaits failure.
 */
function startShell(browser?: string, user = createUser()) {
  skipWithoutBrowser()
  // Cleared so that the display and language of the machine running the tests have no influence.
  for (const name of ['DISPLAY', 'WAYLAND_DISPLAY', 'LANG', 'LC_ALL']) vi.stubEnv(name, undefined)
  vi.stubEnv('HOME', user.home)
  vi.stubEnv('ZOLVAR_BROWSER', browser ?? user.browser)
  const failure = Promise.withResolvers<Error>()
  const size = { width: 800, height: 600 }
  const log = { info() {}, warn() {}, error() {} }
  const shell = createShell({ userData: user.userData, content, windowSize: size, log, onFailure: failure.resolve })
  // Registered before the window is opened, so the browser is ended even if the test fails early.
  onTestFinished(shell.quit)
  const options = { path: '/test.html', minSize: size, shown: true }
  const window = shell.openWindow({ ...options, bridgeScript, editMenu: buildEditContextMenuTemplate })

  // Attaches Playwright to the browser the shell has started, as a second client beside the shell.
  // After a restart of the browser it must be called again, because the port and the processes are
  // new.
  async function connect() {
    // Waiting without this check would hang when the page has already loaded.
    if (window.state.loading) await next(window, 'loaded')
    // The browser writes its port on the first line of this file.
    const [port] = readFileSync(join(user.userData, 'browser/DevToolsActivePort'), 'utf8').split('\n')
    const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const page = driver.contexts()[0]!.pages()[0]!
    page.setDefaultTimeout(WAIT_LIMIT_MS)
    const { processInfo } = await (await driver.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
    const pids = (type: string) => processInfo.filter((entry) => entry.type === type).map(({ id }) => id)
    return { page, pids, devtools: await page.context().newCDPSession(page) }
  }
  return { ...user, shell, window, connect, failure: failure.promise }
}

test('requests, failures and events cross the bridge; a frame reaches nothing of it', async () => {
  const { shell, window, connect } = startShell()
  const heard: unknown[] = []
  // Undefined and null look alike in many encodings, so the handler reports which of them arrived.
  shell.channels.handle('echo', (_page, payload) => ({ missing: payload === undefined, payload }))
  shell.channels.handle('note', (_page, payload) => heard.push(payload))
  shell.channels.handle('fail', () => Promise.reject(codedError('LOST', '已停止', { name: 'AbortError' })))
  const { page } = await connect()
  // The error is taken apart inside the page, since its code would not survive the way out as a
  // field of an Error.
  const request = (channel: string, payload?: unknown) =>
    page.evaluate(
      ([channel, payload]) => link.request(channel, payload).catch(({ name, code, message }) => [name, code, message]),
      [channel, payload] as const,
    )

  // 400,000 characters, among them a null character and a line separator, which break careless
  // quoting or splitting into pieces.
  const long = '长 \0\u2028'.repeat(100_000)
  expect(await request('echo', long)).toEqual({ missing: false, payload: long })
  expect(await request('echo')).toEqual({ missing: true })
  expect(await request('echo', null)).toEqual({ missing: false, payload: null })
  expect(await request('fail')).toEqual(['AbortError', 'LOST', '已停止'])
  expect(await request('unknown')).toEqual(['Error', undefined, "No handler registered for 'unknown'"])

  const registered = Promise.withResolvers<void>()
  // Until the promise settles, a request to a channel without a handler waits instead of failing
  // as 'unknown' did above.
  shell.channels.holdUntil(registered.promise)
  const early = request('late')
  // Sent after 'late', so its answer shows that 'late' reached the host before there was a
  // handler.
  await request('echo')
  shell.channels.handle('late', () => 'there')
  registered.resolve()
  expect(await early).toBe('there')

  await page.evaluate(() => {
    // This listener throws on each event, which must not keep the next one from being called.
    link.listen('event', () => JSON.parse('a listener that fails'))
    const off = link.listen('event', (payload) => {
      link.send('note', payload)
      // Removes itself during the first event, so the payload 2 must not be noted.
      off()
    })
  })
  for (const payload of [1, 2]) window.page?.send('event', payload)
  // A round trip that lets any earlier note arrive before the list is compared.
  await request('echo')
  expect(heard).toEqual([1])

  await page.evaluate(async () => {
    // The same page, an inline document and the preview: none of these frames may get the link.
    for (const source of [{ src: '/test.html' }, { srcdoc: 'x' }, { src: '/preview-frame.html' }]) {
      const frame = document.createElement('iframe')
      Object.assign(frame, source)
      document.body.append(frame)
      await new Promise((loaded) => frame.addEventListener('load', loaded))
    }
  })
  const names = ['link', CALL_BINDING, WORLD_BINDING, WORLD_OBJECT]
  const reachable = page.frames().map((frame) => frame.evaluate((all) => all.filter((name) => name in self), names))
  // The first list is the main page, which sees the link but none of the names beneath it. The
  // three empty ones are the frames.
  expect(await Promise.all(reachable)).toEqual([['link'], [], [], []])
})

test('the page runs only our scripts, reaches no network and stays where it is; a preview runs its own', async () => {
  const { shell, window, home, connect } = startShell()
  // Found first on the PATH, this script writes down the address it is asked to open instead of
  // starting a browser.
  writeFileSync(join(home, 'xdg-open'), `#!/bin/sh\necho "$1" > "$HOME/opened"\n`, { mode: 0o755 })
  vi.stubEnv('PATH', `${home}:${process.env.PATH}`)
  // The script would set a mark if the page ran it, as would the inline one below. One check of
  // the mark covers both.
  shell.serveScheme('zolvar-media', () => ({ status: 200, headers: {}, body: 'self.ran = true' }))
  const { page } = await connect()
  const firstLoad = window.page

  const outcome = await page.evaluate(async () => {
    const add = (tag: string, properties: object) =>
      document.body.appendChild(Object.assign(document.createElement(tag), properties))
    // The listeners are attached in the same task in which the element is added, so neither event
    // can be missed.
    const settled = (element: Element) =>
      new Promise((resolve) => {
        for (const type of ['load', 'error']) element.addEventListener(type, () => resolve(type))
      })
    const status = (url: string) =>
      fetch(url).then(
        (response) => response.status,
        () => 'refused',
      )
    add('script', { text: 'self.ran = true' })
    await settled(add('script', { src: `/scheme/${encodeURIComponent('zolvar-media://file?p=a.js')}` }))
    const preview = add('iframe', { src: '/preview-frame.html' }) as HTMLIFrameElement
    await settled(preview)
    // The preview may run this script, but its fetch of a page of the shell has to fail before it
    // reports its origin.
    const report = `fetch('/test.html').catch(() => parent.postMessage(origin, '*'))`
    preview.contentWindow?.postMessage(`<script>${report}</script>`, '*')
    const previewOrigin = await new Promise((resolve) => addEventListener('message', ({ data }) => resolve(data)))
    // Must have no effect: a page that left would cut off this function before it returned its
    // outcome.
    location.href = '/index.html'
    return {
      ran: 'ran' in self,
      previewOrigin,
      diagrams: await settled(add('script', { src: '/vendor/mermaid.min.js' })),
      statuses: await Promise.all(
        ['/page.css', '/../injected/bridge.js', '/..%2finjected/bridge.js', 'https://example.invalid/'].map(status),
      ),
      permissions: await Promise.all(
        (['microphone', 'geolocation'] as const).map(
          async (name) => (await navigator.permissions.query({ name })).state,
        ),
      ),
    }
  })
  // 'null' is the origin of a sandboxed document. The two 404 answers are for paths that try to
  // climb out of the served folder, once plainly and once with an encoded slash.
  expect(outcome).toEqual({
    ran: false,
    previewOrigin: 'null',
    diagrams: 'load',
    statuses: [200, 404, 404, 'refused'],
    permissions: ['granted', expect.not.stringMatching('granted')],
  })

  await page.click('#outside')
  await waitFor(() => expect(readFileSync(join(home, 'opened'), 'utf8')).toContain('example.invalid/a'))
  // A navigation or reload would have put another page object here.
  expect(window.page).toBe(firstLoad)
})

test('a preview opens no connection that a content policy would let through', async () => {
  const reached: string[] = []
  // push returns the new length, which is never zero, so the socket is also destroyed.
  await using tcp = createServer((socket) => reached.push('tcp') && socket.destroy()).listen(0, '127.0.0.1')
  await using udp = createSocket('udp4', () => reached.push('udp')).bind(0)
  await Promise.all([once(tcp, 'listening'), once(udp, 'listening')])
  const [stream, datagrams] = [tcp.address() as AddressInfo, udp.address()].map(({ port }) => `127.0.0.1:${port}`)
  const { page } = await startShell().connect()

  // Three ways out that are not fetches: a preconnect and a TURN server over TCP, and a STUN
  // server over UDP. An empty candidate marks the end of the search, so 'has none' as the first
  // message means that no address was found before it.
  const attack = `<link rel="preconnect" href="http://${stream}"><script>
    const urls = ['stun:${datagrams}', 'turn:${stream}?transport=tcp']
    const peer = new RTCPeerConnection({ iceServers: [{ urls, username: 'a secret', credential: 'x' }] })
    peer.onicecandidate = ({ candidate }) => parent.postMessage(candidate ? 'has an address' : 'has none', '*')
    peer.createDataChannel('x')
    peer.setLocalDescription()
  </script>`
  const outcome = await page.evaluate(async (attack) => {
    const preview = Object.assign(document.createElement('iframe'), { src: '/preview-frame.html' })
    document.body.append(preview)
    await new Promise((loaded) => preview.addEventListener('load', loaded))
    preview.contentWindow?.postMessage(attack, '*')
    // Takes the first message only, which is enough because a found address would be reported
    // before the end.
    return new Promise((resolve) => addEventListener('message', ({ data }) => resolve(data)))
  }, attack)
  expect([outcome, reached]).toEqual(['has none', []])
})

test('a crashed page is reloaded, a killed browser comes back as it was set, and quitting leaves nothing', async () => {
  // Without it the default is .config in the home folder, which is what the last check looks at.
  vi.stubEnv('XDG_CONFIG_HOME', undefined)
  const { shell, window, home, connect } = startShell()
  shell.channels.handle('ping', () => 'pong')
  const first = await connect()
  await window.setZoom(1.25)

  const box = { title: 'T', text: 'x', buttons: ['yes', 'no'], cancel: 1 }
  // Left open on purpose: a box whose page dies must be answered with its cancel button, not wait
  // for ever.
  const crashedBox = window.ask(box)
  const crashedPage = window.page
  // Prepared before the kill, or the event could be missed.
  const crashed = next(window, 'crashed')
  for (const pid of first.pids('renderer')) process.kill(pid, 'SIGKILL')
  expect(await crashed).toEqual([{ reason: 'killed', exitCode: 9 }])
  // A page object kept from before the crash stays usable: its signal is aborted and sending
  // returns false instead of throwing.
  expect([crashedPage?.gone.aborted, crashedPage?.send('event'), window.page]).toEqual([true, false, null])
  // After a crash of the page alone the reload is asked for here, while after the loss of the
  // whole browser below it comes by itself.
  await Promise.all([next(window, 'loaded'), window.reload()])

  expect(await crashedBox).toBe(1)

  const lostPage = window.page
  expect(lostPage?.isDestroyed()).toBe(false)
  const unanswered = window.ask(box)
  process.kill(first.pids('browser')[0]!, 'SIGKILL')
  await next(window, 'loaded')
  expect([lostPage?.isDestroyed(), await unanswered]).toEqual([true, 1])
  const second = await connect()
  // The handler was registered before the first crash, so handlers belong to the shell and outlive
  // the browser.
  expect(await second.page.evaluate(() => link.request('ping'))).toBe('pong')
  await expect.poll(() => second.page.evaluate(() => document.body.currentCSSZoom)).toBe(1.25)

  await shell.quit()
  // Processes of both browsers are collected, so one left over from before the kill would also be
  // found.
  const all = [first, second].flatMap(({ pids }) => ['browser', 'renderer', 'GPU'].flatMap(pids))
  await waitFor(() => expect(all.filter(isRunning)).toEqual([]))
  expect(existsSync(join(home, '.config')), 'a profile of the user’s own browser').toBe(false)
})

test('the window is no larger than a laptop’s screen', async () => {
  vi.stubEnv('ZOLVAR_TEST_BROWSER_FLAGS', '--force-device-scale-factor=3')
  const { page } = await startShell().connect()
  // At a scale of 3 this is 1920 by 1080 real pixels. The screen thus wins over the 800 by 600
  // asked for, which is also the minimum size.
  await until(() => page.evaluate(() => [innerWidth, innerHeight])).toEqual([640, 360])
})

testWithMounts('what was typed and chosen is back after a start on a full disk', async () => {
  const disk = smallDisk()
  const user = createUser(disk.folder)
  // One whole run of the program on the same home folder. Quitting is awaited, so the next run
  // finds everything written and no browser holding the profile.
  async function visit<T>(work: (started: ReturnType<typeof startShell>) => Promise<T>) {
    const started = startShell(undefined, user)
    if (started.window.state.loading) await next(started.window, 'loaded')
    const result = await work(started)
    await started.shell.quit()
    return result
  }
  await visit(async ({ connect }) => {
    const { page } = await connect()
    await page.evaluate(() => localStorage.setItem('draft', 'half a question'))
  })
  const read = () => visit(({ window }) => window.readStored('draft'))
  disk.fill()
  // With the disk full the value cannot be read, but the start itself must succeed and must not
  // wipe the profile, as the read after freeing shows.
  expect(await read()).toBe(null)
  disk.free()
  expect(await read()).toBe('half a question')
})

test('a page that no longer answers is reported, with the figures of its process, and can be ended', async () => {
  const { window, connect } = startShell()
  const { page, pids } = await connect()
  // On 80 letters without a b this expression tries an exponential number of splits, so the page
  // is blocked for good. The timer lets evaluate return first.
  await page.evaluate(() => void setTimeout(() => /(a+)+b/.test('a'.repeat(80))))
  await next(window, 'hung')
  const figures = window.processFigures()
  expect(pids('renderer')).toContain(figures?.pid)
  expect(figures?.workingSetKB).toBeGreaterThan(10_000)

  // The argument is how long to wait for a sign of life, so a blocked page gives false after it
  // and does not hang the caller.
  expect(await window.answers(100)).toBe(false)
  const crashed = next(window, 'crashed')
  // Ending the page by hand is reported like a crash, and the same reload brings it back.
  window.endPage()
  await crashed
  await Promise.all([next(window, 'loaded'), window.reload()])
  expect(await window.answers(10_000)).toBe(true)
})

test('a browser that does not start is named', async () => {
  expect((await startShell('/no/such/browser').failure).message).toMatch(/浏览器无法启动.*\/no\/such\/browser ENOENT/)
})

test('boxes, pickers, dropped files, the right-click menu and the clipboard', async () => {
  const { window, home, project, connect } = startShell()
  const { page, devtools } = await connect()
  // The shell's layer hangs beside the body, directly under the root element. When the focus is
  // there, a box or picker is open and keys will reach it.
  const shown = () =>
    page.waitForFunction(
      () =>
        document.activeElement?.parentElement === document.documentElement && document.activeElement !== document.body,
    )
  async function press(...keys: string[]) {
    for (const key of keys) await page.keyboard.press(key)
  }

  const box = { title: '导入', text: '允许？', buttons: ['允许', '取消'], cancel: 1 }
  // The focus starts on the cancel button, so Enter alone gives 1 and Tab has to come first for 0.
  // In the last case the page removes the layer itself, which must count as cancelling, not as
  // consent.
  for (const [end, answer] of [
    [() => press('Tab', 'Enter'), 0],
    [() => press('Enter'), 1],
    [() => press('Escape'), 1],
    [() => page.evaluate(() => document.activeElement?.remove()), 1],
  ] as const) {
    const asked = window.ask(box)
    await shown()
    // The page can see the element that holds the layer but not its inside, so its scripts cannot
    // press the buttons.
    expect(await page.evaluate(() => document.activeElement?.shadowRoot)).toBeNull()
    await end()
    expect(await asked).toBe(answer)
  }

  mkdirSync(join(project, '甲'))
  const folder = window.pick({ folder: true })
  await shown()
  // The accessibility tree also covers the closed layer, which selectors and page scripts do not
  // reach.
  const onScreen = async () => JSON.stringify(await devtools.send('Accessibility.getFullAXTree'))
  await expect.poll(onScreen).toContain('project')
  // The tilde stands for the HOME set by startShell.
  await page.keyboard.insertText('~/project')
  await press('Enter')
  await expect.poll(onScreen).toContain('甲')
  // Three steps of the focus lead to the button that makes a folder, and the name is typed next.
  // These counts depend on the order of the controls in the picker.
  await press('Tab', 'Tab', 'Tab', 'Enter')
  await page.keyboard.insertText('新的')
  await press('Enter')
  await expect.poll(onScreen).toContain('project/新的')
  await press('Tab', 'Tab', 'Tab', 'Tab', 'Enter')
  expect(await folder).toEqual([join(project, '新的')])

  /** The middle of a button in the shell's own layer, into which no selector leads. */
  async function placeOf(label: string) {
    const { nodes } = await devtools.send('Accessibility.getFullAXTree')
    const { backendDOMNodeId } = nodes.find(({ role, name }) => role?.value === 'button' && name?.value === label)!
    const { quads } = await devtools.send('DOM.getContentQuads', { backendNodeId: backendDOMNodeId })
    // A quad lists four corners as x and y in turn, clockwise from the top left: the third number
    // is the right edge and the sixth the bottom.
    const [left, top, right, , , bottom] = quads[0] as number[]
    return [(left! + right!) / 2, (top! + bottom!) / 2] as const
  }
  // A double click opens one folder, not also the one that takes its place, and answers one question of two.
  mkdirSync(join(project, '甲', '内'))
  const inner = window.pick({ folder: true })
  // The picker opens in the folder chosen last time.
  await expect.poll(onScreen).toContain('project/新的')
  await page.keyboard.insertText(project)
  await press('Enter')
  await expect.poll(onScreen).toContain('甲')
  // The delay holds each press for 80 ms, so the second click lands after the list has changed. If
  // it counted, 内 would be open and the answer would be one level too deep.
  await page.mouse.dblclick(...(await placeOf('甲')), { delay: 80 })
  await expect.poll(onScreen).toContain('内')
  await page.mouse.click(...(await placeOf('选择')))
  expect(await inner).toEqual([join(project, '甲')])

  const questions = [window.ask(box), window.ask(box)]
  // Splitting gives one part more than there are matches, so more than two parts means that both
  // boxes are drawn.
  await expect.poll(async () => (await onScreen()).split('允许？').length).toBeGreaterThan(2)
  await page.mouse.dblclick(...(await placeOf('允许')), { delay: 80 })
  expect(await Promise.race(questions)).toBe(0)
  await press('Escape')
  // Had both clicks counted, the answers would be two zeros and Escape would have had nothing left
  // to cancel.
  expect((await Promise.all(questions)).sort()).toEqual([0, 1])

  const stop = new AbortController()
  const [other, stopped] = [window.ask(box), window.ask(box, stop.signal)]
  await shown()
  // Withdrawing one question answers it with its cancel button and leaves the other open.
  stop.abort()
  expect(await stopped).toBe(1)
  // A signal that is already aborted answers at once, without a box.
  expect(await window.ask(box, stop.signal)).toBe(1)
  await press('Tab', 'Enter')
  expect(await other).toBe(0)

  // A space and a character outside ASCII, because paths pass through several encodings on their
  // way.
  const files = ['a.txt', '乙 b.png'].map((name) => join(home, name))
  for (const file of files) writeFileSync(file, 'x')
  await page.evaluate(() => {
    const paths: string[] = []
    Object.assign(self, { paths })
    // Without this the page would refuse the drag and no drop event would follow.
    addEventListener('dragover', (event) => event.preventDefault())
    addEventListener('drop', ({ dataTransfer }) => paths.push(...[...dataTransfer!.files].map(link.getPathForFile)))
  })
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await devtools.send('Input.dispatchDragEvent', {
      type,
      x: 50,
      y: 150,
      data: { items: [], files, dragOperationsMask: 1 },
    })
  await expect.poll(() => page.evaluate('paths')).toEqual(files)

  await devtools.send('Page.enable')
  // The browser's own file dialog cannot be operated here, so it is intercepted and filled in by
  // the handler below, which has to be in place before pick is called.
  await devtools.send('Page.setInterceptFileChooserDialog', { enabled: true })
  devtools.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void devtools.send('DOM.setFileInputFiles', { files, backendNodeId })
  })
  expect(await window.pick({ many: true })).toEqual(files)

  async function chooseFromMenu(steps: number) {
    await page.click('#text', { button: 'right', position: { x: 10, y: 8 } })
    await expect.poll(onScreen).toContain('粘贴')
    await press(...Array(steps).fill('ArrowDown'), 'Enter')
  }
  await page.fill('#text', 'secret')
  await press('Control+a')
  // With text selected the first entry that can be chosen is cut, so the field empties and the
  // clipboard holds the text.
  await chooseFromMenu(1)
  await expect.poll(() => page.inputValue('#text')).toBe('')
  expect(await window.readClipboard()).toEqual([{ 'text/plain': Buffer.from('secret') }])
  // The page may not read the clipboard by itself, though pasting through the menu works and
  // writing is allowed.
  await expect(page.evaluate(() => navigator.clipboard.readText())).rejects.toThrow('denied')
  await chooseFromMenu(1) // nothing to cut or copy
  await expect.poll(() => page.inputValue('#text')).toBe('secret')
  await page.evaluate(() => navigator.clipboard.writeText('copied by the page'))

  await page.evaluate(() => localStorage.setItem('theme', 'dark'))
  // A key that was never stored gives null.
  expect([await window.readStored('theme'), await window.readStored('other')]).toEqual(['dark', null])
})
