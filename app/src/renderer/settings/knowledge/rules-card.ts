// The card of `zolvar.md`: where the file lies, opening it, and when it goes with a turn.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { writeStored } from '../../core/stored-keys.ts'
import { getZolvarMdInjectMode } from '../../turn/prepare/user-rules.ts'
import { flashHint, markChoice, onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

const HINT_MS = 2200
const ZOLVAR_MD_INJECT_MODE_HINTS = {
  always: 'rules_always_hint',
  auto: 'rules_auto_hint',
  manual: 'rules_manual_hint',
} as const

const setZolvarMdSettingsHint = (text: string, failed = false) =>
  flashHint($('zolvar-md-settings-hint'), text, { ms: HINT_MS, failed })

function syncZolvarMdInjectModeTabs() {
  const mode = getZolvarMdInjectMode()
  markChoice($('zolvar-md-inject-tabs'), 'mode', mode)
  $('zolvar-md-mode-hint').textContent = t(ZOLVAR_MD_INJECT_MODE_HINTS[mode])
}

function setZolvarMdInjectMode(mode: string) {
  if (mode === getZolvarMdInjectMode()) return
  writeStored('zolvarMdInjectMode', mode)
  syncZolvarMdInjectModeTabs()
  setZolvarMdSettingsHint(t('rules_mode_saved'))
}

async function openZolvarMdInEditorUi() {
  try {
    await bridge.openZolvarMd?.()
    setZolvarMdSettingsHint(t('rules_opened'))
  } catch (error) {
    setZolvarMdSettingsHint(t('rules_open_failed', messageOf(error)), true)
  }
}

export async function renderZolvarMdCard() {
  syncZolvarMdInjectModeTabs()
  const file = await bridge.getZolvarMd?.().catch(() => undefined)
  if (file) $('zolvar-md-path').textContent = file.path
}

export function initZolvarMdSettingsUI() {
  onDataClick($('zolvar-md-inject-tabs'), 'mode', setZolvarMdInjectMode)
  $('zolvar-md-open').hidden = !bridge.openZolvarMd
  $('zolvar-md-open').addEventListener('click', openZolvarMdInEditorUi)
}
