// The status that the host is given of a build's stored state.
import type { CodebaseStatus, GraphStatus, IndexStatus } from '../../foundation/core-client/core-protocol.ts'
import type { EmbeddingPlan } from '../embedding-plan.ts'
import type { BuildState } from './database.ts'

export type LiveState = BuildState & { indexing: boolean }

function commonStatus(state: LiveState): IndexStatus {
  const { builtAt, indexing, lastError, fileCount, phase, filesDone, filesTotal, skipped } = state
  return {
    indexed: builtAt > 0,
    indexing,
    lastError,
    fileCount,
    indexedAt: Math.floor(builtAt / 1000),
    phase: indexing ? phase : '', // a build that was killed has left its own
    filesDone,
    filesTotal,
    skipped,
  }
}

export function codebaseStatus(state: LiveState, plan: EmbeddingPlan | null): CodebaseStatus {
  const { signature, model, dims, count, reused, embedded } = state.vectors
  return {
    ...commonStatus(state),
    chunkCount: state.itemCount,
    vectorCount: count,
    vectorsReused: reused,
    vectorsEmbedded: embedded,
    embeddingModel: model,
    embeddingDims: dims,
    embeddingStale: count > 0 && !!plan && plan.signature !== signature,
    embeddingEnabled: !!plan,
  }
}

/** Calls are noted with every parse, which costs little: the first question about them need not wait for a build. */
export function graphStatus(state: LiveState): GraphStatus {
  const { itemCount, edgeCount, callCount, builtAt } = state
  return { ...commonStatus(state), symbolCount: itemCount, edgeCount, callCount, callsBuilt: builtAt > 0 }
}
