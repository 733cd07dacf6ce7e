// A browser's window under X11: without decorations, and hidden, shown and moved by ourselves.

import { setTimeout as sleep } from 'node:timers/promises'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { WINDOW_CLASS } from '../browser/profile.ts'
import type { ScreenInfo } from '../browser/protocol.ts'
import type { Frame, FrameOptions } from '../frame.ts'
import type { TakeFrame } from '../platform.ts'
import type { Size } from '../shell.ts'
import type { Edges, Grasp } from '../wire.ts'
import { type AtomName, type Display, EVENTS, type Rect } from './display.ts'

const FIND_WAIT_MS = 3000
const DRAG_POLL_MS = 10
/** A shorter way is a click. */
const DRAG_THRESHOLD = 4

// Of the window manager's conventions.
const NO_DECORATIONS = [2, 0, 0, 0, 0]
/**
 * Flags that say which fields of the size hints are valid; together they give 17.
 */
const HAS_POSITION = 1
const HAS_MIN_SIZE = 16
const ICONIC = 3
const BY_THE_USER = 2
/**
 * The property is a 32-bit number, so 0 is invisible, 1 gives 0xffffffff and 0.5 gives 2147483648.
 */
const OPAQUE = 0xffffffff

/** The window is recognised as it is made, mostly before it is seen. */
export function expectX11Window(
  display: Display,
  isBrowser: (pid: number) => Promise<boolean>,
  options: FrameOptions,
  life: AbortSignal,
): TakeFrame {
  // All windows that are being listened to, so that they can be let go later. As a set it also
  // absorbs windows that were reported twice.
  const candidates = new Set<number>()
  const firstMap = Promise.withResolvers<void>()
  let ours: number | undefined

  // Runs again at each event of a candidate, because a new window gets its properties only after
  // it is made. Until they are there it simply does not fit.
  async function examine(window: number) {
    const [[owner], [type], names] = await Promise.all([
      display.read(window, '_NET_WM_PID'),
      display.read(window, '_NET_WM_WINDOW_TYPE'),
      display.readBytes(window, 'WM_CLASS'),
    ])
    // The browser also has unseen windows of the same class.
    const fits = type === display.atoms._NET_WM_WINDOW_TYPE_NORMAL && names.includes(WINDOW_CLASS)
    // The process is asked about last, when the cheaper tests have passed. `ours` is tested after
    // that wait, since several examinations can overlap and only the first to get here may claim a
    // window.
    if (fits && owner && (await isBrowser(owner)) && !ours) {
      ours = window
      display.write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS)
      setOpacity(display, window, 0) // until it stands in its place and shows our page
    }
    // Asked of the server rather than taken from an event, as the window may have been mapped
    // before anyone listened.
    if (window === ours && (await display.isMapped(window))) firstMap.resolve()
  }

  function consider(window: number) {
    candidates.add(window)
    // Selected before the first look, so a property that is set during it brings another
    // examination.
    display.select(window, EVENTS.properties | EVENTS.structure)
    void examine(window)
  }

  const stopLooking = display.onEvent(({ name, wid, overrideRedirect }) => {
    // Windows with this flag, such as menus and tooltips, bypass the window manager and can't be
    // the one sought.
    if (name === 'CreateNotify' && !overrideRedirect) consider(wid)
    else if (ours ? wid === ours : candidates.has(wid)) void examine(wid)
  })
  life.addEventListener('abort', stopLooking)
  // Events first, then the list: a window made in between is found by one of the two, and being
  // found by both does no harm.
  display.select(display.root, EVENTS.children)
  void display.topWindows().then((windows) => windows.forEach(consider)) // the browser may have been quicker

  return async (screen) => {
    // The result is not looked at. What counts afterwards is whether a window has been recognised,
    // even if it is not mapped yet.
    await withTimeout(firstMap.promise, FIND_WAIT_MS, { mode: 'null' })
    stopLooking()
    // Our window keeps its mask, on which the frame's own listener relies. The root's mask is
    // cleared here, before the frame selects what it needs there.
    for (const window of [display.root, ...candidates]) if (window !== ours) display.select(window, 0)
    return ours ? createX11Frame(display, ours, screen, options, life) : null
  }
}

function setOpacity(display: Display, window: number, opacity: number) {
  display.write(window, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [Math.round(opacity * OPAQUE)])
}

async function createX11Frame(
  display: Display,
  window: number,
  screen: ScreenInfo | undefined,
  options: FrameOptions,
  life: AbortSignal,
): Promise<Frame> {
  const { atoms } = display
  const MAXIMISED = [atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT]
  const firstBounds = await display.boundsOf(window)
  // In device pixels. Without screen data the window's first bounds serve as the area, so it is
  // not moved or made larger.
  const area = screen ? workAreaOf(screen) : firstBounds
  const scale = screen?.devicePixelRatio ?? 1
  // The options are in CSS pixels: 800 by 600 at a scale of 1.5 becomes 1200 by 900, or 1200 by
  // 860 in an area only 860 high.
  const minSize = fitted({ width: options.minSize.width * scale, height: options.minSize.height * scale }, area)
  // Eighteen words, as the property has: the flags, four unused ones, the least width and height,
  // and eleven zeros.
  const sizeHints = [HAS_POSITION | HAS_MIN_SIZE, 0, 0, 0, 0, minSize.width, minSize.height, ...Array(11).fill(0)]
  /** Where it stands when it is not maximised. */
  let normalBounds = centred(fitted(atLeast(firstBounds, minSize), area), area)
  let hidden = !options.shown
  let maximised = false
  let dragging = false

  /** The browser writes both again whenever it likes. */
  async function keep(name: AtomName, type: AtomName, values: number[]) {
    // Written only when it differs. Each write is itself reported as a property change and leads
    // back here, so without the comparison it would go round without end.
    if (String(await display.read(window, name)) !== String(values)) display.write(window, name, type, values)
  }
  const keepHints = () =>
    Promise.all([
      keep('_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', NO_DECORATIONS),
      keep('WM_NORMAL_HINTS', 'WM_SIZE_HINTS', sizeHints),
    ])

  async function readState() {
    const states = await display.read(window, '_NET_WM_STATE')
    // Tested after the wait, for the window may have been hidden meanwhile. `maximised` thus keeps
    // its last value, which `show` needs.
    if (hidden || life.aborted) return // the window manager forgets a hidden window's state
    // Both directions must be set; a window that fills only the height is not maximised.
    maximised = MAXIMISED.every((state) => states.includes(state))
    options.onChange({ shown: true, minimised: states.includes(atoms._NET_WM_STATE_HIDDEN), maximised })
  }

  /** Without a window manager nothing is known of it. */
  async function readFocus() {
    // If the property is missing, the window itself is taken as active. A value of 0, for no
    // active window, means that it has no focus.
    const [active = window] = await display.read(display.root, '_NET_ACTIVE_WINDOW')
    if (!life.aborted) options.onChange({ focused: active === window && !hidden })
  }

  function setMaximised(wanted: boolean) {
    // The first value is 1 to add the states and 0 to remove them. `maximised` is left alone until
    // the window manager has changed the property and `readState` sees it.
    display.askWindowManager(window, '_NET_WM_STATE', [Number(wanted), ...MAXIMISED, BY_THE_USER])
  }

  async function noteBounds() {
    const [bounds, states] = await Promise.all([display.boundsOf(window), display.read(window, '_NET_WM_STATE')])
    // The new size may come before the state that explains it.
    const fillsArea = bounds.width >= area.width && bounds.height >= area.height
    // Maximised bounds must not get in here, or there would be no size to go back to. A window as
    // large as the area is left out even while its state still says normal.
    if (!hidden && !fillsArea && !states.some((state) => MAXIMISED.includes(state))) normalBounds = bounds
  }

  function show() {
    if (hidden) {
      // Place and state are set before mapping, because the window manager reads the state when
      // the window appears. While the window is visible they are its business, so then they are
      // not touched.
      display.place(window, normalBounds)
      display.write(window, '_NET_WM_STATE', 'ATOM', maximised ? MAXIMISED : [])
    }
    hidden = false
    display.map(window)
    display.askWindowManager(window, '_NET_ACTIVE_WINDOW', [BY_THE_USER, 0])
  }

  function hide() {
    // Set first, so that answers still on their way do not report the window as shown or focused.
    hidden = true
    display.withdraw(window)
    // Reported from here, as `readState` is silent while the window is hidden.
    options.onChange({ shown: false, minimised: false, focused: false })
  }

  /** Gives it back its size, with the grasped point of its title bar still under the pointer. */
  function unmaximiseUnder(x: number, whole: Rect): Rect {
    setMaximised(false)
    const { width, height } = normalBounds
    // Keeps the pointer's share of the width. Grasped at 960 on a window from 0 to 1920, a normal
    // width of 800 gives 960 - 400 = 560, so the pointer is again at the middle.
    return { x: Math.round(x - ((x - whole.x) * width) / whole.width), y: whole.y, width, height }
  }

  // The window manager can't do this for us: the browser holds the pointer from the press to the release.
  async function followPointer({ x, y, edges }: Grasp) {
    let bounds = await display.boundsOf(window)
    // The grasp is relative to the window, while the pointer is reported in screen coordinates.
    const start = { x: bounds.x + x, y: bounds.y + y }
    let last = start
    // Ends when the left button is up. If the window or the connection goes, a request fails and
    // the loop ends with that error.
    for (let now = await display.pointer(); now.pressed; now = await sleep(DRAG_POLL_MS).then(display.pointer)) {
      const [dx, dy] = [now.x - start.x, now.y - start.y]
      // While `last` is still the very object `start`, the drag has not begun: an offset of (3, 2)
      // is about 3.6 long and is ignored, (4, 0) begins it. After that only a pointer that stands
      // still is skipped.
      if (last === start ? Math.hypot(dx, dy) < DRAG_THRESHOLD : now.x === last.x && now.y === last.y) continue
      if (last === start && maximised) bounds = unmaximiseUnder(start.x, bounds)
      last = now
      // Computed from the first bounds and the whole way, not from the last step. So a pointer
      // that went past the least size and comes back meets the edge where it left it.
      display.place(window, dragged(bounds, edges, dx, dy, minSize))
    }
  }

  function drag(grasp: Grasp) {
    // A second grasp during a drag is dropped, not queued, so two loops never move the window at
    // once.
    if (dragging) return
    dragging = true
    followPointer(grasp)
      .catch(() => {}) // the window has gone
      .finally(() => {
        dragging = false
      })
  }

  const stopListening = display.onEvent(({ name, wid, atom }) => {
    // The active window is a property of the root, so this test has to come before other windows'
    // events are turned away.
    if (atom === atoms._NET_ACTIVE_WINDOW || (wid === window && name === 'MapNotify')) void readFocus()
    if (wid !== window) return
    if (name === 'DestroyNotify') stopListening()
    if (name === 'ConfigureNotify') noteBounds().catch(() => {}) // it has just gone
    if (name === 'MapNotify' || atom === atoms._NET_WM_STATE) void readState()
    if (atom === atoms._MOTIF_WM_HINTS || atom === atoms.WM_NORMAL_HINTS) void keepHints()
  })
  // Needed for changes of the active window; the mask for our own window was set when it was
  // found.
  display.select(display.root, EVENTS.properties)
  await keepHints()
  display.place(window, normalBounds)
  if (options.shown) await Promise.all([readState(), readFocus()])
  else hide()

  return {
    show,
    hide,
    minimise: () => display.askWindowManager(window, 'WM_CHANGE_STATE', [ICONIC]),
    setMaximised,
    setOpacity: (opacity) => setOpacity(display, window, opacity),
    drag,
  }
}

function workAreaOf({ availLeft, availTop, availWidth, availHeight, devicePixelRatio }: ScreenInfo): Rect {
  // Screen data is in CSS pixels, X11 counts device pixels: 1280 at a ratio of 1.5 is 1920.
  const pixels = (length: number) => Math.round(length * devicePixelRatio)
  return { x: pixels(availLeft), y: pixels(availTop), width: pixels(availWidth), height: pixels(availHeight) }
}

/** Also the least size gives way to a small display: else the composer would lie below its edge. */
function fitted({ width, height }: Size, area: Size): Size {
  // Caps each side by itself, so the proportions can change.
  return { width: Math.round(Math.min(width, area.width)), height: Math.round(Math.min(height, area.height)) }
}

function atLeast({ width, height }: Size, min: Size): Size {
  return { width: Math.max(width, min.width), height: Math.max(height, min.height) }
}

function centred(size: Size, area: Rect): Rect {
  // The shift halves and rounds down, which keeps the place a whole number: 1201 in 1920 leaves
  // 719, so it starts 359 in.
  return { ...size, x: area.x + ((area.width - size.width) >> 1), y: area.y + ((area.height - size.height) >> 1) }
}

function dragged(from: Rect, { left, right, top, bottom }: Edges, dx: number, dy: number, min: Size): Rect {
  // Without an edge it is a move, and the size stays.
  if (!(left || right || top || bottom)) return { ...from, x: from.x + dx, y: from.y + dy }
  // At the left and top the sign is turned round: pulling the left edge by -20 makes the window 20
  // wider.
  const pulled = {
    width: from.width + (right ? dx : 0) - (left ? dx : 0),
    height: from.height + (bottom ? dy : 0) - (top ? dy : 0),
  }
  const { width, height } = atLeast(pulled, min)
  // The place follows from the size after the limit, so the opposite edge stands still. From x 100
  // and width 500, with the left edge pulled by 200 and a least width of 400, x becomes 200 and
  // the right edge stays at 600.
  return { x: from.x + (left ? from.width - width : 0), y: from.y + (top ? from.height - height : 0), width, height }
}
