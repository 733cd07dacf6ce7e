// A worker thread that starts with its first call and ends after a rest. Long work belongs in one: the main thread passes
// on the text of running turns.
import { availableParallelism } from 'node:os'
import { fileURLToPath } from 'node:url'
import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { type CallOf, createLink, type Operations, type Port } from './link.ts'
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
  /** What a thread has freed stays with the process for the most part; that of a process goes back to the system. */
  ownProcess?: boolean
}

interface Running extends Port {
  on(event: 'message', listener: Parameters<Port['on']>[1]): unknown
  on(event: 'error' | 'exit', listener: (cause: unknown) => void): unknown
  stop(): void
}

const MAIN = new URL('./thread-main.ts', import.meta.url)

// What starts them is loaded here: the first question waits for this module, and mostly needs no thread.

function startWorker(workerData: ThreadData): Running {
  const { Worker } = process.getBuiltinModule('node:worker_threads')
  // What a library prints must not get among the lines to the host.
  const worker = new Worker(MAIN, { workerData, stdout: true, resourceLimits: { maxYoungGenerationSizeMb: 12 } })
  worker.stdout.resume()
  return Object.assign(worker, { stop: () => void worker.terminate() })
}

function startProcess(data: ThreadData): Running {
  const { fork } = process.getBuiltinModule('node:child_process')
  const child = fork(fileURLToPath(MAIN), [JSON.stringify(data)], {
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  return Object.assign(child, {
    postMessage: (message: object) => void child.send(message),
    stop: () => child.disconnect(),
  })
}

export function createThread<R extends Role>(
  role: R,
  { offers = {}, restMs = REST_MS, lowPriority = false, ownProcess = false }: ThreadOptions = {},
) {
  let running: ReturnType<typeof start> | null = null
  let openCalls = 0
  let rest: NodeJS.Timeout | undefined

  function start() {
    const thread = (ownProcess ? startProcess : startWorker)({ role, lowPriority: lowPriority && HAS_OWN_PRIORITY })
    const link = createLink<Record<string, (...args: unknown[]) => unknown>>(thread, () => offers)
    const lose = (cause: unknown) => {
      if (running?.thread === thread) running = null
      link.failOpenCalls(codedError('THREAD_LOST', `后台线程中断（${role}）：${messageOf(cause)}`))
    }
    thread.on('error', lose)
    thread.on('exit', lose)
    return { thread, link }
  }

  function stop() {
    running?.thread.stop()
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
