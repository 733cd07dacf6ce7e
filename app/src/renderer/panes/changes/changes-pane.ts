// The list of the files that the agent changed in the viewed session. While the files stay the same it is patched.

import { withSlashes } from '../../../foundation/base/slashes.ts'
import type { LineCounts } from '../../../foundation/messages/run-events.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import { placeChildren } from '../../trace/elements.ts'
import { lastPathSegment } from '../../trace/tools/tool-args.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { $, setLineText } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { DEFAULT_WORKSPACE_PATH } from '../../workspace/workspace-label.ts'
import { upsertArtifactFileDiffBadge } from '../files/list/diff-badge.ts'
import { pathBelowRoot } from '../files/paths.ts'
import { mergeArtifactRows } from '../files/store/change-rows.ts'
import { findSessionArtifact, lastRoundFileChanges } from '../files/store/session-artifacts.ts'
import { isAgentMetadataArtifactPath } from '../files/store/tool-paths.ts'
import { applyWorkspaceArtifactPath, artifactPathKey, workspacePlaceOf } from '../files/workspace-mapping.ts'
import {
  changesPreviewPath,
  clearSessionChangePreview,
  forgetSessionChangePreview,
  showSessionChangePreview,
} from './change-preview.ts'
import { completeArtifactEdits } from './change-texts.ts'
import { leavePlanPane, patchPlanPane } from './plan/plan-pane.ts'
import { initWorktreeReviewToolbar } from './plan/review-toolbar.ts'

interface ListedChange {
  path: string
  counts: LineCounts | null
  /** Only for a file of the newest round. */
  pending?: boolean
}

/** By the key of the file's path, in the order of the list. */
let listRows = new Map<string, HTMLElement>()
let listedSessionId = ''
/** The session's files at the last patch. A write that is still running is not among them. */
let writtenKeys = new Set<string>()

/** The page doesn't know which home "~" stands for, so it takes the one that the path names. */
function defaultWorkspaceAround(path: string) {
  const folderInHome = DEFAULT_WORKSPACE_PATH.slice(1)
  return withSlashes(path).split(folderInHome, 1)[0] + folderInHome
}

/**
 * The default workspace and a session's worktree on an SSH host lie in the program's own folder themselves, so only
 * what is below them counts.
 */
function isChangesRowPathEligible(path: string) {
  const place = workspacePlaceOf(resolveSessionWorkspacePathSync(currentSessionId))
  const below = (place && pathBelowRoot(path, place.root)) ?? pathBelowRoot(path, defaultWorkspaceAround(path))
  return !isAgentMetadataArtifactPath(below ?? path)
}

export const getSessionChangeRows = () => mergeArtifactRows().filter(({ path }) => isChangesRowPathEligible(path))

function newestRoundChanges(): ListedChange[] {
  return lastRoundFileChanges
    .filter(
      ({ path, added, removed, pending }) => isChangesRowPathEligible(path) && (pending || (added ?? removed) !== null),
    )
    .map(({ path, added, removed, pending }) => ({
      path: applyWorkspaceArtifactPath(path),
      counts: { added: added ?? 0, removed: removed ?? 0 },
      pending,
    }))
}

function createChangesListRow(path: string) {
  const row =
    elementOf(html`<button type="button" class="artifacts-file-item" data-change-path="${path}" title="${path}" tabindex="-1">
    ${icon('file')}<bdi class="artifacts-file-name">${lastPathSegment(path)}</bdi></button>`)
  row.addEventListener('click', () => selectRow(row))
  return row
}

function selectRow(selected: HTMLElement) {
  const path = selected.dataset.changePath!
  const holdsFocus = $('changes-file-list').contains(document.activeElement)
  for (const row of listRows.values()) {
    row.ariaCurrent = String(row.classList.toggle('active', row === selected))
    if (!holdsFocus) row.tabIndex = row === selected ? 0 : -1
  }
  void showSessionChangePreview({ ...(findSessionArtifact(path) ?? { diff: null }), path }, () => {
    selected.classList.add('is-missing')
    selected.title = t('changes_deleted_tooltip', path)
  })
}

const haveSameKeys = (a: ReadonlySet<string>, b: ReadonlySet<string>) => a.size === b.size && a.isSubsetOf(b)
const byKey = (changes: ListedChange[]) => new Map(changes.map((change) => [artifactPathKey(change.path), change]))

function paintRows(changes: Map<string, ListedChange>, order: string[]) {
  listRows = new Map(order.map((key) => [key, listRows.get(key) ?? createChangesListRow(changes.get(key)!.path)]))
  for (const [key, row] of listRows) {
    const { counts, pending } = changes.get(key)!
    upsertArtifactFileDiffBadge(row, counts)
    row.classList.toggle('is-writing', pending === true)
    row.classList.toggle('is-recent', pending === false)
  }
  placeChildren($('changes-file-list'), listRows.size ? [...listRows.values()] : [emptyListNote()])
}

const emptyListNote = () =>
  elementOf(html`<div class="artifacts-empty" data-i18n="changes_list_empty">${t('changes_list_empty')}</div>`)

/** Starts from nothing: the marks of missing files go, and the newest change is selected. */
export function renderChangesPane() {
  listedSessionId = ''
  leavePlanPane()
  patchChangesPane()
}

function showSummary(text: string) {
  setLineText($('changes-summary'), text)
  $('changes-summary').hidden = !text
}

/** A plan that runs or waits for review takes the place of the session's changes. */
export function patchChangesPane() {
  if (!isPaneVisible('changes')) return
  const rows = getSessionChangeRows()
  const planSummary = patchPlanPane({ hasSessionChanges: rows.length > 0 })
  showSummary(planSummary ?? (rows.length ? '' : t('changes_none')))
  if (planSummary === null) return patchSessionChanges(rows)
  listedSessionId = ''
  forgetSessionChangePreview()
}

/** A file that is new in the list is selected. Otherwise the rows keep their order and the selection stays. */
function patchSessionChanges(rows: ReturnType<typeof getSessionChangeRows>) {
  if (listedSessionId !== currentSessionId) {
    listedSessionId = currentSessionId
    listRows = new Map()
    writtenKeys = new Set()
    clearSessionChangePreview()
  }
  for (const row of rows) void completeArtifactEdits(row)
  const written = byKey(rows.map(({ path, diff }) => ({ path, counts: diff })))
  const ofRound = byKey(newestRoundChanges())
  const sameFiles = haveSameKeys(new Set(written.keys()), writtenKeys)
  writtenKeys = sameFiles ? writtenKeys : new Set(written.keys())
  const unwritten = [...ofRound].filter(([key, { pending }]) => pending && !written.has(key)).map(([key]) => key)
  paintRows(new Map([...written, ...ofRound]), [...unwritten.reverse(), ...writtenKeys])

  const [newest = ''] = written.keys()
  const selected = (sameFiles && listRows.get(artifactPathKey(changesPreviewPath()))) || listRows.get(newest)
  if (selected) selectRow(selected)
  else if (changesPreviewPath()) clearSessionChangePreview()
}

export function initChangesPane() {
  bindArrowKeys($('changes-file-list'))
  initWorktreeReviewToolbar()
  onPageEvent('zolvar:language-change', renderChangesPane)
  onPageEvent('zolvar:workspace-change', renderChangesPane)
}
