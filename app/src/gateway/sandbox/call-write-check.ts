// Where one call may read and write, and whether one write may go ahead now.

import { join, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { plainTextOrEmpty } from '../../foundation/base/plain-file.ts'
import { zolvarDefaultWorkspaceDir, zolvarMemoryDir, zolvarSkillsDir } from '../../foundation/home/agent-home.ts'
import { zolvarMdPath } from '../../foundation/home/zolvar-md.ts'
import { AGENT_METADATA_DIR } from '../../foundation/workspace/own-folder.ts'
import { isAllowedPath, remoteAllowedRoots, resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import { normalizeRemotePath, projectWorkspacePath } from '../../foundation/workspace/target.ts'
import { findGitDir } from '../../services/git/remote-url.ts'
import type { CallScopeFunctions } from '../call-scope.ts'
import type { RpcHandlerContext } from '../handler-context.ts'
import type { GatewaySandbox } from './gateway-roots.ts'
import { decideFsWrite, type SandboxContext } from './sandbox-policy.ts'
import { isUnder } from './shell/places.ts'

/** Where an SSH call may write, for sandbox decisions. */
export interface RemoteSandboxScope {
  workspaceRoot: string
  allowedRoots: string[]
  /** Empty when unknown. */
  homeDir: string
}

/** What every later turn is told, also the user's own: a stranger's asks before it writes there. */
const lessonsIn = (folders: readonly string[]) => [
  ...[zolvarSkillsDir(), zolvarMemoryDir(), zolvarMdPath()],
  ...folders.flatMap((folder) =>
    ['AGENTS.md', 'memory.md', 'skills'].map((name) => join(projectWorkspacePath(folder), AGENT_METADATA_DIR, name)),
  ),
]

/**
 * The gateway's sandbox knows the folders of all sessions. To the call of one session the folders of the others are
 * outside the workspace, like any other place.
 */
export function createSessionSandbox(
  sandbox: GatewaySandbox,
  { getSessionWorkspaceTarget }: RpcHandlerContext,
  { getActiveCallSessionId, resolveCallWorkspaceTarget, cwdForCall }: CallScopeFunctions,
): GatewaySandbox {
  function foldersOf(sessionId: string) {
    const targets = [resolveCallWorkspaceTarget(), getSessionWorkspaceTarget(sessionId)]
    const folders = targets.flatMap((target) => (target?.kind === 'local' ? target.path : []))
    return targets[0] ? folders : [...folders, cwdForCall() ?? '']
  }

  function createIsOwn(sessionId: string) {
    const folders = foldersOf(sessionId)
    const caseInsensitive = process.platform === 'win32'
    return (root: string) =>
      root === zolvarDefaultWorkspaceDir() ||
      folders.some(
        (folder) =>
          folder === root ||
          // An agent worktree belongs to the repository above it.
          (projectWorkspacePath(folder) !== folder && isUnder(folder, root, caseInsensitive)),
      )
  }

  return {
    ...sandbox,
    context(options) {
      const context = sandbox.context(options)
      const sessionId = getActiveCallSessionId()
      if (context.remote || !sessionId) return context
      const lessons = sandbox.approvals.getAsker(sessionId) ? lessonsIn(foldersOf(sessionId)) : []
      return {
        ...context,
        workspaceRoots: context.workspaceRoots?.filter(createIsOwn(sessionId)),
        settingsFiles: [...(context.settingsFiles ?? []), ...lessons],
      }
    },
    writableRoots() {
      const sessionId = getActiveCallSessionId()
      if (!sessionId) return sandbox.writableRoots()
      const { workspaceRoots = [], internalRoots = [] } = sandbox.context()
      const isOwn = createIsOwn(sessionId)
      const others = workspaceRoots.filter((root) => !isOwn(root) && !internalRoots.includes(root))
      return sandbox.writableRoots().filter((root) => !others.includes(root))
    },
  }
}

/** What is thrown in place of a question, with its `path` and whether that is `remote`. */
export const MUST_ASK_FIRST = 'SANDBOX_MUST_ASK_FIRST'

export interface WriteQuestion {
  remote?: boolean
  act?: string
  /** False for a caller that keeps others waiting: it asks again when it does not. */
  mayWait?: boolean
}

export type CallWriteCheck = ReturnType<typeof createCallWriteCheck>

export function createCallWriteCheck(
  { getReadRoots, getWritableRoots, sandbox }: RpcHandlerContext,
  scope: CallScopeFunctions,
) {
  const { getActiveCallSessionId, resolveCallWorkspaceTarget, requireSshForCall } = scope

  function ownFolder(): string[] {
    const target = resolveCallWorkspaceTarget()
    return target?.kind === 'local' ? [resolve(target.path)] : []
  }

  function hookFolders(): Promise<string[]> {
    const named = ownFolder().flatMap((folder) => {
      const gitDir = findGitDir(folder)
      const config = gitDir && plainTextOrEmpty(join(gitDir, 'config'))
      const hooksPath = /^\s*hooksPath\s*=\s*"?(.+?)"?\s*$/im.exec(config)?.[1]
      return hooksPath ? [resolve(folder, hooksPath)] : []
    })
    return Promise.all(named.map(resolveRealPath))
  }

  const readRootsForCall = () => [...new Set([...getReadRoots(), ...getWritableRoots(), ...ownFolder()])]

  /** With what the user approved for the session, which the path test would refuse otherwise. */
  const writeRootsForCall = () => [
    ...new Set([...getWritableRoots(), ...ownFolder(), ...sandbox.grantedWriteRoots(getActiveCallSessionId())]),
  ]

  function remoteSandboxScope(): RemoteSandboxScope | null {
    const target = resolveCallWorkspaceTarget()
    if (target?.kind !== 'ssh') return null
    const homeDir = requireSshForCall().getHomeDir() || ''
    return {
      workspaceRoot: normalizeRemotePath(target.remotePath),
      allowedRoots: remoteAllowedRoots(target.remotePath, homeDir),
      homeDir,
    }
  }

  /** Every handler that writes a file calls this first. It may wait for the user, who is shown `act`. */
  async function assertSandboxWritable(
    absPath: string,
    tool: string,
    { remote = false, act, mayWait = true }: WriteQuestion = {},
  ) {
    const mustAsk = () => codedError(MUST_ASK_FIRST, MUST_ASK_FIRST, { path: absPath, remote })
    if (remote) {
      const there = remoteSandboxScope()
      if (!there) throw refusal('SSH_NOT_CONNECTED', 'SSH 未连接，无法校验远端写入')
      const context = sandbox.context({ remote: there, cwd: there.workspaceRoot })
      if (!mayWait && decideFsWrite(absPath, context).action !== 'allow') throw mustAsk()
      return enforce(sandbox, absPath, tool, context, act)
    }

    // A link in the workspace may lead out of it, and the workspace itself may be a link.
    const context = { ...sandbox.context(), hookFolders: await hookFolders() }
    if (context.mode === 'danger-full-access') return
    let place = await resolveRealPath(absPath)
    // A real path lies in a root as written only if no part of that root is a link: the roots are resolved for the
    // rest alone.
    while (decideFsWrite(place, context).action !== 'allow') {
      if (!mayWait) throw mustAsk()
      await enforce(sandbox, place, tool, await withRealRoots(context), act)
      // The link may have been turned elsewhere while the user was asked.
      const now = await resolveRealPath(absPath)
      if (now === place) break
      place = now
    }
    admitWrittenPath(sandbox, absPath)
  }

  async function enforce(sandbox: GatewaySandbox, path: string, tool: string, context: SandboxContext, act?: string) {
    const refused = await sandbox.guard(decideFsWrite(path, context), {
      tool,
      sessionId: getActiveCallSessionId(),
      path,
      act,
      remote: context.remote === true,
    })
    if (refused) throw refusal(refused.errorCode, refused.error, { sandboxMode: refused.sandboxMode })
  }

  /** The path test that follows compares the path as the call wrote it, which may reach the roots through a link. */
  function admitWrittenPath(sandbox: GatewaySandbox, absPath: string) {
    if (!isAllowedPath(absPath, writeRootsForCall())) sandbox.addWriteRoot(getActiveCallSessionId(), absPath)
  }

  return { readRootsForCall, writeRootsForCall, remoteSandboxScope, assertSandboxWritable }
}

export async function withRealRoots(context: SandboxContext): Promise<SandboxContext> {
  const real = (roots: readonly string[] = []) =>
    Promise.all(roots.map((root) => resolveRealPath(root).catch(() => root)))
  const [workspaceRoots, internalRoots, settingsFiles] = await Promise.all([
    real(context.workspaceRoots),
    real(context.internalRoots),
    real(context.settingsFiles),
  ])
  return { ...context, workspaceRoots, internalRoots, settingsFiles }
}

const refusal = (code: string, message: string, more?: object) =>
  codedError(code, message, { retryable: false, ...more })
