// Finds the texts of a file's change where the session's record of the file has only its counts.

import { peekStoredTrace, readReply } from '../../chat/stored-traces.ts'
import { messages } from '../../sessions/chat-state.ts'
import { resolveArtifactDiffFromTrace } from '../../trace/tools/file-changes.ts'
import { pickDiffDisplayText, toolDiffHasBody } from '../../trace/tools/trace-diff.ts'
import { upgradeAgentTraceRecord } from '../../turn/records/trace-read-cache.ts'
import { type ArtifactDiff, findSessionArtifact } from '../files/store/session-artifacts.ts'
import { readPendingFileText } from './plan/review.ts'

/** A trace that is replayed from the store comes without the texts of its diffs. */
export const hasDiffTexts = (diff: ArtifactDiff | null) => toolDiffHasBody(diff) && !diff?.textTrimmed

/** From the newest reply that edited the file. */
async function readDiffFromReplies(path: string): Promise<ArtifactDiff | null> {
  for (const row of messages.filter(({ role }) => role === 'assistant').reverse()) {
    const { trace, storedRunId } = readReply(row)
    const diff = resolveArtifactDiffFromTrace(path, (storedRunId && peekStoredTrace(storedRunId)?.trace) || trace)
    if (!diff) continue
    if (!diff.textTrimmed || !storedRunId) return diff
    return resolveArtifactDiffFromTrace(path, (await upgradeAgentTraceRecord(storedRunId))?.trace ?? [])
  }
  return null
}

/** The diff with its texts, or null when they were not kept. */
export async function mergeSessionArtifactDiff(path: string, own: ArtifactDiff | null) {
  const diff = hasDiffTexts(own) ? own : await readDiffFromReplies(path)
  return hasDiffTexts(diff) ? diff : null
}

/** What a plan's worker or the session last wrote to a file that can't be read. */
export async function readFallbackArtifactText(path: string) {
  const pending = await readPendingFileText(path)
  if (pending) return { ...pending, source: 'worktree' as const }
  const diff = await mergeSessionArtifactDiff(path, findSessionArtifact(path)?.diff ?? null)
  const text = pickDiffDisplayText(diff ?? undefined, 'after')
  return text
    ? { text, source: 'trace' as const, truncated: diff?.afterText !== text || diff.textTruncated === true }
    : null
}
