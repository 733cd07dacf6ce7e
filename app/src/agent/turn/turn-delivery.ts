// What a finished turn delivers: when the model's text is an answer, what stands in for one, and what may be stored.
import { closeFence, withoutCode } from '../../foundation/base/fenced-text.ts'
import { oneLine, trimmed } from '../../foundation/base/unknown-value.ts'
import { type CardRound, isIsolatedCardEntry, type TraceEntry } from '../../foundation/messages/run-events.ts'

/** Opens reasoning that is shown in place of an answer. Shown only: it never reaches the ledger. */
export const TURN_REASONING_FALLBACK_LABEL = '（以下为模型思考，本轮未成文）'
export const TURN_EMPTY_REPLY_TEXT = '（模型未生成文字答复。）'
export const TEXT_SO_FAR_START = '已经写出的内容：'
export const SYNTHESIS_PHASE = '汇总'
export const SYNTHESIS_START = '正在生成最终答复…'
export const SYNTHESIS_DONE = '已完成'
export const SYNTHESIS_FAILED = '汇总未完成，见下方答复'
export const PLANNER_HANDOFF_PHASE = '调度 · 中途改道'
export const FAN_OUT_TOOL_NAME = 'fan_out'

export const EMPTY_RESPONSE_MARKER = '(空响应)'
/** Rows of program actions. The second kind is only in traces that earlier versions stored. */
const NON_MODEL_PHASES = new Set([SYNTHESIS_PHASE, '完成验收'])
const REASONING_PIECES = 4
/** A remark on the next step is shorter. */
const PASSING_ANSWER_MIN_CHARS = 400
const PASSING_PART_MIN_CHARS = 1000
const DEFAULT_FAN_OUT_REASON = '模型判断这件事需要拆成多路并行执行'

/** Tool calls that the model wrote as text, in any of the forms that leak from its chat template. */
const TOOL_CALL_MARKUP_RE = new RegExp(
  [
    String.raw`<\/?function_call\b`,
    String.raw`<\s*function=`,
    String.raw`<\/?\s*(?:[|｜]\s*){0,2}(?:tool_calls?|invoke|parameter|DSML|antml)\b`,
    '[|｜]DSML[|｜]',
  ].join('|'),
  'i',
)

/** What the user has been reading stays, and the next turn knows of it. */
export const withNoteAfter = (text: string, note: string) =>
  text.trim() ? `${closeFence(text.trim())}\n\n${note}` : note
export const withFailureBefore = (text: string, failure: string) =>
  text.trim() ? `${failure}\n\n${TEXT_SO_FAR_START}\n\n${closeFence(text.trim())}` : failure

/** Whether a run's answer ends with what is wrong with it. It may have been written anew since. */
export const isShortAnswer = ({ content, shortfallNote }: { content: string; shortfallNote?: string }) =>
  Boolean(shortfallNote) && content.trimEnd().endsWith(shortfallNote!)

export type Trace = readonly TraceEntry[] | null | undefined

export interface TurnDelivery {
  state: 'answer' | 'reasoning-fallback' | 'synthesis' | 'empty'
  text: string
}

export interface FanOutRequest {
  reason: string
  /** As the model gave them. */
  subtasks: unknown[]
}

const rowsOf = (trace: Trace) => (Array.isArray(trace) ? (trace as readonly TraceEntry[]).filter(Boolean) : [])

/** A row in which the program tells of a step of its own. */
export const phaseRow = (phase: string, thought: string): TraceEntry => ({
  round: 0,
  phase,
  thought,
  fullThought: thought,
  tools: [],
})

/** Every round of a turn, also those inside the cards of its sub-agents and workers. */
export const traceRoundsOf = (trace?: Trace) =>
  rowsOf(trace).flatMap((row): CardRound[] => (isIsolatedCardEntry(row) ? row.rounds : [row]))

/** Every tool call of a turn, whoever made it. */
export const traceToolsOf = (trace?: Trace) => traceRoundsOf(trace).flatMap(({ tools }) => tools ?? [])

const textsBeside = (trace: Trace) => rowsOf(trace).flatMap(({ visibleContent }) => trimmed(visibleContent) || [])
const longestOf = (texts: readonly string[]) => Math.max(0, ...texts.map(({ length }) => length))

/**
 * What the model has written beside its calls: each long part, such as those of a translation, and of the others the last
 * that is about as long as the longest, for a draft is followed by its corrected form.
 */
export function textsInPassing(trace: Trace): string[] {
  const texts = textsBeside(trace)
  const longest = longestOf(texts)
  const newest = texts.findLastIndex(({ length }) => length >= (longest * 2) / 3)
  return texts.filter(({ length }, at) => at === newest || length >= PASSING_PART_MIN_CHARS).map(closeFence)
}

/**
 * A model may write the whole answer, also part by part, save a note of it with a last tool, and close with "Saved." or
 * nothing. Before nothing, a short text may be a remark on what the last tool was to find out, and is no answer.
 */
export function withAnswerInPassing(reply: string, trace: Trace, isCutOff = false): string {
  const text = normalizeDeliverableText(reply)
  const parts = textsInPassing(trace)
  const longest = longestOf(parts)
  if (!text) {
    const beside = trimmed(rowsOf(trace).findLast(({ tools }) => tools.length > 0)?.visibleContent)
    const isAnswer = !isCutOff && longest >= PASSING_PART_MIN_CHARS && beside.length >= PASSING_ANSWER_MIN_CHARS
    return isAnswer ? [...new Set([...parts, closeFence(beside)])].join('\n\n') : reply
  }
  const isAnswer = longest >= PASSING_ANSWER_MIN_CHARS && longest > 3 * text.length
  return isAnswer ? [...parts.filter((part) => !text.includes(part)), text].join('\n\n') : reply
}

/** The model's last words, without the parts that were set before them. */
export function closingOf(reply: string, trace: Trace): string {
  const withoutPart = (rest: string, part: string) => (rest.startsWith(part) ? rest.slice(part.length).trim() : rest)
  return textsBeside(trace).map(closeFence).reduce(withoutPart, reply.trim())
}

/** As `withAnswerInPassing`, for a turn that went on after a pause: `reply` may begin with the parts written since. */
export function withPartsBeforePause(reply: string, trace: Trace): string {
  const closing = closingOf(reply, trace)
  const whole = withAnswerInPassing(closing, trace)
  return whole === closing ? reply : whole
}

/** The calls that the turn's own loop made: only they count against its limit. */
export const ownToolsOf = (trace: Trace) => rowsOf(trace).flatMap(({ tools }) => tools ?? [])
export const countTraceTools = (trace?: Trace) => ownToolsOf(trace).length

/** -1 for none. An answer that shows such markup in its code was meant so. */
export const toolCallMarkupIndex = (text?: string | null) => withoutCode(text ?? '').search(TOOL_CALL_MARKUP_RE)

export const replyHasToolCallMarkup = (text?: string | null) => toolCallMarkupIndex(text) >= 0

export function normalizeDeliverableText(reply?: string | null): string {
  const text = trimmed(reply)
  return text === EMPTY_RESPONSE_MARKER ? '' : text
}

/** Whether the turn used tools but left no usable text. */
export function needsAssistantReplySynthesis(reply?: string | null, trace?: Trace): boolean {
  if (countTraceTools(trace) < 1) return false
  const text = normalizeDeliverableText(reply)
  return !text || replyHasToolCallMarkup(text)
}

/** '' when the reply is no answer. Markup counts only in a turn that called tools: others may be writing about it. */
export function deliverableAnswer(reply?: string | null, trace?: Trace): string {
  return needsAssistantReplySynthesis(reply, trace) ? '' : normalizeDeliverableText(reply)
}

export function synthesizedReplyIsUsable(text?: string | null): boolean {
  const reply = normalizeDeliverableText(text)
  return reply !== '' && !replyHasToolCallMarkup(reply)
}

/** The newest pieces of the model's reasoning; also what is stored beside the answer. */
export function reasoningTextFromTrace(trace?: Trace): string {
  return rowsOf(trace)
    .filter(({ phase, placeholder }) => !NON_MODEL_PHASES.has(trimmed(phase)) && placeholder !== true)
    .map(({ fullThought, thought }) => trimmed(fullThought || thought))
    .filter(Boolean)
    .slice(-REASONING_PIECES)
    .join('\n\n')
}

function reasoningFallbackText(reasoning?: string | null): string {
  const text = trimmed(reasoning)
  return text && `${TURN_REASONING_FALLBACK_LABEL}\n\n${text}`
}

export const isReasoningFallbackText = (text?: string | null) => trimmed(text).startsWith(TURN_REASONING_FALLBACK_LABEL)

/** `truncated`: the turn stopped early, by an overflow, the round limit or an abort. */
export function resolveTurnDelivery({
  answer,
  reasoning,
  truncated,
}: {
  answer?: string | null
  reasoning?: string | null
  truncated?: boolean
} = {}): TurnDelivery {
  const text = normalizeDeliverableText(answer)
  if (text) return { state: 'answer', text }
  const fallback = reasoningFallbackText(reasoning)
  if (!fallback) return { state: 'empty', text: TURN_EMPTY_REPLY_TEXT }
  return truncated ? { state: 'reasoning-fallback', text: fallback } : { state: 'synthesis', text: '' }
}

/** The text to show for a turn, with the fallbacks that the caller has ready. */
export function pickNormalizedAssistantReply(
  reply?: string | null,
  trace?: Trace,
  { reasoningFallback, toolFallback }: { reasoningFallback?: string | null; toolFallback?: string | null } = {},
): string {
  return (
    deliverableAnswer(reply, trace) ||
    reasoningFallbackText(reasoningFallback) ||
    trimmed(toolFallback) ||
    TURN_EMPTY_REPLY_TEXT
  )
}

export function persistableTurnText(reply?: string | null): string {
  const text = trimmed(reply)
  return !text || isReasoningFallbackText(text) ? TURN_EMPTY_REPLY_TEXT : text
}

/** Without the notes that the window adds while a row streams in; untouched rows stay the same records. */
export function stripTraceUiOnlyFields<T>(trace: readonly T[] | null | undefined): T[] {
  if (!Array.isArray(trace)) return []
  return (trace as readonly T[]).map((row) => {
    if (typeof row !== 'object' || row === null || !('liveNote' in row)) return row
    const { liveNote: _liveNote, ...stored } = row
    return stored as T
  })
}

/** What the user reads when a turn produced no text. */
export function emptyTurnFailureMessage(toolCount?: unknown): string {
  const count = Math.max(0, Number(toolCount) || 0)
  return count
    ? `模型执行了 ${count} 次工具调用但未生成任何正文，请查看日志后重试`
    : '模型未返回任何正文（上游可能拒绝请求或额度已用尽），请稍后重试'
}

/** The model's mid-turn request to split the work. Only real calls count, never a text that mentions the tool. */
export function findFanOutRequest(trace?: Trace): FanOutRequest | null {
  const call = ownToolsOf(trace).find((tool) => trimmed(tool?.name) === FAN_OUT_TOOL_NAME)
  if (!call) return null
  const args: Record<string, unknown> = call.toolArgs ?? call.args ?? {}
  return {
    reason: oneLine(args.reason) || DEFAULT_FAN_OUT_REASON,
    subtasks: Array.isArray(args.subtasks) ? args.subtasks : [],
  }
}

/**
 * A copy of the trace whose synthesis row has the given state; a trace never has two of them. In a `live` trace a new
 * row starts the answer phase, which folds the thinking area while the answer streams in.
 */
export function upsertSynthesisTraceRound(
  trace?: readonly TraceEntry[] | null,
  { streaming, failed, live }: { streaming?: boolean; failed?: boolean; live?: boolean } = {},
): TraceEntry[] {
  const rows = trace ?? []
  const thought = streaming ? SYNTHESIS_START : failed ? SYNTHESIS_FAILED : SYNTHESIS_DONE
  const texts = { thought, fullThought: thought }
  const at = rows.findLastIndex(({ phase }) => phase?.trim() === SYNTHESIS_PHASE)
  if (at >= 0) return rows.with(at, { ...rows[at]!, ...texts })
  return [
    ...rows,
    { round: rows.length + 1, phase: SYNTHESIS_PHASE, ...texts, tools: [], ...(live && { answerPhase: true }) },
  ]
}
