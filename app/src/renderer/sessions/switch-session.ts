// Changes the session that the chat view shows. One switch runs at a time, and only the newest request is carried out.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { focusChatInput } from '../chat/focus-input.ts'
import { cleanupStaleSessionRun, reconcileSessionLiveRunUi } from '../chat/live-run.ts'
import { stopTtsPlayback } from '../chat/read-aloud/read-aloud.ts'
import { renderChatFromMessagesYielding } from '../chat/render-chat.ts'
import { captureSessionScrollPosition, clearSessionScrollPosition } from '../chat/scroll/saved-positions.ts'
import { onComposerSessionActivated } from '../composer/init-composer.ts'
import { redrawOpenPane } from '../frame/side-panel.ts'
import { showPendingPlanReview } from '../panes/changes/plan/review-actions.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import {
  cutChatFadeOutShort,
  isChatLoadingPlaceholder,
  showChatLoadError,
  showChatLoadingPlaceholder,
} from './chat-placeholder.ts'
import {
  bumpSessionSwitchGeneration,
  chatList,
  currentSessionId,
  isActiveSessionSwitch,
  messages,
  messagesBelongToSession,
  replaceMessageWindow,
  setCurrentSessionId,
} from './chat-state.ts'
import { syncComposerForActiveSession } from './composer-sync.ts'
import { markHistoryActive, refreshHistoryList } from './list/session-list.ts'
import { loadChatFromGateway } from './load-session.ts'
import {
  CHAT_INITIAL_LOAD_LIMIT,
  invalidateSessionMessageCache,
  sessionHasPaintableCache,
  updateSessionMessageCache,
} from './message-cache.ts'
import {
  beginComposerPrepProgress,
  finishComposerPrepProgress,
  resetComposerPrepProgress,
  setComposerPrepProgress,
} from './prep-progress.ts'
import { applySessionWorkspace, resolveSessionWorkspacePathSync } from './session-workspace.ts'
import { activateSessionViewState } from './view-state.ts'

let pendingSwitch: { sessionId: string; switchGen: number } | null = null
let switchSessionRunnerActive = false
let sendRefusals = 0

/** No message is sent meanwhile: it could go to the wrong session or into the wrong workspace. */
export const isSessionSwitchInFlight = () => pendingSwitch !== null || switchSessionRunnerActive || sendRefusals > 0

/** For the creation of a session, which changes the viewed one outside a switch. */
export async function whileSessionChanges<T>(work: () => Promise<T>): Promise<T> {
  sendRefusals++
  try {
    return await work()
  } finally {
    sendRefusals--
    syncComposerForActiveSession()
  }
}

/** Settles when the switch is done or another one has taken its place. */
export async function switchSession(sessionId: string) {
  if (!sessionId) return
  if (sessionId !== currentSessionId) {
    captureSessionScrollPosition(currentSessionId, { force: true })
    stopTtsPlayback()
  }
  pendingSwitch = { sessionId, switchGen: bumpSessionSwitchGeneration() }
  markHistoryActive(sessionId)
  syncComposerForActiveSession()
  showChatLoadingPlaceholder({ transition: !sessionHasPaintableCache(sessionId) })
  await drainSwitchSessionQueue()
}

/** A running switch gives up at its next check. Answers the generation of what takes its place. */
export function abandonSessionSwitch() {
  if (switchSessionRunnerActive) resetComposerPrepProgress()
  pendingSwitch = null
  cutChatFadeOutShort()
  return bumpSessionSwitchGeneration()
}

async function drainSwitchSessionQueue() {
  if (switchSessionRunnerActive) return
  switchSessionRunnerActive = true
  try {
    while (pendingSwitch) {
      const { sessionId, switchGen } = pendingSwitch
      pendingSwitch = null
      await performSwitchSession(sessionId, switchGen)
    }
  } finally {
    switchSessionRunnerActive = false
    syncComposerForActiveSession()
  }
}

async function performSwitchSession(sessionId: string, switchGen: number) {
  const previous = currentSessionId
  const moves = sessionId !== previous
  const isCurrent = () => isActiveSessionSwitch(switchGen)
  try {
    if (moves) beginComposerPrepProgress(t('switching_chat'))
    const progress = (pct: number) => moves && isCurrent() && setComposerPrepProgress(pct)
    const shown = await showSession(sessionId, switchGen, progress)
    if (isCurrent() && !shown) await recoverFromFailedLoad(moves ? previous : null, switchGen)
  } catch (error) {
    console.error('切换会话失败:', error)
    if (isCurrent()) {
      showChatLoadError(t('chat_load_failed_retry'))
      showAgentToast(t('switch_chat_failed'), messageOf(error), { variant: 'error' })
    }
  }
  if (!isCurrent()) return
  if (moves) finishComposerPrepProgress()
  else resetComposerPrepProgress() // an overtaken switch may have left the bar running
  void refreshHistoryList()
}

/** False when the session's messages could not be loaded, or the switch was overtaken. */
async function showSession(sessionId: string, switchGen: number, progress: (pct: number) => unknown) {
  if (sessionId !== currentSessionId) moveViewTo(sessionId)
  progress(28)
  const knownWorkspacePath = resolveSessionWorkspacePathSync(sessionId) ?? undefined
  const binding = applySessionWorkspace(sessionId, { switchGen, knownWorkspacePath }).then(() => progress(52))
  const loaded = await loadChatFromGateway(switchGen, sessionId)
  if (!isActiveSessionSwitch(switchGen)) return false
  if (loaded) {
    progress(68)
    await repaintKeptWindow(switchGen)
    if (!isActiveSessionSwitch(switchGen)) return false
    syncComposerForActiveSession()
    reconcileSessionLiveRunUi(sessionId)
    cleanupStaleSessionRun(sessionId)
    progress(90)
  }
  // Until the workspace is bound a send would use that of the session before.
  await binding
  if (!loaded || !isActiveSessionSwitch(switchGen)) return false
  redrawOpenPane() // it was shown before the session changed
  void showPendingPlanReview(sessionId)
  focusChatInput()
  return true
}

function moveViewTo(sessionId: string) {
  const previous = currentSessionId
  rememberSessionWindowOnLeave(previous)
  cleanupStaleSessionRun(previous)
  setCurrentSessionId(sessionId)
  activateSessionViewState(previous, sessionId)
  onComposerSessionActivated(sessionId)
}

/** A load that finds its window in memory paints nothing, but the placeholder has replaced the list. */
async function repaintKeptWindow(switchGen: number) {
  cutChatFadeOutShort()
  if (!isChatLoadingPlaceholder() && chatList.querySelector('.msg, .msg-turn')) return
  if (!messages.length) {
    if (isChatLoadingPlaceholder()) showChatLoadError(t('chat_no_messages'))
    return
  }
  try {
    await renderChatFromMessagesYielding({ forceScroll: false, switchGen })
  } catch (error) {
    console.error(error)
    showChatLoadError(t('chat_render_failed'))
  }
}

/** Goes back to the session that the user came from, so that nothing is sent into one whose history is missing. */
async function recoverFromFailedLoad(previous: string | null, switchGen: number) {
  showChatLoadError(t('chat_load_failed_retry'))
  if (!previous) {
    if (!messagesBelongToSession(currentSessionId)) replaceMessageWindow(currentSessionId, [])
    return
  }
  markHistoryActive(previous)
  if (await showSession(previous, switchGen, () => {}))
    showAgentToast(t('switch_chat_failed'), t('chat_load_failed_retry'), { variant: 'error' })
}

/** A window that was paged back is not kept: the next visit starts at the newest turns again. */
export function rememberSessionWindowOnLeave(sessionId: string) {
  if (!messages.length || !messagesBelongToSession(sessionId)) return
  if (messages.length <= CHAT_INITIAL_LOAD_LIMIT) return updateSessionMessageCache(sessionId, messages)
  invalidateSessionMessageCache(sessionId)
  clearSessionScrollPosition(sessionId)
}
