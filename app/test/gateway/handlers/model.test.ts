/*
 * Tests the probe of a model endpoint and the decision whether its thinking can be switched off.
 * `serve` starts a local service that plays scripted replies, and the tests check both what it
 * received and what the callers make of its answers. The last table tests the decision alone, on
 * bare replies without a network.
 */
import { expect, onTestFinished, test } from 'vitest'
import {
  decideThinkingSupport,
  detectThinking,
  probeModel,
  reasoningTokensOf,
} from '../../../src/gateway/handlers/model.ts'
import { type ChatBody, type ModelScript, startModelService, strictly } from '../../fixtures/agent/model-service.ts'

/**
 * The service is closed when the test ends, also when an assertion fails.
 */
async function serve(script: ModelScript) {
  const service = await startModelService(script)
  onTestFinished(service.close)
  return service
}

const spent = (reasoning_tokens: number) => ({ usage: { completion_tokens_details: { reasoning_tokens } } })

test('a probe is dressed like a real request, and an HTTP error is its answer', async () => {
  const { baseUrl, requests } = await serve([{ status: 500, body: 'down' }, { body: {} }])
  // The model name is trimmed before it is used, also in the header template, which therefore
  // becomes s/m.
  const target = { baseUrl, model: ' m ', apiKey: 'k', sessionId: 's', headers: { 'x-who': '{{sessionId}}/{{model}}' } }
  expect(await probeModel(target)).toEqual({ status: 500, ok: false, text: 'down' })
  expect(requests[0]).toMatchObject({
    path: '/v1/chat/completions',
    headers: { authorization: 'Bearer k', 'x-who': 's/m' },
    body: { model: 'm', max_tokens: 16, temperature: 0 },
  })

  await probeModel({ kind: 'embedding', baseUrl: `${baseUrl}/embed/`, model: 'e' })
  expect(requests[1]?.path).toBe('/v1/embed')
  expect(requests[1]?.body).toEqual({ texts: ['Zolvar向量模型测试'], model: 'e' })
})

test('a reasoning model is tested without the fields that it refuses', async () => {
  // Names one fault at a time, as such services do: first the field `max_tokens`, then the missing
  // stream. The probe has to correct its request twice before the pieces O and K arrive, which it
  // reports joined like a plain completion.
  const findFault = (body: ChatBody) =>
    'max_tokens' in body ? "Unsupported parameter: 'max_tokens'" : !body.stream && 'This model only supports streaming'
  const { baseUrl } = await serve(strictly(findFault, [{ text: ['O', 'K'], usage: { total_tokens: 9 } }]))
  const { ok, text } = await probeModel({ baseUrl, model: 'm' })
  expect([ok, JSON.parse(text)]).toEqual([
    true,
    { choices: [{ message: { content: 'OK' } }], usage: { total_tokens: 9 } },
  ])
})

test('a probe fails on missing input and on the transport', async () => {
  // The reply never starts, so only the timeout can end the probe. Its 50 ms appear as 0s in the
  // message. After `close` the same address refuses the connection.
  const { baseUrl, close } = await serve([{ holdStart: new Promise(() => {}) }])
  const fails = (params: object, code: string, message: RegExp) =>
    expect(probeModel(params)).rejects.toMatchObject({ code, message: expect.stringMatching(message) })
  await fails({ model: 'm' }, 'MISSING_BASE_URL', /Base URL/)
  await fails({ baseUrl }, 'MISSING_MODEL', /模型名称/)
  await fails({ baseUrl: '//', model: 'm' }, 'INVALID_BASE_URL', /接口地址无效/)
  await fails({ baseUrl, model: 'm', timeoutMs: 50 }, 'PROBE_TIMEOUT', /^测试超时（0s 无响应）$/)
  await close()
  await fails({ baseUrl, model: 'm' }, 'PROBE_UNREACHABLE', /^无法连接：.*ECONNREFUSED/)
})

test('the detection of thinking survives single failures, but not a whole level of them', async () => {
  // Each request with effort takes one reply from this list: 0, a failure, 123. The reason then
  // names 123, not the mean 61.5 of the two good runs. Once the list is empty each further such
  // request fails, which the second detection relies on.
  const high = [spent(0), { status: 429 }, spent(123)]
  const { baseUrl } = await serve(({ body }) =>
    body.reasoning_effort === 'none' ? spent(0) : (high.shift() ?? { body: { error: { message: 'no effort' } } }),
  )
  const { samples, ...decision } = await detectThinking({ baseUrl, model: 'm' })
  expect(decision).toEqual({ support: 'supported', reason: '关掉 0 token，努力思考 123 token' })
  expect(samples.none).toEqual({ reasoning: 0, runs: [0, 0, 0], status: 200 })
  expect(samples.high.runs.toSorted()).toEqual([0, 123])

  await expect(detectThinking({ baseUrl, model: 'm' })).rejects.toMatchObject({
    code: 'THINKING_PROBE_FAILED',
    message: '检测失败（high）：no effort',
  })
})

// A reply with `usage` but no count of reasoning tokens still allows a verdict, while a reply
// without `usage` leaves it unknown. Spending 60 when off and 40 when high is no support, since
// switching off saved nothing.
test.each([
  [{ usage: { reasoning_tokens: 1 } }, spent(42), 'supported', '不保证为 0'],
  [{ usage: {} }, { usage: { completion_tokens_details: null } }, 'unsupported', '不走思考模式'],
  [spent(60), spent(40), 'unsupported', '关 60 / 高 40'],
  [{}, spent(40), 'unknown', '无法判断'],
])('thinking support from %j and %j is %s', (none, high, support, reason) => {
  expect(decideThinkingSupport(reasoningTokensOf(none), reasoningTokensOf(high))).toEqual({
    support,
    reason: expect.stringContaining(reason),
  })
})
