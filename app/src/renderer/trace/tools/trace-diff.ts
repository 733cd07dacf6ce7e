// The diff of an edit as a trace row keeps it: with texts of bounded size.
import { isGiven, isRecord, textOf } from '../../../foundation/base/unknown-value.ts'
import type { TraceToolDiff } from '../../../foundation/messages/run-events.ts'

const SNIPPET_CHARS = 12_000
const FULL_TEXT_CHARS = 120_000

export function compactDiffForTrace(diff: unknown): TraceToolDiff | null {
  if (!isRecord(diff)) return null
  const compact: TraceToolDiff = {
    added: Number(diff.added) || 0,
    removed: Number(diff.removed) || 0,
    created: Boolean(diff.created),
    textTruncated: Boolean(diff.textTruncated),
  }
  for (const key of ['beforeSnippet', 'afterSnippet'] as const)
    if (isGiven(diff[key])) compact[key] = textOf(diff[key]).slice(0, SNIPPET_CHARS)
  if (compact.textTruncated) return compact
  for (const key of ['beforeText', 'afterText'] as const)
    if (isGiven(diff[key]) && textOf(diff[key]).length <= FULL_TEXT_CHARS) compact[key] = textOf(diff[key])
  return compact
}

/** An empty text counts: that is how a replayed row says that there is one to fetch. */
export function toolDiffHasBody(diff: Partial<TraceToolDiff> | null | undefined): boolean {
  if (!diff) return false
  return Boolean(diff.created) || [diff.beforeText, diff.afterText, diff.beforeSnippet, diff.afterSnippet].some(isGiven)
}

export function pickDiffDisplayText(diff: Partial<TraceToolDiff> | undefined, side: 'before' | 'after'): string {
  if (side === 'after') return diff?.afterText ?? diff?.afterSnippet ?? ''
  return diff?.beforeText ?? (diff?.created ? '' : (diff?.beforeSnippet ?? ''))
}
