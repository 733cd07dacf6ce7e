// The switch of the workplace monitor, which only the desktop program has.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { flashHint } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'

/**
 * Reads the monitor's state over the bridge into a checkbox and sends each change back the same
 * way. A failed save is told in the hint, and the state is then read again.
 */
const toggle = () => $<HTMLInputElement>('perm-workplace-monitor')

export async function loadMonitorSwitch() {
  // A missing bridge method gives undefined and a failed call null; both leave the box untouched.
  const answer = await bridge.getWorkplaceMonitor?.().catch(() => null)
  if (answer) toggle().checked = answer.enabled
}

async function syncWorkplaceMonitorToMain() {
  // Read before the wait, so that the hint names the value that was sent.
  const enabled = toggle().checked
  try {
    await bridge.setWorkplaceMonitor?.({ enabled })
    flashHint($('perms-hint'), t(enabled ? 'perm_monitor_on' : 'perm_monitor_off'))
  } catch (error) {
    flashHint($('perms-hint'), t('settings_save_failed', messageOf(error)), { failed: true })
    await loadMonitorSwitch()
  }
}

export function initMonitorSwitch() {
  toggle().addEventListener('change', syncWorkplaceMonitorToMain)
}
