// What the agent may do on this machine. The main process has the record; all its views are painted from one answer.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { HostPermissions } from '../../../gateway/sandbox/host-permissions.ts'
import type { SandboxMode } from '../../../gateway/sandbox/sandbox-policy.ts'
import { bridge } from '../../core/bridge.ts'
import { syncIndexSwitches } from '../../panes/index/index-pane.ts'
import { flashHint, markChoice, onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { initAutoLaunchToggle, syncAutoLaunchToggle } from './auto-launch.ts'
import { clearCapabilityMark, initCapabilityRequests } from './capability-request.ts'
import { initDiagnosticsSwitch, loadDiagnosticsSwitch } from './diagnostics-switch.ts'
import { initMonitorSwitch, loadMonitorSwitch } from './monitor-switch.ts'
import { renderComposerPathPerm } from './path-permission.ts'

/** They have no switch, so one that an older version switched off could never be switched on again. */
const BUILT_IN_ABILITIES = { fsRead: true, fsWrite: true, shellExec: true, webFetch: true, browserAutomation: true }

/** Where the way back from full access leads: it must not widen what was read-only. */
export let lastNonDangerMode: SandboxMode = 'workspace-write'

const permissionSwitches = () =>
  [...document.querySelectorAll<HTMLInputElement>('[data-permission]')].map((box) => ({
    box,
    flag: box.dataset.permission!,
  }))

function renderPermissions(permissions: HostPermissions) {
  const { sandboxMode, unrestrictedPaths } = permissions
  if (!unrestrictedPaths) lastNonDangerMode = sandboxMode
  for (const { box, flag } of permissionSwitches()) box.checked = permissions[flag] === true
  markChoice($('perm-sandbox-mode'), 'mode', sandboxMode)
  renderComposerPathPerm(unrestrictedPaths)
  return permissions
}

export const readPermissions = async () => renderPermissions(await bridge.getPermissions())

/** Only what the user changed is sent: a control that shows an old value can't write it back. */
export const writePermissions = async (change: Partial<HostPermissions>) =>
  renderPermissions(await bridge.setPermissions({ ...BUILT_IN_ABILITIES, ...change }))

export async function loadPermissionsUI() {
  await readPermissions().catch(() => {}) // the controls stay as they are
}

async function syncPermissionsToMain(change: Partial<HostPermissions>, hint: HTMLElement) {
  try {
    await writePermissions(change)
    flashHint(hint, t('perms_saved'))
  } catch (error) {
    flashHint(hint, t('settings_save_failed', messageOf(error)), { failed: true })
    await loadPermissionsUI() // no control shows a limit that does not hold
  }
}

export function onPermissionsPageShown() {
  clearCapabilityMark()
  void loadPermissionsUI()
  void syncAutoLaunchToggle()
  void loadDiagnosticsSwitch()
  void loadMonitorSwitch()
  syncIndexSwitches()
}

export function initPermissionsPage() {
  for (const { box, flag } of permissionSwitches())
    box.addEventListener('change', () => {
      clearCapabilityMark()
      void syncPermissionsToMain({ [flag]: box.checked }, $('perms-hint'))
    })
  initAutoLaunchToggle()
  initDiagnosticsSwitch()
  initMonitorSwitch()
  initCapabilityRequests()
  addEventListener('focus', loadPermissionsUI) // another page or program may have opened everything
  void loadPermissionsUI()
}

export function initSandboxModeControls() {
  const tabs = $('perm-sandbox-mode')
  onDataClick(tabs, 'mode', (mode) => {
    if (mode !== tabs.querySelector<HTMLElement>('.active')?.dataset.mode)
      void syncPermissionsToMain({ sandboxMode: mode as SandboxMode }, $('sandbox-hint'))
  })
}
