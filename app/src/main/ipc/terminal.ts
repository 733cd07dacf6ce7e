// Starts each session's shell in that session's own workspace, and joins one of them at a time to the window.
import type { Handlers } from '../../bridge/channel.ts'
import type { TERMINAL_CHANNELS, TerminalAddress } from '../../bridge/channels/terminal.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { SshTarget, WorkspaceTarget } from '../../foundation/workspace/target.ts'
import type { Page } from '../../services/shell/shell.ts'
import { createOutputPacer } from '../../services/terminal/output-pacer.ts'
import { createTerminalSession, type TerminalHandle } from '../../services/terminal/shell-session.ts'
import { appendTerminalLog, resetTerminalLogTarget } from '../../services/terminal/terminal-log.ts'
import {
  keptEnd,
  type TerminalEntry,
  type UnseenEnd,
  workspaceMetaFromTarget,
} from '../../services/terminal/terminal-pool.ts'
import type { MainServices } from '../main-services.ts'

/** The new page may have heard some of the output already. */
const CLEAR_SCREEN = '\x1b[2J'

/**
 * `terminal:start` finds the session's workspace, then keeps the shell that fits it or replaces
 * it, and `attach` joins the result to the window. The pool owns the shells; what is held here is
 * the flush of the current pacer and the text shown from each shell. A detached shell stays in the
 * pool, and a later start or write can join it again.
 */
export function createTerminalHandlers(services: MainServices) {
  const { gateway, terminalPool: pool, sshConnectionPool, awaitHost, windowTray, userData: userDataPath } = services
  // Belongs to the shell attached last; it does nothing until there has been one.
  let flushOutput = () => {}
  /** What a page has been shown of each shell. A page that takes its place begins with that. */
  const screens = new WeakMap<TerminalEntry, { page: Page; text: string }>()

  // A blank id counts as none and falls back to the active session, then to `default`, so there is
  // always a key for the pool.
  const terminalSessionId = (address?: TerminalAddress) =>
    trimmed(address?.sessionId) || gateway.activeSessionId || 'default'

  /** Never that of the viewed session: during a switch it is still the one that the user is leaving. */
  async function resolveTerminalWorkspace(sessionId: string) {
    // Has to finish first, since the target is read from the context that it loads.
    await gateway.hydrateSessionWorkspaceContext(sessionId)
    // The effective workspace is used only while no session is active. Otherwise a session without
    // a target gives null, and `openShell` then starts a local shell without a given folder.
    return (
      gateway.getSessionWorkspaceTarget(sessionId) ??
      (gateway.activeSessionId ? null : gateway.getEffectiveWorkspaceTarget())
    )
  }

  function attach(page: Page, entry: TerminalEntry) {
    const { sessionId, meta } = entry
    const output = createOutputPacer((data) => windowTray.sendRendererEvent('terminal:data', { sessionId, data }))
    // Sends what the former pacer still holds before its flush is replaced; after the next line
    // nothing here could reach it.
    flushOutput()
    flushOutput = output.flush
    const before = screens.get(entry)
    // A new object that starts with the old text, so a late call from the former attachment can't
    // add to the text of this one.
    const screen = { page, text: before?.text ?? '' }
    screens.set(entry, screen)
    // Only a different page gets the replay. The same page coming back to the shell already has
    // the text, and would see it twice.
    if (before && before.page !== page) output.write(CLEAR_SCREEN + before.text)

    function show(text: string) {
      // The kept text is cut by `keptEnd` at each step so that it doesn't grow with the shell's
      // life; the page gets the new text whole.
      screen.text = keptEnd(screen.text + text)
      output.write(text)
    }
    pool.attach(sessionId, {
      onData(text) {
        appendTerminalLog(text, { workspacePath: meta.path, userDataPath })
        show(text)
      },
      onEcho: show, // not logged: what is typed may be a secret
      onExit(code) {
        // The last output must go out before the exit event, or the page would hear of the end
        // first.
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
    // Throws away an end that nobody has seen, so that the next start doesn't report the shell
    // just stopped.
    pool.takeUnseenEnd(sessionId)
  }

  async function openShell(sessionId: string, target: WorkspaceTarget | null) {
    // Both listeners wait for this promise, so early output is held until the pool knows the
    // shell. They then pass on the handle, by which the pool can tell this shell from another of
    // the same session. If opening fails it stays unresolved and nothing is routed.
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
    // The handle's `cwd`, `shell` and `remote` come last and win over the target's values: they
    // tell what was really started.
    const entry = pool.register(sessionId, handle, { ...workspaceMetaFromTarget(target), cwd, shell, remote })
    // Only after `register`; resolved earlier, the held output could reach the pool before it has
    // an entry for this handle.
    registered.resolve(handle)
    return entry
  }

  async function connectedHost(target: SshTarget) {
    // The host is waited for before the pool is asked, since a connection may still be under way.
    // If there is none even then, the error fails the whole `terminal:start`.
    await awaitHost(target)
    const host = sshConnectionPool.getConnectedManager(target)
    if (!host) throw codedError('SSH_NOT_CONNECTED', 'SSH 未连接，无法启动远程终端')
    return host
  }

  // For a shell that ended while detached: its pending output has not passed through `onData` of
  // an attachment, so it is logged here before it goes into the reply.
  function lastWordsOf({ entry, code }: UnseenEnd) {
    appendTerminalLog(entry.pendingOutput, { workspacePath: entry.meta.path, userDataPath })
    return { output: entry.pendingOutput, code }
  }

  const startReply = ({ sessionId, meta }: TerminalEntry) => ({ ok: true, sessionId, ...meta }) as const

  return {
    async 'terminal:start'(page, request) {
      const sessionId = terminalSessionId(request)
      const target = await resolveTerminalWorkspace(sessionId)
      const { workspaceKey } = workspaceMetaFromTarget(target)
      const ended = pool.takeUnseenEnd(sessionId)
      // Either a running shell or one that ended unseen; both can be answered by the reattach
      // branch below.
      const known = pool.getEntry(sessionId) ?? ended?.entry
      // A busy shell survives a change of workspace. If its key is A and the session is now in B,
      // the key becomes B, the next check matches and the reply carries `outlivesMove`. An idle
      // shell keeps A, fails the check and is replaced.
      const outlivesMove = known !== undefined && known.meta.workspaceKey !== workspaceKey && pool.isBusy(known)
      if (outlivesMove) known.meta.workspaceKey = workspaceKey
      // `force` beats a matching workspace and also a busy shell, which is then stopped.
      if (known?.meta.workspaceKey === workspaceKey && request?.force !== true) {
        // An ended shell is not attached, as there is nothing left to listen to; its last output
        // and exit code go into the reply instead.
        if (!ended) attach(page, known)
        return {
          ...startReply(known),
          reattached: true,
          ...(outlivesMove && { outlivesMove }),
          ...(ended && { ended: lastWordsOf(ended) }),
        }
      }
      // The old shell goes before the new one is opened, because both would use the same session
      // id in the pool. If opening then fails, the session is left without a shell.
      stop(sessionId)
      resetTerminalLogTarget()
      const entry = await openShell(sessionId, target)
      attach(page, entry)
      return startReply(entry)
    },

    'terminal:write'(page, request) {
      const sessionId = terminalSessionId(request)
      const entry = pool.getEntry(sessionId)
      if (!entry) return { ok: false, sessionId, reason: 'no-session' }
      // Typing into a shell that is not attached joins it to the window first, so that the echo
      // and the answer can be seen.
      if (pool.getAttachedSessionId() !== sessionId) attach(page, entry)
      pool.writeForSession(sessionId, request.data ?? '')
      return { ok: true, sessionId, attached: true }
    },

    'terminal:detach'(_page, request) {
      const sessionId = terminalSessionId(request)
      // The shell is not killed, unlike in `terminal:stop`.
      pool.detach(sessionId)
      return { ok: true, sessionId }
    },

    'terminal:stop'(_page, request) {
      // Without an id this means the attached shell and not that of the active session, so
      // `terminalSessionId` is not used here.
      stop(trimmed(request?.sessionId) || pool.getAttachedSessionId())
      return { ok: true }
    },
  } satisfies Handlers<typeof TERMINAL_CHANNELS, Page>
}
