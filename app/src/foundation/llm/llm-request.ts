// URL and headers of every request to an OpenAI-compatible service. Pure and without a word about any vendor:
// what one of them wants beyond the standard comes in as configured headers.
import { codeOf, fieldsOf, isFilled, textOf, trimmed } from '../base/unknown-value.ts'
import { causeChain } from './llm-reconnect-retry.ts'

export type LlmEndpointKind = 'chat' | 'models' | 'embeddings' | 'transcriptions'

/** A map, a text of "Name: value" lines, or a list of pairs: stored settings hold any of the three. */
export type ConfiguredHeaders = unknown

export type HeaderMap = Record<string, string>
export type HeaderVars = Record<string, unknown>

export interface LlmHeaderSpec {
  apiKey?: string
  authMode?: string
  headers?: ConfiguredHeaders
  userAgent?: string
  vars?: HeaderVars | null
  accept?: string
  json?: boolean
}

export interface LlmHeaderConfig {
  apiKey?: string
  authMode?: string
  headers?: ConfiguredHeaders
  userAgent?: string
  model?: string
  sessionId?: string
}

/** A base URL that passes `direct` already names the endpoint and stays as it is. */
const ENDPOINT_SPECS: Readonly<Record<LlmEndpointKind, { path: string; direct: RegExp }>> = {
  chat: { path: 'chat/completions', direct: /\/chat\/completions(?:\?|$)/i },
  models: { path: 'models', direct: /\/models$/i },
  embeddings: { path: 'embeddings', direct: /\/(?:embeddings|embed)$/i },
  transcriptions: { path: 'audio/transcriptions', direct: /\/audio\/transcriptions$/i },
}

const RESERVED_HEADERS: ReadonlySet<string> = new Set([
  'host',
  'content-length',
  'connection',
  'transfer-encoding',
  'expect',
  'upgrade',
])

/** Of a header or a query parameter that carries a key. */
export const SECRET_NAME_RE = /auth|key|token|secret|cookie|sig/i

const HEADER_NAME = /^[A-Za-z0-9!#$%&'*+\-.^_`|~]+$/
const PLACEHOLDER = /\{\{\s*([A-Za-z][A-Za-z0-9_]*)\s*\}\}/g

/** Empty for a blank base URL: what that means is the caller's to say. */
export function resolveLlmEndpoint(baseUrl: string | null | undefined, kind: LlmEndpointKind = 'chat'): string {
  const base = trimmed(baseUrl).replace(/\/+$/, '')
  if (!base) return ''
  const { path, direct } = Object.hasOwn(ENDPOINT_SPECS, kind) ? ENDPOINT_SPECS[kind] : ENDPOINT_SPECS.chat
  if (direct.test(base)) return base
  return /\/v\d+$/i.test(base) ? `${base}/${path}` : `${base}/v1/${path}`
}

/** Such an endpoint takes `texts` and answers bare vectors. */
export const isDirectEmbedEndpoint = (url: string) => /\/embed$/i.test(url)

function parseHeaderLines(text: string | null | undefined): [name: string, value: string][] {
  const pairs: [string, string][] = []
  for (const raw of String(text ?? '').split(/\r?\n/)) {
    const line = raw.trim()
    const colon = line.indexOf(':')
    if (colon > 0 && !line.startsWith('#')) pairs.push([line.slice(0, colon).trim(), line.slice(colon + 1).trim()])
  }
  return pairs
}

function headerPairs(input: ConfiguredHeaders): (readonly unknown[])[] {
  if (typeof input === 'string') return parseHeaderLines(input)
  if (Array.isArray(input)) return input.filter((pair) => Array.isArray(pair) && pair.length >= 2)
  return input && typeof input === 'object' ? Object.entries(input) : []
}

/** Valid names only and none that belongs to the transport; placeholders stay in the values. */
export function normalizeConfiguredHeaders(input: ConfiguredHeaders): HeaderMap {
  const headers: HeaderMap = {}
  for (const [rawName, value] of headerPairs(input)) {
    const name = trimmed(rawName)
    if (HEADER_NAME.test(name) && !RESERVED_HEADERS.has(name.toLowerCase())) headers[name] = String(value ?? '')
  }
  return headers
}

/** Empty when a variable is missing: a session header without a value would tell a gateway of an empty session. */
export function renderHeaderTemplate(value: unknown, vars?: HeaderVars | null): string {
  let missing = false
  const rendered = String(value ?? '').replace(PLACEHOLDER, (_, name: string) => {
    const text = vars && Object.hasOwn(vars, name) ? trimmed(vars[name]) : ''
    missing ||= !text
    return text
  })
  return missing ? '' : rendered.trim()
}

function buildAuthHeaders(apiKey?: string | null, authMode?: string | null): HeaderMap {
  const key = trimmed(apiKey)
  const mode = trimmed(authMode).toLowerCase()
  if (!key || mode === 'none') return {}
  return mode === 'x-api-key' ? { 'x-api-key': key } : { Authorization: `Bearer ${key}` }
}

export function buildLlmHeaders(spec: LlmHeaderSpec): HeaderMap {
  const vars = spec.vars && typeof spec.vars === 'object' ? spec.vars : {}
  const headers: HeaderMap = {}
  if (spec.json !== false) headers['Content-Type'] = 'application/json'
  const accept = trimmed(spec.accept)
  if (accept) headers.Accept = accept
  const userAgent = renderHeaderTemplate(spec.userAgent, vars)
  if (userAgent) headers['User-Agent'] = userAgent
  Object.assign(headers, buildAuthHeaders(spec.apiKey, spec.authMode))
  for (const [name, template] of Object.entries(normalizeConfiguredHeaders(spec.headers))) {
    const value = renderHeaderTemplate(template, vars)
    if (value) headers[name] = value
  }
  return headers
}

/** An empty extra variable never wipes out the configuration's own session id or model. */
export function buildLlmHeadersFromConfig(config: LlmHeaderConfig, extraVars?: HeaderVars | null): HeaderMap {
  const { apiKey, authMode, headers, userAgent, sessionId, model } = config ?? {}
  const vars: HeaderVars = { sessionId, model }
  for (const [name, value] of Object.entries(extraVars ?? {})) if (isFilled(value)) vars[name] = value
  return buildLlmHeaders({ apiKey, authMode, headers, userAgent, vars })
}

/** `fetch` hides what went wrong with the connection in the causes of its own error: a proxy's refusal in the second. */
export function connectionFailureText(error: unknown): string {
  // Trying several addresses of a host gives an error with a code and no text.
  const texts = [...causeChain(error)].map((link) => textOf(fieldsOf(link).message) || codeOf(link))
  return texts.findLast(Boolean) ?? textOf(error)
}
