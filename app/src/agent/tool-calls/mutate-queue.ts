// The one place where tool calls that change something wait for each other: one at a time for each key, in arrival order.
import { trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimit } from '../../foundation/settings/agent-limits.ts'

const MIN_STALL_MS = 1000
const GLOBAL_KEY = '__global__'

type Gate = ReturnType<typeof createGate>
const createGate = () => Promise.withResolvers<void>()

export interface ActiveMutation {
  tool: string
  sessionId: string
  startedAt: number
}

export interface MutateQueue {
  /** Of the latest entrant; the next one waits on it. */
  gate: Gate
  /** Entries that wait, or run and have not stalled. */
  pending: number
  holders: Set<string>
  active: ActiveMutation | null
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

export function normalizeWorkspaceMutateKey(workspaceKey: string | null | undefined): string {
  return trimmed(workspaceKey) || GLOBAL_KEY
}

export function getMutateQueue(workspaceKey: string | null | undefined): MutateQueue {
  const key = normalizeWorkspaceMutateKey(workspaceKey)
  let queue = queues.get(key)
  if (!queue) {
    queue = { gate: createGate(), pending: 0, holders: new Set(), active: null }
    queue.gate.resolve()
    queues.set(key, queue)
  }
  return queue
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
  holderId?: string | null,
  { tool = '', sessionId = '', stallMs }: RunExclusiveOptions = {},
): Promise<T> {
  const limitMs = resolveStallMs(stallMs)
  const key = normalizeWorkspaceMutateKey(workspaceKey)
  const holder = trimmed(holderId)
  const queue = getMutateQueue(key)
  const predecessor = queue.gate
  const gate = createGate()
  queue.gate = gate
  queue.pending++
  if (holder) queue.holders.add(holder)

  await predecessor.promise
  const active: ActiveMutation = { tool, sessionId: sessionId || holder, startedAt: Date.now() }
  queue.active = active

  let released = false
  function release() {
    if (released) return
    released = true
    gate.resolve()
    queue.pending = Math.max(0, queue.pending - 1)
    queue.holders.delete(holder)
    if (queue.active === active) queue.active = null
  }

  const watchdog = setTimeout(() => {
    release()
    log(
      `MUTATE_QUEUE_STALL workspace=${key} tool=${tool || '?'} session=${active.sessionId || '-'} ` +
        `runningMs=${Date.now() - active.startedAt} pending=${queue.pending} — 已放行后续写类工具（原调用继续执行、未终止）`,
    )
  }, limitMs)
  watchdog.unref?.() // in a page a timer is a number
  try {
    return await fn()
  } finally {
    clearTimeout(watchdog)
    release()
  }
}

// Views of a queue. None of them creates one.

const findQueue = (workspaceKey: string | null | undefined) => queues.get(normalizeWorkspaceMutateKey(workspaceKey))

export function getWorkspaceMutatePending(workspaceKey: string | null | undefined): number {
  return findQueue(workspaceKey)?.pending ?? 0
}

/** Whether others than the excluded holder are at work or waiting. */
export function isWorkspaceMutateBusy(
  workspaceKey: string | null | undefined,
  excludeHolderId?: string | null,
): boolean {
  const queue = findQueue(workspaceKey)
  if (!queue || queue.pending <= 0) return false
  const excluded = trimmed(excludeHolderId)
  const isAloneHolder = queue.holders.size === 1 && queue.holders.has(excluded)
  return !excluded || !isAloneHolder || queue.pending > 1
}

export function listWorkspaceMutateHolders(workspaceKey: string | null | undefined): string[] {
  return [...(findQueue(workspaceKey)?.holders ?? [])]
}

export function getWorkspaceMutateSnapshot(workspaceKey: string | null | undefined) {
  const active = findQueue(workspaceKey)?.active
  return {
    pending: getWorkspaceMutatePending(workspaceKey),
    holders: listWorkspaceMutateHolders(workspaceKey),
    active: active ? { ...active, runningMs: Date.now() - active.startedAt } : null,
  }
}
