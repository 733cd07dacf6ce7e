// All that a handler may do with the index of a call's workspace, and what the gateway remembers between such calls.
import { setRemoteAgentInvalidateListener } from '../../services/remote/remote-agent-client.ts'
import type { CallDeps } from '../call-deps.ts'
import { createCallerEnrichment, type EnrichmentJob } from './caller-enrichment.ts'
import { createIndexContexts } from './index-context.ts'
import { createIndexJobs, type IndexJob } from './index-jobs.ts'
import { createRemoteIndexCore, type ReadyCache } from './remote-index-core.ts'

/** It outlives the handler table, which is built anew for every turn: a pause of ten minutes would never hold. */
export interface IndexMemory {
  ready: ReadyCache
  /** By kind and root. */
  jobs: Map<string, IndexJob>
  /** By root. */
  enrichments: Map<string, EnrichmentJob>
}

export function createIndexMemory(): IndexMemory {
  const ready: ReadyCache = new Map()
  setRemoteAgentInvalidateListener(() => ready.clear())
  return { ready, jobs: new Map(), enrichments: new Map() }
}

export type IndexAccess = ReturnType<typeof createIndexAccess>

export function createIndexAccess(deps: CallDeps) {
  const { ready, jobs, enrichments } = deps.ctx.indexMemory
  const { invokeRemote, ...remoteCore } = createRemoteIndexCore(deps, ready)
  const contexts = createIndexContexts(deps, invokeRemote)
  const enrichment = createCallerEnrichment({ ...deps, ...contexts }, enrichments)
  const { userDataPath } = deps.ctx
  const starts = createIndexJobs({ ...contexts, ...remoteCore, ...enrichment, userDataPath }, jobs)
  return { ...contexts, ...remoteCore, ...enrichment, ...starts }
}
