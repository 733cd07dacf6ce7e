// The thresholds of the live trace and of scroll following. They decide what is shown, never a time-out or a verdict.

/** The thought preview that a live round carries; the full thought travels beside it. */
export const TRACE_DESKTOP_THOUGHT_CHARS = 2000

/** Once output has begun, a longer silence gets a note. */
export const STREAM_IDLE_HINT_MS = 30_000

/** A longer wait for the first token gets a note. */
export const STREAM_FIRST_TOKEN_HINT_MS = 3000

/** Each step of the damped following closes 1 − e^(−Δt/τ) of the remaining distance. */
export const SCROLL_DAMP_TAU_MS = 90
