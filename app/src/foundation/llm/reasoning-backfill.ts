// Gives outgoing assistant messages the reasoning_content that a provider in thinking mode insists on.
import { reasoning as shared } from '../settings/shared-constants.ts'

/** The ledger's own field for the stored reasoning of a reply; it never leaves. */
const BOOK_REASONING_FIELD = 'reasoning'

// Without words on purpose: the provider continues whatever the history's reasoning says, and a readable text would
// come back as real reasoning, be stored and be sent again.
export const REASONING_PLACEHOLDER = shared.placeholder

function backfillMessage<T>(message: T, hasTools: boolean, echoReasoning: boolean): T {
  const given = message as Record<string, unknown> | null | undefined
  if (given?.role !== 'assistant') return message
  const own = given.reasoning_content
  const hasOwn = typeof own === 'string' && own.trim() !== ''
  const calls = given.tool_calls
  const required = hasTools || echoReasoning || (Array.isArray(calls) && calls.length > 0)
  const needsValue = required && !hasOwn
  if (!needsValue && !(BOOK_REASONING_FIELD in given)) return message

  const { [BOOK_REASONING_FIELD]: stored, ...copy } = given
  if (needsValue) copy.reasoning_content = (typeof stored === 'string' && stored.trim()) || REASONING_PLACEHOLDER
  return copy as T
}

/** Returns the very same list when nothing had to change. */
export function backfillReasoningContent<T>(messages: T[], hasTools = false, echoReasoning = false): T[] {
  if (!Array.isArray(messages)) return messages
  let changed = false
  const result = messages.map((message) => {
    const next = backfillMessage(message, hasTools, echoReasoning)
    changed ||= next !== message
    return next
  })
  return changed ? result : messages
}
