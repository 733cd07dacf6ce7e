// The heartbeat's switches and text fields. They hold nothing of their own: each shows the status, and writes to it.
import type { AliveStatus } from '../../../entrances/alive/controls.ts'
import type { Sense } from '../../../entrances/alive/settings.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { refreshAliveBadge } from '../../panes/alive/alive-pane.ts'
import { aliveWriteText } from '../../panes/alive/lines.ts'
import { refreshAliveRecords } from '../../panes/alive/readings.ts'
import type { Line } from '../../panes/alive/status-texts.ts'
import { onClickOnce } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { ALIVE_HINTS } from './hints.ts'
import { bindAliveMenus, refreshAliveDevices, renderAliveMenus } from './menus.ts'
import { bindSavedField, type SavedField } from './saved-field.ts'
import { setAliveOption, writeAlive } from './writes.ts'

interface Switch {
  isOn(status: AliveStatus): boolean
  write(on: boolean): Promise<AliveStatus | null>
}

let rootField: SavedField
let setupField: SavedField
/** A status that was read before such a switch was moved must not move it back. */
const switchesBeingWritten = new Set<string>()

async function setAliveEnabled(enabled: boolean) {
  const doneText = t(enabled ? 'alive_started' : 'alive_paused')
  const status = await writeAlive(bridge.aliveSetEnabled!({ enabled }), doneText, 'alive_switch_failed')
  void refreshAliveRecords()
  void refreshAliveBadge()
  return status
}

async function setAliveSense(name: Sense, enabled: boolean) {
  const doneText = t(enabled ? 'alive_sense_on' : 'alive_sense_off', name)
  const status = await writeAlive(bridge.aliveSetSense!({ name, enabled }), doneText, 'alive_switch_failed')
  if (status && enabled && name !== 'drawer') void refreshAliveDevices(true) // choosing one is the next step
  return status
}

const senseSwitch = (name: Sense): Switch => ({
  isOn: ({ senses }) => senses[name],
  write: (on) => setAliveSense(name, on),
})

const optionSwitch = (name: 'voiceSpontaneous' | 'wakeLookCamera' | 'wakeLookScreen'): Switch => ({
  isOn: (status) => status[name],
  write: (on) => setAliveOption(name, on),
})

const SWITCHES: [id: string, Switch][] = [
  ['alive-enabled', { isOn: ({ enabled }) => enabled, write: setAliveEnabled }],
  ['alive-sense-drawer', senseSwitch('drawer')],
  ['alive-sense-eyes', senseSwitch('eyes')],
  ['alive-sense-voice', senseSwitch('voice')],
  ['alive-sense-voice-spontaneous', optionSwitch('voiceSpontaneous')],
  ['alive-wake-look-camera', optionSwitch('wakeLookCamera')],
  ['alive-wake-look-screen', optionSwitch('wakeLookScreen')],
]

export function renderAliveControls(status: AliveStatus) {
  for (const [id, { isOn }] of SWITCHES)
    if (!switchesBeingWritten.has(id)) $<HTMLInputElement>(id).checked = isOn(status)
  for (const [id, hintOf] of Object.entries(ALIVE_HINTS)) aliveWriteText([id], ...hintOf(status))
  renderAliveMenus(status)
  rootField.show(status.wakeWorkspace)
  setupField.show(status.setup)
}

/** One whose change was refused goes back: it must not say "off" of a sense that is on. */
function bindSwitch(id: string, { isOn, write }: Switch) {
  const box = $<HTMLInputElement>(id)
  box.addEventListener('change', async () => {
    const wanted = box.checked
    switchesBeingWritten.add(id)
    const status = await write(wanted)
    switchesBeingWritten.delete(id)
    box.checked = status ? isOn(status) : !wanted
  })
}

async function storeSetup(typed: string) {
  const tell = (...line: Line) => aliveWriteText(['alive-setup-hint'], ...line)
  const status = await setAliveOption('setup', typed, tell)
  if (status && status.setup.length < typed.trim().length) tell(t('alive_saved_cut'), false)
  return status?.setup ?? null
}

async function pickRoot() {
  try {
    const folder = await bridge.pickFolder!()
    if (!folder) return
    $<HTMLInputElement>('alive-wake-root').value = folder
    await rootField.save()
  } catch (error) {
    aliveWriteText(['alive-wake-root-hint'], t('alive_root_pick_failed', messageOf(error)), false)
  }
}

export function bindAliveControls() {
  for (const [id, control] of SWITCHES) bindSwitch(id, control)
  bindAliveMenus()
  const storeRoot = async (typed: string) => (await setAliveOption('wakeWorkspace', typed))?.wakeWorkspace ?? null
  rootField = bindSavedField($<HTMLInputElement>('alive-wake-root'), storeRoot)
  setupField = bindSavedField($<HTMLTextAreaElement>('alive-setup'), storeSetup, 'aliveSetupUnsaved')
  onClickOnce($('alive-wake-root-pick'), pickRoot)
  $('alive-setup-save').addEventListener('click', setupField.save)
}
