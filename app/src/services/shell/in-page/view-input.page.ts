// Hands the user's pointer and keys on to the embedded view. A field of one pixel takes the keyboard and the input method.

import { MODIFIER_BITS, type MouseInput } from '../browser/view-protocol.ts'
import type { ViewInput } from '../shell.ts'
import { askHost } from './ask-host.page.ts'

/**
 * The index is `MouseEvent.button`: 0, 1 and 2. Further buttons, such as those for back and
 * forward, find no entry and are sent as `none`.
 */
const BUTTONS = ['left', 'middle', 'right'] as const
/** With Ctrl. */
const EDIT_COMMANDS: Record<string, string> = { a: 'selectAll', x: 'cut', y: 'redo', z: 'undo', Z: 'redo' }
/** A character that no key of the layout has, and a key that an input method takes. */
const TEXT_ONLY_KEY_CODES = [0, 229]

const send = (input: ViewInput) => void askHost('viewInput', input)

/**
 * The unary plus makes 0 or 1 of each flag, so the sum holds the bit of every key that is down.
 */
const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent) =>
  +altKey * MODIFIER_BITS.alt +
  +ctrlKey * MODIFIER_BITS.control +
  +metaKey * MODIFIER_BITS.meta +
  +shiftKey * MODIFIER_BITS.shift

export function forwardPointer(frame: HTMLElement, keys: HTMLElement) {
  // The button sent along with moves, so that the view can tell dragging from hovering. It holds
  // one button only: the last one pressed.
  let held: MouseInput['button'] = 'none'

  function sendMouse(type: MouseInput['type'], event: MouseEvent, details: Partial<MouseInput>) {
    // The view counts from its own corner: with the frame's left edge at 120, a click at 300 is
    // sent as x 180.
    const { left, top } = frame.getBoundingClientRect()
    const at = { x: event.clientX - left, y: event.clientY - top }
    // Events made by a script are not passed on, but the position is still returned for placing
    // the field.
    if (event.isTrusted)
      send({ mouse: { type, ...at, buttons: event.buttons, modifiers: modifiersOf(event), ...details } })
    return at
  }

  // A drag that leaves the frame keeps sending its moves and, above all, its release; otherwise
  // the button would stay held in the view.
  frame.onpointerdown = (event) => frame.setPointerCapture(event.pointerId)
  frame.onmousedown = (event) => {
    // The default would take the focus away from the field, which is focused by hand below.
    event.preventDefault()
    held = BUTTONS[event.button] ?? 'none'
    const { x, y } = sendMouse('mousePressed', event, { button: held, clickCount: event.detail })
    // An input method opens its window at the field.
    Object.assign(keys.style, { left: `${x}px`, top: `${y}px` })
    keys.focus({ preventScroll: true })
  }
  frame.onmouseup = (event) => {
    event.preventDefault() // the middle button would paste into the field
    held = 'none'
    sendMouse('mouseReleased', event, { button: BUTTONS[event.button] ?? 'none', clickCount: event.detail })
  }
  frame.onmousemove = frame.onmouseleave = (event) => void sendMouse('mouseMoved', event, { button: held })
  frame.onwheel = (event) => {
    event.preventDefault()
    sendMouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY })
  }
  frame.oncontextmenu = (event) => event.preventDefault()
}

/**
 * AltGr can be reported as Ctrl with Alt; without the exception, characters typed with it would be
 * taken for shortcuts.
 */
const isCommand = (event: KeyboardEvent) => (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')

/** These come back as text or as a paste; the last is the window manager's. */
const staysHere = (event: KeyboardEvent) =>
  event.isComposing ||
  TEXT_ONLY_KEY_CODES.includes(event.keyCode) ||
  event.key === 'Dead' ||
  (isCommand(event) && event.code === 'KeyV') ||
  (event.shiftKey && event.key === 'Insert') ||
  (event.altKey && event.key === 'F4')

function textOfKey(event: KeyboardEvent): string | undefined {
  // A shortcut must not type its letter as well. AltGr is let through, as it does produce
  // characters.
  if (isCommand(event) || (event.altKey && !event.getModifierState('AltGraph'))) return undefined
  if (event.key === 'Enter') return '\r'
  // Counts characters and not UTF-16 units, so one made of two units still passes, while named
  // keys such as `ArrowLeft` give no text.
  return [...event.key].length === 1 ? event.key : undefined
}

function sendKey(event: KeyboardEvent) {
  // A key that stays here keeps its default action, so its text reaches the field and is sent by
  // the paste, input or composition handlers below.
  if (!event.isTrusted || staysHere(event)) return
  event.preventDefault()
  const { key, code, keyCode: windowsVirtualKeyCode, repeat: autoRepeat } = event
  const fields = { key, code, windowsVirtualKeyCode, autoRepeat, modifiers: modifiersOf(event) }
  if (event.type === 'keyup') return send({ key: { type: 'keyUp', ...fields }, copies: false })
  // Upper and lower case differ here: Ctrl+Z arrives as `z` and undoes, with Shift as `Z` and
  // redoes.
  const command = isCommand(event) && EDIT_COMMANDS[key]
  const copies = isCommand(event) && (code === 'KeyC' || code === 'KeyX')
  send({ key: { type: 'keyDown', ...fields, text: textOfKey(event), commands: command ? [command] : [] }, copies })
}

export function forwardKeyboard(keys: HTMLTextAreaElement) {
  let cameFrom: EventTarget | null = null

  function sendText(text: string | null | undefined) {
    // The field is only a passage; what was sent must not pile up in it.
    keys.value = ''
    send({ text: text ?? '' })
  }

  keys.onfocus = (event) => {
    // When the focus comes from nowhere in particular, `relatedTarget` is null and the earlier
    // element is kept for F6 to return to.
    cameFrom = event.relatedTarget ?? cameFrom
  }
  keys.onkeyup = sendKey
  keys.onkeydown = (event) => {
    if (event.key !== 'F6') return sendKey(event)
    keys.blur() // Tab belongs to the page in the view
    if (cameFrom instanceof HTMLElement) cameFrom.focus()
  }
  keys.onpaste = (event) => {
    event.preventDefault()
    const text = event.clipboardData?.getData('text/plain')
    if (text) sendText(text)
  }
  keys.onbeforeinput = (event) => {
    // The input method needs its unfinished text in the field. Meanwhile the composition listeners
    // below send it: each state as `composing`, the end as text.
    if (event.isComposing) return
    event.preventDefault()
    // Deletions carry no data and are dropped here.
    if (event.data) sendText(event.data)
  }
  keys.addEventListener('compositionupdate', ({ data }) => send({ composing: data }))
  keys.addEventListener('compositionend', ({ data }) => sendText(data))
}
