// Connecting to SSH hosts, looking around on them, port forwards, remembered logins and the agent daemon there.

import type { SshActions } from '../../gateway/ssh/ssh-actions.ts'
import type { SshReconnected } from '../../gateway/ssh/ssh-reconnect.ts'
import type { WorkspaceView } from '../../gateway/workspaces.ts'
import type { RemoteDeployProgress } from '../../services/remote/deploy/deploy-pack.ts'
import type { RemoteAgentWireInfo } from '../../services/remote/remote-agent-client.ts'
import type { RemoteGatewayStatus } from '../../services/remote/remote-gateway-manager.ts'
import type { ReconnectResult } from '../../services/ssh/auto-reconnect.ts'
import type { SshConnectIntent } from '../../services/ssh/connect-payload.ts'
import type { ForwardSpec } from '../../services/ssh/port-forwards.ts'
import type { SshCredentialsStore } from '../../services/ssh/ssh-logins.ts'
import { type IpcReply, push, request, shaped } from '../channel.ts'

export type AnswerOf<Action extends keyof SshActions> = Awaited<ReturnType<SshActions[Action]>>

/** A remembered login, without its secret. */
export interface SshProfileReply {
  authType: 'key' | 'password'
  privateKeyPath: string
  remember: boolean
  hasSecret: boolean
  canEncrypt: boolean
  storeCorrupt: boolean
  storeCorruptMessage: string
}

export interface RemoteGatewayStatusReply {
  sshConnected: boolean
  workspaceKind: WorkspaceView['kind']
  workspacePath: string | null
  /** What serves the files of the shown workspace. */
  sshBackend: 'remote-gateway' | 'sftp' | 'none'
  remoteGateway: RemoteGatewayStatus | null
  tunnelActive: boolean
  packRoot: string
  packExists: boolean
}

type AutoReconnectReply = (ReconnectResult | { ok: false; reason?: 'login_refused'; error: string }) & SshReconnected

export type EnsureRemoteGatewayReply =
  { ok: true; remoteGateway: RemoteAgentWireInfo } | { ok: false; code: string; error: string; detail: string }

export interface SessionLeaseRequest {
  sessionId: string
  active: boolean
  /** Left out: the session's binding. */
  workspacePath?: string | null
}

export const SSH_CHANNELS = {
  /** Answers the workspace that the session works in from now on; empty after a release. */
  setSessionRemoteLease: request<SessionLeaseRequest, { ok: true; workspacePath: string }>()('remote:session-lease'),
  sshAutoReconnect: request<void, AutoReconnectReply>()('ssh:auto-reconnect'),
  onGatewaySshReconnected: push<SshReconnected>()('gateway:ssh-reconnected'),
  sshEnsureRemoteGateway: request<void, EnsureRemoteGatewayReply>()('ssh:ensure-remote-gateway'),
  onSshRemoteAgentDeployProgress: push<RemoteDeployProgress>()('ssh:remote-agent-deploy-progress'),
  sshRemoteGatewayStatus: request<void, RemoteGatewayStatusReply>()('ssh:remote-gateway-status'),
  sshRemoteAgentLog: request<{ lines?: number }, IpcReply<{ log: string; path: string }>>()('ssh:remote-agent-log'),

  sshConnect: request<SshConnectIntent, AnswerOf<'connect'>>()('ssh:connect'),
  sshDisconnect: request<{ force?: boolean } | undefined, AnswerOf<'disconnect'>>()('ssh:disconnect'),
  sshStatus: request<void, AnswerOf<'status'>>()('ssh:status'),
  sshBrowse: shaped(request<{ path?: string }, AnswerOf<'browse'>>()('ssh:browse'), (path?: string) => ({ path })),
  sshHome: request<void, AnswerOf<'home'>>()('ssh:home'),
  setSshRemotePath: shaped(
    request<{ remotePath?: string }, WorkspaceView>()('workspace:set-ssh-remote'),
    (remotePath?: string) => ({ remotePath }),
  ),
  sshPortForwardAdd: request<ForwardSpec, AnswerOf<'portForwardAdd'>>()('ssh:port-forward-add'),
  sshPortForwardRemove: request<{ id: string }, AnswerOf<'portForwardRemove'>>()('ssh:port-forward-remove'),
  sshPortForwardList: request<void, AnswerOf<'portForwardList'>>()('ssh:port-forward-list'),
  sshGetProfile: request<{ host: string; port?: number; username: string }, SshProfileReply>()('ssh:get-profile'),
  sshCredentialsReset: request<void, ReturnType<SshCredentialsStore['resetStore']>>()('ssh:credentials-reset'),
}
