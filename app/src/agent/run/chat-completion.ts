// One question to a text model, the default one unless another is named, without tools and without a conversation.

import { codedError } from '../../foundation/base/coded-error.ts'
import { ASSISTANT_IDENTITY } from '../../foundation/home/zolvar-md.ts'
import { completeOnce } from '../../foundation/llm/llm-complete.ts'
import { buildLlmHeadersFromConfig } from '../../foundation/llm/llm-request.ts'
import { lacksApiKey } from '../../foundation/settings/model-api-config.ts'
import { resolveTextApiConfig } from '../../foundation/settings/model-request-config.ts'
import { loadModelSettings } from '../../foundation/settings/model-settings.ts'
import { MAX_TOKENS_DEFAULT } from '../../foundation/settings/model-settings-defaults.ts'

/**
 * Used when the settings hold no temperature; a 0 there counts as none.
 */
const DEFAULT_TEMPERATURE = 0.3

/**
 * Rejects with a coded error, before any request, when the key or the address is missing. `choice`
 * bears on the route and model only: temperature and token limit come from the general settings
 * whichever model is named.
 */
export async function chatCompletion(
  userData: string,
  prompt: string,
  systemText: string,
  choice: { route?: string; model?: string } = {},
): Promise<string> {
  const settings = loadModelSettings(userData)
  const llm = resolveTextApiConfig(settings, choice)
  // The key is checked first, so a configuration that lacks both reports NO_API_KEY.
  if (lacksApiKey(llm)) throw codedError('NO_API_KEY', '未配置 API Key，请在模型设置中填写')
  if (!llm.baseUrl) throw codedError('MISSING_BASE_URL', '未配置模型 Base URL，请在模型设置中填写')
  // The headers are worked out from the same resolved configuration that names the model, so both
  // belong to one choice. A failed request is not caught here and reaches the caller.
  const { content } = await completeOnce({
    llm: { ...llm, headers: buildLlmHeadersFromConfig(llm) },
    body: {
      model: llm.model,
      messages: [
        { role: 'system', content: `${ASSISTANT_IDENTITY}\n${systemText}` },
        { role: 'user', content: prompt },
      ],
      temperature: settings.temperature || DEFAULT_TEMPERATURE,
      max_tokens: settings.maxTokens || MAX_TOKENS_DEFAULT,
    },
  })
  return content
}
