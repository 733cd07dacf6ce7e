// Connecting to SSH hosts, looking around on them, port forwards and remembered logins.
import type { WorkspaceView } from '../../gateway/local-gateway.ts'
import type { SshActions } from '../../gateway/ssh-actions.ts'
import type { SshConnectIntent } from '../../services/ssh/connect-payload.ts'
import type { ForwardSpec } from '../../services/ssh/port-forwards.ts'
import type { SshCredentialsStore } from '../../services/ssh/ssh-logins.ts'
import { request, shaped } from '../channel.ts'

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

export const SSH_CHANNELS = {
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
