// Types a text out, the faster the more of it is missing.
import { sheetFollower } from '../frame/follow-scroll.ts'

const TRACE_TYPE_TICK_MS = 6
const TRACE_TYPE_CHARS_PER_TICK = 14
const TRACE_TYPE_LAG_SKIP = 2200
const TAIL_AFTER_SKIP = 120
const STEPS_BY_LAG = [
  [400, 64],
  [160, 36],
  [48, 22],
] as const
const TYPING_MARK = 'trace-round-body-typing'

let typing: { element: Element; timer: number } | undefined

/** How many characters show after the next tick. */
function nextLength(shown: number, whole: number) {
  const from = whole - shown > TRACE_TYPE_LAG_SKIP ? whole - TAIL_AFTER_SKIP : shown
  return from + (STEPS_BY_LAG.find(([lag]) => whole - from > lag)?.[1] ?? TRACE_TYPE_CHARS_PER_TICK)
}

export function stopTyping() {
  clearInterval(typing?.timer)
  typing?.element.classList.remove(TYPING_MARK)
  typing = undefined
}

/** Goes on from where the element's text and the target part. */
export function typeOut(element: Element, target: string) {
  const before = element.textContent
  if (before === target) return
  let shown = 0
  while (shown < before.length && before[shown] === target[shown]) shown++
  function tick() {
    shown = nextLength(shown, target.length)
    element.textContent = target.slice(0, shown)
    sheetFollower.schedule()
    if (shown >= target.length) stopTyping()
  }
  element.classList.add(TYPING_MARK)
  typing = { element, timer: setInterval(tick, TRACE_TYPE_TICK_MS) }
}
