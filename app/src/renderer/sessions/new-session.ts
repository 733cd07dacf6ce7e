// The one way in which the window creates a session, and the choice of the session that it starts with.

import type { SessionRow } from '../../foundation/core-client/core-protocol.ts'
import { focusChatInput } from '../chat/focus-input.ts'
import { stopTtsPlayback } from '../chat/read-aloud/read-aloud.ts'
import { renderChatFromMessages } from '../chat/render-chat.ts'
import { captureSessionScrollPosition } from '../chat/scroll/saved-positions.ts'
import { putBackComposerContent } from '../composer/composer-text.ts'
import { onComposerSessionActivated } from '../composer/init-composer.ts'
import { loadComposerModelPickForSession, saveComposerModelPick } from '../composer/model-pick/model-pick.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { peerLinkForSession } from '../panes/bot/peer-state.ts'
import { readDrafts } from '../panes/files/editor/drafts.ts'
import { isChatLoadingPlaceholder } from './chat-placeholder.ts'
import { currentSessionId, replaceMessageWindow, setCurrentSessionId } from './chat-state.ts'
import { hasUnsentContent, takeUnsentContent } from './composer-drafts.ts'
import { syncComposerForActiveSession } from './composer-sync.ts'
import { pendingSessionHandoff } from './handoff.ts'
import { isOfOthers } from './list/others-session.ts'
import { fetchSessionsList, markHistoryActive, refreshHistoryList } from './list/session-list.ts'
import {
  activeViewSessionWorkspacePath,
  anyActiveRunUsesRemote,
  applySessionWorkspace,
  rememberSessionWorkspacePath,
  resolveSessionWorkspacePath,
  resolveSessionWorkspacePathSync,
} from './session-workspace.ts'
import { abandonSessionSwitch, rememberSessionWindowOnLeave, whileSessionChanges } from './switch-session.ts'
import { activateSessionViewState } from './view-state.ts'

export interface NewSessionOptions {
  title?: string
  /** Gives the session its model, and its workspace when no path is named. Absent: the one in view. */
  parentId?: string
}

/**
 * Without a path the session inherits its workspace; null or '' leaves it unbound. Answers its id, or null after a
 * failure. It gets its row in the list with its first message.
 */
export async function createNewSession(
  workspacePath?: string | null,
  { title, parentId }: NewSessionOptions = {},
): Promise<string | null> {
  if (!gwState.authed) return null
  const target = (workspacePath === undefined ? await inheritedWorkspacePath(parentId) : workspacePath)?.trim() || null
  return whileSessionChanges(async () => {
    try {
      // The view is left alone until the ledger has accepted the session.
      const session = await gatewayCall('memory.session_create', { workspacePath: target, title })
      await showNewSession(session.id, session.workspacePath, parentId)
      return session.id
    } catch (error) {
      console.error('新建对话失败:', error)
      return null
    }
  })
}

/** For the user. What waits in a new chat that was left before its first message comes along. */
export async function startNewChat(workspacePath: string | null) {
  if (!(await createNewSession(workspacePath))) return
  const unsent = await takeUnsentContent()
  if (unsent) putBackComposerContent(currentSessionId, unsent)
}

const inheritedWorkspacePath = async (parentId?: string) =>
  parentId
    ? resolveSessionWorkspacePath(parentId)
    : (activeViewSessionWorkspacePath ?? resolveSessionWorkspacePathSync(currentSessionId))

async function showNewSession(sessionId: string, workspacePath: string | null, parentId?: string) {
  const previous = currentSessionId
  if (!isChatLoadingPlaceholder()) captureSessionScrollPosition(previous, { force: true })
  stopTtsPlayback()
  const switchGen = abandonSessionSwitch()
  rememberSessionWindowOnLeave(previous)
  const modelPick = loadComposerModelPickForSession(parentId || previous)

  rememberSessionWorkspacePath(sessionId, workspacePath)
  setCurrentSessionId(sessionId)
  saveComposerModelPick(modelPick, sessionId)
  replaceMessageWindow(sessionId, [])
  renderChatFromMessages()
  markHistoryActive(sessionId)
  activateSessionViewState(null, sessionId)
  onComposerSessionActivated(sessionId)
  syncComposerForActiveSession()
  focusChatInput()

  // A run on an SSH host needs the connection that goes with the program's workspace.
  if (!workspacePath && !anyActiveRunUsesRemote()) await bridge.setWorkspace(null)
  await applySessionWorkspace(sessionId, { switchGen, knownWorkspacePath: workspacePath })
  void refreshHistoryList()
}

/** A new chat has no row by which to come back to what was typed in it, or in the editor of a folder of its own. */
async function holdsUnsavedWork({ id, workspacePath }: SessionRow, listed: readonly SessionRow[]) {
  if (hasUnsentContent(id) || pendingSessionHandoff(id)) return true
  if (!workspacePath || listed.some((row) => row.workspacePath === workspacePath)) return false
  return (await readDrafts()).some(({ workspace }) => workspace === workspacePath)
}

/** Of those where nobody else reads along: the user did not choose it, and may write before looking. */
export const newestOwnSession = (rows: readonly SessionRow[]) =>
  rows.find((row) => !isOfOthers(row) && !peerLinkForSession(row.id))

/** At start-up: the stored session when it is still listed or holds work, else the newest one, else a new one. */
export async function healActiveSessionFromHistory(): Promise<string> {
  if (!gwState.authed) return currentSessionId
  try {
    const rows = await fetchSessionsList()
    if (rows.some(({ id }) => id === currentSessionId)) return currentSessionId
    const stored = await gatewayCall('memory.session_get', { sessionId: currentSessionId })
    // Messages are stored only under a session that the ledger knows, and listed only under one that is not archived.
    const isUsable = stored && !stored.archived
    if (isUsable && (await holdsUnsavedWork(stored, rows))) return currentSessionId
    const newest = newestOwnSession(rows)
    if (newest) {
      setCurrentSessionId(newest.id)
      onComposerSessionActivated(newest.id)
    } else if (!isUsable) await createNewSession()
  } catch (error) {
    console.error('启动会话校正失败:', error)
  }
  return currentSessionId
}
