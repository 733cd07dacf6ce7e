// The computer's sessions, and the one of them that the page shows.
import { isOfOthers } from '../../sessions/list/others-session.ts'
import { titleFromPreview } from '../../sessions/list/session-title.ts'
import { $ } from '../../ui/dom.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'
import { showDrawer } from '../frame/drawers.ts'
import { messagesFollower } from '../frame/follow-scroll.ts'
import { showFailure } from '../frame/toast.ts'
import { shortTime, t } from '../language.ts'
import { type AnswerOf, call } from '../link/connection.ts'
import { attachHistoricalTraces } from '../trace/stored-traces.ts'
import { ttsStop } from '../voice/read-aloud.ts'
import { clearMessages, renderCutOff, renderMessages, renderWaiting } from './messages.ts'
import { forgetProgress, isRunningIn, liveRun, noteHeard, noteTask, showProgress } from './run-state.ts'

const SESSIONS_LIMIT = 50
const MESSAGES_LIMIT = 500
const LIST_REFRESH_DELAY_MS = 2500

type SessionRow = AnswerOf<'sessions.list'>[number]

let sessions: SessionRow[] = []
/**
 * Empty while no session is shown. That is what lets refreshSessionList pick one by itself, and
 * leaveSession empties it for this reason.
 */
let activeSessionId = ''
let listRefreshTimer: number | undefined
/** Of two loads that overlap, only the later one may draw. */
let loading = new AbortController()

export const shownSessionId = () => activeSessionId

const titleOf = ({ title, preview }: SessionRow) => title || titleFromPreview(preview) || t('conversation')

/** Empty for one that is not in the list yet. */
export const titleOfSession = (sessionId: string) =>
  sessions
    .filter(({ id }) => id === sessionId)
    .map(titleOf)
    .join()

/**
 * The button's value carries the session id, which the click listener in initSessions reads back.
 */
const entryHtml = (session: SessionRow) => html`
  <button type="button" class="session ${session.id === activeSessionId && 'active'}" value="${session.id}">
    <strong>${titleOf(session)}</strong>
    <span>${titleFromPreview(session.preview) || t('default_workspace')}</span>
    <time>${shortTime(session.updatedAt)}</time>
  </button>`

export function renderSessions() {
  const empty = html`<p class="empty-state">${t('no_sessions')}</p>`
  setHtmlIfChanged($('sessions'), sessions.length ? sessions.map(entryHtml) : empty)
  const shown = sessions.find(({ id }) => id === activeSessionId)
  for (const id of ['top-session-label', 'active-session-label'])
    $(id).textContent = shown ? titleOf(shown) : t('default_workspace')
}

/** Its messages are yet to be loaded. */
export function showSession(sessionId: string) {
  // Naming the session already in view changes nothing, so its messages, progress and scroll
  // position last.
  if (!sessionId || sessionId === activeSessionId) return
  // Coming from no session there is no earlier one to clear away, and progress that was already
  // heard is kept.
  if (activeSessionId) {
    loading.abort()
    clearMessages()
    forgetProgress()
    messagesFollower.setFollowing(true)
  }
  activeSessionId = sessionId
  renderSessions()
}

/**
 * The choice is made only after the answer has come, so a session that showSession set in the
 * meantime stays. Sessions of others are never picked here. If the call fails, the old list
 * remains.
 */
export async function refreshSessionList() {
  sessions = await call('sessions.list', { limit: SESSIONS_LIMIT })
  activeSessionId ||= sessions.find((session) => !isOfOthers(session))?.id ?? ''
  renderSessions()
}

export function scheduleSessionListRefresh() {
  // A timer that runs is not started anew. Calls at 0, 1000 and 2400 ms lead to one refresh at
  // 2500 ms, so a steady stream of events cannot put it off forever.
  if (listRefreshTimer) return
  listRefreshTimer = setTimeout(() => {
    listRefreshTimer = undefined
    refreshSessionList().catch(() => {})
  }, LIST_REFRESH_DELAY_MS)
}

/**
 * Asks what the computer holds of the session's task: a cut-off one gets a note below the
 * messages, a live one is taken into the run state, and a failed call changes nothing.
 */
async function readLiveTrace(sessionId: string, overtaken: AbortSignal) {
  const record = await call('trace.get', { sessionId }).catch(() => null)
  if (overtaken.aborted || !record) return
  if ('isCutOff' in record) {
    if (!sessions.some((session) => session.id === sessionId && isOfOthers(session))) renderCutOff()
    return
  }
  if (!('live' in record)) return
  noteHeard(record.createdAt)
  // A task already known is not noted again, because noteTask would also reset the stopping mark.
  if (!isRunningIn(sessionId)) noteTask(sessionId, record.requestId)
  // The second argument is worked out before showProgress replaces the live run: true only if no
  // trace entries were held until now.
  showProgress(record, !liveRun().trace.length)
}

/** Drops what a load that is under way would still draw. */
export const abandonLoad = () => loading.abort()

/**
 * The order matters: renderMessages with new rows removes whatever was not stored, so the waiting
 * question and the live answer have to be added after it.
 */
async function loadMessages({ fromTop = false } = {}) {
  const sessionId = activeSessionId
  loading.abort()
  loading = new AbortController()
  const overtaken = loading.signal
  const rows = sessionId ? await call('messages.list', { sessionId, limit: MESSAGES_LIMIT }) : []
  if (overtaken.aborted) return
  // Has to come before the drawing, since renderMessages scrolls to the end if the list is still
  // being followed.
  if (fromTop) messagesFollower.setFollowing(false)
  renderMessages(rows)
  renderWaiting(sessionId)
  // An empty report changes no content; it puts back the live answer that the new rows have just
  // removed.
  if (isRunningIn(sessionId)) showProgress({})
  if (sessionId) await readLiveTrace(sessionId, overtaken)
  void attachHistoricalTraces(rows, overtaken)
}

/**
 * One after the other, because the list may choose the session whose messages are then loaded.
 */
export async function refreshSessions() {
  await refreshSessionList()
  await loadMessages()
}

/** It is gone from the computer. The newest one takes its place, and without any the next task begins a new one. */
export async function leaveSession(sessionId: string) {
  if (activeSessionId !== sessionId) return
  activeSessionId = ''
  clearMessages()
  await refreshSessions()
}

function selectSession(sessionId: string) {
  showDrawer(null)
  ttsStop()
  // For the session already in view this does nothing, yet the next line still reads its messages
  // again.
  showSession(sessionId)
  loadMessages({ fromTop: true }).catch(showFailure)
}

export function initSessions() {
  $('refresh').addEventListener('click', () => refreshSessions().catch(showFailure))
  $('sessions').addEventListener('click', ({ target }) => {
    const entry = (target as Element).closest('button')
    if (entry) selectSession(entry.value)
  })
}
