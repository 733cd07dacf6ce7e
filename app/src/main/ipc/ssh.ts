// The window's road to the SSH actions, the remembered logins and the agent daemon of the shown workspace.

import { existsSync } from 'node:fs'
import type { Handlers } from '../../bridge/channel.ts'
import type { SSH_CHANNELS } from '../../bridge/channels/ssh.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { parseWorkspaceInput } from '../../foundation/workspace/target.ts'
import { REMOTE_LOG_DISPLAY_PATH } from '../../services/remote/deploy/agent-host.ts'
import { logTailScript } from '../../services/remote/deploy/daemon-control.ts'
import { getRemoteGatewayPackRoot } from '../../services/remote/pack/local-pack.ts'
import { wireInfo } from '../../services/remote/remote-gateway-manager.ts'
import { isRefusal } from '../../services/ssh/ssh-auth.ts'
import type { MainServices } from '../main-services.ts'
import { replyOf } from './reply.ts'

/**
 * Most channels hand over to `sshActions`; those with a body join several services into one reply.
 * The saved logins come from the credentials store, the lease and reconnect channels act on the
 * workspace, and the gateway channels start or describe the remote daemon. Failures of
 * reconnecting, of starting the gateway and of reading the log become `ok: false` replies, while
 * in the other channels a throw reaches the caller.
 */
export function createSshHandlers(services: MainServices) {
  const { gateway, sshActions, sshCredentialsStore, sshSessionManager, remoteGatewayRuntime: runtime } = services
  return {
    'ssh:connect': (_page, intent) => sshActions.connect(intent),
    'ssh:disconnect': (_page, options) => sshActions.disconnect(options),
    'ssh:status': () => sshActions.status(),
    'ssh:browse': (_page, { path }) => sshActions.browse(path),
    'ssh:home': () => sshActions.home(),
    'workspace:set-ssh-remote': (_page, { remotePath }) => sshActions.useWorkspace(remotePath),
    'ssh:port-forward-add': (_page, forward) => sshActions.portForwardAdd(forward),
    'ssh:port-forward-remove': (_page, forward) => sshActions.portForwardRemove(forward),
    'ssh:port-forward-list': () => sshActions.portForwardList(),

    'ssh:get-profile'(_page, { host, port, username }) {
      // The order of the reply below matters: defaults first, then the saved profile over them,
      // then the state of the store, which a profile can't override. With no profile the page
      // still gets a complete set of fields.
      const { corrupt, message } = sshCredentialsStore.readStoreHealth()
      return {
        authType: 'password',
        privateKeyPath: '',
        remember: false,
        hasSecret: false,
        ...sshCredentialsStore.getProfile(host, port, username),
        canEncrypt: sshCredentialsStore.canEncrypt(),
        storeCorrupt: corrupt,
        storeCorruptMessage: message,
      }
    },
    'ssh:credentials-reset': () => sshCredentialsStore.resetStore(),

    async 'remote:session-lease'(_page, { sessionId, active, workspacePath: given }) {
      // A path given by the page wins over the session's own workspace, which is looked up only
      // when none was given.
      const target = given ? parseWorkspaceInput(given) : gateway.getSessionWorkspaceTarget(sessionId)
      const workspacePath = await services.sessionRemoteTransport.setSessionRemoteLease(sessionId, active, target)
      // Runs after the lease has been settled, so that the diagnostics watch is matched to the new
      // state; if setting the lease fails, this is not reached.
      gateway.syncWorkspaceDiagnosticsWatch()
      return { ok: true, workspacePath }
    },

    async 'ssh:auto-reconnect'() {
      const result = await services.sshReconnect
        .tryReconnectCurrentSshWorkspace('ipc_auto_reconnect')
        .catch((error) => {
          // Only a refused login gets a reason, which lets the page tell it from a lost
          // connection. `as const` keeps the literal type that the channel expects.
          const reason = isRefusal(error) ? ('login_refused' as const) : undefined
          return { ok: false as const, reason, error: messageOf(error) }
        })
      // The workspace and the gateway are read after the attempt and sent on failure too, so the
      // page can show where things stand either way.
      return { ...result, workspace: gateway.getWorkspace(), remoteGateway: runtime.getActiveRemoteGatewayWireInfo() }
    },

    async 'ssh:ensure-remote-gateway'() {
      // Must come before the attempt: this is an explicit request, and failures remembered from
      // earlier tries should not decide it.
      services.remoteGatewayPool.forgetFailures()
      try {
        const info = await runtime.ensureRemoteGatewayForCurrentWorkspace()
        // No info means that nothing was started. Thrown inside the `try`, it is answered by the
        // `catch` below in the same shape as a real failure, with its own code.
        if (!info) throw codedError('REMOTE_GATEWAY_SKIPPED', '远程工作空间未连接或无法注入 Remote Agent')
        return { ok: true, remoteGateway: wireInfo(info) }
      } catch (error) {
        return { ok: false, code: codeOf(error), error: messageOf(error), detail: textOf(fieldsOf(error).detail) }
      }
    },

    'ssh:remote-gateway-status'() {
      // This `sshConnected` is the workspace's view and decides `sshBackend`; the field of the
      // same name in the reply comes from the session manager.
      const { kind, workspacePath, sshConnected } = gateway.getWorkspace()
      const remoteGateway = runtime.getActiveRemoteGatewayStatus()
      const packRoot = getRemoteGatewayPackRoot()
      // Counts only while the workspace is connected; otherwise `sshBackend` is `none`, even if a
      // gateway is still listed.
      const connectedBackend = remoteGateway ? 'remote-gateway' : 'sftp'
      return {
        sshConnected: sshSessionManager.status().connected,
        workspaceKind: kind,
        workspacePath,
        sshBackend: sshConnected ? connectedBackend : 'none',
        remoteGateway,
        tunnelActive: remoteGateway !== null,
        packRoot,
        packExists: existsSync(packRoot),
      }
    },

    async 'ssh:remote-agent-log'(_page, { lines }) {
      // Keeps the count a whole number from 10 to 200, since it goes into a script: 500 gives 200,
      // 3 gives 10 and 42.6 gives 43. Text that is no number, a missing value and 0 all give 80.
      const count = Math.min(200, Math.max(10, Math.round(Number(lines)) || 80))
      return replyOf(async () => {
        const { stdout } = await sshSessionManager.execScript(logTailScript(REMOTE_LOG_DISPLAY_PATH, count), 10_000)
        return { log: stdout, path: REMOTE_LOG_DISPLAY_PATH }
      })
    },
  } satisfies Handlers<typeof SSH_CHANNELS>
}
