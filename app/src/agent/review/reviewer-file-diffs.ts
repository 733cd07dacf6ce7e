// The reviewer's evidence: one entry for each file that a turn's tools named, with the longest diff found for it.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { TraceToolDiff } from '../../foundation/messages/run-events.ts'
import { textWithout } from '../../services/files/changed-lines.ts'
import { type Trace, traceToolsOf } from '../turn/turn-delivery.ts'

const REVIEWER_MAX_FILES = 12
const REVIEWER_MAX_SNIPPET_CHARS = 3500

export interface ReviewerFileEntry {
  path: string
  added: number
  removed: number
  created: boolean
  diff: string
}

function compactReviewerDiffSnippet(diff: TraceToolDiff): string {
  const { lines = [] } = diff
  const before = diff.beforeSnippet || diff.beforeText || textWithout('+', lines)
  const after = diff.afterSnippet || diff.afterText || textWithout('-', lines)
  const text = [
    diff.created && !before && '(new file)',
    before && `--- before\n${before}`,
    after && `+++ after\n${after}`,
  ]
    .filter(Boolean)
    .join('\n')
    .trim()
  return text.length > REVIEWER_MAX_SNIPPET_CHARS
    ? `${text.slice(0, REVIEWER_MAX_SNIPPET_CHARS).toWellFormed()}\n…`
    : text
}

export function collectReviewerFileDiffs(trace: Trace): ReviewerFileEntry[] {
  const entries = new Map<string, ReviewerFileEntry>()
  for (const tool of traceToolsOf(trace)) {
    const { toolArgs = {}, diff } = tool
    const path = trimmed(toolArgs.filePath || toolArgs.path || toolArgs.file)
    if (!path) continue
    const entry = entries.get(path) ?? { path, added: 0, removed: 0, created: false, diff: '' }
    entries.set(path, entry)
    if (!diff) continue
    entry.added = diff.added || entry.added
    entry.removed = diff.removed || entry.removed
    entry.created ||= diff.created
    const snippet = compactReviewerDiffSnippet(diff)
    if (snippet.length >= entry.diff.length) entry.diff = snippet
  }
  // Files that were only read give way first: a turn that read twelve before it wrote would be judged without its work.
  const all = [...entries.values()]
  const kept = new Set(all.toSorted((a, b) => Number(!a.diff) - Number(!b.diff)).slice(0, REVIEWER_MAX_FILES))
  return all.filter((entry) => kept.has(entry))
}
