// How long each gateway method may take. The main process enforces it: the page sets no timer of its own.

const DEFAULT_TIMEOUT_MS = 45_000

const TIMEOUTS_MS: Record<string, number> = {
  'agent.trace_get': 90_000,
  'codebase.index.start': 60_000,
  'fs.grep': 60_000,
  'graph.index': 120_000,
  'graph.index.start': 60_000,
  'graph.lsp_enrich': 90_000,
  'graph.lsp_resolve': 60_000,
  'graph.rebuild': 120_000,
  'graph.repo_map': 30_000,
  'host.exec': 120_000,
  'index.remote_wait_ready': 120_000,
  'lsp.query': 60_000,
  'memory.long_decay': 90_000,
  'memory.long_reindex': 120_000,
  'memory.messages_recent': 90_000,
  'memory.session_get': 90_000,
  'memory.sessions_list': 120_000,
  // Speech takes time in proportion to its length: close to a minute for 1,200 characters.
  'speech.synthesize': 180_000,
  'speech.transcribe': 120_000,
  'speech.transcribe_probe': 120_000,
  'undo.capture_batch': 90_000,
  'undo.rollback': 180_000,
  'undo.rollback_batch': 180_000,
  'undo.turn_begin': 90_000,
}

/** An override of 0 or less means no time-out at all. */
export function gatewayCallTimeoutMs(method: string, overrideMs = Number.NaN) {
  return Number.isFinite(overrideMs) ? overrideMs : (TIMEOUTS_MS[method] ?? DEFAULT_TIMEOUT_MS)
}
