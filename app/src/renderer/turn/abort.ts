// How a stop reaches a turn: its error, the wait that it ends, and the calls in the main process that it cancels.
import { raceAbortable } from '../../foundation/llm/llm-reconnect-retry.ts'

interface BackendCancel {
  sessionId: string
  cancel(): unknown
}

const backendCancels = new Set<BackendCancel>()

function createAgentAbortError(): Error {
  return Object.assign(new Error('已停止'), { name: 'AbortError', code: 'ABORT_ERR' })
}

export function throwIfAgentAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw createAgentAbortError()
}

/** The awaited work runs on after a stop; its result is dropped. */
export async function waitForAgentAbortable<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  try {
    return await raceAbortable(work, signal)
  } catch (error) {
    throw signal.aborted ? createAgentAbortError() : error
  }
}

/** Cancelling leaves the entry in place, so that every press of stop reaches the call; the result removes it. */
export function registerActiveAgentBackendCancel(sessionId: string, cancel: () => unknown): () => void {
  const entry = { sessionId, cancel }
  backendCancels.add(entry)
  return () => void backendCancels.delete(entry)
}

export function cancelActiveAgentBackendsForSession(sessionId: string): void {
  for (const entry of backendCancels) {
    if (entry.sessionId !== sessionId) continue
    Promise.resolve()
      .then(entry.cancel)
      .catch(() => {}) // the next press sends it again
  }
}
