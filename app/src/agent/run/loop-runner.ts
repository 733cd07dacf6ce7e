// Drives one agent run from the host's side: the core makes the model calls, this loop prepares them, carries out their
// tool calls, and turns every way in which a run can end into one result or one error. All runs of the program come here.

import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { isFilled, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type {
  ChatMessage,
  ContentChannel,
  CoreEvent,
  CoreToolSchema,
  FoldFact,
  LlmUsage,
  LoopDelegate,
  RunAnswer,
  RunDone,
  RunStartParams,
  RunTransport,
  ToolResultInput,
} from '../../foundation/core-client/core-protocol.ts'
import { getChannelPolicy } from '../../foundation/llm/llm-channel.ts'
import { recordLlmUsage } from '../../foundation/llm/llm-complete.ts'
import { llmRawTapEnabled } from '../../foundation/llm/llm-raw-tap.ts'
import {
  createAbortError,
  isAbortError,
  isContextOverflowError,
  isTransientLlmError,
  type LlmReconnectWait,
  raceAbortable,
  runWithLlmReconnectRetry,
  throwIfAborted,
} from '../../foundation/llm/llm-reconnect-retry.ts'
import {
  buildLlmHeadersFromConfig,
  type LlmHeaderConfig,
  resolveLlmEndpoint,
} from '../../foundation/llm/llm-request.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { type AgentLoopSpec, getAgentLimits, resolveAgentLoopSpec } from '../../foundation/settings/agent-limits.ts'
import { type FoldSpec, resolveFoldSpec } from '../../foundation/settings/input-budget.ts'
import type { ModelSettingsInput } from '../../foundation/settings/model-api-config.ts'
import {
  isThinkingSupported,
  normalizeThinkingLevel,
  thinkingEffortValue,
  thinkingSupportFromSettings,
} from '../../foundation/settings/thinking-effort.ts'
import { isMutatingAgentTool } from '../catalog/tool-names.ts'
import type { LoopCompactionHandler } from '../context/compaction-loop.ts'
import type { ContextAudit } from '../context/completion-fold.ts'
import { capDelegateResults } from '../tool-results/tool-result-cap.ts'
import { replyHasToolCallMarkup } from '../turn/turn-delivery.ts'
import { applyTurnEndSynthesis, type TurnSynthesisOptions } from '../turn/turn-synthesis.ts'
import { clearPendingVisionImages } from '../vision/vision-buffer.ts'
import { createRequestSnapshotWriter, resolveSnapshotLimits } from './request-snapshot.ts'
import { attachRoundPrepare, createRoundPreparation, handleFoldFact } from './round-prepare.ts'
import { createRunStallWatchdog } from './run-stall-watchdog.ts'
import { executeDelegateBatch, type ToolExecutor } from './tool-batch.ts'

const STALL_CHECK_MS = 30_000
/** A core that works answers a cancellation at once. */
const CANCEL_WAIT_MS = 2000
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
  /** Hears of a batch with a tool that changes something before any of its tools runs; turn undo wants to know. */
  beginToolBatch?: (() => void) | null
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
  done: RunDone
  synthesis_start: { runId: string; trace: TraceEntry[] }
  synthesis_delta: { runId: string; content: string }
  synthesis_done: { runId: string; content?: string; failed?: boolean; trace: TraceEntry[] }
  turn_overflow_stopped: InRound & { llmError: string }
  loop_failed: {
    /** Enough to take the turn up again from its start. */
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

export function setLoopRunnerLog(sink?: ((line: string) => void) | null): void {
  installedLog = typeof sink === 'function' ? sink : null
}

// ---- Start parameters ----------------------------------------------------------------------------------------------

export function resolveChatUrl(baseUrl: string | null | undefined): string {
  const url = resolveLlmEndpoint(baseUrl, 'chat')
  if (!url) throw new Error('LLM baseUrl 未配置')
  return url
}

export function applyResolvedLoopSpec(
  startParams: StartParams | null | undefined,
  spec: Partial<AgentLoopSpec> | null | undefined,
  foldSpec: Partial<FoldSpec> | null | undefined,
): StartParams {
  const params = { ...startParams }
  for (const budget of ['maxToolCalls', 'maxRounds'] as const)
    if (!isFilled(params[budget]) && isFilled(spec?.[budget])) params[budget] = spec![budget]
  const tokenBudget = Number(foldSpec?.tokenBudget)
  if (tokenBudget > 0) {
    params.tokenBudget = tokenBudget
    params.triggerRatio = Number(foldSpec?.triggerRatio) || 0
  }
  return params
}

const newRunId = () => `run-${Date.now()}-${randomSuffix(8)}`

// ---- Failures ------------------------------------------------------------------------------------------------------

const CANCELLED_RE = /AGENT_CANCELLED|CORE_RPC_CANCELLED|run 已取消|已停止/i
const codeOf = (error: unknown) => textOf((error as { code?: unknown } | null)?.code)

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

/** What the core has sent of the present round. */
interface HeardRound {
  content: string
  reasoning: string
  usage: LlmUsage | null
  model: string
}
const nothingHeard = (): HeardRound => ({ content: '', reasoning: '', usage: null, model: '' })

type EndReason = 'completed' | 'round_limit' | 'context_overflow' | 'aborted' | 'superseded' | 'error'

/** Fails with the cancellation error when the run is stopped, else with what went wrong. */
export async function runRustAgentLoop(options: AgentLoopOptions): Promise<LoopResult> {
  const activeRun = {}
  activeRuns.add(activeRun)
  try {
    const run = createRun(options)
    try {
      run.begin()
      const result = await run.playRounds()
      // Not awaited: the run is over, and no longer counted as active, while its missing answer is being written.
      return options.turnEndSynthesis ? run.writeMissingAnswer(result) : result
    } catch (error) {
      return await run.settleFailure(error)
    } finally {
      run.end()
    }
  } finally {
    activeRuns.delete(activeRun)
  }
}

function createRun(options: AgentLoopOptions) {
  const { coreBridge, llm, signal, settings, userData, contextTierId } = options
  const limits = getAgentLimits(userData, contextTierId)
  const log = options.log ?? installedLog ?? console.warn
  const watchdog = createRunStallWatchdog({ warnMs: limits.runStallWarnMs, abortMs: limits.runStallAbortMs })
  const emit: LoopPhaseListener = (...event) => options.onPhase?.(...event)

  const runId = newRunId()
  const startedAt = Date.now()
  const sessionId = trimmed(options.sessionId || llm.sessionId)
  const source = options.runSource || 'chat'
  const label = `run=${runId} session=${sessionId || '-'} source=${source}`

  const loopSpec = { ...resolveAgentLoopSpec(settings, userData, contextTierId), ...options.loopSpec }
  const tools = options.startParams?.tools ?? []
  const toolsChars = JSON.stringify(tools).length
  const model = textOf(options.startParams?.model)
  const foldSpec = options.foldSpec ?? resolveFoldSpec({ userData, model, contextTierId, toolsChars })
  const startParams = applyResolvedLoopSpec(options.startParams, loopSpec, foldSpec)
  const messages = Array.isArray(startParams.messages) ? startParams.messages : []

  const policy = getChannelPolicy(model)
  const contentChannel: ContentChannel = policy.singleChannel ? 'reasoning' : 'answer'
  const thinks = isThinkingSupported(thinkingSupportFromSettings(settings, model, options.modelRoute))
  const transport: RunTransport = {
    runId,
    url: resolveChatUrl(llm.baseUrl),
    stream: options.useStream !== false,
    llm: {
      baseUrl: llm.baseUrl,
      apiKey: llm.apiKey ?? '',
      headers: buildLlmHeadersFromConfig(llm, { runId }),
      authMode: llm.authMode ?? '',
    },
    contentChannel,
    echoReasoning: policy.echoReasoning,
    reasoningEffort: thinks ? thinkingEffortValue(normalizeThinkingLevel(startParams.reasoningEffort)) : '',
  }

  let round = 0
  let heard = nothingHeard()
  let runUsage: LlmUsage | null = null
  /** Null until the first batch of tools: from then on the run can't be started again. */
  let results: ToolResultInput[] | null = null
  let reconnectWaits = 0
  let toolCount = 0
  let endReason: EndReason = 'aborted'
  const opened: (() => void)[] = []

  // ---- Beginning and end ----

  function begin(): void {
    // Both stand before the first request: the core streams, and asks for its messages, while that is still open.
    opened.push(coreBridge.onCoreEvent?.(onCoreEvent) ?? (() => {}))
    log(`[zolvar:agent] run.start ${label} model=${model}`)
    const sampler = setInterval(checkProgress, STALL_CHECK_MS).unref()
    opened.push(() => clearInterval(sampler))
    const acceptsImages = options.browserVision === true
    const snapshots = createRequestSnapshotWriter({
      invoke: coreBridge.invoke,
      sessionId,
      source,
      limits: resolveSnapshotLimits(userData, contextTierId),
    })
    const prepareRound = createRoundPreparation({
      runId,
      model,
      tools,
      toolsChars,
      userData,
      contextTierId,
      acceptsImages,
      contextAudit: options.contextAudit,
      signal,
      watchdog,
      snapshots,
      onPhase: emit,
      currentRound: () => round,
    })
    opened.push(attachRoundPrepare(coreBridge, runId, prepareRound))
    if (acceptsImages) opened.push(() => clearPendingVisionImages(runId))
    emit('start', { runId, model })
  }

  function end(): void {
    for (const close of opened) close()
    const by = endReason === 'superseded' ? ` supersededBy=${messageOf(signal?.reason)}` : ''
    const counts = `rounds=${round} tools=${toolCount} durationMs=${Date.now() - startedAt}`
    log(`[zolvar:agent] run.end ${label} reason=${endReason} ${counts}${by}`)
  }

  function checkProgress(): void {
    const stall = watchdog.check(Date.now(), runId)
    if (!stall) return
    log(stall.message)
    // The core then answers the open or the next request as cancelled, and the run ends by that.
    if (stall.level === 'abort') coreBridge.invoke('agent.run.cancel', { runId }).catch(() => {})
  }

  function onCoreEvent(event: CoreEvent): void {
    if (event.runId !== runId) return
    if (event.type === 'agent.usage') {
      const usage = event.usage ?? null
      runUsage = usage
      heard.usage = usage
      heard.model = usage ? event.model : ''
      if (usage) recordLlmUsage(usage, event.model || model)
    } else if (event.type === 'agent.delta') {
      heard.content += event.content ?? ''
      heard.reasoning += event.reasoning ?? ''
      watchdog.note('llm_delta')
      const { content, reasoning } = heard
      emit('llm_delta', { runId, round, content, reasoning, contentChannel, hasToolCalls: false })
    }
  }

  // ---- Requests ----

  function send(): Promise<RunAnswer> {
    const fields = { ...transport, includeRaw: llmRawTapEnabled() }
    watchdog.note(results ? 'agent.run.tools' : 'agent.run.start')
    const answer = results
      ? coreBridge.invoke('agent.run.tools', { results, ...fields })
      : coreBridge.invoke('agent.run.start', { ...startParams, messages, ...fields } as RunStartParams)
    return raceAbortable(answer, signal)
  }

  /** Only before any output: a second start would repeat it. */
  const canRestart = () => !heard.content && !heard.reasoning && !runUsage

  async function startRun(): Promise<RunAnswer> {
    const answer = await runWithLlmReconnectRetry(send, {
      signal,
      isTransient: (error) => canRestart() && isTransientLlmError(error),
      maxRetries: loopSpec.llmMaxRetries,
      baseDelayMs: loopSpec.llmRetryBaseMs,
      maxDelayMs: loopSpec.llmMaxRetryDelayMs,
      maxWaitMs: loopSpec.llmReconnectMaxWaitMs,
      onWait({ attempt, waitMs, remainingMs, maxRetries, maxWaitMs, error }) {
        reconnectWaits++
        watchdog.note('llm_reconnect_wait')
        const seconds = Math.max(1, Math.round(waitMs / 1000))
        log(`模型接口连接中断，${seconds}s 后自动重试（第 ${attempt} 次）`)
        const numbers = { attempt, waitMs, remainingMs, maxRetries, maxWaitMs }
        emit('llm_reconnect_wait', { runId, round, ...numbers, error: messageOf(error) })
      },
    })
    reconnectWaits = 0 // recovered: a later failure is another one
    return answer
  }

  // ---- Rounds ----

  async function playRounds(): Promise<LoopResult> {
    for (;;) {
      throwIfAborted(signal)
      heard = nothingHeard()
      emit('llm_request', { runId, model, round })
      const answer = (await (results ? send() : startRun())) as RunAnswer | null
      watchdog.note(`agent_run_${answer?.phase || 'unknown'}`)
      const { compactMessages } = options
      await handleFoldFact({
        fact: answer?.compacted,
        compactMessages,
        runId,
        round,
        onPhase: emit,
        userData,
        sessionId,
      })

      const delegates = answer?.phase === 'need_tools' && Array.isArray(answer.delegates) ? answer.delegates : []
      emit('llm_response', {
        runId,
        round,
        toolCalls: delegates.length,
        model: heard.model || model,
        content: heard.content,
        reasoning: heard.reasoning,
        usage: heard.usage,
        persistRound: true,
      })
      round++
      if (answer?.phase !== 'need_tools') return finish(answer)
      results = await runTools(delegates)
    }
  }

  async function runTools(delegates: LoopDelegate[]): Promise<ToolResultInput[]> {
    if (delegates.some(({ name }) => isMutatingAgentTool(name))) options.beginToolBatch?.()
    emit('delegate_start', { runId, delegates })
    watchdog.note('delegate')
    toolCount += delegates.length
    log(`工具执行: ${delegates.map(({ name }) => name || 'tool').join(', ') || '（空）'}`)
    const delegateTool: ToolExecutor =
      options.delegateTool ?? ((name, args) => ({ error: `delegate not implemented: ${name}`, args }))
    const rows = await executeDelegateBatch(delegates, delegateTool, emit, runId, signal)
    return capDelegateResults(rows, getAgentLimits(userData, contextTierId).toolResultMaxJson)
  }

  /** A model's call that did not arrive as one looks like an answer; the log is where that can be found out. */
  function reportLostToolCalls(): void {
    const { content, reasoning } = heard
    if (replyHasToolCallMarkup(content))
      log(
        '本轮正文里含残留工具调用标记（上游把 tool_call 写成了文本，如 <| |DSML| | invoke>）' +
          ' —— 那条工具没有执行；换能正常回结构化 tool_calls 的端点/中转后重跑',
      )
    const tokens = Number(runUsage?.completion_tokens ?? runUsage?.completionTokens)
    if (tokens > 0 && !content.trim() && !reasoning.trim())
      log(
        `本轮上游返回空回复（无正文 / 无思考 / 无工具调用，completion_tokens=${tokens}）` +
          ' —— 常见于中转把 tool_calls 吞掉（DSML→tool_calls 翻译失败）',
      )
  }

  function finish(answer: RunDone | null): LoopResult {
    // A run at its limit ends without another model call.
    if (answer?.hitRoundLimit !== true) reportLostToolCalls()
    if (answer?.phase !== 'done') {
      const { phase, message } = (answer ?? {}) as { phase?: string; message?: string }
      throw new Error(message || `agent.run 未知阶段: ${phase || 'null'}`)
    }
    emit('done', { ...answer, runId: answer.runId || runId })
    endReason = answer.hitRoundLimit === true ? 'round_limit' : 'completed'
    return answer
  }

  function writeMissingAnswer(done: LoopResult): Promise<LoopResult> {
    return applyTurnEndSynthesis({
      done,
      llm: transport.llm,
      signal,
      onPhase: emit as (phase: string, data: object) => void,
      userData,
      model,
      coreBridge,
      fetchSynthesisOnce: options.fetchSynthesisOnce,
    })
  }

  /** The result of a run that a full context has stopped; every other failure is thrown. */
  async function settleFailure(error: unknown): Promise<LoopResult> {
    if (isCancelledRpcError(error)) {
      if (signal?.aborted && codeOf(signal.reason) === 'RUN_SUPERSEDED') endReason = 'superseded'
      await abortSidecarRun(coreBridge, runId)
      throw createAbortError()
    }
    if (isContextOverflowError(error)) {
      endReason = 'context_overflow'
      emit('turn_overflow_stopped', { runId, round, llmError: messageOf(error) })
      await abortSidecarRun(coreBridge, runId)
      const stop = { overflowStopped: true, stopReason: 'context_overflow', stopNote: OVERFLOW_NOTE } as const
      return { phase: 'done', runId, content: heard.content, ...stop }
    }
    endReason = 'error'
    // The opening words tell a window, where the code is lost, that sending again may help.
    const failure =
      reconnectWaits && error instanceof Error
        ? codedError(codeOf(error), `已自动重连 ${reconnectWaits} 次仍未恢复：${error.message}`, { cause: error })
        : error
    emit('loop_failed', { checkpoint: { runId, model, messages, tools }, error: messageOf(failure) })
    throw failure
  }

  return { begin, playRounds, writeMissingAnswer, settleFailure, end }
}
