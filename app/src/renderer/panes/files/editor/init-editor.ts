// Wires the tabs and the editor to the window's theme and language.
import { onPageEvent } from '../../../core/page-events.ts'
import { getLanguage } from '../../../ui/i18n.ts'
import { restartCodeEditor } from './editor-shell.ts'
import { refreshZolvarMonacoTheme } from './monaco.ts'
import { initArtifactsTabStrip, renderArtifactsTabStrip } from './tab-strip.ts'

export function initArtifactsEditor() {
  initArtifactsTabStrip()
  new MutationObserver(refreshZolvarMonacoTheme).observe(document.documentElement, { attributeFilter: ['data-theme'] })
  let shownLanguage = getLanguage()
  onPageEvent('zolvar:language-change', ({ language }) => {
    if (language === shownLanguage) return
    shownLanguage = language
    renderArtifactsTabStrip()
    restartCodeEditor()
  })
}
