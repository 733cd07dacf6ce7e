// The scope of a gateway call and what follows from it: workspace, working directory, SSH session, file transport.

import { AsyncLocalStorage } from 'node:async_hooks'
import { mkdir } from 'node:fs/promises'
import { resolve } from 'node:path'
import { codedError } from '../foundation/base/coded-error.ts'
import { trimmed } from '../foundation/base/unknown-value.ts'
import { zolvarDefaultWorkspaceDir } from '../foundation/home/agent-home.ts'
import { decideFsTarget, type FileTarget, isLocalFlag, isLocalPathRef } from '../foundation/workspace/host-local.ts'
import { isAllowedPath } from '../foundation/workspace/path-policy.ts'
import type { CallScope } from '../foundation/workspace/target.ts'
import {
  isSameSshTarget,
  normalizeRemotePath,
  parseWorkspaceInput,
  type WorkspaceTarget,
  workspacePathForSession,
} from '../foundation/workspace/target.ts'
import { requireWorkspaceFolder } from '../foundation/workspace/workspace-folder.ts'
import { createRemoteFsResolver, type RemoteFs } from '../services/files/remote-fs.ts'
import { createRemoteSearch } from '../services/files/remote-search.ts'
import type { RemoteAgentInfo } from '../services/remote/remote-agent-client.ts'
import { hostWentAway } from '../services/ssh/ssh-connection-pool.ts'
import type { SshSession } from '../services/ssh/ssh-session-manager.ts'
import type { RpcHandlerContext } from './handler-context.ts'

export type FsTarget = FileTarget<RemoteFs>

const textOrNull = (value: unknown) => trimmed(value) || null

/** No function here takes a session: each reads the call that it runs in, and calls of many sessions interleave. */
export function createCallScope(context: RpcHandlerContext) {
  const store = new AsyncLocalStorage<CallScope & { byUser: boolean }>()

  const isCallByUser = () => store.getStore()?.byUser === true

  /** A scope inside another one replaces its places whole. */
  function runWithCallContext<T>(scope: Partial<CallScope>, fn: () => Promise<T>, byUser = isCallByUser()): Promise<T> {
    return store.run(
      { runWorkspaceRoot: textOrNull(scope.runWorkspaceRoot), sessionId: textOrNull(scope.sessionId), byUser },
      fn,
    )
  }

  const getActiveCallSessionId = () => store.getStore()?.sessionId ?? null
  const getActiveRunWorkspaceRoot = () => store.getStore()?.runWorkspaceRoot ?? null

  /** What the window shows counts only for a call that names neither a session nor a workspace. */
  function resolveCallWorkspaceTarget(): WorkspaceTarget | null {
    const { runWorkspaceRoot, sessionId } = store.getStore() ?? {}
    if (runWorkspaceRoot) return parseWorkspaceInput(runWorkspaceRoot)
    if (sessionId) return context.getSessionWorkspaceTarget(sessionId)
    return context.getWorkspaceTarget()
  }

  function cwdForCall(): string | null {
    const target = resolveCallWorkspaceTarget()
    if (target) return target.kind === 'ssh' ? normalizeRemotePath(target.remotePath) : target.path
    return context.getDefaultCwd()
  }

  function resolveSshManager(): SshSession | null {
    const target = resolveCallWorkspaceTarget()
    const shown = context.getSsh()
    if (target?.kind !== 'ssh') return shown
    const manager = context.getSshManagerForTarget(target)
    if (manager) return manager
    // The default one follows the window, which may show another host.
    return shown && isSameSshTarget(shown.status(), target) ? shown : null
  }

  function isSshConnectedForCall(): boolean {
    const target = resolveCallWorkspaceTarget()
    if (target?.kind !== 'ssh') return false
    return context.isSshTargetConnected?.(target) ?? resolveSshManager()?.status().connected === true
  }

  /** Not for a call that names this machine: it works while the host is away. */
  async function awaitHostOfCall(params: object) {
    const target = resolveCallWorkspaceTarget()
    const { local, ...given }: { local?: unknown } = params
    if (target?.kind !== 'ssh' || isLocalFlag(local) || Object.values(given).some(isLocalPathRef)) return
    await context.awaitHost(target, getActiveCallSessionId())
  }

  /** Throws SSH_NOT_CONNECTED. */
  function requireSshForCall(): SshSession {
    if (resolveCallWorkspaceTarget()?.kind !== 'ssh') throw codedError('SSH_NOT_CONNECTED', '当前任务不是 SSH 工作空间')
    const manager = resolveSshManager()
    if (!manager?.status().connected) throw hostWentAway()
    return manager
  }

  function currentSshWorkspaceRoot(): string | null {
    const target = resolveCallWorkspaceTarget()
    if (target?.kind !== 'ssh' || !isSshConnectedForCall() || !resolveSshManager()) return null
    return normalizeRemotePath(target.remotePath)
  }

  function getRemoteAgentInfo(): RemoteAgentInfo | null {
    try {
      const scope = { target: resolveCallWorkspaceTarget(), sessionId: getActiveCallSessionId() }
      return context.getRemoteAgentInfo?.(scope) ?? null
    } catch {
      return null // SFTP serves the call then
    }
  }

  const remoteSearch = createRemoteSearch({ isSshConnectedForCall, requireSshForCall })
  /** The call's file transport on its SSH host; null for a local call; throws SSH_NOT_CONNECTED. */
  const getRemoteFs = createRemoteFsResolver({
    ...remoteSearch,
    resolveCallWorkspaceTarget,
    requireSshForCall,
    getRemoteAgentInfo,
    cwdForCall,
    getRemoteAgentClient: context.getRemoteAgentClient,
  })

  function resolveFsTarget(rawPath: unknown): FsTarget {
    return decideFsTarget(rawPath, {
      // A path marked as one of this machine works while the SSH connection is down.
      remote: isLocalPathRef(rawPath) ? null : getRemoteFs(),
      defaultCwd: context.getDefaultCwd(),
      sessionCwd: cwdForCall(),
    })
  }

  /** Never the user's project: moved while a turn runs, it would be made anew, and get the rest of the work. */
  async function makeFolder(path: string) {
    const target = resolveCallWorkspaceTarget()
    if (target?.kind === 'local' && target.path !== zolvarDefaultWorkspaceDir() && isAllowedPath(path, [target.path]))
      await requireWorkspaceFolder(target.path)
    await mkdir(path, { recursive: true })
  }

  function sidecarReadOpts() {
    return {
      workspacePath: workspacePathForSession(resolveCallWorkspaceTarget()) ?? '',
      userDataPath: context.userDataPath ?? '',
    }
  }

  function workspaceRootForUndo(): string | null {
    const cwd = cwdForCall()
    if (resolveCallWorkspaceTarget()?.kind === 'ssh') return cwd
    return cwd ? resolve(cwd) : null
  }

  return {
    runWithCallContext,
    getActiveCallSessionId,
    isCallByUser,
    getActiveRunWorkspaceRoot,
    resolveCallWorkspaceTarget,
    cwdForCall,
    resolveSshManager,
    isSshConnectedForCall,
    awaitHostOfCall,
    requireSshForCall,
    currentSshWorkspaceRoot,
    getRemoteAgentInfo,
    getRemoteFs,
    ...remoteSearch,
    resolveFsTarget,
    makeFolder,
    sidecarReadOpts,
    workspaceRootForUndo,
  }
}
export type CallScopeFunctions = ReturnType<typeof createCallScope>
