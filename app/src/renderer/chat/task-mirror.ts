// Tells the agent service of the main process how one of its tasks is going, so that whoever handed it over can watch.
import type { AgentPrepStep, TraceEntry } from '../../foundation/messages/run-events.ts'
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
  const textOnly = streamContent && signature === last?.signature
  bridge.agentServiceTaskProgress?.({ requestId, sessionId, streamContent, ...(!textOnly && { trace }) })
}

/** Throttled, except at the run's end. A push that has to wait carries the state of the moment at which it goes out. */
export function pushAgentServiceProgress(sessionId: string, live: SessionActiveRun) {
  const last = lastPushes.get(live)
  const wait = last ? last.at + mobileTracePushIntervalMs(live, last) - Date.now() : 0
  if (!last || wait <= 0 || live.finished) return sendProgress(sessionId, live)
  last.next ??= setTimeout(() => sessionActiveRuns.get(sessionId) === live && sendProgress(sessionId, live), wait)
}
