// Another conversation that comes into view by itself: for the task of a phone or a peer, or because the model opens one.
import { holdFocusBack } from '../chat/focus-input.ts'

/** A pause in the user's typing. */
const TYPING_PAUSE_MS = 2000
const LONGEST_WAIT_MS = 30_000
const POLL_MS = 40

let lastKeyAt = -Infinity

export function watchTyping() {
  document.addEventListener('keydown', () => (lastKeyAt = performance.now()), { capture: true })
}

/** For whatever would take the rest of a sentence: there is an end to the wait. */
export async function untilTypingPauses() {
  const deadline = performance.now() + LONGEST_WAIT_MS
  while (performance.now() < Math.min(lastKeyAt + TYPING_PAUSE_MS, deadline))
    await new Promise((resolve) => setTimeout(resolve, POLL_MS))
}

/**
 * What the user types must not go there, perhaps to a stranger: the view waits for a pause, and the conversation has the
 * focus only once the user gives it.
 */
export async function showUnasked<T>(show: () => Promise<T>): Promise<T> {
  await untilTypingPauses()
  holdFocusBack()
  return show()
}
