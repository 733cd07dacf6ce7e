// Which workspace the program works in, and which session the window shows.
import type { WorkspaceView } from '../../gateway/workspaces.ts'
import { DESKTOP_ONLY, request, shaped } from '../channel.ts'

export interface ActiveSessionRequest {
  sessionId: string | null
  /** Left out: the stored binding counts. Null or empty: none. */
  workspacePath?: string | null
  /** The shown session stays as it is. */
  bindOnly?: boolean
  skipRemoteTransport?: boolean
}

type ActiveSessionReply = WorkspaceView | { ok: true; bindOnly: true; sessionId: string | null }

export interface ServerDirListing {
  path: string
  /** Empty at the top of the file system. */
  parent: string
  entries: { name: string; path: string }[]
  /** Folders whose name begins with a dot. */
  hiddenCount: number
  truncated: boolean
}

const SET_WORKSPACE = 'desktop.set_workspace'

export const WORKSPACE_CHANNELS = {
  /** Null only in a browser, when there is no workspace. */
  getWorkspace: request<void, WorkspaceView | null>()('workspace:get', { web: 'page' }),
  setWorkspace: request<string | null | undefined, WorkspaceView>()('workspace:set', {
    web: { call: SET_WORKSPACE, as: 'path' },
  }),
  setLocalWorkspace: shaped(
    request<{ path?: string | null }, WorkspaceView>()('workspace:set-local', { web: { call: SET_WORKSPACE } }),
    (path?: string | null) => ({ path }),
  ),
  setActiveSessionWorkspace: request<ActiveSessionRequest, ActiveSessionReply>()(
    'workspace:set-active-session',
    DESKTOP_ONLY,
  ),
}
