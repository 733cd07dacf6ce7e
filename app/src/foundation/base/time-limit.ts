// A time limit for an answer. What passes while the process stands still, as in the machine's sleep, is not held against it.

/** A timer is late by itself, too, and a long one by more. */
const latenessOf = (ms: number) => Math.max(100, ms / 100)

export type TimeLimit = ReturnType<typeof startTimeLimit>

/** A limit that passes late starts anew: the answer may be waiting unread. */
export function startTimeLimit(ms: number, onPassed: () => void) {
  let endsAt = Date.now() + ms
  const timer = setTimeout(() => {
    if (Date.now() > endsAt + latenessOf(ms)) startAnew()
    else onPassed()
  }, ms)
  function startAnew() {
    endsAt = Date.now() + ms
    timer.refresh()
  }
  return { startAnew, end: () => clearTimeout(timer) }
}
