// Shows the turns that the main process runs by itself as live runs of their sessions: bubble, list and stop button.

import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { AgentRunEvent, AgentRunEventType, TraceEntry } from '../../foundation/messages/run-events.ts'
import { finishSessionActiveRun, reconcileSessionLiveRunUi } from '../chat/live-run.ts'
import { dispatchAgentRunEvent, scheduleHistoryListRefresh, updateSessionRunProgress } from '../chat/run-dispatch.ts'
import { bridge } from '../core/bridge.ts'
import { isSessionBusy, sessionActiveRuns } from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { loadChatFromGateway, refreshSessionAfterBackgroundTurn } from '../sessions/load-session.ts'
import { invalidateSessionMessageCache } from '../sessions/message-cache.ts'
import { registerActiveAgentBackendCancel } from './abort.ts'
import { saveAssistantTraceRecord } from './records/run-records.ts'
import { liveRunOf } from './turn-failure.ts'

const TRACE_SAVE_WAIT_MS = 1500
/**
 * Its keys also decide which events end a run: isLastEvent looks them up, so a type added here
 * ends runs too.
 */
const TRACE_STATUSES: Partial<Record<AgentRunEventType, 'completed' | 'failed' | 'stopped'>> = {
  done: 'completed',
  error: 'failed',
  stopped: 'stopped',
}

export interface BackgroundRun {
  runId: string
  sessionId: string
  /**
   * The latest trace received, replaced whole by each event that carries one.
   */
  trace: TraceEntry[]
  stop(): unknown
  unregisterCancel?: () => void
}

export const isLastEvent = ({ type }: AgentRunEvent) => type in TRACE_STATUSES

/** A session that is busy with another run keeps its bubble. */
export function showBackgroundRun(run: BackgroundRun) {
  const { sessionId, runId } = run
  // Called again for each event of a run that goes on, so this makes the repeats do nothing. A run
  // that found its session busy gets another chance with its next event.
  if (!sessionId || sessionActiveRuns.has(sessionId) || isSessionBusy(sessionId)) return
  // Set before anything is awaited, so that the caller can write progress into it at once. It has
  // no abort controller: a stop goes through the cancel registered below.
  sessionActiveRuns.set(sessionId, {
    runId,
    trace: [],
    streamContent: '',
    placeholderEl: null,
    agentServiceRequestId: '',
    abortController: null,
    workspacePath: null,
    inBackground: true,
  })
  // The same run may be shown a second time once its entry has gone; without this, one press of
  // stop would call its cancel twice.
  run.unregisterCancel?.()
  run.unregisterCancel = registerActiveAgentBackendCancel(sessionId, run.stop)
  syncComposerForActiveSession()
  scheduleHistoryListRefresh()
  invalidateSessionMessageCache(sessionId) // so that the run's user turn stands above its bubble
  void loadChatFromGateway(null, sessionId).then(() => reconcileSessionLiveRunUi(sessionId))
}

export function followBackgroundRun(run: BackgroundRun, event: AgentRunEvent) {
  // An event with a trace is not dispatched but becomes progress of the live run; one without a
  // trace leaves the kept trace as it is.
  if (!event.trace) return void dispatchAgentRunEvent(run.sessionId, event)
  run.trace = event.trace
  updateSessionRunProgress(run.sessionId, run.trace, event.streamContent, { runId: run.runId })
}

/** The trace is stored first, under the id that the stored answer names, so that the reload finds it. */
export async function endBackgroundRun(run: BackgroundRun, event?: AgentRunEvent) {
  const { runId, sessionId } = run
  // Done before any wait, so that a stop pressed during the save no longer calls the cancel of a
  // run that has ended.
  run.unregisterCancel?.()
  const turn = { runSessionId: sessionId, agentRunId: runId }
  const live = liveRunOf(turn)
  // Without a last event there is no status to store, and only the clearing up below is left.
  if (live && event) {
    live.traceCheckpointClosed = true
    const record = { runId, sessionId, trace: live.trace, status: TRACE_STATUSES[event.type], summary: event.summary }
    // The end is held back for at most 1.5 seconds by a slow save.
    await withTimeout(saveAssistantTraceRecord(record), TRACE_SAVE_WAIT_MS, { mode: 'null' })
    dispatchAgentRunEvent(sessionId, event)
  }
  // Asked anew, because during the wait the session's live run may have gone or changed, and
  // another run must not be finished here.
  if (!liveRunOf(turn)) return
  finishSessionActiveRun(sessionId, runId)
  scheduleHistoryListRefresh()
  syncComposerForActiveSession()
  void refreshSessionAfterBackgroundTurn(sessionId)
}

// ---- Those of no plan: of a chat channel, for instance --------------------------------------------------------------

const runs = new Map<string, BackgroundRun>()

export function initBackgroundRuns() {
  bridge.onBackgroundTurn?.((event) => {
    const { runId, sessionId } = event
    if (!runId || !sessionId) return
    const stop = () => bridge.agentStopBackgroundTurn?.({ sessionId })
    // The same object serves all events up to the last, as it holds the cancel registration that
    // the end must remove.
    const run = runs.get(runId) ?? { runId, sessionId, trace: [], stop }
    if (isLastEvent(event)) {
      runs.delete(runId)
      return void endBackgroundRun(run, event)
    }
    runs.set(runId, run)
    showBackgroundRun(run)
    followBackgroundRun(run, event)
  })
}
