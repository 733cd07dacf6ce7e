// Which backend makes the vectors: the remote endpoint if one may, else the model on this machine.
import type { CoreEmbeddingConfig } from '../foundation/core-client/core-protocol.ts'
import { LOCAL_DIMENSIONS, LOCAL_MODEL_NAME } from '../foundation/settings/local-model-name.ts'

/** A search goes on without a vector after this: whoever asked for it gives up after 10 s. */
export const QUERY_VECTOR_MS = 5000

export interface EmbeddingPlan {
  model: string
  /** Vectors are comparable only under one signature. */
  signature: string
  /** Absent for the remote endpoint. */
  localModelDir?: string
}

/** Null without a channel. */
export function embeddingPlanOf(config: CoreEmbeddingConfig): EmbeddingPlan | null {
  const { disabled, provider, baseUrl, model, dimensions = 0, localModelDir } = config
  if (disabled) return null
  if (provider !== 'local' && baseUrl?.trim() && model?.trim()) return { model, signature: `${model}@${dimensions}` }
  if (provider === 'remote' || !localModelDir) return null
  return { model: LOCAL_MODEL_NAME, signature: `${LOCAL_MODEL_NAME}@${LOCAL_DIMENSIONS}`, localModelDir }
}
