// The screen through X11. Each look has a connection of its own, so nothing stays open between two.
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { SystemScreen } from '../screen.ts'
import { type Display, openDisplay } from './display.ts'

const ANSWER_LIMIT_MS = 10_000

async function ask<T>(question: (display: Display) => Promise<T>): Promise<T> {
  const opening = openDisplay()
  try {
    return await withTimeout(opening.then(question), ANSWER_LIMIT_MS, { message: 'X11 没有响应' })
  } finally {
    opening.then((display) => display.close()).catch(() => {}) // the caller has heard of it
  }
}

export const X11_SCREEN: SystemScreen = {
  async monitors() {
    if (!process.env.DISPLAY) return []
    const rects = await ask((display) => display.monitors())
    return rects.map((rect, index) => ({ ...rect, primary: index === 0 }))
  },
  grab: (rect) => ask((display) => display.pixelsOf(rect)),
}
