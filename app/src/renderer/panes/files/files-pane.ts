// The files pane: a folder of the workspace beside the file that is open.

import { clamp } from '../../../foundation/base/clamp.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { bindSplitter } from '../../frame/pane-layout.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { $ } from '../../ui/dom.ts'
import { initArtifactsEditor } from './editor/init-editor.ts'
import { ensureArtifactsEditorMounted } from './editor/tabs.ts'
import { initFileList, relistArtifacts, renderArtifactsList } from './list/file-list.ts'
import { scheduleArtifactsUiRefresh } from './refresh.ts'
import { applyArtifactBucketToGlobals } from './store/session-artifacts.ts'

/**
 * Sets the files pane up and refreshes it when it comes into view. Setup applies the session's
 * bucket before the list and the editor are started, then ties the splitter to a function that
 * turns the pointer's x into the list's share of the body. Pixel minimums for both sides are
 * applied first and the 18 to 70 percent bounds last: in a body 1000 wide, a pointer at 100 is
 * held at 160, or 16%, and ends at 18.
 */
function listPercentAt(x: number) {
  const { left, width } = $('artifacts-panel-body').getBoundingClientRect()
  // The shares take over in a narrow body: at 400 wide the list keeps 140 and the view 160.
  // Together they claim at most 75%, so the two limits can't cross.
  const leastList = Math.min(160, width * 0.35)
  const leastView = Math.min(220, width * 0.4)
  return clamp((clamp(x - left, leastList, width - leastView) / width) * 100, 18, 70)
}

export function initFilesPane() {
  applyArtifactBucketToGlobals()
  initFileList()
  initArtifactsEditor()
  onPageEvent('zolvar:language-change', () => scheduleArtifactsUiRefresh('light'))
  bindSplitter({
    handle: $('artifacts-inner-resizer'),
    stored: 'artifactsListWidth',
    variable: '--artifacts-list-width',
    percentAt: listPercentAt,
  })
}

export function onFilesPaneShown() {
  if (!isPaneVisible('files')) return
  ensureArtifactsEditorMounted()
  // Paints what the cache holds at once; the listing started next replaces it when it arrives.
  renderArtifactsList()
  void relistArtifacts()
}
