// Makes room in a transcript without a model call: old content is cut in place, no message goes and no pair is broken.

import type {
  ChatContentPart,
  ChatMessage,
  CompactionFoldParams,
  CompactionFoldResult,
} from '../../foundation/core-client/core-protocol.ts'
import { isChatImagePart } from '../../foundation/llm/outbound-images.ts'
import { estimateContentTokens, estimateMessageTokens } from '../../foundation/llm/token-estimate.ts'
import { isSyntheticLoopUserContent } from '../../foundation/messages/message-text.ts'
import { shortenCalls } from '../../foundation/messages/shorten-calls.ts'
import { compaction } from '../../foundation/settings/shared-constants.ts'

/** A fold that only just reaches the line would be followed by another one in the next round. */
const GOAL_SHARE = 0.7
/** The model is working with their results. */
const KEPT_TOOL_ROUNDS = 3
const OLD_IMAGE_NOTE = '（较早的图片已省略）'
/** Of the first question, or of the digest that begins with it: there the user has said what holds for all that follows. */
const OPENING_MAX_CHARS = 4000
// The note between head and tail costs more than a small cut brings.
const SMALLEST_CUT_CHARS = 60

/** Characters that stay of each kind of old text; absent: it stays whole. */
interface FoldLevel {
  /** Also of each text in the arguments of a call: files that the model wrote would fill the window for good. */
  toolResult: number
  assistantText?: number
  userText?: number
  images?: boolean
  /** Goes with the cut of a tool result. */
  hint?: string
}

const LEVELS: readonly FoldLevel[] = [
  { toolResult: 1200 },
  { toolResult: 1200, assistantText: 800, images: true },
  { toolResult: 400, assistantText: 300, userText: 300, images: true },
]

/** For a transcript whose newest rounds alone are more than the service takes, such as a book read in one go. */
const LAST_RESORTS: readonly FoldLevel[] = [4000, 1200].map((toolResult) => ({
  ...LEVELS.at(-1)!,
  toolResult,
  hint: '，上下文放不下：需要时分次重读',
}))

// Transcripts only grow between folds and their messages never change, so each one is measured once.
const measured = new WeakMap<ChatMessage, number>()

function estimateMessage(message: ChatMessage): number {
  let tokens = measured.get(message)
  if (tokens === undefined) {
    // Tool calls are left out on purpose: the limits that the host sends were made for this count.
    tokens = estimateMessageTokens({ content: message.content })
    measured.set(message, tokens)
  }
  return tokens
}

export function estimateTranscript(messages: readonly ChatMessage[], from = 0): number {
  let tokens = 0
  for (let i = from; i < messages.length; i++) tokens += estimateMessage(messages[i]!)
  return tokens
}

function foldTrigger(tokenBudget: number, triggerRatio: number): number {
  const { triggerRatioMin, triggerRatioMax } = compaction
  return tokenBudget * Math.min(triggerRatioMax, Math.max(triggerRatioMin, triggerRatio))
}

/** The positions that stay as they are: system messages, the current task and the last rounds with tools. */
function keptPositions(messages: readonly ChatMessage[], keptToolRounds: number): Set<number> {
  const kept = new Set<number>()
  let toolRounds = 0
  let taskSeen = false
  for (let i = messages.length - 1; i >= 0; i--) {
    const { role, content, tool_calls: calls } = messages[i]!
    if (role === 'system') kept.add(i)
    if (role === 'user' && !taskSeen && !isSyntheticLoopUserContent(content)) {
      // Right after a tool's result it brings that tool's pictures, and the task stands further up.
      taskSeen = messages[i - 1]?.role !== 'tool'
      kept.add(i)
    }
    if (role === 'assistant' && calls?.length && toolRounds < keptToolRounds) {
      toolRounds++
      kept.add(i)
      for (let result = i + 1; messages[result]?.role === 'tool'; result++) kept.add(result)
    }
  }
  return kept
}

/** And the newest of the talk that there is room for: "save that" means the last answer, not its first and last lines. */
function withNewestTexts(
  kept: Set<number>,
  messages: readonly ChatMessage[],
  folded: readonly ChatMessage[],
  room: number,
): Set<number> {
  const whole = new Set(kept)
  for (let i = messages.length - 1; i >= 0; i--) {
    const { role, tool_calls: calls } = messages[i]!
    if (kept.has(i) || role === 'tool' || calls !== folded[i]!.tool_calls) continue
    room -= estimateMessage(messages[i]!) - estimateMessage(folded[i]!)
    if (room < 0) break
    whole.add(i)
  }
  return whole
}

function cutMiddle(text: string, keep: number, hint = ''): string {
  const omitted = text.length - keep
  if (omitted < SMALLEST_CUT_CHARS) return text
  const half = keep / 2
  return `${text.slice(0, half)}\n…（中段省略 ${omitted} 字符${hint}）…\n${text.slice(-half)}`
}

function foldAtLevel(messages: ChatMessage[], kept: Set<number>, level: FoldLevel, openingChars: number) {
  const counts = { foldedToolResults: 0, foldedTexts: 0, foldedImages: 0 }
  let callTokens = 0
  const opening = messages.find(({ role }) => role === 'user')

  function foldMessage(message: ChatMessage): ChatMessage {
    const userText = level.userText && (message === opening ? Math.max(openingChars, level.userText) : level.userText)
    const keep = { tool: level.toolResult, assistant: level.assistantText, user: userText, system: undefined }[
      message.role
    ]
    let textCut = false
    const foldText = (text: string) => {
      const cut = keep === undefined ? text : cutMiddle(text, keep, message.role === 'tool' ? level.hint : '')
      textCut ||= cut !== text
      return cut
    }
    const foldPart = (part: ChatContentPart): ChatContentPart => {
      if (level.images && isChatImagePart(part)) {
        counts.foldedImages++
        return { type: 'text', text: OLD_IMAGE_NOTE }
      }
      const text = typeof part.text === 'string' ? foldText(part.text) : part.text
      return text === part.text ? part : { ...part, text }
    }
    let content = message.content
    if (typeof content === 'string') {
      content = foldText(content)
    } else if (content) {
      const parts = content.map(foldPart)
      if (parts.some((part, i) => part !== message.content?.[i])) content = parts
    }
    const { tool_calls: calls } = message
    const shortCalls = calls && shortenCalls(calls, level.toolResult)
    if (shortCalls !== calls) {
      textCut = true
      callTokens += estimateContentTokens(calls) - estimateContentTokens(shortCalls)
    }
    if (textCut && message.role === 'tool') counts.foldedToolResults++
    else if (textCut) counts.foldedTexts++
    if (content === message.content && shortCalls === calls) return message
    return { ...message, content, ...(shortCalls && { tool_calls: shortCalls }) }
  }

  const folded = messages.map((message, i) => (kept.has(i) ? message : foldMessage(message)))
  return { messages: folded, counts, callTokens }
}

const NOTHING_FOLDED = { foldedToolResults: 0, foldedTexts: 0, foldedImages: 0 }

/**
 * Folds when the count has reached the trigger, or always with `force`. The count is what the model service reported
 * last, when that is given, else the estimate. `isLastResort` spares not even the last rounds.
 */
export function foldMessages(params: CompactionFoldParams, isLastResort = false): CompactionFoldResult {
  const { messages, observedPromptTokens, force } = params
  const estimated = estimateTranscript(messages)
  const tokensBefore = observedPromptTokens || estimated
  const trigger = foldTrigger(params.tokenBudget, params.triggerRatio)
  const common = {
    messages,
    compacted: false,
    tokensBefore,
    tokensAfter: tokensBefore,
    tokensBeforeEstimated: estimated,
    triggerSource: observedPromptTokens ? ('usage' as const) : ('estimate' as const),
    level: 0,
    ...NOTHING_FOLDED,
  }
  const reached = params.tokenBudget > 0 && tokensBefore >= trigger
  if (!reached && !force) return { ...common, triggered: false }

  // Forced, it must bring something below the trigger too.
  const goal = GOAL_SHARE * (force ? Math.min(trigger || tokensBefore, tokensBefore) : trigger)
  const kept = keptPositions(messages, isLastResort ? 0 : KEPT_TOOL_ROUNDS)
  let best: CompactionFoldResult = { ...common, triggered: true, foldSkipped: 'no_foldable' }
  const levels = isLastResort ? LAST_RESORTS : LEVELS
  const openingChars = Math.min(OPENING_MAX_CHARS, Math.floor(params.tokenBudget / 8)) // a small window needs the room
  function foldAt(at: number, whole: Set<number>): CompactionFoldResult | undefined {
    const folded = foldAtLevel(messages, whole, levels[at]!, openingChars)
    const { foldedToolResults, foldedTexts, foldedImages } = folded.counts
    if (!foldedToolResults && !foldedTexts && !foldedImages) return undefined
    // What the estimate does not see, such as tool schemas, is still there afterwards.
    const savedTokens = estimated - estimateTranscript(folded.messages) + (observedPromptTokens ? folded.callTokens : 0)
    return {
      ...common,
      ...folded.counts,
      messages: folded.messages,
      compacted: true,
      triggered: true,
      tokensAfter: Math.max(0, tokensBefore - savedTokens),
      level: at + 1 + (isLastResort ? LEVELS.length : 0),
    }
  }
  for (const at of levels.keys()) {
    best = foldAt(at, kept) ?? best
    if (!best.compacted || best.tokensAfter >= goal) continue
    // After a refusal by the service the count can't be trusted, and every cut helps.
    const whole = force ? kept : withNewestTexts(kept, messages, best.messages, goal - best.tokensAfter)
    return foldAt(at, whole) ?? best
  }
  return best
}
