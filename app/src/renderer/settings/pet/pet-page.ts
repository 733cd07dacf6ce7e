// The pet's settings page. A change shows at once and is sent a moment later; the main process has the last word.
import type { PetSaveReply } from '../../../services/pet/pet-bridge.ts'
import { COLORS, isValidColorId } from '../../../services/pet/pet-looks.ts'
import type { PetSettings } from '../../../services/pet/pet-settings.ts'
import { bridge } from '../../core/bridge.ts'
import { flashHint, markChoice, onDataClick, paintRangeFill, setRowEnabled } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, setHtml } from '../../ui/markup.ts'

/**
 * Paints the controls from `known`, the last settings received with the unsent changes on top.
 * Sliders, swatches and the bind switch go through `queuePatch`, which gathers changes in
 * `unsent`, repaints and restarts the timer; `sendPatch` then sends them in one call. The main
 * switch is sent at once, on its own path. Nothing is queued until `onPetSettingsTabShown` has
 * painted the first answer.
 */
const SAVE_DELAY_MS = 180
const HINT_MS = 1600
const SLIDERS = [
  ['pet-count', 'count'],
  ['pet-dot', 'dotScale'],
  ['pet-size', 'size'],
  ['pet-motion', 'motion'],
] as const

let known: PetSettings | undefined
let unsent: Partial<PetSettings> = {}
let saveTimer: ReturnType<typeof setTimeout> | undefined

const input = (id: string) => $<HTMLInputElement>(id)

/** What is not yet sent stays, or an answer would pull a slider from under the user's hand. */
function paint(settings: PetSettings) {
  // If an answer says size 1 while a size of 1.2 waits to be sent, the slider stays at 1.2.
  known = { ...settings, ...unsent }
  input('pet-enabled').checked = known.enabled
  input('pet-alive-bind').checked = known.aliveBind
  for (const [id, field] of SLIDERS) {
    input(id).valueAsNumber = known[field]
    paintRangeFill(input(id))
    // The count is shown as it is, the other fields as percentages: 1.25 becomes 125%.
    $(`${id}-value`).textContent = field === 'count' ? String(known.count) : `${Math.round(known[field] * 100)}%`
  }
  markChoice($('pet-color-row'), 'color', known.color)
}

function takeReply(reply: PetSaveReply) {
  if (reply.ok) paint(reply.settings)
  flashHint($('pet-hint'), reply.ok ? t('pet_saved') : reply.error, { ms: HINT_MS, failed: !reply.ok })
}

async function sendPatch() {
  const patch = unsent
  // Emptied before the call, so that changes made while it runs gather in a new patch and survive
  // the repaint from its reply.
  unsent = {}
  takeReply(await bridge.petSetSettings!(patch))
}

function queuePatch(patch: Partial<PetSettings>) {
  if (!known) return
  unsent = { ...unsent, ...patch }
  paint(known)
  // Each change starts the delay anew, so a drag is sent once, 180 ms after its last movement.
  clearTimeout(saveTimer)
  saveTimer = setTimeout(sendPatch, SAVE_DELAY_MS)
}

async function setEnabled() {
  const reply = await bridge.petSetEnabled!(input('pet-enabled').checked)
  // `known` still has the old value here. After a success `takeReply` paints the new one straight
  // away, with no wait between, so the switch doesn't flicker.
  if (known) paint(known) // after a failure the switch goes back
  takeReply(reply)
}

export function initPetPage() {
  const swatches = Object.entries(COLORS).map(
    ([id, rgb]) =>
      html`<button type="button" class="pet-swatch" data-color="${id}" aria-label="${id}" style="background: rgb(${rgb.join(' ')})"></button>`,
  )
  setHtml($('pet-color-row'), html`${swatches}`)
  // The color arrives as plain text from the button's data, so it is checked against the known ids
  // before it is queued.
  onDataClick($('pet-color-row'), 'color', (color) => isValidColorId(color) && queuePatch({ color }))
  $('pet-enabled').addEventListener('change', setEnabled)
  $('pet-alive-bind').addEventListener('change', () => queuePatch({ aliveBind: input('pet-alive-bind').checked }))
  for (const [id, field] of SLIDERS)
    $(id).addEventListener('input', () => queuePatch({ [field]: input(id).valueAsNumber }))
}

export async function onPetSettingsTabShown() {
  const { settings, canFloat } = await bridge.petGetSettings!()
  paint(settings)
  // Where the desktop can't show the window, the row is disabled and its hint gives the reason.
  setRowEnabled($('pet-enabled'), canFloat)
  $('pet-enabled-hint').textContent = t(canFloat ? 'pet_enabled_hint' : 'pet_cannot_float')
}
