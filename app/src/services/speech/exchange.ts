// One request to a speech endpoint, and the words in which it refuses.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf, trimmedString } from '../../foundation/base/unknown-value.ts'
import { connectionFailureText, type HeaderMap, type LlmHeaderConfig } from '../../foundation/llm/llm-request.ts'
import { parseProbeBody } from '../../foundation/llm/probe-answer.ts'
import { fetchByProxy } from '../../foundation/net/proxied-fetch.ts'

const QUOTED_BODY_CHARS = 240

/** Callers resolve it from the settings themselves. */
export interface SpeechEndpoint extends Omit<LlmHeaderConfig, 'sessionId'> {
  baseUrl?: string
}

interface Exchange {
  headers: HeaderMap
  body: FormData | string
  /** For the whole exchange, the answer's body included. */
  timeoutMs: number
  timedOut(): Error
}

export async function postToSpeechEndpoint(url: string, { headers, body, timeoutMs, timedOut }: Exchange) {
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    // A redirect would take the recording, and the headers with the keys, along to the other host.
    const response = await fetchByProxy(url, { method: 'POST', redirect: 'manual', headers, body, signal })
    const { ok, status } = response
    const text = await response.text()
    const data = fieldsOf(parseProbeBody({ ok, status, text }))
    const words = trimmedString(fieldsOf(data.error).message) || trimmedString(data.message)
    return { ok, status, data, detail: words || text.slice(0, QUOTED_BODY_CHARS) || `HTTP ${status}` }
  } catch (cause) {
    if (signal.aborted) throw timedOut()
    throw codedError('SPEECH_UNREACHABLE', `无法连接：${connectionFailureText(cause)}`, { cause })
  }
}
