// A floating window under X11: one that the window manager leaves alone, with an alpha channel, and with a shape that
// says where it takes clicks. It has a connection of its own, and ends with it.
import type { Picture, PointerNews, Surface, SurfaceOptions } from '../floating/floating.ts'
import { createPointerWatch } from '../floating/pointer-watch.ts'
import { type DisplayEvent, EVENTS, openDisplay } from './display.ts'
import { type Area, createOverlay } from './x11-overlay.ts'

const COMPOSITOR_POLL_MS = 1000
/** Where the window is cut to its picture, what is fainter is left out. */
const SOLID_ALPHA = 64
const EVERYWHERE: Area[] = [[0, 0, 0x7fff, 0x7fff]]
/** Of the server's cursor font. */
const CURSOR_GLYPHS: Record<string, number> = { grab: 58, grabbing: 52 }
const POINTER_EVENTS: Record<string, PointerNews['type']> = {
  MotionNotify: 'mousemove',
  ButtonPress: 'mousedown',
  ButtonRelease: 'mouseup',
  LeaveNotify: 'mouseleave',
}
/** Higher numbers are the wheel. */
const LAST_BUTTON = 3

function solidAreas({ width, height, pixels, ...corner }: Picture): Area[] {
  const areas: Area[] = []
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      const left = x
      while (x < width && pixels[y * width + x]! >>> 24 >= SOLID_ALPHA) x++
      if (x > left) areas.push([corner.x + left, corner.y + y, x - left, 1])
    }
  return areas
}

export async function openX11Surface({
  title,
  onPointer,
  onDisplaysChanged,
  ...first
}: SurfaceOptions): Promise<Surface> {
  const display = await openDisplay()
  const window = await createOverlay(display, title, first.bounds).catch((error) => {
    display.close()
    throw error
  })
  /** There the pointer is known only over our own windows, so the picture itself must catch it. */
  const onWayland = Boolean(process.env.WAYLAND_DISPLAY)
  let composited = await display.hasCompositor()
  let { bounds } = first
  let clickThrough = true
  let cursor = ''
  let closed = false
  const pointerWatch = createPointerWatch({
    readPointer: display.pointer,
    readWindow: () => ({ bounds, clickThrough }),
    onPointer,
  })

  /** Without a compositor the window is cut to its picture, or it would be a black square. */
  async function followCompositor() {
    const before = composited
    composited = await display.hasCompositor()
    if (composited && !before && !closed) window.shape('outline', EVERYWHERE)
  }

  function takeEvent({ name, atom, rootx: x = 0, rooty: y = 0, keycode = 0, buttons = 0 }: DisplayEvent) {
    if (closed) return
    if (name === 'ConfigureNotify' || atom === display.atoms._NET_WORKAREA) onDisplaysChanged()
    if (atom === display.atoms._NET_CLIENT_LIST_STACKING) window.raise()
    const type = POINTER_EVENTS[name]
    const button = name.startsWith('Button') ? keycode : 1
    if (type && button <= LAST_BUTTON) onPointer({ type, x, y, button: button - 1, buttons: (buttons >> 8) & 7 })
  }

  const compositorPoll = setInterval(followCompositor, COMPOSITOR_POLL_MS)
  display.onEvent(takeEvent)
  display.select(display.root, EVENTS.structure | EVENTS.properties)
  window.shape('input', [])
  if (!composited) window.shape('outline', [])

  return {
    place(wanted) {
      bounds = wanted
      display.place(window.id, bounds)
    },
    show() {
      display.map(window.id)
      if (!onWayland) pointerWatch.start()
    },
    paint(picture) {
      if (!composited) window.shape('outline', solidAreas(picture))
      if (onWayland && clickThrough) window.shape('input', solidAreas(picture))
      window.put(picture)
    },
    setClickThrough(pass) {
      if (pass === clickThrough) return
      clickThrough = pass
      window.shape('input', pass ? [] : EVERYWHERE)
    },
    setCursor(wanted) {
      if (wanted !== cursor) window.setCursor(CURSOR_GLYPHS[wanted])
      cursor = wanted
    },
    close() {
      closed = true
      pointerWatch.stop()
      clearInterval(compositorPoll)
      display.close()
    },
  }
}
