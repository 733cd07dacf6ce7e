// The sidebar's list of sessions, redrawn from the ledger whenever something has changed it.

const LISTED_SESSIONS = 50

let folderGroups = new Map<string, FolderGroupView>()
let refreshing: Promise<void> | null = null
/** A refresh was asked for since the last request left. */
let outdated = false

const historyList = () => $('history-list')

export function initChatHistoryUI() {
  initNewChatMenu()
  bridge.onAgentSessionTitle?.(() => refreshHistoryList())
  onPageEvent('zolvar:language-change', () => folderGroups.size && refreshHistoryList())
}

export const fetchSessionsList = ({ limit = LISTED_SESSIONS, archived = false } = {}) =>
  gatewayCall('memory.sessions_list', { limit, archived })

/** Requests that come together share one read. Never fails. */
export function refreshHistoryList(): Promise<void> {
  outdated = true
  refreshing ??= readUntilCurrent()
  return refreshing
}

async function readUntilCurrent() {
  try {
    await ensureLocalGatewayReady()
    while (outdated) {
      outdated = false
      const rows = await fetchSessionsList()
      // Rows from before a change must not bring back a session's former workspace.
      if (!outdated) for (const { id, workspacePath } of rows) rememberSessionWorkspacePath(id, workspacePath)
      renderHistorySessionRows(rows)
    }
  } catch (error) {
    console.error('历史对话加载失败:', error)
    showListFailure(error)
  } finally {
    refreshing = null
  }
}

function renderHistorySessionRows(rows: readonly ListedSession[]) {
  const folders = sortHistoryFolderGroups(groupSessionsByWorkspace(rows))
  const ui = readHistoryFolderUi()
  folderGroups = new Map(
    folders.map((folder) => {
      const group = folderGroups.get(folder.key) ?? createFolderGroup(folder)
      group.update(folder, isHistoryFolderExpanded(folder, ui, folders.length === 1))
      return [folder.key, group]
    }),
  )
  historyList().classList.remove('history-list-stale')
  if (rows.length) placeChildren(historyList(), [...folderGroups.values()].map(({ element }) => element))
  else setHtml(historyList(), html`<div class="history-empty" data-i18n="history_empty">${t('history_empty')}</div>`)
}

/** At once, ahead of the next redraw. */
export function markHistoryActive(sessionId: string) {
  for (const group of folderGroups.values()) group.markActive(sessionId)
}

export function describeGatewayFailure(error: unknown) {
  const { code, errorCode, message } = fieldsOf(error)
  return [trimmed(code) || trimmed(errorCode), trimmed(message) || '未知错误'].filter(Boolean).join('：')
}

function showListFailure(error: unknown) {
  const list = historyList()
  if (!folderGroups.size)
    return setHtml(list, html`<div class="history-empty">${t('history_load_failed', describeGatewayFailure(error))}</div>`)
  if (list.classList.contains('history-list-stale')) return
  list.classList.add('history-list-stale')
  insertHtml(list, 'afterbegin', html`<div class="history-list-stale-hint" data-i18n="history_stale">${t('history_stale')}</div>`)
}
