// The switch for language-server diagnostics. The gateway has the setting.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { resyncDocument } from '../../panes/files/problems/document-sync.ts'
import { flashHint } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

/**
 * Paints a checkbox from the gateway's setting and sends each change back. After a failed save it
 * shows the error and loads again, so that the box returns to the value in force.
 */
const toggle = () => $<HTMLInputElement>('perm-lsp-diagnostics')

export async function loadDiagnosticsSwitch() {
  // A failed read becomes null and leaves the box as it stands.
  const answer = await gatewayCall('lsp.settings_get', {}).catch(() => null)
  if (answer) toggle().checked = answer.settings.enabled
}

async function syncLspDiagnosticsToMain() {
  try {
    const { settings } = await gatewayCall('lsp.settings_set', { enabled: toggle().checked })
    // The hint follows the setting in the answer, not the box, which may have been flipped again
    // meanwhile.
    flashHint($('perms-hint'), t(settings.enabled ? 'perm_lsp_on' : 'perm_lsp_off'))
    resyncDocument()
  } catch (error) {
    flashHint($('perms-hint'), t('settings_save_failed', messageOf(error)), { failed: true })
    await loadDiagnosticsSwitch()
  }
}

export function initDiagnosticsSwitch() {
  toggle().addEventListener('change', syncLspDiagnosticsToMain)
}
