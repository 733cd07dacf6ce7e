// Mouse and keyboard of Windows, in physical pixels. The system drops input without a word, so every delivery is counted.
import { setTimeout as sleep } from 'node:timers/promises'
import { clampNumber } from '../../../foundation/base/clamp.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { getStopOfCall } from '../../../foundation/core-client/run-cancel.ts'
import { computerError } from '../call.ts'
import type { Point } from '../coordinates.ts'
import { type Key, normalizeModifiers, type ParsedKeyCombo, parseKeyCombo } from '../keys.ts'
import type { InputEvent, User32 } from './user32.ts'

/**
 * Turns pointer moves, clicks, drags, wheel turns, key combinations and text into arrays of input
 * events for Windows. Each array goes through `sendInputs`, which throws as soon as the system
 * accepts fewer events than it was given. Moves are first converted from physical pixels to the
 * absolute scale of the virtual desktop. Where a button or modifier stays down across awaited
 * work, `whileHeld` pairs the press with its release, also when that work fails. Text goes out in
 * batches, so that an interruption can tell how many characters were delivered.
 */
const MOVE_ON_VIRTUAL_DESKTOP = 0xc001
const WHEEL = 0x0800
const WHEEL_DELTA = 120
const LEFT_FLAGS = { down: 0x02, up: 0x04 }
const RIGHT_FLAGS = { down: 0x08, up: 0x10 }
/**
 * Holds no entry for the left button: `buttonSender` falls back to `LEFT_FLAGS` for a name it does
 * not find here.
 */
const BUTTON_FLAGS = new Map(Object.entries({ right: RIGHT_FLAGS, middle: { down: 0x20, up: 0x40 } }))
/** Windows exchanges the two for the left-handed, also when a program presses them. */
const SWAPPED_FLAGS = new Map([
  [LEFT_FLAGS, RIGHT_FLAGS],
  [RIGHT_FLAGS, LEFT_FLAGS],
])
const BUTTONS_ARE_SWAPPED = 23
const KEY_FLAGS = { down: 0, extended: 1, up: 2, unicode: 4 }
const VIRTUAL_SCREEN = { x: 76, y: 77, width: 78, height: 79 }

const DRAG = { steps: 12, stepMs: 15, holdMs: 60 }
/** A long text must not flood the system's queue. */
const TYPING = { batchEvents: 100, batchPauseMs: 5, keyPauseMs: 10 }
/** Many programs ignore these as characters. */
const TYPED_AS_KEY = new Map(Object.entries({ '\n': 'enter', '\t': 'tab' }))

const DROPPED_FIX =
  '不要原样重复这个动作（重复投递会变成重复点击/重复输入）；先 action=screenshot 确认画面。若目标窗口确实需要管理员权限，请用户以普通权限重开该窗口，或让用户手动完成这一步。'

const droppedInputError = (label: string, expected: number, delivered: number) =>
  computerError(
    'INPUT_DROPPED',
    `输入没有被系统接收：${label} —— 期望投递 ${expected} 个事件，实际 ${delivered}。常见原因：目标窗口以管理员权限运行（UIPI 拦截）、屏幕已锁定、或正处于 UAC 安全桌面；这些情况下系统会静默丢弃事件，动作没有生效。`,
    DROPPED_FIX,
  )

/**
 * Carries the count in the message and also as `typedCount` on the error, so a caller can go on
 * from there without parsing text.
 */
function interruptedTyping(error: unknown, typedCount: number, total: number) {
  const message = `${messageOf(error)} 已成功输入 ${typedCount} / ${total} 个字符后中断。`
  const fix = `${DROPPED_FIX}注意：已输入的前 ${typedCount} 个字符确实在里面，不要整段重输。`
  return Object.assign(computerError('INPUT_DROPPED', message, fix), { typedCount })
}

const mouseEvent = (dwFlags: number, rest = {}): InputEvent => ({ type: 0, u: { mi: { dwFlags, ...rest } } })

/**
 * The extended bit goes with press and release alike: the release of an extended key has the flags
 * 2 | 1 = 3.
 */
const keyEvent = ({ vk, extended }: Key, way: 'down' | 'up'): InputEvent => ({
  type: 1,
  u: { ki: { wVk: vk, dwFlags: KEY_FLAGS[way] | (extended ? KEY_FLAGS.extended : 0) } },
})

/**
 * Splits into UTF-16 units, because `wScan` holds 16 bits. An emoji outside the basic plane is two
 * units and so gives four events: down and up for each half, in order.
 */
const characterEvents = (character: string) =>
  character
    .split('')
    .flatMap((unit) =>
      [KEY_FLAGS.down, KEY_FLAGS.up].map(
        (way): InputEvent => ({ type: 1, u: { ki: { wScan: unit.charCodeAt(0), dwFlags: KEY_FLAGS.unicode | way } } }),
      ),
    )

/** On a scale of 65536, which Windows turns back by rounding down: the value must not fall short of the pixel's start. */
function normalised(offset: number, span: number): number {
  // With a span of 1920, pixel 1 gives 34 here, which Windows turns back into 34 * 1920 / 65536 =
  // 0.996, so pixel 0. The rounded-up value in the next line is 35, which gives 1.03 and so pixel
  // 1.
  const proportional = Math.round((offset * 65535) / (span - 1))
  return clampNumber(Math.max(proportional, Math.ceil((offset * 65536) / span)), 0, 65535, 0)
}

/** Releases whatever happens in between. Of two failures the first is reported. */
async function whileHeld(send: (way: 'down' | 'up') => void, task: () => unknown) {
  // Stands outside the `try`: when the press itself fails, no release is sent.
  send('down')
  try {
    await task()
  } catch (error) {
    // `Promise.try` turns a synchronous throw of `send` into a rejection, which is swallowed here
    // so that the task's error is the one to get out.
    await Promise.try(send, 'up').catch(() => {})
    throw error
  }
  send('up')
}

export type Win32Input = ReturnType<typeof createWin32Input>

export function createWin32Input(user32: User32) {
  function sendInputs(events: InputEvent[], label: string) {
    // An empty list makes no system call and counts as delivered. `typeText` relies on this when
    // it flushes an empty batch.
    const delivered = events.length && user32.SendInput(events.length, events, user32.inputSize)
    if (delivered !== events.length) throw droppedInputError(label, events.length, delivered)
  }

  /** Never relative: the pointer's acceleration would distort that. */
  function moveEvent({ x, y }: Point) {
    // The origin can be negative, with a monitor to the left of the primary one. If the desktop
    // begins at x = -1920, a point at x = -100 has the offset 1820.
    const metric = (name: keyof typeof VIRTUAL_SCREEN) => user32.GetSystemMetrics(VIRTUAL_SCREEN[name])
    const place = {
      dx: normalised(x - metric('x'), metric('width')),
      dy: normalised(y - metric('y'), metric('height')),
    }
    return mouseEvent(MOVE_ON_VIRTUAL_DESKTOP, place)
  }

  const moveMouseToPhysical = (point: Point) => sendInputs([moveEvent(point)], `鼠标移动到 (${point.x}, ${point.y})`)

  /** With a point, nothing comes between the move and the button: the user may have his hand on the mouse. */
  function buttonSender(button: string) {
    const named = BUTTON_FLAGS.get(button) ?? LEFT_FLAGS
    // The swap map is keyed by object identity, so it must hold the very constants used above.
    // With swapped buttons "left" sends the right button's flags, which Windows turns back into a
    // primary click; "middle" has no entry and stays. The flags are chosen once per sender, so
    // press and release match even if the setting changes in between.
    const flags = (user32.GetSystemMetrics(BUTTONS_ARE_SWAPPED) && SWAPPED_FLAGS.get(named)) || named
    return (way: 'down' | 'up', at?: Point) =>
      sendInputs(
        [...(at ? [moveEvent(at)] : []), mouseEvent(flags[way])],
        `鼠标${way === 'down' ? '按下' : '抬起'}（${button}）`,
      )
  }

  function clickMouseButton(button: string, at?: Point) {
    const send = buttonSender(button)
    send('down', at)
    send('up')
  }

  function dragMouse(from: Point, to: Point, button: string) {
    const send = buttonSender(button)
    // Only the press carries a position. The release happens wherever the last move left the
    // pointer.
    const hold = (way: 'down' | 'up') => send(way, way === 'down' ? from : undefined)
    return whileHeld(hold, async () => {
      await sleep(DRAG.holdMs)
      // Makes 13 moves, as step 0 is the starting point itself. From x = 100 to x = 220, step 3
      // lands on 130.
      for (let step = 0; step <= DRAG.steps; step++) {
        const along = (axis: keyof Point) => Math.round(from[axis] + ((to[axis] - from[axis]) * step) / DRAG.steps)
        moveMouseToPhysical({ x: along('x'), y: along('y') })
        await sleep(DRAG.stepMs)
      }
      await sleep(DRAG.holdMs)
      moveMouseToPhysical(to) // once more, should the user have moved it
    })
  }

  function scrollWheel(direction: 'up' | 'down', notches: number) {
    // Fractions are cut off and at least one notch is sent: 2.7 notches down give -240, and 0.4 up
    // gives 120.
    const mouseData = WHEEL_DELTA * Math.max(1, Math.floor(notches)) * (direction === 'up' ? 1 : -1)
    sendInputs([mouseEvent(WHEEL, { mouseData })], `滚轮（${direction}）`)
  }

  function pressKeyCombo({ modifiers, key }: ParsedKeyCombo, label?: string) {
    const keys = [...modifiers, key]
    // Releases in reverse order within the same call: Ctrl+S is Ctrl down, S down, S up, Ctrl up.
    // One call also keeps the user's own input from landing in between.
    const events = [...keys.map((one) => keyEvent(one, 'down')), ...keys.toReversed().map((one) => keyEvent(one, 'up'))]
    sendInputs(events, label ?? `组合键 ${keys.map(({ name }) => name).join('+')}`)
  }

  // Holds the first key around a recursive call for the rest, so releases run in reverse order. If
  // the second key cannot be pressed, the first is still released.
  async function holding([key, ...rest]: Key[], task: () => Promise<void>): Promise<void> {
    if (!key) return task()
    await whileHeld(
      (way) => sendInputs([keyEvent(key, way)], `${way === 'down' ? '按下' : '抬起'}修饰键 ${key.name}`),
      () => holding(rest, task),
    )
  }

  /**
   * Sends characters, not keys, so the keyboard's layout does not matter. Answers how many. A stop ends it, and so does
   * another window: the rest would go there.
   */
  async function typeText(text: string): Promise<number> {
    const stop = getStopOfCall()
    const window = user32.GetForegroundWindow()
    const batch: InputEvent[][] = []
    let typed = 0
    // Counts after sending, so a batch that fails is not added to `typed`.
    function flush() {
      sendInputs(batch.flat(), '文本输入')
      typed += batch.splice(0).length
    }
    try {
      // Iterates by code point, which keeps both halves of a surrogate pair in one batch. Without
      // the carriage returns, a Windows line end presses Enter once.
      for (const character of text.replaceAll('\r', '')) {
        stop?.throwIfAborted()
        const front = user32.GetForegroundWindow()
        // A handle of 0 means that no window is in front at the moment, which is not taken for a
        // change. If there was none at the start, this check is off for the whole text.
        if (window && front && front !== window) throw new Error('输入途中前台换成了别的窗口，其余文字没有输入。')
        const key = TYPED_AS_KEY.get(character)
        if (key) {
          // What was gathered must go first, or the key would overtake the characters before it.
          flush()
          pressKeyCombo(parseKeyCombo(key))
          typed++
          await sleep(TYPING.keyPauseMs)
          continue
        }
        batch.push(characterEvents(character))
        // Plain letters make two events each, so a batch is sent at 50 of them.
        if (batch.flat().length < TYPING.batchEvents) continue
        flush()
        await sleep(TYPING.batchPauseMs)
      }
      flush()
      return typed
    } catch (error) {
      // A stop passes on unchanged; other failures are wrapped with the count of characters typed.
      if (stop?.aborted) throw error
      throw interruptedTyping(error, typed, [...text].length)
    }
  }

  function getPhysicalCursorPos(): Point | null {
    const point = new Int32Array(2)
    if (!user32.GetPhysicalCursorPos(point)) return null
    const [x = 0, y = 0] = point
    return { x, y }
  }

  return {
    moveMouseToPhysical,
    clickMouseButton,
    dragMouse,
    scrollWheel,
    pressKeyCombo,
    withModifiers: (names: readonly unknown[] | undefined, task: () => Promise<void>) =>
      holding(normalizeModifiers(names), task),
    typeText,
    getPhysicalCursorPos,
  }
}
