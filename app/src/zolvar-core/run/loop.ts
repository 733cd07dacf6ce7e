// The rounds of agent runs: each sends the transcript to the model and hands the tool calls of its answer to the host.

import { isDeepStrictEqual } from 'node:util'
import { codedError } from '../../foundation/base/coded-error.ts'
import { isRecord, parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import type {
  ChatMessage,
  ChatToolCall,
  CoreToolSchema,
  CoreTraceRow,
  FoldFact,
  LoopDelegate,
  RunAnswer,
  RunDone,
  RunStartParams,
  RunToolsParams,
  RunTransport,
  ToolResultInput,
} from '../../foundation/core-client/core-protocol.ts'
import { isContextOverflowError } from '../../foundation/llm/llm-reconnect-retry.ts'
import { estimateToolsTokens } from '../../foundation/llm/token-estimate.ts'
import { withoutSecrets } from '../../foundation/messages/secret-arguments.ts'
import type { CallHost, EmitEvent } from '../dispatch.ts'
import { cancelledFailure } from '../llm/failure.ts'
import { shapeMessages, shapeTools } from '../llm/outgoing.ts'
import { openRawCapture } from '../llm/raw-capture.ts'
import { askModel } from '../llm/request.ts'
import type { ModelAnswer } from '../llm/stream.ts'
import { invalidParams } from '../params.ts'
import { estimateTranscript, foldMessages } from './fold.ts'
import { type PendingCall, traceRound } from './trace.ts'

const CUT_OFF_REASONS = ['length', 'content_filter', 'sensitive']
const NAME_MAX_CHARS = 64
/** The windows of local services are multiples of it. Some keep half of one, and a few tokens of the beginning. */
const WINDOW_STEP_TOKENS = 1024
const FEWEST_CUT_TOKENS = 1000
const PREPARE_TIMEOUT_MS = 60_000
/** The host gives up on a run of which it hears nothing. */
const SIGN_OF_LIFE_MS = 30_000
const CANCEL_MEMORY_MS = 60 * 60_000
const ABANDONED_MS = 24 * 60 * 60_000

interface Run {
  id: string
  model: string
  messages: ChatMessage[]
  /** So many of them the host keeps since the last round. */
  knownToHost: number
  /** What the host wanted sent in the last round. */
  prepared: ChatMessage[]
  tools: CoreToolSchema[]
  maxToolCalls: number
  maxRounds: number
  tokenBudget: number
  triggerRatio: number
  /** Further body fields that the host may set. */
  sampling: Record<string, unknown>
  transport: RunTransport
  /** Requests made and tool calls handed out. */
  rounds: number
  toolCalls: number
  /** Calls whose results the next request brings. */
  pending: PendingCall[]
  /** Of all calls so far. */
  callIds: Set<string>
  trace: CoreTraceRow[]
  lastText: string
  /** The service's own count of the transcript up to this position. */
  observed: { promptTokens: number; position: number } | null
  /** As `RunDone` tells it. */
  promptCutTo?: number
  stop: AbortController
  busy: boolean
  waitingSince: number
}

export interface RunsDeps {
  emit: EmitEvent
  callHost: CallHost
}

/** A budget, where 0 counts and only a missing one is none. */
const budgetOf = (value: unknown) => (Number.isFinite(value) ? Math.max(0, Math.floor(value as number)) : null)

/** Some services encode the arguments twice. */
function decodedOnce(text: string): string {
  const inner = /^\s*"/.test(text) ? parseJsonOrUndefined(text) : text
  return typeof inner === 'string' ? inner : text
}

function parseArguments(text: string): Record<string, unknown> | null {
  if (!text.trim()) return {} // a tool without parameters
  const value = parseJsonOrUndefined(text)
  return isRecord(value) ? value : null
}

/** Function names are checked with the whole history: one that a model has made up would end the turn. */
const sendableName = (name: string) =>
  name
    .trim()
    .replace(/^functions\./, '')
    .replace(/[^\w-]/g, '_')
    .slice(0, NAME_MAX_CHARS) || 'unnamed'

const resultText = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value) ?? 'null'))

export function createRuns({ emit, callHost }: RunsDeps) {
  const runs = new Map<string, Run>()
  /** Cancelled ids with the time of it, oldest first. */
  const cancelled = new Map<string, number>()

  function cancel(runId: string): void {
    const now = Date.now()
    for (const [id, at] of cancelled) {
      if (now - at < CANCEL_MEMORY_MS) break
      cancelled.delete(id)
    }
    cancelled.delete(runId)
    cancelled.set(runId, now)
    runs.get(runId)?.stop.abort()
    runs.delete(runId)
  }

  function dropAbandoned(): void {
    const oldest = Date.now() - ABANDONED_MS
    for (const run of runs.values()) if (!run.busy && run.waitingSince < oldest) runs.delete(run.id)
  }

  // ---- The steps of one round ----

  /** Each pending call gets exactly one answer: services refuse a history with an unanswered call. */
  function takeResults(run: Run, results: ToolResultInput[]): void {
    const byId = new Map(results.map((row) => [row.id, row]))
    for (const { call, traceTool, refusal } of run.pending) {
      const row = byId.get(call.id)
      const error = refusal ?? (row ? row.error : '工具没有返回结果')
      if (error) traceTool.error = error
      else traceTool.result = row?.result
      const content = error ? JSON.stringify({ ok: false, error }) : resultText(row?.result)
      run.messages.push({ role: 'tool', tool_call_id: call.id, content })
    }
    run.pending = []
  }

  function countTokens(run: Run): number | null {
    if (!run.observed) return null
    return run.observed.promptTokens + estimateTranscript(run.messages, run.observed.position)
  }

  function fold(run: Run, force = false, isLastResort = false): FoldFact | undefined {
    if (run.tokenBudget <= 0) return undefined
    const { messages, tokenBudget, triggerRatio } = run
    const observedPromptTokens = countTokens(run)
    const result = foldMessages({ messages, tokenBudget, triggerRatio, observedPromptTokens, force }, isLastResort)
    if (!result.compacted) return undefined
    run.messages = result.messages
    run.knownToHost = 0
    run.observed = null // it counted what is gone now, and would fold again in every round
    const { level, tokensBefore, tokensAfter, tokensBeforeEstimated, triggerSource } = result
    const { foldedToolResults, foldedTexts, foldedImages } = result
    const counts = { foldedToolResults, foldedTexts, foldedImages }
    return { level, tokensBefore, tokensAfter, tokensBeforeEstimated, triggerSource, ...counts }
  }

  /** What the host wants sent in this round; without a usable reply it is the transcript itself. */
  async function prepareMessages(run: Run): Promise<ChatMessage[]> {
    const { messages, knownToHost: known, stop } = run
    run.knownToHost = 0
    try {
      const params = { runId: run.id, round: run.rounds, known, messages: messages.slice(known) }
      const reply = await callHost('round.prepare', params, { timeoutMs: PREPARE_TIMEOUT_MS, signal: stop.signal })
      if (!Array.isArray(reply?.messages)) return messages
      run.knownToHost = reply.known ?? 0
      // A message that the host has shortened comes again in every round. As the same object it is encoded only once.
      const sameAsBefore = (message: ChatMessage, before?: ChatMessage) =>
        before && isDeepStrictEqual(message, before) ? before : message
      run.prepared = reply.messages.map((message, at) =>
        typeof message === 'number' ? messages[message]! : sameAsBefore(message, run.prepared[at]),
      )
      return run.prepared
    } catch {
      return messages // a cancelled run ends at the request that follows
    }
  }

  async function ask(run: Run, messages: ChatMessage[], onStreamed: () => void): Promise<ModelAnswer> {
    const { id: runId, tools, transport } = run
    const stream = transport.stream !== false
    const tag = { runId, round: run.rounds, model: run.model }
    const raw = transport.includeRaw ? await openRawCapture(transport.url, stream ? 'stream' : 'json', tag) : undefined
    const body: Record<string, unknown> = {
      ...run.sampling,
      model: run.model,
      messages: shapeMessages(messages, tools.length > 0, transport.echoReasoning === true),
    }
    if (tools.length) body.tools = tools
    if (transport.reasoningEffort) body.reasoning_effort = transport.reasoningEffort
    let heardAt = performance.now()
    const tell = (content: string, reasoning: string) => {
      heardAt = performance.now()
      emit({ type: 'agent.delta', runId, content, reasoning })
    }
    try {
      return await askModel({
        url: transport.url,
        headers: transport.llm?.headers,
        body,
        stream,
        signal: run.stop.signal,
        raw,
        resend: run.rounds > 0,
        onPiece(content, reasoning) {
          onStreamed()
          tell(content, reasoning)
        },
        onGrowth() {
          if (performance.now() - heardAt >= SIGN_OF_LIFE_MS) tell('', '')
        },
      })
    } finally {
      raw?.save()
    }
  }

  /**
   * The tools alone may be too much for a small model. The most important ones stand first, so the last half stays behind.
   * Where the history is what takes the room, a run without its tools would be no help.
   */
  function leaveOutTools(run: Run, messages: ChatMessage[]): boolean {
    if (estimateToolsTokens(run.tools) <= estimateTranscript(messages)) return false
    run.tools = run.tools.slice(0, run.tools.length >> 1)
    return true
  }

  /** What to send in place of a request that was too long, the gentlest means first. */
  function* shorterRequests(run: Run, given: ChatMessage[]): Generator<{ messages: ChatMessage[]; fact?: FoldFact }> {
    // Not prepared again: the host has already given away the images that it had for this round.
    let messages = given
    for (const isLastResort of [false, true]) {
      const fact = fold(run, true, isLastResort)
      if (fact) {
        const { tokenBudget, triggerRatio } = run
        messages = foldMessages({ messages, tokenBudget, triggerRatio, force: true }, isLastResort).messages
        yield { messages, fact }
      }
      while (leaveOutTools(run, messages)) yield { messages }
    }
  }

  /** One answer of the model. While the service finds the context too long, less of it is sent. */
  async function request(
    run: Run,
  ): Promise<{ answer: ModelAnswer; sent: ChatMessage[]; compacted: FoldFact | undefined }> {
    let compacted = fold(run)
    let messages = await prepareMessages(run)
    let streamed = false
    const onStreamed = () => {
      streamed = true
    }
    const shorterOnes = shorterRequests(run, messages)
    for (;;) {
      try {
        return { answer: await ask(run, messages, onStreamed), sent: messages, compacted }
      } catch (error) {
        const shorter = !streamed && isContextOverflowError(error) ? shorterOnes.next().value : undefined
        if (!shorter) throw error
        const { fact } = shorter
        if (fact) compacted = { ...fact, tokensBefore: compacted?.tokensBefore ?? fact.tokensBefore }
        messages = shorter.messages
      }
    }
  }

  /** Calls as the transcript keeps them, with ids that tell them apart: some services count anew in every answer. */
  function readCalls({ callIds: ids }: Run, answer: ModelAnswer): PendingCall[] {
    return answer.toolCalls.map(({ id: givenId, name: givenName, arguments: givenText, ...signature }) => {
      const name = sendableName(givenName)
      const text = decodedOnce(givenText)
      const id = givenId && !ids.has(givenId) ? givenId : `call_${crypto.randomUUID().replaceAll('-', '')}`
      ids.add(id)
      const args = parseArguments(text)
      const refusal = !givenName
        ? '工具调用缺少名称，没有执行'
        : args
          ? undefined
          : '工具参数不是完整的 JSON 对象，没有执行。请重新调用并给出完整参数；内容很长时分几次写'
      const shown = withoutSecrets(name, args ?? {})
      // A broken text must not go back to the service either: many parse it.
      const call: ChatToolCall = {
        id,
        type: 'function',
        function: { name, arguments: shown === args && text ? text : JSON.stringify(shown) },
        ...signature,
      }
      return { call, args: args ?? {}, traceTool: { id, name, args: shown }, ...(refusal && { refusal }) }
    })
  }

  /**
   * A local service with a small window drops the beginning of what it is sent, rules and tools included, and says
   * nothing. It then counts its window, or half of it, give or take a few.
   */
  function isCutPrompt({ transport, tools }: Run, sent: ChatMessage[], promptTokens: number): boolean {
    const isWindow = promptTokens >= FEWEST_CUT_TOKENS && (promptTokens + 1) % WINDOW_STEP_TOKENS <= 5
    if (!transport.url.startsWith('http:') || !isWindow) return false
    return promptTokens < 0.65 * (estimateTranscript(sent) + estimateToolsTokens(tools)) // long Python code comes near it
  }

  function record(run: Run, answer: ModelAnswer, sent: ChatMessage[]): void {
    run.pending = readCalls(run, answer)
    run.lastText = answer.content
    const message: ChatMessage = { role: 'assistant', content: answer.content }
    if (answer.reasoning) message.reasoning_content = answer.reasoning
    if (run.pending.length)
      Object.assign(message, answer.signatures, { tool_calls: run.pending.map(({ call }) => call) })
    const promptTokens = Number(answer.usage?.prompt_tokens)
    if (promptTokens > 0) run.observed = { promptTokens, position: run.messages.length }
    if (isCutPrompt(run, sent, promptTokens)) run.promptCutTo = promptTokens
    run.messages.push(message)
    const row = traceRound(run.rounds, answer, run.transport.contentChannel ?? 'answer', run.pending)
    if (row) run.trace.push(row)
  }

  function done(run: Run, hitRoundLimit: boolean): RunDone {
    runs.delete(run.id)
    // The single text of such a model is its thinking. It answers the user only when there was nothing but it.
    const onlyThinking = run.transport.contentChannel === 'reasoning' && run.trace.some((row) => row.tools.length > 0)
    const content = onlyThinking ? '' : run.lastText
    const { id: runId, trace, messages, promptCutTo } = run
    return { phase: 'done', runId, content, trace, messages, hitRoundLimit, ...(promptCutTo && { promptCutTo }) }
  }

  async function nextRound(run: Run): Promise<RunAnswer> {
    if (run.rounds >= run.maxRounds || run.toolCalls >= run.maxToolCalls) return done(run, true)
    const { answer, sent, compacted } = await request(run)
    run.rounds++
    if (answer.usage)
      emit({ type: 'agent.usage', runId: run.id, usage: answer.usage, model: answer.model ?? run.model })
    record(run, answer, sent)
    const cutOff = CUT_OFF_REASONS.includes(answer.finishReason ?? '')
    const fact = { ...(compacted && { compacted }), ...(cutOff && { cutOff }) }
    if (!run.pending.length) return { ...done(run, false), ...fact }

    const delegates: LoopDelegate[] = run.pending
      .filter(({ refusal }) => !refusal)
      .map(({ call, args }) => ({ id: call.id, name: call.function.name, arguments: args }))
    run.toolCalls += delegates.length
    return { phase: 'need_tools', runId: run.id, delegates, ...fact }
  }

  async function advance(run: Run): Promise<RunAnswer> {
    run.busy = true
    try {
      const answer = await nextRound(run)
      if (run.stop.signal.aborted) throw cancelledFailure()
      return answer
    } catch (error) {
      // The host sends no cancel after a failure. A newer run may have taken the id meanwhile.
      if (runs.get(run.id) === run) runs.delete(run.id)
      throw run.stop.signal.aborted ? cancelledFailure() : error
    } finally {
      run.busy = false
      run.waitingSince = Date.now()
    }
  }

  // ---- What the host calls ----

  function start(params: RunStartParams): Promise<RunAnswer> {
    const { runId, messages, tools } = params
    const maxToolCalls = budgetOf(params.maxToolCalls)
    const maxRounds = budgetOf(params.maxRounds)
    if (!runId) throw invalidParams('缺少参数 runId')
    if (!params.url) throw invalidParams('缺少参数 url')
    if (maxToolCalls === null || maxRounds === null) throw invalidParams('缺少参数 maxToolCalls 或 maxRounds')
    dropAbandoned()
    runs.get(runId)?.stop.abort()
    cancelled.delete(runId)
    const sampling: Record<string, unknown> = {}
    for (const field of ['temperature', 'max_tokens']) if (params[field] != null) sampling[field] = params[field]
    const run: Run = {
      id: runId,
      model: params.model,
      messages: Array.isArray(messages) ? [...messages] : [],
      knownToHost: 0,
      prepared: [],
      tools: Array.isArray(tools) ? shapeTools(tools) : [],
      maxToolCalls,
      maxRounds,
      tokenBudget: Number(params.tokenBudget) || 0,
      triggerRatio: Number(params.triggerRatio) || 0,
      sampling,
      transport: params,
      rounds: 0,
      toolCalls: 0,
      pending: [],
      callIds: new Set(),
      trace: [],
      lastText: '',
      observed: null,
      stop: new AbortController(),
      busy: false,
      waitingSince: 0,
    }
    runs.set(runId, run)
    return advance(run)
  }

  function continueRun(params: RunToolsParams): Promise<RunAnswer> {
    const { runId, results } = params
    if (cancelled.has(runId)) throw cancelledFailure()
    const run = runs.get(runId)
    if (!run) throw codedError('RUN_NOT_FOUND', '找不到该运行')
    if (run.busy) throw invalidParams('该运行的上一轮还没有结束')
    if (!Array.isArray(results)) throw invalidParams('缺少参数 results')
    run.transport = params
    takeResults(run, results)
    return advance(run)
  }

  return {
    start,
    continueRun,
    cancel,
    cancelAll() {
      for (const id of [...runs.keys()]) cancel(id)
    },
  }
}
