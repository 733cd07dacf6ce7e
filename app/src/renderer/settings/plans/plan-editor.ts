// The form in which a plan is made or changed. A save keeps whatever of the plan the form does not show.

import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import type { PlanPatch } from '../../../bridge/channels/plans.ts'
import { MINUTE_MS } from '../../../foundation/base/durations.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { setSettingsLayerCloser } from '../settings-shell.ts'
import { closeEditorMenus, populateEditorMenus, readEditorMenus } from './editor-menus.ts'
import {
  applyAutomationScheduleToForm,
  bindAutomationScheduleInputs,
  input,
  resolveScheduleFromForm,
} from './schedule-controls.ts'

/** None for a new plan. */
let editing: PlanRecord | undefined
/** The parts of the form before the user has touched it. */
let opened: string[] = []

/** The steps that were made from the words of a plan with a time: its runs follow them. A goal shows its own elsewhere. */
const stepsOf = (plan?: PlanRecord) => (plan && plan.trigger !== 'goal' ? plan.todos : [])

/** With its steps: whoever writes another address here would else leave the old one in them, unseen. */
function promptTextOf(plan?: PlanRecord) {
  const steps = stepsOf(plan).map((step, at) => `${at + 1}. ${step}`)
  return [plan?.prompt ?? '', steps.join('\n')].filter(Boolean).join('\n\n')
}

const checksTextOf = (plan?: PlanRecord) => plan?.goal.checks.map(({ command }) => command).join('\n') ?? ''

function setAutomationEditorLayer(isEditing: boolean) {
  $('automation-list-layer').hidden = isEditing
  $('automation-editor-layer').hidden = !isEditing
  setSettingsLayerCloser(isEditing ? closeAutomationEditor : undefined)
}

function closeAutomationEditor() {
  closeEditorMenus()
  setAutomationEditorLayer(false)
  $('automation-add').focus()
}

export function openAutomationEditor(plan?: PlanRecord) {
  editing = plan
  $('automation-editor-title').textContent = t(plan ? 'automation_edit' : 'automation_new')
  input('name').value = plan?.name ?? ''
  input('prompt').value = promptTextOf(plan)
  input('enabled').checked = plan?.enabled ?? true
  input('objective').value = plan?.goal.objective ?? ''
  input('checks').value = checksTextOf(plan)
  input('cwd').value = plan?.goal.cwd ?? ''
  input('max-attempts').value = String(plan?.budget.maxAttempts || '')
  input('max-minutes').value = String(Math.round((plan?.budget.maxWallMs ?? 0) / MINUTE_MS) || '')
  applyAutomationScheduleToForm(plan)
  populateEditorMenus(plan)
  opened = partsOfForm().map((part) => JSON.stringify(part))
  setStatusLine($('automation-editor-hint'))
  setAutomationEditorLayer(true)
  $('automation-editor-title').scrollIntoView({ block: 'end' })
  input('name').focus()
}

function readGoal() {
  const lines = input('checks').value
  // A command of several lines stays one as long as the text is not touched.
  const checks = editing && lines === checksTextOf(editing) ? editing.goal.checks : lines.split('\n')
  return {
    goal: { ...editing?.goal, objective: input('objective').value, checks, cwd: input('cwd').value },
    budget: {
      maxAttempts: Number(input('max-attempts').value),
      maxWallMs: Number(input('max-minutes').value) * MINUTE_MS,
    },
  }
}

/** In parts, each of which is taken as a whole. */
function partsOfForm(): PlanPatch[] {
  const schedule = resolveScheduleFromForm()
  return [
    { name: input('name').value },
    { prompt: input('prompt').value, ...(stepsOf(editing).length && { todos: [] }) },
    { enabled: input('enabled').checked },
    schedule,
    schedule.trigger === 'goal' ? readGoal() : { goal: undefined, budget: undefined },
    ...readEditorMenus(editing),
  ]
}

/** Whatever the user has not changed is as it is now: the agent or another window may have changed it meanwhile. */
async function collectAutomationForm(): Promise<PlanPatch> {
  const present = editing && (await bridge.plansList!()).find(({ id }) => id === editing?.id)
  if (!present) return Object.assign({ ...editing }, ...partsOfForm())
  const changed = partsOfForm().filter((part, at) => JSON.stringify(part) !== opened[at])
  return Object.assign({ ...present }, ...changed)
}

export function initPlanEditor(onSaved: (neverRuns: boolean) => void) {
  const save = $<HTMLButtonElement>('automation-save')
  bindAutomationScheduleInputs()
  $('automation-editor-form').addEventListener('submit', async (event) => {
    event.preventDefault()
    save.disabled = true // a second press would make a second plan
    try {
      const { neverRuns } = await bridge.plansSave!(await collectAutomationForm())
      closeAutomationEditor()
      onSaved(neverRuns)
    } catch (error) {
      setStatusLine($('automation-editor-hint'), t('automation_save_failed', messageOf(error)), false)
    } finally {
      save.disabled = false
    }
  })
}
