// Sets the global workspace, and binds and switches the session that the window shows.

import { statSync } from 'node:fs'
import type { Handlers } from '../../bridge/channel.ts'
import type { WORKSPACE_CHANNELS } from '../../bridge/channels/workspace.ts'
import { fieldsOf, messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { ensureAgentHomeDirs } from '../../foundation/home/agent-home.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { bindSessionWorkspace } from '../../gateway/session-workspace-bind.ts'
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

  /** True when the folder is gone. Its row is cleared too, or the next start would bind it again. */
  async function bindOrClear(sessionId: string, workspacePath: string | null): Promise<boolean> {
    if (!workspacePath || !isMissingFolder(workspacePath)) {
      gateway.setSessionWorkspaceContext(sessionId, workspacePath)
      return false
    }
    try {
      await bindSessionWorkspace(gateway, sessionId, null)
    } catch (error) {
      log.info(`session_workspace_set null: ${messageOf(error)}`)
    }
    return true
  }

  return {
    'workspace:get': () => gateway.getWorkspace(),
    async 'workspace:set'(_page, path) {
      setWorkspace(() => gateway.setWorkspace(path))
      if (isRemoteWorkspacePath(path))
        await sshReconnect
          .tryReconnectCurrentSshWorkspace('workspace_set')
          .catch((error) => log.info(`SSH auto reconnect skipped on workspace_set: ${messageOf(error)}`))
      return gateway.getWorkspace()
    },
    'workspace:set-local': (_page, { path }) => setWorkspace(() => gateway.setLocalWorkspace(path)),

    async 'workspace:set-active-session'(_page, request) {
      const sessionId = trimmed(request.sessionId) || null
      const thisSwitch = request.bindOnly ? 0 : ++lastSwitch
      let clearedMissingWorkspace = false
      if (sessionId) {
        const path = request.workspacePath === undefined ? await boundWorkspacePath(sessionId) : request.workspacePath
        if (path !== undefined) clearedMissingWorkspace = await bindOrClear(sessionId, path)
      }
      if (request.bindOnly) return { ok: true, bindOnly: true, sessionId, clearedMissingWorkspace }
      // A switch that had to read a row must not undo a later one that had not.
      const isLatest = thisSwitch === lastSwitch
      if (isLatest) gateway.setActiveSession(sessionId)
      if (isLatest && sessionId) browser.setActiveViewSessionId(sessionId)
      if (isLatest && sessionId && !request.skipRemoteTransport)
        await sessionRemoteTransport
          .applySessionRemoteTransport(sessionId)
          .catch((error) => log.info(`applySessionRemoteTransport: ${messageOf(error)}`))
      return { ...gateway.getWorkspace(sessionId), clearedMissingWorkspace }
    },
  } satisfies Handlers<typeof WORKSPACE_CHANNELS>
}

/** A folder that merely can't be looked at now keeps its sessions. */
function isMissingFolder(path: string): boolean {
  if (/^ssh:/i.test(path)) return false
  try {
    statSync(path)
    return false
  } catch (error) {
    const { code } = fieldsOf(error)
    return code === 'ENOENT' || code === 'ENOTDIR'
  }
}
