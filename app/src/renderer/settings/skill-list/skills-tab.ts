// The tab of skills, and the way between its two views.
import { bridge } from '../../core/bridge.ts'
import { $ } from '../../ui/dom.ts'
import { initSkillCatalogUI, loadSkillCatalogUI } from './market-view.ts'
import { initSkillDialogs } from './skill-dialogs.ts'
import { initSkillsGrid, refreshSkillsCatalog } from './skills-grid.ts'

/**
 * Shows either the installed skills or the catalog and loads whichever is in view. The `hidden`
 * flag of the list view is the only record of the choice, so coming back to the tab reloads the
 * view that was left open.
 */
export const onSkillsTabShown = () => ($('skill-list-view').hidden ? loadSkillCatalogUI() : refreshSkillsCatalog())

/**
 * The flags are set first because `onSkillsTabShown` reads them to choose what to load.
 */
function showView(view: 'list' | 'catalog') {
  $('skill-list-view').hidden = view !== 'list'
  $('skill-catalog-view').hidden = view !== 'catalog'
  $(view === 'list' ? 'skill-catalog-open-btn' : 'skill-catalog-back').focus()
  return onSkillsTabShown()
}

export function initSkillsTab() {
  initSkillsGrid()
  initSkillDialogs()
  initSkillCatalogUI()
  $('skill-create-btn').hidden = !bridge.createSkill
  $('skill-catalog-open-btn').hidden = !bridge.skillCatalogList
  $('skill-catalog-open-btn').addEventListener('click', () => showView('catalog'))
  $('skill-catalog-back').addEventListener('click', () => showView('list'))
}
