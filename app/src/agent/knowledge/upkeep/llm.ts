// The one request that a consolidation makes of a model.
import { completeOnce } from '../../../foundation/llm/llm-complete.ts'
import { buildLlmHeadersFromConfig, resolveLlmEndpoint } from '../../../foundation/llm/llm-request.ts'
import type { ApiConfig } from '../../../foundation/settings/model-api-config.ts'
import { resolveTextApiConfig } from '../../../foundation/settings/model-request-config.ts'
import { loadModelSettings } from '../../../foundation/settings/model-settings.ts'
import { type KnowledgeAnswer, parseKnowledgeJson } from './answer.ts'
import type { KnowledgeContext } from './context.ts'

export interface KnowledgeLlmCall {
  url: string
  headers: Record<string, string>
  model: string
}

export interface KnowledgeRequest {
  system: string
  user: string
  temperature: number
  maxTokens: number
  timeoutMs: number
}

/** The run's own model, or the default one. Null when none is set up. */
export function resolveLlmCall(
  { userData, sessionId }: KnowledgeContext,
  run?: { model: string; apiConfig: ApiConfig },
): KnowledgeLlmCall | null {
  // A run's config counts only if its base URL is more than blanks. Otherwise the endpoint comes
  // from the saved model settings, which are read again for each call.
  const config = run?.apiConfig.baseUrl?.trim() ? run.apiConfig : resolveTextApiConfig(loadModelSettings(userData))
  const model = run?.model.trim() || config.model
  const url = resolveLlmEndpoint(config.baseUrl, 'chat')
  // Without a model name or an endpoint there is nothing to ask, and the caller gets null instead
  // of a request that must fail. The headers are built for the model chosen above, not for the one
  // in the config.
  return model && url ? { url, model, headers: buildLlmHeadersFromConfig({ ...config, model, sessionId }) } : null
}

/**
 * Nothing is caught here, so a failed request rejects to the caller, while a malformed answer only
 * gives less.
 */
export async function callLlm(llm: KnowledgeLlmCall, request: KnowledgeRequest): Promise<KnowledgeAnswer> {
  const { system, user, temperature, maxTokens, timeoutMs } = request
  // The user's text is put together from pieces cut by length, and such a cut can halve a
  // surrogate pair; toWellFormed replaces the lone half.
  const messages = [
    { role: 'system', content: system },
    { role: 'user', content: user.toWellFormed() },
  ]
  const body = { model: llm.model, temperature, max_tokens: maxTokens, stream: false, messages }
  const { content } = await completeOnce({ url: llm.url, llm, body, timeoutMs })
  return parseKnowledgeJson(content)
}
