// The editor of each context tier's runtime values and agent limits, drawn from their two schemas.
import {
  AGENT_LIMITS_SCHEMA,
  formatAgentLimitValue,
  getAgentLimits,
  resetAgentLimits,
  setAgentLimits,
} from '../../../../foundation/settings/agent-limits.ts'
import type { AgentLimitSchemaItem } from '../../../../foundation/settings/agent-limits-schema.ts'
import {
  getEditingContextTierId,
  setEditingContextTierId,
} from '../../../../foundation/settings/model-runtime-by-tier.ts'
import {
  formatModelRuntimeValue,
  MODEL_RUNTIME_SCHEMA,
  type ModelRuntimeSchemaItem,
} from '../../../../foundation/settings/model-runtime-schema.ts'
import { onPageEvent } from '../../../core/page-events.ts'
import { getModelRuntimeValues, resetModelRuntimeValues, setModelRuntimeValues } from '../../../models/tier-values.ts'
import { contextTierOptions, formatContextTierLabel } from '../../../settings/models/tier-menu.ts'
import { flashHint, markChoice, notInEffectTag, onDataClick, paintRangeFill } from '../../../ui/controls.ts'
import { $ } from '../../../ui/dom.ts'
import { type LabelKey, t } from '../../../ui/i18n.ts'
import { elementOf, html, setHtml } from '../../../ui/markup.ts'
import { isHelpTabShown } from '../help-dialog.ts'
import { groupTitle, inWindowLanguage, itemTexts, LIMITS_NOT_IN_EFFECT } from './limit-texts.ts'

const HINT_MS = 2400
const EDITING = { editing: true }

interface Param {
  kind: 'runtime' | 'limit'
  item: ModelRuntimeSchemaItem | AgentLimitSchemaItem
  read(): unknown
  write(value: number | boolean): void
  format(value: unknown): string
}

/** The stores announce a change from within the write, and a redraw then would take the slider from under the pointer. */
let panelWriteInFlight = false

const runtimeParam = (item: ModelRuntimeSchemaItem): Param => ({
  kind: 'runtime',
  item,
  read: () => getModelRuntimeValues(EDITING)[item.key],
  write: (value) => setModelRuntimeValues({ [item.key]: value }, EDITING),
  format: (value) => formatModelRuntimeValue(item, value),
})

const limitParam = (item: AgentLimitSchemaItem): Param => ({
  kind: 'limit',
  item,
  read: () => getAgentLimits(EDITING)[item.key],
  write: (value) => setAgentLimits({ [item.key]: value }, EDITING),
  format: (value) => inWindowLanguage(formatAgentLimitValue(item, value)),
})

function withPanelWrite(write: () => void) {
  panelWriteInFlight = true
  try {
    write()
  } finally {
    panelWriteInFlight = false
  }
}

/** The tag shows what the store made of a value, also one beyond the slider's range or between its steps. */
function bindRange({ read, write, format }: Param, range: HTMLInputElement, tag: HTMLElement) {
  function paint() {
    tag.textContent = range.ariaValueText = format(read())
    paintRangeFill(range)
  }

  function reconcileRangeInput() {
    range.value = String(read())
    paint()
  }

  range.addEventListener('input', () => {
    withPanelWrite(() => write(range.valueAsNumber))
    paint()
  })
  range.addEventListener('change', reconcileRangeInput)
  reconcileRangeInput()
}

function paramRow(param: Param) {
  const { kind, item } = param
  const { label, hint } = itemTexts(item)
  const id = `encoding-param-${kind}-${item.key}`
  const names = html`id="${id}" data-kind="${kind}" data-key="${item.key}"`
  const control =
    item.type === 'boolean'
      ? html`<input type="checkbox" class="switch" ${names} ${param.read() === true && 'checked'}>`
      : html`<div class="setting-range">
          <input type="range" ${names} min="${item.min}" max="${item.max}" step="${item.step ?? 1}" title="${hint}">
          <output id="${id}-value" for="${id}"></output>
        </div>`
  const row = elementOf(html`
    <div class="setting-row">
      <label for="${id}">${label}${LIMITS_NOT_IN_EFFECT.has(item.key) && notInEffectTag()}</label>
      ${control}
      ${hint && html`<p class="settings-note">${hint}</p>`}
    </div>`)
  const input = row.querySelector('input')!
  const tag = row.querySelector('output')
  if (tag) bindRange(param, input, tag)
  else input.addEventListener('change', () => withPanelWrite(() => param.write(input.checked)))
  return row
}

const heading = (group: Parameters<typeof groupTitle>[0]) =>
  elementOf(html`<h2 class="settings-heading">${groupTitle(group)}</h2>`)

const withTierLabel = (key: LabelKey) => t(key, formatContextTierLabel(getEditingContextTierId()))

function renderSections() {
  const tierNote = elementOf(html`<p class="settings-note">${withTierLabel('limits_tier_note')}</p>`)
  markChoice($('encoding-params-tiers'), 'tier', getEditingContextTierId())
  $('encoding-params-root').replaceChildren(
    ...MODEL_RUNTIME_SCHEMA.flatMap((group) => [
      heading(group),
      tierNote,
      ...group.items.map(runtimeParam).map(paramRow),
    ]),
    ...AGENT_LIMITS_SCHEMA.flatMap((group) => [heading(group), ...group.items.map(limitParam).map(paramRow)]),
  )
}

export function renderEncodingParamsPanel() {
  const tiers = contextTierOptions().map(
    ({ key, label, title }) => html`<button type="button" data-tier="${key}" title="${title}">${label}</button>`,
  )
  setHtml($('encoding-params-tiers'), tiers)
  renderSections()
}

function changeTier(change: () => void, hint: LabelKey) {
  withPanelWrite(change)
  renderSections()
  flashHint($('encoding-params-hint'), withTierLabel(hint), { ms: HINT_MS })
}

function resetEditedTier() {
  resetModelRuntimeValues(EDITING)
  resetAgentLimits(EDITING)
}

function followOutsideChange() {
  if (!panelWriteInFlight && isHelpTabShown('encoding-params')) renderSections()
}

export function initEncodingParamsUI() {
  onDataClick($('encoding-params-tiers'), 'tier', (tier) =>
    changeTier(() => setEditingContextTierId(tier), 'limits_editing'),
  )
  $('encoding-params-reset').addEventListener('click', () => changeTier(resetEditedTier, 'limits_was_reset'))
  onPageEvent('zolvar:agent-limits-change', followOutsideChange)
  onPageEvent('zolvar:model-runtime-change', followOutsideChange)
}
