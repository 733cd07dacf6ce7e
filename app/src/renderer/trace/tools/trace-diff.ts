// What there is to show of the diff that a trace row keeps.
import { isGiven } from '../../../foundation/base/unknown-value.ts'
import type { TraceToolDiff } from '../../../foundation/messages/run-events.ts'

/** An empty text counts: that is how a replayed row says that there is one to fetch. */
export function toolDiffHasBody(diff: Partial<TraceToolDiff> | null | undefined): boolean {
  if (!diff) return false
  return (
    Boolean(diff.created) ||
    [diff.lines, diff.beforeText, diff.afterText, diff.beforeSnippet, diff.afterSnippet].some(isGiven)
  )
}

/** False also for a diff of a replayed trace, whose texts lie in the store. */
export const hasDiffTexts = (diff: Partial<TraceToolDiff> | null | undefined) =>
  toolDiffHasBody(diff) && !diff?.textTrimmed

export function pickDiffDisplayText(diff: Partial<TraceToolDiff> | undefined, side: 'before' | 'after'): string {
  if (side === 'after') return diff?.afterText ?? diff?.afterSnippet ?? ''
  return diff?.beforeText ?? (diff?.created ? '' : (diff?.beforeSnippet ?? ''))
}
