// How a changed file is shown, in the working tree and in a commit alike: its row, its bar and its diff.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { ScmFileDiff } from '../../../services/git/scm.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'
import { renderChangesPaneDiffPreview, showDiffNote } from '../changes/diff-view.ts'
import { formatArtifactDiffHtml } from '../files/list/diff-badge.ts'

export interface ScmFile {
  path: string
  origPath: string
  status: string
  statusLabel: string
  added: number | null
  removed: number
}

const STATUS_LABELS: Record<string, LabelKey> = {
  M: 'scm_status_modified',
  A: 'scm_status_added',
  D: 'scm_status_deleted',
  R: 'scm_status_renamed',
  C: 'scm_status_copied',
  T: 'scm_status_retyped',
  U: 'scm_conflicted',
  '?': 'scm_untracked',
}

const letterOf = ({ status }: ScmFile) => status.toUpperCase() || 'M'

export function statusWordOf(file: ScmFile) {
  const key = STATUS_LABELS[letterOf(file)]
  return key ? t(key) : file.statusLabel
}

export const pathTextOf = ({ path, origPath }: ScmFile) => (origPath ? `${origPath} → ${path}` : path)

export const lineCountsOf = ({ added, removed }: ScmFile) =>
  added !== null && (added || removed) ? { added, removed } : null

/** The path is cut at its start, where paths are alike. */
const pathHtml = (text: string) => html`<span class="scm-path"><bdi dir="ltr">${text}</bdi></span>`

export const scmFileButtonHtml = (file: ScmFile) =>
  html`<button type="button" class="scm-file" title="${pathTextOf(file)}"><span class="scm-letter" data-status="${letterOf(file)}" title="${statusWordOf(file)}">${letterOf(file)}</span>${pathHtml(file.path)}${formatArtifactDiffHtml(lineCountsOf(file))}</button>`

export function showFileBar(bar: HTMLElement, pathText: string, meta: string) {
  bar.hidden = false
  bar.title = pathText
  setHtml(bar, html`${pathHtml(pathText)}<span class="scm-file-meta">${meta}</span>`)
}

const requests = new WeakMap<HTMLElement, unknown>()

/** Whatever diff is on its way for this view is dropped. */
export function showScmDiffNote(view: HTMLElement, text: string) {
  requests.delete(view)
  showDiffNote(view, text)
}

/** Only the diff that was asked for last is drawn. A quiet one keeps the old picture until it is there. */
export async function showScmDiff(view: HTMLElement, request: Promise<ScmFileDiff>, { quiet = false } = {}) {
  if (!quiet) showDiffNote(view, t('diff_preview_loading'))
  requests.set(view, request)
  try {
    const diff = await request
    await new Promise((resolve) => setTimeout(resolve)) // taking in two long texts is enough for one task
    if (requests.get(view) !== request) return
    if (diff.binary) showDiffNote(view, t('scm_binary'))
    else renderChangesPaneDiffPreview(view, { path: diff.path, diff })
  } catch (error) {
    if (requests.get(view) === request) showDiffNote(view, t('diff_preview_failed', messageOf(error)))
  }
}
