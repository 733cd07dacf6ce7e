// Starts a build at most once for each root and kind, and watches it to its end without keeping a call open.
import { setTimeout as pause } from 'node:timers/promises'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { IndexStarted, IndexStatus } from '../../foundation/core-client/core-protocol.ts'
import { resolveIndexVectorsIntent } from '../../foundation/settings/model-request-config.ts'
import type { CallerEnrichment } from './caller-enrichment.ts'
import type { CodebaseContext, IndexContexts, IndexKind } from './index-context.ts'
import type { RemoteIndexCore } from './remote-index-core.ts'

/**
 * Serves twice: as the limit of the polling, and as the timeout of the single long call that
 * replaces it when the core has no start method.
 */
const INDEX_JOB_WALL_MS = 60 * 60_000
const POLL_MS = 1000
const NO_SUCH_METHOD = /unknown method|Method not found|不支持的方法/i

const KINDS = {
  codebase: {
    start: 'codebase.index.start',
    build: 'codebase.index',
    failed: 'INDEX_FAILED',
    timedOut: 'INDEX_TIMEOUT',
    label: '代码库索引',
  },
  graph: {
    start: 'graph.index.start',
    build: 'graph.index',
    failed: 'GRAPH_INDEX_FAILED',
    timedOut: 'GRAPH_INDEX_TIMEOUT',
    label: '结构索引',
  },
} as const

export interface IndexJob {
  settled: boolean
  /** The last status, or the failure; nobody need wait for it. */
  promise: Promise<IndexStatus>
}

export interface IndexStartOptions {
  force: boolean
  skipIfReady: boolean
  /** For snippets; without it the user's setting decides. */
  vectors?: boolean
  /** For the graph. */
  calls?: boolean
}

/**
 * `job` is there only when a build is under way; an answer without it is final.
 */
type IndexStartAnswer = IndexStarted & Partial<IndexStatus> & { job?: IndexJob }

export type IndexJobsDeps = IndexContexts &
  Pick<RemoteIndexCore, 'canHostsEmbed' | 'syncRemoteIndexCoreConfig'> &
  Pick<CallerEnrichment, 'scheduleGraphLspEnrich'> & { userDataPath: string }

export function createIndexJobs(deps: IndexJobsDeps) {
  const { invokeIndexCore, fetchIndexStatus } = deps
  /** By kind and root. */
  const jobs = new Map<string, IndexJob>()

  function attachIndexJob(key: string, promise: Promise<IndexStatus>): IndexJob {
    const job = { settled: false, promise }
    const settle = () => void Object.assign(job, { settled: true })
    // Handling both outcomes marks the job as settled and also keeps a failure that nobody awaits
    // from becoming an unhandled rejection. A settled job stays in the map until another start for
    // its key replaces it.
    promise.then(settle, settle)
    jobs.set(key, job)
    return job
  }

  // Asks for the status at once, then about once a second. A status call that fails is not tried
  // again: it rejects the job. The unreferenced timer does not keep the process alive just for
  // this wait.
  async function pollIndexUntilReady(context: CodebaseContext, kind: IndexKind): Promise<IndexStatus> {
    const { failed, timedOut, label } = KINDS[kind]
    for (
      const deadline = Date.now() + INDEX_JOB_WALL_MS;
      Date.now() < deadline;
      await pause(POLL_MS, null, { ref: false })
    ) {
      const status = await fetchIndexStatus(context, kind)
      if (status.indexing) continue
      // Neither running nor built: the core was restarted, and no waiting finishes that build.
      if (status.lastError || !status.indexed) throw codedError(failed, status.lastError || `${label}的构建中断了`)
      // Not awaited: the build counts as done before the callers are completed, and a failed
      // enrichment cannot fail it.
      if (kind === 'graph') deps.scheduleGraphLspEnrich(context)
      return status
    }
    throw codedError(timedOut, `${label}超时（>${INDEX_JOB_WALL_MS / 60_000} 分钟）`)
  }

  async function wishesOf(kind: IndexKind, context: CodebaseContext, options: IndexStartOptions) {
    if (kind === 'graph') return { calls: !!options.calls }
    const vectors = resolveIndexVectorsIntent(deps.userDataPath, options.vectors)
    // A local build needs no further check; what follows concerns only builds with vectors on a
    // host.
    if (!vectors || context.kind === 'local') return { vectors }
    const canEmbed = deps.canHostsEmbed()
    // An explicit wish for vectors fails loudly, whereas one that comes from the user's setting is
    // quietly turned into a build without them.
    if (!canEmbed && options.vectors)
      throw codedError('EMBEDDING_NOT_ON_HOST', '向量接口只在这台电脑上，SSH 主机用不了它')
    await deps.syncRemoteIndexCoreConfig() // a core that has just started there knows no embedding service
    return { vectors: canEmbed }
  }

  async function startIndexForContext(
    kind: IndexKind,
    context: CodebaseContext,
    options: IndexStartOptions,
  ): Promise<IndexStartAnswer> {
    const key = `${kind}:${context.rootKey}`
    const running = jobs.get(key)
    // An unsettled job may lag behind the core by a polling interval, so the core is asked whether
    // it still builds. If so, the caller joins the running job; if not, the job is forgotten and a
    // new start follows.
    if (running && !running.settled) {
      const status = await fetchIndexStatus(context, kind)
      if (status.indexing) return { ...status, started: false, alreadyRunning: true, job: running }
      jobs.delete(key)
    }
    const { start, build } = KINDS[kind]
    const params = {
      force: options.force,
      skipIfReady: options.skipIfReady,
      ...(await wishesOf(kind, context, options)),
    }
    try {
      const answer = await invokeIndexCore(context, start, params)
      // The core had nothing to do, so there is nothing to watch and its answer is returned
      // without a job.
      if (!answer.started && !answer.alreadyRunning && !answer.indexing) return answer
      return { ...answer, job: attachIndexJob(key, pollIndexUntilReady(context, kind)) }
    } catch (error) {
      // Only a core that does not know the start method leads to the older single call; any other
      // error goes to the caller.
      if (codeOf(error) !== 'REMOTE_INDEX_UNSUPPORTED' && !NO_SUCH_METHOD.test(messageOf(error))) throw error
      // This call lasts as long as the build itself. It is therefore not awaited but attached as
      // the job, and the answer below is made up here so that the caller gets one at once.
      const job = attachIndexJob(key, invokeIndexCore(context, build, { force: true }, INDEX_JOB_WALL_MS))
      return { started: true, alreadyRunning: false, indexing: true, indexed: false, job }
    }
  }

  return { startIndexForContext }
}
