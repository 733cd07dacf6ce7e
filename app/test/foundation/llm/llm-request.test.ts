/*
 * Checks how the address and headers of an LLM request are built from loose settings: a base URL
 * is completed only as far as needed, and unusable header entries are left out instead of failing.
 */
import { expect, test } from 'vitest'
import {
  buildLlmHeaders,
  buildLlmHeadersFromConfig,
  resolveLlmEndpoint,
} from '../../../src/foundation/llm/llm-request.ts'

// A bare host gets /v1, an existing version is kept, and an address that already ends in the
// endpoint stays as it is, query included.
test.each([
  ['https://a.test//', 'chat', 'https://a.test/v1/chat/completions'],
  ['https://a.test/api/v2', 'chat', 'https://a.test/api/v2/chat/completions'],
  ['https://a.test/chat/completions?api-version=1', 'chat', 'https://a.test/chat/completions?api-version=1'],
  ['https://a.test/x/Models', 'models', 'https://a.test/x/Models'],
  ['https://a.test/embed', 'embeddings', 'https://a.test/embed'],
  ['https://a.test/v1', 'transcriptions', 'https://a.test/v1/audio/transcriptions'],
  ['  ', 'chat', ''],
] as const)('%s for %s', (base, kind, url) => expect(resolveLlmEndpoint(base, kind)).toBe(url))

test('headers: authentication, templates, reserved names and overrides', () => {
  const headers =
    'Referer: https://a.test/x\nX-Session: {{ sessionId }}\nHOST: evil\nbad name: x\n# note: x\n:x\nContent-Type:'
  // The session and model templates have no value here, so X-Session and the user agent vanish
  // rather than go out half filled.
  expect(buildLlmHeaders({ apiKey: ' k ', headers, userAgent: 'ua/{{model}}' })).toEqual({
    'Content-Type': 'application/json',
    Authorization: 'Bearer k',
    Referer: 'https://a.test/x',
  })
  const config = {
    apiKey: 'k',
    authMode: 'X-API-KEY',
    headers: [['X-Id', '{{sessionId}}/{{runId}}'], 'x'],
    sessionId: 's',
  }
  // The empty sessionId of the call does not hide the one in the config, which gives s/7.
  expect(buildLlmHeadersFromConfig(config, { sessionId: '', runId: 7 })).toEqual({
    'Content-Type': 'application/json',
    'x-api-key': 'k',
    'X-Id': 's/7',
  })
  expect(buildLlmHeaders({ apiKey: 'k', json: false, headers: { Authorization: 'Own' } })).toEqual({
    Authorization: 'Own',
  })
})
