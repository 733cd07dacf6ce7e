// What lies around the window: tray, notices, frame, pet, start at login, key ring. Run by `npm run test:windows`.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openDesktopSecrets } from '../../src/foundation/home/desktop-secrets.ts'
import { APP_ICON_PATH, loadTrayIcon } from '../../src/main/app-icons.ts'
import { createWin32Input } from '../../src/services/computer/win32/input.ts'
import { loadUser32 } from '../../src/services/computer/win32/user32.ts'
import type { PointerNews } from '../../src/services/shell/floating/floating.ts'
import { listFolder } from '../../src/services/shell/folders.ts'
import type { FrameState } from '../../src/services/shell/frame.ts'
import { createPlatform } from '../../src/services/shell/platform.ts'
import { APP_USER_MODEL_ID } from '../../src/services/shell/windows/app-id.ts'
import { BROWSER_WINDOW_CLASS, expectBrowserWindow } from '../../src/services/shell/windows/browser-frame.ts'
import { bindLibrary, loadKoffi } from '../../src/services/shell/windows/native.ts'
import { WINDOWS_SCREEN } from '../../src/services/shell/windows/screen.ts'
import { loadWindows, SW, WM } from '../../src/services/shell/windows/user32.ts'
import { scratchFolder, until } from './steps.ts'

/**
 * Windows gives popup menus this window class, so an open menu can be found without knowing a
 * title.
 */
const MENU_CLASS = '#32768'
const WM_KEYDOWN = 0x100
const [VK_RETURN, VK_DOWN] = [0x0d, 0x28]
const NIN_BALLOONUSERCLICK = 0x405
const MOUSE = { down: 2, up: 4 }
/**
 * WS_VISIBLE joined with WS_OVERLAPPEDWINDOW: the window is visible from its creation, so when it
 * vanishes later, something has hidden it.
 */
const ORDINARY_VISIBLE_WINDOW = 0x10cf0000

/**
 * A warning or an error throws in the code that logs it; only info passes silently.
 */
const log = { info() {}, warn: assert.fail, error: assert.fail }
const platform = createPlatform(false, log)
const user32 = loadWindows()
const probe = bindLibrary<{
  RegisterClassW(kind: Buffer): number
  PeekMessageW(message: Buffer, window: 0, first: 0, last: 0, remove: 1): number
  WindowFromPoint(point: bigint): number
  GetLayeredWindowAttributes(window: number, colour: null, alpha: Uint8Array, flags: null): number
}>('user32.dll', {
  RegisterClassW: 'uint16 $(void*)',
  PeekMessageW: 'int $(void*, intptr_t, uint32, uint32, uint32)',
  WindowFromPoint: 'intptr_t $(int64)',
  GetLayeredWindowAttributes: 'int $(intptr_t, void*, void*, void*)',
})

const windowNamed = (title: string) => user32.FindWindowExW(0, 0, null, title)
/**
 * With no menu about, the search gives 0, and IsWindowVisible answers false for that.
 */
const isMenuOpen = () => user32.IsWindowVisible(user32.FindWindowExW(0, 0, MENU_CLASS, null))
/**
 * The three bytes are joined by commas in the order blue, green, red, so the colour 0xff112233
 * reads as '51,34,17'.
 */
const pixelAt = async (x: number, y: number) =>
  String((await WINDOWS_SCREEN.grab({ x, y, width: 1, height: 1 })).subarray(0, 3))

/**
 * No position is given, so the buttons act wherever the pointer stands; move it first. Each flag
 * goes out as an input of its own, in the order given.
 */
function press(...flags: number[]) {
  const { SendInput, inputSize } = loadUser32()
  for (const dwFlags of flags) SendInput(1, [{ type: 0, u: { mi: { dwFlags } } }], inputSize)
}

test('the tray: its icon is seen, its menu runs the row that was shown, and its notice is clicked once', async () => {
  const heard: string[] = []
  const note = (what: string) => () => void heard.push(what)
  // Windows has 256 places for the text of a notice and 128 for a tooltip, each with its
  // terminator, so neither this body nor the 300 characters below fit whole.
  const notice = { title: '完成', body: '长'.repeat(256), iconPath: APP_ICON_PATH, onClick: note('notice') }
  // A notice needs the tray icon: before there is one, and again after destroy, the answer is
  // false and no click is heard.
  assert.equal(await platform.desktop.notify(notice), false)
  const tray = platform.desktop.createTray({
    icon: await loadTrayIcon(1),
    tooltip: '长'.repeat(300),
    menu: [],
    onActivate: note('activate'),
    onSessionEnd: note('session'),
  })
  tray.setMenu([{ label: 'v1', run: note('first') }, 'separator', { label: '退出 & more', run: note('quit') }])
  await until(() => tray.visible)
  const window = windowNamed('Zolvar Agent Tray')
  const fromTaskbar = (event: number) => user32.PostMessageW(window, WM.TRAY, 0, event)

  // The test plays the taskbar: it posts the tray's own message with the mouse event as the last
  // parameter.
  fromTaskbar(WM.RBUTTONUP)
  await until(isMenuOpen) // so this thread runs on meanwhile
  // The open menu must go on with the rows that it was opened with. If the row were looked up in
  // the new, empty list, 'quit' would never be heard.
  tray.setMenu([])
  // The first Down marks 'v1', the second skips the separator and marks the quit row, and Return
  // runs it.
  for (const key of [VK_DOWN, VK_DOWN, VK_RETURN]) user32.PostMessageW(window, WM_KEYDOWN, key, 0)
  await until(() => heard.length)

  assert.equal(await platform.desktop.notify(notice), true)
  // The second click on the same notice must do nothing. Posted messages arrive in order, so once
  // 'activate' is heard, both clicks have been dealt with and the list can be compared.
  for (const event of [NIN_BALLOONUSERCLICK, NIN_BALLOONUSERCLICK, WM.LBUTTONDBLCLK]) fromTaskbar(event)
  await until(() => heard.includes('activate'))
  assert.deepEqual(heard, ['quit', 'notice', 'activate'])

  tray.destroy()
  await until(() => !windowNamed('Zolvar Agent Tray'))
  assert.equal(await platform.desktop.notify(notice), false)
})

test('a log-off is heard, and the program can end while its menu is open', async () => {
  // It runs in a program of its own because its answer to the log-off is to exit; 7 can't be
  // mistaken for an ordinary end or a crash with code 1.
  const script = `
    const { createTray } = await import(${JSON.stringify(import.meta.resolve('../../src/services/shell/windows/tray.ts'))})
    const icon = { size: 1, rgba: new Uint8Array(4) }
    createTray({ icon, tooltip: '', menu: [{ label: 'a' }], onSessionEnd: () => process.exit(7) }, console.error)`
  const file = join(scratchFolder(), 'tray.mjs')
  writeFileSync(file, script)
  const program = spawn(process.execPath, [file], { stdio: 'ignore' })
  const window = await until(() => windowNamed('Zolvar Agent Tray'))
  // A post that succeeds gives a non-zero number, and its negation keeps the loop going, so the
  // right click is repeated until a menu is visible.
  await until(() => isMenuOpen() || !user32.PostMessageW(window, WM.TRAY, 0, WM.RBUTTONUP))
  // The 1 says that the session is really ending; with 0 this message means that the log-off was
  // called off.
  user32.PostMessageW(window, WM.ENDSESSION, 1, 0)
  await until(() => program.exitCode !== null)
  assert.equal(program.exitCode, 7)
})

test("the browser's window is found, hidden from the start, and shown again as it was", async () => {
  const koffi = loadKoffi()
  const { GetModuleHandleW, GetProcAddress } = bindLibrary<{
    GetModuleHandleW(name: string): number
    GetProcAddress(module: number, name: string): bigint
  }>('kernel32.dll', { GetModuleHandleW: 'intptr_t $(str16)', GetProcAddress: 'void* $(intptr_t, str)' })
  // A WNDCLASSW by hand in its 64-bit layout of 72 bytes: the window procedure lies at 8, the
  // pointer to the class name at 64. Only the address of the name is stored, so its buffer must
  // live until the class is registered.
  const [kind, name] = [Buffer.alloc(72), Buffer.from(`${BROWSER_WINDOW_CLASS}\0`, 'utf16le')]
  kind.writeBigUInt64LE(GetProcAddress(GetModuleHandleW('user32.dll'), 'DefWindowProcW'), 8)
  kind.writeBigUInt64LE(koffi.address(name), 64)
  probe.RegisterClassW(kind)
  const message = Buffer.alloc(48)
  // The window will belong to this thread, so its messages wait until this thread dispatches them.
  // Without the pump, the asynchronous show and hide requests would never take effect. Leaving the
  // test clears the interval.
  using _pump = setInterval(() => {
    // The last argument removes the message from the queue; otherwise the same one would come back
    // and the loop would not end.
    while (probe.PeekMessageW(message, 0, 0, 0, 1)) user32.DispatchMessageW(message)
  }, 10)

  Object.assign(process, { resourcesPath: 'C:\\installed\\resources' }) // so that its taskbar button is claimed too
  const state: Partial<FrameState> = {}
  const life = new AbortController()
  const expectWindow = (pid: number) =>
    expectBrowserWindow(
      async (owner) => owner === pid,
      { minSize: { width: 1, height: 1 }, shown: false, onChange: (change) => Object.assign(state, change) },
      life.signal,
    )(undefined)
  // Both wait before the window exists. The first accepts only process 0, so it must pass over
  // this window and still be waiting at the end.
  const [ofAnother, ours] = [expectWindow(0), expectWindow(process.pid)]
  const window = user32.CreateWindowExW(
    0,
    BROWSER_WINDOW_CLASS,
    '',
    ORDINARY_VISIBLE_WINDOW,
    50,
    50,
    400,
    300,
    0,
    0,
    0,
    0,
  )
  const frame = (await ours)!
  await until(() => !user32.IsWindowVisible(window))
  assert.equal(state.shown, false)

  frame.show()
  frame.setMaximised(true)
  await until(() => state.shown && state.maximised)
  // Minimised, hidden and shown again, the window must come back maximised, as it was before it
  // was minimised.
  user32.ShowWindowAsync(window, SW.MINIMIZE) // as the user would
  await until(() => state.minimised)
  frame.hide()
  await until(() => !user32.IsWindowVisible(window))
  frame.show()
  await until(() => state.shown && !state.minimised && user32.IsZoomed(window))

  const alpha = new Uint8Array(1)
  frame.setOpacity?.(0.8)
  probe.GetLayeredWindowAttributes(window, null, alpha, null)
  // 0.8 of 255 is 204. If there were no setOpacity, the byte would still be 0 here.
  assert.equal(alpha[0], 204)
  // The abort ends the search that found nothing: it resolves to null instead of rejecting.
  life.abort()
  user32.DestroyWindow(window)
  assert.equal(await ofAnother, null)
})

test("the pet's window shows its picture, lets clicks through or takes them, and never the focus", async () => {
  const news: PointerNews[] = []
  // This gives the first event of a type, not the latest.
  const heard = (type: string) => news.find((one) => one.type === type)
  const bounds = { x: 900, y: 600, width: 100, height: 100 }
  const surface = await platform.openSurface!({
    title: 'Moku',
    bounds,
    onPointer: (one) => news.push(one),
    onDisplaysChanged() {},
  })
  const window = windowNamed('Moku')
  // The point travels as one number, y in the upper 32 bits and x in the lower. (950, 650) is the
  // middle of the window.
  const isHit = () => probe.WindowFromPoint((650n << 32n) | 950n) === window
  const moveTo = (x: number, y: number) => createWin32Input(loadUser32()).moveMouseToPhysical({ x, y })
  // It reaches beyond the window, as the pet's first does.
  const picture = { x: 40, y: -10, width: 80, height: 120, pixels: new Uint32Array(80 * 120).fill(0xff112233) }
  surface.show()
  // Each try paints anew before it reads the screen.
  await until(async () => {
    surface.paint(picture)
    return (await pixelAt(950, 650)) === '51,34,17'
  })
  // The picture starts 40 to the right of the window's edge, at 940 on the screen, so 950 shows it
  // and 910 must not.
  assert.notEqual(await pixelAt(910, 650), '51,34,17')
  assert.equal(isHit(), false)

  // The pointer is reported even while clicks pass through the window. moveTo gives nothing back,
  // so `??` goes on to look for the event.
  await until(() => moveTo(950, 650) ?? heard('mousemove'))
  surface.setClickThrough(false)
  await until(isHit)
  moveTo(950, 650)
  press(MOUSE.down, MOUSE.up)
  await until(() => heard('mouseup'))
  // The position is that of the screen, not of the window, where it would be (50, 50).
  assert.deepEqual(heard('mousedown'), { type: 'mousedown', x: 950, y: 650, button: 0, buttons: 1 })
  assert.notEqual(user32.GetForegroundWindow(), window)

  surface.place({ ...bounds, x: 300 })
  // The pointer stays at 950 while the window moves to 300 to 400, so it has left. The same place
  // in the picture is now at 350.
  await until(async () => heard('mouseleave') && (surface.paint(picture) ?? (await pixelAt(350, 650)) === '51,34,17'))
  surface.close()
  await until(() => !windowNamed('Moku'))
})

test('the command for the login is stored so that Windows splits it into the same words', () => {
  const { RegGetValueW } = bindLibrary<{
    RegGetValueW(root: number, key: string, name: string, types: 2, type: null, to: Buffer, bytes: Uint32Array): number
  }>('advapi32.dll', { RegGetValueW: 'int32 $(intptr_t, str16, str16, uint32, void*, void*, void*)' })
  const { loginItem } = platform.desktop
  // A word with blanks goes into quotes, and quotes within it get a backslash. The backslash at
  // the end is doubled, or it would escape the closing quote.
  loginItem.set(['C:\\Users\\张 三\\zolvaragent.exe', '--hidden', 'a "b" c\\'])
  // The number goes in as the room in the buffer and comes out as the bytes written. These include
  // the terminator, hence the 2 taken off below.
  const [text, bytes] = [Buffer.alloc(400), Uint32Array.of(400)]
  // `| 0` makes the handle of the current user's hive a negative number, the sign-extended form
  // that a 64-bit handle needs. The 2 admits only a plain string value.
  RegGetValueW(
    0x80000001 | 0,
    'Software\\Microsoft\\Windows\\CurrentVersion\\Run',
    APP_USER_MODEL_ID,
    2,
    null,
    text,
    bytes,
  )
  assert.equal(
    text.toString('utf16le', 0, bytes[0]! - 2),
    '"C:\\Users\\张 三\\zolvaragent.exe" --hidden "a \\"b\\" c\\\\"',
  )
  assert.equal(loginItem.isSet(), true)
  loginItem.set(null)
  // Removing an entry that is already gone must not fail.
  loginItem.set(null)
  assert.equal(loginItem.isSet(), false)
})

test('the key of the secrets lies in the key ring, where the next start finds it', () => {
  const userData = scratchFolder()
  const sealed = openDesktopSecrets({ userData, log }).encryptString('密码')
  // A second opening of the same folder stands for the next start: it must come to the same key,
  // or the text could not be read.
  assert.equal(openDesktopSecrets({ userData, log }).decryptString(Buffer.from(sealed)), '密码')
  assert.deepEqual(JSON.parse(readFileSync(join(userData, 'secret-key-place.json'), 'utf8')), { keyRing: true })
})

test('the folder picker leads from one drive to the others', async () => {
  const { parent, folders } = await listFolder('c:\\')
  // The top of a drive has no parent, so the other drives are listed among its folders. C: is left
  // out as the one being shown, though it was asked for in lower case.
  assert.deepEqual([parent, folders.map(({ path }) => path).filter((path) => /^[CZ]:.$/.test(path))], [null, ['Z:\\']])
})
