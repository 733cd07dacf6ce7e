// The program on a real display, with a window manager, a tray and notices, worked with the pointer and the keyboard.
import { expect, onTestFinished, test } from 'vitest'
import { shownTexts, startDesktop } from '../fixtures/desktop/desktop.ts'
import { createDesktopUser, spawnDesktop } from '../fixtures/desktop/desktop-program.ts'
import { SCREEN, startXSession, TRAY_ICON, xSessionAvailable } from '../fixtures/desktop/x-session.ts'
import { tempDir } from '../fixtures/files/temp-dir.ts'
import { until } from '../fixtures/waiting.ts'
import { send } from '../renderer/sessions/session-steps.ts'

test.skipIf(!xSessionAvailable)('a start that fails is told outside the window, which never comes', async () => {
  const session = await startXSession(tempDir())
  onTestFinished(session[Symbol.asyncDispose])
  const program = spawnDesktop(createDesktopUser(tempDir()), { env: { ...session.env, ZOLVAR_BROWSER: '/no/browser' } })
  expect(await program.ended).toBe(1)
  await session.run('dunstctl', 'close-all') // what is on screen is not in the history
  expect(await session.run('dunstctl', 'history')).toContain('/no/browser')
})

test.skipIf(!xSessionAvailable)('a day of the window: from a start at login to the tray’s last item', async () => {
  const session = await startXSession(tempDir())
  onTestFinished(session[Symbol.asyncDispose])
  const { xdotool, window } = session
  const app = await startDesktop([{ text: '你好，窗口。' }, { holdStart: new Promise(() => {}) }], {
    env: session.env,
    args: ['--hidden'],
  })
  app.page.on('dialog', () => {}) // the shell answers them, not the driver

  async function centreOf(selector: string) {
    const [box, place] = [(await app.page.locator(selector).boundingBox())!, (await window())!]
    return [Math.round(place.x + box.x + box.width / 2), Math.round(place.y + box.y + box.height / 2)] as const
  }
  const click = async (selector: string) => xdotool('mousemove', ...(await centreOf(selector)), 'click', 1)
  const caret = () => app.page.evaluate(`getComputedStyle(document.getElementById('chat-input')).caretAnimation`)
  const secondLaunch = async () => expect(await spawnDesktop(app, { env: session.env }).ended).toBe(0)

  async function drag([x, y]: readonly [number, number], dx: number, dy: number, outcome: object) {
    await xdotool('mousemove', x, y, 'mousedown', 1, 'mousemove', x + dx, y + dy)
    await until(window).toMatchObject(outcome)
    // A hand takes a moment, too. On a busy machine the program would take a press right behind this for the same one.
    await xdotool('mouseup', 1, 'sleep', 0.5)
  }

  // Started at login it stays in the tray, until it is started again.
  await until(window).toBeNull()
  await until(caret).toBe('manual')
  await secondLaunch()
  await until(window).toMatchObject({ width: 1475, height: 953, decorated: false, focused: true, opacity: 1 })
  await until(caret).toBe('auto')

  await click('#chat-input')
  await xdotool('key', 'ctrl+t', 'ctrl+w', 'F12', 'ctrl+p', 'F5', 'alt+Left', 'ctrl+plus')
  await xdotool('type', 'hello there')
  await xdotool('key', 'Return')
  await app.page.locator('.msg.assistant', { hasText: '你好，窗口。' }).waitFor()
  expect(JSON.stringify(app.model.requests[0]?.body.messages)).toContain('hello there')
  expect(await app.page.evaluate(() => [devicePixelRatio, innerWidth])).toEqual([1, 1475])

  const first = (await window())!
  const [x, y, width, height] = [first.x - 60, first.y - 20, 1400, 778]
  await drag(await centreOf('#titlebar-drag'), -60, -20, { x, y, width: 1475 })
  await drag([x + 1470, y + 948], -75, -400, { x, y, width, height }) // no less than its least height
  await until(() => app.page.evaluate(() => innerWidth)).toBe(width)

  // Closed while maximised, it comes back so, and still knows its former place.
  await click('#win-max')
  await until(window).toMatchObject({ maximised: true, width: SCREEN.width })
  await xdotool('key', 'alt+F4')
  await until(window).toBeNull()
  await xdotool('mousemove', ...TRAY_ICON, 'click', 1)
  await until(window).toMatchObject({ maximised: true, focused: true })
  await until(() => app.page.evaluate(() => innerWidth)).toBe(SCREEN.width)
  await click('#win-max')
  await until(window).toMatchObject({ maximised: false, x, y, width, height })

  await until(() => app.page.evaluate(() => innerWidth)).toBe(width)
  await click('#win-min')
  await until(window).toMatchObject({ minimised: true })
  await app.page.focus('#chat-input')
  await until(caret).toBe('manual')
  await secondLaunch()
  await until(window).toMatchObject({ minimised: false, focused: true })

  await click('#win-close')
  await until(window).toBeNull()
  await session.run('dunstctl', 'close-all')
  const notice = await app.page.evaluate(() => zolvia.trayNotify?.({ title: '任务已完成', content: 'a < b' }))
  expect(notice).toEqual({ ok: true, channel: 'notification' })
  await until(() => session.run('dunstctl', 'count', 'displayed')).toBe('1')
  await session.run('dunstctl', 'action')
  await until(window).toMatchObject({ x, y, width, height, focused: true })

  await app.page.evaluate(() => zolvia.setWindowOpacity?.(0.2))
  await until(async () => (await window())?.opacity).toBeCloseTo(0.5)
  process.kill(
    app.processes().find(({ command }) => /--remote-debugging-pipe/.test(command) && !/--type=/.test(command))!.pid,
    'SIGKILL',
  )
  // The new page sets the opacity of its settings, which the call above has passed by.
  await until(window).toMatchObject({ decorated: false, opacity: 1, width: 1475 })

  async function quitFromTray() {
    await xdotool('mousemove', ...TRAY_ICON, 'click', 3)
    await until(() =>
      xdotool('search', '--onlyvisible', '--class', 'wrapper').then((ids) => ids.split('\n').length),
    ).toBe(2)
    await xdotool('key', 'End', 'Return')
  }

  // What still runs is asked about first.
  await app.connect()
  await send(app.page, 'a long one')
  await app.model.received(2)
  await app.page.evaluate(() => zolvia.windowHide?.())
  await until(window).toBeNull()
  await quitFromTray()
  await until(() => shownTexts(app)).toContain('有任务或程序正在运行，退出会将其停止。')
  await until(window).toMatchObject({ focused: true })
  await xdotool('key', 'Return')
  await until(() => shownTexts(app)).not.toContain('有任务或程序正在运行')
  await app.page.click('#composer-send-btn.stopping')
  await app.page.waitForSelector('.history-row.active:not(.thinking)')
  await quitFromTray()
  expect(await app.program.ended).toBe(0)
  await until(app.processes).toEqual([])
})
