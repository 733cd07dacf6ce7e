// The bridge object of the desktop window: the table's rows as methods, and the few methods that take several steps.
import { randomSuffix } from '../foundation/base/random-suffix.ts'
import { fieldsOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { LlmAnswer, LlmStreamEvent } from '../foundation/llm/llm-ipc.ts'
import { createAbortError } from '../foundation/llm/llm-reconnect-retry.ts'
import type { HostLink } from '../services/shell/in-page/host-link.page.ts'
import type { LlmMethods } from './channels/llm.ts'
import { type Bridge, CHANNELS } from './channels.ts'
import { methodEntries } from './row-methods.page.ts'

/**
 * Builds the object by spreading, where a later entry replaces an earlier one of the same name:
 * first a plain method for each row, then the model methods, then the two turn runners. Turns go
 * out as one request each, and `runTurn` turns a stop into a rejection. A streamed model call also
 * listens on a channel of its own, while a plain completion only waits for its answer.
 */
export function buildBridge(link: HostLink): Bridge {
  return {
    ...Object.fromEntries(methodEntries(link, CHANNELS)),
    ...llmMethods(link),
    agentRustLoopRun: (request: object) => runTurn(link, CHANNELS.agentRustLoopRun.channel, request),
    agentPlannerRun: (request: object) => runTurn(link, CHANNELS.agentPlannerRun.channel, request),
    getPathForFile: link.getPathForFile,
  }
}

/** However a turn was stopped, the page sees the same `AbortError`. */
async function runTurn(link: HostLink, channel: string, request: object): Promise<unknown> {
  try {
    const reply = await link.request(channel, request)
    // A reply marked `aborted` is not returned: it leaves the `try` block and ends at the throw
    // below, as a recognised stop error does.
    if (!fieldsOf(reply).aborted) return reply
  } catch (error) {
    // Not by words within the message: a service's "error: aborted by upstream" is a failure that the user must see.
    const isStop = (error instanceof Error && error.name === 'AbortError') || messageOf(error) === 'aborted'
    if (!isStop) throw error
  }
  throw createAbortError()
}

function llmMethods(link: HostLink): LlmMethods {
  return {
    /** The stream's last event and the request's answer come in either order; the first of them settles the call. */
    async streamChatViaMain({ url, headers, body, onDelta, onControl }) {
      const streamId = `llm-${Date.now()}-${randomSuffix(8)}`
      // The channel's name holds the stream's id, so calls that run at the same time don't receive
      // each other's events.
      const channel = `llm:stream:${streamId}`
      const abort = () => link.send('llm:stream-abort', { streamId })
      onControl?.({ streamId, abort })

      const outcome = Promise.withResolvers<LlmAnswer>()
      // Listening begins before the request is sent, since a delta that came earlier would find no
      // listener.
      const stopListening = link.listen(channel, (payload) => {
        const event = payload as LlmStreamEvent
        try {
          if (event.type === 'delta') onDelta?.({ content: event.content, reasoning: event.reasoning })
          else if (event.type === 'done') outcome.resolve({ ok: true, result: event.result })
          else throw streamError(event)
        } catch (error) {
          // An error event ends up here, and so does an exception from the caller's `onDelta`:
          // either one fails the call, and no further delta is delivered.
          stopListening()
          outcome.reject(error)
        }
      })
      try {
        const request = link.request('llm:stream-chat', { channel, streamId, url, headers, body }) as Promise<LlmAnswer>
        // An 'error' event makes the race reject, whereas a failed request may also resolve with
        // `ok: false`, which the lines below turn into an exception.
        const answer = await Promise.race([outcome.promise, request])
        if (answer.ok) return answer
        throw answer.aborted
          ? Object.assign(createAbortError('aborted'), { code: 'ABORT_ERR' })
          : new Error(answer.error)
      } finally {
        // Needed on success too: when the request's answer wins the race, nothing else has removed
        // the listener.
        stopListening()
      }
    },

    async llmChatCompletion({ url, headers, body, onControl, requestId = `llm-json-${Date.now()}-${randomSuffix()}` }) {
      onControl?.({ requestId, abort: () => link.send('llm:chat-completion-abort', { requestId }) })
      const answer = (await link.request('llm:chat-completion', { requestId, url, headers, body })) as LlmAnswer
      if (answer.ok) return answer.result
      if (answer.aborted) throw createAbortError()
      const message = answer.error || '请求失败'
      // Only the whole message counts, in either case: 'Aborted' becomes an abort error, 'aborted
      // by upstream' stays an ordinary one.
      throw message.toLowerCase() === 'aborted' ? createAbortError(message) : new Error(message)
    },
  }
}

function streamError({ message, code, statusCode }: Extract<LlmStreamEvent, { type: 'error' }>): Error {
  const isAbort = code === 'ABORT_ERR' || message === 'aborted'
  const error = isAbort ? createAbortError(message) : new Error(message || 'stream error')
  // `Object.assign` skips an undefined source, so an event without `code` or `statusCode` adds no
  // such property to the error.
  return Object.assign(error, code && { code }, statusCode && { statusCode })
}
