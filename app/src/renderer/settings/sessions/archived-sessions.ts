// The sessions that were archived out of the sidebar: finding, restoring and deleting them.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { describeGatewayFailure, fetchSessionsList, refreshHistoryList } from '../../sessions/list/session-list.ts'
import { purgeSessionRecords } from '../../sessions/remove-session.ts'
import { switchSession } from '../../sessions/switch-session.ts'
import { onDataClick } from '../../ui/controls.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { fmtDateTime, fmtRelShort } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { closeSettingsModal } from '../settings-shell.ts'

/** The most that the store lists at once. It tells no total. */
const ARCHIVED_SESSIONS_LIMIT = 100

/**
 * Taken from what the fetch returns, so the two can't drift apart.
 */
type ArchivedSession = Awaited<ReturnType<typeof fetchSessionsList>>[number]

/**
 * The rows of the last load that succeeded. Filtering works on them alone and asks the store
 * nothing.
 */
let rows: ArchivedSession[] = []
let isLoading = false

const filterField = () => $<HTMLInputElement>('archived-sessions-filter')

/**
 * A missing title or path counts as empty text. An empty query matches every row. The whole path
 * is searched, not just the label shown for it.
 */
function filterArchivedSessions(query: string) {
  const wanted = query.trim().toLowerCase()
  return rows.filter(({ title, workspacePath }) =>
    [title, workspacePath].some((text) => (text ?? '').toLowerCase().includes(wanted)),
  )
}

/**
 * With a limit of 100, 99 rows give a plain count, but 100 give the capped text, since more may
 * exist. The number of matches is added only when the filter hides something.
 */
function archivedSessionsSummaryText(total: number, matched: number, limit: number) {
  if (!total) return t('archive_none')
  const head = total >= limit ? t('archive_count_capped', limit, limit) : t('archive_count', total)
  return matched === total ? head : head + t('archive_matched', matched)
}

/** The last folder of a session's worktree names no project, so its repository stands for it. */
export function sessionWorkspaceProjectLabel(path: string) {
  const whole = path.trim()
  if (!whole) return t('archive_unbound')
  // `/home/me/shop/.zolvar/worktrees/a1` gives `/home/me/shop`, and so the label `shop`. A path
  // without such a folder is used whole.
  const project = /^(.*)[\\/]\.zolvar[\\/]worktrees[\\/]/is.exec(whole)?.[1] ?? whole
  // Empty pieces are passed over, so `/work/shop/` still gives `shop`. A bare `/` has no other
  // piece and stands for itself.
  const label = project.split(/[\\/]/).findLast(Boolean) ?? project
  try {
    // `my%20shop` becomes `my shop`. A name such as `50%` is no valid escape and makes the call
    // throw, so it is shown as it is.
    return decodeURIComponent(label)
  } catch {
    return label
  }
}

function createArchivedSessionRow({ id, title, workspacePath, updatedAt }: ArchivedSession) {
  return html`
    <tr data-session-id="${id}">
      <td class="is-wide"><button type="button" class="archived-session-title" data-open="${id}" title="${t('archive_open')}">${title?.trim() || t('archive_untitled')}</button></td>
      <td class="archived-session-meta" title="${fmtDateTime(updatedAt)}">${fmtRelShort(updatedAt)}</td>
      <td class="archived-session-meta" title="${workspacePath}">${sessionWorkspaceProjectLabel(workspacePath ?? '')}</td>
      <td><div class="control-line">
        <button type="button" class="btn btn-small" data-restore="${id}" title="${t('archive_restore_tip')}">${t('archive_restore')}</button>
        <button type="button" class="btn btn-small" data-delete="${id}" title="${t('archive_delete_tip')}">${t('settings_delete')}</button>
      </div></td>
    </tr>`
}

/** A failed load never shows as an empty list. */
function renderArchivedSessionsSettings(errorText = '') {
  // Read from the field at each drawing, so the filter outlasts a reload and the removal of a row.
  const query = filterField().value
  const matches = filterArchivedSessions(query)
  const note = errorText || (rows.length ? t('archive_no_match', query) : t('archive_empty'))
  const noteRow = html`<tr class="settings-empty ${errorText && 'warn'}"><td colspan="4">${note}</td></tr>`
  $('archived-sessions-summary').textContent = archivedSessionsSummaryText(
    rows.length,
    matches.length,
    ARCHIVED_SESSIONS_LIMIT,
  )
  // An error text wins over rows that are still held from an earlier load.
  setHtml($('archived-sessions-list'), matches.length && !errorText ? matches.map(createArchivedSessionRow) : noteRow)
}

export async function loadArchivedSessionsSettings() {
  if (!gwState.authed) return renderArchivedSessionsSettings(t('archive_offline'))
  // A call during a load is dropped, not queued: the running one will draw the list.
  if (isLoading) return
  // Shown only while there are no rows. Otherwise the earlier ones stay until the new ones arrive.
  if (!rows.length) $('archived-sessions-summary').textContent = t('archive_reading')
  isLoading = true
  try {
    rows = await fetchSessionsList({ limit: ARCHIVED_SESSIONS_LIMIT, archived: true })
    renderArchivedSessionsSettings()
  } catch (error) {
    console.warn('已归档会话加载失败:', error)
    renderArchivedSessionsSettings(t('archive_load_failed', describeGatewayFailure(error)))
  } finally {
    // Also reset after a failure, or no later load could begin.
    isLoading = false
  }
}

function dropRow(sessionId: string) {
  // The row is taken out of memory without another fetch, so callers must do this only once the
  // store has made the change.
  rows = rows.filter(({ id }) => id !== sessionId)
  renderArchivedSessionsSettings()
  filterField().focus({ preventScroll: true }) // the button that had the focus is gone
}

async function restoreArchivedSession(sessionId: string, { open }: { open: boolean }) {
  try {
    // If this is rejected, the row stays in the list. It is dropped only after the store has taken
    // the session out of the archive.
    await gatewayCall('memory.session_archive', { sessionId, archived: false })
    dropRow(sessionId)
    await refreshHistoryList()
    if (!open) return showAgentToast(t('archive_restored'), t('archive_restored_body'), { variant: 'info' })
    // The settings close first, so that the conversation isn't opened behind them.
    closeSettingsModal()
    await switchSession(sessionId)
  } catch (error) {
    console.warn('恢复会话失败:', error)
    showAgentToast(t('archive_restore_failed'), messageOf(error), { variant: 'warn' })
  }
}

async function deleteArchivedSession(sessionId: string) {
  // A title that is missing or blank is replaced by a general phrase, so the question still reads
  // as a sentence.
  const name = rows.find(({ id }) => id === sessionId)?.title?.trim() || t('archive_this_one')
  if (!(await confirmDialog(t('archive_delete_confirm', name)))) return
  try {
    await purgeSessionRecords(sessionId)
    dropRow(sessionId)
    showAgentToast(t('archive_deleted'), t('archive_deleted_body'), { variant: 'info' })
  } catch (error) {
    console.warn('删除会话失败:', error)
    showAgentToast(t('archive_delete_failed'), messageOf(error), { variant: 'warn' })
  }
}

/**
 * Clicks are bound to the list and not to its rows, which each drawing replaces. Opening a session
 * restores it as well, and differs from restoring only in what follows.
 */
export function bindArchivedSessionsSettings() {
  const list = $('archived-sessions-list')
  // The wrapper keeps the event from arriving as `errorText`.
  filterField().addEventListener('input', () => renderArchivedSessionsSettings())
  onDataClick(list, 'open', (id) => restoreArchivedSession(id, { open: true }))
  onDataClick(list, 'restore', (id) => restoreArchivedSession(id, { open: false }))
  onDataClick(list, 'delete', deleteArchivedSession)
}
