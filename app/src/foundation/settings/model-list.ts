// Lists the models of an OpenAI-compatible service and leaves out those that it marks or answers as gone.

import { compareNames } from '../base/compare-names.ts'
import { mapWithConcurrency } from '../base/map-with-concurrency.ts'
import { buildLlmHeaders, connectionFailureText, resolveLlmEndpoint } from '../llm/llm-request.ts'
import { probeRefusalOf } from '../llm/probe-answer.ts'
import { fetchByProxy } from '../net/proxied-fetch.ts'

const DEFAULT_PROBE_CONCURRENCY = 5
const DEFAULT_PROBE_TIMEOUT_MS = 8000
/**
 * Bounds the time as well as the number of requests: with 5 workers and 8 seconds for each probe,
 * 48 probes are done after about ten rounds, or 80 seconds.
 */
const MAX_MODELS_TO_PROBE = 48
const LIST_TIMEOUT_MS = 15_000
const ERROR_BODY_MAX_CHARS = 200

export interface ListedModel {
  id: string
  owned_by: string
  created: unknown
  status: string
  deprecated: boolean
}

/**
 * `listed` equals `validated` plus `removed`. Without probes `removed` and `probed` are 0.
 */
export interface ModelList {
  /** Sorted by id. */
  models: ListedModel[]
  modelsUrl: string
  chatUrl: string
  /** Records after filtering and removing duplicates. */
  listed: number
  /** Records returned. */
  validated: number
  /** Records dropped by probes. */
  removed: number
  probed: number
}

/**
 * `models` is there in both cases, so a caller can read the list before it looks at `ok`.
 */
export type ModelDetection = ({ ok: true } & ModelList) | { ok: false; error: string; models: [] }

export interface ModelListOptions {
  /** False: no probes. */
  validate?: boolean
  concurrency?: number
  authMode?: string
  headers?: Record<string, unknown> | unknown[]
  userAgent?: string
}

type Fields = Record<string, unknown>

/**
 * Sorts in place. That must come after the probes, as the service's own order decides which models
 * are among the first 48.
 */
const sortById = (models: ListedModel[]) => models.sort((a, b) => compareNames(a.id, b.id))

const RETIRED_STATUS = new Set(['deprecated', 'disabled', 'inactive', 'offline'])

/**
 * A missing flag doesn't count against a model; `active`, `available` and `enabled` must be
 * exactly false. In the name, "-legacy" matters just at the end: "x-legacy" is dropped and
 * "legacy-x" stays.
 */
function isCandidate(id: string, entry: Fields) {
  const name = id.toLowerCase()
  return (
    entry.active !== false &&
    entry.available !== false &&
    entry.enabled !== false &&
    !entry.deprecated &&
    !RETIRED_STATUS.has(String(entry.status || entry.state || '').toLowerCase()) &&
    !/deprecated|unavailable|-legacy$/.test(name)
  )
}

function listCandidates(payload: unknown): ListedModel[] {
  // Takes both `{ data: [...] }` and a bare array. Any other JSON gives an empty list, not an
  // error.
  const data = (payload as Fields | null)?.data
  const entries: unknown[] = Array.isArray(data) ? data : Array.isArray(payload) ? payload : []
  const models = new Map<string, ListedModel>()
  for (const entry of entries as (Fields | null)[]) {
    const id = String(entry?.id || entry?.name || '').trim()
    // Of several records with one id the first that passes is kept. A retired record doesn't block
    // a later live one, because it never enters the map.
    if (!entry || !id || models.has(id) || !isCandidate(id, entry)) continue
    models.set(id, {
      id,
      owned_by: String(entry.owned_by ?? ''),
      created: entry.created || null,
      status: String(entry.status ?? ''),
      deprecated: false, // the others were dropped
    })
  }
  return [...models.values()]
}

/**
 * Tested against lower-cased text, so the patterns must be lower case. The dot stops at a line
 * break: both halves of a pattern have to stand on one line.
 */
const GONE_RE = new RegExp(
  [
    'model.*(?:not found|does not exist|unavailable|disabled|deprecated|invalid)',
    'invalid.*model',
    'no such model',
    '模型.*(?:不存在|不可用|已下线|已取消|无效|停用)',
    '已下线|已取消|不可用',
  ].join('|'),
)

/** The usual type of every refusal, also of one that only dislikes the probe. */
const REQUEST_ERROR_RE = /invalid_request\w*/g

/** Errors of parameters, authentication or rate limits don't prove that a model is missing. */
function saysModelIsGone(status: number, body: string): boolean {
  if (status === 404) return true
  // Without this, `{"type":"invalid_request_error","param":"model"}` would match 'invalid.*model'
  // and the model would be dropped for an unrelated refusal.
  const text = body.toLowerCase().replace(REQUEST_ERROR_RE, '')
  // A body that names `max_tokens` objects to the probe's own parameter, so the model stays. So it
  // does on other statuses, such as 401, 429 or 500.
  return [400, 403, 422].includes(status) && !text.includes('max_tokens') && GONE_RE.test(text)
}

async function isModelAvailable(chatUrl: string, headers: Record<string, string>, model: string) {
  try {
    const response = await fetchByProxy(chatUrl, {
      redirect: 'manual',
      method: 'POST',
      headers,
      body: JSON.stringify({ model, messages: [{ role: 'user', content: 'ping' }], max_tokens: 1, stream: false }),
      signal: AbortSignal.timeout(DEFAULT_PROBE_TIMEOUT_MS),
    })
    // If the body can't be read, the status has to decide, and then 404 alone removes the model.
    const body = await response.text().catch(() => '')
    return response.ok || !saysModelIsGone(response.status, body)
  } catch {
    return true // a slow or unstable network must not remove a model
  }
}

/** The models without those found gone; the ones beyond the first 48 stay unasked. */
async function probeModels(models: ListedModel[], concurrency: number, isAvailable: (id: string) => Promise<boolean>) {
  const probed = models.slice(0, MAX_MODELS_TO_PROBE)
  const answers = await mapWithConcurrency(probed, concurrency, ({ id }) => isAvailable(id))
  // `answers` lines up with `models` by index and is shorter when there are more than 48. The rest
  // read as undefined and stay: of 60 models with 3 found gone, 57 are left.
  const left = models.filter((_, i) => answers[i] !== false)
  return { models: left, probed: probed.length, removed: models.length - left.length }
}

/**
 * Throws on a missing address, an HTTP error, a refusal or a body that isn't JSON.
 * `detectModelsFromPayload` turns these into its error result.
 */
async function fetchOpenAiModelList(
  baseUrl: string,
  apiKey: string,
  { validate = true, concurrency, authMode, headers, userAgent }: ModelListOptions = {},
): Promise<ModelList> {
  const modelsUrl = resolveLlmEndpoint(baseUrl, 'models')
  const chatUrl = resolveLlmEndpoint(baseUrl, 'chat')
  if (!modelsUrl || !chatUrl) throw new Error('未配置接口地址')
  const spec = { apiKey, authMode, headers, userAgent, accept: 'application/json' }

  const response = await fetchByProxy(modelsUrl, {
    redirect: 'manual', // the headers with the keys would go along to the other host
    headers: buildLlmHeaders({ ...spec, json: false }),
    signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
  })
  if (!response.ok) {
    const body = await response.text().catch(() => '')
    const detail = body ? `: ${body.slice(0, ERROR_BODY_MAX_CHARS)}` : ''
    throw new Error(`模型列表 HTTP ${response.status}${detail}`)
  }
  const body = await response.text()
  // A service may report an error with a success status, so the text is checked before it is
  // parsed as a list.
  const refusal = probeRefusalOf({ status: response.status, ok: true, text: body })
  if (refusal) throw new Error(`模型列表 HTTP ${response.status}: ${refusal}`)
  const listed = listCandidates(JSON.parse(body))

  let result = { models: listed, probed: 0, removed: 0 }
  // Without a key no probes are sent, and the list is returned as filtered.
  if (validate && apiKey && listed.length) {
    // Missing, 0, negative and NaN fall back to 5; a fraction is rounded up, so 0.5 still gives
    // one worker.
    const workers = concurrency && concurrency > 0 ? Math.ceil(concurrency) : DEFAULT_PROBE_CONCURRENCY
    const probeHeaders = buildLlmHeaders(spec)
    result = await probeModels(listed, workers, (id) => isModelAvailable(chatUrl, probeHeaders, id))
  }
  return {
    models: sortById(result.models),
    modelsUrl,
    chatUrl,
    listed: listed.length,
    validated: result.models.length,
    removed: result.removed,
    probed: result.probed,
  }
}

/** The detect action of the supplier editor; never raises. */
export async function detectModelsFromPayload(payload: unknown): Promise<ModelDetection> {
  // `Object` turns null or undefined into an empty object, so reading the fields can't throw here,
  // outside the `try`. The missing address is then reported as an ordinary error result.
  const given = Object(payload) as Fields
  const text = (name: string) => String(given[name] ?? '').trim()
  const { headers } = given
  try {
    const list = await fetchOpenAiModelList(text('baseUrl'), text('apiKey'), {
      validate: given.validate !== false,
      authMode: text('authMode'),
      userAgent: text('userAgent'),
      headers: typeof headers === 'object' && headers !== null ? (headers as Fields) : undefined,
    })
    return { ok: true, ...list }
  } catch (error) {
    return { ok: false, error: connectionFailureText(error) || '拉取模型列表失败', models: [] }
  }
}

/** A service that refuses a key may quote it. */
export const withoutKey = (text: string, key = '') => (key ? text.replaceAll(key, '********') : text)
