// The computer service against real windows. Run by `npm run test:windows`.
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import sharp from 'sharp'
import type { ComputerParams } from '../../src/services/computer/call.ts'
import { createComputerService } from '../../src/services/computer/computer-service.ts'
import { createWin32Input } from '../../src/services/computer/win32/input.ts'
import { loadUser32 } from '../../src/services/computer/win32/user32.ts'
import { bindLibrary } from '../../src/services/shell/windows/native.ts'
import { until } from './steps.ts'

const WM_GETTEXT = 0x0d
const SW_MINIMIZE = 6
const VK_SHIFT = 0x10
const VK_LBUTTON = 0x01

const service = createComputerService({ log() {} })
const visionBudget = { maxEdge: 960, maxBase64Chars: 4_000_000 }
const probe = bindLibrary<{
  FindWindowExW(parent: number, after: 0, className: string, title: null): number
  SendMessageW(window: number, message: number, units: number, text: Buffer): number
  /**
   * Read as a signed 16-bit number: the top bit says that the key is down, so a pressed key gives
   * a negative value.
   */
  GetAsyncKeyState(key: number): number
}>('user32.dll', {
  FindWindowExW: 'intptr_t $(intptr_t, intptr_t, str16, str16)',
  SendMessageW: 'intptr_t $(intptr_t, uint32, uintptr_t, void*)',
  GetAsyncKeyState: 'int16 $(int)',
})

/**
 * For actions that answer with a picture: a result without base64 fails the test and is printed
 * whole. The action is set after the spread, so params cannot replace it.
 */
async function act(action: string, params?: ComputerParams) {
  const result = await service.action({ ...params, action, visionBudget })
  assert.ok('base64' in result, JSON.stringify(result))
  return result
}

/**
 * Gives undefined both when the list fails and when no title matches, so that until can go on
 * asking.
 */
async function windowNamed(name: string) {
  const result = await service.action({ action: 'list_windows', visionBudget })
  return 'windows' in result ? result.windows.find(({ title }) => title.includes(name)) : undefined
}

async function openNotepad(name: string) {
  writeFileSync(join(tmpdir(), `${name}.txt`), '')
  const notepad = spawn('notepad.exe', [join(tmpdir(), `${name}.txt`)], { stdio: 'ignore' })
  // Without unref the open editor would keep the test process from ending; the exit handler then
  // closes it.
  notepad.unref()
  process.once('exit', () => notepad.kill())
  return (await until(() => windowNamed(name))).handle
}

function textIn(notepad: number): string {
  // 2000 bytes hold 1000 UTF-16 units, the limit passed to WM_GETTEXT, which includes the closing
  // null. The answer counts units without that null, hence twice as many bytes are decoded.
  const text = Buffer.alloc(2000)
  const units = probe.SendMessageW(probe.FindWindowExW(notepad, 0, 'Edit', null), WM_GETTEXT, 1000, text)
  return text.toString('utf16le', 0, units * 2)
}

const first = await openNotepad('第一')
/**
 * Opened after the first, and the screenshot test looks for this one's empty page.
 */
const second = await openNotepad('第二')

test('the screenshot shows the other program where the window list says it is', async () => {
  await act('wait_until', { condition: 'stable' })
  const shot = await act('screenshot')
  assert.deepEqual([shot.width, shot.height, shot.nativeWidth, shot.primary], [960, 540, 1920, true])
  const { rect, display } = (await windowNamed('第二'))!
  assert.equal(display, 0)
  // The rect is used directly as a place in the picture, so the window list has to count in the
  // picture's scaled pixels, not in those of the screen. The shift halves and drops any fraction,
  // as extract takes whole numbers.
  const middle = { left: rect!.x + (rect!.width >> 1), top: rect!.y + (rect!.height >> 1), width: 1, height: 1 }
  const pixel = await sharp(Buffer.from(shot.base64, 'base64')).extract(middle).raw().toBuffer()
  assert.deepEqual([...pixel], [255, 255, 255])
})

test('a minimised window is brought forward, and Chinese text and keys reach it alone', async () => {
  loadUser32().ShowWindow(first, SW_MINIMIZE)
  // A minimised window stays in the list, but with null for its rect.
  await until(async () => (await windowNamed('第一'))?.rect === null)
  assert.match((await act('activate_window', { handle: first })).activeWindow, /第一/)
  const typed = await act('type', { text: '你好，世界 😀\nä' })
  // Characters are counted, not UTF-16 units: five for the Chinese with its comma, then the blank,
  // the emoji, the line break and ä make 9, although the string's length is 10.
  assert.equal('typed' in typed && typed.typed, 9)
  await act('key', { key: 'home' })
  await act('key', { key: 'shift+a' })
  // The edit control keeps a line break as \r\n. Home goes to the start of the second line only,
  // so the A lands before ä.
  await until(() => textIn(first) === '你好，世界 😀\r\nAä')
  assert.equal(textIn(second), '')
  await act('activate_window', { handle: second })
  await act('type', { text: 'fox' }) // in the menu these letters would open a file
  await until(() => textIn(second) === 'fox')
})

test('a drag with a modifier ends on its pixel and leaves nothing pressed', async () => {
  const { cursor } = await act('drag', { coordinate: [40, 60], to: [201, 133], modifiers: ['shift'] })
  assert.deepEqual(cursor, { x: 201, y: 133 })
  // The picture is half as wide as the screen, 960 to 1920, so 201 and 133 become 402 and 266 in
  // physical pixels.
  assert.deepEqual(createWin32Input(loadUser32()).getPhysicalCursorPos(), { x: 402, y: 266 })
  assert.ok([VK_SHIFT, VK_LBUTTON].every((key) => probe.GetAsyncKeyState(key) >= 0))
  await act('scroll', { amount: 2 })
})

test('the cursor reaches the very pixel, up to the edges', async () => {
  const input = createWin32Input(loadUser32())
  for (const at of [0, 1, 2, 3, 7, 540, 1078, 1079]) {
    // The large values are moved right to reach the far corner of a screen of 1920 by 1080: 1079
    // becomes x 1919, y 1079. The small ones stay on the diagonal from the top left.
    const point = { x: at > 1000 ? at + 840 : at, y: at }
    // Wine may set the cursor back to where the X server last reported it.
    await until(() => {
      input.moveMouseToPhysical(point)
      return isDeepStrictEqual(input.getPhysicalCursorPos(), point)
    })
  }
})
