// Screen, mouse and keyboard of this machine or of the call's SSH host. Only `target` chooses, never the workspace.

import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { textOf } from '../../foundation/base/unknown-value.ts'
import { getRunAbortSignal } from '../../foundation/core-client/run-cancel.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { sshTargetKey } from '../../foundation/workspace/target.ts'
import { type ComputerCall, type ComputerParams, computerError } from '../../services/computer/call.ts'
import type { ScreenHost } from '../../services/computer/remote/host-screen.ts'
import type { RemoteScreen } from '../../services/computer/remote/remote-screen.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { guardOrThrow } from '../sandbox/guard.ts'
import { decideOsControlAction } from '../sandbox/sandbox-policy.ts'

/**
 * The base for each remote command. A command may ask for more through `extraMs`: 5000 makes it
 * 35000 ms.
 */
const REMOTE_SCREEN_TIMEOUT_MS = 30_000

export interface ComputerActionParams extends ComputerParams {
  target?: string
  sessionId?: string | null
  /**
   * Used to notice that the run was stopped. Without it no such check is made.
   */
  runId?: string
  /** The image must be fitted to the run's own limits: one that is shrunk later is not the space that clicks use. */
  contextTierId?: string
}

export function createComputerHandlers(deps: RpcHandlerDeps) {
  // Keyed by host and session, while `inTurn` is keyed by host alone: two sessions on one host
  // have a screen object each but share one queue.
  const remoteScreens = new Map<string, RemoteScreen>()
  const inTurn = createKeyedQueue()

  /** `hostKey` is empty for this machine. */
  async function guardComputer({ action, sessionId }: ComputerCall, hostKey: string, runId?: string) {
    const stop = runId ? getRunAbortSignal(runId) : null
    const { sandbox } = deps
    const decision = decideOsControlAction(action, { mode: sandbox.context().mode, remote: !!hostKey, hostKey })
    await guardOrThrow(sandbox, decision, { tool: 'computer', sessionId })
    stop?.throwIfAborted() // the user may have stopped the run before answering
  }

  /** Nobody is asked to allow a call that can only fail. */
  async function remoteComputer(call: ComputerCall, runId?: string) {
    const target = deps.resolveCallWorkspaceTarget()
    const files = deps.getRemoteFs()
    if (target?.kind !== 'ssh' || !files)
      throw computerError(
        'REMOTE_SCREEN_REQUIRES_SSH',
        'target=remote 需要当前会话挂着 SSH 工作空间（现在没有远端主机可看）',
        '本机屏幕用默认 target=local；要连远端先用 ssh 工具连上并把工作空间切过去。',
      )
    const hostKey = sshTargetKey(target)
    await guardComputer(call, hostKey, runId)

    // Fetched after the question, which may have stood open for a while, so that the commands use
    // the connection of that moment.
    const ssh = deps.requireSshForCall()
    const cwd = ssh.getHomeDir() || target.remotePath
    const exec = (command: string, extraMs = 0) => ssh.exec(command, cwd, REMOTE_SCREEN_TIMEOUT_MS + extraMs)
    // Calls without a session share the key that ends in `-`.
    const key = `${hostKey}#${call.sessionId || '-'}`
    // Tasks of all sessions on a host take turns here, since they would otherwise move the same
    // mouse and keyboard at once.
    const withHands: ScreenHost['withHands'] = (task) => inTurn(hostKey, task)
    const { createRemoteScreen } = await import('../../services/computer/remote/remote-screen.ts')
    // The screen object is created on the first call for its key and kept for later ones. `exec`
    // and `files` are passed anew each time, so a kept screen need not hold on to an old
    // connection.
    return remoteScreens.getOrInsertComputed(key, createRemoteScreen).action(call, { key, exec, files, withHands })
  }

  return {
    'computer.action': async ({ target, runId, contextTierId, ...params }: ComputerActionParams) => {
      // Stands before the choice of machine, so it applies to remote calls as well, though only
      // the local branch uses the returned service.
      const computer = deps.assertOsControlEnabled()
      const limits = getAgentLimits(deps.ctx.userDataPath, contextTierId)
      // The spread comes first so that the normalised action and session replace the raw ones. An
      // empty session id also falls back to the active one.
      const call: ComputerCall = {
        ...params,
        action: textOf(params.action),
        sessionId: params.sessionId || deps.getActiveCallSessionId(),
        visionBudget: { maxEdge: limits.visionShotMaxEdge, maxBase64Chars: limits.visionMaxBase64Chars },
      }
      // Case doesn't matter, and empty means local. Any other word is refused below instead of
      // falling back to local, so a misspelt `remote` can't click on this machine.
      const machine = textOf(target).toLowerCase() || 'local'
      if (machine === 'remote') return remoteComputer(call, runId)
      if (machine !== 'local')
        throw computerError(
          'INVALID_ARG',
          `target 只能是 local 或 remote（收到「${textOf(target)}」）`,
          '不传 = local（Zolvar这台机器）；SSH 主机的屏幕用 target=remote。',
        )
      await guardComputer(call, '', runId)
      return computer.action(call)
    },
  } satisfies RpcHandlers
}
