// The heartbeat's four dropdowns: model, power, camera and microphone. A choice that is gone stays visible.
import type { AliveOption, AliveStatus } from '../../../entrances/alive/controls.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { listSelectableModelRoutes } from '../../models/model-lookups.ts'
import { aliveHint } from '../../panes/alive/lines.ts'
import { $ } from '../../ui/dom.ts'
import { type LabelKey, labelButton, t } from '../../ui/i18n.ts'
import { ensureSelectMenu, type SelectMenuOption } from '../../ui/select-menu.ts'
import { setAliveOption } from './writes.ts'

const ALIVE_POWER_TIERS = ['read', 'write', 'exec'] as const

const MENUS = {
  'alive-model-route': ['modelRoute', 'alive_model_name'],
  'alive-wake-power': ['wakePower', 'alive_power_name'],
  'alive-camera-device': ['cameraDevice', 'alive_camera_name'],
  'alive-mic-device': ['micDevice', 'alive_mic_name'],
} as const satisfies Record<string, [AliveOption, LabelKey]>

type MenuId = keyof typeof MENUS

let listing: Promise<void> | undefined
/** The language in which the devices were last listed. */
let listedIn = ''

/** An open list is left as it is. */
function fillMenu(id: MenuId, options: readonly SelectMenuOption[], chosen: string, gone?: LabelKey) {
  const menu = ensureSelectMenu(id)!
  if (menu.isOpen()) return
  const isGone = gone && !options.some(({ key }) => key === chosen)
  menu.setOptions(isGone ? [...options, { key: chosen, label: t(gone, chosen) }] : options)
  menu.setValue(chosen)
}

export function renderAliveMenus({ modelRoute, wakePower }: AliveStatus) {
  const models = [{ key: '', label: t('alive_model_auto') }, ...listSelectableModelRoutes()]
  fillMenu('alive-model-route', models, modelRoute, 'alive_model_gone')
  const tiers = ALIVE_POWER_TIERS.map((key) => ({
    key,
    label: `${t(`alive_tier_${key}`)} — ${t(`alive_tier_${key}_means`)}`,
  }))
  fillMenu('alive-wake-power', tiers, wakePower)
}

function fillDeviceMenu(id: MenuId, names: readonly string[], chosen: string, none: LabelKey) {
  const automatic = { key: '', label: names[0] ? t('alive_device_auto', names[0]) : t(none) }
  fillMenu(id, [automatic, ...names.map((name) => ({ key: name, label: name }))], chosen, 'alive_device_gone')
}

async function listDevices() {
  try {
    const answer = await bridge.aliveDevices!()
    if (!answer.ok) return aliveHint(answer.error, false)
    fillDeviceMenu('alive-mic-device', answer.audio, answer.micDevice, 'alive_no_microphones')
    fillDeviceMenu('alive-camera-device', answer.video, answer.cameraDevice, 'alive_no_cameras')
    listedIn = document.documentElement.lang
  } catch (error) {
    aliveHint(t('alive_devices_failed', messageOf(error)), false)
  }
}

/** It may start ffmpeg, so unless it is forced it happens once. */
export async function refreshAliveDevices(force: boolean) {
  if (!force && listedIn === document.documentElement.lang) return
  listing ??= listDevices().finally(() => {
    listing = undefined
  })
  await listing
}

export function bindAliveMenus() {
  for (const [id, [option, name]] of Object.entries(MENUS)) {
    ensureSelectMenu(id, { onPick: (key) => void setAliveOption(option, key) })
    labelButton($(`${id}-trigger`), name)
  }
}
