// When an index of the workspace may feed a turn's prompt.
import type { CodebaseStatus, GraphStatus, IndexStatus } from '../../foundation/core-client/core-protocol.ts'

/** A turn goes on without an index whose state takes longer to learn. */
export const INDEX_STATUS_TIMEOUT_MS = 2500

const isBuiltAndIdle = (status: IndexStatus) => status.indexed && !status.indexing

export const isCodebasePrepReady = (status: CodebaseStatus) => isBuiltAndIdle(status) && status.chunkCount > 0

export const isGraphPrepReady = (status: GraphStatus) =>
  isBuiltAndIdle(status) && (status.symbolCount > 0 || status.edgeCount > 0)
