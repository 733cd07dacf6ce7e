// The folders of the session list: one for each project, in an order that holds still, open or closed as the user left them.

import { fieldsOf, listOf, textOf } from '../../../foundation/base/unknown-value.ts'
import { isRemoteWorkspacePath } from '../../../foundation/workspace/target.ts'
import { baseNameOf } from '../../../foundation/workspace/workspace-candidates.ts'
import type { GatewayResult } from '../../../gateway/methods.ts'
import { readStoredJson, writeStored } from '../../core/stored-keys.ts'
import { sessionIsPeerChat } from '../../panes/bot/peer-state.ts'
import { t } from '../../ui/i18n.ts'
import { currentSessionId } from '../chat-state.ts'
import { activeViewSessionWorkspacePath } from '../session-workspace.ts'

export type ListedSession = GatewayResult<'memory.sessions_list'>[number]

export interface HistoryFolder {
  /** '' for the sessions without a workspace. */
  key: string
  path: string
  sessions: ListedSession[]
}

/** The scheme keeps it apart from every path. */
export const PEER_HISTORY_GROUP_KEY = 'peer://sessions'

const withoutTrailingSeparators = (path: string) => path.trim().replace(/[\\/]+$/, '')

export function historyWorkspaceKey(path: string) {
  const bare = withoutTrailingSeparators(path) || path.trim() // the root is a workspace too
  return isRemoteWorkspacePath(bare) ? bare : bare.replaceAll('\\', '/').toLowerCase()
}

export function historyWorkspaceLabel(path: string) {
  if (!path) return t('history_folder_unbound')
  const name = baseNameOf(path) || path
  try {
    return decodeURIComponent(name)
  } catch {
    return name // a percent sign that is no escape
  }
}

export const historyFolderLabel = ({ key, path }: HistoryFolder) =>
  key === PEER_HISTORY_GROUP_KEY ? t('history_folder_peer') : historyWorkspaceLabel(path)

export function groupSessionsByWorkspace(rows: readonly ListedSession[]): HistoryFolder[] {
  const folders = new Map<string, HistoryFolder>()
  for (const row of rows) {
    const isPeerChat = sessionIsPeerChat(row.id)
    const path = isPeerChat ? '' : (row.workspaceProjectPath || row.workspacePath || '').trim()
    const key = isPeerChat ? PEER_HISTORY_GROUP_KEY : historyWorkspaceKey(path)
    const folder = folders.get(key) ?? { key, path, sessions: [] }
    folder.sessions.push(row)
    folders.set(key, folder)
  }
  return [...folders.values()]
}

// ---- What the user made of them ----------------------------------------------------------------------------------

export interface HistoryFolderUi {
  collapsed: string[]
  expanded: string[]
  order: string[]
}

export function readHistoryFolderUi(): HistoryFolderUi {
  const { collapsed, expanded, order } = fieldsOf(readStoredJson('historyFolders'))
  const keys = (value: unknown) => listOf(value).map(textOf)
  return { collapsed: keys(collapsed), expanded: keys(expanded), order: keys(order) }
}

const storeHistoryFolderUi = (ui: HistoryFolderUi) => writeStored('historyFolders', JSON.stringify(ui))

const without = (keys: string[], key: string) => keys.filter((other) => other !== key)

/** Known folders keep their place, new ones come below them, the unbound one last. The order is stored. */
export function sortHistoryFolderGroups(folders: readonly HistoryFolder[]): HistoryFolder[] {
  const ui = readHistoryFolderUi()
  const places = [...without([...ui.order, ...folders.map(({ key }) => key)], ''), '']
  const sorted = folders.toSorted((a, b) => places.indexOf(a.key) - places.indexOf(b.key))
  storeHistoryFolderUi({ ...ui, order: sorted.map(({ key }) => key) })
  return sorted
}

export function isHistoryFolderExpanded({ key, sessions }: HistoryFolder, ui: HistoryFolderUi, isOnlyFolder: boolean) {
  if (ui.collapsed.includes(key)) return false
  if (key === PEER_HISTORY_GROUP_KEY) return true
  if (ui.expanded.includes(key) || isOnlyFolder || sessions.some(({ id }) => id === currentSessionId)) return true
  return key !== '' && key === historyWorkspaceKey(activeViewSessionWorkspacePath ?? '')
}

/** From now on the choice wins over every default. */
export function storeHistoryFolderChoice(key: string, open: boolean) {
  const { collapsed, expanded, order } = readHistoryFolderUi()
  const ui = { collapsed: without(collapsed, key), expanded: without(expanded, key), order }
  ui[open ? 'expanded' : 'collapsed'].push(key)
  storeHistoryFolderUi(ui)
}

export function forgetHistoryFolder(key: string) {
  const { collapsed, expanded, order } = readHistoryFolderUi()
  storeHistoryFolderUi({
    collapsed: without(collapsed, key),
    expanded: without(expanded, key),
    order: without(order, key),
  })
}
