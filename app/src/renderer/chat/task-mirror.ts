// Tells the agent service of the main process how one of its tasks is going, so that whoever handed it over can watch.
// The user's own turns are told of too, but only while a phone is there to see them: each report carries the whole trace.
import type { AgentServiceTaskCompletion } from '../../agent/turn/agent-service-task.ts'
import { type AgentPrepStep, cloneTrace, type TraceEntry } from '../../foundation/messages/run-events.ts'
import { bridge } from '../core/bridge.ts'
import { type SessionActiveRun, sessionActiveRuns } from '../sessions/chat-state.ts'

const MOBILE_TRACE_PUSH_INTERVAL_MS = 100
const MOBILE_TRACE_STREAM_INTERVAL_MS = 20

interface Push {
  at: number
  rounds: number
  signature: string
  /** The timer of the push that waits to follow it. */
  next?: number
}

const lastPushes = new WeakMap<SessionActiveRun, Push>()
/** The ids of the runs that were reported as going on, and not yet as ended. */
const unended = new Set<string>()
let isPhonePaired = false

const isMirrored = (live: SessionActiveRun) => live.agentServiceRequestId || (isPhonePaired && !live.inBackground)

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

function mobileTracePushIntervalMs({ trace, streamContent }: SessionActiveRun, last: Push) {
  const sameRound = trace.length > 0 && trace.length === last.rounds
  const streaming = streamContent || !trace.at(-1)?.tools.some(({ pending }) => pending)
  return sameRound && streaming ? MOBILE_TRACE_STREAM_INTERVAL_MS : MOBILE_TRACE_PUSH_INTERVAL_MS
}

function sendProgress(sessionId: string, live: SessionActiveRun) {
  const { agentServiceRequestId: requestId, trace, streamContent } = live
  const last = lastPushes.get(live)
  const signature = mobileTraceStructureSig(trace)
  clearTimeout(last?.next)
  lastPushes.set(live, { at: Date.now(), rounds: trace.length, signature })
  unended.add(live.runId)
  const textOnly = streamContent && signature === last?.signature
  bridge.agentServiceTaskProgress?.({ requestId, sessionId, streamContent, ...(!textOnly && { trace }) })
}

/** Throttled, except at the run's end. A push that has to wait carries the state of the moment at which it goes out. */
export function pushAgentServiceProgress(sessionId: string, live: SessionActiveRun) {
  if (!isMirrored(live)) return
  const last = lastPushes.get(live)
  const wait = last ? last.at + mobileTracePushIntervalMs(live, last) - Date.now() : 0
  if (!last || wait <= 0 || live.finished) return sendProgress(sessionId, live)
  last.next ??= setTimeout(() => sessionActiveRuns.get(sessionId) === live && sendProgress(sessionId, live), wait)
}

/** The end of a run that is no task is reported only when its progress was. */
export function pushAgentServiceCompletion(runId: string, report: AgentServiceTaskCompletion) {
  if (unended.delete(runId) || report.requestId)
    bridge.agentServiceTaskCompleted?.({ ...report, trace: report.trace && cloneTrace(report.trace) })
}

/** A phone that has just come has heard nothing yet. */
function notePhones(anyPaired: boolean) {
  isPhonePaired = anyPaired
  for (const [sessionId, live] of sessionActiveRuns) {
    if (!anyPaired || live.finished || !isMirrored(live)) continue
    clearTimeout(lastPushes.get(live)?.next)
    lastPushes.delete(live)
    sendProgress(sessionId, live)
  }
}

export function initTaskMirror() {
  bridge.onPhonePaired?.(notePhones)
  void bridge.isPhonePaired?.().then(notePhones)
}
