// The dock that says in one line what the task is doing, and the sheet with its rounds or those of an earlier answer.
import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { type LiveRun, renderRunState } from '../conversation/run-state.ts'
import { sheetFollower } from '../frame/follow-scroll.ts'
import { t } from '../language.ts'
import { renderRounds, traceDockSummary } from './rounds.ts'

/** What the sheet shows. Null while it is closed. */
let shown: 'live' | readonly TraceEntry[] | null = null

function renderDock({ trace, answer }: LiveRun) {
  const compact = $('think-dock').classList.toggle('is-compact', answer !== '' && !shown)
  const status = compact || !trace.length ? t('running') : t('trace_running_round', trace.length)
  setTextIfChanged($('think-dock-status'), status)
  setTextIfChanged($('think-dock-summary'), compact ? t('view_thoughts') : traceDockSummary(trace))
}

/** Null when no task runs. An earlier answer's rounds stay open, whatever the task does. */
export function renderLiveTrace(live: LiveRun | null) {
  if (!live && shown === 'live') shown = null
  $('think-dock').hidden = !live
  if (live) renderDock(live)
  $('think-sheet-backdrop').hidden = !shown
  Object.assign($('think-sheet'), { hidden: !shown, ariaHidden: String(!shown) })
  document.body.classList.toggle('think-sheet-open', !!shown)
  if (shown !== 'live') return renderRounds($('think-sheet-body'), shown ?? [])
  renderRounds($('think-sheet-body'), live?.trace ?? [], live?.typing)
  sheetFollower.schedule()
}

export function showSheet(content: typeof shown) {
  shown = content
  renderRunState()
  sheetFollower.setFollowing(true)
  if (content) $('think-sheet-close').focus({ preventScroll: true })
}

export function initTraceSheet() {
  $('think-dock').addEventListener('click', () => showSheet('live'))
  $('think-sheet-close').addEventListener('click', () => showSheet(null))
}
