// Which workspace each session works in. A path always travels with its session: the viewed session changes before
// the view does, so the view's path is never taken for the binding of another session.

import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { moveUnsavedDocuments } from '../panes/files/editor/documents.ts'
import { invalidateWorkspaceArtifacts } from '../panes/files/lifecycle.ts'
import { moveArtifactBucket } from '../panes/files/store/session-artifacts.ts'
import type { LabelledWorkspace } from '../workspace/workspace-label.ts'
import { updateWorkspaceLabel } from '../workspace/workspace-label.ts'
import { currentSessionId, isActiveSessionSwitch, isCurrentSessionSending, sessionActiveRuns } from './chat-state.ts'
import { refreshHistoryList } from './list/session-list.ts'

/** '' for a session that is known to have none. */
const sessionWorkspacePathCache = new Map<string, string>()

export let activeViewSessionWorkspacePath: string | null = null
/** Null whenever the path is. */
let activeViewSessionWorkspaceSessionId: string | null = null

export function rememberSessionWorkspacePath(sessionId: string, workspacePath: string | null) {
  const known = sessionWorkspacePathCache.get(sessionId)
  sessionWorkspacePathCache.set(sessionId, workspacePath ?? '')
  if (!known || !workspacePath || known === workspacePath) return
  moveArtifactBucket(sessionId, known, workspacePath)
  moveUnsavedDocuments(known, workspacePath)
}

export function rememberActiveViewSessionWorkspace(sessionId: string, workspacePath: string | null) {
  const moves = activeViewSessionWorkspacePath !== (workspacePath || null)
  activeViewSessionWorkspacePath = workspacePath || null
  activeViewSessionWorkspaceSessionId = workspacePath ? sessionId : null
  if (moves) invalidateWorkspaceArtifacts()
}

/** From what the page knows. While a run is alive its workspace wins. */
export function resolveSessionWorkspacePathSync(sessionId: string): string | null {
  const known = sessionActiveRuns.get(sessionId)?.workspacePath || sessionWorkspacePathCache.get(sessionId)
  if (known !== undefined) return known || null
  return activeViewSessionWorkspaceSessionId === sessionId ? activeViewSessionWorkspacePath : null
}

export const anyActiveRunUsesRemote = () =>
  [...sessionActiveRuns.values()].some(({ workspacePath }) => isRemoteWorkspacePath(workspacePath))

export const currentSessionHasActiveRemoteRun = () =>
  isCurrentSessionSending() && isRemoteWorkspacePath(sessionActiveRuns.get(currentSessionId)?.workspacePath)

/** From the ledger. */
export async function resolveSessionWorkspacePath(sessionId: string): Promise<string | null> {
  if (!gwState.authed) return null
  try {
    const workspacePath = (await gatewayCall('memory.session_get', { sessionId }))?.workspacePath || null
    rememberSessionWorkspacePath(sessionId, workspacePath)
    return workspacePath
  } catch (error) {
    console.error('读取会话工作空间失败:', error)
    return null
  }
}

/**
 * Writes the binding into the ledger and the main process, and answers whether it holds. The label is the caller's
 * business. With `bindOnly` the session does not become the one that the main process takes for viewed.
 */
export async function bindCurrentSessionWorkspace(
  sessionId: string,
  workspacePath: string | null,
  { bindOnly = sessionId !== currentSessionId } = {},
): Promise<boolean> {
  if (!gwState.authed) return false
  try {
    await bridge.setActiveSessionWorkspace?.({ sessionId, workspacePath, bindOnly }) // refuses a folder that is not there
    await gatewayCall('memory.session_workspace_set', { sessionId, workspacePath })
    rememberSessionWorkspacePath(sessionId, workspacePath)
    void refreshHistoryList()
    return true
  } catch (error) {
    console.error('绑定会话工作空间失败:', error)
    return false
  }
}

export interface ApplyWorkspaceOptions {
  switchGen?: number
  /** Null for none; left out, the path is looked up. */
  knownWorkspacePath?: string | null
}

/** Makes the main process and the view follow the session's workspace. Never fails. */
export async function applySessionWorkspace(
  sessionId: string,
  { switchGen, knownWorkspacePath }: ApplyWorkspaceOptions = {},
) {
  if (!gwState.authed) return
  try {
    const path = knownWorkspacePath === undefined ? await lookUpWorkspacePath(sessionId) : knownWorkspacePath
    if (path === undefined || !isActiveSessionSwitch(switchGen)) return
    rememberSessionWorkspacePath(sessionId, path)
    const unchanged = path === activeViewSessionWorkspacePath
    const request = { sessionId, workspacePath: path, bindOnly: false, skipRemoteTransport: unchanged }
    const answer = await bridge.setActiveSessionWorkspace?.(request)
    if (!isActiveSessionSwitch(switchGen)) return
    // The main process knows the form to show (a worktree as its project) and whether an SSH host is connected.
    updateWorkspaceLabel(answer && 'kind' in answer ? answer : plainWorkspaceView(path), sessionId)
  } catch (error) {
    console.error('应用会话工作空间失败:', error)
  }
}

/** Undefined for a session that the ledger does not know. */
async function lookUpWorkspacePath(sessionId: string) {
  return (
    sessionWorkspacePathCache.get(sessionId) || (await gatewayCall('memory.session_get', { sessionId }))?.workspacePath
  )
}

const plainWorkspaceView = (workspacePath: string | null): LabelledWorkspace => ({
  kind: isRemoteWorkspacePath(workspacePath) ? 'ssh' : 'local',
  workspacePath,
  displayPath: workspacePath ?? '',
  sshConnected: false,
})
