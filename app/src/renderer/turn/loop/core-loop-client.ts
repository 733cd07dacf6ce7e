// Runs one segment of a turn in the core's loop, through the main process, and follows it until it has a result.

import { stripToolCallMarkup } from '../../../agent/catalog/tool-call-fallback.ts'
import type { ChatTurnReply, ChatTurnRequest } from '../../../agent/turn/chat-turn.ts'
import { createPhaseRestorer } from '../../../agent/turn/phase-wire.ts'
import { countTraceTools, EMPTY_RESPONSE_MARKER, withPartsBeforePause } from '../../../agent/turn/turn-delivery.ts'
import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { fieldsOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { CoreToolSchema } from '../../../foundation/core-client/core-protocol.ts'
import { LLM_RECONNECT_EXHAUSTED, throwIfAborted } from '../../../foundation/llm/llm-reconnect-retry.ts'
import { sealTraceRow } from '../../../foundation/messages/run-events.ts'
import { resolveComposerThinkingEffortForSend } from '../../composer/model-pick/resolve-model.ts'
import { bridge } from '../../core/bridge.ts'
import { modelSupportsMultimodalInSettings } from '../../models/model-capabilities.ts'
import { resolveContextTierId } from '../../models/runtime-settings.ts'
import { settings } from '../../models/settings-store.ts'
import { bootStepDone, bootStepSkip, bootStepStart } from '../../trace/rounds/boot-steps.ts'
import { cancelActiveAgentBackendsForSession, registerActiveAgentBackendCancel } from '../abort.ts'
import { buildSegmentContinueMessages, getAgentMaxRounds, getAgentToolCallLimit } from '../continue-state.ts'
import { sanitizeMessagesForChatApi } from '../prepare/chat-api-messages.ts'
import { applyContextCompaction } from '../prepare/compaction-preflight.ts'
import type { ChatBody, LoopPartialResult, SegmentFailure, SegmentOptions, SegmentResult } from '../turn-state.ts'
import { finishedSegmentTrace } from './core-trace.ts'
import { createLiveTrace, type LiveTrace } from './live-trace.ts'
import { isTransientFetchError } from './model-errors.ts'
import { createPhaseFollower, type RunFacts } from './phase-follower.ts'
import { dropBrokenAnswers } from './trace-segments.ts'
import { isUserAbortError, toUserAbortError } from './user-abort.ts'

const OVERFLOW_REPLY = '上下文仍超限，本轮已停止。思考已保留，可缩短历史后再试。'

/**
 * What the steps of one segment share. `live` and `facts` fill up while phases arrive, so results
 * must be read from them late, not copied at the start.
 */
interface Segment {
  body: ChatBody
  options: SegmentOptions
  live: LiveTrace
  facts: RunFacts
}

/**
 * Marks the phase messages that belong to this segment, and lets a cancel name the run before its
 * id is known.
 */
const newCancelToken = () => `rl-${Date.now()}-${randomSuffix()}`

/** A failed fold always says so; it must not pass for one that was not due. */
function describeCompactionSkip(preflight: { skipped?: string; foldError?: string; llmError?: string }): string {
  // Examples: `error` with the reason "timeout" gives "压缩失败：timeout"; any other code is shown in
  // brackets as a skip, and an empty one as "未知". The reason is cut at 120 characters to fit a
  // boot step.
  const code = trimmed(preflight.skipped)
  const reason = trimmed(preflight.foldError || preflight.llmError).slice(0, 120)
  const head = code === 'error' || code === 'rpc_error' ? '压缩失败' : `跳过（${code || '未知'}）`
  return reason ? `${head}：${reason}` : head
}

async function compactBeforeStart({ body, options, live }: Segment) {
  // The placeholder must come first: the boot steps are patched into the live row, and a patch
  // does nothing while that row doesn't exist.
  live.pushPlaceholder('正在启动 Agent 循环…')
  live.patchBootSteps((steps) => bootStepStart(steps, 'compact_preflight'))
  // Must finish before `chatTurnRequest` reads the messages, since the request is built from this
  // same body.
  const preflight = await applyContextCompaction(body, { sessionId: options.sessionId })
  throwIfAborted(options.signal)
  // One patch closes the first step and opens the next two, so that they are delivered together.
  live.patchBootSteps((steps) => {
    if (preflight.compacted) bootStepDone(steps, 'compact_preflight', '已压缩')
    else bootStepSkip(steps, 'compact_preflight', preflight.skipped ? describeCompactionSkip(preflight) : '未触发')
    bootStepStart(steps, 'ipc_start')
    bootStepStart(steps, 'loop_init')
  })
}

/**
 * Call it only after the compaction, because it reads `body.messages` at that moment. The limits,
 * the context tier and the fallback for the thinking effort are looked up by session, and an
 * effort set in the body comes first.
 */
function chatTurnRequest({ body, options }: Segment, cancelToken: string): ChatTurnRequest {
  const { model, tools = [] } = body
  const { sessionId, modelRoute } = options
  const taskTier = options.taskTier?.taskTier
  return {
    cancelToken,
    sessionId,
    model,
    modelRoute,
    taskTier,
    apiConfig: options.apiConfig,
    runWorkspaceRoot: options.runWorkspaceRoot,
    browserVision: modelSupportsMultimodalInSettings(settings, model, modelRoute),
    contextTierId: resolveContextTierId({ sessionId }),
    contextAudit: options.contextAudit ?? null,
    undoTurnId: options.undoTurnId ?? null,
    turnEndSynthesis: true,
    startParams: {
      model,
      tools,
      taskTier,
      messages: sanitizeMessagesForChatApi(body.messages, tools.length > 0, model),
      maxToolCalls: getAgentToolCallLimit(sessionId),
      maxRounds: getAgentMaxRounds(sessionId),
      reasoningEffort: body.thinkingEffort || resolveComposerThinkingEffortForSend(sessionId),
    },
  }
}

/**
 * Turns the core's reply into the segment's result. After an overflow the live trace is kept as it
 * stands, and the text falls back from the reply to what was streamed, then to a fixed notice.
 * Otherwise the run's own trace replaces the live rows, behind those from before the pause.
 */
function segmentResult({ body, options, live, facts }: Segment, reply: ChatTurnReply): SegmentResult {
  const text = stripToolCallMarkup(reply.content)
  let content = text
  if (reply.overflowStopped) content ||= live.content || OVERFLOW_REPLY
  else {
    const earlier = dropBrokenAnswers(options.trace ?? [])
    // `live.rows` leaves out the sub-agent cards, which would get between the rounds that are
    // matched here. This has to precede `withPartsBeforePause`, which reads the new trace.
    live.replaceRows(finishedSegmentTrace(reply.trace ?? [], earlier, live.rows).map(sealTraceRow))
    // The run itself knows only what was written since the pause.
    if (options.trace?.length && text && !reply.hitRoundLimit) content = withPartsBeforePause(text, live.trace)
  }
  live.setContent(content)
  // Pushes the final state out now instead of leaving it to the thinned-out progress.
  live.deliverNow()

  const hitRoundLimit = Boolean(reply.hitRoundLimit)
  // An empty list counts as none, so that a continuation never starts without its history.
  const messages = reply.messages?.length ? reply.messages : body.messages
  // The reply is spread first, so that the fields below override its own content, trace and flags.
  return {
    ...reply,
    runId: options.runId || facts.coreRunId,
    content: content || EMPTY_RESPONSE_MARKER,
    trace: live.trace,
    hitRoundLimit,
    toolCallsUsed: countTraceTools(live.trace),
    body: hitRoundLimit ? { ...body, messages: buildSegmentContinueMessages(messages, content) } : body,
    tokenUsage: facts.tokenUsage,
  }
}

function partialResult({ body, options, live, facts }: Segment): LoopPartialResult {
  // The run id is taken out, so that only the checkpoint's other fields overlay the body. It is
  // the last choice for `runId`, after the one given in the options and the one the core reported.
  const { runId = null, ...startedWith } = facts.failedCheckpoint ?? {}
  return {
    runId: options.runId || facts.coreRunId || runId,
    content: live.content,
    trace: live.trace,
    body: { ...body, ...startedWith },
    tokenUsage: facts.tokenUsage,
  }
}

/** The error with the trace so far; after a network loss also with what the turn needs to go on. */
function segmentFailure(segment: Segment, caught: unknown): Error & SegmentFailure {
  const { trace } = segment.live
  // Comes first, so that a stop by the user is never treated as a network loss that can be
  // resumed.
  if (isUserAbortError(caught)) return toUserAbortError(caught, { trace })
  const error = caught instanceof Error ? caught : new Error(messageOf(caught))
  const networkLost = isTransientFetchError(error) || fieldsOf(error).code === LLM_RECONNECT_EXHAUSTED
  // Is `false` unless the network was lost and there is a trace; `Object.assign` ignores `false`,
  // so `partialResult` is then absent.
  const resumable = networkLost && trace.length > 0 && { partialResult: partialResult(segment) }
  // Extends the same error object, so its message, code and stack survive.
  return Object.assign(error, { trace }, resumable)
}

/**
 * Listeners and cancel hooks are set up before the first wait and taken down in `finally`,
 * whichever way the segment ends. Errors leave through `segmentFailure`, so callers find the trace
 * on them.
 */
export async function runLoopSegment(
  payload: ChatBody,
  tools: CoreToolSchema[],
  options: SegmentOptions,
): Promise<SegmentResult> {
  const { sessionId, signal } = options
  // A body given in the options is used as it is, and the next line may write into it; the payload
  // is copied so that its own `tools` field stays untouched.
  const body = options.body ?? { ...payload }
  if (tools.length && !options.body?.tools?.length) body.tools = tools

  const cancelToken = newCancelToken()
  const live = createLiveTrace(options.trace ?? [], options.onProgress)
  const { facts, follow, settleCheckpoints, stop } = createPhaseFollower(live, body.model, options)
  const segment: Segment = { body, options, live, facts }

  const cancelBackends = () => cancelActiveAgentBackendsForSession(sessionId)
  // Reads the run id when the cancel happens, not now: until the core has reported one, the token
  // alone, or the id from the options, identifies the run.
  const unregisterCancel = registerActiveAgentBackendCancel(sessionId, () =>
    bridge.agentRustLoopCancel({ cancelToken, runId: facts.coreRunId ?? options.runId }),
  )
  const restore = createPhaseRestorer()
  // Before the request: its first phases arrive while it is still open.
  const unsubscribe = bridge.onAgentRustLoopPhase((message) => {
    // The channel may carry phases of other segments, so the token filters them. After a stop,
    // late phases must not change the trace any more.
    if (message.cancelToken === cancelToken && !signal.aborted) follow(restore(message))
  })
  const offSubagentTrace = bridge.onAgentSubagentTrace?.((message) => {
    if (message.cancelToken === cancelToken && !signal.aborted) message.entries.forEach(live.showCard)
  })
  signal.addEventListener('abort', cancelBackends, { once: true })

  try {
    // A signal that was aborted earlier fires no event, so the listener above would miss it.
    // Inside the `try`, the cleanup still runs.
    throwIfAborted(signal)
    await compactBeforeStart(segment)
    const reply = await bridge.agentRustLoopRun(chatTurnRequest(segment, cancelToken))
    throwIfAborted(signal) // a stop wins over an answer that crossed it
    // The core can end the run although this signal was not aborted; it is then reported as a
    // stop, not as a failure.
    if (reply.aborted) throw toUserAbortError(new Error('已被新消息中断'))
    // Has to come before `segmentResult`, which copies each `checkpointId` from the live rows into
    // the finished trace.
    await settleCheckpoints()
    throwIfAborted(signal)
    return segmentResult(segment, reply)
  } catch (error) {
    throw segmentFailure(segment, error)
  } finally {
    stop()
    unregisterCancel()
    unsubscribe()
    offSubagentTrace?.()
    signal.removeEventListener('abort', cancelBackends)
  }
}
