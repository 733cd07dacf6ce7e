// Keeps the newest content of a card's body in sight, until the user scrolls in it.
import { dampedShare } from '../../chat/scroll/follow.ts'
import { isThinkingDampedFlow } from '../trace-prefs.ts'

const NEAR_BOTTOM_PX = 24
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Answers the function that follows once. */
export function createCardFollow(body: HTMLElement) {
  let hasYielded = false
  let frame = 0
  let lastFrameAt = 0

  const gap = () => body.scrollHeight - body.clientHeight - body.scrollTop

  function stop() {
    cancelAnimationFrame(frame)
    frame = lastFrameAt = 0
  }

  function glide(now: number) {
    const from = body.scrollTop
    if (isThinkingDampedFlow() && gap() > 1) body.scrollTop = from + gap() * dampedShare(lastFrameAt, now)
    if (body.scrollTop === from) {
      body.scrollTop = body.scrollHeight
      return stop()
    }
    lastFrameAt = now
    frame = requestAnimationFrame(glide)
  }

  function yieldToUser() {
    hasYielded = true
    stop()
  }

  // Never on `scroll`, which the gliding raises too. A press in the text selects; only one on the bar scrolls.
  const passive = { passive: true }
  body.addEventListener('wheel', yieldToUser, passive)
  body.addEventListener('touchmove', yieldToUser, passive)
  body.addEventListener('keydown', ({ key }) => SCROLL_KEYS.has(key) && yieldToUser(), passive)
  body.addEventListener(
    'pointerdown',
    ({ clientX }) => clientX - body.getBoundingClientRect().left >= body.clientWidth && yieldToUser(),
    passive,
  )
  body.addEventListener('scrollend', () => (hasYielded &&= gap() >= NEAR_BOTTOM_PX), passive)

  return () => {
    if (!hasYielded) frame ||= requestAnimationFrame(glide)
  }
}
