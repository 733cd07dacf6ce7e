// The functions of user32 that move the mouse, press keys and find windows.
import { bindLibrary, lazily, loadKoffi, usePhysicalPixels } from '../../shell/windows/native.ts'

/** Members that are left out are zero. */
export type InputEvent =
  | { type: 0; u: { mi: { dx?: number; dy?: number; mouseData?: number; dwFlags: number } } }
  | { type: 1; u: { ki: { wVk?: number; wScan?: number; dwFlags: number } } }

/**
 * Names must match the table given to `bindLibrary`. Window handles are numbers here, and 0 stands
 * for no window. Typed arrays and buffers are filled in by the call, so the caller must make them
 * large enough.
 */
interface Functions {
  SendInput(count: number, events: InputEvent[], size: number): number
  GetSystemMetrics(index: number): number
  GetPhysicalCursorPos(point: Int32Array): number
  GetForegroundWindow(): number
  GetLastInputInfo(info: Uint32Array): number
  GetWindowTextW(window: number, text: Buffer, units: number): number
  GetDesktopWindow(): number
  GetWindow(window: number, relation: number): number
  IsWindow(window: number): number
  IsWindowVisible(window: number): number
  IsIconic(window: number): number
  GetWindowRect(window: number, rect: Int32Array): number
  GetWindowLongW(window: number, index: number): number
  ShowWindow(window: number, how: number): number
  SetForegroundWindow(window: number): number
}

export interface User32 extends Functions {
  /**
   * Goes with each `SendInput` call, which rejects events when the size is not that of the
   * system's own structure.
   */
  inputSize: number
}

function declareInput(): number {
  const { struct, union, sizeof } = loadKoffi()
  const tail = { dwFlags: 'uint32', time: 'uint32', dwExtraInfo: 'uintptr_t' }
  // Signed, although Windows declares `mouseData` unsigned, because scrolling down passes a
  // negative number.
  const mi = struct({ dx: 'int32', dy: 'int32', mouseData: 'int32', ...tail }) // the largest of the union
  const ki = struct({ wVk: 'uint16', wScan: 'uint16', ...tail })
  // Measured rather than written down, since it depends on the pointer width: 40 bytes in a 64-bit
  // process, where `dwExtraInfo` takes 8 bytes and forces padding, and 28 in a 32-bit one. Naming
  // the struct also registers `INPUT` with Koffi.
  return sizeof(struct('INPUT', { type: 'uint32', u: union({ mi, ki }) }))
}

export const loadUser32 = lazily((): User32 => {
  usePhysicalPixels()
  // Must come before the binding, because the signature of `SendInput` refers to `INPUT` by name.
  const inputSize = declareInput()
  const functions = bindLibrary<Functions>('user32.dll', {
    SendInput: 'uint32 $(uint32, INPUT*, int)',
    GetSystemMetrics: 'int $(int)',
    GetPhysicalCursorPos: 'int $(void*)',
    GetForegroundWindow: 'intptr_t $()',
    GetLastInputInfo: 'int $(void*)',
    GetWindowTextW: 'int $(intptr_t, void*, int)',
    GetDesktopWindow: 'intptr_t $()',
    GetWindow: 'intptr_t $(intptr_t, uint32)',
    IsWindow: 'int $(intptr_t)',
    IsWindowVisible: 'int $(intptr_t)',
    IsIconic: 'int $(intptr_t)',
    GetWindowRect: 'int $(intptr_t, void*)',
    GetWindowLongW: 'int32 $(intptr_t, int)',
    ShowWindow: 'int $(intptr_t, int)',
    SetForegroundWindow: 'int $(intptr_t)',
  })
  return { ...functions, inputSize }
})
