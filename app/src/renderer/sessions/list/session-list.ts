// The sidebar's list of sessions, redrawn from the ledger whenever something has changed it.

import { fieldsOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { ensureLocalGatewayReady, gatewayCall } from '../../core/gateway.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { placeChildren } from '../../trace/elements.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, insertHtml, setHtml } from '../../ui/markup.ts'
import { currentSessionId } from '../chat-state.ts'
import { refreshSessionAfterBackgroundTurn } from '../load-session.ts'
import {
  applySessionWorkspace,
  rememberSessionWorkspacePath,
  resolveSessionWorkspacePath,
} from '../session-workspace.ts'
import type { FolderGroupView } from './folder-group.ts'
import { createFolderGroup } from './folder-group.ts'
import type { ListedSession } from './history-folders.ts'
import {
  groupSessionsByWorkspace,
  isHistoryFolderExpanded,
  readHistoryFolderUi,
  sortHistoryFolderGroups,
} from './history-folders.ts'
import { initNewChatMenu } from './new-chat-menu.ts'
import { historyRowTitle } from './session-row.ts'

/**
 * Reads the newest state of the sessions from the gateway and draws it as folders of rows. A
 * refresh marks the list outdated and starts a read or joins the running one, which repeats until
 * no request has come in during its last fetch. The rows and folder views of the last draw are
 * kept: a language change redraws from them, the title bar looks up its session in them, and a
 * failed read leaves them on screen under a hint.
 */
const LISTED_SESSIONS = 50

let listedSessions: readonly ListedSession[] = []
/**
 * Keyed by folder key and rebuilt at each draw. Its size also tells showListFailure whether there
 * is anything on screen worth keeping.
 */
let folderGroups = new Map<string, FolderGroupView>()
let refreshing: Promise<void> | null = null
/** A refresh was asked for since the last request left. */
let outdated = false

const historyList = () => $('history-list')

export function initChatHistoryUI() {
  initNewChatMenu()
  bridge.onAgentSessionTitle?.(() => refreshHistoryList())
  bridge.onChannelsSessionsChanged?.(({ sessionId }) => followChannelSession(sessionId))
  onPageEvent('zolvar:language-change', () => listedSessions.length && renderHistorySessionRows(listedSessions))
}

/** A chat's message may have moved it, and the next one from here would work where the composer does not say. */
async function followChannelSession(sessionId: string) {
  // The workspace is resolved before the comparison, because the user may switch sessions during
  // the wait. The composer's workspace is then applied only if this session is still the one in
  // view.
  await resolveSessionWorkspacePath(sessionId)
  if (sessionId === currentSessionId) await applySessionWorkspace(sessionId)
  await refreshSessionAfterBackgroundTurn(sessionId)
}

export const fetchSessionsList = ({ limit = LISTED_SESSIONS, archived = false } = {}) =>
  gatewayCall('memory.sessions_list', { limit, archived })

/** Requests that come together share one read. Never fails. */
export function refreshHistoryList(): Promise<void> {
  // Set even when a read is already running. If a second call comes while the first one's fetch is
  // under way, it gets the same promise, the loop goes round once more, and both callers are
  // answered after the second fetch.
  outdated = true
  refreshing ??= readUntilCurrent()
  return refreshing
}

async function readUntilCurrent() {
  try {
    await ensureLocalGatewayReady()
    while (outdated) {
      // Cleared before the request leaves, not after it returns; otherwise a change reported
      // during the fetch would be wiped out and its rows missed.
      outdated = false
      const rows = await fetchSessionsList()
      // Rows from before a change must not bring back a session's former workspace.
      if (!outdated) for (const { id, workspacePath } of rows) rememberSessionWorkspacePath(id, workspacePath)
      // Rows that are already outdated are still drawn, so the list shows something while the next
      // round fetches.
      renderHistorySessionRows(rows)
    }
  } catch (error) {
    console.error('历史对话加载失败:', error)
    showListFailure(error)
  } finally {
    // Cleared on failure as well, so that the next call starts a new read instead of getting this
    // finished promise.
    refreshing = null
  }
}

function renderHistorySessionRows(rows: readonly ListedSession[]) {
  listedSessions = rows
  const folders = sortHistoryFolderGroups(groupSessionsByWorkspace(rows))
  // Read after the sorting, which stores the new order, so these are the settings as they now
  // stand.
  const ui = readHistoryFolderUi()
  folderGroups = new Map(
    folders.map((folder) => {
      // A folder that is still listed keeps its view, and with it its rows. One without sessions
      // in this read is left out of the new map.
      const group = folderGroups.get(folder.key) ?? createFolderGroup(folder)
      group.update(folder, isHistoryFolderExpanded(folder, ui, folders.length === 1))
      return [folder.key, group]
    }),
  )
  showViewedSessionTitle(currentSessionId)
  // This class also guards the hint in showListFailure, so it must go here for a later failure to
  // show the hint again.
  historyList().classList.remove('history-list-stale')
  if (rows.length)
    placeChildren(
      historyList(),
      [...folderGroups.values()].map(({ element }) => element),
    )
  else setHtml(historyList(), html`<div class="history-empty" data-i18n="history_empty">${t('history_empty')}</div>`)
}

/** At once, ahead of the next redraw. */
export function markHistoryActive(sessionId: string) {
  for (const group of folderGroups.values()) group.markActive(sessionId)
  showViewedSessionTitle(sessionId)
}

function showViewedSessionTitle(sessionId: string) {
  // A session beyond the fetched rows, or one not stored yet, isn't found, and the title bar is
  // left empty.
  const session = listedSessions.find(({ id }) => id === sessionId)
  setTextIfChanged($('titlebar-session'), session ? historyRowTitle(session) : '')
}

export function describeGatewayFailure(error: unknown) {
  const { code, errorCode, message } = fieldsOf(error)
  // A code E1 with the message "closed" gives "E1：closed". Without a code the message stands
  // alone, and without either the text for an unknown error does.
  return [trimmed(code) || trimmed(errorCode), trimmed(message) || '未知错误'].filter(Boolean).join('：')
}

function showListFailure(error: unknown) {
  const list = historyList()
  if (!folderGroups.size)
    return setHtml(
      list,
      html`<div class="history-empty">${t('history_load_failed', describeGatewayFailure(error))}</div>`,
    )
  markHistoryActive(currentSessionId) // which of them still run is known here
  // Repeated failures would otherwise stack one hint above another.
  if (list.classList.contains('history-list-stale')) return
  list.classList.add('history-list-stale')
  insertHtml(
    list,
    'afterbegin',
    html`<div class="history-list-stale-hint" data-i18n="history_stale">${t('history_stale')}</div>`,
  )
}
