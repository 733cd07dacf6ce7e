// The one way from a text to its vector. The core computes them all, so documents and queries share one space.
import { codedError } from '../../foundation/base/coded-error.ts'
import type { CoreBridge } from '../../foundation/core-client/core-bridge.ts'
import type { CoreEmbeddingConfig } from '../../foundation/core-client/core-protocol.ts'
import {
  currentEmbeddingCoreConfig,
  embeddingChannelLikelyAvailable,
} from '../../foundation/settings/embedding-core-config.ts'
import { LOCAL_DIMENSIONS, LOCAL_MODEL_NAME } from '../../foundation/settings/local-model-name.ts'

const EMBED_TIMEOUT_MS = 60_000

export type EmbeddingClient = ReturnType<typeof createEmbeddingClient>

let bridge: Pick<CoreBridge, 'invoke' | 'isReady'> | null = null

export function setEmbeddingCoreBridge(core: Pick<CoreBridge, 'invoke' | 'isReady'> | null) {
  bridge = core
}

/** Reads the configuration once: make one for each use. `config` counts only until the core has been given one. */
export function createEmbeddingClient(config: CoreEmbeddingConfig = {}) {
  const facts = currentEmbeddingCoreConfig() ?? config
  const enabled = () => embeddingChannelLikelyAvailable(facts)

  /** One request for all of the texts; nothing is split, cached or tried again. */
  async function embed(input: string | readonly string[]): Promise<number[][]> {
    if (!enabled()) throw codedError('EMBEDDING_DISABLED', '未配置向量通道（本地模型与远端端点都不可用）')
    const texts = typeof input === 'string' ? [input] : [...input]
    if (!texts.length) return []
    if (!bridge?.isReady()) throw codedError('RUST_CORE_UNAVAILABLE', 'zolvar-core 未就绪：无法计算向量')
    const { vectors } = await bridge.invoke('embedding.query', { texts }, EMBED_TIMEOUT_MS)
    if (vectors.length !== texts.length) throw new Error(`向量条数不匹配：请求 ${texts.length}，返回 ${vectors.length}`)
    return vectors
  }

  return {
    enabled,
    embed,
    model: facts.model?.trim() || (facts.localModelDir ? LOCAL_MODEL_NAME : ''),
    dimensions: facts.dimensions || (facts.localModelDir ? LOCAL_DIMENSIONS : 0),
  }
}
