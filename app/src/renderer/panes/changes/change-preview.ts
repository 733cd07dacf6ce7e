// The diff of the file that is selected in the changes pane.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { computeLineDiffStats } from '../../../services/files/line-diff.ts'
import { hasDiffTexts } from '../../trace/tools/trace-diff.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import type { SessionArtifact } from '../files/store/session-artifacts.ts'
import { isMissingArtifactReadError, readArtifactFileRpc } from '../files/view/read-file.ts'
import { readArtifactDiff } from './change-texts.ts'
import { renderChangesPaneDiffPreview, showDiffNote } from './diff-view.ts'

type PreviewedChange = Pick<SessionArtifact, 'path' | 'diff' | 'edits'>

let previewed: PreviewedChange | null = null

const view = () => $('changes-file-view')

export const changesPreviewPath = () => previewed?.path ?? ''

/** A diff that is still being read is not drawn any more. */
export function forgetSessionChangePreview() {
  previewed = null
}

export function clearSessionChangePreview() {
  forgetSessionChangePreview()
  showDiffNote(view(), t('changes_pick_one'))
}

/** Where no text was kept, the file as it is now stands for it, if all its lines count as added. */
async function readDiff(change: PreviewedChange) {
  const { path, diff } = change
  const merged = await readArtifactDiff(change)
  if (merged || !diff?.added || diff.removed) return merged
  const { data } = await readArtifactFileRpc(path)
  return computeLineDiffStats(null, data).added === diff.added ? { created: true, afterText: data } : null
}

export async function showSessionChangePreview(change: PreviewedChange, onMissing: () => void) {
  const { path, diff } = change
  if (previewed?.path === path && previewed.diff === diff) return
  if (previewed?.path !== path && !hasDiffTexts(diff)) showDiffNote(view(), t('diff_preview_loading'))
  previewed = change
  try {
    const whole = await readDiff(change)
    if (previewed !== change) return
    if (whole) renderChangesPaneDiffPreview(view(), { path, diff: whole })
    else showDiffNote(view(), t('diff_none'))
  } catch (error) {
    if (previewed !== change) return
    const isMissing = isMissingArtifactReadError(error)
    showDiffNote(view(), isMissing ? t('files_deleted', path) : t('diff_preview_failed', messageOf(error)))
    if (isMissing) onMissing()
  }
}
