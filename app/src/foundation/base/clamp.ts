// Brings a number that somebody else has named within limits.

/** `fallback` for what is no number. */
export function clampNumber(value: unknown, min: number, max: number, fallback: number): number {
  const number = Number(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback
}

/** A whole number. Zero, too, means that none was named. */
export const clampCount = (value: unknown, min: number, max: number, fallback: number) =>
  Math.trunc(clampNumber(Number(value) || fallback, min, max, fallback))
