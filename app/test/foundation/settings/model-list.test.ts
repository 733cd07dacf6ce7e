import { createServer, type IncomingMessage } from 'node:http'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { detectModelsFromPayload } from '../../../src/foundation/settings/model-list.ts'
import { listen } from '../../fixtures/network/listen.ts'

/** A model service: `listing` is its answer to the list request, `probes` maps a model to status and body. */
let listing: { status?: number; body: unknown }
let probes: Record<string, [status: number, body?: string]>
let requests: { url?: string; headers: IncomingMessage['headers']; body: string }[]
let busy = 0
let busiest = 0

const server = createServer(async (request, response) => {
  let body = ''
  for await (const chunk of request) body += chunk
  requests.push({ url: request.url, headers: request.headers, body })
  if (request.url === '/v1/models') {
    const { status = 200, body: answer } = listing
    response
      .writeHead(status, { location: '/elsewhere' })
      .end(typeof answer === 'string' ? answer : JSON.stringify(answer))
    return
  }
  busiest = Math.max(busiest, ++busy)
  const [status, text = ''] = probes[JSON.parse(body).model] ?? [200]
  setImmediate(() => {
    busy--
    response.writeHead(status).end(text)
  })
})
let baseUrl = ''

beforeAll(async () => {
  baseUrl = `http://127.0.0.1:${await listen(server)}`
})
afterAll(() => {
  server.close()
})
beforeEach(() => {
  requests = []
  probes = {}
  busiest = 0
})

const names = (ids: string[]) => ids.map((id) => ({ id }))

test('lists the usable models once, whatever the form of the answer', async () => {
  const entries = [
    { id: 'b', owned_by: 'me', created: 5, status: 'ready' },
    { name: 'a' },
    { id: 'b', owned_by: 'other' },
    { id: 'off', active: false },
    { id: 'gone', state: 'Offline' },
    { id: 'x-legacy' },
    { id: 'old', deprecated: true },
    { owned_by: 'nobody' },
  ]
  listing = { body: entries }
  const plain = await detectModelsFromPayload({ baseUrl, headers: 'X-Text: ignored' })
  expect(plain).toEqual({
    ok: true,
    models: [
      { id: 'a', owned_by: '', created: null, status: '', deprecated: false },
      { id: 'b', owned_by: 'me', created: 5, status: 'ready', deprecated: false },
    ],
    modelsUrl: `${baseUrl}/v1/models`,
    chatUrl: `${baseUrl}/v1/chat/completions`,
    listed: 2,
    validated: 2,
    removed: 0,
    probed: 0,
  })
  expect(requests[0]!.headers).not.toHaveProperty('x-text')
  expect(requests[0]!.headers).not.toHaveProperty('content-type')
  listing = { body: { data: entries } }
  expect(await detectModelsFromPayload({ baseUrl, apiKey: 'k', validate: false })).toEqual(plain)
  listing = { body: { object: 'error' } }
  expect(await detectModelsFromPayload({ baseUrl, apiKey: 'k' })).toMatchObject({ ok: true, models: [], probed: 0 })
})

test('probes remove only models that the service calls missing', async () => {
  listing = {
    body: { data: names(['ok', 'm404', 'm400', 'm403', 'param', 'thinker', 'singer', 'm401', 'm429', 'm500']) },
  }
  const refusal = (message: string) => JSON.stringify({ error: { message, type: 'invalid_request_error' } })
  probes = {
    m404: [404, 'whatever'],
    m400: [400, '{"error":"The MODEL `m400` does not exist"}'],
    m403: [403, '该模型已下线'],
    param: [400, 'model\nmax_tokens is invalid'],
    thinker: [400, refusal("Unsupported parameter: 'max_tokens' is not supported with this model.")],
    singer: [400, refusal('This model requires that its output modality contains audio.')],
    m401: [401, 'model not found'],
    m429: [429],
    m500: [500, 'no such model'],
  }
  const headers = { 'X-Plan': 'pro', 'X-Session': '{{sessionId}}' }
  const result = await detectModelsFromPayload({ baseUrl, apiKey: ' k ', headers })
  expect(result).toMatchObject({ ok: true, listed: 10, validated: 7, removed: 3, probed: 10 })
  expect(result.models.map((model) => model.id)).toEqual(['m401', 'm429', 'm500', 'ok', 'param', 'singer', 'thinker'])
  const probe = requests.find((request) => request.body.includes('"ok"'))!
  expect(JSON.parse(probe.body)).toEqual({
    model: 'ok',
    messages: [{ role: 'user', content: 'ping' }],
    max_tokens: 1,
    stream: false,
  })
  expect(probe.headers).toMatchObject({
    authorization: 'Bearer k',
    'x-plan': 'pro',
    'content-type': 'application/json',
  })
  expect(probe.headers).not.toHaveProperty('x-session')
})

test('asks at most 48 models, five at a time, and keeps the others', async () => {
  const ids = Array.from({ length: 60 }, (_, i) => `m${59 - i}`)
  listing = { body: { data: names(ids) } }
  probes = { m59: [404], m0: [404] }
  const result = await detectModelsFromPayload({ baseUrl, apiKey: 'k' })
  expect(result).toMatchObject({ listed: 60, probed: 48, removed: 1, validated: 59 })
  expect(result.models.some((model) => model.id === 'm0')).toBe(true)
  expect(busiest).toBe(5)
})

test.each([
  ['no address', { baseUrl: ' ' }, undefined, /^未配置接口地址$/],
  ['a refusal without a body', {}, { status: 401, body: '' }, /^模型列表 HTTP 401$/],
  ['a redirect, which could lead to another host', {}, { status: 307, body: '' }, /^模型列表 HTTP 307$/],
  ['a refusal with a long body', {}, { status: 500, body: 'x'.repeat(300) }, /^模型列表 HTTP 500: x{200}$/],
  ['a refusal that is served', {}, { body: { error: { message: 'bad key' } } }, /^模型列表 HTTP 200: bad key$/],
  ['a body that is no JSON', {}, { body: '<html>' }, /JSON/],
  ['no service', { baseUrl: 'http://127.0.0.1:1' }, undefined, /ECONNREFUSED|bad port/],
])('reports %s', async (_why, payload, answer, error) => {
  if (answer) listing = answer
  expect(await detectModelsFromPayload({ baseUrl, ...payload })).toEqual({
    ok: false,
    error: expect.stringMatching(error),
    models: [],
  })
})
