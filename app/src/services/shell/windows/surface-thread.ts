// The thread of a floating window: puts its pictures on the screen, and tells what the pointer does on it.
import type { Picture, PointerNews } from '../floating/floating.ts'
import type { Rect, Size } from '../shell.ts'
import { bindLibrary, bitmapHeader } from './native.ts'
import { runWindow, tellMainThread, type WindowBehaviour } from './own-window.ts'
import { loadWindows, SW, setExtendedStyle, WM, WS_EX } from './user32.ts'

export type SurfaceOrder =
  | { kind: 'place'; bounds: Rect }
  | { kind: 'show' }
  | { kind: 'paint'; picture: Picture }
  | { kind: 'click-through'; pass: boolean }
  | { kind: 'cursor'; cursor: string }

export type SurfaceNews = PointerNews | 'displays-changed'

const HWND_TOPMOST = -1
const SWP_NOACTIVATE = 0x10
const MA_NOACTIVATE = 3
const SPI_SETWORKAREA = 0x2f
const ULW_ALPHA = 2
/** BLENDFUNCTION: each pixel by its own alpha. */
const BLEND = Uint8Array.of(0, 0, 255, 1)
/** The left and the right button have the bits that they have in a page. */
const BUTTONS = 3
/** Where a pixel is quite empty a click always falls through, and the pet is mostly the gaps between its dots. */
const FAINTEST = 0x01000000
const ARROW = 32512
const CURSORS: Record<string, number> = { grab: 32649, grabbing: 32646 }
const POINTER_EVENTS: Record<number, Pick<PointerNews, 'type' | 'button'>> = {
  [WM.MOUSEMOVE]: { type: 'mousemove', button: 0 },
  [WM.LBUTTONDOWN]: { type: 'mousedown', button: 0 },
  [WM.LBUTTONDBLCLK]: { type: 'mousedown', button: 0 },
  [WM.LBUTTONUP]: { type: 'mouseup', button: 0 },
  [WM.RBUTTONDOWN]: { type: 'mousedown', button: 2 },
  [WM.RBUTTONDBLCLK]: { type: 'mousedown', button: 2 },
  [WM.RBUTTONUP]: { type: 'mouseup', button: 2 },
}

type LayeredSource = [size: Int32Array, from: number, corner: Int32Array, colour: 0, blend: Uint8Array, flags: number]

const user32 = bindLibrary<{
  UpdateLayeredWindow(window: number, screen: 0, place: null, ...source: LayeredSource): number
  GetMessagePos(): number
  SetCapture(window: number): number
  ReleaseCapture(): number
  LoadCursorW(module: 0, id: number): number
  SetCursor(cursor: number): number
}>('user32.dll', {
  UpdateLayeredWindow: 'int $(intptr_t, intptr_t, void*, void*, intptr_t, void*, uint32, void*, uint32)',
  GetMessagePos: 'int32 $()',
  SetCapture: 'intptr_t $(intptr_t)',
  ReleaseCapture: 'int $()',
  LoadCursorW: 'intptr_t $(intptr_t, intptr_t)',
  SetCursor: 'intptr_t $(intptr_t)',
})
const gdi32 = bindLibrary<{
  CreateCompatibleDC(context: 0): number
  CreateDIBSection(context: 0, header: Int32Array, usage: 0, bits: BigUint64Array, file: 0, offset: 0): number
  SetBitmapBits(bitmap: number, bytes: number, pixels: Uint32Array): number
  SelectObject(context: number, object: number): number
  DeleteObject(object: number): number
  DeleteDC(context: number): number
}>('gdi32.dll', {
  CreateCompatibleDC: 'intptr_t $(intptr_t)',
  CreateDIBSection: 'intptr_t $(intptr_t, void*, uint32, void*, intptr_t, uint32)',
  SetBitmapBits: 'int $(intptr_t, uint32, void*)',
  SelectObject: 'intptr_t $(intptr_t, intptr_t)',
  DeleteObject: 'int $(intptr_t)',
  DeleteDC: 'int $(intptr_t)',
})
const tell = tellMainThread<SurfaceNews>

/** A picture may reach beyond the window on any side. */
function wholeWindow({ width, height }: Size, { pixels, ...part }: Picture): Uint32Array {
  const whole = new Uint32Array(width * height)
  const [left, right] = [Math.max(part.x, 0), Math.min(part.x + part.width, width)]
  for (let y = Math.max(part.y, 0); left < right && y < Math.min(part.y + part.height, height); y++) {
    const rowStart = (y - part.y) * part.width - part.x
    whole.set(pixels.subarray(rowStart + left, rowStart + right), y * width + left)
  }
  return whole
}

function paint(window: number, size: Size, pixels: Uint32Array) {
  const context = gdi32.CreateCompatibleDC(0)
  const bitmap = gdi32.CreateDIBSection(0, bitmapHeader(size), 0, new BigUint64Array(1), 0, 0)
  gdi32.SetBitmapBits(bitmap, pixels.byteLength, pixels)
  gdi32.SelectObject(context, bitmap)
  const extent = Int32Array.of(size.width, size.height)
  user32.UpdateLayeredWindow(window, 0, null, extent, context, new Int32Array(2), 0, BLEND, ULW_ALPHA)
  gdi32.DeleteDC(context)
  gdi32.DeleteObject(bitmap)
}

function behave(window: number): WindowBehaviour<SurfaceOrder> {
  let bounds: Rect = { x: 0, y: 0, width: 0, height: 0 }
  let cursor = ARROW
  let takesClicks = false
  const withGround = (pixels: Uint32Array) => (takesClicks ? pixels.map((pixel) => pixel || FAINTEST) : pixels)
  const showCursor = () => user32.SetCursor(user32.LoadCursorW(0, cursor))

  function tellPointer(event: Pick<PointerNews, 'type' | 'button'>, buttons: number) {
    // A drag goes on where the pointer outruns the window.
    if (event.type === 'mousedown') user32.SetCapture(window)
    if (event.type === 'mouseup' && !buttons) user32.ReleaseCapture()
    const place = user32.GetMessagePos()
    tell({ ...event, buttons, x: (place << 16) >> 16, y: place >> 16 })
  }

  return {
    onOrder(order) {
      switch (order.kind) {
        case 'place':
          bounds = order.bounds
          return loadWindows().SetWindowPos(
            window,
            HWND_TOPMOST,
            bounds.x,
            bounds.y,
            bounds.width,
            bounds.height,
            SWP_NOACTIVATE,
          )
        case 'show':
          return loadWindows().ShowWindowAsync(window, SW.SHOWNOACTIVATE)
        case 'paint':
          return paint(window, bounds, withGround(wholeWindow(bounds, order.picture)))
        case 'click-through':
          takesClicks = !order.pass
          return setExtendedStyle(window, WS_EX.TRANSPARENT, order.pass)
        case 'cursor':
          cursor = CURSORS[order.cursor] ?? ARROW
          return showCursor()
      }
    },
    onMessage(message, wParam) {
      const event = POINTER_EVENTS[message]
      if (event) tellPointer(event, wParam & BUTTONS)
      const workAreaChanged = message === WM.SETTINGCHANGE && wParam === SPI_SETWORKAREA
      if (workAreaChanged || message === WM.DISPLAYCHANGE || message === WM.DPICHANGED) tell('displays-changed')
      if (message === WM.MOUSEACTIVATE) return MA_NOACTIVATE
      if (message !== WM.SETCURSOR) return undefined
      showCursor()
      return 1
    },
  }
}

runWindow(WS_EX.LAYERED | WS_EX.TRANSPARENT | WS_EX.TOPMOST | WS_EX.TOOLWINDOW | WS_EX.NOACTIVATE, behave)
