// What the changes pane and the model's prompt are told of a session's files.
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { applyWorkspaceArtifactPath } from '../workspace-mapping.ts'
import { workspaceArtifacts } from './listing-cache.ts'
import { getArtifactBucket, type SessionArtifact, sessionArtifacts } from './session-artifacts.ts'

const CONTEXT_FILES_MAX = 12

/** Newest first. A file that merely lies in the browsed folder is no change, so the listing adds no row. */
export const mergeArtifactRows = (): SessionArtifact[] =>
  sessionArtifacts.map((row) => ({ ...row, path: applyWorkspaceArtifactPath(row.path) })).sort((a, b) => b.ts - a.ts)

export const getSessionChangeRowsForAgent = (sessionId = currentSessionId): readonly SessionArtifact[] =>
  sessionId === currentSessionId ? mergeArtifactRows() : getArtifactBucket(sessionId).sessionArtifacts

/** Most relevant first: the selected file, the session's files, then for the viewed session those of the browsed folder. */
export function getContextFilePathsForAgent(sessionId = currentSessionId): string[] {
  const bucket = getArtifactBucket(sessionId)
  const listed = sessionId === currentSessionId ? workspaceArtifacts().slice(-CONTEXT_FILES_MAX) : []
  const paths = [...listed, ...bucket.sessionArtifacts].map(({ path }) => path).reverse()
  if (bucket.selectedArtifactPath) paths.unshift(bucket.selectedArtifactPath)
  return [...new Set(paths)].slice(0, CONTEXT_FILES_MAX)
}
