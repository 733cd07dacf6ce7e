// Tells somebody without a settings page what to change, and in which file, when the model can't be reached or refuses.

import { join } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../foundation/base/unknown-value.ts'
import { LLM_RECONNECT_EXHAUSTED, LLM_TRANSPORT_CODE, parseHttpStatus } from '../foundation/llm/llm-reconnect-retry.ts'
import { listSuppliers, MODEL_SETTINGS_FILE } from '../foundation/settings/model-api-config.ts'
import { hasUnreadableKeys, loadModelSettings } from '../foundation/settings/model-settings.ts'

const EXAMPLE = '{ "baseUrl": "https://api.example.com/v1", "apiKey": "你的密钥", "textModel": "模型名" }'

const FIELDS_BY_CODE: Partial<Record<string, string>> = {
  [LLM_TRANSPORT_CODE]: 'baseUrl',
  [LLM_RECONNECT_EXHAUSTED]: 'baseUrl',
  LLM_RESPONSE_ERROR: 'baseUrl',
  LLM_INVALID_URL: 'baseUrl',
  LLM_INVALID_HEADER: 'apiKey',
  LLM_PROXY_REFUSED: '', // nothing there is at fault
}
const FIELDS_BY_STATUS: Partial<Record<number, string>> = {
  400: 'textModel',
  401: 'apiKey',
  403: 'apiKey',
  404: 'baseUrl 和 textModel',
  405: 'baseUrl',
}

export const adviceToCheck = (userData: string, fields: string) =>
  `请检查 ${join(userData, MODEL_SETTINGS_FILE)} 里的 ${fields}`

/** Where the failure's own words would be false: what is there can't be read, or is not what was asked for. */
function otherCause(userData: string, route?: string): string {
  const file = join(userData, MODEL_SETTINGS_FILE)
  if (hasUnreadableKeys(userData))
    return `${file} 里的 API Key 解不开：请让 ZOLVAR_SECRET_KEY_FILE 指向保存时用的密钥文件，或重新填写 apiKey`
  const suppliers = listSuppliers(loadModelSettings(userData)).map(({ id }) => String(id))
  return route && suppliers.length && !suppliers.includes(route)
    ? `${file} 里没有供应商 ${route}，可用的有：${suppliers.join('、')}`
    : ''
}

/**
 * A failure of the model service, or the want of one, as one line for the user; any other failure stays as it is. After a
 * part of the answer the settings are right.
 */
export function explainModelFailure(error: unknown, userData: string, route?: string, hasAnswered = false): unknown {
  const code = codeOf(error)
  if (code === 'NO_API_KEY' || code === 'NO_MODEL') {
    const example = `请检查 ${join(userData, MODEL_SETTINGS_FILE)}，内容示例：${EXAMPLE}`
    const message = otherCause(userData, route) || `${messageOf(error)}\n${example}`
    return codedError(code, message, { userSafe: true, cause: error })
  }
  if (!code.startsWith('LLM_')) return error
  const fields = !hasAnswered && (FIELDS_BY_CODE[code] ?? FIELDS_BY_STATUS[parseHttpStatus(error)])
  const message = [messageOf(error), fields && adviceToCheck(userData, fields)].filter(Boolean).join('。')
  return codedError(code, message, { userSafe: true, cause: error })
}
