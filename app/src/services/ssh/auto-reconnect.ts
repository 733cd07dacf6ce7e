// Connects to the host of a saved workspace without asking anybody, with what a connect by hand would find.
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import type { SshTarget } from '../../foundation/workspace/target.ts'
import { resolveReconnectPayload, type SshConnectPayload } from './connect-payload.ts'
import { getSshConfigBlocks } from './ssh-config.ts'
import type { SshConnectionPool } from './ssh-connection-pool.ts'
import type { SshCredentialsStore } from './ssh-logins.ts'

export interface AutoReconnectDeps {
  sshPool: Pick<SshConnectionPool, 'probe' | 'isConnected' | 'connect'>
  credentialsStore: SshCredentialsStore
  log(line: string): void
}

export type ReconnectResult =
  | { ok: true; already?: true; reconnected?: true; authType?: string }
  | { ok: false; reason: 'not_ssh_workspace' | 'no_auth_method' | 'no_saved_credentials'; error?: string }

/** That the user has to connect by hand is an answer; a failure of the connection itself is thrown. */
export async function tryAutoReconnectSsh(
  target: SshTarget,
  { sshPool, credentialsStore, log }: AutoReconnectDeps,
): Promise<ReconnectResult> {
  await sshPool.probe(target)
  if (sshPool.isConnected(target)) return { ok: true, already: true }
  let payload: SshConnectPayload
  try {
    payload = resolveReconnectPayload(target, {
      credentialsStore,
      sshConfigBlocks: getSshConfigBlocks(),
      log: (line) => log(`[ssh-reconnect] ${line}`),
    })
  } catch (error) {
    log(`SSH 工作空间已保存但无法自动重连（${messageOf(error)}），需手动连接`)
    const reason = codeOf(error) === 'SSH_NO_AUTH_METHOD' ? 'no_auth_method' : 'no_saved_credentials'
    return { ok: false, reason, error: messageOf(error) }
  }
  await sshPool.connect(target, payload)
  log(`SSH 已自动重连 ${payload.username}@${payload.hostname}:${payload.port}`)
  return { ok: true, reconnected: true, authType: payload.authType }
}
