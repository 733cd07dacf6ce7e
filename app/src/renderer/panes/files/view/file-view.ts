// The area of the files pane that shows one file: the editor, a preview, or one line that says why there is neither.
import { $ } from '../../../ui/dom.ts'
import { t } from '../../../ui/i18n.ts'
import { elementOf, html } from '../../../ui/markup.ts'
import { cancelArtifactContentLoads } from '../store/content-loads.ts'

const artifactsFileView = () => $('artifacts-file-view')

export const artifactViewHasPreview = () =>
  artifactsFileView().querySelector('.artifacts-editor-shell, .artifacts-preview-shell') !== null

export const isFileViewBlank = () => artifactsFileView().querySelector('[data-i18n=files_pick_one]') !== null

/** Or the bytes of every picture and document that was ever looked at would stay in memory. */
function revokeArtifactMediaBlobUrls(container: Element) {
  for (const owner of container.querySelectorAll<HTMLElement>('[data-artifact-blob-url]')) {
    URL.revokeObjectURL(owner.dataset.artifactBlobUrl!)
    delete owner.dataset.artifactBlobUrl
  }
}

/** The one way to replace what the view holds. */
export function showInFileView(content: Element) {
  const view = artifactsFileView()
  if (content.parentElement === view) return
  revokeArtifactMediaBlobUrls(view)
  view.replaceChildren(content)
}

export const emptyLineHtml = (text: string) => html`<div class="artifacts-empty selectable">${text}</div>`

export const showFileViewLine = (text: string) => showInFileView(elementOf(emptyLineHtml(text)))

export function clearArtifactsFileView() {
  cancelArtifactContentLoads()
  showInFileView(elementOf(html`<div class="artifacts-empty" data-i18n="files_pick_one">${t('files_pick_one')}</div>`))
}
