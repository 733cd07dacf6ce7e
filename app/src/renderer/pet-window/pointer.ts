// The user's hand on the pet. Its window takes the pointer as soon as that is over the body, and gives it back slowly:
// the body's edge is dotted, and a pointer that grazes it would switch at every pixel.
import type { PetHost } from '../../bridge/channels/pet.ts'

/** How much wider the body is for a pointer that is over it already. */
const HIT_PAD = 1.35
const MOUSE_OFF_DELAY_MS = 90
const DRAG_THRESHOLD = 5

export interface PointerDeps {
  host: Pick<PetHost, 'dragStart' | 'dragMoveTo' | 'dragEnd' | 'setMousePass'>
  hitTest(x: number, y: number, pad: number): boolean
  onClick(): void
  onDoubleClick(): void
}

export function followPointer(canvas: HTMLElement, { host, hitTest, onClick, onDoubleClick }: PointerDeps) {
  let press: { sx: number; sy: number; moved: boolean } | null = null
  let overBody = false
  let release: ReturnType<typeof setTimeout> | undefined

  const hits = ({ clientX, clientY }: MouseEvent, pad: number) => hitTest(clientX, clientY, pad)
  const canGrab = (event: MouseEvent) => overBody || hits(event, HIT_PAD)

  function showCursor() {
    canvas.style.cursor = press ? 'grabbing' : overBody ? 'grab' : 'default'
  }

  function setOverBody(over: boolean) {
    clearTimeout(release)
    if (over === overBody) return
    overBody = over
    showCursor()
    host.setMousePass(!over)
  }

  function hover(event: MouseEvent) {
    if (hits(event, overBody ? HIT_PAD : 1)) return setOverBody(true)
    if (!overBody) return
    clearTimeout(release)
    release = setTimeout(() => press || hits(event, HIT_PAD) || setOverBody(false), MOUSE_OFF_DELAY_MS)
  }

  function endPress(moved = press?.moved ?? false) {
    if (!press) return
    press = null
    showCursor()
    host.dragEnd(moved)
    if (!moved) onClick()
  }

  canvas.addEventListener('mousemove', (event) => {
    if (!press) return hover(event)
    if (!event.buttons) return endPress() // its release was lost
    press.moved ||= Math.abs(event.screenX - press.sx) + Math.abs(event.screenY - press.sy) > DRAG_THRESHOLD
    if (press.moved) host.dragMoveTo(event.screenX, event.screenY)
  })
  canvas.addEventListener('mousedown', (event) => {
    if (event.button !== 0 || !canGrab(event)) return
    endPress(false)
    press = { sx: event.screenX, sy: event.screenY, moved: false }
    host.dragStart(press.sx, press.sy)
    showCursor()
  })
  canvas.addEventListener('mouseup', () => endPress())
  canvas.addEventListener('mouseleave', () => press || setOverBody(false))
  canvas.addEventListener('dblclick', (event) => canGrab(event) && onDoubleClick())

  return { isHeld: () => press !== null }
}
