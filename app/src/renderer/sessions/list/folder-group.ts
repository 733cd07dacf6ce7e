// One folder of the session list with its rows.

import { isRemoteWorkspacePath } from '../../../foundation/workspace/target.ts'
import { placeChildren } from '../../trace/elements.ts'
import { setTextIfChanged } from '../../ui/dom.ts'
import { labelButton } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { startNewChat } from '../new-session.ts'
import { removeHistoryFolder } from '../remove-session.ts'
import type { HistoryFolder } from './history-folders.ts'
import { historyFolderLabel, PEER_HISTORY_GROUP_KEY, storeHistoryFolderChoice } from './history-folders.ts'
import type { SessionRowView } from './session-row.ts'
import { createSessionRow } from './session-row.ts'

/**
 * Builds one folder's markup once and hands back its element with two ways to change it. The
 * session list keeps this view by folder key and calls update right after creation, since the
 * name, the tooltip and the rows are empty until then. Later updates change the same element in
 * place and carry rows over by session id. A click on the heading flips the folder without a
 * redraw of the list.
 */
export type FolderGroupView = ReturnType<typeof createFolderGroup>

/**
 * The empty path is tested first, so sessions without a workspace get the dash.
 */
const iconOf = (path: string) => icon(!path ? 'dash' : isRemoteWorkspacePath(path) ? 'server' : 'folder')

export function createFolderGroup(folder: HistoryFolder) {
  const isOfPeers = folder.key === PEER_HISTORY_GROUP_KEY
  const element = elementOf(html`
    <div class="history-folder-group${isOfPeers && ' history-folder-peer'}" data-workspace-key="${encodeURIComponent(folder.key)}">
      <div class="history-folder">
        <button type="button" class="history-folder-toggle">
          <span class="history-folder-icon">${isOfPeers ? icon('peers') : iconOf(folder.path)}</span>
          <span class="history-folder-name"></span>
        </button>
        <div class="history-folder-actions">
          <button type="button" class="history-folder-remove">×</button>
          <button type="button" class="history-folder-new">+</button>
        </div>
      </div>
      <div class="history-folder-items"></div>
    </div>`)
  const part = (className: string) => element.querySelector<HTMLElement>(`.${className}`)!
  const toggle = part('history-folder-toggle')
  let rows = new Map<string, SessionRowView>()

  labelButton(part('history-folder-remove'), 'remove_folder')
  labelButton(part('history-folder-new'), 'new_chat_in_folder')
  part('history-folder-new').hidden = isOfPeers
  // Both handlers read the folder variable at the time of the click. As update reassigns it, they
  // act on the folder of the latest redraw, not the one given at creation.
  part('history-folder-remove').addEventListener('click', () => removeHistoryFolder(folder))
  part('history-folder-new').addEventListener('click', () => startNewChat(folder.path))
  toggle.addEventListener('click', toggleHistoryFolder)

  function showOpen(open: boolean) {
    element.classList.toggle('is-collapsed', !open)
    toggle.ariaExpanded = String(open)
  }

  function toggleHistoryFolder() {
    // The class is the only record of the state in this view: when it is present the folder is
    // closed, so this click opens it.
    const open = element.classList.contains('is-collapsed')
    storeHistoryFolderChoice(folder.key, open)
    showOpen(open)
  }

  function update(next: HistoryFolder, open: boolean) {
    folder = next
    const label = historyFolderLabel(folder)
    element.dataset.workspacePath = folder.path
    toggle.title = folder.path || label
    setTextIfChanged(part('history-folder-name'), label)
    showOpen(open)
    // The new map is filled from the old one before it takes its place. A session that stays keeps
    // its row and element, and one that has gone from the folder drops out with the old map.
    rows = new Map(
      folder.sessions.map((session) => {
        const row = rows.get(session.id) ?? createSessionRow(session)
        row.update(session)
        return [session.id, row]
      }),
    )
    placeChildren(
      part('history-folder-items'),
      [...rows.values()].map((row) => row.element),
    )
  }

  function markActive(sessionId: string) {
    // Rows that don't match are told so too, which clears the mark from the one active before.
    for (const [id, row] of rows) row.showState(id === sessionId)
  }

  return { element, update, markActive }
}
