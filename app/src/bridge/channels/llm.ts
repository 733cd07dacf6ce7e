// The model requests that the page makes itself. The core sends them: the page reaches no network.
import type { LlmCompleteResult } from '../../foundation/core-client/core-protocol.ts'
import { request, shaped } from '../channel.ts'

export interface LlmRequest {
  url: string
  headers: Record<string, string>
  /** JSON text. */
  body: string
}

export interface StreamChatOptions extends LlmRequest {
  onDelta?(delta: { content: string; reasoning: string }): void
  onControl?(control: { streamId?: string; abort(): void }): void
}

export interface ChatCompletionOptions extends LlmRequest {
  requestId?: string
  onControl?(control: { requestId?: string; abort(): void }): void
}

/** Written by hand in each host. A stopped request fails with an `AbortError`. */
export interface LlmMethods {
  streamChatViaMain(options: StreamChatOptions): Promise<{ ok: true; result: LlmCompleteResult }>
  llmChatCompletion(options: ChatCompletionOptions): Promise<LlmCompleteResult>
}

export const LLM_CHANNELS = {
  llmStreamAbort: shaped(request<{ streamId: string }, { ok: true }>()('llm:stream-abort'), (streamId: string) => ({
    streamId,
  })),
  llmChatCompletionAbort: shaped(
    request<{ requestId: string }, { ok: true }>()('llm:chat-completion-abort'),
    (requestId: string) => ({ requestId }),
  ),
}
