// Questions with known answers about a real library: each answer must be among the first three hits.
import { createRequire } from 'node:module'
import { dirname } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startIndexCore } from './indexed-folder.ts'

let core: Awaited<ReturnType<typeof startIndexCore>>

beforeAll(async () => {
  // The folder of undici's entry module is taken as the root, so the paths in the table start at
  // lib/.
  core = await startIndexCore(dirname(createRequire(import.meta.url).resolve('undici')))
  // Both indexes have to be finished before the first question: the three ways below ask the text
  // index and the graph, and an unbuilt one has no hits.
  await core.buildBoth()
})
afterAll(() => core.stop())

/**
 * Every way turns its hits into lines of path, blank and text, in the order of the answer, so one
 * check serves all rows.
 */
const ASK = {
  search: async (query: string) =>
    (await core.ask('codebase.search', { query })).results.map(({ path, snippet }) => `${path} ${snippet}`),
  symbol: async (query: string) =>
    (await core.ask('graph.symbol_search', { query })).results.map(({ path, name }) => `${path} ${name}`),
  callers: async (name: string) =>
    (await core.ask('graph.callers', { name })).sites.map((site) => `${site.callerPath} ${site.callerSymbol}`),
}

// The last column is compared with regard to case. That is why some rows give only a part: 'etry'
// fits both Retry and retry, 'eight' both Weight and weight.
test.each<[keyof typeof ASK, question: string, file: string, holding: string]>([
  // Names.
  ['search', 'parseMIMEType', 'lib/web/fetch/data-url.js', 'function parseMIMEType'],
  ['search', 'HeadersTimeoutError', 'lib/core/errors.js', 'class HeadersTimeoutError'],
  ['search', 'NO_PROXY', 'lib/dispatcher/env-http-proxy-agent.js', 'NO_PROXY'],
  ['search', 'where is buildConnector defined', 'lib/core/connect.js', 'function buildConnector'],
  // Parts of names.
  ['search', 'CommonDivisor', 'lib/dispatcher/balanced-pool.js', 'function getGreatestCommonDivisor'],
  ['search', 'stale at', 'lib/handler/cache-handler.js', 'function determineStaleAt'],
  ['symbol', 'establishWeb', 'lib/web/websocket/connection.js', 'establishWebSocketConnection'],
  ['symbol', 'BlobLike', 'lib/core/util.js', 'isBlobLike'],
  // Plain words.
  ['search', 'parse the cache control header', 'lib/util/cache.js', 'parseCacheControlHeader'],
  ['search', 'how long to wait after a retry-after header', 'lib/handler/retry-handler.js', 'etry'],
  ['search', 'parsing multipart form data', 'lib/web/fetch/formdata-parser.js', 'multipartFormDataParser'],
  ['search', 'decompress websocket messages', 'lib/web/websocket/permessage-deflate.js', 'decompress'],
  [
    'search',
    'remove authorization header on cross origin redirect',
    'lib/handler/redirect-handler.js',
    'authorization',
  ],
  ['search', 'weighted round robin between upstreams', 'lib/dispatcher/balanced-pool.js', 'eight'],
  // Definitions.
  ['symbol', 'RetryHandler', 'lib/handler/retry-handler.js', 'RetryHandler'],
  ['symbol', 'FixedQueue.push', 'lib/dispatcher/fixed-queue.js', 'push'],
  ['search', 'class ByteParser', 'lib/web/websocket/receiver.js', 'class ByteParser'],
  // Callers.
  ['callers', 'parseSetCookie', 'lib/web/cookies/index.js', 'getSetCookies'],
  ['callers', 'establishWebSocketConnection', 'lib/web/websocket/websocket.js', 'constructor'],
  ['callers', 'multipartFormDataParser', 'lib/web/fetch/body.js', 'formData'],
])('%s for %j leads to %s', async (way, question, file, holding) => {
  // The order counts: the right place as the fourth hit is a failure.
  const first = (await ASK[way](question)).slice(0, 3)
  // The blank after the file keeps a longer path with the same beginning from passing. The path is
  // cut off before the text is searched, because 'etry', for one, already stands in
  // lib/handler/retry-handler.js.
  const isAnswer = (hit: string) => hit.startsWith(`${file} `) && hit.slice(file.length).includes(holding)
  // On a failure the message shows the hits that came instead, each cut to 140 characters.
  expect(first.some(isAnswer), first.map((hit) => hit.slice(0, 140)).join('\n---\n')).toBe(true)
})
