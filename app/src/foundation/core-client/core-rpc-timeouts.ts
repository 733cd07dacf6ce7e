// How long a call to zolvar-core may take, by method; the local bridge and the SSH hosts use the same table.

import { LONGEST_TIMER_MS } from '../base/with-timeout.ts'
import { rpc } from '../settings/shared-constants.ts'

const DEFAULT_TIMEOUT_MS = 120_000
const INDEX_TIMEOUT_MS = 600_000
// The core gives one model call 600 s, and a run's that long without a piece of the answer, each of which starts this time
// anew. These two only guard against an answer that never comes.
const LLM_CHAT_TIMEOUT_MS = 660_000
const AGENT_RUN_TIMEOUT_MS = 660_000
export const SLOW_RPC_LOG_MS = rpc.slowLogMs

const TIMEOUT_BY_METHOD: ReadonlyMap<string, number> = new Map([
  ['codebase.index', INDEX_TIMEOUT_MS],
  ['graph.index', INDEX_TIMEOUT_MS],
  ['codebase.index.start', 60_000],
  ['graph.index.start', 60_000],
  ['codebase.status', rpc.hostStatusTimeoutMs],
  ['graph.status', rpc.hostStatusTimeoutMs],
  ['graph.lsp_resolve', 60_000],
  ['graph.ingest_lsp_callers', 60_000],
  ['index.ping', 60_000],
  ['compaction.fold', 30_000],
  ['llm.complete', LLM_CHAT_TIMEOUT_MS],
  ['agent.run.start', AGENT_RUN_TIMEOUT_MS],
  ['agent.run.tools', AGENT_RUN_TIMEOUT_MS],
])

/** A positive `timeoutMs` wins over the table. */
export function resolveCoreRpcTimeoutMs(method: string, timeoutMs?: unknown): number {
  if (typeof timeoutMs === 'number' && timeoutMs > 0) return Math.min(timeoutMs, LONGEST_TIMER_MS)
  return TIMEOUT_BY_METHOD.get(method) ?? DEFAULT_TIMEOUT_MS
}
