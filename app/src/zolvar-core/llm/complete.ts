// Single model calls on behalf of the host: titles, summaries, the planner's steps.
import type { LlmCompleteParams, LlmCompleteResult } from '../../foundation/core-client/core-protocol.ts'
import type { EmitEvent, OpenRequest } from '../dispatch.ts'
import { invalidParams } from '../params.ts'
import { openRawCapture } from './raw-capture.ts'
import { askModel } from './request.ts'

export function createCompletions({ emit }: { emit: EmitEvent }) {
  const open = new Set<{ runId: string; stop: AbortController }>()

  async function complete(params: LlmCompleteParams, request: OpenRequest): Promise<LlmCompleteResult> {
    const { url, body, stream = false, runId = '', llm } = params
    if (!url) throw invalidParams('缺少参数 url')
    if (!body || typeof body !== 'object') throw invalidParams('缺少参数 body')
    const call = { runId, stop: new AbortController() }
    open.add(call)
    request.cancel = () => call.stop.abort()
    const mode = stream ? 'stream' : 'json'
    const raw = params.includeRaw ? await openRawCapture(url, mode, { runId, model: body.model }) : undefined
    try {
      const { signatures: _ofRunsOnly, ...answer } = await askModel({
        url,
        headers: llm?.headers,
        body,
        stream,
        signal: call.stop.signal,
        raw,
        onPiece(content, reasoning) {
          if (stream && runId) emit({ type: 'agent.delta', runId, content, reasoning })
        },
      })
      return { ...answer, raw: raw?.text() ?? null }
    } finally {
      raw?.save()
      open.delete(call)
    }
  }

  return {
    complete,
    cancel(runId: string) {
      for (const call of open) if (call.runId === runId) call.stop.abort()
    },
    cancelAll() {
      for (const call of open) call.stop.abort()
    },
  }
}
