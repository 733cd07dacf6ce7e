// Reads a run's trace for the files that its tools wrote, deleted or showed.

import type { TraceEntry, TraceTool } from '../../../../foundation/messages/run-events.ts'
import { previewedImagePaths } from '../../../chat/answer/media-paths.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import {
  collectTraceEntryFileChanges,
  countsInSummary,
  resolveToolDiffBody,
} from '../../../trace/tools/file-changes.ts'
import { isEditToolName } from '../../../trace/tools/tool-args.ts'
import { toolDiffHasBody } from '../../../trace/tools/trace-diff.ts'
import { expireProductsScan } from '../../artifacts/products-scan.ts'
import { logPlanTraceWrites } from '../../changes/plan/diff-log.ts'
import { shouldSuppressPlanTraceDiff } from '../../changes/plan/pending-row.ts'
import { followArtifactEditorOnWrite, settleArtifactFollow } from '../editor/follow.ts'
import { scheduleArtifactsUiRefresh } from '../refresh.ts'
import {
  forgetSessionArtifacts,
  removeSessionArtifact,
  setLastRoundFileChanges,
  trackArtifact,
} from './session-artifacts.ts'
import { artifactPathFromTool, isDeleteToolName } from './tool-paths.ts'

/** A trace replaces its rows and never changes them, so each is read once however long the turn gets. */
let readRows = new WeakSet<TraceEntry | TraceTool>()

function isUnread(row: TraceEntry | TraceTool) {
  if (readRows.has(row)) return false
  readRows.add(row)
  return true
}

function diffOfWrite(tool: TraceTool) {
  const body = resolveToolDiffBody(tool)
  return toolDiffHasBody(body) ? body : (tool.diff ?? countsInSummary(tool.summary))
}

/** A write counts once it has succeeded. Until then it is a pending change of the last round. */
function trackTool(tool: TraceTool, sessionId: string, ts: number) {
  if (tool.failed || tool.pending) return
  const path = artifactPathFromTool(tool)
  if (isDeleteToolName(tool.name)) removeSessionArtifact(path, { sessionId, ts })
  else if (isEditToolName(tool.name)) trackArtifact(path, { sessionId, ts, diff: diffOfWrite(tool) })
  else for (const image of previewedImagePaths(tool)) trackArtifact(image, { sessionId, ts })
}

/** Answers the tool rows that were new. */
function readTrace(trace: readonly TraceEntry[], sessionId: string, timeOf: (entry: TraceEntry) => number) {
  return trace.flatMap((entry, at) => {
    if (!isUnread(entry)) return []
    const tools = entry.tools.filter(isUnread)
    // The rounds of a finished turn are read at one instant; a part of a millisecond keeps their order.
    for (const tool of tools) trackTool(tool, sessionId, timeOf(entry) + at / trace.length)
    return tools
  })
}

/** For a trace of the viewed session's history. Its files keep the time of their round. */
export function trackArtifactsFromStoredTrace(trace: readonly TraceEntry[], storedAt = Date.now()) {
  if (readTrace(trace, currentSessionId, ({ endedAt }) => endedAt ?? storedAt).length)
    scheduleArtifactsUiRefresh('light')
}

/** At each update of a run. */
export function trackArtifactsFromTrace(trace: readonly TraceEntry[], { sessionId }: { sessionId: string }) {
  const isViewed = sessionId === currentSessionId
  if (isViewed) logPlanTraceWrites(trace)
  if (isViewed && shouldSuppressPlanTraceDiff()) return
  const tools = readTrace(trace, sessionId, Date.now)
  if (!tools.length) return
  // While its tools run, a round is already followed by the empty row of the next one.
  const round = trace.findLast((entry) => entry.tools.length)!
  setLastRoundFileChanges(collectTraceEntryFileChanges(round), sessionId)
  followArtifactEditorOnWrite(tools, sessionId)
  if (isViewed) scheduleArtifactsUiRefresh(tools.every(({ pending }) => pending) ? 'light' : 'full')
}

/** However a run has ended, nothing is being written any more, and what its last command made must be seen. */
export function settleArtifactsAfterRun(sessionId: string) {
  setLastRoundFileChanges([], sessionId)
  if (sessionId !== currentSessionId) return
  settleArtifactFollow()
  expireProductsScan()
  scheduleArtifactsUiRefresh('full')
}

/** The next drawing of the chat brings back the files of the turns that it still has. */
export function forgetTracedArtifacts(sessionId: string) {
  readRows = new WeakSet()
  forgetSessionArtifacts(sessionId)
  scheduleArtifactsUiRefresh('light')
}
