// All that a handler may do with the index of a call's workspace.
import type { CallDeps } from '../call-deps.ts'
import { createCallerEnrichment } from './caller-enrichment.ts'
import { createIndexContexts } from './index-context.ts'
import { createIndexJobs } from './index-jobs.ts'
import { createRemoteIndexCore } from './remote-index-core.ts'

export type IndexAccess = ReturnType<typeof createIndexAccess>

export function createIndexAccess(deps: CallDeps) {
  // `invokeRemote` is held back from the result: handlers reach a host through `invokeIndexCore`,
  // which picks the core by context. The order of these makers matters, since each one takes
  // functions that the makers before it returned.
  const { invokeRemote, ...remoteCore } = createRemoteIndexCore(deps)
  const contexts = createIndexContexts(deps, invokeRemote)
  const enrichment = createCallerEnrichment({ ...deps, ...contexts })
  const { userDataPath } = deps.ctx
  const starts = createIndexJobs({ ...contexts, ...remoteCore, ...enrichment, userDataPath })
  return { ...contexts, ...remoteCore, ...enrichment, ...starts }
}
