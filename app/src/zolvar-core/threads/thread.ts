// A worker thread that starts with its first call and gives its memory back after a rest. Long work belongs in one:
// the main thread passes on the text of running turns.
import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { type CallOf, createLink, type Operations } from './link.ts'
import type { OperationsOf, Role, ThreadData } from './thread-main.ts'

const REST_MS = 5 * 60_000

/** Elsewhere a thread has the priority of its process. */
const HAS_OWN_PRIORITY = process.platform === 'linux'
const CORES = availableParallelism()
/** So many threads at low priority leave the machine to the user. */
export const LOW_PRIORITY_THREADS = Math.max(1, Math.min(8, HAS_OWN_PRIORITY ? CORES - 1 : Math.floor(CORES / 2)))

interface ThreadOptions {
  /** What the thread may ask of its owner. */
  offers?: Operations
  /** Null: it stays. */
  restMs?: number | null
  lowPriority?: boolean
}

export function createThread<R extends Role>(
  role: R,
  { offers = {}, restMs = REST_MS, lowPriority = false }: ThreadOptions = {},
) {
  let running: ReturnType<typeof start> | null = null
  let openCalls = 0
  let rest: NodeJS.Timeout | undefined

  function start() {
    // What a library prints must not get among the lines to the host.
    const worker = new Worker(new URL('./thread-main.ts', import.meta.url), {
      workerData: { role, lowPriority: lowPriority && HAS_OWN_PRIORITY } satisfies ThreadData,
      stdout: true,
      resourceLimits: { maxYoungGenerationSizeMb: 12 },
    })
    worker.stdout.resume()
    const link = createLink<Record<string, (...args: unknown[]) => unknown>>(worker, () => offers)
    const lose = (cause: unknown) => {
      if (running?.worker === worker) running = null
      link.failOpenCalls(codedError('THREAD_LOST', `后台线程中断（${role}）：${messageOf(cause)}`))
    }
    worker.on('error', lose).on('exit', lose)
    return { worker, link }
  }

  function stop() {
    void running?.worker.terminate()
    running = null
  }

  async function call(name: string, ...args: unknown[]) {
    clearTimeout(rest)
    openCalls++
    try {
      running ??= start()
      return await running.link.call(name, ...args)
    } finally {
      if (!--openCalls && restMs !== null) rest = setTimeout(stop, restMs)
    }
  }

  return { call: call as CallOf<OperationsOf<R>>, openCalls: () => openCalls }
}
