// The model settings file: the protection of its keys, and what follows when it changes.

import { realpathSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../base/atomic-file.ts'
import { readJsonFile } from '../base/json-file.ts'
import { fieldsOf, isRecord, messageOf } from '../base/unknown-value.ts'
import { readOwnRecord } from '../home/damaged-file.ts'
import { noteFileMistake } from '../home/hand-written-file.ts'
import { createSecretStore, type SecretEncryptor } from '../home/secret-store.ts'
import { SECRET_NAME_RE } from '../llm/llm-request.ts'
import { MODEL_SETTINGS_FILE, type ModelSettings } from './model-api-config.ts'
import { inModelOrder, parseKeepingModelOrder } from './model-order.ts'
import { normalizeModelSettings } from './model-settings-defaults.ts'
import { mergeSettingsEdits } from './model-settings-edits.ts'

export type { ModelSettings }

type StoredSettings = Record<string, unknown>

// Keys at rest. A protected key is the prefix and one ciphertext for each encryption that has stored it: the desktop
// and the headless program encrypt differently, may share this file, and neither may lose what the other can read.

const PROTECTED = 'zolvar-secret:'
const KEY_FIELDS = ['apiKey', 'builtinApiKey', 'embeddingApiKey', 'reviewerApiKey', 'speechApiKey']
const KEY_LISTS = ['modelSuppliers', 'customModels', 'embeddingModels']

let secrets = secretsOf(null)

function secretsOf(encryptor: SecretEncryptor | null) {
  return createSecretStore({
    fileName: MODEL_SETTINGS_FILE,
    encryptor,
    encryptUnavailableMessage:
      '当前系统无法加密存储凭据，无法保存模型密钥（headless 请先运行 `zolvar-headless gen-key` 并设置 ZOLVAR_SECRET_KEY_FILE）',
  })
}

/** The encryption of this process; until it is set, protected keys read as empty and new ones are refused. */
export function setModelSettingsEncryptor(encryptor: SecretEncryptor | null) {
  secrets = secretsOf(encryptor)
}

/** A template only names what is filled in with each request. */
const isSecretHeader = (name: string, value: unknown) =>
  SECRET_NAME_RE.test(name) && typeof value === 'string' && !value.includes('{{')

/** Some services take their key in a header of its own, which the user types among the others. */
function mapSecretHeaders(headers: unknown, change: (value: string, name: string) => string) {
  if (typeof headers === 'string') return isSecretHeader(headers, headers) ? change(headers, '') : headers
  if (!isRecord(headers)) return headers
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      isSecretHeader(name, value) ? change(String(value), name) : value,
    ]),
  )
}

const hostOf = (address: unknown) => URL.parse(String(address))?.host ?? address

/**
 * Replaces every key of a settings object; `place` is the same for the same key in another version of the file. It names
 * the host, so that what another process can read there never goes to one that it was not given for.
 */
function mapKeys(settings: StoredSettings, change: (key: string, place: string) => string): StoredSettings {
  const changed = { ...settings }
  const replace = (row: StoredSettings, field: string, place: string) => {
    const address = row[field.replace('apiKey', 'baseUrl').replace('ApiKey', 'BaseUrl')]
    const key = change(String(row[field] ?? ''), `${place} ${hostOf(address ?? '')}`)
    if (key || row[field] !== undefined) row[field] = key
  }
  const replaceHeaders = (row: StoredSettings, place: string) => {
    if (!row.headers) return
    const owner = `${place}/headers ${hostOf(row.baseUrl ?? '')}`
    row.headers = mapSecretHeaders(row.headers, (value, name) => change(value, `${owner} ${name}`))
  }
  for (const field of KEY_FIELDS) replace(changed, field, field)
  replaceHeaders(changed, '')
  for (const list of KEY_LISTS) {
    const rows = settings[list]
    if (!Array.isArray(rows)) continue
    changed[list] = rows.map((row, index) => {
      if (!isRecord(row)) return row
      const copy = { ...row }
      // Nothing makes ids unique, and a row written by hand may have none.
      const twins = rows.slice(0, index).filter((other) => isRecord(other) && other.id === row.id).length
      replace(copy, 'apiKey', `${list}/${row.id}/${twins}`)
      replaceHeaders(copy, `${list}/${row.id}/${twins}`)
      return copy
    })
  }
  return changed
}

function openKey(stored: string): { key: string; unreadable: string[] } {
  if (!stored.startsWith(PROTECTED)) return { key: stored, unreadable: [] }
  const ciphertexts = stored.slice(PROTECTED.length).split(',')
  const opened = ciphertexts.map((ciphertext) => secrets.decryptSecret(ciphertext))
  return { key: opened.find(Boolean) ?? '', unreadable: ciphertexts.filter((_, index) => !opened[index]) }
}

/** The settings as they go into the file that holds `before` now. */
function protectKeys(settings: StoredSettings, before: StoredSettings): StoredSettings {
  const stored = new Map<string, string>()
  mapKeys(before, (key, place) => {
    stored.set(place, key)
    return key
  })
  const plainAlready = new Set([...stored.values()].filter((key) => !key.startsWith(PROTECTED)))
  return mapKeys(settings, (key, place) => {
    const old = stored.get(place) ?? ''
    const { key: oldKey, unreadable } = openKey(old)
    // An empty key may be one that this process cannot read: it stays for the one that can.
    if (key === oldKey && (!key || old.startsWith(PROTECTED))) return old
    if (!key) return ''
    // Written into the file by hand. Without encryption the choice is to leave it so or to lose it.
    if (!secrets.canEncrypt() && plainAlready.has(key)) return key
    return PROTECTED + [secrets.encryptSecret(key), ...(oldKey ? [] : unreadable)].join(',')
  })
}

/** Whether the file has keys that this process can't decrypt: it reads them as empty. */
export function hasUnreadableKeys(userData: string): boolean {
  let found = false
  const stored = readJsonFile(join(userData, MODEL_SETTINGS_FILE))
  if (isRecord(stored))
    mapKeys(stored, (key) => {
      found ||= key !== '' && !openKey(key).key
      return key
    })
  return found
}

export function loadModelSettings(userData: string | null | undefined): ModelSettings {
  const file = userData && join(userData, MODEL_SETTINGS_FILE)
  const stored = file ? readOwnRecord(file, parseKeepingModelOrder) : null
  if (!file || !stored) return normalizeModelSettings({})
  let hasPlainKey = false
  let hasUnreadableKey = false
  const opened = mapKeys(stored, (key) => {
    hasPlainKey ||= key !== '' && !key.startsWith(PROTECTED)
    const { key: readable } = openKey(key)
    hasUnreadableKey ||= key !== '' && !readable
    return readable
  })
  // As after a move to another computer. The service would only say that a key is missing.
  if (hasUnreadableKey && secrets.canEncrypt())
    noteFileMistake(file, '有保存的 API Key 读不出来（加密密钥与写入时不同），请在「模型设置」里重新填写')
  if (hasPlainKey && secrets.canEncrypt()) protectHandWrittenKeys(file, opened, stored)
  return normalizeModelSettings(opened)
}

/** All else stays as the user wrote it. */
function protectHandWrittenKeys(file: string, opened: StoredSettings, stored: StoredSettings) {
  try {
    writeSettings(realpathSync(file), protectKeys(opened, stored)) // behind a link the plain key would stay
  } catch {
    // A file that can't be written still gives its settings.
  }
}

function writeSettings(file: string, settings: StoredSettings) {
  atomicWriteFileSync(file, JSON.stringify(settings, inModelOrder, 2), { mode: 0o600 })
}

export function saveModelSettings(userData: string, settings: unknown) {
  const file = join(userData, MODEL_SETTINGS_FILE)
  const stored = readOwnRecord(file)
  const { editedFrom, ...edited } = fieldsOf(settings)
  const isStale = stored && isRecord(editedFrom)
  const merged = isStale ? mergeSettingsEdits(editedFrom, edited, { ...loadModelSettings(userData) }) : edited
  writeSettings(file, protectKeys({ ...normalizeModelSettings(merged) }, stored ?? {}))
}

interface SpeechSettings {
  model: string
  language: string
  ttsReady: boolean
  ttsModel: string
  ttsAutoRead: boolean
}

export interface ApplyModelSettingsOptions {
  userData: string
  settings?: unknown
  gateway: { syncCoreConfig(): unknown }
  mobileBridge?: { broadcast?(event: { type: 'settings.speech'; at: number } & SpeechSettings): void } | null
  agentService?: { getSpeechSettings?(): SpeechSettings | null | undefined } | null
  log?: (line: string) => void
}

export type ApplyModelSettingsResult =
  | { ok: true; saved: true; settings: ModelSettings }
  | { ok: true; saved: false }
  | { ok: false; saved: false; error: string }

/** The one place where changed settings take effect: the file, the paired phones, the core and the remote index. */
export function applyModelSettings(options: ApplyModelSettingsOptions): ApplyModelSettingsResult {
  const { userData, settings, gateway, mobileBridge, agentService, log } = options
  const saved = isRecord(settings)
  if (saved) {
    try {
      saveModelSettings(userData, settings)
    } catch (error) {
      log?.(`模型设置落盘失败：${messageOf(error)}`)
      return { ok: false, saved: false, error: messageOf(error) }
    }
    const speech = mobileBridge?.broadcast && agentService?.getSpeechSettings?.()
    if (speech) {
      const { model, language, ttsReady, ttsModel, ttsAutoRead } = speech
      const event = {
        type: 'settings.speech',
        at: Date.now(),
        model,
        language,
        ttsReady,
        ttsModel,
        ttsAutoRead,
      } as const
      mobileBridge.broadcast?.(event)
    }
  }
  // Not awaited: the gateway reports its own failures, and goes on to the index of an SSH host.
  void gateway.syncCoreConfig()
  return saved ? { ok: true, saved: true, settings: loadModelSettings(userData) } : { ok: true, saved: false }
}
