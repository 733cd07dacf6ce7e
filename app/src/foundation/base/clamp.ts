// Brings a number that somebody else has named within limits.

export const clamp = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))

/** `fallback` for what is no number. */
export function clampNumber(value: unknown, min: number, max: number, fallback: number): number {
  const number = Number(value)
  return Number.isFinite(number) ? clamp(number, min, max) : fallback
}

/** A whole number. Zero, too, means that none was named. */
export const clampCount = (value: unknown, min: number, max: number, fallback: number) =>
  Math.trunc(clampNumber(Number(value) || fallback, min, max, fallback))
