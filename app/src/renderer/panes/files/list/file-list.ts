// The files pane's list: the way up, the files that are being written, and the rows of the browsed folder.

import type { LineCounts } from '../../../../foundation/messages/run-events.ts'
import { isPaneVisible } from '../../../frame/side-panel.ts'
import { lastPathSegment, normWritePath } from '../../../trace/tools/tool-args.ts'
import { $ } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { icon } from '../../../ui/icons.ts'
import { type Html, html } from '../../../ui/markup.ts'
import { openArtifactTab } from '../editor/tabs.ts'
import { parentRelPath } from '../paths.ts'
import {
  type ArtifactDirEntry,
  artifactsBrowseRel,
  artifactsDirEntries,
  artifactsListedRel,
  artifactsWorkspaceRoot,
  workspaceArtifactsError,
  workspaceArtifactsLoaded,
} from '../store/listing-cache.ts'
import { lastRoundFileChanges, selectedArtifactPath, sessionArtifacts } from '../store/session-artifacts.ts'
import { maybeReloadSelectedArtifactContent, syncSelectedArtifactEditorFromList } from '../view/selected-file.ts'
import { artifactPathKey, artifactPathsMatch } from '../workspace-mapping.ts'
import { formatArtifactDiffHtml, resolveRowDiffStats } from './diff-badge.ts'
import { refreshArtifactsDirectory } from './directory-listing.ts'
import { ARTIFACTS_VIRTUAL_ROW_H, createVirtualRows } from './virtual-rows.ts'

/**
 * Draws the browsed folder from the listing cache and turns clicks and keys on its rows into
 * opened folders and files. A paint puts the way up and the files being written before the cached
 * entries, and gives the virtual list a function that makes a row by its index. Opening a folder
 * lists it, repaints, and then lets the selected file reload. `initFileList` has to run before the
 * first visible paint, because it creates `rows`; the row count of the last paint bounds the
 * movement by keys.
 */
const list = () => $('artifacts-file-list')

let rows: ReturnType<typeof createVirtualRows>
let rowCount = 0
/**
 * The folder of the last paint, by which the next one tells a move to another folder from a
 * repaint of the same.
 */
let paintedRel = ''

/**
 * `touched` has three cases: undefined is a file without an entry in the session's changes, null
 * marks the row as recent without a badge, and counts add the badge.
 */
function fileRowHtml(
  file: Pick<ArtifactDirEntry, 'name' | 'path'> & { remote?: boolean },
  touched?: LineCounts | null,
) {
  const isSelected = selectedArtifactPath && artifactPathKey(selectedArtifactPath) === artifactPathKey(file.path)
  return html`<button type="button" tabindex="-1" class="artifacts-file-item${isSelected && ' active'}${touched !== undefined && ' is-recent'}" data-file-path="${file.path}" title="${file.path}">
    ${icon('file')}<span class="artifacts-file-name">${file.name}</span>
    ${file.remote && html`<span class="tag">${t('files_remote')}</span>`}${formatArtifactDiffHtml(touched ?? null)}
  </button>`
}

/**
 * `data-dir-path` in place of `data-file-path` is what makes a click list a folder and not open a
 * tab.
 */
const folderRowHtml = (rel: string, picture: Html, name: string, title: string) =>
  html`<button type="button" tabindex="-1" class="artifacts-file-item" data-dir-path="${rel}" title="${title}">
    ${picture}<span class="artifacts-file-name">${name}</span>
  </button>`

/**
 * The root has no way up. One level below it the parent is the empty path, so the title falls back
 * to the root's label.
 */
function wayUpRows(): Html[] {
  if (!artifactsListedRel) return []
  const parent = parentRelPath(artifactsListedRel)
  return [
    html`<div class="artifacts-list-heading" title="${artifactsListedRel}"><bdi>${artifactsListedRel}</bdi></div>`,
    folderRowHtml(parent, icon('up'), '..', parent || t('files_root')),
  ]
}

/**
 * The name is compared first, so paths are matched just for rows of the same name.
 */
const isListed = (path: string) => {
  const name = normWritePath(lastPathSegment(path))
  return artifactsDirEntries.some((row) => row.name.toLowerCase() === name && artifactPathsMatch(row.path, path))
}

function beingWrittenRows(): Html[] {
  // A pending file that the folder already lists is left out, or it would appear twice.
  const unlisted = lastRoundFileChanges.filter(({ path, pending }) => pending && !isListed(path))
  if (!unlisted.length) return []
  return [
    html`<div class="artifacts-list-heading">${t('files_this_round')}</div>`,
    ...unlisted.map((change) => fileRowHtml(change, resolveRowDiffStats(change))),
  ]
}

/**
 * The order matters: before the first listing has loaded, an absent root does not yet mean that
 * there is no workspace. An error gets a note only while there are no rows.
 */
function listNote() {
  if (!workspaceArtifactsLoaded) return t('files_loading')
  if (!artifactsWorkspaceRoot) return t('files_no_workspace')
  if (artifactsDirEntries.length) return ''
  return workspaceArtifactsError ? t('files_list_failed', workspaceArtifactsError) : t('files_empty_folder')
}

export function paintArtifactsFileList() {
  if (!isPaneVisible('files')) return
  const leading = [...wayUpRows(), ...beingWrittenRows()]
  // `rowHtml` runs again on later scrolling, when the cache may hold another array. This keeps the
  // entries in step with `leading` and the count given to `show`.
  const entries = artifactsDirEntries
  const touched = new Map(sessionArtifacts.map(({ path, diff }) => [artifactPathKey(path), diff]))

  function rowHtml(index: number) {
    // With two leading rows, index 5 is `entries[3]`, while index 1 looks up `entries[-1]`, finds
    // nothing and falls to `leading[1]`.
    const entry = entries[index - leading.length]
    if (!entry) return leading[index]!
    if (entry.kind === 'dir') return folderRowHtml(entry.relativePath, icon('folder'), entry.name, entry.path)
    return fileRowHtml(entry, touched.get(artifactPathKey(entry.path)))
  }

  // Read before the rows are drawn, since a removed row takes the focus with it.
  const focused = focusedRow()
  const moved = paintedRel !== artifactsListedRel
  paintedRel = artifactsListedRel
  // Has to precede `show`, which picks the rows to draw from the scroll position.
  if (moved) list().scrollTop = 0
  rowCount = leading.length + entries.length
  rows.show({ count: rowCount, rowHtml })
  // Restores the focus only if its row went away: to the top in another folder, else to the same
  // index.
  if (focused >= 0 && focusedRow() < 0) focusRow(moved ? 0 : focused, 1)
  const note = $('artifacts-list-note')
  note.textContent = listNote()
  note.hidden = !note.textContent
  $('artifacts-root').textContent = $('artifacts-root').title = artifactsWorkspaceRoot ?? ''
}

/** Repaints from the cache, and keeps the file view in step with the selection. */
export function renderArtifactsList() {
  paintArtifactsFileList()
  if (isPaneVisible('files')) syncSelectedArtifactEditorFromList()
}

/** The rows on screen stay until the new ones are there. Open files stay open. */
export async function relistArtifacts(rel = artifactsBrowseRel) {
  // Nothing new was stored, so there is nothing to repaint; a newer listing paints for itself.
  if (!(await refreshArtifactsDirectory(rel))) return
  renderArtifactsList()
  await maybeReloadSelectedArtifactContent()
}

// ---- Pointer and keys --------------------------------------------------------------------------------------------

const rowOf = (target: EventTarget | null) =>
  target instanceof Element && list().contains(target) ? target.closest<HTMLElement>('button') : null

/**
 * Gives -1 when no row has the focus, so one step down from there lands on row 0.
 */
const focusedRow = () => Number(rowOf(document.activeElement)?.dataset.row ?? -1)

/** Passes over a heading in the direction of `step`. */
function focusRow(wanted: number, step: 1 | -1) {
  // Brings Home, End and overlong page steps into range. An empty list gives index 0, where no row
  // is found and the list itself takes the focus.
  const index = Math.max(0, Math.min(rowCount - 1, wanted))
  // A heading is no button, so `rowOf` gives null for it and the next row in the direction of
  // `step` is tried. From a heading at index 0 that is row 1 even on the way up, as nothing lies
  // above.
  const row = rowOf(rows.reveal(index)) ?? rowOf(rows.reveal(index ? index + step : 1))
  ;(row ?? list()).focus({ preventScroll: true })
}

function moveFocus(event: KeyboardEvent) {
  // A list 260 high moves by 10 rows a page.
  const page = Math.floor(list().clientHeight / ARTIFACTS_VIRTUAL_ROW_H)
  const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }
  const step = { ...steps, Home: -rowCount, End: rowCount }[event.key]
  // Other keys have no step and keep their default action.
  if (!step) return
  event.preventDefault()
  const selected = list().querySelector<HTMLElement>('.active')
  // With no row focused, the first arrow or page key goes to the selected row, if that is drawn,
  // without moving on from it. Home and End go straight to the ends.
  if (focusedRow() < 0 && selected && event.key in steps) selected.focus()
  else focusRow(focusedRow() + step, step > 0 ? 1 : -1)
}

function openRow({ target }: MouseEvent) {
  const { dirPath, filePath } = rowOf(target)?.dataset ?? {}
  // Compared with undefined because the workspace root is the empty path, which a test for truth
  // would ignore.
  if (dirPath !== undefined) void relistArtifacts(dirPath)
  else if (filePath) void openArtifactTab(filePath)
}

export function initFileList() {
  rows = createVirtualRows(list(), $('artifacts-file-rows'))
  list().addEventListener('scroll', rows.draw)
  list().addEventListener('click', openRow)
  list().addEventListener('keydown', moveFocus)
  // A change of height changes which rows are in view without any scroll event.
  new ResizeObserver(rows.draw).observe(list())
}
