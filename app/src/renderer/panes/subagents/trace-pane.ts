// The trace pane: its two modes, and when it is drawn.
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { isPaneVisible, openSidePanel } from '../../frame/side-panel.ts'
import type { SessionActiveRun } from '../../sessions/chat-state.ts'
import { bindArrowKeys } from '../../ui/arrow-keys.ts'
import { $ } from '../../ui/dom.ts'
import { initTraceGraph, renderTraceGraph } from './graph-view.ts'
import { noteRunTrace, readSubagentPanelSnapshot, selectSubagent, showLatestRun } from './run-snapshots.ts'
import { highlightSubagentTab, renderSubagentMeta, renderSubagentView } from './subagent-tabs.ts'

const SUBAGENT_PANEL_REFRESH_DEBOUNCE_MS = 200
/** For what changes without an event of a run: its end, and the session in view. */
const SUBAGENT_PANEL_POLL_MS = 3000

type TracePaneMode = 'subagents' | 'graph'

let tracePaneMode: TracePaneMode = 'subagents'
let refreshTimer = 0
let pollTimer = 0

const modeButtons = () => $('trace-pane-modes').querySelectorAll('button')

function renderSubagentPanel() {
  if (!isPaneVisible('subagents')) return
  const snapshot = readSubagentPanelSnapshot()
  renderSubagentMeta(snapshot)
  if (tracePaneMode === 'graph') renderTraceGraph(snapshot)
  else renderSubagentView(snapshot)
}

function setTracePaneMode(mode: TracePaneMode) {
  tracePaneMode = mode
  for (const button of modeButtons())
    button.ariaSelected = String(button.classList.toggle('active', button.dataset.mode === mode))
  $('trace-subagents-wrap').hidden = mode !== 'subagents'
  $('trace-graph-wrap').hidden = mode !== 'graph'
  renderSubagentPanel()
}

/** After each event of a run, and at its end. */
export function scheduleSubagentPanelRefresh(sessionId: string, live: SessionActiveRun) {
  noteRunTrace(sessionId, live)
  if (refreshTimer || !isPaneVisible('subagents')) return
  refreshTimer = window.setTimeout(() => {
    refreshTimer = 0
    renderSubagentPanel()
  }, SUBAGENT_PANEL_REFRESH_DEBOUNCE_MS)
}

/** `endedTrace` is that of the card's own turn, unless it still runs: a later turn has other sub-agents of the same ids. */
export function openSubagentPanelDetail(subagentId: string, endedTrace: readonly TraceEntry[] | null) {
  selectSubagent(subagentId, { askedTrace: endedTrace })
  setTracePaneMode('subagents')
  openSidePanel({ tab: 'subagents' })
  highlightSubagentTab(subagentId)
}

export function onSubagentsPanelShown() {
  renderSubagentPanel()
  if (isPaneVisible('subagents'))
    pollTimer ||= window.setInterval(() => document.hidden || renderSubagentPanel(), SUBAGENT_PANEL_POLL_MS)
}

export function onSubagentsPanelHidden() {
  clearInterval(pollTimer)
  clearTimeout(refreshTimer)
  pollTimer = refreshTimer = 0
  showLatestRun()
}

export function initSubagentPaneModes() {
  for (const button of modeButtons())
    button.addEventListener('click', () => setTracePaneMode(button.dataset.mode === 'graph' ? 'graph' : 'subagents'))
  bindArrowKeys($('trace-pane-modes'))
  bindArrowKeys($('subagent-panel-tabs'))
  initTraceGraph(() => setTracePaneMode('subagents'))
}
