// The error that ends a turn which the user has stopped, and how it is told from a failure.
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { causeChain, createAbortError } from '../../../foundation/llm/llm-reconnect-retry.ts'
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'

export type TracedError = Error & { trace?: TraceEntry[] }

/** Stricter than the retry's own test: "已停止" among other words is a failure, such as a core that has stopped. */
export function isUserAbortError(error: unknown): boolean {
  return causeChain(error).some((link) => {
    const { name, code } = fieldsOf(link)
    if (name === 'AbortError' || code === 'ABORT_ERR') return true
    const message = messageOf(link).trim()
    if (/^(?:aborted|已停止)$|AbortError\s*:\s*aborted/i.test(message)) return true
    return /invoking remote method/i.test(message) && /AbortError|:\s*aborted/i.test(message)
  })
}

export const userAbortError = (): TracedError => createAbortError()

/** What the run had shown when it failed. */
export function traceOfError(error: unknown): TraceEntry[] | undefined {
  const { trace } = fieldsOf(error)
  return Array.isArray(trace) ? trace : undefined
}

export function toUserAbortError(cause: unknown, { trace = traceOfError(cause) }: { trace?: TraceEntry[] } = {}) {
  const error: TracedError = Object.assign(userAbortError(), { cause }, trace && { trace })
  return error
}
