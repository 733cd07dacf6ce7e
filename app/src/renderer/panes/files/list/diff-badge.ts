// The counts of added and removed lines beside a file's name, in the files, changes and products panes.
import type { LineCounts } from '../../../../foundation/messages/run-events.ts'
import { html, insertHtml } from '../../../ui/markup.ts'
import { findLastRoundChange } from '../store/session-artifacts.ts'

/** The row's own counts, else those of the last round's change of its file. */
export function resolveRowDiffStats({ path, diff }: { path: string; diff?: LineCounts | null }): LineCounts | null {
  if (diff) return { added: diff.added, removed: diff.removed }
  const { added = null, removed = null } = findLastRoundChange(path) ?? {}
  return added === null && removed === null ? null : { added: added ?? 0, removed: removed ?? 0 }
}

export const formatArtifactDiffHtml = (counts: LineCounts | null) =>
  counts
    ? html`<span class="artifacts-diff-badge"><span class="diff-plus">+${counts.added}</span> <span class="diff-minus">-${counts.removed}</span></span>`
    : html``

export function upsertArtifactFileDiffBadge(row: Element, counts: LineCounts | null) {
  const badge = row.querySelector('.artifacts-diff-badge')
  if (counts && badge?.textContent === `+${counts.added} -${counts.removed}`) return
  badge?.remove()
  insertHtml(row, 'beforeend', formatArtifactDiffHtml(counts))
}
