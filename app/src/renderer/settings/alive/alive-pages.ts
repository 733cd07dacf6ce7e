// The three settings pages of the heartbeat: their buttons, and what each reads when it comes up.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { bindAliveTabs } from '../../panes/alive/alive-pane.ts'
import { aliveHint, aliveWriteText } from '../../panes/alive/lines.ts'
import { refreshAlive, refreshAliveRecords, startAlivePoll } from '../../panes/alive/readings.ts'
import type { Line } from '../../panes/alive/status-texts.ts'
import { onClickOnce } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { fmtClock } from '../../ui/format.ts'
import { t } from '../../ui/i18n.ts'
import { openSettingsModal } from '../settings-shell.ts'
import { bindAliveControls } from './controls.ts'
import { refreshAliveDevices } from './menus.ts'
import { writeAlive } from './writes.ts'

async function wakeOnce() {
  aliveHint(t('alive_waking'), true)
  const outcome = await bridge.aliveWakeOnce!().then(
    (answer): Line => [answer.ok ? t('alive_woken') : t('alive_not_woken', answer.error), answer.ok],
    (error): Line => [t('alive_wake_failed', messageOf(error)), false],
  )
  await refreshAlive()
  aliveHint(...outcome)
}

async function resetAliveState() {
  await writeAlive(bridge.aliveReset!(), t('alive_reset_done'), 'alive_reset_failed')
  await refreshAliveRecords()
}

async function refreshLog() {
  await refreshAliveRecords()
  aliveWriteText(['alive-log-hint'], t('alive_log_refreshed', fmtClock(Date.now())), true)
}

export async function onAliveLogShown() {
  startAlivePoll()
  await refreshAlive()
}

export const onAlivePageShown = () => onAliveLogShown().then(() => refreshAliveDevices(false))

export function initAliveSettingsPage() {
  bindAliveControls()
  bindAliveTabs($('alive-log-page'))
  onClickOnce($('alive-wake-once'), wakeOnce)
  onClickOnce($('alive-reset'), resetAliveState)
  onClickOnce($('alive-refresh'), () => refreshAlive().then(() => refreshAliveDevices(true)))
  onClickOnce($('alive-log-refresh'), refreshLog)
  for (const id of ['alive-devices-refresh', 'alive-voice-refresh']) onClickOnce($(id), () => refreshAliveDevices(true))
  $('alive-open-permissions').addEventListener('click', () => openSettingsModal('perms'))
}
