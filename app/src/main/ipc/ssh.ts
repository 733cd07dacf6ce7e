// The window's road to the SSH actions and to the remembered logins.
import type { Handlers } from '../../bridge/channel.ts'
import type { SSH_CHANNELS } from '../../bridge/channels/ssh.ts'
import type { MainServices } from '../main-services.ts'

export function createSshHandlers({ sshActions, sshCredentialsStore }: MainServices) {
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
  } satisfies Handlers<typeof SSH_CHANNELS>
}
