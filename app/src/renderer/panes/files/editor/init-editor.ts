// Wires the tabs and the editor to the window's theme, font size and language.
import { onPageEvent } from '../../../core/page-events.ts'
import { getLanguage } from '../../../ui/i18n.ts'
import { matchPageZoom } from './code-editor.ts'
import { restartCodeEditor } from './editor-shell.ts'
import { refreshZolvarMonacoTheme } from './monaco.ts'
import { initArtifactsTabStrip, renderArtifactsTabStrip } from './tab-strip.ts'

export function initArtifactsEditor() {
  initArtifactsTabStrip()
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
