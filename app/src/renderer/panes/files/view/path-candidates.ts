// The choice among the files of an SSH host that match a path by their name.

import type { PathCandidate } from '../../../../foundation/workspace/path-candidates.ts'
import { t } from '../../../ui/i18n.ts'
import { elementOf, html } from '../../../ui/markup.ts'
import { openArtifactTab } from '../editor/tabs.ts'
import { markArtifactPathTranslated } from '../store/path-translations.ts'
import { showInFileView } from './file-view.ts'

/** Shows the whole path too: the name alone can't tell two files apart, and the wrong one would be saved. */
function candidateButton(inputPath: string, { path, relativePath }: PathCandidate) {
  const name = relativePath || path
  const button = elementOf(html`<button type="button" class="artifacts-candidate" title="${path}">
    <span>${name}</span>${name !== path && html`<small>${path}</small>`}
  </button>`)
  button.addEventListener('click', () => {
    markArtifactPathTranslated(path, { inputPath })
    void openArtifactTab(path, { force: true, authoritative: true })
  })
  return button
}

export function renderArtifactPathCandidates(
  inputPath: string,
  { candidates, truncated }: { candidates: readonly PathCandidate[]; truncated: boolean },
) {
  const choice = elementOf(html`<div class="artifacts-candidates">
    <h3 title="${inputPath}">${t('files_candidates_title')}</h3>
    <p>${t('files_candidates_note')}</p>
  </div>`)
  choice.append(...candidates.map((candidate) => candidateButton(inputPath, candidate)))
  if (truncated) choice.append(elementOf(html`<p>${t('files_candidates_cut')}</p>`))
  showInFileView(choice)
}
