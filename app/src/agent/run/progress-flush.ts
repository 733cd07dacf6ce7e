// Thins out streamed progress: of payloads that each hold the whole state, only the newest is delivered, at most once an
// interval or with the next animation frame.

export interface ProgressFlushOptions<T> {
  flush: (payload: T) => void
  /** Between two deliveries of changes in structure. */
  minIntervalMs?: number
  /** Payloads with the same signature differ only in their text. */
  signature?: (payload: T) => string | null | undefined
  now?: () => number
  /** Pages only: text follows the frames of the display. */
  requestFrame?: (run: () => void) => unknown
  cancelFrame?: (frame: unknown) => void
}

export interface ProgressFlush<T> {
  push(payload: T): void
  /** To be called before anything is sent that has to come after the pending payload. */
  flushNow(): void
  cancel(): void
  readonly hasPending: boolean
}

export function createProgressFlush<T>({
  flush,
  minIntervalMs,
  signature,
  now = Date.now,
  requestFrame,
  cancelFrame,
}: ProgressFlushOptions<T>): ProgressFlush<T> {
  const interval = typeof minIntervalMs === 'number' && minIntervalMs > 0 ? minIntervalMs : 0
  let pending: { payload: T } | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  // Wrapped, since a handle may be any value.
  let frame: { handle: unknown } | undefined
  let lastDeliveryAt = 0
  let lastSignature: string | undefined

  function unschedule() {
    clearTimeout(timer)
    if (frame) cancelFrame?.(frame.handle)
    timer = frame = undefined
  }

  function deliver() {
    unschedule()
    if (!pending) return
    const { payload } = pending
    pending = undefined
    lastDeliveryAt = now()
    flush(payload)
  }

  function deliverOnFrame() {
    if (!frame && requestFrame) frame = { handle: requestFrame(deliver) }
  }

  function push(payload: T) {
    pending = { payload }
    const before = lastSignature
    lastSignature = signature?.(payload) ?? ''
    if (before === undefined) return deliver()
    if (lastSignature === before && requestFrame) return deliverOnFrame()
    if (frame) {
      cancelFrame?.(frame.handle)
      frame = undefined
    }
    if (timer) return
    const wait = Math.max(0, interval - (now() - lastDeliveryAt))
    const onTimer = () => {
      timer = undefined
      if (requestFrame) deliverOnFrame()
      else deliver()
    }
    timer = setTimeout(onTimer, wait)
  }

  return {
    push,
    flushNow: deliver,
    cancel() {
      unschedule()
      pending = undefined
    },
    get hasPending() {
      return pending !== undefined
    },
  }
}
