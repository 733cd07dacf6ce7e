// The pages of the settings, in the order of the navigation.

import { refreshAliveStatus } from '../panes/alive/readings.ts'
import { initAliveSettingsPage, onAliveLogShown, onAlivePageShown } from './alive/alive-pages.ts'
import { initChannelsSettings, loadChannels } from './channels/channels-page.ts'
import { initKnowledgePage, onKnowledgePageShown } from './knowledge/knowledge-page.ts'
import { initMcpTab, showMcpListView } from './mcp/mcp-tab.ts'
import { initModelPages, renderModelLists } from './models/model-pages.ts'
import {
  initPermissionsPage,
  initSandboxModeControls,
  loadPermissionsUI,
  onPermissionsPageShown,
} from './permissions/permissions.ts'
import { initPetPage, onPetSettingsTabShown } from './pet/pet-page.ts'
import { initAutomationUI, refreshAutomationList } from './plans/plans-tab.ts'
import { bindArchivedSessionsSettings, loadArchivedSessionsSettings } from './sessions/archived-sessions.ts'
import type { SettingsPage } from './settings-shell.ts'
import { bindSharedMemoryPage, loadSharedMemoryStatus } from './shared-memory/shared-memory-page.ts'
import { initShortcutsPage, renderShortcutsSettingsPage } from './shortcuts/shortcuts-page.ts'
import { initSkillsTab, onSkillsTabShown } from './skill-list/skills-tab.ts'
import { initThemePage, renderThemePage } from './theme/theme-page.ts'
import { initWorktreesSettings, onWorktreesSettingsTabShown } from './worktrees/worktrees-page.ts'

/**
 * Builds the table of settings pages, each with its group, its label key and, where it has them,
 * the functions for its setup and its showing. The functions are handed over uncalled, so building
 * the table sets up no page. Fragments such as this one hold what related entries share, and each
 * entry adds its own fields after the spread. Entries with the same `page` are told apart by
 * `modelTab` or `skillsTab`. `as const` keeps the exact strings as types instead of widening them
 * to `string`.
 */
const models = { group: 'settings_group_models', page: 'settings', onShown: renderModelLists } as const
/**
 * Shared by the entries that are tabs of the skills page. Shared memory stands in the same group
 * but is a page of its own, so it writes the group out instead of spreading this.
 */
const extensions = { group: 'settings_extensions', page: 'skills' } as const
/**
 * Holds the requirement as well as the group, so all the pages spread from it depend on the same
 * thing. The page differs and is left to the entries.
 */
const mimicry = { group: 'settings_mimicry', needs: 'aliveStatus' } as const
/**
 * Named like the field, so that the entries can use the shorthand `group`.
 */
const group = 'settings_group_basics'

/**
 * Where several entries share one setup, only the first carries `init`, as with `initModelPages`
 * for the three model tabs; their `onShown` comes with the fragment. The permissions and sandbox
 * pages each have their own setup, yet showing either reads the same record and repaints the
 * controls of both. Some names in `needs`, such as `petGetSettings`, are bridge methods that the
 * page calls without a check of its own, so keep them in step with the page's code.
 */
export const SETTINGS_PAGES: SettingsPage[] = [
  { ...models, modelTab: 'defined', label: 'model_defined', init: initModelPages },
  { ...models, modelTab: 'embedding', label: 'model_embedding' },
  { ...models, modelTab: 'builtin', label: 'model_builtin' },
  { group, page: 'theme', label: 'settings_theme', init: initThemePage, onShown: renderThemePage },
  {
    group,
    page: 'worktrees',
    label: 'settings_worktrees',
    needs: 'worktreeListManaged',
    init: initWorktreesSettings,
    onShown: onWorktreesSettingsTabShown,
  },
  { group, page: 'perms', label: 'settings_perms', init: initPermissionsPage, onShown: onPermissionsPageShown },
  { group, page: 'sandbox', label: 'settings_sandbox', init: initSandboxModeControls, onShown: loadPermissionsUI },
  {
    group,
    page: 'agent-knowledge',
    label: 'settings_agent_knowledge',
    needs: 'agentKnowledgeSettingsGet',
    init: initKnowledgePage,
    onShown: onKnowledgePageShown,
  },
  {
    group,
    page: 'sessions',
    label: 'settings_sessions',
    init: bindArchivedSessionsSettings,
    onShown: loadArchivedSessionsSettings,
  },
  {
    group,
    page: 'channels',
    label: 'settings_channels',
    needs: 'channelsList',
    init: initChannelsSettings,
    onShown: loadChannels,
  },
  {
    group,
    page: 'shortcuts',
    label: 'settings_shortcuts',
    init: initShortcutsPage,
    onShown: renderShortcutsSettingsPage,
  },
  {
    ...extensions,
    skillsTab: 'mcp',
    label: 'settings_mcp',
    needs: 'listMcpServers',
    init: initMcpTab,
    onShown: showMcpListView,
  },
  {
    ...extensions,
    skillsTab: 'list',
    label: 'settings_skills_list',
    needs: 'scanSkills',
    init: initSkillsTab,
    onShown: onSkillsTabShown,
  },
  {
    ...extensions,
    skillsTab: 'automation',
    label: 'automation_title',
    needs: 'plansList',
    init: initAutomationUI,
    onShown: refreshAutomationList,
  },
  {
    group: 'settings_extensions',
    page: 'shared-memory',
    label: 'settings_shared_memory',
    init: bindSharedMemoryPage,
    onShown: loadSharedMemoryStatus,
  },
  { ...mimicry, page: 'alive', label: 'settings_alive', init: initAliveSettingsPage, onShown: onAlivePageShown },
  { ...mimicry, page: 'alive-setup', label: 'settings_alive_setup', onShown: refreshAliveStatus },
  { ...mimicry, page: 'alive-log', label: 'settings_alive_log', onShown: onAliveLogShown },
  {
    group: 'settings_pets',
    page: 'pet-moku',
    label: 'settings_pet_moku',
    needs: 'petGetSettings',
    init: initPetPage,
    onShown: onPetSettingsTabShown,
  },
]
