// Tells the agent service of the main process how a run is going, so that whoever handed it over can watch.
import type { AgentPrepStep, AgentRunEvent, TraceEntry } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'
import type { SessionActiveRun } from '../sessions/chat-state.ts'

const MOBILE_TRACE_PUSH_INTERVAL_MS = 100
const MOBILE_TRACE_STREAM_INTERVAL_MS = 20

/** Changes whenever the last row shows something else. */
function mobileTraceStructureSig(trace: readonly TraceEntry[]) {
  const last = trace.at(-1)
  if (!last) return ''
  const stepsOf = (steps: AgentPrepStep[] = []) => steps.map(({ id, status }) => `${id}:${status}`).join(',')
  const tools = last.tools.map(({ id, pending, failed, summary = '' }) =>
    [id, pending, failed, summary.length].join(':'),
  )
  const texts = [last.thought.length, last.fullThought.length, last.phase]
  return [trace.length, tools.join(';'), ...texts, stepsOf(last.prepSteps), stepsOf(last.bootSteps)].join('#')
}

function mobileTracePushIntervalMs({ trace, streamContent, lastMobileTraceRoundCount }: SessionActiveRun) {
  const sameRound = trace.length > 0 && trace.length === lastMobileTraceRoundCount
  const streaming = streamContent || !trace.at(-1)?.tools.some(({ pending }) => pending)
  return sameRound && streaming ? MOBILE_TRACE_STREAM_INTERVAL_MS : MOBILE_TRACE_PUSH_INTERVAL_MS
}

function sendProgress(live: SessionActiveRun, sessionId: string, event: AgentRunEvent) {
  const { agentServiceRequestId: requestId, trace, streamContent } = live
  const signature = mobileTraceStructureSig(trace)
  const textOnly = streamContent && signature && signature === live.lastMobileTraceStructureSig
  clearTimeout(live.pendingMobileProgressTimer)
  live.pendingMobileProgressTimer = undefined
  live.lastMobileProgressAt = Date.now()
  live.lastMobileTraceRoundCount = trace.length
  live.lastMobileTraceStructureSig = signature
  const runEvent = textOnly ? { ...event, trace: undefined } : event
  bridge.agentServiceTaskProgress?.({ requestId, sessionId, trace: textOnly ? null : trace, streamContent, runEvent })
}

/** A push that has to wait carries the state of the moment at which it goes out. */
function pushAgentServiceProgress(live: SessionActiveRun, sessionId: string, event: AgentRunEvent) {
  const wait = (live.lastMobileProgressAt ?? 0) + mobileTracePushIntervalMs(live) - Date.now()
  if (live.finished || wait <= 0) sendProgress(live, sessionId, event)
  else live.pendingMobileProgressTimer ??= setTimeout(() => sendProgress(live, sessionId, event), wait)
}

function pushAgentServiceCompletion(live: SessionActiveRun, sessionId: string, runEvent: AgentRunEvent) {
  const { type, runId, summary, streamContent, error } = runEvent
  bridge.agentServiceTaskCompleted?.({
    requestId: '',
    sessionId,
    status: type === 'error' ? 'failed' : type === 'stopped' ? 'stopped' : 'completed',
    runId: runId || live.runId || null,
    summary: summary || streamContent,
    error,
    trace: live.trace,
    runEvent,
  })
}

/** For an event that the record has taken. A task reports its own end; the user's own turns report nothing else. */
export function mirrorRunEvent(live: SessionActiveRun, sessionId: string, event: AgentRunEvent) {
  if (event.type === 'run_start') return
  if (live.agentServiceRequestId) pushAgentServiceProgress(live, sessionId, event)
  else if (live.finished) pushAgentServiceCompletion(live, sessionId, event)
}
