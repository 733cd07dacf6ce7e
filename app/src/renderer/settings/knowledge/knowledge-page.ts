// The page of what the agent knows beyond a session: the user's rules, the project map, and their upkeep.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { getAgentsMdPrefs, setAgentsMdPrefs, syncAgentsMdPrefs } from '../../knowledge/map-prefs.ts'
import { initAgentsMdReview, loadPendingAgentsMdProposalFromDisk } from '../../knowledge/map-review.ts'
import { activeViewSessionWorkspacePath } from '../../sessions/session-workspace.ts'
import { flashHint, markChoice, onDataClick, setRowEnabled } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { hydrateKnowledgeSettings, initKnowledgeConsolidationSettingsUI } from './consolidation.ts'
import { initZolvarMdSettingsUI, renderZolvarMdCard } from './rules-card.ts'

const MODE_HINTS = { auto: 'map_auto_hint', 'draft-only': 'map_draft_only_hint', off: 'map_off_hint' } as const

const previewSwitch = () => $<HTMLInputElement>('agents-md-preview-switch')

function syncAgentsMdModeTabs() {
  const { mode, preview } = getAgentsMdPrefs()
  markChoice($('agents-md-mode-tabs'), 'mode', mode)
  $('agents-md-mode-hint').textContent = t(MODE_HINTS[mode])
  previewSwitch().checked = preview
  setRowEnabled(previewSwitch(), mode === 'auto')
}

async function changeMapPrefs(change: Parameters<typeof setAgentsMdPrefs>[0], saved: LabelKey) {
  const hint = $('agents-md-settings-hint')
  const saving = setAgentsMdPrefs(change)
  syncAgentsMdModeTabs()
  await saving.then(
    () => flashHint(hint, t(saved)),
    (error) => flashHint(hint, messageOf(error), { failed: true }),
  )
}

function initAgentsMdSettingsUI() {
  void syncAgentsMdPrefs()
  initAgentsMdReview()
  onDataClick(
    $('agents-md-mode-tabs'),
    'mode',
    (mode) => mode !== getAgentsMdPrefs().mode && changeMapPrefs({ mode }, 'map_mode_saved'),
  )
  previewSwitch().addEventListener('change', () =>
    changeMapPrefs({ preview: previewSwitch().checked }, 'map_preview_saved'),
  )
}

export function initKnowledgePage() {
  initZolvarMdSettingsUI()
  initAgentsMdSettingsUI()
  initKnowledgeConsolidationSettingsUI()
}

export async function onKnowledgePageShown() {
  syncAgentsMdModeTabs()
  await Promise.all([
    renderZolvarMdCard(),
    hydrateKnowledgeSettings(),
    loadPendingAgentsMdProposalFromDisk(activeViewSessionWorkspacePath),
  ])
}
