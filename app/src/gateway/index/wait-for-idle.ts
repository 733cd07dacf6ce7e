// A save starts a short refresh, and the model often asks right after it: such a build is waited out.
import { setTimeout as pause } from 'node:timers/promises'
import type { IndexStatus } from '../../foundation/core-client/core-protocol.ts'

const INDEX_WAIT_MAX_MS = 4000
const INDEX_WAIT_INTERVAL_MS = 300

/** The last status that could be read. */
export async function waitForIndexIdle<Status extends IndexStatus>(read: () => Promise<Status>): Promise<Status> {
  let status = await read()
  for (const deadline = Date.now() + INDEX_WAIT_MAX_MS; status.indexing && Date.now() < deadline; ) {
    await pause(INDEX_WAIT_INTERVAL_MS)
    const next = await read().catch(() => null)
    if (!next) break
    status = next
  }
  return status
}
