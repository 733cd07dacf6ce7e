// The table of everything that the core answers. Modules are loaded when a method first needs them, so that the core
// answers its first ping at once.
import type { CoreConfig, CoreMethods } from '../foundation/core-client/core-protocol.ts'
import type { CallHost, EmitEvent, MethodHandler, OpenRequest } from './dispatch.ts'
import type { Embedder } from './embed.ts'
import { embeddingPlanOf } from './embedding-plan.ts'
import { createHeapTrim } from './heap-trim.ts'
import { requireList } from './params.ts'
import { createStoreLifecycle } from './store-lifecycle.ts'

const CORE_VERSION = '1'

/** The methods that the ledger answers, besides all of `memory.*`. */
export const RUN_RECORD_METHODS = [
  'agent.run_upsert',
  'agent.trace_save',
  'agent.trace_get',
  'agent.traces_get',
  'agent.state_get',
  'agent.plans_in_review',
  'agent.plan_save',
  'agent.steps_save',
] as const

/**
 * The parameters and result of each entry are checked against `CoreMethods`. Entries are optional
 * because `find` passes `memory.*`, the run records, `codebase.*` and `graph.*` on without a row
 * in this table.
 */
type Handlers = {
  [M in keyof CoreMethods]?: (
    params: Parameters<CoreMethods[M]>[0],
    request: OpenRequest,
  ) => ReturnType<CoreMethods[M]> | Promise<ReturnType<CoreMethods[M]>>
}

export interface MethodDeps {
  emit: EmitEvent
  callHost: CallHost
  cancelRequests: (ids: readonly number[]) => void
  log: (line: string) => void
}

/** Everyone gets the same promise: calls that wait for it go on in the order in which they came. */
function once<T>(load: () => Promise<T>): () => Promise<T> {
  // The promise is kept before it settles, so two callers at the same moment share one load. A
  // failed load is kept as well: later callers meet the same error and nothing is tried again.
  let loaded: Promise<T> | undefined
  return () => (loaded ??= load())
}

export function createMethods({ emit, callHost, cancelRequests, log }: MethodDeps) {
  // One object for the whole life of the core, changed in place. The closures below read it at
  // each call, so a new configuration also reaches modules that were loaded before it came.
  const configured: CoreConfig = {}
  const embedder = once(async () => (await import('./embed.ts')).createEmbedder(() => configured.embedding ?? {}))
  const embed: Embedder['embed'] = async (...wish) => (await embedder()).embed(...wish)
  // Empty as long as the configuration yields no embedding plan.
  const embeddingModel = () => embeddingPlanOf(configured.embedding ?? {})?.signature ?? ''
  const store = createStoreLifecycle({ embed, embeddingModel, log })
  const index = once(async () =>
    (await import('./index/methods.ts')).createIndexMethods({ getConfig: () => configured, embed, log }),
  )

  const trimHeapSoon = createHeapTrim()
  // Set when loading begins, not when it is done: `stopModelCalls` then also waits for a load
  // under way, yet never loads the modules just to stop them.
  let modelCallsLoaded = false
  const modelCalls = once(async () => {
    modelCallsLoaded = true
    const [{ createRuns }, { createCompletions }] = await Promise.all([
      import('./run/loop.ts'),
      import('./llm/complete.ts'),
    ])
    const runs = createRuns({ emit, callHost })
    const completions = createCompletions({ emit })
    // The id may belong to a run or to a single completion, so both are told.
    const cancel = (runId: string) => {
      runs.cancel(runId)
      completions.cancel(runId)
    }
    return { runs, completions, cancel }
  })

  const files = once(() => import('../foundation/core-client/fs.ts'))
  const planner = once(async () => (await import('./planner/runs.ts')).createPlannerRuns())

  async function openTransport() {
    const { transportFor } = await import('../foundation/net/http-transport.ts')
    // `URL.parse` gives null for a missing or malformed address instead of throwing, and then
    // nothing is opened.
    const url = URL.parse(configured.llm?.baseUrl ?? '')
    if (url) void transportFor(url)
  }

  /** Loads what a turn needs while the host puts its prompt together, whose own calls are answered between two loads. */
  const prepareFirstTurn = once(async () => {
    for (const load of [index, openTransport, modelCalls, files]) {
      // Gives the event loop a turn before each load, so that input already waiting is handled
      // first. The loads go one after another, and a failing one ends the warm-up.
      await new Promise(setImmediate)
      await load()
    }
  })

  // An empty `runId` cancels nothing and is still answered with ok.
  async function cancelRun({ runId }: { runId: string }) {
    const { cancel } = await modelCalls()
    if (runId) cancel(runId)
    return { ok: true }
  }

  const pong = () => ({ ok: true as const, version: CORE_VERSION })
  const handlers: Handlers = {
    'core.ping': pong,
    'agent.ping': pong,
    'planner.ping': pong,
    async 'core.configure'(config) {
      // Merges only the top level: a key that is left out keeps its value, while a nested object
      // such as `llm` is replaced as a whole.
      Object.assign(configured, config)
      if (config.data_dir) await store.useDataDir(config.data_dir)
      if (config.terminal_proxy) (await import('../foundation/net/proxy.ts')).takeTerminalProxy(config.terminal_proxy)
      return { ok: true }
    },
    async 'rpc.cancel'({ runId, ids }) {
      // Awaited even when only `ids` are given: an `agent.run.start` that came earlier waits for
      // the same promise, goes on first and has set its `request.cancel` by then.
      const { cancel } = await modelCalls()
      if (Array.isArray(ids)) cancelRequests(ids)
      if (runId) cancel(runId)
      return { ok: true }
    },

    async 'agent.run.start'(params, request) {
      const { runs } = await modelCalls()
      // Set before the run starts, so that the request can be cancelled from its first moment.
      request.cancel = () => runs.cancel(params.runId)
      return runs.start(params)
    },
    async 'agent.run.tools'(params, request) {
      const { runs } = await modelCalls()
      request.cancel = () => runs.cancel(params.runId)
      trimHeapSoon()
      return runs.continueRun(params)
    },
    'agent.run.cancel': cancelRun,
    'planner.run.start': async (params) => (await planner()).start(params),
    'planner.run.continue': async (params) => (await planner()).continueRun(params),
    'planner.run.worker_loop': async (params) => (await planner()).workerLoop(params),
    async 'planner.run.cancel'(params) {
      // Not after the planner has loaded: a run of that id may have started anew by then.
      const cancelled = cancelRun(params)
      const runs = await planner()
      runs.cancel(params.runId)
      return cancelled
    },
    'llm.complete': async (params, request) => (await modelCalls()).completions.complete(params, request),

    async 'compaction.estimate'({ messages }) {
      const { estimateTranscript } = await import('./run/fold.ts')
      return { tokens: estimateTranscript(requireList(messages, 'messages')) }
    },
    async 'compaction.fold'(params) {
      // Checked before the import, so a bad request is refused without loading the module.
      requireList(params.messages, 'messages')
      return (await import('./run/fold.ts')).foldMessages(params)
    },
    'embedding.query': async ({ texts }) => ({ vectors: await embed(requireList(texts, 'texts')) }),

    'fs.read_file': async (params) => (await files()).readFile(params),
    'fs.list_dir': async (params) => (await files()).listDir(params),
  }

  return {
    find(method: string): MethodHandler | undefined {
      // `hasOwn` keeps names such as `toString`, which every object inherits, from being taken for
      // methods.
      if (Object.hasOwn(handlers, method)) return handlers[method as keyof Handlers] as MethodHandler
      if (/^(codebase|graph)\./.test(method)) return async (params: object) => (await index())(method, params)
      // Whoever stores a question asks it next. Whoever needs a module meets its failure.
      if (method === 'memory.message_append') prepareFirstTurn().catch(() => {})
      // Undefined tells the caller that no such method exists. The store sees only `memory.*` and
      // the names listed above.
      if (!method.startsWith('memory.') && !RUN_RECORD_METHODS.some((name) => name === method)) return undefined
      return (params: object, request) => store.call(method, params, request)
    },
    async stopModelCalls() {
      if (!modelCallsLoaded) return
      // Waits for a load still under way, so runs that were queued behind it have begun and are
      // reached by `cancelAll`.
      const { runs, completions } = await modelCalls()
      runs.cancelAll()
      completions.cancelAll()
    },
    closeStore: store.close,
  }
}
