// Saves the trace of a running turn now and then, so that a crash leaves its progress in the ledger. Traces grow to
// megabytes and the ledger takes one write at a time: hence the throttle, and only the changed tail is sent. A call that
// changes something is stored as it begins: after a crash the next turn would do it again. So is a whole answer, for its
// check may take long.

import { mayHaveActed } from '../../../agent/catalog/tool-sets.ts'
import { traceToolsOf } from '../../../agent/turn/turn-delivery.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import type { SessionActiveRun } from '../../sessions/chat-state.ts'
import { liveRunOf } from '../turn-failure.ts'
import type { SendTurnState } from '../turn-state.ts'
import { saveAssistantTraceRecord } from './run-records.ts'
import { buildAgentStateSnapshot, metaToRecover } from './state-snapshot.ts'

const TRACE_CHECKPOINT_INTERVAL_MS = 2500
/** While only thoughts grow. */
const TRACE_CHECKPOINT_FORCE_MS = 30_000
/** So much more of an answer is worth a save: a quit or a crash would lose what the user is reading. */
const ANSWER_STEP_CHARS = 1000

export interface TraceCheckpointRequest {
  runId: string
  sessionId: string
  /** Held by reference, and cut only when its save starts. */
  trace: TraceEntry[]
  streamContent: string
}

interface Checkpoints {
  acceptedAt: number
  signature: string
  /** Calls so far that may have changed something. */
  changes: number
  hasAnswer: boolean
  isSaving: boolean
  /** The turn may stay as it is for long, so what comes within the interval is looked at again after it. */
  later?: ReturnType<typeof setTimeout>
  /** The newest request that came during a save. */
  waiting?: TraceCheckpointRequest
  /** What the ledger holds: `count` rows, of which all but the last had this fingerprint. */
  cursor?: { count: number; fingerprint: number }
}

const checkpointsByRun = new WeakMap<SessionActiveRun, Checkpoints>()

export function maybeSaveRunningTraceCheckpoint(live: SessionActiveRun, request: TraceCheckpointRequest): void {
  if (live.traceCheckpointClosed || !request.trace.length) return
  const state = checkpointsByRun.get(live) ?? {
    acceptedAt: 0,
    signature: '',
    changes: 0,
    hasAnswer: false,
    isSaving: false,
  }
  checkpointsByRun.set(live, state)
  const elapsed = Date.now() - state.acceptedAt
  clearTimeout(state.later)
  const changes = traceToolsOf(request.trace).filter(({ name }) => mayHaveActed(name)).length
  const hasAnswer = live.loopReturned === true
  const isUrgent = changes !== state.changes || (hasAnswer && !state.hasAnswer)
  if (elapsed < TRACE_CHECKPOINT_INTERVAL_MS && !isUrgent) {
    const again = () => maybeSaveRunningTraceCheckpoint(live, request)
    state.later = setTimeout(again, TRACE_CHECKPOINT_INTERVAL_MS - elapsed)
    return
  }
  const answerSteps = Math.floor(request.streamContent.length / ANSWER_STEP_CHARS)
  const signature = `${buildTraceCheckpointSignature(request.trace)}:${hasAnswer}:${answerSteps}`
  if (signature === state.signature && elapsed < TRACE_CHECKPOINT_FORCE_MS) return

  Object.assign(state, { acceptedAt: Date.now(), signature, changes, hasAnswer, waiting: request })
  if (!state.isSaving) void saveWaitingCheckpoints(live, state)
}

/** Before a turn's last write, which a checkpoint would turn back to "running". */
export function closeTraceCheckpoints(turn: SendTurnState): void {
  const live = liveRunOf(turn)
  if (live) live.traceCheckpointClosed = true
}

async function saveWaitingCheckpoints(live: SessionActiveRun, state: Checkpoints) {
  state.isSaving = true
  const userMessageId = await live.ensureUserLocalMsgId?.()
  while (state.waiting && !live.traceCheckpointClosed) {
    const { runId, sessionId, trace, streamContent } = state.waiting
    state.waiting = undefined
    const traceFrom = firstUnsavedRow(trace, state.cursor)
    const cursor = { count: trace.length, fingerprint: tracePrefixFingerprint(trace, trace.length - 1) }
    const { summary, stateSnapshot } = buildAgentStateSnapshot({
      reply: streamContent || '运行中',
      trace,
      status: 'running',
    })
    const isStored = await saveAssistantTraceRecord({
      runId,
      sessionId,
      userMessageId,
      trace: trace.slice(traceFrom),
      traceFrom,
      status: 'running',
      summary,
      // A reply that is recovered has no other source.
      stateSnapshot: { ...stateSnapshot, turnMeta: metaToRecover(live.turnMeta), partialReply: live.streamContent },
    })
    state.cursor = isStored ? cursor : undefined
  }
  state.isSaving = false
}

/** The last stored row goes again, for it was still growing. */
function firstUnsavedRow(trace: TraceEntry[], cursor: Checkpoints['cursor']) {
  if (!cursor || trace.length < cursor.count) return 0
  return tracePrefixFingerprint(trace, cursor.count - 1) === cursor.fingerprint ? cursor.count - 1 : 0
}

const countPending = (tools: readonly TraceTool[]) => tools.filter(({ pending }) => pending).length

/** Changes with a new round, a new tool and a tool that finished; never with thoughts. */
function buildTraceCheckpointSignature(trace: TraceEntry[]) {
  const tools = traceToolsOf(trace)
  return `${trace.length}:${tools.length}:${countPending(tools)}`
}

function tracePrefixFingerprint(trace: TraceEntry[], count: number) {
  const weigh = (row: TraceEntry) => {
    const tools = traceToolsOf([row])
    return 7 * (row.fullThought || row.thought).length + 17 * tools.length + 101 * countPending(tools)
  }
  return trace.slice(0, count).reduce((sum, row) => sum + weigh(row), 31 * count)
}
