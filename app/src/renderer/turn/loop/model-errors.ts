// What the user reads when a model request has failed.
import { fieldsOf, messageOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { isTransientLlmError, parseHttpStatus } from '../../../foundation/llm/llm-reconnect-retry.ts'
import { isUserAbortError, type TracedError, toUserAbortError, traceOfError } from './user-abort.ts'

const UNKNOWN_ERROR = '未知错误'
const BROKEN_TOOL_ARGUMENTS =
  '模型网关拒绝了请求：对话历史中存在损坏的工具调用参数（JSON 不完整）。 已尝试自动修复；若仍失败请新建对话或清除当前会话后重试。'

/**
 * The stop by the user is ruled out first, so it never counts as transient, whatever the shared
 * test would say of it.
 */
export const isTransientFetchError = (error: unknown) => !isUserAbortError(error) && isTransientLlmError(error)

export function describeApiHost(baseUrl: string | null | undefined): string {
  const url = trimmed(baseUrl)
  if (!url) return '模型接口'
  // `myhost:8080/v1` parses with `myhost:` as its scheme and an empty host; `||` then falls
  // through to the text before the first slash, `myhost:8080`.
  return URL.parse(url)?.host || url.replace(/^https?:\/\//i, '').split('/')[0] || url
}

/**
 * The first match wins, and status codes come before wording: a 502 whose text also says
 * "connection reset" gets the gateway hint. Null leaves the caller with the original message.
 */
function hintFor(error: unknown, host: string, phase: string): string | null {
  const status = parseHttpStatus(error)
  const message = messageOf(error).toLowerCase()
  const hasStatus = (code: number) => status === code || message.includes(`http ${code}`)
  const place = phase ? `${host} · ${phase}` : host

  if (hasStatus(502))
    return `模型网关暂时不可用（502 · ${place}）：上游连接被重置（Connection reset by peer），常见于代理/负载均衡与模型后端之间断连。请稍后重试或更换模型/接口。`
  // Where only the text matched and no status was parsed, the hint names both codes.
  if (hasStatus(503) || hasStatus(504))
    return `模型服务繁忙或超时（HTTP ${status || '503/504'} · ${host}）：请稍后重试，或切换到其它可用模型。`
  if (hasStatus(429)) return `模型接口限流（429 · ${host}），请降低并发或稍后重试。`
  if (/network error|failed to fetch/.test(message))
    return `网络异常（${place}）：连接中断或超时。请检查网络/VPN/代理，并在「模型设置」中测试接口是否可用。`
  if (/econnreset|socket hang up|connection reset|connection aborted|connection_error/.test(message))
    return `连接被服务端重置（${host}），常见于流式响应中断或接口限流，请稍后重试。`
  if (message.includes('timedout')) return `请求超时（${place}）：网关或模型响应过慢。可重试，或切换到其他可用模型。`
  if (/enotfound|getaddrinfo/.test(message)) return `无法解析模型接口地址（${host}），请检查 Base URL 是否正确。`
  return null
}

/** The failure with a hint in place of its message, where there is one. Its code stays: callers decide by it. */
export function enrichFetchError(error: unknown, baseUrl?: string | null, phase = ''): TracedError {
  if (isUserAbortError(error)) return toUserAbortError(error)
  // A thrown value that is no Error is wrapped, so that name and message can be read below.
  const cause = error instanceof Error ? error : new Error(textOf(error) || UNKNOWN_ERROR)
  const enriched = new Error(hintFor(cause, describeApiHost(baseUrl), phase) ?? cause.message, { cause })
  const { code } = fieldsOf(cause)
  const trace = traceOfError(cause)
  // `formatAgentApiError` reads `apiBaseUrl` back to find the host. A missing code or trace adds
  // no property, because `Object.assign` skips undefined.
  return Object.assign(enriched, { name: cause.name, apiBaseUrl: baseUrl ?? '' }, code && { code }, trace && { trace })
}

export function formatAgentApiError(error: unknown, fallbackBaseUrl?: string | null): string {
  if (!error) return UNKNOWN_ERROR
  const message = messageOf(error)
  if (/unexpected end of data/i.test(message))
    return message.includes('HTTP') ? `${BROKEN_TOOL_ARGUMENTS}\n${message}` : BROKEN_TOOL_ARGUMENTS
  const baseUrl = textOf(fieldsOf(error).apiBaseUrl) || fallbackBaseUrl
  // Each hint names the host, so a message that already contains it is passed on as it is and not
  // wrapped in a second hint.
  return baseUrl && !message.includes(describeApiHost(baseUrl)) ? enrichFetchError(error, baseUrl).message : message
}
