// The form in which a transcript and its tools go to the model: reasoning where the service wants it, calls and results in pairs.

import type { ChatMessage, CoreToolSchema } from '../../foundation/core-client/core-protocol.ts'
import { backfillReasoningContent } from '../../foundation/llm/reasoning-backfill.ts'

// The same messages go out with every round. One object for each lets the request keep what it made of it.
const shaped = new WeakMap<ChatMessage, ChatMessage>()

function shapeCalls(message: ChatMessage): ChatMessage {
  let copy = shaped.get(message)
  if (!copy) {
    // Endpoints give the text of a pure call as null, and some refuse an empty one.
    copy = backfillReasoningContent([{ ...message, content: message.content || null }])[0]!
    shaped.set(message, copy)
  }
  return copy
}

/** Leaves out results without their call and calls without their result: services refuse such a history. */
function pairToolMessages(messages: ChatMessage[]): ChatMessage[] {
  const paired: ChatMessage[] = []
  for (let i = 0; i < messages.length; i++) {
    const message = messages[i]!
    if (message.role === 'tool') continue // its call did not precede it, or it was taken along with the call
    if (message.role !== 'assistant') {
      paired.push(message)
      continue
    }
    const results = new Map<string, ChatMessage>()
    for (let next = messages[i + 1]; next?.role === 'tool'; next = messages[++i + 1])
      results.set(next.tool_call_id ?? '', next)
    const calls = message.tool_calls ?? []
    const answered = calls.filter((call) => results.has(call.id))
    if (answered.length) {
      const outgoing = shapeCalls(message)
      paired.push(answered.length === calls.length ? outgoing : { ...outgoing, tool_calls: answered })
      for (const call of answered) paired.push(results.get(call.id)!)
    } else if (message.content?.length) {
      const { tool_calls: _unanswered, ...rest } = message
      paired.push(rest)
    }
  }
  return paired
}

/** Large services refuse a whole request for these at the top of a schema. The host still checks arguments by them. */
const REFUSED_SCHEMA_KEYS = ['allOf', 'anyOf', 'oneOf', 'not', 'if', 'then', 'else']

export function shapeTools(tools: CoreToolSchema[]): CoreToolSchema[] {
  return tools.map((tool) => {
    const { parameters } = tool.function
    if (!parameters) return tool
    const kept = Object.entries(parameters).filter(([key]) => !REFUSED_SCHEMA_KEYS.includes(key))
    return { ...tool, function: { ...tool.function, parameters: Object.fromEntries(kept) } }
  })
}

export function shapeMessages(messages: ChatMessage[], hasTools: boolean, echoReasoning: boolean): ChatMessage[] {
  return backfillReasoningContent(pairToolMessages(messages), hasTools, echoReasoning)
}
