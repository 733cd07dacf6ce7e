// Puts a session's message window on screen: from the ledger, from the cache, or by keeping what is there.

import { focusChatInput, isFocusFree } from '../chat/focus-input.ts'
import { renderChatFromMessages, renderChatFromMessagesYielding } from '../chat/render-chat.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { tryDetectResumeCheckpoint } from '../turn/planner/resume-checkpoint.ts'
import { replyBeingStored } from '../turn/records/ended-turn.ts'
import { recoverInterruptedAssistantTurn } from '../turn/records/recovery.ts'
import { cutChatFadeOutShort, isChatLoadingPlaceholder } from './chat-placeholder.ts'
import {
  currentSessionId,
  isActiveSessionSwitch,
  isSessionSending,
  messages,
  messagesBelongToSession,
  replaceMessageWindow,
} from './chat-state.ts'
import { refreshHistoryList } from './list/session-list.ts'
import {
  clearSessionCacheDiverged,
  gatewayRowsToMessages,
  getSessionMessageCache,
  invalidateSessionMessageCache,
  isSessionCacheDiverged,
  isSessionMessageCacheStale,
  markSessionCacheDiverged,
  saveSessionMessageCache,
} from './message-cache.ts'
import type { MessagePage } from './message-pages.ts'
import { readNewestPage } from './message-pages.ts'
import { noteMessagePageRead } from './older-messages.ts'

export type ChatLoadMode = 'fresh' | 'cache' | 'cache-diverged' | 'view'

export interface ChatLoadFacts {
  /** The ledger is known to be newer than the view. */
  forceRefresh: boolean
  activeRun: boolean
  cacheStale: boolean
  cached: boolean
  diverged: boolean
  viewOwns: boolean
}

/** While a run is active the ledger lacks its newest rows, so even a forced load keeps what the page has. */
export function resolveChatLoadMode(facts: ChatLoadFacts): ChatLoadMode {
  const { forceRefresh, activeRun, cacheStale, cached, diverged, viewOwns } = facts
  if (cacheStale || diverged) return 'fresh'
  // The cache can be a whole turn older than the screen.
  if (viewOwns) return forceRefresh && !activeRun ? 'fresh' : 'view'
  if (!cached) return 'fresh'
  return activeRun && forceRefresh ? 'cache-diverged' : 'cache'
}

const isLoadCurrent = (switchGen: number | null, sessionId: string) =>
  isActiveSessionSwitch(switchGen) && sessionId === currentSessionId

/** True when the session's window is on screen. */
export async function loadChatFromGateway(
  switchGen: number | null = null,
  sessionId = currentSessionId,
  { forceRefresh = false } = {},
): Promise<boolean> {
  if (!gwState.authed || !isLoadCurrent(switchGen, sessionId)) return false
  const activeRun = isSessionSending(sessionId)
  const cached = getSessionMessageCache(sessionId)
  const mode = resolveChatLoadMode({
    forceRefresh,
    activeRun,
    cacheStale: isSessionMessageCacheStale(sessionId),
    cached: cached !== null,
    diverged: isSessionCacheDiverged(sessionId),
    viewOwns: messagesBelongToSession(sessionId) && messages.length > 0,
  })
  // The end of the run makes up for the read that is put off here.
  if (mode !== 'fresh' && activeRun && forceRefresh) markSessionCacheDiverged(sessionId)
  if (mode === 'view') return true
  try {
    if (cached && mode !== 'fresh') replaceMessageWindow(sessionId, cached)
    else {
      const page = await readNewestPage(sessionId)
      if (!isLoadCurrent(switchGen, sessionId)) return false
      adoptNewestPage(sessionId, page)
    }
    return await renderLoadedSessionMessages(switchGen, sessionId)
  } catch (error) {
    console.error('加载对话失败:', error)
    return false
  }
}

function adoptNewestPage(sessionId: string, { rows, exhausted }: MessagePage) {
  replaceMessageWindow(sessionId, gatewayRowsToMessages(rows))
  saveSessionMessageCache(sessionId, messages)
  clearSessionCacheDiverged(sessionId)
  noteMessagePageRead(sessionId, exhausted)
}

async function renderLoadedSessionMessages(switchGen: number | null, sessionId: string) {
  const canResume = tryDetectResumeCheckpoint(sessionId)
  await Promise.all([canResume, recoverInterruptedAssistantTurn(sessionId, canResume)])
  if (!isLoadCurrent(switchGen, sessionId)) return false
  cutChatFadeOutShort()
  const options = { forceScroll: false, sessionId, transition: switchGen !== null }
  const painted = await renderChatFromMessagesYielding({ ...options, switchGen })
  if (!isLoadCurrent(switchGen, sessionId)) return false
  if (!painted) renderChatFromMessages(options)
  if (isChatLoadingPlaceholder()) return false
  if (switchGen !== null || isFocusFree()) focusChatInput()
  return true
}

/**
 * Before a new turn: another program on the same data, or another page, may have had one here since, or taken some back.
 * False when it has deleted the session, where nothing would be stored any more.
 */
export async function catchUpWithLedger(sessionId: string): Promise<boolean> {
  await replyBeingStored(sessionId) // right after a stop the reply has no id yet
  const [session, recent] = await Promise.all([
    gatewayCall('memory.session_get', { sessionId }).catch(() => undefined),
    gatewayCall('memory.messages_recent', { sessionId, limit: 1 }).catch(() => null),
  ])
  if (session === null) return false
  // The user writes on in it, and must find it in the list again.
  if (session?.archived) await gatewayCall('memory.session_archive', { sessionId, archived: false }).catch(() => {})
  if (!recent || recent[0]?.id === messages.findLast(({ id }) => id)?.id) return true
  invalidateSessionMessageCache(sessionId)
  await loadChatFromGateway(null, sessionId)
  return true
}

/** After a turn that ran in the main process without the window. */
export async function refreshSessionAfterBackgroundTurn(sessionId: string) {
  invalidateSessionMessageCache(sessionId)
  void refreshHistoryList()
  if (isSessionSending(sessionId)) markSessionCacheDiverged(sessionId)
  else await loadChatFromGateway(null, sessionId, { forceRefresh: true })
}
