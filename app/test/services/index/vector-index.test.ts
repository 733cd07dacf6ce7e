/*
 * Checks the parts of the vector index that need no real model: splitting text into tokens,
 * ranking entries by words and by meaning, reading an index file and asking for embeddings.
 * Keyword rows are computed first and passed on to the semantic ranking, which adds a share of
 * their score to the similarity. The embedding client reaches the core through a bridge set for
 * the whole module, so the order of the calls in the last test matters.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createEmbeddingClient, setEmbeddingCoreBridge } from '../../../src/services/index/embedding-client.ts'
import {
  embeddingSignature,
  rankByKeyword,
  rankBySemantic,
  readIndexFile,
  tokenize,
  vectorToBase64,
} from '../../../src/services/index/vector-index.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { writeFiles } from '../../fixtures/files/write-files.ts'

test.each([
  ['', []],
  ['中a文', ['中', '文', '中文', '中a文']],
  ['recallAgentTools', ['recallagenttools']],
  ['snake_case-name', ['snake_case-name', 'snake', 'case', 'name']],
])('the tokens of %j', (text, tokens) => expect([...tokenize(text)]).toEqual(tokens))

test('meaning ranks, words add to it, and an entry without a vector takes no part', () => {
  const entry = (id: string, tokens: string[], vector: number[], dims = vector.length) => ({
    id,
    tokens,
    dims,
    vector: vectorToBase64(vector),
  })
  // It claims two dimensions but holds one number, so its vector cannot be compared and its words
  // alone can place it.
  const entries = [
    entry('torn', ['bb', 'cc', 'dd', 'ee'], [1], 2),
    entry('bare', ['aa', 'bb'], []),
    entry('near', [], [3, 0]),
    entry('zero', [], [0, 0]),
  ]
  const keywordRows = rankByKeyword(entries, 'aa bb')
  const scores = (rows: typeof keywordRows) => rows.map(({ entry, score }) => [entry.id, score])
  // Shared tokens are divided by the root of both token counts multiplied: bare has 2 / sqrt(2 *
  // 2) = 1, torn has 1 / sqrt(2 * 4).
  expect(scores(keywordRows)).toEqual([
    ['bare', 1],
    ['torn', 1 / Math.sqrt(8)],
  ])
  const ranked = rankBySemantic({ entries, keywordRows, queryVec: [1, 0], max: 5, minSemantic: 0, minKeyword: 0.1 })
  // near has the query's direction, and its length of 3 does not count. torn gets a quarter of its
  // keyword score; bare is left out in spite of its full keyword score.
  expect(scores(ranked)).toEqual([
    ['near', 1],
    ['torn', 0.25 / Math.sqrt(8)],
  ])
})

test.each(['[]', '{}', '{"entr'])('an index file that holds %s is no index', async (text) => {
  const folder = tempDir()
  writeFiles(folder, { 'index.json': text })
  const fallback = { version: 1 as const, embeddingModel: '', indexedAt: 0, entries: [] }
  // toBe asks for the very object passed in, not for an equal one.
  expect(await readIndexFile(join(folder, 'index.json'), fallback)).toBe(fallback)
})

test('the client asks only where a channel and a core are, and takes no answer of another length', async () => {
  const [off, local] = [createEmbeddingClient(), createEmbeddingClient({ localModelDir: '/models' })]
  expect([embeddingSignature(off), embeddingSignature(local)]).toEqual(['', 'bge-base-zh-v1.5@768'])
  await expect(off.embed([])).rejects.toMatchObject({ code: 'EMBEDDING_DISABLED' })
  // This has to come before the bridge is set, as the client looks for the core when it is asked.
  await expect(local.embed('a')).rejects.toMatchObject({ code: 'RUST_CORE_UNAVAILABLE' })
  setEmbeddingCoreBridge({ isReady: () => true, invoke: async () => ({ vectors: [[1]] }) as never })
  expect(await local.embed('a')).toEqual([[1]])
  // The bridge answers with one vector whatever it is asked, which fits one text but not two.
  await expect(local.embed(['a', 'b'])).rejects.toThrow('向量条数不匹配：请求 2，返回 1')
})
