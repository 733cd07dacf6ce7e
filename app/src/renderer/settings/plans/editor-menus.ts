// The plan editor's menus of skill, model and workspace. A list that comes late never replaces what the user has chosen.

import type { PlanRecord } from '../../../agent/plans/plan-record.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { listSelectableModelRoutes } from '../../models/model-lookups.ts'
import {
  groupSessionsByWorkspace,
  historyWorkspaceKey,
  historyWorkspaceLabel,
} from '../../sessions/list/history-folders.ts'
import { setStatusLine } from '../../ui/controls.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { ensureSelectMenu, type SelectMenuOption } from '../../ui/select-menu.ts'
import { isEnabled, loadSkills } from '../skill-list/skills-state.ts'

const WORKSPACE_PICK_KEY = '__pick'
const MODEL_KEEP_KEY = '__keep'
const PAST_CHATS = 100

interface ModelOption extends SelectMenuOption {
  route: string
  model: string
}

/** Empty: that of the plan's chat, or the one that is open when it runs. The menu's own value may be its action. */
let workspace = ''
let pastWorkspaces: string[] = []
let isOfChat = false

const skillMenu = () => ensureSelectMenu('automation-skill', { placeholder: t('automation_no_skill') })!
const modelMenu = () => ensureSelectMenu<ModelOption>('automation-model')!
const workspaceMenu = () => ensureSelectMenu('automation-workspace', { onPick: pickWorkspace })!

/** A skill that is no longer enabled leaves the plan at its next save. */
async function populateSkillMenu(skillId: string) {
  const none = { key: '', label: t('automation_no_skill') }
  skillMenu().setOptions([none])
  skillMenu().setValue(skillId)
  const skills = (await loadSkills()).filter(isEnabled).map(({ id, name }) => ({ key: id, label: name || id }))
  skillMenu().setOptions([none, ...skills])
  if (!skillMenu().getItem()) skillMenu().setValue('')
}

/** A model that is no longer offered survives the edit, and shows as such. So does one that Auto has picked in a chat. */
function populateModelMenu(route: string, model: string) {
  const options: ModelOption[] = [
    { key: '', label: t('automation_default_model'), route: '', model: '' },
    ...listSelectableModelRoutes(),
  ]
  const listed = options.find((option) => (route ? option.route === route : option.model === model))
  const binding = route ? t('automation_kept_route', route) : t('automation_kept_model', model)
  const label = route.startsWith('auto-') ? `Auto · ${model}` : t('automation_kept', binding)
  const kept = { key: MODEL_KEEP_KEY, label, route, model }
  modelMenu().setOptions(listed ? options : [...options, kept])
  modelMenu().setValue((listed ?? kept).key)
}

function showWorkspaces() {
  // Of two spellings of one folder the later stays, so the plan's own is always there.
  const paths = new Map([...pastWorkspaces, workspace].filter(Boolean).map((path) => [historyWorkspaceKey(path), path]))
  const optionOf = (path: string) => {
    const name = historyWorkspaceLabel(path)
    return { key: path, title: path, label: name === path ? path : `${name} · ${path}` }
  }
  workspaceMenu().setOptions([
    { key: '', label: t(isOfChat ? 'automation_follow_chat' : 'automation_follow_workspace') },
    ...paths.values().map(optionOf),
    { key: WORKSPACE_PICK_KEY, label: t('automation_pick_folder') },
  ])
  workspaceMenu().setValue(workspace)
}

async function pickWorkspace(key: string) {
  try {
    workspace = key === WORKSPACE_PICK_KEY ? (await bridge.pickFolder?.()) || workspace : key
  } catch (error) {
    setStatusLine($('automation-editor-hint'), t('automation_pick_failed', messageOf(error)), false)
  }
  showWorkspaces()
}

async function populateWorkspaceMenu(plan?: PlanRecord) {
  workspace = plan?.workspace ?? ''
  isOfChat = plan?.deliver.isChat === true
  showWorkspaces()
  const sessions = await gatewayCall('memory.sessions_list', { limit: PAST_CHATS, archived: false })
  pastWorkspaces = groupSessionsByWorkspace(sessions).map((folder) => folder.path)
  showWorkspaces()
}

export function populateEditorMenus(plan?: PlanRecord) {
  populateModelMenu(plan?.modelRoute ?? '', plan?.model ?? '')
  // Without its list a menu still holds what the plan has.
  populateSkillMenu(plan?.skillIds[0] ?? '').catch(console.warn)
  populateWorkspaceMenu(plan).catch(console.warn)
}

export function readEditorMenus(plan?: PlanRecord) {
  const skillId = skillMenu().getValue()
  const { route: modelRoute = '', model = '' } = modelMenu().getItem() ?? {}
  const skillIds = plan && plan.skillIds[0] === skillId ? plan.skillIds : [skillId] // the menu shows only the first
  return [{ skillIds }, { modelRoute, model }, { workspace }]
}

export function closeEditorMenus() {
  for (const menu of [skillMenu(), modelMenu(), workspaceMenu()]) menu.close()
}
