// Drives one agent run from the host's side: the core makes the model calls, this loop prepares them, carries out their
// tool calls, and turns every way in which a run can end into one result or one error. All runs of the program come here.

import { closeFence, withoutCode } from '../../foundation/base/fenced-text.ts'
import { codeOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { runForAnswer } from '../../foundation/core-client/answer-of-call.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type {
  ChatMessage,
  ContentChannel,
  CoreToolSchema,
  FoldFact,
  LlmUsage,
  LoopDelegate,
  RunAnswer,
  RunDone,
  RunStartParams,
  ToolResultInput,
} from '../../foundation/core-client/core-protocol.ts'
import {
  createAbortError,
  isAbortError,
  isContextOverflowError,
  type LlmReconnectWait,
  throwIfAborted,
} from '../../foundation/llm/llm-reconnect-retry.ts'
import type { LlmHeaderConfig } from '../../foundation/llm/llm-request.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { withoutSecrets } from '../../foundation/messages/secret-arguments.ts'
import { type AgentLoopSpec, getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { FoldSpec } from '../../foundation/settings/input-budget.ts'
import type { ModelSettingsInput } from '../../foundation/settings/model-api-config.ts'
import { noteShownToAgent } from '../../services/files/seen-parts.ts'
import { extractToolCallsFromContent, stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import { isMutatingAgentTool, normalizeAgentToolName } from '../catalog/tool-names.ts'
import type { LoopCompactionHandler } from '../context/compaction-loop.ts'
import type { ContextAudit } from '../context/completion-fold.ts'
import { subagentActivityAt } from '../tool-calls/subagent-activity.ts'
import { capDelegateResults } from '../tool-results/tool-result-cap.ts'
import { traceToolMediaPaths } from '../turn/tool-media.ts'
import { traceToolsOf, withAnswerInPassing } from '../turn/turn-delivery.ts'
import { applyTurnEndSynthesis, type TurnSynthesisOptions } from '../turn/turn-synthesis.ts'
import { clearPendingVisionImages } from '../vision/vision-buffer.ts'
import { createRequestSnapshotWriter, resolveSnapshotLimits } from './request-snapshot.ts'
import { attachRoundPrepare, createRoundPreparation, handleFoldFact } from './round-prepare.ts'
import type { RunOutput } from './run-output.ts'
import { createRunOutput } from './run-output.ts'
import { createRunRequests } from './run-requests.ts'
import type { RunSetup } from './run-setup.ts'
import { setUpRun } from './run-setup.ts'
import { executeDelegateBatch, type ToolExecutor } from './tool-batch.ts'

const STALL_CHECK_MS = 30_000
/** Checks that lie further apart had the machine's sleep between them. */
const SLEPT_MS = 2 * STALL_CHECK_MS
/** A whole answer that is a call: local models write it so. */
const BARE_CALL_RE = /^\s*(?:```\w*\s*)?\{\s*"name"\s*:\s*"([^"]+)"\s*,\s*"(?:arguments|parameters)"\s*:/
/** A core that works answers a cancellation at once. */
const CANCEL_WAIT_MS = 2000
const CUT_OFF_NOTE = '——（模型的回答被截断，没有写完。发送「继续」可以接着写，或换一个模型）'
const lostCallNote = (name: string) =>
  `——（模型把工具调用写成了文字，${name} 没有执行。请重发一次，或换一个模型或接口）`
const cutPromptNote = (tokens: number) =>
  `——（模型服务只读了请求末尾的 ${tokens} 个 token，没有看到规则和工具。请把它的上下文长度调到 64000 以上，如环境变量 OLLAMA_CONTEXT_LENGTH，再重启它）`
const UNFINISHED_NOTE = '——（模型说了下一步就停下了，后面没有做。发送「继续」可以接着做）'
const OVERFLOW_NOTE = '上下文已满：本轮到最后一轮为止的内容已交付，可能不完整。'

// ---- What a run takes and gives ------------------------------------------------------------------------------------

/** Without the optional members a run has no streamed text, no quick stop, and sends its transcript as it is. */
export type CoreBridgeLike = Pick<CoreBridge, 'invoke'> &
  Partial<Pick<CoreBridge, 'onCoreEvent' | 'abortPending' | 'onCoreCall'>>

/** The caller's part of the start parameters; fields that are unknown here are passed on. */
export type StartParams = Partial<RunStartParams>

export interface AgentLoopOptions {
  coreBridge: CoreBridgeLike
  llm: LlmHeaderConfig & { baseUrl: string }
  startParams?: StartParams | null
  /** Tells apart models of one name that two suppliers offer. */
  modelRoute?: string | null
  onPhase?: LoopPhaseListener | null
  signal?: AbortSignal | null
  delegateTool?: ToolExecutor | null
  /** Hears of each batch before any of its tools runs, and whether one of them changes something; turn undo wants to know. */
  beginToolBatch?: ((hasChanges: boolean) => void) | null
  compactMessages?: LoopCompactionHandler | null
  /** True unless `false` is given. */
  useStream?: boolean
  /** With the values of the run's tier applied. */
  settings?: ModelSettingsInput
  foldSpec?: FoldSpec | null
  log?: ((line: string) => void) | null
  userData?: string | null
  contextTierId?: string
  loopSpec?: Partial<AgentLoopSpec> | null
  /** Has a missing answer written after the last round. */
  turnEndSynthesis?: boolean
  sessionId?: string | null
  /** `chat` when absent. */
  runSource?: string
  /** Stored with the snapshot of the first request. */
  contextAudit?: ContextAudit | null
  /** The model accepts images. */
  browserVision?: boolean
  /** In place of the model call that writes the missing answer. */
  fetchSynthesisOnce?: TurnSynthesisOptions<LoopResult>['fetchSynthesisOnce']
}

export interface LoopResult {
  phase: 'done'
  runId: string
  /** May be empty. */
  content: string
  trace?: TraceEntry[]
  /** The run's final transcript. */
  messages?: ChatMessage[]
  /** The run used up its rounds or tool calls; a new run can go on from `messages`. */
  hitRoundLimit?: boolean
  overflowStopped?: boolean
  /** The one sign that the answer may be incomplete. */
  stopReason?: 'context_overflow'
  stopNote?: string
  /** The end of `content`, which tells that the answer was cut off or a call of it was not carried out. */
  shortfallNote?: string
}

interface InRound {
  runId: string
  /** From 0. */
  round: number
}

/** What a run reports while it goes on, in the order in which it can occur. */
export interface LoopPhases {
  start: { runId: string; model: string }
  llm_request: InRound & { model: string }
  llm_images_sanitized: InRound
  browser_vision_injected: InRound & { count: number }
  attachment_vision_injected: InRound & { count: number }
  mcp_vision_injected: InRound & { count: number }
  /** The texts of the round so far, not the pieces: whoever forwards them should drop all but the newest. */
  llm_delta: InRound & {
    content: string
    reasoning: string
    contentChannel: ContentChannel
    hasToolCalls: false
  }
  llm_reconnect_wait: InRound &
    Pick<LlmReconnectWait, 'attempt' | 'waitMs' | 'remainingMs' | 'maxRetries' | 'maxWaitMs'> & { error: string }
  compacted: InRound & Pick<FoldFact, 'tokensBefore' | 'tokensAfter' | 'level' | 'triggerSource'>
  llm_response: InRound & {
    toolCalls: number
    model: string
    content: string
    reasoning: string
    usage: LlmUsage | null
    persistRound: true
  }
  delegate_start: { runId: string; delegates: LoopDelegate[] }
  delegate_parallel: { runId: string; count: number; names: string[] }
  delegate_file_parallel: { runId: string; files: number; count: number; names: string[] }
  delegate_result: {
    runId: string
    id: string
    name: string
    arguments: Record<string, unknown>
    result?: unknown
    error?: string
  }
  done: LoopResult
  synthesis_start: { runId: string; trace: TraceEntry[] }
  synthesis_delta: { runId: string; content: string }
  synthesis_done: { runId: string; content?: string; failed?: boolean; trace: TraceEntry[] }
  turn_overflow_stopped: InRound & { llmError: string }
  loop_failed: {
    /** Enough to take the turn up again at the request that failed: the tools before it have run, and must not run twice. */
    checkpoint: { runId: string; model: string; messages: ChatMessage[]; tools: CoreToolSchema[] }
    error: string
  }
}
export type LoopPhase = keyof LoopPhases

/** A listener that tests `phase` knows the type of `data`. */
export type LoopPhaseListener = (...event: { [P in LoopPhase]: [phase: P, data: LoopPhases[P]] }[LoopPhase]) => void

// ---- Of the whole process ------------------------------------------------------------------------------------------

const activeRuns = new Set<object>()
let installedLog: ((line: string) => void) | null = null

/** Runs of any kind, the asking one included. */
export const getActiveAgentLoopCount = () => activeRuns.size

export function setLoopRunnerLog(sink: ((line: string) => void) | null): void {
  installedLog = sink
}

// ---- Failures ------------------------------------------------------------------------------------------------------

const CANCELLED_RE = /AGENT_CANCELLED|CORE_RPC_CANCELLED|run 已取消|已停止/i

function isCancelledRpcError(error: unknown): boolean {
  const name = codeOf(error) || textOf((error as Error | null)?.name)
  return isAbortError(error) || CANCELLED_RE.test(`${name} ${messageOf(error)}`)
}

/** Ends a run in the core and everything of it that the host still waits for. A core that hangs must not hold up a stop. */
export async function abortSidecarRun(bridge: CoreBridgeLike, runId: string): Promise<void> {
  bridge.abortPending?.({ runId, reason: '已停止' })
  await withTimeout(bridge.invoke('agent.run.cancel', { runId }), CANCEL_WAIT_MS, { mode: 'null' })
}

// ---- The run -------------------------------------------------------------------------------------------------------

type EndReason = 'completed' | 'round_limit' | 'context_overflow' | 'aborted' | 'superseded' | 'error'

/** A run on its way. */
interface Run extends RunSetup {
  options: AgentLoopOptions
  output: RunOutput
  /** How far it has come. */
  progress: { rounds: number; tools: number; transcript: ChatMessage[] }
}

/** Fails with the cancellation error when the run is stopped, else with what went wrong. */
export async function runAgentLoop(options: AgentLoopOptions): Promise<LoopResult> {
  const setup = setUpRun(options, options.log ?? installedLog ?? console.warn)
  const progress = { rounds: 0, tools: 0, transcript: setup.messages }
  const run: Run = { ...setup, options, progress, output: createRunOutput(setup, () => progress.rounds) }
  const startedAt = Date.now()
  let endReason: EndReason = 'error'
  const close = open(run)
  try {
    run.log(`[zolvar:agent] run.start ${run.label} model=${run.model}`)
    run.emit('start', { runId: run.runId, model: run.model })
    const result = await playRounds(run)
    endReason = result.hitRoundLimit ? 'round_limit' : 'completed'
    // Not awaited: the run is over, and no longer counted as active, while its missing answer is being written.
    return options.turnEndSynthesis ? writeMissingAnswer(run, result) : result
  } catch (error) {
    endReason = endReasonOf(error, options.signal)
    return await settleFailure(run, endReason, error)
  } finally {
    close()
    const by = endReason === 'superseded' ? ` supersededBy=${messageOf(options.signal?.reason)}` : ''
    const counts = `rounds=${progress.rounds} tools=${progress.tools} durationMs=${Date.now() - startedAt}`
    run.log(`[zolvar:agent] run.end ${run.label} reason=${endReason} ${counts}${by}`)
  }
}

/** All that must stand before the first request, for the core streams and asks back while that is open. Returns its end. */
function open(run: Run): () => void {
  const { runId, sessionId, source, watchdog } = run
  const { coreBridge, userData, contextTierId, contextAudit, signal, browserVision } = run.options
  const limits = resolveSnapshotLimits(userData, contextTierId)
  const prepareRound = createRoundPreparation({
    ...run,
    userData,
    contextTierId,
    contextAudit,
    signal,
    acceptsImages: browserVision === true,
    snapshots: createRequestSnapshotWriter({ invoke: coreBridge.invoke, sessionId, source, limits }),
    onPhase: run.emit,
    currentRound: () => run.progress.rounds,
    onTranscript(messages) {
      run.progress.transcript = messages
    },
  })

  let activityAt = subagentActivityAt()
  let checkedAt = Date.now()
  function checkProgress(): void {
    const now = Date.now()
    const isActive = watchdog.stage === 'delegate' && subagentActivityAt() > activityAt
    if (isActive || now - checkedAt > SLEPT_MS) watchdog.note()
    activityAt = subagentActivityAt()
    checkedAt = now
    const stall = watchdog.check(now, runId)
    if (!stall) return
    run.log(stall.message)
    // The core then answers the open or the next request as cancelled, and the run ends by that.
    if (stall.level === 'abort') coreBridge.invoke('agent.run.cancel', { runId }).catch(() => {})
  }

  activeRuns.add(run)
  const stopListening = coreBridge.onCoreEvent?.(run.output.onCoreEvent)
  const stopPreparing = attachRoundPrepare(coreBridge, runId, prepareRound)
  const sampler = setInterval(checkProgress, STALL_CHECK_MS).unref()
  return () => {
    clearInterval(sampler)
    stopPreparing()
    stopListening?.()
    clearPendingVisionImages(runId)
    activeRuns.delete(run)
  }
}

async function playRounds(run: Run): Promise<LoopResult> {
  const requests = createRunRequests(run.options, run, run.output)
  let answer = await playRound(run, requests.start)
  while (answer?.phase === 'need_tools') {
    const results = await runTools(run, delegatesOf(answer))
    answer = await playRound(run, () => requests.sendResults(results))
  }
  // A run at its limit ends without another model call.
  if (answer?.hitRoundLimit !== true) run.output.reportLostToolCalls()
  if (answer?.phase !== 'done') {
    const { phase, message } = (answer ?? {}) as { phase?: string; message?: string }
    throw new Error(message || `agent.run 未知阶段: ${phase || 'null'}`)
  }
  const trace = run.trace.rowsOf(answer.trace)
  const content = withShortfallNote(run, answer, trace)
  // A coordinator needs the conclusion: what an agent has supposed on its way there would stand before it.
  const isForReader = run.options.turnEndSynthesis && !answer.hitRoundLimit
  const result = {
    ...answer,
    ...(content !== answer.content && { shortfallNote: content.split('\n\n').at(-1) }),
    content: isForReader ? withAnswerInPassing(content, trace, Boolean(answer.cutOff)) : content,
    runId: answer.runId || run.runId,
    trace,
  }
  run.emit('done', result)
  return result
}

/** The answer with what is wrong with it: half a one, for instance, reads like a whole one. */
function withShortfallNote(run: Run, { content, cutOff, promptCutTo }: RunDone, trace: TraceEntry[]): string {
  // A missing one may still be written from what the tools did.
  const withNote = (note: string) => (content.trim() ? `${closeFence(content)}\n\n${note}` : '')
  if (promptCutTo) return withNote(cutPromptNote(promptCutTo))
  if (cutOff) return withNote(CUT_OFF_NOTE)
  const isOffered = (name: string) => run.tools.some((tool) => tool.function.name === name)
  const [, bareCall = ''] = BARE_CALL_RE.exec(content) ?? []
  if (isOffered(bareCall)) return withNote(lostCallNote(bareCall))
  const told = withLostCallNote(content, isOffered)
  if (told !== content || !run.progress.tools) return told
  const showsMedia = traceToolsOf(trace).some((tool) => traceToolMediaPaths(tool).length > 0) // "This is the page:"
  return /[:：][\s*_]*$/.test(content) && !showsMedia ? withNote(UNFINISHED_NOTE) : content
}

/** "I write the file", with the call as mere text after it, reads like a file that was written. */
function withLostCallNote(text: string, isOffered: (name: string) => boolean) {
  const lost = extractToolCallsFromContent(withoutCode(text)).find(({ name }) => isOffered(name))
  return lost ? `${stripToolCallMarkup(text)}\n\n${lostCallNote(lost.name)}`.trim() : text
}

const delegatesOf = (answer: RunAnswer | null) =>
  answer?.phase === 'need_tools' && Array.isArray(answer.delegates) ? answer.delegates : []

async function playRound(run: Run, ask: () => Promise<RunAnswer | null>): Promise<RunAnswer | null> {
  const { runId, sessionId, model, emit, output, progress } = run
  const { signal, compactMessages, userData } = run.options
  const round = progress.rounds
  throwIfAborted(signal)
  output.beginRound()
  emit('llm_request', { runId, model, round })
  const answer = await ask()
  run.watchdog.note(`agent_run_${answer?.phase || 'unknown'}`)
  await handleFoldFact({ fact: answer?.compacted, compactMessages, runId, round, onPhase: emit, userData, sessionId })
  const heard = output.heard()
  const toolCalls = delegatesOf(answer).length
  emit('llm_response', { ...heard, runId, round, toolCalls, model: heard.model || model, persistRound: true })
  progress.rounds++
  return answer
}

async function runTools(run: Run, delegates: LoopDelegate[]): Promise<ToolResultInput[]> {
  const { runId, emit, options } = run
  options.beginToolBatch?.(delegates.some(({ name }) => isMutatingAgentTool(normalizeAgentToolName(name).name)))
  const shown = delegates.map((call) => ({ ...call, arguments: withoutSecrets(call.name, call.arguments) }))
  emit('delegate_start', { runId, delegates: shown })
  run.watchdog.note('delegate')
  run.progress.tools += delegates.length
  run.log(`工具执行: ${delegates.map(({ name }) => name || 'tool').join(', ') || '（空）'}`)
  const delegateTool: ToolExecutor =
    options.delegateTool ?? ((name, args) => ({ error: `delegate not implemented: ${name}`, args }))
  // A batch may take hours while each of its calls gets on.
  const onPhase: LoopPhaseListener = (...event) => {
    run.watchdog.note()
    emit(...event)
  }
  const rows = await runForAnswer(() => executeDelegateBatch(delegates, delegateTool, onPhase, runId, options.signal))
  const shownRows = capDelegateResults(rows, getAgentLimits(options.userData, options.contextTierId).toolResultMaxJson)
  // A sub-agent sees files in the same session, and the session's own agent gets only its summary.
  if (options.runSource !== 'subagent')
    for (const { result } of shownRows) noteShownToAgent(run.sessionId ?? '', runId, result)
  return shownRows
}

function writeMissingAnswer({ options, transport, model, emit }: Run, done: LoopResult): Promise<LoopResult> {
  const { signal, userData, coreBridge, fetchSynthesisOnce } = options
  const onPhase = emit as (phase: string, data: object) => void
  return applyTurnEndSynthesis({
    done,
    llm: transport().llm,
    signal,
    onPhase,
    userData,
    model,
    coreBridge,
    fetchSynthesisOnce,
  })
}

function endReasonOf(error: unknown, signal: AbortSignal | null | undefined): EndReason {
  if (isCancelledRpcError(error)) return codeOf(signal?.reason) === 'RUN_SUPERSEDED' ? 'superseded' : 'aborted'
  return isContextOverflowError(error) ? 'context_overflow' : 'error'
}

/** The result of a run that a full context has stopped; every other failure is thrown. */
async function settleFailure(run: Run, reason: EndReason, error: unknown): Promise<LoopResult> {
  const { runId, model, tools, emit } = run
  if (reason === 'error') {
    emit('loop_failed', {
      checkpoint: { runId, model, messages: run.progress.transcript, tools },
      error: messageOf(error),
    })
    throw error
  }
  const isOverflow = reason === 'context_overflow'
  if (isOverflow) emit('turn_overflow_stopped', { runId, round: run.progress.rounds, llmError: messageOf(error) })
  await abortSidecarRun(run.options.coreBridge, runId)
  if (!isOverflow) throw createAbortError()
  const { content } = run.output.heard()
  return { phase: 'done', runId, content, overflowStopped: true, stopReason: reason, stopNote: OVERFLOW_NOTE }
}
