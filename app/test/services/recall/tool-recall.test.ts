import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  buildEmbeddingCoreConfig,
  setEmbeddingCoreConfig,
} from '../../../src/foundation/settings/embedding-core-config.ts'
import { setEmbeddingCoreBridge } from '../../../src/services/index/embedding-client.ts'
import { mcpCandidate } from '../../../src/services/mcp/schema-slim.ts'
import { recallAgentTools } from '../../../src/services/recall/tool-vector-index.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'

const toolsOf = (serverId: string, count: number, description: string) =>
  Array.from({ length: count }, (_, n) =>
    mcpCandidate({ agentName: serverId + n, serverId, toolName: '', description }),
  )

const CANDIDATES = [
  ...toolsOf('a', 10, 'weather report'),
  ...toolsOf('b', 10, 'send mail'),
  ...toolsOf('c', 10, '查询发票'),
]

test.each([
  ['', 5, 'fallback', 'a0 b0 c0 a1 a2', 0],
  ['nothing fits', 4, 'keyword', 'a0 b0 c0 a1', 0],
  ['weather', 4, 'keyword', 'a0 a1 c0 b0', 2],
  ['上个月的发票', 2, 'keyword', 'c0 a0', 1],
  ['weather', -1, 'keyword', 'a0', 0],
])('by words: "%s", at most %d', async (query, limit, mode, ids, serverFloor) => {
  const recalled = await recallAgentTools(tempDir(), { candidates: CANDIDATES, query, limit })
  expect({ ...recalled, tools: recalled.tools.map(({ id }) => id).join(' ') }).toMatchObject({
    mode,
    tools: ids,
    serverFloor,
  })
})

test('few tools need no index, and of many the last is found too', async () => {
  const userData = tempDir()
  expect(await recallAgentTools(userData, { candidates: CANDIDATES.slice(0, 10), query: '' })).toMatchObject({
    mode: 'all',
  })
  expect(existsSync(join(userData, 'tool-vector-index.json'))).toBe(false)
  const candidates = [...toolsOf('a', 999, 'filler'), ...toolsOf('z', 1, 'needle'), ...toolsOf('z', 1, 'a second z0')]
  const { tools, total } = await recallAgentTools(userData, { candidates, query: 'needle' })
  expect([tools[0]?.id, total]).toEqual(['z0', 1000])
})

test('by meaning: each text is embedded once, and slow or failing vectors leave the words', async () => {
  const asked: string[][] = []
  let gate: Promise<unknown> = Promise.resolve()
  const invoke = vi.fn().mockImplementation(async (_method, { texts }: { texts: string[] }) => {
    asked.push(texts)
    await gate
    if (texts[0] === 'weather fails') throw new Error('down')
    return { vectors: texts.map((text) => (/mail|letter/.test(text) ? [1, 0] : [0, 1])) }
  })
  setEmbeddingCoreBridge({ invoke, isReady: () => true })
  setEmbeddingCoreConfig({
    ...buildEmbeddingCoreConfig({}),
    disabled: false,
    baseUrl: 'http://e.test',
    apiKey: '',
    model: 'm',
    dimensions: 2,
  })
  onTestFinished(() => setEmbeddingCoreConfig(null))
  const userData = tempDir()
  const recall = (query: string, candidates = CANDIDATES) => recallAgentTools(userData, { candidates, query, limit: 1 })

  const slow = Promise.withResolvers()
  gate = slow.promise
  expect(await recall('weather')).toMatchObject({ mode: 'keyword', tools: [{ id: 'a0' }] })
  slow.resolve(0)
  expect(await recall('write a letter')).toMatchObject({
    mode: 'semantic',
    embeddingModel: 'm@2',
    tools: [{ id: 'b0' }],
  })
  expect(await recall('weather fails', [...CANDIDATES, ...toolsOf('d', 1, 'new')])).toMatchObject({ mode: 'keyword' })
  expect(asked.map(({ length }) => length)).toEqual([16, 14, 1, 1, 1])
  const { entries } = JSON.parse(readFileSync(join(userData, 'tool-vector-index.json'), 'utf8'))
  expect(entries.filter(({ dims }: { dims: number }) => dims === 2)).toHaveLength(31)
})
