/*
 * Pins down which errors count as a stop by the user and how a failed model request is worded. The
 * recognition looks through causes and wrapper texts, but a message that merely mentions an abort
 * is no stop. The wording names host and port of the base URL, and an explained error keeps its
 * code, trace and cause.
 */
import { expect, test } from 'vitest'
import { codedError } from '../../../../src/foundation/base/coded-error.ts'
import { enrichFetchError, formatAgentApiError } from '../../../../src/renderer/turn/loop/model-errors.ts'
import { isUserAbortError, userAbortError } from '../../../../src/renderer/turn/loop/user-abort.ts'

const BASE_URL = 'https://api.example:8443/v1'

test.each([
  [new Error('outer', { cause: userAbortError() }), true],
  [new Error(' Aborted '), true],
  [new Error("Error invoking remote method 'x': AbortError: aborted"), true],
  [new Error('zolvar-core 已停止，请重启'), false],
  [new Error('connection aborted'), false],
  [null, false],
])('%s is a stop: %s', (error, stop) => expect(isUserAbortError(error)).toBe(stop))

// A status outranks the text behind it: 429 with a socket hang up is explained as a rate limit.
test.each([
  ['HTTP 502 bad gateway', '模型网关暂时不可用（502 · api.example:8443）'],
  ['HTTP 504', '模型服务繁忙或超时（HTTP 504 · api.example:8443）'],
  ['HTTP 429 socket hang up', '模型接口限流（429 · api.example:8443）'],
  ['read ECONNRESET', '连接被服务端重置（api.example:8443）'],
  ['getaddrinfo failed', '无法解析模型接口地址（api.example:8443）'],
  ['HTTP 400 unexpected end of data', '后重试。\nHTTP 400 unexpected end of data'],
  ['api.example:8443 said HTTP 502', 'api.example:8443 said HTTP 502'],
  ['HTTP 401 bad key', 'HTTP 401 bad key'],
])('%s is explained', (message, text) => expect(formatAgentApiError(new Error(message), BASE_URL)).toContain(text))

test('an explained failure keeps its code and its trace', () => {
  const cause = codedError('LLM_RECONNECT_EXHAUSTED', 'ETIMEDOUT', { trace: [] })
  // Without a base URL, a generic name takes the place of the host.
  const error = enrichFetchError(cause, '', '对话请求')
  expect(error).toMatchObject({ code: cause.code, trace: [], cause })
  expect(error.message).toContain('请求超时（模型接口 · 对话请求）')
})
