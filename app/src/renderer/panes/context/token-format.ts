// Token counts and run times as the context pane writes them.

const grouped = new Intl.NumberFormat()

/**
 * Rounds to a whole number and turns negative counts into 0.
 */
const wholeCount = (count: number) => Math.max(0, Math.round(count))

export const formatTokenCountFull = (count: number) => grouped.format(wholeCount(count))

/**
 * 950 stays 950, 1234 becomes 1.2k, 12345 becomes 12k and 1500000 becomes 1.5M.
 */
export function formatCompactTokenCount(count: number) {
  const tokens = wholeCount(count)
  if (tokens >= 1_000_000) return `${(tokens / 1_000_000).toFixed(1)}M`
  if (tokens >= 10_000) return `${Math.round(tokens / 1000)}k`
  return tokens >= 1000 ? `${(tokens / 1000).toFixed(1)}k` : String(tokens)
}

/** 59s, 1m 5s, 1h 1m */
export function formatContextRuntime(ms: number) {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const minutes = Math.floor(seconds / 60)
  if (!minutes) return `${seconds}s`
  // A remainder of 0 is left out: 125 seconds give 2m 5s, but 120 give 2m.
  if (minutes < 60) return seconds % 60 ? `${minutes}m ${seconds % 60}s` : `${minutes}m`
  const hours = Math.floor(minutes / 60)
  // From an hour on the seconds are dropped: 3725 seconds give 1h 2m.
  return minutes % 60 ? `${hours}h ${minutes % 60}m` : `${hours}h`
}
