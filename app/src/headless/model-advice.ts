// Tells somebody without a settings page what to change, and in which file, when the model can't be reached or refuses.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { readJsonFile } from '../foundation/base/json-file.ts'
import { codeOf, isRecord, messageOf } from '../foundation/base/unknown-value.ts'
import { LLM_RECONNECT_EXHAUSTED, LLM_TRANSPORT_CODE, parseHttpStatus } from '../foundation/llm/llm-reconnect-retry.ts'
import { MODEL_SETTINGS_FILE } from '../foundation/settings/model-api-config.ts'

const EXAMPLE = '{ "baseUrl": "https://api.example.com/v1", "apiKey": "你的密钥", "textModel": "模型名" }'

const FIELDS_BY_CODE: Partial<Record<string, string>> = {
  [LLM_TRANSPORT_CODE]: 'baseUrl',
  [LLM_RECONNECT_EXHAUSTED]: 'baseUrl',
  LLM_RESPONSE_ERROR: 'baseUrl',
  LLM_INVALID_URL: 'baseUrl',
  LLM_INVALID_HEADER: 'apiKey',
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

/** For settings that name no usable model. */
export function describeSettingsFile(userData: string): string {
  const file = join(userData, MODEL_SETTINGS_FILE)
  const fault = isRecord(readJsonFile(file)) ? '' : existsSync(file) ? '（不是有效的 JSON）' : '（还没有这个文件）'
  return `模型设置文件：${file}${fault}。内容示例：${EXAMPLE}`
}

/** A failure of the model service as one line for the user; any other failure stays as it is. */
export function explainModelFailure(error: unknown, userData: string): unknown {
  const code = codeOf(error)
  if (!code.startsWith('LLM_')) return error
  const fields = FIELDS_BY_CODE[code] ?? FIELDS_BY_STATUS[parseHttpStatus(error)]
  const message = [messageOf(error), fields && adviceToCheck(userData, fields)].filter(Boolean).join('。')
  return codedError(code, message, { userSafe: true, cause: error })
}
