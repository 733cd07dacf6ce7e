// The grid of the skills on this machine: finding one, switching it, deleting it.

import type { ListedSkill } from '../../../bridge/channels/skills.ts'
import { DAY_MS } from '../../../foundation/base/durations.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { SKILL_DOMAINS } from '../../../services/skills/taxonomy.ts'
import type { SkillChange } from '../../../services/skills/user-skills.ts'
import { bridge } from '../../core/bridge.ts'
import { onDataClick } from '../../ui/controls.ts'
import { alertDialog, confirmDialog } from '../../ui/dialogs.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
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
import { openSkillDetail } from './skill-dialogs.ts'
import { hideSkill, isEnabled, loadSkills, scannedSkills, setSkillEnabledFlag, visibleSkills } from './skills-state.ts'

/**
 * Draws the skills of the last scan as a paged grid of tiles and carries out the switching and
 * deleting asked for on them. `grid` holds the query, category and page; the shared grid code
 * writes to it, and `renderSkillsList` reads it at each draw. A switch is drawn again from the
 * lists in memory, while a deletion or a change reported over the bridge leads to a new scan.
 * `initSkillsGrid` has to run before tiles are drawn, since binding the grid creates the page
 * buttons that a draw updates.
 */
const grid: GridState = { prefix: 'skills', query: '', category: 'all', pageIndex: 0 }

/**
 * `all` is no entry here: `inGridCategory` finds no match for an unlisted id and then gives back
 * every item.
 */
const categories = (): GridCategory<ListedSkill>[] =>
  SKILL_DOMAINS.map(({ id }) => ({ id, label: t(`skill_domain_${id}`), matches: ({ domain }) => domain === id }))

/** By its folder: two skills may have one id. */
const skillAt = (folder?: string) => scannedSkills?.find(({ dir }) => dir === folder)

/**
 * Days are counted in whole spans since the last use, not by the calendar: 20 hours ago gives 0,
 * today, and 30 hours ago gives 1, yesterday. The count is added from 2 uses on. A skill without a
 * last use gives an empty text, for which `tileOf` puts the hint on opening.
 */
function formatSkillUsageHint({ lastUsedAt, useCount = 0 }: ListedSkill): string {
  if (!lastUsedAt) return ''
  const days = Math.floor((Date.now() - lastUsedAt) / DAY_MS)
  const when = days < 1 ? t('skill_today') : days === 1 ? t('skill_yesterday') : t('ago_days', days)
  return t('skill_last_used', when) + (useCount > 1 ? ` · ${t('skill_use_count', useCount)}` : '')
}

/**
 * The tile and its controls carry the folder, not the skill's id, because `skillAt` must find the
 * very skill that was clicked.
 */
function tileOf(skill: ListedSkill): Tile {
  const { dir, name, description, integrity, ofWorkspace } = skill
  const isOn = isEnabled(skill)
  return {
    id: dir,
    title: name,
    tag: integrity === 'changed' ? t('skill_changed') : ofWorkspace ? t('workspace') : undefined,
    description,
    hint: formatSkillUsageHint(skill) || t('skill_open_hint'),
    footer: html`
      <label class="check-row"><input type="checkbox" class="switch" data-switch="${dir}" data-focus="switch:${dir}" ${isOn && 'checked'}>${t(isOn ? 'grid_enabled' : 'grid_enable')}</label>
      <button type="button" class="btn btn-small" data-delete="${dir}" title="${t('skill_delete_tip')}">${t('skill_delete')}</button>`,
    state: isOn ? 'enabled' : undefined,
    opens: true,
  }
}

/**
 * Enabled skills come first, and the stable sort keeps the order by name within both groups. It
 * sorts the new array made by `filter`, so the scanned list keeps its own order.
 */
function renderSkillsList() {
  const all = visibleSkills()
  renderGridCategoryTabs(grid, categories(), all)
  if (!all.length) return showGridNote(grid, t('skills_none'))
  const query = grid.query.trim().toLowerCase()
  // A missing field joins as an empty text, and an empty query is part of any text, so without a
  // search nothing is filtered out.
  const searchTextOf = ({ name, description, descriptionZh, descriptionEn, category, id }: ListedSkill) =>
    [name, description, descriptionZh, descriptionEn, category, id].join(' ').toLowerCase()
  // The scan has sorted them by name.
  const shown = inGridCategory(grid, categories(), all)
    .filter((skill) => searchTextOf(skill).includes(query))
    .sort((a, b) => Number(isEnabled(b)) - Number(isEnabled(a)))
  if (shown.length) renderGrid(grid, shown, tileOf)
  else showGridNote(grid, t(query ? 'skills_no_match' : 'skills_none_here'))
}

/**
 * The scanning note shows only before the first scan; later the old tiles stay until the new
 * answer is there.
 */
export async function refreshSkillsCatalog() {
  if (!scannedSkills) showGridNote(grid, t('skills_scanning'))
  await loadSkills().then(renderSkillsList, (error) =>
    showGridNote(grid, t('skills_scan_failed', messageOf(error)), { failed: true }),
  )
}

/**
 * The browser has already flipped the checkbox. If the call fails, the map keeps its old value and
 * the redraw sets the box back.
 */
async function switchSkill({ id }: ListedSkill, on: boolean) {
  await setSkillEnabledFlag(id, on).catch((error) =>
    showAgentToast(t('skill_switch_failed'), messageOf(error), { variant: 'error' }),
  )
  renderSkillsList()
}

async function deleteSkillItem(skill: ListedSkill) {
  const question = t('skill_delete_question', skill.name) + (skill.deletable ? '' : `\n${t('skill_hide_note')}`)
  if (!(await confirmDialog(question))) return
  try {
    if (skill.deletable) await bridge.deleteSkill?.({ dir: skill.dir })
    else hideSkill(skill)
    // This list is still the one from before the deletion, hence the test on the folder. The flag
    // is kept by id, so clearing it while another folder has the same id would affect that skill
    // too.
    const isShared = scannedSkills?.some(({ id, dir }) => id === skill.id && dir !== skill.dir)
    if (!isShared) await setSkillEnabledFlag(skill.id, false)
  } catch (error) {
    await alertDialog(t('grid_delete_failed', messageOf(error)))
  }
  // Runs after a failure as well, so that the grid shows what the scan really finds.
  await refreshSkillsCatalog()
}

/** Of the dialog and of the agent's tools alike. */
async function registerCreatedSkillInUi(change: SkillChange) {
  if ('dir' in change) grid.category = 'user'
  // The refresh comes before the toasts, since `skillAt` must look for a created folder in the new
  // scan.
  await refreshSkillsCatalog()
  if ('updated' in change)
    showAgentToast(t('skill_updated'), t('skill_kept', change.updated, change.kept), { variant: 'info' })
  else if ('deleted' in change)
    showAgentToast(t('skill_deleted'), t('skill_kept', change.deleted, change.kept), { variant: 'info' })
  else if (skillAt(change.dir)) showAgentToast(t('skill_created'), t('skill_created_listed', change.name))
  else showAgentToast(t('skill_created'), t('skill_created_unlisted'))
}

export function initSkillsGrid() {
  const withSkill = (action: (skill: ListedSkill) => unknown) => (folder?: string) => {
    const skill = skillAt(folder)
    if (skill) action(skill)
  }
  bindGrid(grid, { render: renderSkillsList })
  onDataClick($('skills-grid'), 'open', withSkill(openSkillDetail))
  onDataClick($('skills-grid'), 'delete', withSkill(deleteSkillItem))
  // The listener sits on the container, as each redraw replaces the checkboxes.
  $('skills-grid').addEventListener('change', ({ target }) => {
    const { checked, dataset } = target as HTMLInputElement
    withSkill((skill) => switchSkill(skill, checked))(dataset.switch)
  })
  bridge.onSkillsChanged?.((change) => void registerCreatedSkillInUi(change))
}
