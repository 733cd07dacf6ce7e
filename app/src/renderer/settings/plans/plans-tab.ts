// The grid of the user's plans: finding one, switching it, running or stopping it, deleting it, opening it.
import type { ListedPlan } from '../../../bridge/channels/plans.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import { bridge } from '../../core/bridge.ts'
import { getPlanLiveRun, initPlanRuns, stopPlanRun, syncPlanRunningFromList } from '../../turn/plan-runs.ts'
import { onDataClick, setStatusLine } from '../../ui/controls.ts'
import { confirmDialog } from '../../ui/dialogs.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'
import {
  bindGrid,
  type GridCategory,
  type GridState,
  inGridCategory,
  renderGrid,
  renderGridCategoryTabs,
  showGridNote,
  type Tile,
} from '../skills/grid.ts'
import { initPlanEditor, openAutomationEditor } from './plan-editor.ts'
import {
  AUTOMATION_TAXONOMY,
  automationPlanDesc,
  automationPlanHint,
  planRunHintText,
  resolveAutomationCategory,
  searchTextOf,
} from './plan-texts.ts'

const LIST_TIMEOUT_MS = 15_000

/**
 * Shared with the grid helpers: renderAutomationGrid reads the query from here and passes the same
 * object on for the category and the page.
 */
const grid: GridState = { prefix: 'automation', query: '', category: 'all', pageIndex: 0 }
/** Null before the first list has come. */
let plans: ListedPlan[] | null = null
/**
 * The number of the latest list request. An answer that carries an older number is dropped.
 */
let fetchSeq = 0
/** Started here. One that waits for its conversation is not yet announced, and a second start of it would be told as failed. */
const started = new Set<string>()

/**
 * Gives undefined before the first list, and for an id that the latest list no longer holds.
 */
const findPlan = (id?: string) => plans?.find((plan) => plan.id === id)

const categories = (): GridCategory<ListedPlan>[] =>
  AUTOMATION_TAXONOMY.map((id) => ({
    id,
    label: t(`automation_kind_${id}`),
    matches: (plan) => resolveAutomationCategory(plan) === id,
  }))

const setAutomationHint = (label: LabelKey) => setStatusLine($('automation-hint'), t(label))
const showFailure = (label: LabelKey, error: unknown) =>
  setStatusLine($('automation-hint'), t(label, messageOf(error)), false)
const warnOfNoRun = () => setStatusLine($('automation-hint'), t('automation_never_runs'), false)

/**
 * The run button is left without a label here. updateAutomationRunningTiles fills it, and replaces
 * the hint, once the tile is in the page.
 */
function tileOf(plan: ListedPlan): Tile {
  const { id, name, enabled } = plan
  return {
    id,
    title: name,
    description: automationPlanDesc(plan),
    hint: t('automation_edit_tip'),
    footer: html`
      <label class="check-row"><input type="checkbox" class="switch" data-switch="${id}" data-focus="switch:${id}" ${enabled && 'checked'}>${t(enabled ? 'grid_enabled' : 'grid_enable')}</label>
      <button type="button" class="btn btn-small" data-run="${id}" data-focus="run:${id}"></button>
      <button type="button" class="btn btn-small" data-delete="${id}" title="${t('automation_delete')}">${t('automation_delete')}</button>`,
    state: enabled ? 'enabled' : undefined,
    opens: true,
  }
}

/** In place: it follows every event of a run. */
function updateAutomationRunningTiles() {
  // The tiles in the page are matched to plans by id, and one whose plan has left the list is
  // skipped.
  for (const tile of $('automation-grid').querySelectorAll<HTMLElement>('.grid-tile')) {
    const plan = findPlan(tile.dataset.id)
    if (!plan) continue
    const run = getPlanLiveRun(plan.id)
    // The action completes the keys of both label and tip, such as `automation_stop` and
    // `automation_stop_tip`. While a run is stopping, the button is disabled, so that a second
    // stop can't be sent from it.
    const action = run ? (run.stopping ? 'stopping' : 'stop') : 'run'
    const button = tile.querySelector<HTMLButtonElement>('[data-run]')!
    tile.classList.toggle('is-running', run !== undefined)
    const hint = tile.querySelector<HTMLElement>('.grid-tile-hint')!
    hint.title = run ? planRunHintText(run) : automationPlanHint(plan)
    setTextIfChanged(hint, hint.title)
    setTextIfChanged(button, t(`automation_${action}`))
    Object.assign(button, { title: t(`automation_${action}_tip`), disabled: action === 'stopping' })
  }
}

/**
 * Drawn from the list in memory, without a request. The tabs come before the early returns, so
 * they are up to date even when only a note is shown.
 */
function renderAutomationGrid() {
  if (!plans) return
  renderGridCategoryTabs(grid, categories(), plans)
  if (!plans.length) return showGridNote(grid, t('automation_none'))
  const query = grid.query.trim().toLowerCase()
  // An empty query keeps every plan of the category, as each text includes the empty string.
  // Enabled plans come first (1 - 0 puts `b` ahead), then names in order. The sort works on the
  // filtered copy and leaves `plans` as listed.
  const shown = inGridCategory(grid, categories(), plans)
    .filter((plan) => searchTextOf(plan).includes(query))
    .sort((a, b) => Number(b.enabled) - Number(a.enabled) || a.name.localeCompare(b.name, 'zh-CN'))
  if (!shown.length) return showGridNote(grid, t(query ? 'automation_no_match' : 'automation_none_here'))
  renderGrid(grid, shown, tileOf)
  // Must follow renderGrid, since it looks up the new tiles and gives their run buttons a label.
  updateAutomationRunningTiles()
}

/** False when it has failed, or a newer one has begun. */
export async function refreshAutomationList(): Promise<boolean> {
  // If a second call begins while the first waits, `fetchSeq` is 2 and the first holds 1. Its
  // answer or its error then changes nothing, and it returns false.
  const seq = ++fetchSeq
  // Only before the first list: a later refresh leaves the tiles in place while it waits.
  if (!plans) showGridNote(grid, t('grid_loading'))
  try {
    const listed = await withTimeout(bridge.plansList!(), LIST_TIMEOUT_MS, { message: t('automation_timeout') })
    if (seq !== fetchSeq) return false
    plans = listed
    // Comes before the drawing, which asks getPlanLiveRun for the state of each tile.
    syncPlanRunningFromList(listed)
    renderAutomationGrid()
    return true
  } catch (error) {
    if (seq !== fetchSeq) return false
    // No longer null, so drawing again is possible, and findPlan finds nothing to act on until a
    // load succeeds.
    plans = []
    showGridNote(grid, t('grid_load_failed', messageOf(error)), { failed: true })
    return false
  }
}

/** A save takes the whole plan, and the agent may have changed it since it was listed. */
async function switchPlan({ id }: ListedPlan, enabled: boolean) {
  try {
    const plan = (await bridge.plansList!()).find((listed) => listed.id === id)
    // If the plan has gone meanwhile, nothing is saved, and the refresh below takes its tile away.
    const saved = plan && (await bridge.plansSave!({ ...plan, enabled }))
    setAutomationHint('automation_intro') // what it said of the plan may no longer hold
    if (saved?.neverRuns) warnOfNoRun()
  } catch (error) {
    showFailure('automation_enable_failed', error)
  }
  // Runs after a failed save too, so that the switch is drawn from the stored plan and not from
  // the click.
  await refreshAutomationList()
}

async function runPlan({ id, name, onceAt }: ListedPlan) {
  if (started.has(id)) return refreshAutomationList() // which shows how to stop it
  started.add(id)
  setAutomationHint('automation_executing')
  // A rejected call becomes a result of the same shape. The id therefore leaves `started` in
  // either case, and the error reaches the last branch below.
  const result = await bridge.plansRunNow!(id).catch((error) => ({ ok: false, aborted: false, cutOff: false, error }))
  started.delete(id)
  // Stopped and cut off are asked before `ok`, so they win over it. For a success, an `onceAt`
  // still ahead means the plan ran early; an empty one parses to NaN, which is never greater, and
  // gives the plain text.
  if (result.aborted) setAutomationHint('automation_stopped')
  else if (result.cutOff) setStatusLine($('automation-hint'), t('automation_notice_failed', name), false)
  else if (result.ok) setAutomationHint(Date.parse(onceAt) > Date.now() ? 'automation_done_early' : 'automation_done')
  else showFailure('automation_failed', result.error)
}

async function stopPlan({ id }: ListedPlan) {
  setAutomationHint('automation_stopping_hint')
  try {
    await stopPlanRun(id)
    // The call can return while the run is still live. Then the line says only that the stop was
    // sent.
    if (getPlanLiveRun(id)) setAutomationHint('automation_stop_sent')
  } catch (error) {
    showFailure('automation_stop_failed', error)
  }
}

async function deletePlan({ id, name }: ListedPlan) {
  if (!(await confirmDialog(t('automation_delete_question', name)))) return
  // A failure is shown and goes no further, so the list is fetched again either way.
  await bridge.plansDelete?.(id).catch((error) => showFailure('grid_delete_failed', error))
  await refreshAutomationList()
  $('automation-add').focus() // its tile is gone
}

export function initAutomationUI() {
  const tiles = $('automation-grid')
  // Turns an action on a plan into a handler of an id. The plan is looked up at the moment of the
  // click, in the latest list, and an unknown id does nothing.
  const withPlan = (action: (plan: ListedPlan) => unknown) => (id?: string) => {
    const plan = findPlan(id)
    if (plan) action(plan)
  }
  bindGrid(grid, { render: renderAutomationGrid })
  $('automation-add').addEventListener('click', () => openAutomationEditor())
  // The agent may have changed the plan since it was listed.
  onDataClick(tiles, 'open', async (id) => (await refreshAutomationList()) && withPlan(openAutomationEditor)(id))
  // One button both starts and stops. The live run decides at the click, not the label that was
  // drawn.
  onDataClick(
    tiles,
    'run',
    withPlan((plan) => (getPlanLiveRun(plan.id) ? stopPlan(plan) : runPlan(plan))),
  )
  onDataClick(tiles, 'delete', withPlan(deletePlan))
  // Change events bubble, so one listener serves the switches of all tiles, including those drawn
  // later. `checked` already holds the new state.
  tiles.addEventListener('change', ({ target }) => {
    const { checked, dataset } = target as HTMLInputElement
    withPlan((plan) => switchPlan(plan, checked))(dataset.switch)
  })
  initPlanEditor((neverRuns) => {
    if (neverRuns) warnOfNoRun()
    else setAutomationHint('automation_saved')
    void refreshAutomationList()
  })
  // A change during a run only touches the tiles in place, while `onRan` fetches the list anew.
  initPlanRuns({ onChange: updateAutomationRunningTiles, onRan: refreshAutomationList })
}
