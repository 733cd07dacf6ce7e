// The diff of an edit as a trace row keeps it: with texts of bounded size.
import { isGiven, isRecord, textOf } from '../../foundation/base/unknown-value.ts'
import type { TraceToolDiff } from '../../foundation/messages/run-events.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'

const { maxDiffChars, diffFullTextCap } = AGENT_LIMITS_DEFAULTS

/**
 * Anything that is not a record gives null; missing or non-numeric counts become 0.
 */
export function compactDiffForTrace(diff: unknown): TraceToolDiff | null {
  if (!isRecord(diff)) return null
  const compact: TraceToolDiff = {
    added: Number(diff.added) || 0,
    removed: Number(diff.removed) || 0,
    created: Boolean(diff.created),
    textTruncated: Boolean(diff.textTruncated),
  }
  // Snippets are cut to `maxDiffChars`, so a long one still shows its beginning.
  for (const key of ['beforeSnippet', 'afterSnippet'] as const)
    if (isGiven(diff[key])) compact[key] = textOf(diff[key]).slice(0, maxDiffChars)
  if (compact.textTruncated) return compact
  // A full text is kept whole or left out, never cut. Each side is judged alone, so one may be
  // present without the other.
  for (const key of ['beforeText', 'afterText'] as const)
    if (isGiven(diff[key]) && textOf(diff[key]).length <= diffFullTextCap) compact[key] = textOf(diff[key])
  return compact
}
