// The steps that a turn's bubble shows until the model begins to think.

import type { AgentRunEventInput } from '../../../foundation/messages/run-events.ts'
import { type AgentPrepStep, isPrepOnlyTrace, type TraceEntry } from '../../../foundation/messages/run-events.ts'
import { sessionActiveRuns } from '../../sessions/chat-state.ts'
import { emitAgentRunEvent } from '../emit-run-event.ts'

/**
 * Applies to the reason of a skipped step; details from the host are not cut here.
 */
const DETAIL_MAX_CHARS = 420

/** In display order. */
const AGENT_PREP_STEP_DEFS = [
  { id: 'undo', label: '创建文件快照' },
  { id: 'remote_core', label: '等待远程索引引擎' },
  { id: 'codebase', label: '索引代码库' },
  { id: 'graph', label: '结构索引' },
  { id: 'memory', label: '加载项目记忆' },
  { id: 'skills_mcp', label: '加载技能 / MCP' },
  { id: 'tools', label: '组装工具列表' },
  { id: 'llm', label: '请求模型' },
] as const

/**
 * Derived from the list above, so a step added there is a valid id at once.
 */
export type AgentPrepStepId = (typeof AGENT_PREP_STEP_DEFS)[number]['id']

/**
 * Steps begin as pending, but a local turn has no remote engine to wait for, so that step is
 * skipped from the start.
 */
export function initAgentPrepSteps(sessionId: string, requestId: string, isRemote: boolean): void {
  const steps = AGENT_PREP_STEP_DEFS.map(
    (step): AgentPrepStep => ({ ...step, status: step.id === 'remote_core' && !isRemote ? 'skipped' : 'pending' }),
  )
  // These fields replace the default `meta` as a whole, which is why the steps are named in it
  // again.
  emitAgentPrepUpdate(sessionId, steps, { requestId: requestId || null, meta: { prepSteps: steps, prepInit: true } })
}

/**
 * Does not close the step before it. Several steps may be active at once, and each needs its own
 * end.
 */
export function agentPrepStepStart(sessionId: string, stepId: AgentPrepStepId): void {
  changeOpenStep(sessionId, stepId, { status: 'active' })
}

/** What the host does while a turn waits for it. */
export function noteRemoteProgress(detail: string): void {
  // The report names no session, so it goes to each live run whose remote step is active. Runs
  // that have not reached that step, or are past it, stay as they are.
  for (const [sessionId, { prepSteps }] of sessionActiveRuns) {
    const isWaiting = prepSteps?.some(({ id, status }) => id === 'remote_core' && status === 'active')
    if (isWaiting) changeOpenStep(sessionId, 'remote_core', { detail })
  }
}

/**
 * A step that was never started can be closed too, since pending counts as open.
 */
export function agentPrepStepDone(sessionId: string, stepId: AgentPrepStepId): void {
  changeOpenStep(sessionId, stepId, { status: 'done' })
}

export function agentPrepStepSkip(sessionId: string, stepId: AgentPrepStepId, reason = ''): void {
  const detail = reason.trim().slice(0, DETAIL_MAX_CHARS)
  // With a blank reason `detail` is left out of the change, so one that was set earlier stays.
  changeOpenStep(sessionId, stepId, { status: 'skipped', ...(detail && { detail }) })
}

/** Steps that are reported afterwards change nothing. */
export function finishAgentPrepPhase(sessionId: string): void {
  const live = sessionActiveRuns.get(sessionId)
  if (!live) return
  live.inPrepPhase = false
  // With the list gone, `changeOpenStep` finds nothing to change, which is what silences late
  // reports.
  delete live.prepSteps
}

/** The checklist is no thinking worth keeping. */
export const hasRealThinking = (trace: TraceEntry[] | undefined): trace is TraceEntry[] =>
  !!trace?.length && !isPrepOnlyTrace(trace)

/**
 * The way by which starting, finishing, skipping and remote details all change a step. Done and
 * skipped are final: a step that was skipped and is then reported done stays skipped.
 */
function changeOpenStep(
  sessionId: string,
  id: AgentPrepStepId,
  change: Partial<Pick<AgentPrepStep, 'status' | 'detail'>>,
) {
  const steps = sessionActiveRuns.get(sessionId)?.prepSteps
  const open = steps?.find((step) => step.id === id && (step.status === 'pending' || step.status === 'active'))
  if (!steps || !open) return
  // Sends a new list with one new record in it, and leaves the steps held by the run unaltered.
  emitAgentPrepUpdate(
    sessionId,
    steps.map((step) => (step === open ? { ...step, ...change } : step)),
  )
}

/** The event brings the steps into the live run, where they never replace thinking that is already shown. */
function emitAgentPrepUpdate(sessionId: string, prepSteps: AgentPrepStep[], fields: AgentRunEventInput = {}) {
  // The checklist travels as a trace of a single row in round 0, without tools, so it takes the
  // same way to the bubble as real rounds.
  const row: TraceEntry = { round: 0, phase: 'prep', thought: '准备中', fullThought: '准备中', tools: [], prepSteps }
  const runId = sessionActiveRuns.get(sessionId)?.runId
  // `fields` comes last so that the first event can set its own `meta` and request id.
  emitAgentRunEvent(sessionId, 'prep', { runId, trace: [row], phase: 'prep', meta: { prepSteps }, ...fields })
}
