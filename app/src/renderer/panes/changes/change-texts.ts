// Finds the texts of a file's change where the session's record of the file has only its counts.

import type { EditDiff } from '../../../foundation/messages/run-events.ts'
import { textWithout } from '../../../services/files/changed-lines.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { hasDiffTexts, pickDiffDisplayText } from '../../trace/tools/trace-diff.ts'
import { scheduleArtifactsUiRefresh } from '../files/refresh.ts'
import {
  findSessionArtifact,
  mergeArtifactEdits,
  type SessionArtifact,
  trackArtifact,
} from '../files/store/session-artifacts.ts'
import { readPendingFileText } from './plan/review.ts'

/** What all edits of a file come to, with the texts; null when they were not kept. */
export async function readArtifactDiff({ edits = [] }: Pick<SessionArtifact, 'edits'>): Promise<EditDiff | null> {
  const whole = edits.map(async (edit) => {
    const diff = !hasDiffTexts(edit.diff) && (await edit.readWhole?.())
    return diff ? { ...edit, diff } : edit
  })
  const merged = mergeArtifactEdits(await Promise.all(whole))
  return merged && hasDiffTexts(merged) ? merged : null
}

/** The edits of one turn can be counted together without their texts, those of several can not: these are fetched. */
export async function completeArtifactEdits({ path, edits = [] }: SessionArtifact): Promise<void> {
  const sessionId = currentSessionId
  if (!edits.slice(1).some(({ diff }) => diff.textTrimmed && !diff.share)) return
  let found = false
  for (const { ts, diff, readWhole } of edits) {
    const whole = hasDiffTexts(diff) ? null : await readWhole?.()
    if (whole) trackArtifact(path, { sessionId, ts, diff: whole })
    found ||= !!whole
  }
  if (found) scheduleArtifactsUiRefresh('light')
}

/** What a plan's worker or the session last wrote to a file that can't be read. */
export async function readFallbackArtifactText(path: string) {
  const pending = await readPendingFileText(path)
  if (pending) return { ...pending, source: 'worktree' as const }
  const { edits = [] } = findSessionArtifact(path) ?? {}
  const left = edits.at(-1)?.diff.afterText
  if (left) return { text: left, source: 'trace' as const, truncated: false }
  const diff = await readArtifactDiff({ edits })
  const text = diff?.lines ? textWithout('-', diff.lines) : pickDiffDisplayText(diff ?? undefined, 'after')
  const isWhole = diff?.lines?.every((line) => typeof line === 'string')
  return text ? { text, source: 'trace' as const, truncated: !isWhole || diff?.textTruncated === true } : null
}
