// Vectors of texts from the configured embedding endpoint, or from the model on this machine.

import { codedError } from '../foundation/base/coded-error.ts'
import { fieldsOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { CoreEmbeddingConfig } from '../foundation/core-client/core-protocol.ts'
import { parseHttpStatus, sleepMs } from '../foundation/llm/llm-reconnect-retry.ts'
import { isDirectEmbedEndpoint, resolveLlmEndpoint } from '../foundation/llm/llm-request.ts'
import { embeddingPlanOf } from './embedding-plan.ts'
import { responseFailure, serviceMessage } from './llm/failure.ts'
import { post } from './llm/request.ts'
import { createResendWaits } from './llm/resend.ts'
import { createThread } from './threads/thread.ts'

const BATCH_SIZE = 64
const BATCHES_AT_ONCE = 4
const TIMEOUT_MS = 60_000
/** Shorter ones are not refused for their length. */
const MIN_CUT_CHARS = 200

export interface Embedder {
  /** One vector per text, in order. With `patiently`, a service that is busy is asked again. */
  embed(texts: string[], patiently?: boolean): Promise<number[][]>
}

function createJsonReader() {
  const chunks: Buffer[] = []
  return {
    push(bytes: Buffer) {
      chunks.push(bytes)
      return false
    },
    isFinished: () => false,
    finish(): unknown {
      try {
        return JSON.parse(Buffer.concat(chunks).toString())
      } catch {
        throw responseFailure('向量接口的回答不是 JSON')
      }
    },
  }
}

type VectorRow = { index?: number; embedding?: number[] }

/** A direct endpoint gives the bare vectors. */
function rowsOf(answer: unknown): VectorRow[] | undefined {
  const { data, embeddings, vectors } = fieldsOf(answer)
  if (Array.isArray(data)) return data
  const bare = [embeddings, vectors].find(Array.isArray)
  return bare?.map((embedding: number[]) => ({ embedding }))
}

function vectorsOf(answer: unknown, expected: number): number[][] {
  const rows = rowsOf(answer)
  if (!rows) throw responseFailure(serviceMessage(answer) || '向量接口的回答里没有向量')
  const vectors: (number[] | undefined)[] = new Array(expected).fill(undefined)
  for (const [i, row] of rows.entries()) vectors[row.index ?? i] = row.embedding
  if (vectors.length !== expected || !vectors.every((vector) => Array.isArray(vector) && vector.length))
    throw responseFailure(`向量条数不匹配：请求 ${expected}，返回 ${rows.length}`)
  return vectors as number[][]
}

export function createEmbedder(getConfig: () => CoreEmbeddingConfig): Embedder {
  // Endpoints that refuse a wanted vector size get requests without one; the configuration may change under us.
  const withoutDimensions = new Set<string>()
  /** How many texts they take at once, where it is less than a batch. */
  const batchSizes = new Map<string, number>()

  const localModel = createThread('localModel', { restMs: null }) // its runtime does not bear being unloaded

  /** One text at a time, so that a query need not wait for all the texts of a build. */
  async function embedLocally(texts: string[], folder: string): Promise<number[][]> {
    // Unless told so before it loads, the runtime reports its use to its maker.
    process.env.ORT_DISABLE_TELEMETRY = '1'
    const vectors: number[][] = []
    try {
      for (const text of texts) vectors.push(await localModel.call('embed', folder, text))
    } catch (error) {
      throw codedError('EMBEDDING_DISABLED', `本地向量模型不可用：${messageOf(error)}`)
    }
    return vectors
  }

  const urlOf = ({ baseUrl }: CoreEmbeddingConfig) => resolveLlmEndpoint(baseUrl, 'embeddings')
  const endpointOf = (config: CoreEmbeddingConfig) => `${config.model} ${urlOf(config)}`

  async function request(texts: string[], config: CoreEmbeddingConfig): Promise<number[][]> {
    const { model, dimensions, headers } = config
    const url = urlOf(config)
    const endpoint = endpointOf(config)
    const sendsDimensions = !!dimensions && !withoutDimensions.has(endpoint)
    // An empty text is refused by many services, yet it must have its place in the answer.
    const input = texts.map((text) => text || ' ')
    const asked = isDirectEmbedEndpoint(url) ? { texts: input } : { input }
    const body = JSON.stringify({ model, ...asked, ...(sendsDimensions && { dimensions }) })
    try {
      const answer = await post({ url, headers, body: [body], timeoutMs: TIMEOUT_MS }, createJsonReader())
      return vectorsOf(answer, texts.length)
    } catch (error) {
      const refused =
        [400, 422].includes(parseHttpStatus(error)) && /dimension|matryoshka/i.test((error as Error).message)
      if (!sendsDimensions || !refused) throw error
      withoutDimensions.add(endpoint)
      return request(texts, config)
    }
  }

  async function requestPatiently(texts: string[], config: CoreEmbeddingConfig): Promise<number[][]> {
    const nextWaitMs = createResendWaits()
    for (;;) {
      try {
        return await request(texts, config)
      } catch (error) {
        const waitMs = parseHttpStatus(error) ? nextWaitMs(error) : null // one that is not there will not come soon
        if (waitMs === null) throw error
        await sleepMs(waitMs)
      }
    }
  }

  /** Services limit the number of texts, and the length of each. What is too much goes in halves, or shortened. */
  async function embedBatch(texts: string[], config: CoreEmbeddingConfig, send: typeof request) {
    try {
      return { vectors: await send(texts, config), isWhole: true }
    } catch (error) {
      const [text = ''] = texts
      const half = Math.ceil(texts.length / 2)
      const canBeLess = texts.length > 1 || text.length > MIN_CUT_CHARS
      if (!canBeLess || ![400, 413, 422].includes(parseHttpStatus(error))) throw error
      const parts =
        texts.length > 1 ? [texts.slice(0, half), texts.slice(half)] : [[text.slice(0, text.length / 2).toWellFormed()]]
      const vectors: number[][] = []
      let isNumberTooLarge = texts.length > 1
      for (const part of parts) {
        const answer = await embedBatch(part, config, send)
        vectors.push(...answer.vectors)
        isNumberTooLarge &&= answer.isWhole
      }
      if (isNumberTooLarge) batchSizes.set(endpointOf(config), half)
      return { vectors, isWhole: false }
    }
  }

  return {
    async embed(texts, patiently = false) {
      const config = getConfig()
      const plan = embeddingPlanOf(config)
      if (!plan) throw codedError('EMBEDDING_DISABLED', '未配置向量通道')
      if (plan.localModelDir) return embedLocally(texts, plan.localModelDir)
      const batches: string[][] = []
      const size = batchSizes.get(endpointOf(config)) ?? BATCH_SIZE
      const send = patiently ? requestPatiently : request
      for (let i = 0; i < texts.length; i += size) batches.push(texts.slice(i, i + size))
      const vectors: number[][] = []
      for (let i = 0; i < batches.length; i += BATCHES_AT_ONCE) {
        const group = batches.slice(i, i + BATCHES_AT_ONCE)
        const answers = await Promise.all(group.map((batch) => embedBatch(batch, config, send)))
        vectors.push(...answers.flatMap((answer) => answer.vectors))
      }
      return vectors
    },
  }
}
