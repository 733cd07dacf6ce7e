// Gives the gateway its way to SSH hosts, and starts it.
import type { Services } from '../entrances/services.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { createSshActions } from '../gateway/ssh-actions.ts'
import { createPortForwardManager } from '../services/ssh/port-forwards.ts'
import { createSshConnectionPool } from '../services/ssh/ssh-connection-pool.ts'
import { createSshCredentialsStore } from '../services/ssh/ssh-logins.ts'
import type { TerminalPool } from '../services/terminal/terminal-pool.ts'

const MAX_SSH_CONNECTIONS = 8

export function bootWorkspaceRemoteRuntime(
  { userData: userDataPath, secretStorage, gateway, log }: Services,
  terminalPool: TerminalPool,
) {
  const portForwardManager = createPortForwardManager({ log: log.info })
  const sshConnectionPool = createSshConnectionPool({
    userDataPath,
    maxConnections: MAX_SSH_CONNECTIONS,
    log: log.info,
    onTargetClose: terminalPool.killForRemoteEndpoint,
  })
  const sshCredentialsStore = createSshCredentialsStore({ encryptor: secretStorage, userDataPath, log: log.warn })
  const sshSessionManager = sshConnectionPool.createFacade(() => gateway.getEffectiveWorkspaceTarget())

  gateway.setSshManager(sshSessionManager)
  gateway.setSshConnectionPool(sshConnectionPool)
  gateway.setPortForwardManager(portForwardManager)
  try {
    gateway.start()
  } catch (error) {
    log.error(`本地 Gateway 启动失败: ${messageOf(error)}`) // it still answers the calls of this process
  }

  const ssh = { portForwardManager, sshConnectionPool, sshCredentialsStore, sshSessionManager }
  return { ...ssh, sshActions: createSshActions({ ...ssh, gateway, log }) }
}
