// What a user can do with SSH: connect, look around, forward ports, and make a remote folder the workspace.
import { fieldsOf, messageOf, textOf } from '../foundation/base/unknown-value.ts'
import type { Log } from '../foundation/logs/log.ts'
import {
  resolveConnectPayload,
  type SshConnectIntent,
  type SshConnectPayload,
} from '../services/ssh/connect-payload.ts'
import type { ForwardSpec, PortForwardManager } from '../services/ssh/port-forwards.ts'
import { getSshConfigBlocks } from '../services/ssh/ssh-config.ts'
import type { SshConnectionPool, SshFacade } from '../services/ssh/ssh-connection-pool.ts'
import type { SshCredentialsStore } from '../services/ssh/ssh-logins.ts'
import type { SshStatus } from '../services/ssh/ssh-session-manager.ts'
import type { LocalGateway } from './local-gateway.ts'

export interface SshActionsDeps {
  gateway: Pick<LocalGateway, 'setSshWorkspace'>
  sshConnectionPool: SshConnectionPool
  sshSessionManager: SshFacade
  sshCredentialsStore: SshCredentialsStore
  portForwardManager: PortForwardManager
  log: Pick<Log, 'info' | 'warn'>
}

/** Not a failure: the user is asked, and connects again with `acceptNewHostKey`. */
export interface HostKeyQuestion {
  ok: false
  connected: false
  needHostKeyTrust: true
  hostKeyMismatch: boolean
  fingerprint: string
  /**
   * Present only when `hostKeyMismatch` is true; for an unknown host there is no earlier key to
   * compare with.
   */
  savedFingerprint?: string
  /** Of the machine that presented the key, which may be a jump host. */
  host: string
  port: number
  /**
   * Taken from the resolved login, not from the error, so it is the target's user even where
   * `host` names a jump host.
   */
  username: string
}

export type SshActions = ReturnType<typeof createSshActions>

export function createSshActions(deps: SshActionsDeps) {
  const { gateway, log, sshConnectionPool: pool, sshSessionManager: ssh } = deps
  const { sshCredentialsStore: credentialsStore, portForwardManager: forwards } = deps

  // Resolves the intent against saved logins and the SSH config, then connects. A host key that
  // needs the user's decision comes back as a value with `ok: false`; other failures are thrown,
  // so callers must handle both.
  async function connect(intent: SshConnectIntent) {
    const sshConfigBlocks = getSshConfigBlocks()
    const payload = resolveConnectPayload(intent, { credentialsStore, sshConfigBlocks, log: log.info })
    let session: SshStatus
    try {
      session = await ssh.connect(payload)
    } catch (error) {
      const question = hostKeyQuestion(error, payload.username)
      if (question) return question
      throw error
    }
    const { host, hostname, port, username, authType, jumps, config, warnings } = payload
    const viaJump = jumps.map((hop) => hop.hostname)
    // The status fields appear twice, spread at the top level and under `session`. The login is
    // saved or cleared only here, after the connection has succeeded, so a mistyped password is
    // not stored.
    return {
      ...session,
      session,
      credentialsWarning: rememberOrForget(payload),
      resolved: { host, hostname, port, username, authType, viaJump, fromSshConfig: config.matched, warnings },
    }
  }

  /** Answers a warning, if any: the connection stands whatever happens to the saved login. */
  function rememberOrForget(login: SshConnectPayload): string {
    try {
      // With `remember` set but neither password nor passphrase, nothing is written and nothing
      // cleared: an earlier profile stays as it was.
      if (!login.remember) credentialsStore.clearProfile(login.host, login.port, login.username)
      else if (login.password || login.passphrase) credentialsStore.saveProfile(login)
      return ''
    } catch (error) {
      log.warn(`[ssh] 保存登录信息失败（连接本身已成功）: ${messageOf(error)}`)
      return messageOf(error)
    }
  }

  /** The workspace stays on its host, and shows as not connected. */
  async function disconnect({ force }: { force?: boolean } = {}) {
    // Forwards go first, while the connection they were opened over can still be there. If
    // removing them rejects, the disconnect below is not reached.
    await forwards.removeAll()
    await ssh.disconnect()
    return { ok: true as const, forced: force === true }
  }

  /** Connected while any endpoint is, even when the workspace's own is not. */
  function status(): SshStatus {
    const own = ssh.status()
    if (own.connected) return own
    const other = pool.findConnectedEndpoint()
    // `connected: true` comes after the spread so that it wins over any such field of the
    // endpoint. Without an endpoint the answer is bare, and other details of the own status are
    // dropped.
    return other ? { ...other, connected: true } : { connected: false }
  }

  // Unlike `connect`, this answers a failure as a value, with a general code where the error
  // carries none.
  async function portForwardAdd({ localPort, remoteHost, remotePort }: ForwardSpec) {
    try {
      return { ok: true as const, forward: await forwards.addForward(ssh, { localPort, remoteHost, remotePort }) }
    } catch (error) {
      const errorCode = textOf(fieldsOf(error).code) || 'SSH_PORT_FORWARD_FAILED'
      return { ok: false as const, error: messageOf(error), errorCode }
    }
  }

  return {
    connect,
    disconnect,
    status,
    // Both a missing and an empty path mean the root of the host.
    browse: (remotePath?: string) => ssh.browse(remotePath || '/'),
    home: async () => ({ ok: true as const, home: await ssh.resolveHomeDir() }),
    portForwardAdd,
    portForwardRemove: ({ id }: { id: string }) => forwards.removeForward(id),
    portForwardList: () => ({ ok: true as const, forwards: forwards.listForwards() }),
    useWorkspace: (remotePath?: string) => gateway.setSshWorkspace(remotePath || '/'),
  }
}

/**
 * Null tells `connect` to rethrow the error.
 */
function hostKeyQuestion(error: unknown, username: string): HostKeyQuestion | null {
  const { code, fingerprint, savedFingerprint, host, port } = fieldsOf(error)
  const hostKeyMismatch = code === 'SSH_HOST_KEY_MISMATCH'
  if (!hostKeyMismatch && code !== 'SSH_HOST_KEY_UNKNOWN') return null
  // Error fields are untyped, so each is coerced. A missing port gives `Number(undefined)`, which
  // is NaN, and falls back to 22; "2222" becomes 2222.
  return {
    ok: false,
    connected: false,
    needHostKeyTrust: true,
    hostKeyMismatch,
    fingerprint: textOf(fingerprint),
    ...(hostKeyMismatch && { savedFingerprint: textOf(savedFingerprint) }),
    host: textOf(host),
    port: Number(port) || 22,
    username,
  }
}
