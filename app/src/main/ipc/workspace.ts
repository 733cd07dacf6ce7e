// Sets the global workspace, and binds and switches the session that the window shows.

import type { Handlers } from '../../bridge/channel.ts'
import type { WORKSPACE_CHANNELS } from '../../bridge/channels/workspace.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { ensureAgentHomeDirs } from '../../foundation/home/agent-home.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { requireWorkspaceFolder } from '../../foundation/workspace/workspace-folder.ts'
import type { WorkspaceView } from '../../gateway/workspaces.ts'
import type { MainServices } from '../main-services.ts'

export function createWorkspaceHandlers({
  gateway,
  browser,
  userData,
  sshReconnect,
  sessionRemoteTransport,
  log,
}: MainServices) {
  let lastSwitch = 0

  function setWorkspace(set: () => WorkspaceView) {
    let view: WorkspaceView
    try {
      view = set()
    } catch (error) {
      log.warn(`workspace:set ${messageOf(error)}`)
      throw error
    }
    try {
      ensureAgentHomeDirs(userData)
    } catch (error) {
      log.warn(`工作空间 Agent 目录初始化失败: ${messageOf(error)}`)
    }
    return view
  }

  /** Undefined when none is known. One that the gateway holds counts too: any call may have loaded it from the row. */
  async function boundWorkspacePath(sessionId: string) {
    const held = gateway.getSessionWorkspacePath(sessionId)
    if (held) return held
    try {
      return (await gateway.invokeRpc('memory.session_get', { sessionId }))?.workspacePath || undefined
    } catch (error) {
      log.info(`workspace:set-active-session session_get: ${messageOf(error)}`)
      return undefined
    }
  }

  return {
    'workspace:get': () => gateway.getWorkspace(),
    async 'workspace:set'(_page, path) {
      await requireWorkspaceFolder(path)
      setWorkspace(() => gateway.setWorkspace(path))
      if (isRemoteWorkspacePath(path))
        await sshReconnect
          .tryReconnectCurrentSshWorkspace('workspace_set')
          .catch((error) => log.info(`SSH auto reconnect skipped on workspace_set: ${messageOf(error)}`))
      return gateway.getWorkspace()
    },
    async 'workspace:set-local'(_page, { path }) {
      await requireWorkspaceFolder(path)
      return setWorkspace(() => gateway.setLocalWorkspace(path))
    },

    async 'workspace:set-active-session'(_page, request) {
      const sessionId = trimmed(request.sessionId) || null
      const thisSwitch = request.bindOnly ? 0 : ++lastSwitch
      if (request.bindOnly) await requireWorkspaceFolder(request.workspacePath)
      if (sessionId) {
        const path = request.workspacePath === undefined ? await boundWorkspacePath(sessionId) : request.workspacePath
        // A session that is shown keeps a folder that is away, on a drive to be mounted, say: its next turn tells the user.
        if (path !== undefined) gateway.setSessionWorkspaceContext(sessionId, path)
      }
      if (request.bindOnly) return { ok: true, bindOnly: true, sessionId }
      // A switch that had to read a row must not undo a later one that had not.
      const isLatest = thisSwitch === lastSwitch
      if (isLatest) gateway.setActiveSession(sessionId)
      if (isLatest && sessionId) browser.setActiveViewSessionId(sessionId)
      // Not awaited: a host may take long to answer, or not answer at all, and what needs it waits by itself.
      if (isLatest && sessionId && !request.skipRemoteTransport)
        void sessionRemoteTransport
          .applySessionRemoteTransport(sessionId)
          .catch((error) => log.info(`applySessionRemoteTransport: ${messageOf(error)}`))
      return gateway.getWorkspace(sessionId)
    },
  } satisfies Handlers<typeof WORKSPACE_CHANNELS>
}
