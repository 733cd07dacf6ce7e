// The test requests of the model editors. They are made here, so that the page needs no connection to any address.
import { codedError } from '../../foundation/base/coded-error.ts'
import {
  fieldsOf,
  isRecord,
  listOf,
  parseJsonOrUndefined,
  textOf,
  trimmed,
} from '../../foundation/base/unknown-value.ts'
import {
  buildLlmHeadersFromConfig,
  connectionFailureText,
  type HeaderMap,
  isDirectEmbedEndpoint,
  type LlmEndpointKind,
  type LlmHeaderConfig,
  resolveLlmEndpoint,
} from '../../foundation/llm/llm-request.ts'
import { type ProbeAnswer, parseProbeBody, probeRefusalOf } from '../../foundation/llm/probe-answer.ts'
import { fetchByProxy } from '../../foundation/net/proxied-fetch.ts'
import type { RpcHandlers } from '../handler-deps.ts'

/** The user is watching the button. */
const PROBE_TIMEOUT_MS = 20_000
const CHAT_PROBE_PROMPT = 'Zolvar模型连接测试。请只回复 OK。'
const EMBEDDING_PROBE_TEXT = 'Zolvar向量模型测试'

/** The levels in between differ from each other by less than the noise of sampling. */
const THINKING_PROBE_LEVELS = ['none', 'high'] as const
/** A single request can spend no reasoning tokens even at the highest level, and so can a trivial question. */
const THINKING_PROBE_SAMPLES = 3
const THINKING_PROBE_PROMPT = '9.11 和 9.9 哪个大？说明理由。'
const THINKING_PROBE_MAX_TOKENS = 128
const THINKING_PROBE_TIMEOUT_MS = 30_000

type ThinkingProbeLevel = (typeof THINKING_PROBE_LEVELS)[number]

export interface ProbeTarget extends LlmHeaderConfig {
  baseUrl?: string
  timeoutMs?: number
}

export interface ProbeParams extends ProbeTarget {
  kind?: 'chat' | 'embedding'
  dimensions?: number
}

export interface ThinkingDecision {
  support: 'supported' | 'unsupported' | 'unknown'
  reason: string
}

async function requestOnce(url: string, headers: HeaderMap, body: object, timeoutMs: number): Promise<ProbeAnswer> {
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    // A redirect would take the headers with the keys along to the other host.
    const response = await fetchByProxy(url, {
      method: 'POST',
      redirect: 'manual',
      headers,
      body: JSON.stringify(body),
      signal,
    })
    return { status: response.status, ok: response.ok, text: await response.text() }
  } catch (error) {
    if (signal.aborted) throw codedError('PROBE_TIMEOUT', `测试超时（${Math.round(timeoutMs / 1000)}s 无响应）`)
    throw codedError('PROBE_UNREACHABLE', `无法连接：${connectionFailureText(error)}`)
  }
}

function endpointOf(target: ProbeTarget, kind: LlmEndpointKind, defaultTimeoutMs: number) {
  const model = trimmed(target.model)
  if (!trimmed(target.baseUrl)) throw codedError('MISSING_BASE_URL', '未配置 API Base URL')
  if (!model) throw codedError('MISSING_MODEL', '未配置模型名称')
  const url = resolveLlmEndpoint(target.baseUrl, kind)
  if (!url) throw codedError('INVALID_BASE_URL', '接口地址无效')
  const headers = buildLlmHeadersFromConfig({ ...target, model })
  const timeoutMs = target.timeoutMs && target.timeoutMs > 0 ? Math.ceil(target.timeoutMs) : defaultTimeoutMs
  return { model, url, post: (body: object) => requestOnce(url, headers, body, timeoutMs) }
}

const isRefusedFor = ({ status, text }: ProbeAnswer, fields: RegExp) => [400, 422].includes(status) && fields.test(text)

/** The events of a streamed answer as the one body of a whole one. */
function wholeBodyOf(events: string): string {
  const chunks = events
    .split('\n')
    .filter((line) => line.startsWith('data:'))
    .map((line) => fieldsOf(parseJsonOrUndefined(line.slice(5))))
  const pieces = chunks.map(({ choices }) => textOf(fieldsOf(fieldsOf(listOf(choices)[0]).delta).content))
  const usage = chunks.findLast((chunk) => chunk.usage)?.usage
  return JSON.stringify({ choices: [{ message: { content: pieces.join('') } }], usage })
}

/** Reasoning models may refuse a temperature, a limit under this name or a whole answer, and are sound all the same. */
async function ask(post: (body: object) => Promise<ProbeAnswer>, content: string, maxTokens: number, fields: object) {
  const question = { ...fields, messages: [{ role: 'user', content }] }
  let body: object = { ...question, temperature: 0, max_tokens: maxTokens }
  let answer = await post(body)
  if (isRefusedFor(answer, /max_tokens|temperature/)) answer = await post((body = question))
  if (!isRefusedFor(answer, /(?<!up)stream/)) return answer
  const streamed = await post({ ...body, stream: true, stream_options: { include_usage: true } })
  return streamed.ok ? { ...streamed, text: wholeBodyOf(streamed.text) } : streamed
}

/** The answer is not interpreted: the same failure reads differently on different kinds of endpoint. */
export async function probeModel({ kind, dimensions, ...target }: ProbeParams = {}): Promise<ProbeAnswer> {
  const { model, url, post } = endpointOf(target, kind === 'embedding' ? 'embeddings' : 'chat', PROBE_TIMEOUT_MS)
  if (kind !== 'embedding') return ask(post, CHAT_PROBE_PROMPT, 16, { model })
  if (isDirectEmbedEndpoint(url)) return post({ texts: [EMBEDDING_PROBE_TEXT], model, dimensions })
  return post({ model, input: EMBEDDING_PROBE_TEXT, dimensions })
}

/** Undefined when the provider reports no usage. A usage without reasoning details has spent none. */
export function reasoningTokensOf(answer: unknown): number | undefined {
  const { usage } = fieldsOf(answer)
  if (!isRecord(usage)) return undefined
  const counts = [fieldsOf(usage.completion_tokens_details).reasoning_tokens, usage.reasoning_tokens]
  return counts.map(Number).find(Number.isFinite) ?? 0
}

/** No threshold: reasoning that is switched off need not take 0 tokens, only fewer. */
export function decideThinkingSupport(none: number | undefined, high: number | undefined): ThinkingDecision {
  if (none === undefined || high === undefined)
    return {
      support: 'unknown',
      reason: '上游没回思考 token 数（usage.completion_tokens_details.reasoning_tokens），无法判断',
    }
  if (high > none) {
    const note = none > 0 ? '（档位有效，「关」不保证为 0）' : ''
    return { support: 'supported', reason: `关掉 ${none} token，努力思考 ${high} token${note}` }
  }
  if (none === 0) return { support: 'unsupported', reason: '两次都没有思考 token：这个模型不走思考模式' }
  return { support: 'unsupported', reason: `两档思考 token 一样（关 ${none} / 高 ${high}）：这个参数被上游忽略` }
}

/** Whether a model honours `reasoning_effort`. Rate limits hit single requests, so one good run of each level is enough. */
export async function detectThinking(target: ProbeTarget = {}) {
  const { model, post } = endpointOf(target, 'chat', THINKING_PROBE_TIMEOUT_MS)

  async function askAt(level: ThinkingProbeLevel) {
    const fields = { model, reasoning_effort: level }
    const answer = await ask(post, THINKING_PROBE_PROMPT, THINKING_PROBE_MAX_TOKENS, fields)
    const refusal = probeRefusalOf(answer)
    if (refusal) throw codedError('THINKING_PROBE_FAILED', `检测失败（${level}）：${refusal}`)
    return { level, status: answer.status, reasoning: reasoningTokensOf(parseProbeBody(answer)) }
  }

  const levels = THINKING_PROBE_LEVELS.flatMap((level) => Array.from({ length: THINKING_PROBE_SAMPLES }, () => level))
  const outcomes = await Promise.allSettled(levels.map(askAt))

  function samplesOf(level: ThinkingProbeLevel) {
    const good = outcomes.flatMap((run) => (run.status === 'fulfilled' && run.value.level === level ? [run.value] : []))
    if (!good[0]) throw outcomes.find((run) => run.status === 'rejected')?.reason
    const runs = good.map(({ reasoning }) => reasoning)
    const known = runs.filter((count) => count !== undefined)
    return { reasoning: known.length ? Math.max(...known) : undefined, runs, status: good[0].status }
  }

  const samples = { none: samplesOf('none'), high: samplesOf('high') }
  return { ...decideThinkingSupport(samples.none.reasoning, samples.high.reasoning), samples }
}

export function createModelHandlers() {
  return { 'model.probe': probeModel, 'model.detect_thinking': detectThinking } satisfies RpcHandlers
}
