// The lease that keeps a session's SSH host connected while its turns run.
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { getComposerQueue } from '../composer/queue/send-queue.ts'
import { bridge } from '../core/bridge.ts'
import { rememberSessionWorkspacePath } from '../sessions/session-workspace.ts'

/** Also those whose turn was stopped while the lease was still being taken. */
const leasingSessions = new Set<string>()

/** Answers the workspace to work in: the lease may move the session into its worktree. Never fails. */
export async function takeSessionRemoteLease(sessionId: string, workspacePath: string | null): Promise<string | null> {
  if (!isRemoteWorkspacePath(workspacePath)) return workspacePath
  leasingSessions.add(sessionId)
  const leased = await bridge
    .setSessionRemoteLease?.({ sessionId, active: true, workspacePath })
    .catch((error) => console.warn('session remote lease', error))
  if (!leased?.workspacePath || leased.workspacePath === workspacePath) return workspacePath
  rememberSessionWorkspacePath(sessionId, leased.workspacePath)
  return leased.workspacePath
}

/** It stays for a message that waits in the queue. */
export function releaseSessionRemoteLease(sessionId: string) {
  if (getComposerQueue(sessionId).length || !leasingSessions.delete(sessionId)) return
  bridge.setSessionRemoteLease?.({ sessionId, active: false }).catch(() => {}) // the next turn's end releases it
}
