// The changes in the worktrees of the run under review, and which of them the user has ticked.

import type { WorktreeChange } from '../../../../services/worktree/run-changes.ts'
import { bridge } from '../../../core/bridge.ts'
import { shownReport, t } from '../../../ui/i18n.ts'
import { artifactPathsMatch } from '../../files/workspace-mapping.ts'
import { getPendingWorktreeApply, hasLocalWorktrees, type PendingWorktreeRow } from './pending-row.ts'

/** The mark with which the main process ends a text that it has cut. */
const CUT_MARK = '… (内容过长已截断)'

export interface WorktreeReview {
  runId: string | null
  live: boolean
  changes: WorktreeChange[]
  /** Why the changes could not be read. */
  error: string
  /** Change ids. */
  accepted: Set<string>
}

type RunOfSession = Pick<PendingWorktreeRow, 'runId' | 'sessionId'>

let worktreeReviewCache: WorktreeReview | null = null
/** Counts the invalidations, so that an answer which was under way at one is not taken for fresh. */
let version = 0
let cachedVersion = -1
let loading: Promise<unknown> | null = null

export function invalidateWorktreeReviewCache() {
  version++
}

export async function readRunChanges({ runId, sessionId }: RunOfSession) {
  if (!runId) return { changes: [], error: '' }
  const preview = await bridge.worktreePreviewRun?.(runId, sessionId).catch(() => null)
  if (preview?.ok) return { changes: preview.changes, error: '', applied: preview.applied }
  return { changes: [], error: shownReport(preview?.error ?? t('review_load_failed')) }
}

/** Also when they can't be read just now: the worktrees are there, and the pane says what is wrong. */
export async function hasChangesToReview(run: RunOfSession) {
  const { changes, error } = await readRunChanges(run)
  const row = getPendingWorktreeApply(run.sessionId)
  return changes.length > 0 || (error !== '' && row !== null && hasLocalWorktrees(row))
}

/** All but the conflicts. What the user has changed outlasts a new reading, and once the plan has ended every tick does. */
function ticksFor(runId: string | null, changes: readonly WorktreeChange[]): Set<string> {
  const before = worktreeReviewCache?.runId === runId ? worktreeReviewCache : null
  const isSettled = ({ changeId, conflict }: WorktreeChange) =>
    !before?.live || before.accepted.has(changeId) === Boolean(conflict)
  const settled = new Set(before?.changes.filter(isSettled).map(({ changeId }) => changeId))
  const isTicked = ({ changeId, conflict }: WorktreeChange) =>
    settled.has(changeId) ? before?.accepted.has(changeId) : !conflict
  return new Set(changes.filter(isTicked).map(({ changeId }) => changeId))
}

/** The review as it was last read; null before that. When it is out of date it is read again, and `onLoaded` is called. */
export function loadWorktreeReviewIfNeeded(row: Readonly<PendingWorktreeRow>, onLoaded: () => void) {
  const { runId, live } = row
  const known = worktreeReviewCache?.runId === runId ? worktreeReviewCache : null
  if (loading || (known?.live === live && cachedVersion === version)) return known
  const askedAt = version
  loading = readRunChanges(row).then(({ changes, error }) => {
    const accepted = ticksFor(runId, changes)
    worktreeReviewCache = { runId, live, changes, error, accepted }
    cachedVersion = askedAt
    loading = null
    onLoaded()
  })
  return known
}

export const readChangeDiff = (change: WorktreeChange) => bridge.worktreeChangeDiff?.(change).catch(() => null)

export const isCutText = (text = '') => text.endsWith(CUT_MARK)

/** The text that a worker has given a file which the workspace does not have. */
export async function readPendingFileText(path: string) {
  const row = getPendingWorktreeApply()
  const changes = row ? (await readRunChanges(row)).changes : []
  const change = changes.find(({ repoPath }) => artifactPathsMatch(repoPath, path))
  const diff = change && (await readChangeDiff(change))
  return diff?.ok && diff.afterText ? { text: diff.afterText, truncated: isCutText(diff.afterText) } : null
}
