// The arguments of a browser call are a model's word: how each kind of them is read.
import { clamp } from '../../foundation/base/clamp.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'

/** What an operation reads, beside what every call may carry. */
export type CallArgs<Name extends string = never> = {
  readonly [Key in Name | 'sessionId' | 'engine' | 'timeoutMs']?: unknown
}

export const hasTarget = ({ ref, selector }: { ref?: unknown; selector?: unknown }) => Boolean(ref || selector)

/** Zero and what is no number give the fallback. */
export const numberOr = (value: unknown, fallback: number) => Number(value) || fallback

export const numberWithin = (value: unknown, min: number, max: number, fallback: number) =>
  clamp(numberOr(value, fallback), min, max)

export const actionOf = (args: { action?: unknown }, fallback = 'list') => textOf(args.action).toLowerCase() || fallback

/** The pause before a snapshot. */
export const delayOf = (args: { delayMs?: unknown }) => numberWithin(args.delayMs, 0, 10_000, 0)

export const waitUntilOf = (args: { waitUntil?: unknown }) =>
  args.waitUntil === 'domcontentloaded' ? 'domcontentloaded' : 'load'

export function normalizeClickButton(raw: unknown): 'left' | 'right' | 'middle' {
  const button = textOf(raw).toLowerCase()
  return button === 'right' || button === 'middle' ? button : 'left'
}

export const normalizeClickCount = (raw: unknown) => (Number(raw) >= 2 ? 2 : 1)

/** A direction that is none of the four moves nothing. */
export function scrollOffsetOf(args: { direction?: unknown; amount?: unknown }) {
  const amount = numberOr(args.amount, 400)
  const direction = textOf(args.direction) || 'down'
  const along = (back: string, forth: string) => (direction === forth ? amount : direction === back ? -amount : 0)
  return { dx: along('left', 'right'), dy: along('up', 'down') }
}

/** Several notes for the model as one, each once; none for none. */
export const joinNotes = (...notes: (string | false | null | undefined)[]) =>
  [...new Set(notes)].filter(Boolean).join('；') || undefined

/** How long a script or a list of assertions may run. */
export const scriptTimeoutOf = (args: CallArgs) => numberWithin(args.timeoutMs, 1000, 60_000, 15_000)
