// Keeps the context pane fresh while it is visible, at no cost while it is not.
import { onPageEvent } from '../../core/page-events.ts'
import { isPaneVisible } from '../../frame/side-panel.ts'
import { loadCompactionStats } from './compaction-stats.ts'
import { refreshContextProgress } from './context-estimate.ts'
import { bindMemorySessionControls } from './session-memories.ts'

/**
 * Refreshes the estimate and the compaction figures when the pane is shown, and then every 4
 * seconds by a timer. The interval is longer than the 3 seconds for which regular statistics loads
 * are held back, so a poll normally gets its load.
 */
const CONTEXT_PANEL_POLL_MS = 4000

let contextPanelPollTimer = 0

function poll() {
  // The timer ends itself here if the pane has gone out of view without a call to the hidden
  // handler.
  if (!isPaneVisible('context')) return onContextPanelHidden()
  // A hidden window skips the work but keeps the timer, so polling resumes by itself.
  if (document.hidden) return
  refreshContextProgress()
  void loadCompactionStats()
}

export function onContextPanelShown() {
  if (!isPaneVisible('context')) return
  refreshContextProgress()
  void loadCompactionStats({ force: true })
  // Showing the pane again must not start a second interval, whose id would replace the first
  // one's.
  contextPanelPollTimer ||= window.setInterval(poll, CONTEXT_PANEL_POLL_MS)
}

export function onContextPanelHidden() {
  clearInterval(contextPanelPollTimer)
  contextPanelPollTimer = 0
}

export function initContextPane() {
  bindMemorySessionControls()
  onPageEvent('zolvar:context-tier-change', refreshContextProgress)
  onPageEvent('zolvar:model-runtime-change', refreshContextProgress)
  onPageEvent('zolvar:language-change', refreshContextProgress)
  // The reasons for failures are painted by the statistics load, so a visible pane needs a forced
  // one to show them in the new language. The refresh above also covers the ring while the pane is
  // hidden.
  onPageEvent('zolvar:language-change', onContextPanelShown)
}
