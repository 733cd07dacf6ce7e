// The schedule of the plan editor. Controls and rule text are two views of it, and a save takes the one touched last.

import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { HOUR_MS } from '../../../foundation/base/durations.ts'
import { markChoice, onDataClick } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { ensureSelectMenu } from '../../ui/select-menu.ts'
import {
  automationScheduleFromPlan,
  buildAutomationRrule,
  changeRule,
  clampInterval,
  INTERVAL_UNIT_OPTIONS,
  intervalUnitMeta,
  PERIODIC_UNITS,
  type Schedule,
  toLocalDateInputValue,
  toLocalDatetimeInputValue,
  WEEK_DAYS,
} from './schedule-form.ts'

let tab = 'periodic'
/** As it was opened, until the user touches it: the controls may show it only roughly. */
let untouched: Schedule | null = null
/** What the controls alone make of the rule. */
let shown = ''
let isRuleTyped = false
let isStartChanged = false

export const input = (name: string) => $<HTMLInputElement>(`automation-${name}`)
const menu = (name: string) => ensureSelectMenu(`automation-${name}`, { onPick: onMenuPick })!

const scheduleOfControls = () =>
  buildAutomationRrule({
    tab,
    unit: menu('unit').getValue(),
    weekday: menu('weekday').getValue(),
    time: input('time').value,
    intervalUnit: menu('interval-unit').getValue(),
    intervalValue: input('interval').value,
    runCount: input('run-count').value,
    onceAtInput: input('once').value,
    untilDate: input('until').value,
  })

/** A hidden panel is disabled too, so that its values can't hold up a save. */
function showTab(wanted: string) {
  tab = wanted
  markChoice($('automation-schedule-tabs'), 'schedule', tab)
  for (const panel of $('automation-editor-form').querySelectorAll<HTMLFieldSetElement>('[data-schedule-panel]'))
    panel.disabled = panel.hidden = !panel.dataset.schedulePanel?.split(' ').includes(tab)
}

function followMenus() {
  $('automation-weekday-field').hidden = menu('unit').getValue() !== 'week'
  const { key, min, max } = intervalUnitMeta(menu('interval-unit').getValue())
  Object.assign(input('interval'), { min, max, value: clampInterval(key, input('interval').value) })
}

/** Another kind of schedule or another day is chosen as it is shown; a number or a time changes only itself. */
function markScheduleChanged(isChosen: boolean) {
  const { rrule } = scheduleOfControls()
  input('rrule').value = isChosen ? rrule : changeRule(input('rrule').value, shown, rrule)
  shown = rrule
  untouched = null
  isRuleTyped = false
}

function onMenuPick() {
  followMenus()
  markScheduleChanged(true)
}

function fillMenu<Key extends string>(
  name: string,
  keys: readonly Key[],
  labelOf: (key: Key) => string,
  value: string,
) {
  menu(name).setOptions(keys.map((key) => ({ key, label: labelOf(key) })))
  menu(name).setValue(value)
}

export function applyAutomationScheduleToForm(plan?: PlanRecord) {
  const form = automationScheduleFromPlan(plan)
  const intervalUnits = INTERVAL_UNIT_OPTIONS.map(({ key }) => key)
  fillMenu('unit', PERIODIC_UNITS, (key) => t(`automation_every_${key}`), form.unit)
  fillMenu('weekday', WEEK_DAYS, (key) => t(`automation_day_${key}`), form.weekday)
  fillMenu('interval-unit', intervalUnits, (key) => t(`automation_unit_${key}`), form.intervalUnit)
  input('time').value = form.time
  input('interval').value = form.intervalValue
  input('run-count').value = form.runCount
  input('once').value = form.onceAtInput
  input('until').value = form.untilDate
  input('start').value = toLocalDateInputValue(plan?.dtstart ?? '')
  input('rrule').value = plan?.rrule ?? ''
  followMenus()
  showTab(form.tab)
  shown = scheduleOfControls().rrule
  untouched = plan ? { rrule: plan.rrule, onceAt: plan.onceAt, trigger: plan.trigger } : null
  isRuleTyped = isStartChanged = false
}

export function resolveScheduleFromForm(): Schedule & { dtstart?: string } {
  const startDate = isStartChanged && input('start').value
  const start = startDate ? { dtstart: new Date(`${startDate}T00:00`).toISOString() } : {}
  const rrule = input('rrule').value.trim()
  if (isRuleTyped && rrule) return { rrule, onceAt: '', trigger: 'schedule', ...start }
  return { ...(untouched ?? { ...scheduleOfControls(), ...(rrule && { rrule }) }), ...start }
}

export function bindAutomationScheduleInputs() {
  onDataClick($('automation-schedule-tabs'), 'schedule', (wanted) => {
    showTab(wanted)
    if (wanted === 'once') input('once').value ||= toLocalDatetimeInputValue(Date.now() + HOUR_MS)
    markScheduleChanged(true)
    // The choice can be the last thing above the bottom edge, and its fields must not stay unseen.
    document.querySelector('[data-schedule-panel]:enabled')!.scrollIntoView({ block: 'nearest' })
  })
  for (const name of ['time', 'interval', 'once'])
    input(name).addEventListener('input', () => markScheduleChanged(false))
  input('interval').addEventListener('change', followMenus) // the number that is stored
  const bindLimit = (name: string, excluded: string) =>
    input(name).addEventListener('input', () => {
      if (input(name).value) input(excluded).value = ''
      markScheduleChanged(false)
    })
  bindLimit('run-count', 'until')
  bindLimit('until', 'run-count')
  input('start').addEventListener('input', () => {
    isStartChanged = true
  })
  input('rrule').addEventListener('input', () => {
    untouched = null
    isRuleTyped = true
  })
}
