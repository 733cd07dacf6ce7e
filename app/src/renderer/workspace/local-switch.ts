// The one flow that moves the viewed session to a local folder, or back to the default workspace.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { WorkspaceView } from '../../gateway/workspaces.ts'
import { bridge } from '../core/bridge.ts'
import { rowUnderReview } from '../panes/changes/plan/pending-row.ts'
import { followReviewToWorkspace } from '../panes/changes/plan/review-actions.ts'
import { invalidateWorkspaceArtifacts } from '../panes/files/lifecycle.ts'
import { ensureDefaultWorkspaceEditor } from '../panes/files/open-file.ts'
import { setSelectedArtifactPath } from '../panes/files/store/session-artifacts.ts'
import { currentSessionId } from '../sessions/chat-state.ts'
import {
  applySessionWorkspace,
  bindCurrentSessionWorkspace,
  currentSessionHasActiveRemoteRun,
} from '../sessions/session-workspace.ts'

export type WorkspaceSwitchResult = { ok: true; workspacePath: string } | { ok: false; error: string }

async function showNewWorkspace(sessionId: string, workspacePath: string | null) {
  setSelectedArtifactPath(null) // a file of the folder that the session has left
  await applySessionWorkspace(sessionId)
  await followReviewToWorkspace(sessionId)
  invalidateWorkspaceArtifacts()
  if (workspacePath) void ensureDefaultWorkspaceEditor()
}

/** From another folder the work of a running plan could be neither reviewed nor applied. */
export const planNeedsWorkspace = () =>
  rowUnderReview()?.live ? '当前对话的计划正在执行，它的改动要在这个工作空间里审核：等它结束再切换' : ''

/** Null stands for the default workspace. A folder that is not there changes nothing. */
export async function applyLocalWorkspacePath(dir: string | null): Promise<WorkspaceSwitchResult> {
  if (currentSessionHasActiveRemoteRun())
    return { ok: false, error: '当前对话有远程任务正在运行，等它结束再切本地目录' }
  const refusal = planNeedsWorkspace()
  if (refusal) return { ok: false, error: refusal }
  const sessionId = currentSessionId
  const target = dir?.trim() || null
  let view: WorkspaceView
  try {
    view = await bridge.setLocalWorkspace(target)
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
  // Without a target the answer may still name the folder that the session is about to leave.
  const workspacePath = target && (view.workspacePath ?? target)
  const bound = await bindCurrentSessionWorkspace(sessionId, workspacePath)
  if (sessionId === currentSessionId) await showNewWorkspace(sessionId, bound ? workspacePath : null)
  return bound ? { ok: true, workspacePath: workspacePath ?? '' } : { ok: false, error: '设置工作空间失败' }
}
