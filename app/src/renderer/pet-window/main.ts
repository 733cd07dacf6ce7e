// The page of the pet's window: joins its body to the canvas, the pointer and the main process.
import type { PetHost } from '../../bridge/channels/pet.ts'
import { DRAWN_EVENT } from '../../services/shell/floating/floating-wire.ts'
import { createBody } from './body.ts'
import { createPainter } from './painter.ts'
import { followPointer } from './pointer.ts'

declare const petHost: PetHost

/** A cloud of points looks the same at 30 frames a second as at 60. */
const FRAME_MS = 1000 / 30

const now = () => performance.now()

async function start() {
  const { settings, alive } = await petHost.ready()
  const canvas = document.querySelector('canvas')!
  const { render, changedPart, hitTest } = createPainter(canvas)
  const body = createBody(settings, now(), (shape) => petHost.reportState({ shape }))
  if (alive) body.setVitals(alive)
  petHost.onApply(body.applySettings)
  petHost.onAlive((news) => body.applyAlive(news, now()))
  const pointer = followPointer(canvas, {
    host: petHost,
    hitTest,
    onClick: () => body.applyEffect('pulse', 1, now()),
    onDoubleClick: () => body.nextShape(now()),
  })

  // By a timer: the page of a floating window gets no animation frames.
  setInterval(() => {
    const t = now()
    render(body.advance(t, pointer.isHeld()), t)
    canvas.dispatchEvent(new CustomEvent(DRAWN_EVENT, { detail: changedPart() }))
  }, FRAME_MS)
}

void start()
