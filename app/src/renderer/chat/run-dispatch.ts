// The one road by which the events of a run reach its record, its bubble and everything else that shows it.

import {
  type AgentRunEventInput,
  type AgentRunEventType,
  agentRunEventFromTrace,
  applyAgentRunEventToLive,
  isPrepOnlyTrace,
  normalizeAgentRunEvent,
  type TraceEntry,
} from '../../foundation/messages/run-events.ts'
import { scheduleContextProgressRefresh } from '../panes/context/context-estimate.ts'
import { scheduleSubagentPanelRefresh } from '../panes/subagents/trace-pane.ts'
import { currentSessionId, isStaleSessionRunEvent, sessionActiveRuns } from '../sessions/chat-state.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { agentPrepStepDone, finishAgentPrepPhase } from '../turn/prepare/checklist.ts'
import { maybeSaveRunningTraceCheckpoint } from '../turn/records/trace-checkpoint.ts'
import { renderLiveRunFromEvent } from './live-run.ts'
import { attachTtsBarToBubble, maybeAutoReadAssistantBubble } from './read-aloud/read-aloud.ts'
import { pushAgentServiceProgress } from './task-mirror.ts'

const HISTORY_REFRESH_MS = 350
/**
 * Types after which the running trace may be saved. A round limit is among them, though it does
 * not count as progress below; for run_start it is the other way round.
 */
const CHECKPOINTED_TYPES = new Set<AgentRunEventType>(['trace', 'stream', 'prep', 'tool', 'round_limit'])
const PROGRESS_TYPES = new Set<AgentRunEventType>(['trace', 'stream', 'prep', 'tool', 'run_start'])

let historyRefreshTimer: number | undefined

/**
 * The first call starts the timer and later ones join it: calls at 0, 100 and 300 ms give one
 * refresh at 350 ms. A steady stream therefore cannot put the refresh off.
 */
export function scheduleHistoryListRefresh() {
  if (historyRefreshTimer) return
  historyRefreshTimer = setTimeout(() => {
    // Cleared before the refresh starts, so that an event arriving meanwhile can schedule the next
    // one.
    historyRefreshTimer = undefined
    void refreshHistoryList()
  }, HISTORY_REFRESH_MS)
}

/** Events that come late, or from another run than the session's, change nothing. */
export function dispatchAgentRunEvent(sessionId: string, rawEvent: AgentRunEventInput) {
  const event = normalizeAgentRunEvent(rawEvent)
  const live = sessionActiveRuns.get(sessionId)
  // The normalized event is returned here too, so the result does not tell a caller whether it was
  // applied.
  if (!live || live.finished || isStaleSessionRunEvent(live, event)) return event

  // Has to come first: the checkpoint, the bubble and the panels below all read the updated
  // record.
  applyAgentRunEventToLive(live, event)
  if (event.type !== 'run_start') pushAgentServiceProgress(sessionId, live)
  const { runId, trace, streamContent } = live
  if (runId && CHECKPOINTED_TYPES.has(event.type))
    void maybeSaveRunningTraceCheckpoint(live, { runId, sessionId, trace, streamContent })
  renderLiveRunFromEvent(sessionId, live, event)
  // The bubble must still be in the page, as a rebuild or a session switch may have removed it.
  if (event.type === 'done' && sessionId === currentSessionId && live.placeholderEl?.isConnected) {
    attachTtsBarToBubble(live.placeholderEl)
    void maybeAutoReadAssistantBubble(live.placeholderEl)
  }
  scheduleSubagentPanelRefresh(sessionId, live)
  if (PROGRESS_TYPES.has(event.type)) {
    scheduleHistoryListRefresh()
    if (sessionId === currentSessionId) scheduleContextProgressRefresh()
  }
  return event
}

/**
 * For callers that hold the whole trace and text instead of a single event. It turns them into one
 * event and sends that through dispatchAgentRunEvent.
 */
export function updateSessionRunProgress(
  sessionId: string,
  trace: readonly TraceEntry[],
  streamContent: string,
  extra: { runId?: string | null; type?: AgentRunEventType; hitRoundLimit?: boolean } = {},
) {
  const live = sessionActiveRuns.get(sessionId)
  if (!live || isStaleSessionRunEvent(live, extra.runId)) return
  // The first trace with more than preparation in it closes that phase, before the event itself is
  // drawn.
  if (live.inPrepPhase && !isPrepOnlyTrace(trace)) {
    agentPrepStepDone(sessionId, 'llm')
    finishAgentPrepPhase(sessionId)
  }
  // An empty or null id falls back to the live run's. It is spread last below, so the null in
  // `extra` cannot overwrite it.
  const runId = extra.runId || live.runId
  dispatchAgentRunEvent(sessionId, agentRunEventFromTrace(sessionId, trace, streamContent, { ...extra, runId }))
}
