// The page's own model requests in a browser. Only the core reads streams, so an answer arrives here in one piece.
import { fieldsOf, isRecord, listOf, textOf } from '../../foundation/base/unknown-value.ts'
import type { LlmCompleteResult } from '../../foundation/core-client/core-protocol.ts'
import type { ChatCompletionOptions, LlmMethods } from '../channels/llm.ts'
import { LLM_PATH, UPSTREAM_HEADER } from './web-protocol.ts'

/**
 * Sends a model request with `fetch` to the page's own origin and maps the JSON reply to the
 * result type that the core uses. `streamChatViaMain` is built on the plain completion: it
 * switches streaming off in the body, waits for the whole answer and reports it as a single delta.
 * Failures of either method arrive as rejections.
 */
const FAILURE_CHARS = 400

async function postLlm({ url, headers, body, onControl }: ChatCompletionOptions): Promise<unknown> {
  const stop = new AbortController()
  onControl?.({ abort: () => stop.abort() })
  // The upstream header is set after the caller's headers, so it replaces one of exactly the same
  // name. It carries the address that the request is meant for.
  const request = { method: 'POST', headers: { ...headers, [UPSTREAM_HEADER]: url }, body, signal: stop.signal }
  const response = await fetch(LLM_PATH, request)
  if (response.ok) return response.json()
  const { status, statusText } = response
  const text = (await response.text()).slice(0, FAILURE_CHARS)
  // The status is also attached as a number, so callers needn't parse it out of the message.
  throw Object.assign(new Error(`HTTP ${status} ${statusText}\n${text}`), { statusCode: status })
}

function toolCallOf(call: unknown): LlmCompleteResult['toolCalls'][number] {
  const { id, function: called } = fieldsOf(call)
  return { id: textOf(id), name: textOf(fieldsOf(called).name), arguments: textOf(fieldsOf(called).arguments) }
}

async function llmChatCompletion(options: ChatCompletionOptions): Promise<LlmCompleteResult> {
  const { choices, usage, model } = fieldsOf(await postLlm(options))
  // Only the first choice is used. The helpers are there to tolerate missing fields, so an odd
  // reply should give an emptier result, not an exception.
  const choice = fieldsOf(listOf(choices)[0])
  const message = fieldsOf(choice.message)
  return {
    content: textOf(message.content),
    reasoning: textOf(message.reasoning_content || message.reasoning),
    toolCalls: listOf(message.tool_calls).map(toolCallOf),
    finishReason: textOf(choice.finish_reason) || null,
    usage: isRecord(usage) ? usage : null,
    model: textOf(model) || null,
    raw: null,
  }
}

function withoutStreamFlag(body: string): string {
  try {
    const request: unknown = JSON.parse(body)
    // `JSON.stringify` drops keys that are undefined, so `stream_options` vanishes:
    // {"stream":true,"stream_options":{}} becomes {"stream":false}. Valid JSON that is no record
    // goes out unchanged.
    return isRecord(request) ? JSON.stringify({ ...request, stream: false, stream_options: undefined }) : body
  } catch {
    return body // the endpoint will say what is wrong with it
  }
}

export const WEB_LLM_METHODS: LlmMethods = {
  llmChatCompletion,
  async streamChatViaMain({ onDelta, body, ...request }) {
    const result = await llmChatCompletion({ ...request, body: withoutStreamFlag(body) })
    onDelta?.({ content: result.content, reasoning: result.reasoning ?? '' })
    return { ok: true, result }
  },
}
