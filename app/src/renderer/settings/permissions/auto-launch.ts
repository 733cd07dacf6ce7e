// The switch for starting at login. The tray's menu has the same one.
import { bridge } from '../../core/bridge.ts'
import { $ } from '../../ui/dom.ts'

const toggle = () => $<HTMLInputElement>('theme-auto-launch')

export async function syncAutoLaunchToggle() {
  const { available = false, enabled = false } = (await bridge.getAutoLaunch?.().catch(() => undefined)) ?? {}
  toggle().checked = enabled
  toggle().disabled = !available
  $('theme-auto-launch-row').classList.toggle('disabled', !available)
  $('theme-auto-launch-hint').hidden = available
}

async function changeAutoLaunch() {
  toggle().disabled = true
  await bridge.setAutoLaunch?.(toggle().checked).catch(() => {}) // the switch then shows what holds
  await syncAutoLaunchToggle()
}

export function initAutoLaunchToggle() {
  toggle().addEventListener('change', changeAutoLaunch)
  bridge.onAutoLaunchChanged?.(syncAutoLaunchToggle)
}
