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
 * Waits until the entry before it has settled, and answers how to let the next one in. One that holds the key longer than
 * the stall time lets it in anyway but runs on: ending a call is the business of the run's cancellation.
 */
async function enter(key: string, { tool = '', sessionId = '', stallMs }: RunExclusiveOptions) {
  const limitMs = resolveStallMs(stallMs)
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
    clearTimeout(watchdog)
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
  return release
}

/** Runs `fn` alone. It may leave, to wait for the user, and goes on once what `leave` answers has let it in again. */
export async function runExclusive<T>(
  fn: (leave: () => () => Promise<void>) => Promise<T>,
  workspaceKey?: string | null,
  options: RunExclusiveOptions = {},
): Promise<T> {
  const key = trimmed(workspaceKey) || GLOBAL_KEY
  let release = await enter(key, options)
  let isOver = false
  function leave() {
    release()
    return async () => {
      release = await enter(key, options)
      if (isOver) release() // it was stopped while it waited
    }
  }
  try {
    return await fn(leave)
  } finally {
    isOver = true
    release()
  }
}
