// The list under the editor: the errors and warnings in its unsaved text, else those that the workspace's store holds.

import { messageOf } from '../../../../foundation/base/unknown-value.ts'
import type { ProblemRow } from '../../../../gateway/handlers/diagnostics.ts'
import { filterByMinSeverity, isError } from '../../../../services/lsp/diagnostic.ts'
import type { ProjectScanStatus } from '../../../../services/lsp/diagnostics/project-scans.ts'
import { bridge } from '../../../core/bridge.ts'
import { gatewayCall, gwState } from '../../../core/gateway.ts'
import { onPageEvent } from '../../../core/page-events.ts'
import { bindArrowKeys } from '../../../ui/arrow-keys.ts'
import { setLineText, setTextIfChanged } from '../../../ui/dom.ts'
import { shownReport, t } from '../../../ui/i18n.ts'
import { elementOf, html, setHtmlIfChanged } from '../../../ui/markup.ts'
import { revealMonacoLine } from '../editor/code-editor.ts'
import { isMonacoPathDirty } from '../editor/documents.ts'
import { documentInView, editorShell } from '../editor/editor-shell.ts'
import { artifactTabName } from '../editor/tabs.ts'
import { monacoPathKey } from '../paths.ts'
import { artifactRpcParams } from '../workspace-mapping.ts'
import { syncNoteOf } from './document-sync.ts'

/**
 * Keeps the panel under the editor filled with the errors and warnings of the document in view.
 * Gateway events, language changes, the document sync and a timer all lead to the same refresh,
 * which asks the workspace's store, prefers the last check of unsaved text, and hands one complete
 * view to the painter. While a scan or watcher is busy, the refresh schedules its successor. The
 * panel, the path shown and the refresh count are shared by the whole module, and the count lets a
 * newer refresh overtake an older one.
 */
const POLL_MS = 2500

interface ProblemsView {
  meta: string
  rows: ProblemRow[]
  /** Stands in place of rows. */
  emptyText?: string
  /** Why the rows may not be all. */
  warning?: string
}

let panel: HTMLElement | undefined
let shownPath = ''
let pollTimer: number | undefined
let refreshCount = 0

/** The text area has no lines to reveal, only a cursor. */
function jumpTo(line: number, column: number) {
  const { textArea } = editorShell()
  if (textArea.hidden) return revealMonacoLine(line, column)
  const above = textArea.value.split('\n', line - 1)
  const offset = above.reduce((sum, text) => sum + text.length + 1, column - 1)
  textArea.setSelectionRange(offset, offset)
  textArea.focus()
}

export function initProblemsPanel(host: HTMLElement) {
  panel = elementOf(html`
    <section class="problems-panel is-empty" aria-label="Problems">
      <div class="problems-head">
        <span class="problems-title">Problems</span>
        <span class="problems-meta"></span>
        <span class="problems-count">0</span>
      </div>
      <div class="problems-list agent-scroll"></div>
    </section>`)
  // Forgetting the path makes the next refresh draw its checking state into the new panel.
  shownPath = ''
  const list = panel.querySelector<HTMLElement>('.problems-list')!
  bindArrowKeys(list)
  // One listener on the list serves all rows, so redrawing them needs no new binding. A click
  // outside a row finds no button and does nothing.
  list.addEventListener('click', ({ target }) => {
    const { line, col } = (target as Element).closest('button')?.dataset ?? {}
    if (line) jumpTo(Number(line), Number(col))
  })
  host.append(panel)
}

function rowHtml({ file, severity, line, col, code, message }: ProblemRow, index: number) {
  // Only the first row is a tab stop; the others stay focusable for the arrow keys bound to the
  // list.
  return html`<button type="button" class="problems-row" data-severity="${severity}" data-line="${line}" data-col="${col}" tabindex="${index ? -1 : 0}" title="${message}">
    <span class="problems-severity">${t(severity === 'error' ? 'problems_error' : 'problems_warning')}</span>
    <span class="problems-place">${`${artifactTabName(file)}:${line}:${col} ${code}`.trim()}</span>
    <span class="problems-message">${message}</span>
  </button>`
}

function draw({ meta, rows, emptyText, warning }: ProblemsView) {
  if (!panel) return
  setLineText(panel.querySelector<HTMLElement>('.problems-meta')!, meta)
  setTextIfChanged(panel.querySelector('.problems-count')!, String(rows.length))
  panel.classList.toggle('is-empty', !rows.length)
  // A warning is shown even above rows, while the empty text needs an empty list and no warning.
  const note = warning || (!rows.length && emptyText)
  setHtmlIfChanged(panel.querySelector('.problems-list')!, [
    note && html`<div class="problems-note selectable${warning && ' is-warning'}">${note}</div>`,
    rows.map(rowHtml),
  ])
}

function formatScanMeta({ running, lastResult, watch }: ProjectScanStatus, rows: ProblemRow[]) {
  if (running) return [t('problems_workspace'), t('problems_scanning')]
  // Whatever is not an error counts as a warning: 5 rows with 2 errors give 2 and 3. The absent
  // parts of the returned list are filtered out by the caller.
  const errors = rows.filter(isError).length
  return [
    t('problems_workspace'),
    lastResult?.engine,
    t('problems_counts', errors, rows.length - errors),
    watch.active && (watch.mode === 'ssh' ? 'ssh-poll' : 'watch'),
  ]
}

async function readView(path: string): Promise<ProblemsView & { isChanging?: boolean }> {
  try {
    const question = await artifactRpcParams({ minSeverity: 'warning', file: path })
    const answer = await gatewayCall('workspace.diagnostics_store', question)
    if (!answer.ok) return { meta: '', rows: [], emptyText: t('problems_no_workspace') }
    if (!answer.enabled) return { meta: '', rows: [], emptyText: t('problems_off') }
    const { projectScan } = answer
    // Both sides go through the same key, so slash style, and letter case on Windows paths, can't
    // hide a file's own problems.
    const isShown = ({ file }: { file: string }) => monacoPathKey(file) === monacoPathKey(path)
    // Read after the wait for the store, so it is the note as it stands now.
    const { isChecking, refusal, found } = syncNoteOf(path)
    // The store holds what was checked last, which may be the file as it is saved.
    const unsaved = isMonacoPathDirty(path) && found && filterByMinSeverity(found, 'warning')
    // An empty array is truthy: unsaved text that was checked without a finding shows no rows
    // instead of falling back to the store. The sync's findings name no file, so the path is
    // added.
    const rows = unsaved ? unsaved.map((row) => ({ ...row, file: path })) : answer.problems.filter(isShown)
    // On a host only the scan has looked at a file that nobody changed.
    const { remote, error, failures } = projectScan.lastResult ?? {}
    const scanFailure = remote ? (error ?? failures?.[0]?.error) : undefined
    // The refusal of the text itself comes first, then the store's reason for this file, then the
    // failure of a remote scan.
    const failure = refusal ?? answer.unchecked.find(isShown)?.error ?? scanFailure
    return {
      meta: [...formatScanMeta(projectScan, rows), artifactTabName(path)].filter(Boolean).join(' · '),
      rows,
      emptyText: t(isChecking ? 'problems_checking' : 'problems_none'),
      warning: failure && t('problems_unchecked', failure),
      isChanging: projectScan.running || projectScan.watch.refreshing > 0,
    }
  } catch (error) {
    // Without `isChanging` no poll follows a failure; the list waits for the next outside cause to
    // refresh.
    return { meta: t('problems_load_failed'), rows: [], warning: shownReport(messageOf(error)) }
  }
}

/** Never fails. Of several refreshes only the last one draws. */
export async function refreshWorkspaceProblemsPanel() {
  // The number taken here is compared after the wait, so a slow answer for an earlier file can't
  // overwrite a later one.
  const refresh = ++refreshCount
  // Cleared before the early return too, so polling ends once no document is in view.
  clearTimeout(pollTimer)
  const path = documentInView()?.path
  if (!path || !gwState.authed) return
  // Another file's rows must not stand during the wait. For the same path the old rows stay until
  // the answer comes.
  if (path !== shownPath) draw({ meta: artifactTabName(path), rows: [], emptyText: t('problems_checking') })
  shownPath = path
  const view = await readView(path)
  if (refresh !== refreshCount) return
  draw(view)
  if (view.isChanging) pollTimer = setTimeout(refreshWorkspaceProblemsPanel, POLL_MS)
}

/** Fills the store of a newly shown workspace in the background: these files first, then all of it. */
export async function warmWorkspaceDiagnostics(files: string[]) {
  try {
    const scope = await artifactRpcParams({})
    // Awaited before the scan is requested, which is what puts the given files first.
    await gatewayCall('workspace.diagnostics', { ...scope, files, maxFiles: 16 })
    await gatewayCall('workspace.diagnostics_scan', { ...scope, background: true, force: true })
    await refreshWorkspaceProblemsPanel()
  } catch {
    // whoever needs diagnostics later asks for them again
  }
}

export function initProblemsUpdates() {
  bridge.onGatewayEvent(({ event }) => event === 'diagnostics.store_updated' && refreshWorkspaceProblemsPanel())
  onPageEvent('zolvar:language-change', () => void refreshWorkspaceProblemsPanel())
}
