// The one place where tool calls that change something wait for each other: one at a time for each key, in arrival order.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimit } from '../../foundation/settings/agent-limits.ts'

const MIN_STALL_MS = 1000
const GLOBAL_KEY = '__global__'

interface MutateQueue {
  /** Settles when the latest entrant lets the next one in. */
  last: Promise<void>
  /** Entries that wait, or run and have not stalled. */
  pending: number
}

export interface RunExclusiveOptions {
  tool?: string
  sessionId?: string
  stallMs?: number
}

const queues = new Map<string, MutateQueue>()
let log: (line: string) => void = () => {}

export function setMutateQueueLog(writer: ((line: string) => void) | null | undefined) {
  log = typeof writer === 'function' ? writer : () => {}
}

/** Must stay above the 600 s that one shell command may take, or an ordinary long command passes for a stall. */
function resolveStallMs(override: number | undefined): number {
  const stallMs = override && override > 0 ? override : getAgentLimit('toolStallMs')
  if (!(stallMs > 0)) throw new Error('agent-limits.toolStallMs 缺失：写类队列需要单一来源的停滞阈值')
  return Math.max(MIN_STALL_MS, stallMs)
}

/**
 * Runs `fn` when the entry before it has settled. One that holds the key longer than the stall time lets the next one
 * in but runs on: ending a call is the business of the run's cancellation.
 */
export async function runExclusive<T>(
  fn: () => Promise<T>,
  workspaceKey?: string | null,
  { tool = '', sessionId = '', stallMs }: RunExclusiveOptions = {},
): Promise<T> {
  const limitMs = resolveStallMs(stallMs)
  const key = trimmed(workspaceKey) || GLOBAL_KEY
  const queue = queues.get(key) ?? { last: Promise.resolve(), pending: 0 }
  queues.set(key, queue)
  const predecessor = queue.last
  const gate = Promise.withResolvers<void>()
  queue.last = gate.promise
  queue.pending++

  await predecessor
  const startedAt = Date.now()

  let released = false
  function release() {
    if (released) return
    released = true
    gate.resolve()
    if (--queue.pending === 0) queues.delete(key)
  }

  const watchdog = setTimeout(() => {
    release()
    log(
      `MUTATE_QUEUE_STALL workspace=${key} tool=${tool || '?'} session=${sessionId || '-'} ` +
        `runningMs=${Date.now() - startedAt} pending=${queue.pending} — 已放行后续写类工具（原调用继续执行、未终止）`,
    )
  }, limitMs)
  watchdog.unref()
  try {
    return await fn()
  } finally {
    clearTimeout(watchdog)
    release()
  }
}
