// The command line of one mouse or keyboard action on a host. Whatever comes from the call is one quoted word in it.
import { clampCount } from '../../../foundation/base/clamp.ts'
import { textOf } from '../../../foundation/base/unknown-value.ts'
import { shellQuoteSingle as quote } from '../../../foundation/workspace/remote-path.ts'
import { actionMeta, CLICK_ACTIONS } from '../actions.ts'
import { type ComputerParams, clicksOf, computerError, DEFAULT_SCROLL_NOTCHES } from '../call.ts'
import type { Point } from '../coordinates.ts'
import { modifierNamesOf, splitKeyCombo, unknownModifierError } from '../keys.ts'
import { displayPrefix } from './capture-command.ts'
import type { RemoteScreenCaps } from './probe.ts'
import { withKeysFor } from './typed-characters.ts'

/**
 * The sender also uses this to work out how much longer a typing command may run.
 */
export const TYPING_DELAY_MS = 12
const MAX_NOTCHES = 10

/**
 * The first column holds the accepted names, separated by spaces. Without a third column cliclick
 * gets the name as the call gave it. Modifiers must be found in this table, while other keys may
 * be missing from it.
 */
const KEY_ROWS: [names: string, xdotool: string, cliclick?: string][] = [
  ['enter return', 'Return', 'return'],
  ['esc escape', 'Escape', 'esc'],
  ['tab', 'Tab', 'tab'],
  ['space', 'space', 'space'],
  ['backspace', 'BackSpace', 'delete'],
  ['delete', 'Delete', 'fwd-delete'],
  ['del', 'Delete'],
  ['insert', 'Insert'],
  ['home', 'Home', 'home'],
  ['end', 'End', 'end'],
  ['pageup', 'Prior', 'page-up'],
  ['pagedown', 'Next', 'page-down'],
  ['up', 'Up', 'arrow-up'],
  ['down', 'Down', 'arrow-down'],
  ['left', 'Left', 'arrow-left'],
  ['right', 'Right', 'arrow-right'],
  ['win cmd command super meta', 'super', 'cmd'],
  ['ctrl control', 'ctrl', 'ctrl'],
  ['alt option', 'alt', 'alt'],
  ['shift', 'shift', 'shift'],
]
const rowOf = (name: string) => KEY_ROWS.find(([names]) => names.split(' ').includes(name.toLowerCase()))
/**
 * A name outside the table goes on unchanged, but for function keys: `f5` becomes `F5`, while a
 * plain `f` stays as it is.
 */
const xdotoolKey = (name: string) => rowOf(name)?.[1] ?? name.replace(/^f(?=\d+$)/, 'F')
const cliclickKey = (name: string) => rowOf(name)?.[2] ?? name

/** In the place of a key xdotool takes these words for its next command, quoted or not. */
const XDOTOOL_COMMAND = /^(behave|click|exec|get|help|key|mouse|search|selectwindow|set_|sleep|type|version|window)/i

/** A call with its points on the host. */
interface Input {
  action: string
  at?: Point
  to?: Point
  /** 1 left, 2 middle, 3 right. */
  button: number
  clicks: number
  modifiers: string[]
  text: string
  keys: string[]
  params: ComputerParams
}

type Words = (string | number)[]

const unsupported = (what: string, tool: string) =>
  computerError(
    'REMOTE_SCREEN_ACTION_UNSUPPORTED',
    `远端屏幕通道暂不支持「${what}」（当前注入工具：${tool}）`,
    '改用 action=screenshot 看画面后手动告知用户，或在本机用 target=local；不要原样重试同一动作。',
  )

/**
 * All steps become one chained xdotool command, and null means that the action is not supported.
 * Ctrl and a left click at (10, 20) give `keydown 'ctrl' mousemove 10 20 click --repeat 1 1 keyup
 * 'ctrl'`.
 */
function xdotoolWords({ action, at, to, button, clicks, modifiers, text, keys, params }: Input): Words | null {
  // Without a point there are no words at all, so the action happens where the pointer already is.
  const moveTo = (point?: Point) => (point ? ['mousemove', point.x, point.y] : [])
  const held = modifiers.map((name) => quote(xdotoolKey(name)))
  const holding = (...words: Words) =>
    held.length ? ['keydown', ...held, ...words, 'keyup', ...held.toReversed()] : words
  if (CLICK_ACTIONS.has(action)) return holding(...moveTo(at), 'click', '--repeat', clicks, button)
  switch (action) {
    case 'move':
      return moveTo(at)
    case 'drag':
      return holding(...moveTo(at), 'mousedown', button, ...moveTo(to), 'mouseup', button)
    case 'scroll': {
      // X has no scroll command: the wheel is button 4 for up and button 5 for down, one click to
      // a notch. A direction other than `up` scrolls down.
      const notches = clampCount(params.amount, 1, MAX_NOTCHES, DEFAULT_SCROLL_NOTCHES)
      return [...moveTo(at), 'click', '--repeat', notches, /^up$/i.test(textOf(params.direction)) ? 4 : 5]
    }
    case 'type':
      // `--` ends the options, so a text that begins with a dash is still typed.
      return ['type', '--delay', TYPING_DELAY_MS, '--', quote(text)]
    case 'key': {
      // In Ctrl+A the letter names its key. For a capital one xdotool would press Shift too.
      const keyOf = (name: string) => (keys.length > 1 && name.length === 1 ? name.toLowerCase() : xdotoolKey(name))
      const combination = keys.map(keyOf).join('+')
      // The pattern is tied to the start of the joined combination. `sleep` on its own is refused,
      // while `ctrl+s` passes, since it begins with none of those words.
      if (XDOTOOL_COMMAND.test(combination)) throw unsupported(`按键 ${combination}`, 'xdotool')
      return ['key', '--', quote(combination)]
    }
    default:
      return null
  }
}

/**
 * Typing may need several commands around xdotool, and those read `$DISPLAY` themselves. So it is
 * exported for the whole line, where the other actions only set it in front of the one command.
 */
function xdotool(input: Input, caps: RemoteScreenCaps): Words | null {
  const words = xdotoolWords(input)
  if (input.action !== 'type') return words && [`${displayPrefix(caps)}xdotool`, ...words]
  // It reads the text in the login's character set, and a login over SSH often has none.
  const setting = `export LC_ALL=C.UTF-8 ${displayPrefix(caps)};`
  return words && [setting, withKeysFor(input.text, ['xdotool', ...words].join(' '))]
}

/** It leaves such characters out without a word. */
const foreignTextError = () =>
  computerError('REMOTE_SCREEN_ACTION_UNSUPPORTED', '远端的 ydotool 打不出中文等非 ASCII 字符，这段文本没有输入')

/**
 * Knows moves, clicks and ASCII text. Drags, scrolls and keys give null, which the caller turns
 * into an error.
 */
function ydotool({ action, at, button, clicks, text }: Input): Words | null {
  const move = at && `ydotool mousemove -a ${at.x} ${at.y}`
  if (move && action === 'move') return [move]
  if (action === 'type') {
    if (/\P{ASCII}/u.test(text)) throw foreignTextError()
    return ['ydotool type --', quote(text)]
  }
  if (!CLICK_ACTIONS.has(action)) return null
  // Buttons are counted left, middle, right here, but ydotool has right before middle, so the last
  // two codes change places: button 2 takes `0xC2` and button 3 takes `0xC1`.
  const code = ['0xC0', '0xC2', '0xC1'][button - 1]
  // With `&&` a failed move stops the clicks, which would otherwise land wherever the pointer was.
  return [...(move ? [move, '&&'] : []), `for i in $(seq ${clicks}); do ydotool click ${code}; done`]
}

/**
 * Each step is one `verb:argument` word of a single cliclick call, and they run from left to
 * right. `.` stands for the current position of the pointer.
 */
function cliclick({ action, at, to, button, clicks, modifiers, text, keys }: Input): Words | null {
  const place = (point?: Point) => (point ? `${point.x},${point.y}` : '.')
  const each = (verb: string, names: string[]) => names.map((name) => quote(`${verb}:${cliclickKey(name)}`))
  const holding = (...words: Words) => ['cliclick', ...each('kd', modifiers), ...words, ...each('ku', modifiers)]
  if (CLICK_ACTIONS.has(action)) {
    if (button === 2) throw unsupported('中键点击', 'cliclick')
    // The click is repeated as a word: two left clicks at (5, 6) are `c:5,6 c:5,6`.
    return holding(...Array<string>(clicks).fill(`${button === 3 ? 'rc' : 'c'}:${place(at)}`))
  }
  switch (action) {
    case 'move':
      return ['cliclick', `m:${place(at)}`]
    case 'drag':
      // Goes to the start, presses there, moves with the button down and lets go at the end point.
      return holding(`m:${place(at)}`, `dd:${place(at)}`, `dm:${place(to)}`, `du:${place(to)}`)
    case 'type':
      return ['cliclick', quote(`t:${text.replace(/[\\\s]/g, '\\$&')}`)]
    case 'key': {
      const held = keys.slice(0, -1)
      // The last key is pressed while those before it are held, then they are let go in reverse.
      // `cmd+tab` becomes `kd:cmd`, `kp:tab`, `ku:cmd`.
      return ['cliclick', ...each('kd', held), ...each('kp', keys.slice(-1)), ...each('ku', held.toReversed())]
    }
    default:
      return null
  }
}

/**
 * The keys are the values that `caps.input` can have, so the probe's answer picks the builder
 * directly.
 */
const TOOLS = { xdotool, ydotool, cliclick }

/**
 * Gives what the error message should name, or an empty string if nothing is missing. A click may
 * come without a point, as it then uses the pointer's place.
 */
function missingArgument({ action, at, to, text, keys }: Input): string {
  if (action === 'move' && !at) return 'coordinate'
  if (action === 'drag' && !(at && to)) return 'coordinate 与 to'
  if (action === 'type' && !text) return 'text'
  return action === 'key' && !keys.length ? 'key' : ''
}

function readInput(params: ComputerParams, toHost: (point: readonly unknown[]) => Point): Input {
  const action = textOf(params.action)
  // Fewer than two numbers count as no point. For a real one `toHost` may throw, so a call with
  // coordinates fails here if there is no picture to measure them on.
  const pointOf = (point?: readonly unknown[]) => (point && point.length >= 2 ? toHost(point) : undefined)
  // A button that belongs to the action wins over the one in the call. A name that is none of the
  // three is not found, and -1 + 1 = 0 is then raised to 1, the left button.
  const button = actionMeta(action)?.button ?? textOf(params.button).toLowerCase()
  const modifiers = modifierNamesOf(params.modifiers)
  // Checked here because the key lookups hand an unknown name on to the tool unchanged.
  const unknown = modifiers.find((name) => !rowOf(name))
  if (unknown) throw unknownModifierError(unknown)
  return {
    action,
    at: pointOf(params.coordinate),
    to: pointOf(params.to),
    button: Math.max(1, ['left', 'middle', 'right'].indexOf(button) + 1),
    clicks: clicksOf(params),
    modifiers,
    text: textOf(params.text),
    keys: splitKeyCombo(params.key),
    params,
  }
}

/**
 * Only builds the line and runs nothing, so it also serves to check a call beforehand. It throws
 * if the host has no input tool, an argument is missing, or the tool can't do the action.
 */
export function buildInputCommand(
  caps: RemoteScreenCaps,
  params: ComputerParams,
  toHost: (point: readonly unknown[]) => Point,
): string {
  if (!caps.input)
    throw computerError(
      'REMOTE_SCREEN_INPUT_UNAVAILABLE',
      '远端没有可用的键鼠注入工具（只能截图）',
      '装 xdotool（X11）/ ydotool（Wayland）/ cliclick（macOS）后重试；现在仍可用 action=screenshot 看画面。',
    )
  const input = readInput(params, toHost)
  const missing = missingArgument(input)
  if (missing) throw computerError('MISSING_ARG', `${input.action} 需要 ${missing}`)
  const words = TOOLS[caps.input](input, caps)
  if (!words) throw unsupported(input.action, caps.input)
  return words.join(' ')
}
