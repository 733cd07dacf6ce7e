// The tokens of a history and of a live run. Both are counted at every keystroke, so only what changed is counted again.

import { estimateMessageTokens } from '../../../foundation/llm/token-estimate.ts'
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import type { SessionActiveRun, ViewMessage } from '../../sessions/chat-state.ts'
import { splitPersistedAssistantTrace } from '../../trace/stored-reply.ts'

/**
 * Bounds the work for one long text of a live run. What lies beyond it is not counted.
 */
const INFLIGHT_TEXT_CHARS = 8192

/**
 * Weak keys let a message's count go together with the message.
 */
const countedMessages = new WeakMap<ViewMessage, { stored: string; tokens: number }>()

/** The costs of the texts that each run had at its last count. */
const countedTexts = new WeakMap<SessionActiveRun, Map<string, number>>()

/**
 * The text that is estimated is also the one that tells whether a count still holds, so both must
 * come from here.
 */
const storedTextOf = (message: ViewMessage) => message.content || message.displayContent || ''

/** As the model gets it: without envelope and stored thinking. */
export function contextMessageOf(message: ViewMessage) {
  const { content } = unpackMessageMeta(storedTextOf(message))
  return {
    role: message.role,
    content: message.role === 'user' ? content : splitPersistedAssistantTrace(content).content,
  }
}

function tokensOfMessage(message: ViewMessage) {
  const stored = storedTextOf(message)
  const counted = countedMessages.get(message)
  // The same message object may hold another text by now, so its count is reused only if the text
  // is equal.
  if (counted?.stored === stored) return counted.tokens
  const tokens = estimateMessageTokens(contextMessageOf(message))
  countedMessages.set(message, { stored, tokens })
  return tokens
}

export const estimateHistoryTokens = (history: readonly ViewMessage[]) =>
  history.reduce((sum, message) => sum + tokensOfMessage(message), 0)

/**
 * Lists the texts to be counted, in no need of being clean: empty ones are skipped by the caller.
 * Rounds of the 'prep' phase are left out.
 */
function inflightTextsOf({ trace, streamContent }: SessionActiveRun) {
  const rounds = trace.filter((entry) => entry.phase !== 'prep')
  const thoughts = rounds.map((entry) => (entry.fullThought || entry.thought || '').trim()).filter(Boolean)
  const toolTexts = rounds.flatMap((entry) => entry.tools.flatMap((tool) => [tool.name, tool.summary, tool.argsBrief]))
  const [answer, lastThought] = [streamContent.trim(), thoughts.at(-1)]
  // The streamed text may be the last thought over again, whole or in part, and would then be
  // counted twice. One containing the other is enough to leave it out.
  const repeatsThought = lastThought && (lastThought.includes(answer) || answer.includes(lastThought))
  return [...thoughts, ...toolTexts, repeatsThought ? '' : answer]
}

function inflightTextTokens(text: string) {
  const content = text.trim().slice(0, INFLIGHT_TEXT_CHARS)
  return content ? estimateMessageTokens({ content }) : 0
}

/**
 * Prices each text by looking it up among those of the last count, and estimates only the new
 * ones. A run that is missing, finished or still in preparation costs 0.
 */
export function estimateInflightRunTokens(live: SessionActiveRun | undefined) {
  if (!live || live.finished || live.inPrepPhase) return 0
  const before = countedTexts.get(live)
  const now = new Map<string, number>()
  let sum = 0
  for (const text of inflightTextsOf(live)) {
    if (!text) continue
    // With ?? a stored cost of 0 is reused as well.
    const tokens = before?.get(text) ?? inflightTextTokens(text)
    now.set(text, tokens)
    sum += tokens
  }
  // The new map replaces the old one instead of adding to it. Otherwise each earlier state of a
  // growing answer would stay in memory as long as the run.
  countedTexts.set(live, now)
  return sum
}
