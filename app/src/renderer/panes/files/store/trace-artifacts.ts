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
import { dropArtifactFromWorkspaceFileList } from '../lifecycle.ts'
import { scheduleArtifactsUiRefresh } from '../refresh.ts'
import { removeSessionArtifact, setLastRoundFileChanges, trackArtifact } from './session-artifacts.ts'
import { artifactPathFromTool, isDeleteToolName } from './tool-paths.ts'

/** A live trace replaces its rows and never changes them, so each is read once however long the turn gets. */
const readRows = new WeakSet<TraceEntry | TraceTool>()

function unread<Row extends TraceEntry | TraceTool>(rows: readonly Row[]) {
  const fresh = rows.filter((row) => !readRows.has(row))
  for (const row of fresh) readRows.add(row)
  return fresh
}

function diffOfWrite(tool: TraceTool) {
  const body = resolveToolDiffBody(tool)
  return toolDiffHasBody(body) ? body : (tool.diff ?? countsInSummary(tool.summary))
}

const deletedPath = (tool: TraceTool) =>
  isDeleteToolName(tool.name) && !tool.failed && !tool.pending ? artifactPathFromTool(tool) : ''

/** A write counts once it has succeeded. Until then it is a pending change of the last round. */
function trackTool(tool: TraceTool, sessionId: string) {
  if (tool.failed || tool.pending) return
  const options = { sessionId, ts: tool.endedAt }
  if (isDeleteToolName(tool.name)) removeSessionArtifact(deletedPath(tool), sessionId)
  else if (isEditToolName(tool.name)) trackArtifact(artifactPathFromTool(tool), { ...options, diff: diffOfWrite(tool) })
  else for (const path of previewedImagePaths(tool)) trackArtifact(path, options)
}

/** While its tools run, a round is already followed by the empty row of the next one. */
function refreshLastRoundFileChanges(trace: readonly TraceEntry[], sessionId: string) {
  const round = trace.slice(-2).findLast(({ tools }) => tools.some(({ pending }) => pending)) ?? trace.at(-1)
  setLastRoundFileChanges(round ? collectTraceEntryFileChanges(round) : [], sessionId)
}

/** For a trace of the viewed session that is drawn from its history. */
export function trackArtifactsFromStoredTrace(trace: readonly TraceEntry[]) {
  for (const { tools } of trace) for (const tool of tools) trackTool(tool, currentSessionId)
  scheduleArtifactsUiRefresh('light')
}

/** For a run's trace, at each of its updates. */
export function trackArtifactsFromTrace(trace: readonly TraceEntry[], { sessionId }: { sessionId: string }) {
  const tools = unread(unread(trace).flatMap((entry) => entry.tools))
  if (!tools.length) return
  for (const tool of tools) trackTool(tool, sessionId)
  refreshLastRoundFileChanges(trace, sessionId)
  if (sessionId !== currentSessionId) return
  for (const path of tools.map(deletedPath).filter(Boolean)) dropArtifactFromWorkspaceFileList(path)
  scheduleArtifactsUiRefresh(tools.some(({ pending }) => !pending) ? 'full' : 'light')
}
