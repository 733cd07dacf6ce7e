// When an index of the workspace may feed a turn's prompt.
import type { CodebaseStatus, GraphStatus } from '../../foundation/core-client/core-protocol.ts'

/** A turn goes on without an index whose state takes longer to learn. */
export const INDEX_STATUS_TIMEOUT_MS = 2500

export function isIndexPrepReady(status: CodebaseStatus | GraphStatus): boolean {
  const hasContent = 'chunkCount' in status ? status.chunkCount > 0 : status.symbolCount > 0 || status.edgeCount > 0
  return status.indexed && !status.indexing && hasContent
}
