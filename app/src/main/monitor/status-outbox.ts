// The latest report, kept for a server that comes back, also over a restart. One slot: older reports are dropped.
import { writeFileSync } from 'node:fs'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, isRecord } from '../../foundation/base/unknown-value.ts'

export function createStatusOutbox({ persistPath }: { persistPath: string }) {
  const stored = fieldsOf(readJsonFile(persistPath))
  let payload: object | null = isRecord(stored.payload) ? stored.payload : null
  /** No server has had the payload since it was made, or since the connection broke. */
  let pending = payload !== null && stored.pending === true

  function save(isPending: boolean) {
    pending = isPending
    try {
      writeFileSync(persistPath, JSON.stringify({ payload, pending }))
    } catch {
      // the report in memory still serves
    }
  }

  return {
    update(report: object, { connected }: { connected: boolean }) {
      payload = report
      save(pending || !connected)
    },
    markDisconnected: () => save(payload !== null),
    markFlushed: () => save(false),
    peek: () => payload,
  }
}
