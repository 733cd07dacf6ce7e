// Wires the tabs and the editor to the window's theme, font size and language, and to the edits of the page before.

import { onPageEvent } from '../../../core/page-events.ts'
import { getLanguage } from '../../../ui/i18n.ts'
import { renderArtifactsList } from '../list/file-list.ts'
import { initProblemsUpdates } from '../problems/problems-list.ts'
import { matchPageZoom } from './code-editor.ts'
import { restoreDraft } from './documents.ts'
import { readDrafts, writeDrafts } from './drafts.ts'
import { documentInView, restartCodeEditor, showDocument } from './editor-shell.ts'
import { refreshZolvarMonacoTheme } from './monaco.ts'
import { initArtifactsTabStrip, renderArtifactsTabStrip } from './tab-strip.ts'

/** Their tabs appear with their workspace. Start-up does not wait for it. */
async function restoreUnsavedEdits() {
  for (const draft of await readDrafts()) restoreDraft(draft)
  const doc = documentInView()
  if (doc?.dirty) void showDocument(doc)
  renderArtifactsList()
}

export function initArtifactsEditor() {
  void restoreUnsavedEdits()
  addEventListener('pagehide', writeDrafts)
  initArtifactsTabStrip()
  initProblemsUpdates()
  new MutationObserver(refreshZolvarMonacoTheme).observe(document.documentElement, { attributeFilter: ['data-theme'] })
  new MutationObserver(matchPageZoom).observe(document.documentElement, { attributeFilter: ['style'] })
  let shownLanguage = getLanguage()
  onPageEvent('zolvar:language-change', ({ language }) => {
    if (language === shownLanguage) return
    shownLanguage = language
    renderArtifactsTabStrip()
    restartCodeEditor()
  })
}
