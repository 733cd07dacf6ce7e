// Single model calls on behalf of the host: titles, summaries, the planner's steps.
import type { LlmCompleteParams, LlmCompleteResult } from '../../foundation/core-client/core-protocol.ts'
import type { EmitEvent, OpenRequest } from '../dispatch.ts'
import { invalidParams } from '../params.ts'
import { openRawCapture } from './raw-capture.ts'
import { askModel } from './request.ts'

/**
 * Every call has its own abort controller and waits in one shared set while the model is asked,
 * which is how a cancel from outside finds it. A call asks once, and a second time without its
 * token limit if thinking used up the first answer.
 */
export function createCompletions({ emit }: { emit: EmitEvent }) {
  const open = new Set<{ runId: string; stop: AbortController }>()

  async function complete(params: LlmCompleteParams, request: OpenRequest): Promise<LlmCompleteResult> {
    const { url, body, stream = false, runId = '', llm } = params
    if (!url) throw invalidParams('缺少参数 url')
    if (!body || typeof body !== 'object') throw invalidParams('缺少参数 body')
    const call = { runId, stop: new AbortController() }
    open.add(call)
    // Set before the first await: a cancel while the capture modules load still counts, since the
    // request checks its signal before sending.
    request.cancel = () => call.stop.abort()
    const mode = stream ? 'stream' : 'json'
    const raw = params.includeRaw ? await openRawCapture(url, mode, { runId, model: body.model }) : undefined
    try {
      const ask = (given: Record<string, unknown>) =>
        askModel({
          url,
          headers: llm?.headers,
          body: given,
          stream,
          signal: call.stop.signal,
          raw,
          onPiece(content, reasoning) {
            // A repair may turn streaming on for an endpoint that demands it; a caller who did not
            // ask for a stream still gets no deltas.
            if (stream && runId) emit({ type: 'agent.delta', runId, content, reasoning })
          },
        })
      const first = await ask(body)
      // The limit is meant for the answer. Many models think within it too, and may have no room left to say a word.
      const { max_tokens: limit, ...unlimited } = body
      const hasOnlyThought = first.finishReason === 'length' && !first.content.trim() && !first.toolCalls.length
      // With max_tokens 20, finish reason "length" and content " ", the body goes out again
      // without max_tokens and the first answer is dropped. Raw text holds both responses.
      const { signatures: _ofRunsOnly, ...answer } = limit && hasOnlyThought ? await ask(unlimited) : first
      return { ...answer, raw: raw?.text() ?? null }
    } finally {
      // Also after a failure or cancel, so the capture keeps whatever had arrived.
      raw?.save()
      open.delete(call)
    }
  }

  return {
    complete,
    cancel(runId: string) {
      // Calls may share a run, and an empty id matches those started without one.
      for (const call of open) if (call.runId === runId) call.stop.abort()
    },
    cancelAll() {
      for (const call of open) call.stop.abort()
    },
  }
}
