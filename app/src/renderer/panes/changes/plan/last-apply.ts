// The newest apply of each session, for as long as the pane offers to restore its backup.
import { currentSessionId } from '../../../sessions/chat-state.ts'

export interface LastApply {
  runId: string
  undoTurnId: string | null
  /** Their worktrees come back with the review. */
  roleIds: string[]
  backupDir: string
  count: number
}

const lastApplyBySession = new Map<string, LastApply>()

export const lastApplyOf = (sessionId: string) => lastApplyBySession.get(sessionId)
export const viewedLastApply = () => lastApplyOf(currentSessionId)

export function rememberLastApply(sessionId: string, apply: LastApply) {
  lastApplyBySession.set(sessionId, apply)
}

export function forgetLastApply(sessionId: string) {
  lastApplyBySession.delete(sessionId)
}
