// The displays as the model counts them, and a frame of one. The permission is its callers' business.
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { loadSystemScreen, type Monitor } from '../shell/screen.ts'
import { type CapturedFrame, frameOf } from './frame.ts'

/**
 * Lists the monitors with the primary one first, resolves an index against that list, and turns
 * the raw pixels of one display into a frame. An index is only a position in a freshly made list,
 * so it can mean another monitor once one is plugged in or removed.
 */
export interface ComputerDisplay extends Monitor {
  /** 0 is the primary. */
  index: number
}

export async function listDisplays(): Promise<ComputerDisplay[]> {
  const monitors = await (await loadSystemScreen()).monitors()
  // The sort is stable: if the second of three monitors is primary, they come out as second,
  // first, third.
  return monitors.toSorted((a, b) => Number(b.primary) - Number(a.primary)).map((one, index) => ({ ...one, index }))
}

/** Without an index, the primary. */
export function pickDisplay(displays: readonly ComputerDisplay[], index = 0): ComputerDisplay {
  const { length } = displays
  if (!length) throw codedError('CAPTURE_FAILED', '没有可用的显示器')
  const display = displays[index]
  if (display) return display
  throw codedError(
    'DISPLAY_NOT_FOUND',
    `display=${index} 不存在；当前共 ${length} 块屏幕（0..${length - 1}，0=主屏）`,
    {
      retryable: false,
    },
  )
}

export async function grabDisplay(display: ComputerDisplay): Promise<CapturedFrame> {
  try {
    const pixels = await (await loadSystemScreen()).grab(display)
    // Four bytes a pixel: 1920x1080 must give 8294400. This error too leaves through the catch
    // below, as CAPTURE_FAILED.
    if (pixels.length !== display.width * display.height * 4) throw new Error('返回的是空图，或不是 32 位色')
    return frameOf(pixels, display)
  } catch (cause) {
    throw codedError('CAPTURE_FAILED', `截取屏幕 ${display.index} 失败：${messageOf(cause)}`, { cause })
  }
}
