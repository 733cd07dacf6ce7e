// A floating window under Windows: a layered one, which has an alpha channel.
import type { Surface, SurfaceOptions } from '../floating/floating.ts'
import { createPointerWatch } from '../floating/pointer-watch.ts'
import type { SurfaceNews, SurfaceOrder } from './surface-thread.ts'
import { cursorPosition, loadWindows } from './user32.ts'
import { openWindowThread } from './window-thread.ts'

const VK_LBUTTON = 1

export async function openLayeredSurface({
  title,
  bounds,
  onPointer,
  onDisplaysChanged,
}: SurfaceOptions): Promise<Surface> {
  const window = { bounds, clickThrough: true }
  let cursor = ''
  const thread = openWindowThread<SurfaceOrder, SurfaceNews>(
    new URL('./surface-thread.ts', import.meta.url),
    title,
    (news) => (news === 'displays-changed' ? onDisplaysChanged() : onPointer(news)),
  )
  const pointerWatch = createPointerWatch({
    readPointer: () => ({ ...cursorPosition(), pressed: loadWindows().GetAsyncKeyState(VK_LBUTTON) < 0 }),
    readWindow: () => window,
    onPointer,
  })
  thread.tell({ kind: 'place', bounds })
  await thread.opened

  return {
    place(wanted) {
      window.bounds = wanted
      thread.tell({ kind: 'place', bounds: wanted })
    },
    show() {
      thread.tell({ kind: 'show' })
      pointerWatch.start()
    },
    paint: (picture) => thread.tell({ kind: 'paint', picture }),
    setClickThrough(pass) {
      if (pass !== window.clickThrough) thread.tell({ kind: 'click-through', pass })
      window.clickThrough = pass
    },
    setCursor(wanted) {
      if (wanted !== cursor) thread.tell({ kind: 'cursor', cursor: wanted })
      cursor = wanted
    },
    close() {
      pointerWatch.stop()
      thread.close()
    },
  }
}
