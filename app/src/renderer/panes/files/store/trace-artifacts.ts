// Reads a run's trace for the files that its tools wrote, deleted or showed.

import { previewedImagePaths } from '../../../../agent/turn/tool-media.ts'
import {
  type CardRound,
  isIsolatedCardEntry,
  type TraceEntry,
  type TraceTool,
} from '../../../../foundation/messages/run-events.ts'
import { emitPageEvent } from '../../../core/page-events.ts'
import { currentSessionId, sessionActiveRuns } from '../../../sessions/chat-state.ts'
import { collectFileChanges, diffOfEdit, hasNotWritten } from '../../../trace/tools/file-changes.ts'
import { isEditToolName } from '../../../trace/tools/tool-args.ts'
import { upgradeAgentTraceRecord } from '../../../turn/records/trace-read-cache.ts'
import { expireProductsScan } from '../../artifacts/products-scan.ts'
import { logPlanTraceWrites } from '../../changes/plan/diff-log.ts'
import { shouldSuppressPlanTraceDiff } from '../../changes/plan/pending-row.ts'
import { followArtifactEditorOnWrite, settleArtifactFollow } from '../editor/follow.ts'
import { scheduleArtifactsUiRefresh } from '../refresh.ts'
import {
  forgetSessionArtifacts,
  removeSessionArtifact,
  setLastRoundFileChanges,
  type TrackOptions,
  trackArtifact,
} from './session-artifacts.ts'
import { artifactPathFromTool, isDeleteToolName } from './tool-paths.ts'

/** A trace replaces its rows and never changes them, so each is read once however long the turn gets. */
let readRows = new WeakSet<CardRound | TraceTool>()

function isUnread(row: CardRound | TraceTool) {
  if (readRows.has(row)) return false
  readRows.add(row)
  return true
}

/** With those of workers whose files are in the workspace. A card that still grows has new rows at each update. */
function rowsInWorkspace(trace: readonly TraceEntry[]): CardRound[] {
  return trace.flatMap((entry): CardRound[] => {
    if (!isIsolatedCardEntry(entry)) return [entry]
    return entry.inWorkspace && entry.runDone ? entry.rounds : []
  })
}

/** A write counts once it has succeeded. Until then it is a pending change of the last round. */
function trackTool(tool: TraceTool, place: Omit<TrackOptions, 'diff'>) {
  if (tool.pending || hasNotWritten(tool)) return
  const path = artifactPathFromTool(tool)
  if (isDeleteToolName(tool.name)) removeSessionArtifact(path, place)
  else if (isEditToolName(tool.name)) trackArtifact(path, { ...place, diff: diffOfEdit(tool) })
  else for (const image of previewedImagePaths(tool)) trackArtifact(image, place)
}

interface TraceSource {
  sessionId: string
  /** Of a live run. */
  runId?: string
  traceRunId?: string
  timeOf(entry: CardRound): number
}

/** Answers the tool rows that were new. */
function readRowsOf(rows: CardRound[], { sessionId, runId, traceRunId = '', timeOf }: TraceSource) {
  function trackNew(entry: CardRound, at: number, tool: TraceTool, toolAt: number) {
    // Old rows have no time of their own. A part of a millisecond keeps the order of what ended together.
    const ts = tool.endedAt ? tool.endedAt + toolAt / 1000 : timeOf(entry) + (at + toolAt / 1000) / rows.length
    async function readWhole() {
      const whole = rowsInWorkspace((await upgradeAgentTraceRecord(traceRunId))?.trace ?? [])[at]?.tools[toolAt]
      return whole ? diffOfEdit(whole) : null
    }
    trackTool(tool, { sessionId, ts, runId, ...(traceRunId && { readWhole }) })
  }

  return rows.flatMap((entry, at) => {
    if (!isUnread(entry)) return []
    return entry.tools.filter((tool, toolAt) => {
      const isNew = isUnread(tool)
      if (isNew) trackNew(entry, at, tool, toolAt)
      return isNew
    })
  })
}

interface StoredTraceOptions {
  storedAt?: number
  traceRunId?: string
}

/** For a trace of the viewed session's history. Its files keep the time of their calls. */
export function trackArtifactsFromStoredTrace(
  trace: readonly TraceEntry[],
  { storedAt = Date.now(), traceRunId }: StoredTraceOptions = {},
) {
  const source = { sessionId: currentSessionId, traceRunId, timeOf: ({ endedAt }: CardRound) => endedAt ?? storedAt }
  if (readRowsOf(rowsInWorkspace(trace), source).length) scheduleArtifactsUiRefresh('light')
}

/** At each update of a run. */
export function trackArtifactsFromTrace(trace: readonly TraceEntry[], { sessionId }: { sessionId: string }) {
  const isViewed = sessionId === currentSessionId
  if (isViewed) logPlanTraceWrites(trace)
  // Below the top of a repository, or without a commit, there are no copies, and a plan's workers write here.
  const hasDirectWorkers = trace.some((entry) => isIsolatedCardEntry(entry) && entry.inWorkspace)
  if (isViewed && !hasDirectWorkers && shouldSuppressPlanTraceDiff()) return
  const rows = rowsInWorkspace(trace)
  const runId = sessionActiveRuns.get(sessionId)?.runId
  const tools = readRowsOf(rows, { sessionId, runId, timeOf: Date.now })
  if (!tools.length) return
  // While its tools run, a round is already followed by the empty row of the next one.
  const round = rows.findLast((entry) => entry.tools.length)!
  setLastRoundFileChanges(collectFileChanges(round.tools), sessionId)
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
  emitPageEvent('zolvar:files-settled', null)
}

/** The next drawing of the chat brings back the files of the turns that it still has. */
export function forgetTracedArtifacts(sessionId: string) {
  readRows = new WeakSet()
  forgetSessionArtifacts(sessionId)
  scheduleArtifactsUiRefresh('light')
}
