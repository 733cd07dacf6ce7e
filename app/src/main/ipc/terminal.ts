// Starts each session's shell in that session's own workspace, and joins one of them at a time to the window.
import type { Handlers } from '../../bridge/channel.ts'
import type { TERMINAL_CHANNELS, TerminalAddress } from '../../bridge/channels/terminal.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { SshTarget, WorkspaceTarget } from '../../foundation/workspace/target.ts'
import { createOutputPacer } from '../../services/terminal/output-pacer.ts'
import { createTerminalSession, type TerminalHandle } from '../../services/terminal/shell-session.ts'
import { appendTerminalLog, resetTerminalLogTarget } from '../../services/terminal/terminal-log.ts'
import { type TerminalEntry, type UnseenEnd, workspaceMetaFromTarget } from '../../services/terminal/terminal-pool.ts'
import type { MainServices } from '../main-services.ts'

export function createTerminalHandlers(services: MainServices) {
  const { gateway, terminalPool: pool, sshConnectionPool, awaitHost, windowTray, userData: userDataPath } = services
  let flushOutput = () => {}

  const terminalSessionId = (address?: TerminalAddress) =>
    trimmed(address?.sessionId) || gateway.activeSessionId || 'default'

  /** Never that of the viewed session: during a switch it is still the one that the user is leaving. */
  async function resolveTerminalWorkspace(sessionId: string) {
    await gateway.hydrateSessionWorkspaceContext(sessionId)
    return (
      gateway.getSessionWorkspaceTarget(sessionId) ??
      (gateway.activeSessionId ? null : gateway.getEffectiveWorkspaceTarget())
    )
  }

  function attach({ sessionId, meta }: TerminalEntry) {
    const output = createOutputPacer((data) => windowTray.sendRendererEvent('terminal:data', { sessionId, data }))
    flushOutput()
    flushOutput = output.flush
    pool.attach(sessionId, {
      onData(text) {
        appendTerminalLog(text, { workspacePath: meta.path, userDataPath })
        output.write(text)
      },
      onExit(code) {
        output.flush()
        windowTray.sendRendererEvent('terminal:exit', { sessionId, code })
      },
    })
  }

  /** Detached first, so that the window is not told of an end that it has asked for. */
  function stop(sessionId: string | null) {
    flushOutput()
    pool.detach(sessionId)
    pool.kill(sessionId)
    pool.takeUnseenEnd(sessionId)
  }

  async function openShell(sessionId: string, target: WorkspaceTarget | null) {
    const registered = Promise.withResolvers<TerminalHandle>()
    // A host may speak before its shell has been handed over, and an older shell after its successor has begun.
    const listeners = {
      onData: (text: string) => void registered.promise.then((from) => pool.routeData(sessionId, text, from)),
      onExit: (code: number | null) => void registered.promise.then((from) => pool.routeExit(sessionId, code, from)),
    }
    const handle: TerminalHandle =
      target?.kind === 'ssh'
        ? await (await connectedHost(target)).openShell({ cwd: target.remotePath || '/', ...listeners })
        : createTerminalSession({ cwd: target?.path, ...listeners })
    const { cwd, shell, remote = false } = handle
    const entry = pool.register(sessionId, handle, { ...workspaceMetaFromTarget(target), cwd, shell, remote })
    registered.resolve(handle)
    return entry
  }

  async function connectedHost(target: SshTarget) {
    await awaitHost(target)
    const host = sshConnectionPool.getConnectedManager(target)
    if (!host) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接，无法启动远程终端')
    return host
  }

  function lastWordsOf({ entry, code }: UnseenEnd) {
    appendTerminalLog(entry.pendingOutput, { workspacePath: entry.meta.path, userDataPath })
    return { output: entry.pendingOutput, code }
  }

  const startReply = ({ sessionId, meta }: TerminalEntry) =>
    ({ ok: true, sessionId, localEcho: !meta.remote, ...meta }) as const

  return {
    async 'terminal:start'(_page, request) {
      const sessionId = terminalSessionId(request)
      const target = await resolveTerminalWorkspace(sessionId)
      const ended = pool.takeUnseenEnd(sessionId)
      const known = pool.getEntry(sessionId) ?? ended?.entry
      if (known?.meta.workspaceKey === workspaceMetaFromTarget(target).workspaceKey && request?.force !== true) {
        if (!ended) attach(known)
        return { ...startReply(known), reattached: true, ...(ended && { ended: lastWordsOf(ended) }) }
      }
      stop(sessionId)
      resetTerminalLogTarget()
      const entry = await openShell(sessionId, target)
      attach(entry)
      return startReply(entry)
    },

    'terminal:write'(_page, request) {
      const sessionId = terminalSessionId(request)
      const entry = pool.getEntry(sessionId)
      if (!entry) return { ok: false, sessionId, reason: 'no-session' }
      if (pool.getAttachedSessionId() !== sessionId) attach(entry)
      pool.writeForSession(sessionId, request.data ?? '')
      return { ok: true, sessionId, attached: true }
    },

    'terminal:detach'(_page, request) {
      const sessionId = terminalSessionId(request)
      pool.detach(sessionId)
      return { ok: true, sessionId }
    },

    'terminal:stop'(_page, request) {
      stop(trimmed(request?.sessionId) || pool.getAttachedSessionId())
      return { ok: true }
    },
  } satisfies Handlers<typeof TERMINAL_CHANNELS>
}
