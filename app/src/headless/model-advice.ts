// Tells somebody without a settings page what to change, and in which file, when the model can't be reached or refuses.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { codeOf, isRecord, messageOf } from '../foundation/base/unknown-value.ts'
import { loadKey } from '../foundation/home/secret-storage.ts'
import { LLM_RECONNECT_EXHAUSTED, LLM_TRANSPORT_CODE, parseHttpStatus } from '../foundation/llm/llm-reconnect-retry.ts'
import { lacksApiKey, listSuppliers, MODEL_SETTINGS_FILE } from '../foundation/settings/model-api-config.ts'
import { hasUnreadableKeys, loadModelSettings } from '../foundation/settings/model-settings.ts'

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

/** Why no model can be asked, as far as the file shows it. */
function describeMissingModel(userData: string, route?: string): string {
  const file = join(userData, MODEL_SETTINGS_FILE)
  const example = `内容示例：${EXAMPLE}`
  let text: string
  try {
    text = readFileSync(file, 'utf8')
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return `还没有模型设置文件 ${file}。${example}`
    return `模型设置文件读不到：${messageOf(error)}`
  }
  const place = whyNotJson(text)
  if (place !== null) return `模型设置文件 ${file} 不是有效的 JSON${place}。${example}`

  const settings = loadModelSettings(userData)
  const suppliers = listSuppliers(settings).map(({ id }) => String(id))
  if (route && !suppliers.includes(route))
    return `${file} 里没有供应商 ${route}，请检查 --route。${suppliers.length ? `可用的有：${suppliers.join('、')}` : example}`
  if (hasUnreadableKeys(userData)) return `${file} 里的 API Key 已加密，${whyNotDecrypted()}`
  if (suppliers.length) return `${file} 里没有可用的模型：请给一个供应商填好 baseUrl 和 apiKey，并启用它的一个模型`
  const missing = [
    !settings.baseUrl && 'baseUrl',
    lacksApiKey(settings) && 'apiKey',
    !settings.textModel && 'textModel',
  ]
  return `模型设置文件 ${file} 里缺少 ${missing.filter(Boolean).join(' 和 ')}。${example}`
}

/** Null for JSON. The parser's own message quotes the text, which has keys in it. */
function whyNotJson(text: string): string | null {
  try {
    return isRecord(JSON.parse(text.replace(/^\uFEFF/, ''))) ? null : ''
  } catch (error) {
    const [, line, column] = /line (\d+) column (\d+)/.exec(messageOf(error)) ?? []
    return line ? `（第 ${line} 行第 ${column} 列）` : ''
  }
}

function whyNotDecrypted(): string {
  const keyFile = process.env['ZOLVAR_SECRET_KEY_FILE']?.trim()
  if (!keyFile) return '而 ZOLVAR_SECRET_KEY_FILE 没有设置：请让它指向保存时用的密钥文件'
  const reason = loadKey(keyFile) ? '里是另一把密钥' : '读不到，或不是密钥'
  return `而 ZOLVAR_SECRET_KEY_FILE 指向的 ${keyFile} ${reason}：请换成保存时用的密钥文件，或重新填写 apiKey`
}

/**
 * A failure of the model service, or the want of one, as one line for the user; any other failure stays as it is. After a
 * part of the answer the settings are right.
 */
export function explainModelFailure(error: unknown, userData: string, route?: string, hasAnswered = false): unknown {
  const code = codeOf(error)
  if (code === 'NO_API_KEY' || code === 'NO_MODEL')
    return codedError(code, describeMissingModel(userData, route), { userSafe: true, cause: error })
  if (!code.startsWith('LLM_')) return error
  const fields = !hasAnswered && (FIELDS_BY_CODE[code] ?? FIELDS_BY_STATUS[parseHttpStatus(error)])
  const message = [messageOf(error), fields && adviceToCheck(userData, fields)].filter(Boolean).join('。')
  return codedError(code, message, { userSafe: true, cause: error })
}
