// A window that lets clicks through hears nothing of the pointer, so its place is asked for.
import type { Rect } from '../shell.ts'
import type { PointerNews } from './floating.ts'

const POLL_MS = { near: 33, far: 100 }

interface Pointer {
  x: number
  y: number
  pressed: boolean
}

export interface PointerWatchDeps {
  readPointer(): Pointer | Promise<Pointer>
  readWindow(): { bounds: Rect; clickThrough: boolean }
  onPointer(news: PointerNews): void
}

/**
 * Each look sets the timer for the next only after its answer has come, so slow readings never
 * overlap.
 */
export function createPointerWatch({ readPointer, readWindow, onPointer }: PointerWatchDeps) {
  let lastInside: Pointer | null = null
  let polling: NodeJS.Timeout | undefined
  let stopped = false

  async function look() {
    const { x, y, pressed } = await readPointer()
    // `stop` cannot clear a timer while a reading is under way; without this check the polling
    // would go on.
    if (stopped) return
    const { bounds, clickThrough } = readWindow()
    const inside = x >= bounds.x && x < bounds.x + bounds.width && y >= bounds.y && y < bounds.y + bounds.height
    const news = { x, y, button: 0, buttons: Number(pressed) }
    if (!inside && lastInside) onPointer({ type: 'mouseleave', ...news })
    // Sent only while clicks pass through, and only if the place has changed. On entry
    // `lastInside` is null, so the first look inside counts as a move.
    if (inside && clickThrough && (x !== lastInside?.x || y !== lastInside.y)) onPointer({ type: 'mousemove', ...news })
    lastInside = inside ? { x, y, pressed } : null
    // Near means within 1.5 widths of the window's centre: at a width of 200, up to 300 away it
    // looks every 33 ms.
    const near = Math.hypot(x - bounds.x - bounds.width / 2, y - bounds.y - bounds.height / 2) < 1.5 * bounds.width
    polling = setTimeout(look, POLL_MS[near ? 'near' : 'far'])
  }

  return {
    start() {
      // A second call changes nothing while a timer is noted.
      polling ??= setTimeout(look)
    },
    stop() {
      stopped = true
      clearTimeout(polling)
    },
  }
}
