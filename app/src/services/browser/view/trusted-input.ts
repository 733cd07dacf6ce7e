// Mouse and key events that a page can't tell from a user's.
import { codedError } from '../../../foundation/base/coded-error.ts'
import { MODIFIER_BITS, type MouseInput } from '../../shell/browser/view-protocol.ts'
import type { Modifier } from '../in-page/interactions.ts'
import type { DragPoints, Point } from '../in-page/reports.ts'
import type { ViewCall } from './view-call.ts'

/** A drag begins only after the mouse has gone some way with its button down, and ends where it was last seen twice. */
const DRAG_STEPS = [0.5, 1, 1]

const NAMED_KEYS: Record<string, number> = {
  ...{ Backspace: 8, Tab: 9, Enter: 13, Shift: 16, Control: 17, Alt: 18, Escape: 27, Space: 32, Meta: 91 },
  ...{ PageUp: 33, PageDown: 34, End: 35, Home: 36, Insert: 45, Delete: 46 },
  ...{ ArrowLeft: 37, ArrowUp: 38, ArrowRight: 39, ArrowDown: 40 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, 112 + index])),
}
const KEY_SPELLINGS = new Map([
  ...Object.keys(NAMED_KEYS).map((name) => [name.toLowerCase().replace('arrow', ''), name] as const),
  ...Object.entries({ return: 'Enter', esc: 'Escape', ' ': 'Space' }),
])

/** At the very point: a whole pixel beside it may lie outside a small element. */
function mouse(call: ViewCall, type: MouseInput['type'], { x, y }: Point, details?: Partial<MouseInput>) {
  return call.send('Input.dispatchMouseEvent', { type, x: Math.max(0, x), y: Math.max(0, y), ...details })
}

export const sendMouseMove = (call: ViewCall, to: Point) => mouse(call, 'mouseMoved', to)

/** All at once: a dialog that the press opens must not leave the button down. */
export const sendMouseClickAt = (call: ViewCall, at: Point, click: Pick<MouseInput, 'button' | 'clickCount'>) =>
  Promise.all([
    sendMouseMove(call, at),
    mouse(call, 'mousePressed', at, click),
    mouse(call, 'mouseReleased', at, click),
  ])

export async function sendMouseDragAt(call: ViewCall, { startX, startY, endX, endY }: DragPoints) {
  const along = (share: number) => ({ x: startX + (endX - startX) * share, y: startY + (endY - startY) * share })
  await sendMouseMove(call, along(0))
  await mouse(call, 'mousePressed', along(0), { button: 'left', clickCount: 1 })
  for (const share of DRAG_STEPS) await mouse(call, 'mouseMoved', along(share), { button: 'left', buttons: 1 })
  await mouse(call, 'mouseReleased', along(1), { button: 'left', clickCount: 1 })
}

/** A letter is pressed as its capital. */
function describeKey(given: string) {
  const name = KEY_SPELLINGS.get(given.toLowerCase().replace('arrow', ''))
  if (name) {
    const text = { Enter: '\r', Space: ' ' }[name]
    return { key: name === 'Space' ? ' ' : name, code: name, windowsVirtualKeyCode: NAMED_KEYS[name], text }
  }
  if ([...given].length > 1) throw codedError('INVALID_KEY', `无法识别的按键：${given}`)
  const key = given.toUpperCase()
  if (!/^[A-Z\d]$/.test(key)) return { key, text: key }
  return { key, code: (/\d/.test(key) ? 'Digit' : 'Key') + key, windowsVirtualKeyCode: key.charCodeAt(0), text: key }
}

export async function sendKeyPress(call: ViewCall, key: string, held: Modifier[]) {
  const { text, ...fields } = describeKey(key)
  const modifiers = held.reduce((bits, name) => bits | MODIFIER_BITS[name], 0)
  const types = !held.includes('control') && !held.includes('meta')
  await Promise.all([
    call.send('Input.dispatchKeyEvent', { type: 'keyDown', ...fields, modifiers, text: types ? text : undefined }),
    call.send('Input.dispatchKeyEvent', { type: 'keyUp', ...fields, modifiers }),
  ])
}
