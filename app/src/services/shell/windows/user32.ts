// The functions of user32 that make windows, and that find and change those of the browser.
import { bindLibrary, lazily, usePhysicalPixels } from './native.ts'

export const WM = {
  NULL: 0,
  CLOSE: 0x10,
  ENDSESSION: 0x16,
  SETTINGCHANGE: 0x1a,
  SETCURSOR: 0x20,
  MOUSEACTIVATE: 0x21,
  DISPLAYCHANGE: 0x7e,
  MOUSEMOVE: 0x200,
  LBUTTONDOWN: 0x201,
  LBUTTONUP: 0x202,
  LBUTTONDBLCLK: 0x203,
  RBUTTONDOWN: 0x204,
  RBUTTONUP: 0x205,
  RBUTTONDBLCLK: 0x206,
  DPICHANGED: 0x2e0,
  /** Our own. */
  ORDERS: 0x8001,
  TRAY: 0x8002,
} as const

export const SW = { HIDE: 0, MAXIMIZE: 3, SHOWNOACTIVATE: 4, SHOW: 5, MINIMIZE: 6, RESTORE: 9 } as const
export const WS_EX = {
  TOPMOST: 8,
  TRANSPARENT: 0x20,
  TOOLWINDOW: 0x80,
  LAYERED: 0x80000,
  NOACTIVATE: 0x8000000,
} as const
export const GWL_EXSTYLE = -20

/** As wide as a pointer. */
type Word = number | bigint
type Place = [x: number, y: number, width: number, height: number]

interface Windows {
  CreateWindowExW(
    extendedStyle: number,
    kind: string,
    title: string,
    style: number,
    ...rest: [...Place, 0, 0, 0, 0]
  ): number
  DestroyWindow(window: number): number
  DefWindowProcW(window: number, message: number, wParam: Word, lParam: Word): Word
  GetMessageW(message: Buffer, window: 0, first: 0, last: 0): number
  DispatchMessageW(message: Buffer): Word
  PostMessageW(window: number, message: number, wParam: number, lParam: number): number
  EndMenu(): number
  FindWindowExW(parent: 0, after: number, kind: string | null, title: string | null): number
  GetWindowThreadProcessId(window: number, pid: Uint32Array): number
  GetWindowLongW(window: number, index: number): number
  SetWindowLongPtrW(window: number, index: number, value: Word): Word
  SetWindowPos(window: number, above: number, ...rest: [...Place, flags: number]): number
  SetLayeredWindowAttributes(window: number, colour: 0, alpha: number, flags: number): number
  ShowWindowAsync(window: number, how: number): number
  IsWindowVisible(window: number): number
  IsIconic(window: number): number
  IsZoomed(window: number): number
  GetForegroundWindow(): number
  SetForegroundWindow(window: number): number
  AllowSetForegroundWindow(pid: number): number
  GetCursorPos(point: Int32Array): number
  GetAsyncKeyState(key: number): number
}

export const loadWindows = lazily(() => {
  usePhysicalPixels()
  return bindLibrary<Windows>('user32.dll', {
    CreateWindowExW:
      'intptr_t $(uint32, str16, str16, uint32, int, int, int, int, intptr_t, intptr_t, intptr_t, intptr_t)',
    DestroyWindow: 'int $(intptr_t)',
    DefWindowProcW: 'intptr_t $(intptr_t, uint32, uintptr_t, intptr_t)',
    GetMessageW: 'int $(void*, intptr_t, uint32, uint32)',
    DispatchMessageW: 'intptr_t $(void*)',
    PostMessageW: 'int $(intptr_t, uint32, uintptr_t, intptr_t)',
    EndMenu: 'int $()',
    FindWindowExW: 'intptr_t $(intptr_t, intptr_t, str16, str16)',
    GetWindowThreadProcessId: 'uint32 $(intptr_t, void*)',
    GetWindowLongW: 'int32 $(intptr_t, int)',
    SetWindowLongPtrW: 'intptr_t $(intptr_t, int, intptr_t)',
    SetWindowPos: 'int $(intptr_t, intptr_t, int, int, int, int, uint32)',
    SetLayeredWindowAttributes: 'int $(intptr_t, uint32, uint8, uint32)',
    ShowWindowAsync: 'int $(intptr_t, int)',
    IsWindowVisible: 'int $(intptr_t)',
    IsIconic: 'int $(intptr_t)',
    IsZoomed: 'int $(intptr_t)',
    GetForegroundWindow: 'intptr_t $()',
    SetForegroundWindow: 'int $(intptr_t)',
    AllowSetForegroundWindow: 'int $(int32)',
    GetCursorPos: 'int $(void*)',
    GetAsyncKeyState: 'int16 $(int)',
  })
})

export function setExtendedStyle(window: number, flag: number, wanted: boolean) {
  const { GetWindowLongW, SetWindowLongPtrW } = loadWindows()
  const style = GetWindowLongW(window, GWL_EXSTYLE)
  SetWindowLongPtrW(window, GWL_EXSTYLE, wanted ? style | flag : style & ~flag)
}

export function cursorPosition() {
  const point = new Int32Array(2)
  loadWindows().GetCursorPos(point)
  const [x = 0, y = 0] = point
  return { x, y }
}

/** Only the program that the user has just started may take the foreground, unless it passes that right on. */
export const yieldForeground = () => void loadWindows().AllowSetForegroundWindow(-1)
