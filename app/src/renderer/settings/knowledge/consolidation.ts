// The controls of the periodic consolidation. Settings, choices and timers are all the main process's.
import type { KnowledgeSettings } from '../../../agent/knowledge/upkeep/settings.ts'
import type { KnowledgePatch } from '../../../bridge/channels/knowledge.ts'
import { fieldsOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { loadPendingAgentsMdProposalFromDisk } from '../../knowledge/map-review.ts'
import { activeViewSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { flashHint, markChoice, onDataClick, setRowEnabled, setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { fmtClock } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtmlIfChanged } from '../../ui/markup.ts'

let current: KnowledgeSettings | undefined

function formatKnowledgeConsolLastRun({ mode, lastRunAt, lastRunOk }: KnowledgeSettings): string {
  if (!lastRunAt) return mode === 'off' ? t('upkeep_is_off', t('upkeep_never')) : t('upkeep_never')
  const date = new Date(lastRunAt)
  const isToday = date.toDateString() === new Date().toDateString()
  const time = isToday
    ? t('upkeep_today', fmtClock(lastRunAt))
    : `${date.getMonth() + 1}/${date.getDate()} ${fmtClock(lastRunAt)}`
  const verdict = lastRunOk === null ? [] : [t(lastRunOk ? 'upkeep_succeeded' : 'upkeep_failed')]
  return mode === 'off'
    ? t('upkeep_is_off', [t('upkeep_last', time), ...verdict].join(' '))
    : [t('upkeep_last_run', time), ...verdict].join(' · ')
}

function syncKnowledgeConsolControls(settings = current) {
  current = settings
  if (!settings) return setStatusLine($('knowledge-status'), t('upkeep_loading'))
  const isOn = settings.mode !== 'off'
  const state = isOn ? (settings.lastRunOk ?? undefined) : undefined
  setStatusLine($('knowledge-status'), formatKnowledgeConsolLastRun(settings), state)
  $('knowledge-status').title = settings.lastRunSummary
  markChoice($('knowledge-mode-tabs'), 'mode', settings.mode)
  markChoice($('knowledge-interval-tabs'), 'hours', String(settings.intervalHours))
  for (const box of $('knowledge-scopes').querySelectorAll('input'))
    box.checked = fieldsOf(settings.scopes)[box.name] !== false
  setRowEnabled($('knowledge-interval-tabs'), isOn)
  setRowEnabled($('knowledge-scopes'), isOn)
}

export async function hydrateKnowledgeSettings() {
  syncKnowledgeConsolControls()
  const settings = await bridge.agentKnowledgeSettingsGet?.().catch(() => undefined)
  if (!settings) return
  const tabs = settings.choices.intervals.map(
    (hours) => html`<button type="button" role="radio" data-hours="${hours}">${t('upkeep_hours', hours)}</button>`,
  )
  setHtmlIfChanged($('knowledge-interval-tabs'), tabs)
  syncKnowledgeConsolControls(settings)
}

async function saveKnowledgeConsolidationSettings(patch: KnowledgePatch) {
  const hint = $('knowledge-settings-hint')
  try {
    const saved = await bridge.agentKnowledgeSettingsSet?.(patch)
    syncKnowledgeConsolControls(saved)
    if (saved) flashHint(hint, t('upkeep_saved'))
  } catch (error) {
    syncKnowledgeConsolControls()
    flashHint(hint, messageOf(error), { failed: true })
  }
}

export function initKnowledgeConsolidationSettingsUI() {
  const save = saveKnowledgeConsolidationSettings
  onDataClick($('knowledge-mode-tabs'), 'mode', (mode) => mode !== current?.mode && save({ mode }))
  onDataClick(
    $('knowledge-interval-tabs'),
    'hours',
    (hours) => Number(hours) !== current?.intervalHours && save({ intervalHours: Number(hours) }),
  )
  for (const box of $('knowledge-scopes').querySelectorAll('input'))
    box.addEventListener('change', () => save({ scopes: { [box.name]: box.checked } }))
  bridge.onKnowledgeStatus?.(syncKnowledgeConsolControls)
  // A run may have left a proposal.
  bridge.onKnowledgeDone?.(() => void loadPendingAgentsMdProposalFromDisk(activeViewSessionWorkspacePath))
}
