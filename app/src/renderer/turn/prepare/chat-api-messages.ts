// Turns a history into one that a chat API accepts: one shape that it refuses would fail every later request.
import { textOf } from '../../../foundation/base/unknown-value.ts'
import type { ChatContentPart, ChatMessage, ChatToolCall } from '../../../foundation/core-client/core-protocol.ts'
import { getChannelPolicy } from '../../../foundation/llm/llm-channel.ts'
import {
  imagePartUrl,
  isChatImagePart,
  sanitizeImageUrlForApi,
  UNSUPPORTED_IMAGE_PLACEHOLDER,
} from '../../../foundation/llm/outbound-images.ts'
import { backfillReasoningContent } from '../../../foundation/llm/reasoning-backfill.ts'

const LOGGED_ARGUMENT_CHARS = 160

/**
 * Shared by all conversions in this page, so that made-up ids differ even between histories.
 */
let fallbackIdCount = 0

/**
 * Builds new messages in the old order and leaves the given ones as they are. Calls are cleaned
 * before results are judged, because a result may stay only if its call did.
 */
export function sanitizeMessagesForChatApi(
  messages: readonly ChatMessage[],
  hasTools: boolean,
  model: string,
): ChatMessage[] {
  const clean: ChatMessage[] = []
  // Some models number their calls anew in each round, so an id counts only until the next calls.
  let droppedIds = new Set<string>()
  for (const message of messages) {
    // A chat API refuses a tool result whose call is not there. A result without an id is kept,
    // since blank ids never enter the set.
    if (message.role === 'tool' && droppedIds.has(message.tool_call_id ?? '')) continue
    const calls = normalizeToolCallsForApi(message.tool_calls ?? [])
    // Replaced only by a message that has calls, so all results that follow it are checked against
    // the same set. With calls `a` and `b` of which only `a` survives, the set is `b`. An id that
    // a dropped call shares with a kept one is not in it.
    if (message.tool_calls?.length) droppedIds = idsOf(message.tool_calls).difference(idsOf(calls))
    clean.push(normalizeMessage(message, calls))
  }
  return backfillReasoningContent(clean, hasTools, getChannelPolicy(model).echoReasoning)
}

const idsOf = (calls: ChatToolCall[]) => new Set(calls.map(({ id }) => id.trim()).filter(Boolean))

/**
 * Copies only the fields named here, so anything else that a stored message carries stays out of
 * the request.
 */
function normalizeMessage(message: ChatMessage, calls: ChatToolCall[]): ChatMessage {
  const { role, reasoning, reasoning_content, tool_call_id, name, extra_content, reasoning_details } = message
  // Spreading `false` or an empty string adds nothing, so an unused field is absent instead of
  // empty. The extra content and reasoning details belong to the calls and go when no call is
  // left.
  return {
    role,
    content: normalizeMessageContentForApi(message.content),
    ...(role === 'assistant' && reasoning_content?.trim() && { reasoning_content }),
    ...(role === 'assistant' && reasoning?.trim() && { reasoning }),
    ...(calls.length > 0 && { tool_calls: calls, extra_content, reasoning_details }),
    ...(tool_call_id && { tool_call_id }),
    ...(name && { name }),
  }
}

/**
 * Drops a call without a name silently and one with broken arguments with a warning. The caller
 * compares ids before and after to learn which are gone.
 */
export function normalizeToolCallsForApi(calls: readonly ChatToolCall[]): ChatToolCall[] {
  return calls.flatMap((call, index): ChatToolCall[] => {
    const { name, arguments: raw } = call.function
    if (!name.trim()) return []
    const json = normalizeToolCallArgumentsJson(raw)
    // The text `null` is valid JSON and comes back as a string, so only a failed parse ends up
    // below.
    if (json !== null)
      return [{ ...call, id: ensureToolCallId(call, index), type: 'function', function: { name, arguments: json } }]
    console.warn(`dropped a call of ${name} whose arguments are no JSON:`, raw.slice(0, LOGGED_ARGUMENT_CHARS))
    return []
  })
}

/**
 * Blank arguments count as an empty object, as a call without parameters may have them. Parsing
 * and writing anew also evens out the spacing: `{ "a": 1 }` becomes `{"a":1}`.
 */
function normalizeToolCallArgumentsJson(raw: string): string | null {
  try {
    return JSON.stringify(JSON.parse(raw.trim() || '{}'))
  } catch {
    return null
  }
}

function ensureToolCallId(call: ChatToolCall, index: number): string {
  if (call.id.trim()) return call.id.trim()
  // Two calls at the same position in the same millisecond still differ by the counter.
  const id = `call_zolvar_${index}_${Date.now()}_${++fallbackIdCount}`
  console.warn(`a call of ${call.function.name} had no id and is now ${id}`)
  return id
}

/**
 * Null and a list with no usable part both become an empty string, so the content is never missing
 * and never an empty list.
 */
function normalizeMessageContentForApi(content: ChatMessage['content']): ChatMessage['content'] {
  if (!Array.isArray(content)) return content ?? ''
  const parts = content.flatMap((part) => normalizeContentPartForApi(part) ?? [])
  return parts.length ? parts : ''
}

/**
 * An unknown kind of part is sent as its text, or as its JSON when it has none, so its content is
 * not lost. Only an image without an address yields null, which the caller leaves out.
 */
function normalizeContentPartForApi(part: ChatContentPart): ChatContentPart | null {
  const text = textOf(part.text ?? part.content)
  if (part.type === 'text' || part.type === 'input_text') return { type: 'text', text }
  if (!isChatImagePart(part)) return { type: 'text', text: text || JSON.stringify(part) }
  const url = imagePartUrl(part)
  return url ? imagePartForApi(url) : null
}

function imagePartForApi(address: string): ChatContentPart {
  const url = sanitizeImageUrlForApi(address)
  // An address that can't be sent leaves a text in its place, so the model can still tell that
  // there was an image.
  return url ? { type: 'image_url', image_url: { url } } : { type: 'text', ...UNSUPPORTED_IMAGE_PLACEHOLDER }
}
