// Carries out one action on this computer, and lists its windows as the model sees them.
import { setTimeout as sleep } from 'node:timers/promises'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { getStopOfCall } from '../../foundation/core-client/run-cancel.ts'
import { AGENT_LIMITS_DEFAULTS as limits } from '../../foundation/settings/agent-limits-schema.ts'
import type { Rect } from '../shell/shell.ts'
import { actionMeta } from './actions.ts'
import { type ComputerCall, clicksOf, computerError, DEFAULT_SCROLL_NOTCHES } from './call.ts'
import { type ComputerView, holdsPoint, physicalRectToViewRect, viewPointToScreenPhysical } from './coordinates.ts'
import { parseKeyCombo } from './keys.ts'
import type { Win32Input } from './win32/input.ts'
import type { Win32Windows } from './win32/windows.ts'

/**
 * Maps one action to calls on the hands that it is given. Points are converted from the view to
 * physical pixels first; then the cursor is moved and given a moment to arrive before a button or
 * the wheel follows. An action that the switch doesn't name is carried out as a click, so the
 * caller must have checked the name and dealt with the looking actions before.
 */
const AFTER_MOVE_MS = 40
const BETWEEN_CLICKS_MS = 80

export type Hands = Win32Input & Win32Windows

/** What an action has to say beside the picture. */
export interface Performed {
  typed?: number
  note?: string
}

function pause(ms: unknown) {
  const { computerWaitMinMs: min, computerWaitMaxMs: max } = limits
  // Negated so that NaN, from a missing or unreadable value, is refused along with zero and
  // negative numbers.
  if (!(Number(ms) > 0)) throw computerError('INVALID_ACTION', `wait 需要 ms（${min}–${max}）`)
  return sleep(clampNumber(ms, min, max, max))
}

/** Only a listed window: a handle that was made up or planted in a page reaches nothing. */
async function activate(hands: Hands, handle: unknown): Promise<Performed> {
  // The list is taken anew, so a window closed since the model saw it isn't found. Number lets a
  // handle given as a string match as well.
  const window = hands.listWindows(limits.computerWindowListMax).find((row) => row.handle === Number(handle))
  if (!window)
    throw computerError(
      'INVALID_WINDOW',
      `窗口句柄 ${JSON.stringify(handle)} 不在当前窗口清单里（可能已关闭，或不是从 list_windows 拿到的）`,
      '先 action=list_windows 重新取清单，再用它返回的 handle。',
    )
  await hands.activateWindow(window.handle)
  return { note: `已切到「${window.title}」。` }
}

export async function perform(hands: Hands, call: ComputerCall, view: ComputerView): Promise<Performed> {
  const { action, coordinate, modifiers } = call
  // The button fixed by the action wins: right_click stays right even if the call says left. An
  // empty button falls back to left.
  const button = actionMeta(action)?.button ?? (call.button || 'left')
  // Means something only when there is a coordinate, which is why locate and click test for one
  // before they use it.
  const start = viewPointToScreenPhysical(view, coordinate ?? [])

  /** Without a coordinate the cursor stays where it is. */
  async function locate() {
    if (!coordinate) return
    hands.moveMouseToPhysical(start)
    await sleep(AFTER_MOVE_MS)
  }

  async function click() {
    await locate()
    const press = () => hands.clickMouseButton(button, coordinate && start)
    press()
    // Three clicks are one press above and two rounds here. The stop is checked after the pause,
    // so no further press follows a cancel. The count must be a whole number of at least 1, or the
    // loop would never meet zero.
    for (let more = clicksOf(call) - 1; more; more--) {
      await sleep(BETWEEN_CLICKS_MS)
      getStopOfCall()?.throwIfAborted()
      press()
    }
  }

  switch (action) {
    case 'activate_window':
      return activate(hands, call.handle)
    case 'type':
      return { typed: await hands.typeText(textOf(call.text)) }
    case 'key':
      hands.pressKeyCombo(parseKeyCombo(call.key))
      break
    case 'wait':
      await pause(call.ms)
      break
    case 'move':
      await locate()
      break
    case 'drag':
      await locate()
      // The cursor is already at the start here, so the modifiers cover only the drag; for clicks
      // the move runs within them too.
      await hands.withModifiers(modifiers, () =>
        hands.dragMouse(start, viewPointToScreenPhysical(view, call.to), button),
      )
      break
    case 'scroll':
      await locate()
      // Any direction but "up" scrolls down, and a missing, zero or unreadable amount becomes 3
      // notches.
      hands.scrollWheel(call.direction === 'up' ? 'up' : 'down', Number(call.amount) || DEFAULT_SCROLL_NOTCHES)
      break
    default:
      await hands.withModifiers(modifiers, click)
  }
  return {}
}

const centreOf = ({ x, y, width, height }: Rect) => ({ x: x + width / 2, y: y + height / 2 })

export function describeWindows(hands: Hands, displays: readonly Rect[], view: ComputerView) {
  const max = limits.computerWindowListMax
  // A window belongs to the display that holds its centre: with x=1000 and a width of 1920 the
  // centre is at 1960, beyond a first display 1920 wide. The index is -1 when it has no rect or
  // its centre is on no display.
  const windows = hands.listWindows(max).map(({ rect, ...row }) => ({
    ...row,
    display: rect ? displays.findIndex((display) => holdsPoint(display, centreOf(rect))) : -1,
    rect: rect && physicalRectToViewRect(view, rect),
  }))
  const note = [
    '窗口按 z 序（最上层在前）；rect 与你当前截图的像素同一套口径，可直接用于 click。',
    '切换窗口用 action=activate_window + handle（比点任务栏稳）。',
    windows.some(({ rect }) => !rect) ? 'rect 为 null 的是最小化窗口（没有位置），要操作它先 activate_window。' : '',
    windows.length >= max ? `已截断到前 ${max} 个窗口。` : '',
  ].join('')
  // The active window may lie beyond the cut of the list, so its title is then asked for directly.
  const activeWindow = windows.find(({ active }) => active)?.title ?? hands.foregroundWindowTitle()
  return { ok: true as const, action: 'list_windows', count: windows.length, activeWindow, windows, note }
}
