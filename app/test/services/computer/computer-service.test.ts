// The service on a simulated Windows: a 2560 × 1440 primary, and a full-HD display to its left.
import { expect, test } from 'vitest'
import { runForAnswer } from '../../../src/foundation/core-client/answer-of-call.ts'
import { runForCall } from '../../../src/foundation/core-client/run-cancel.ts'
import type { ComputerCall } from '../../../src/services/computer/call.ts'
import type { ComputerDisplay } from '../../../src/services/computer/capture.ts'
import { createComputerService } from '../../../src/services/computer/computer-service.ts'
import { frameOf } from '../../../src/services/computer/frame.ts'
import { parseKeyCombo } from '../../../src/services/computer/keys.ts'
import type { InputEvent, User32 } from '../../../src/services/computer/win32/user32.ts'
import { until } from '../../fixtures/waiting.ts'

/**
 * Left, top, width and height of both displays together: 1920 + 2560 = 4480. The order is that of
 * the system metrics 76 to 79, which are looked up here by index − 76.
 */
const DESKTOP = [-1920, 0, 4480, 1440] as const
const visionBudget = { maxEdge: 1568, maxBase64Chars: 4_000_000 }
/**
 * A window's handle is its index plus one, and its edges are left, top, right and bottom. The
 * second has no title and so is not offered to the model. The third spans both displays, with its
 * larger part on the left one.
 */
const WINDOWS = [
  { title: 'Editor', edges: [2560 - 800, 100, 2560, 700] },
  { title: '', edges: [0, 0, 10, 10] },
  { title: 'Mail', edges: [-1000, 0, 200, 500] },
]

/**
 * Builds a service whose Windows calls and screen captures act on one changeable object. Tests
 * alter that object in the middle of an action, as a user or another program would, and read from
 * `sent` what input arrived.
 */
function simulate() {
  const displays: ComputerDisplay[] = [
    { index: 0, primary: true, x: 0, y: 0, width: 2560, height: 1440 },
    { index: 1, primary: false, x: -1920, y: 0, width: 1920, height: 1080 },
  ]
  // `front` is the handle of the foreground window, and `pressedAt` is where the cursor was when
  // the left button last went down. While `isLocked` is set, asking for another foreground window
  // changes nothing.
  const machine = {
    displays,
    sent: [] as string[],
    cursor: [0, 0],
    pressedAt: [0, 0],
    front: 1,
    inputAt: 0,
    isLocked: true,
    isLeftHanded: false,
    // The byte that fills the next picture. A test makes the screen change by returning another
    // value, and makes the capture fail by throwing.
    shade: () => 0,
    drops: (_event: string) => false,
  }

  // Puts an input event into a short text and carries out its effect on the cursor. Keys appear as
  // their code in hex, so 'd↓' is Enter (0x0d) going down and '11↑' is Ctrl going up, while typed
  // characters appear as themselves. An x marks an extended key.
  function describe(event: InputEvent): string {
    if (event.type === 1) {
      const { wVk, wScan = 0, dwFlags } = event.u.ki
      return `${wVk ? wVk.toString(16) : String.fromCharCode(wScan)}${dwFlags & 1 ? 'x' : ''}${dwFlags & 2 ? '↑' : '↓'}`
    }
    const { dx = 0, dy = 0, dwFlags, mouseData } = event.u.mi
    if (dwFlags === 2) machine.pressedAt = machine.cursor
    // 0xc001 is a move to an absolute place on the whole virtual desktop. Whatever else comes from
    // the mouse is the wheel or a button.
    if (dwFlags !== 0xc001) return mouseData ? `wheel ${mouseData}` : `button ${dwFlags}`
    // Windows divides the desktop into 65,536 steps each way. Pixel 1280 lies 3200 from the left
    // edge, which needs dx = 46,812: times 4480 and shifted that gives 3200 again, minus 1920 is
    // 1280. With 46,811 the result would be one pixel short.
    machine.cursor = [DESKTOP[0] + ((dx * DESKTOP[2]) >> 16), (dy * DESKTOP[3]) >> 16]
    return `@${machine.cursor}`
  }

  const fill = (target: Int32Array, values: number[] = []) => {
    target.set(values)
    return 1
  }
  const user32: User32 = {
    inputSize: 40,
    SendInput(count, events) {
      const described = events.map(describe)
      // One dropped event fails the whole batch: nothing is recorded and the count is 0, by which
      // the service can notice it.
      if (described.some(machine.drops)) return 0
      machine.sent.push(...described)
      machine.inputAt++
      return count
    },
    // Metric 23 tells whether the mouse buttons are swapped.
    GetSystemMetrics: (index) => (index === 23 ? Number(machine.isLeftHanded) : DESKTOP[index - 76]!),
    GetPhysicalCursorPos: (point) => fill(point, machine.cursor),
    GetForegroundWindow: () => machine.front,
    // A counter takes the place of the clock here. The service's own input raises it once per
    // batch, and a test raises it by hand to act as the user.
    GetLastInputInfo(info) {
      info[1] = machine.inputAt
      return 1
    },
    GetWindowTextW: (window, text) => text.write(WINDOWS[window - 1]!.title, 'utf16le') / 2,
    GetDesktopWindow: () => 0,
    // Walks 1, 2, 3 and then 0, which ends the list.
    GetWindow: (window) => (window + 1) % (WINDOWS.length + 1),
    IsWindow: () => 1,
    IsWindowVisible: () => 1,
    IsIconic: () => 0,
    GetWindowRect: (window, rect) => fill(rect, WINDOWS[window - 1]?.edges),
    GetWindowLongW: () => 0,
    ShowWindow: () => 1,
    // The return value says nothing about success, so the service has to look at which window is
    // in front afterwards.
    SetForegroundWindow(window) {
      if (!machine.isLocked) machine.front = window
      return 1 // also under the foreground lock
    },
  }
  const service = createComputerService({
    log() {},
    getUser32: () => user32,
    capture: {
      // Reads the list on each call, so a display that a test removes is gone from the next action
      // on.
      listDisplays: async () => machine.displays,
      grabDisplay: async (size) => frameOf(Buffer.alloc(size.width * size.height * 4, machine.shade()), size),
    },
  })
  const act = (action: string, params?: Partial<ComputerCall>) => service.action({ action, visionBudget, ...params })
  // This extends the same object and doesn't copy it: what a test sets on the result has to reach
  // the functions above.
  return Object.assign(machine, { act })
}

test('a click lands on the pixel that was named: scaled, in a region, and on a second display', async () => {
  const machine = simulate()
  const { act, sent, displays } = machine
  async function clickAt(coordinate: number[], params?: Partial<ComputerCall>) {
    await act('click', { coordinate, ...params })
    // A click ends with a move, the button down and the button up, so the third event from the end
    // is the place it hit.
    return sent.at(-3)
  }
  expect(await act('screenshot')).toMatchObject({ screen: { width: 1568, height: 882 }, nativeWidth: 2560 })
  // The picture is scaled by 1568 / 2560 = 0.6125, and 784 and 441 divided by that are 1280 and
  // 720. In the next click x is beyond the picture and is held at its last pixel: 1567 / 0.6125 is
  // about 2558.
  expect(await clickAt([784, 441])).toBe('@1280,720')
  expect(await clickAt([2000, 50])).toBe('@2558,82')
  // This session has seen no picture yet, so its numbers are taken as real pixels.
  expect(await clickAt([784, 441], { sessionId: 'another' })).toBe('@784,441')
  // The region starts at 392 and 220 in the picture, which is 640 and 359 on the screen, and it is
  // small enough to be shown unscaled. A click at 10, 10 then lands at 650, 369.
  expect(await act('screenshot', { region: [392, 220, 392, 220] })).toMatchObject({ width: 640, height: 359 })
  expect(await clickAt([10, 10])).toBe('@650,369')
  expect(await clickAt([1, 1], { display: 1 })).toBe('@-1919,1')
  // From here on numbers refer to display 1, scaled by 1568 / 1920: 751 becomes 920, and 920 −
  // 1920 = −1000.
  expect(await clickAt([751, 408])).toBe('@-1000,500')
  displays.pop()
  // The display that the last picture showed is gone, so the click goes to the primary in real
  // pixels.
  expect(await clickAt([5, 5], { clickCount: 3 })).toBe('@5,5')
  expect(sent.slice(-9).filter((event) => event === 'button 2')).toHaveLength(3)
  machine.isLeftHanded = true
  await clickAt([5, 5])
  // With swapped buttons Windows treats the right one as the main one, so an ordinary click has to
  // send that.
  expect(sent.slice(-2)).toEqual(['button 8', 'button 16'])
  await expect(act('click', { display: 5 })).rejects.toThrow('display=5 不存在；当前共 1 块屏幕（0..0，0=主屏）')
})

test('all calls of one answer point at the picture that the model had when it gave it', async () => {
  const { act, sent } = simulate()
  await act('screenshot')
  const clickAt = (coordinate: number[]) => act('click', { coordinate }).then(() => sent.at(-3))
  await runForAnswer(async () => {
    await act('screenshot', { region: [392, 220, 392, 220] })
    // The model wrote these numbers before it could see the region, so they still refer to the
    // full picture. The region applies only once the answer is over.
    expect(await clickAt([784, 441])).toBe('@1280,720')
    expect(await clickAt([784, 441])).toBe('@1280,720')
  })
  expect(await clickAt([10, 10])).toBe('@650,369')
})

test('two sessions at once don’t get between each other’s move and click, or a held key and its release', async () => {
  const { act, sent } = simulate()
  await Promise.all([
    act('drag', { sessionId: 'a', coordinate: [0, 0], to: [12, 0], modifiers: ['ctrl'] }),
    act('click', { sessionId: 'b', coordinate: [50, 60] }),
    act('type', { sessionId: 'c', text: 'x' }),
  ])
  // The drag lets go of the button and of Ctrl before the second session's first move, and the
  // text follows after that click. Input of different calls never mixes.
  expect(sent.slice(-8)).toEqual(['button 4', '11↑', '@50,60', '@50,60', 'button 2', 'button 4', 'x↓', 'x↑'])
})

test('a user who works at the same time gets neither the click nor the text', async () => {
  const machine = simulate()
  const { act, sent } = machine
  await act('screenshot')
  const clicking = act('click', { coordinate: [784, 441] })
  // Stops between the first move and the press, the moment at which a user's hand could spoil the
  // click.
  await until(() => sent.length).toBe(1)
  machine.cursor = [9, 9] // his hand is on the mouse
  await clicking
  expect(machine.pressedAt).toEqual([1280, 720])

  machine.front = 3 // he turns to his mail
  const before = sent.length
  for (const [action, params] of [
    ['type', { text: 'x\n' }],
    ['key', { key: 'enter' }],
    ['click', {}],
  ] as const)
    await expect(act(action, params)).rejects.toMatchObject({
      code: 'WINDOW_CHANGED',
      message: expect.stringContaining('「Mail」'),
    })
  // Refused calls must send nothing at all. Once a screenshot has shown the new window to the
  // model, typing is accepted again.
  expect(sent.length).toBe(before)
  expect(await act('screenshot')).toMatchObject({ activeWindow: 'Mail' })
  expect(await act('type', { text: 'x' })).toMatchObject({ typed: 1 })

  const typing = act('type', { text: 'a\n'.repeat(500) })
  await until(() => sent.length).toBeGreaterThan(before + 20)
  machine.front = 1
  // Long text goes out in pieces, with a look at the foreground in between, so the error can say
  // how much had arrived.
  await expect(typing).rejects.toThrow(/前台换成了别的窗口.*已成功输入 \d+ \/ 1000 个字符/)
})

test('a window that another session brings forward gets nothing of an answer that was meant for the one before', async () => {
  const machine = simulate()
  const { act } = machine
  machine.isLocked = false
  const activate = (handle: number, sessionId?: string) => act('activate_window', { handle, sessionId })
  await act('screenshot')
  // Once the first call sends input itself and once it just waits. In both cases the other session
  // changes the window in the middle of the answer.
  for (const first of [() => act('type', { text: 'x' }), () => act('wait', { ms: 50 })]) {
    await activate(1)
    await runForAnswer(async () => {
      await Promise.all([first(), activate(3, 'another')])
      await expect(act('type', { text: 'x' })).rejects.toMatchObject({ code: 'WINDOW_CHANGED' })
    })
  }
})

test('calls of one answer follow a window that the agent has opened, and none to which the user turns meanwhile', async () => {
  const machine = simulate()
  const { act } = machine
  await act('screenshot')
  await runForAnswer(async () => {
    await act('key', { key: 'win+r' })
    const opening = act('wait', { ms: 50 })
    // The window changes without new input from outside, so it counts as a result of Win+R and the
    // answer may go on in it.
    machine.front = 2
    await opening
    expect(await act('type', { text: 'x' })).toMatchObject({ typed: 1 })

    const waiting = act('wait', { ms: 50 })
    // This time there was input that the service didn't send, so the new window is the user's
    // choice. Moving the mouse is still allowed, but typing isn't.
    machine.inputAt++
    machine.front = 3
    await waiting
    await act('move', { coordinate: [1, 1] })
    await expect(act('type', { text: 'x' })).rejects.toMatchObject({ code: 'WINDOW_CHANGED' })
  })
  expect(await act('type', { text: 'x' })).toMatchObject({ typed: 1 })
})

test('changed and stable are told only as they were seen', async () => {
  const machine = simulate()
  const { act } = machine
  // The first picture has nothing to be compared with, and a region can't be compared with the
  // full screen, so neither may claim anything about changes.
  expect(await act('screenshot')).not.toHaveProperty('changed')
  expect(await act('screenshot', { region: [0, 0, 50, 50] })).not.toHaveProperty('changed')
  expect(await act('wait_until', { ms: 1 })).toMatchObject({ changed: false, timedOut: true })
  machine.shade = () => 1
  expect(await act('wait_until')).toMatchObject({ timedOut: false, note: '画面已经变化，这是变化后的最新画面。' })
  expect(await act('key', { key: 'ctrl+home' })).toMatchObject({ applied: true, changed: false, stable: true })
  expect(machine.sent).toEqual(['11↓', '24x↓', '24x↑', '11↑'])
  let shade = 1
  // Each grab gives another shade, so two pictures in a row are never equal and the screen can't
  // be called stable.
  machine.shade = () => ++shade
  expect(await act('scroll')).toMatchObject({ changed: true, stable: false })
  // −360 is three notches of 120, downwards, which is what a scroll without details does.
  expect(machine.sent.at(-1)).toBe('wheel -360')
})

test('what was typed counts as done although the picture after it fails', async () => {
  const machine = simulate()
  // Throwing here makes the capture fail after the keys were sent. An error for the whole call
  // could lead the model to type the text again.
  machine.shade = () => expect.fail('locked')
  const result = await machine.act('type', { text: '你\r\nb' })
  // \r\n is a single press of Enter, so four characters count as three.
  expect(result).toMatchObject({ ok: true, applied: true, typed: 3, screenshotError: 'locked' })
  expect(result).not.toHaveProperty('base64')
  expect(machine.sent).toEqual(['你↓', '你↑', 'd↓', 'd↑', 'b↓', 'b↑'])
})

test('a stop ends the typing: each further line might send a message', async () => {
  const { act, sent } = simulate()
  const stop = new AbortController()
  const typing = runForCall({ stop: stop.signal }, () => act('type', { text: 'a\n'.repeat(500) }))
  await until(() => sent.length).toBeGreaterThan(0)
  stop.abort()
  await expect(typing).rejects.toMatchObject({ name: 'AbortError' })
  // The whole text would be 1000 characters with two events each, so this is less than half of it.
  expect(sent.length).toBeLessThan(1000)
})

const DRAG = { coordinate: [0, 0], to: [120, 0], modifiers: ['ctrl', 'Shift'] }

// Each row names the event that gets lost, a part of the message and the last events that did
// arrive. In the first the button is already down, so it has to be released along with the keys,
// and the keys go up in the reverse order of their pressing.
test.each([
  ['drag', DRAG, '@20,0', '鼠标移动到 (20, 0)', ['button 4', '10↑', '11↑']],
  ['drag', DRAG, 'button 4', '鼠标抬起（left）', ['@120,0', '10↑', '11↑']],
  ['right_click', { modifiers: ['alt'] }, 'button 8', '鼠标按下（right）', ['12↓', '12↑']],
  ['type', { text: 'a\r\nb' }, 'd↓', '已成功输入 1 / 4 个字符后中断', ['a↓', 'a↑']],
])('dropped input fails, and what is held is released: %s, %#', async (action, params, dropped, message, last) => {
  const machine = simulate()
  machine.drops = (event) => event === dropped
  await expect(machine.act(action, params)).rejects.toMatchObject({
    code: 'INPUT_DROPPED',
    message: expect.stringContaining(message),
  })
  // Where fewer than three events were sent, this is the complete record.
  expect(machine.sent.slice(-3)).toEqual(last)
})

test("windows are listed in the model's pixels, and only a listed one that really comes forward is a success", async () => {
  const { act, sent } = simulate()
  await act('screenshot')
  // The left edge at 1760 times 0.6125 is 1078, and a height of 600 becomes 367.5, rounded to 368.
  // Handle 2 is missing because it has no title, and for the same reason it can't be activated
  // below.
  expect(await act('list_windows')).toMatchObject({
    activeWindow: 'Editor',
    windows: [
      { handle: 1, display: 0, rect: { x: 1078, y: 61, width: 490, height: 368 } },
      { handle: 3, display: 1, rect: { x: -612 } },
    ],
  })
  await expect(act('activate_window', { handle: 2 })).rejects.toMatchObject({ code: 'INVALID_WINDOW' })
  // The lock is on: Windows reports success, yet the Editor stays in front, so the action fails. A
  // tap of Alt is all that was sent.
  await expect(act('activate_window', { handle: 3 })).rejects.toMatchObject({ code: 'ACTIVATE_FAILED' })
  expect(sent).toEqual(['12↓', '12↑'])
})

// 'constructor' is a property that plain objects inherit, so a careless lookup in a table of keys
// would find something under that name. The last row has an extra Shift, which must not get the
// system's sequence past the check.
test.each([
  ['+', '组合键为空'],
  ['a+b', '最多一个非修饰键'],
  ['ctrl+ctrl+a', '修饰键 ctrl 重复'],
  ['constructor', '不认识的键「constructor」'],
  ['shift+ctrl+alt+del', '系统安全序列'],
])('the combination %s is refused', (text, reason) => expect(() => parseKeyCombo(text)).toThrow(reason))
