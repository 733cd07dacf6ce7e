// The screen through GDI.
import type { Monitor, SystemScreen } from '../screen.ts'
import type { Rect } from '../shell.ts'
import { bindLibrary, bitmapHeader, lazily, loadKoffi, rectOf, usePhysicalPixels } from './native.ts'

const MONITORINFOF_PRIMARY = 1
/** SRCCOPY with CAPTUREBLT, which takes menus and other layered windows too. */
const COPY_ALL = 0x00cc0020 | 0x40000000

interface User32 {
  EnumDisplayMonitors(context: 0, clip: null, visit: (monitor: number) => number, data: 0): number
  GetMonitorInfoW(monitor: number, info: Int32Array): number
  GetDC(window: 0): number
  ReleaseDC(window: 0, context: number): number
}

interface Gdi32 {
  CreateCompatibleDC(context: number): number
  CreateCompatibleBitmap(context: number, width: number, height: number): number
  SelectObject(context: number, object: number): number
  BitBlt(
    to: number,
    x: 0,
    y: 0,
    width: number,
    height: number,
    from: number,
    ...source: [number, number, number]
  ): number
  GetDIBits(context: number, bitmap: number, first: 0, rows: number, to: Uint8Array, info: Int32Array, usage: 0): number
  DeleteObject(object: number): number
  DeleteDC(context: number): number
}

const libraries = lazily(() => {
  usePhysicalPixels()
  loadKoffi().proto('int __stdcall VisitMonitor(intptr_t, intptr_t, void*, intptr_t)')
  return {
    user32: bindLibrary<User32>('user32.dll', {
      EnumDisplayMonitors: 'int $(intptr_t, void*, VisitMonitor*, intptr_t)',
      GetMonitorInfoW: 'int $(intptr_t, void*)',
      GetDC: 'intptr_t $(intptr_t)',
      ReleaseDC: 'int $(intptr_t, intptr_t)',
    }),
    gdi32: bindLibrary<Gdi32>('gdi32.dll', {
      CreateCompatibleDC: 'intptr_t $(intptr_t)',
      CreateCompatibleBitmap: 'intptr_t $(intptr_t, int, int)',
      SelectObject: 'intptr_t $(intptr_t, intptr_t)',
      BitBlt: 'int $(intptr_t, int, int, int, int, intptr_t, int, int, uint32)',
      GetDIBits: 'int $(intptr_t, intptr_t, uint32, uint32, void*, void*, uint32)',
      DeleteObject: 'int $(intptr_t)',
      DeleteDC: 'int $(intptr_t)',
    }),
  }
})

async function monitors(): Promise<Monitor[]> {
  const { user32 } = libraries()
  const handles: number[] = []
  user32.EnumDisplayMonitors(0, null, (monitor) => handles.push(monitor), 0)
  return handles.flatMap((monitor) => {
    // MONITORINFO: its size, the monitor's rectangle, the work area, flags.
    const info = new Int32Array(10)
    info[0] = info.byteLength
    if (!user32.GetMonitorInfoW(monitor, info)) return []
    return { ...rectOf(info.subarray(1)), primary: Boolean((info[9] ?? 0) & MONITORINFOF_PRIMARY) }
  })
}

async function grab({ x, y, width, height }: Rect): Promise<Uint8Array> {
  const { user32, gdi32 } = libraries()
  const screen = user32.GetDC(0)
  const memory = gdi32.CreateCompatibleDC(screen)
  const bitmap = gdi32.CreateCompatibleBitmap(screen, width, height)
  try {
    const former = gdi32.SelectObject(memory, bitmap)
    const copied = gdi32.BitBlt(memory, 0, 0, width, height, screen, x, y, COPY_ALL)
    gdi32.SelectObject(memory, former) // a bitmap can't be read while it is selected
    const pixels = new Uint8Array(width * height * 4)
    if (!copied || gdi32.GetDIBits(memory, bitmap, 0, height, pixels, bitmapHeader({ width, height }), 0) !== height)
      throw new Error('系统没有给出画面（屏幕可能已锁定）')
    return pixels
  } finally {
    gdi32.DeleteObject(bitmap)
    gdi32.DeleteDC(memory)
    user32.ReleaseDC(0, screen)
  }
}

export const WINDOWS_SCREEN: SystemScreen = { monitors, grab }
