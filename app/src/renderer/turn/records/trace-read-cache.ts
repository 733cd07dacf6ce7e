// The page's one way to stored traces: a cache bounded by weight, and one request for a run and shape at a time.

import type { TraceRow } from '../../../foundation/core-client/core-protocol.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { gatewayCall } from '../../core/gateway.ts'

/** A display row is cut for showing; whoever writes a trace back or decides by it needs the full one. */
type AgentTraceShape = 'display' | 'full'
export type AgentTraceRecord = Omit<TraceRow, 'trace'> & { trace: TraceEntry[] }

type Read = Promise<AgentTraceRecord | null>
type ReadOptions = { shape?: AgentTraceShape }

/** From the least to the most recently used. */
const cache = new Map<string, { row: AgentTraceRecord; chars: number }>()
const inFlight = new Map<string, Read>()

const keyOf = (runId: string, shape: AgentTraceShape) => `${shape[0]}:${runId}`
const shapeParam = (shape: AgentTraceShape) => (shape === 'display' ? { shape } : {})

/** The last row stays even when it alone is too heavy: the replay that asked for it must be served. */
function trimAgentTraceReadCache() {
  const maxChars = getAgentLimits().rendererTraceCacheMaxMb * 1024 * 1024
  let total = cache.values().reduce((sum, { chars }) => sum + chars, 0)
  for (const [key, { chars }] of cache) {
    if (total <= maxChars || cache.size === 1) return
    cache.delete(key)
    total -= chars
  }
}

function rememberAgentTraceRead(runId: string, row: AgentTraceRecord | null, shape: AgentTraceShape) {
  if (!row?.trace.length) return
  cache.delete(keyOf(runId, 'display'))
  cache.set(keyOf(runId, shape), { row, chars: JSON.stringify(row.trace).length })
  trimAgentTraceReadCache()
}

export function peekAgentTraceRead(runId: string, { shape = 'full' }: ReadOptions = {}): AgentTraceRecord | null {
  for (const key of [keyOf(runId.trim(), shape), keyOf(runId.trim(), 'full')]) {
    const entry = cache.get(key)
    if (!entry) continue
    cache.delete(key)
    cache.set(key, entry)
    return entry.row
  }
  return null
}

function warnOfFailedRead(error: unknown) {
  console.warn('[trace] read failed', error)
  return null
}

function track(runId: string, shape: AgentTraceShape, answer: Promise<TraceRow | null | undefined>): Read {
  const key = keyOf(runId, shape)
  const read: Read = answer.then((stored) => {
    const row = (stored ?? null) as AgentTraceRecord | null
    // A save that came in between has made this row an old one.
    if (inFlight.get(key) !== read) return row
    inFlight.delete(key)
    rememberAgentTraceRead(runId, row, shape)
    return row
  })
  inFlight.set(key, read)
  return read
}

const knownRead = (runId: string, shape: AgentTraceShape) =>
  peekAgentTraceRead(runId, { shape }) ?? inFlight.get(keyOf(runId, shape))

/** Never fails: a row that can't be read is null, and the next read tries again. */
export async function readAgentTraceRecord(id: string, { shape = 'full' }: ReadOptions = {}): Read {
  const runId = id.trim()
  if (!runId) return null
  const ask = () => gatewayCall('agent.trace_get', { runId, ...shapeParam(shape) }).catch(warnOfFailedRead)
  return knownRead(runId, shape) ?? track(runId, shape, ask())
}

/** One call for all rows that are neither cached nor on their way. */
export async function readAgentTraceRecords(ids: readonly string[], { shape = 'full' }: ReadOptions = {}) {
  const wanted = [...new Set(ids.map((id) => id.trim()))].filter(Boolean)
  const runIds = wanted.filter((runId) => !knownRead(runId, shape))
  if (runIds.length) {
    const answer = gatewayCall('agent.traces_get', { runIds, ...shapeParam(shape) }).catch(warnOfFailedRead)
    const rowOf = async (runId: string) => (await answer)?.rows[runId]
    for (const runId of runIds) void track(runId, shape, rowOf(runId))
  }
  const reads = wanted.map(async (runId) => [runId, await readAgentTraceRecord(runId, { shape })] as const)
  return new Map(await Promise.all(reads))
}

export const upgradeAgentTraceRecord = (runId: string) => readAgentTraceRecord(runId, { shape: 'full' })

export function invalidateAgentTraceRead(runId: string) {
  for (const shape of ['display', 'full'] as const) {
    cache.delete(keyOf(runId.trim(), shape))
    inFlight.delete(keyOf(runId.trim(), shape))
  }
}
