// The composer's label of the workspace that the view shows.

import type { WorkspaceView } from '../../gateway/workspaces.ts'
import { emitPageEvent } from '../core/page-events.ts'
import { touchAgentsMdForWorkspace } from '../knowledge/map-upkeep.ts'
import { updateSshPanelVisibility } from '../panes/ssh/ssh-pane.ts'
import { currentSessionId } from '../sessions/chat-state.ts'
import { activeViewSessionWorkspacePath, rememberActiveViewSessionWorkspace } from '../sessions/session-workspace.ts'
import { invalidateRemoteCoreReadyCache } from '../turn/prepare/remote-core-wait.ts'
import { $ } from '../ui/dom.ts'
import { shownReport } from '../ui/i18n.ts'
import { html, setHtml } from '../ui/markup.ts'

declare global {
  /** Set by a host whose default workspace lies elsewhere. */
  var appDefaultWorkspacePath: string | undefined
}

export const DEFAULT_WORKSPACE_PATH = '~/.zolvar/workspace'

export type LabelledWorkspace = Pick<WorkspaceView, 'kind' | 'workspacePath' | 'displayPath' | 'sshConnected'>

/** Also records whose workspace the view shows, so that label and record never differ. */
export function updateWorkspaceLabel(view: LabelledWorkspace | null, sessionId = currentSessionId) {
  const previousPath = activeViewSessionWorkspacePath
  rememberActiveViewSessionWorkspace(sessionId, view?.workspacePath ?? null)
  const label = $('composer-workspace')
  const shown = shownReport(view?.displayPath || view?.workspacePath || '')
  const defaultPath = globalThis.appDefaultWorkspacePath || DEFAULT_WORKSPACE_PATH
  const isSsh = Boolean(shown) && view?.kind === 'ssh'
  // The label is cut at its start, where paths are alike; the isolate keeps the text itself left to right.
  setHtml(label, html`<bdi>${shown || defaultPath}</bdi>`)
  label.title = view?.workspacePath || shown || `No workspace selected; file tools write to ${defaultPath} by default`
  label.classList.toggle('is-ssh', isSsh)
  label.classList.toggle('is-disconnected', isSsh && !view?.sshConnected)
  if (view?.workspacePath && (!isSsh || view.sshConnected)) void touchAgentsMdForWorkspace(view.workspacePath)
  updateSshPanelVisibility(isSsh)
  if (!view?.workspacePath) invalidateRemoteCoreReadyCache()
  if (activeViewSessionWorkspacePath !== previousPath) emitPageEvent('zolvar:workspace-change', null)
}
