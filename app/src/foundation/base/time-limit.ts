// A time limit for an answer. What passes while the process stands still, as in the machine's sleep, is not held against it.

const STOOD_STILL_MS = 100

export type TimeLimit = ReturnType<typeof startTimeLimit>

/** A limit that passes late starts anew: the answer may be waiting unread. */
export function startTimeLimit(ms: number, onPassed: () => void) {
  let endsAt = Date.now() + ms
  const timer = setTimeout(() => {
    if (Date.now() > endsAt + STOOD_STILL_MS) startAnew()
    else onPassed()
  }, ms)
  function startAnew() {
    endsAt = Date.now() + ms
    timer.refresh()
  }
  return { startAnew, end: () => clearTimeout(timer) }
}
