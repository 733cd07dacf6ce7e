// Gives the gateway its way to SSH hosts and their agent daemons, and starts it.
import type { Services } from '../entrances/services.ts'
import { APP_VERSION } from '../foundation/base/app-version.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { createHostWait } from '../gateway/ssh/host-wait.ts'
import { createRemoteGatewayRuntime } from '../gateway/ssh/remote-gateway-runtime.ts'
import { createSessionRemoteTransport } from '../gateway/ssh/session-remote-transport.ts'
import { createSshActions } from '../gateway/ssh/ssh-actions.ts'
import { createSshReconnect } from '../gateway/ssh/ssh-reconnect.ts'
import type { PackContext } from '../services/remote/deploy/deploy-pack.ts'
import {
  describeRemoteGatewayPack,
  getRemoteGatewayPackRoot,
  provideRemotePack,
} from '../services/remote/pack/local-pack.ts'
import { invalidateRemoteAgentsForEndpoint } from '../services/remote/remote-agent-client.ts'
import { createRemoteGatewayPool } from '../services/remote/remote-gateway-pool.ts'
import { createPortForwardManager } from '../services/ssh/port-forwards.ts'
import { createSshConnectionPool } from '../services/ssh/ssh-connection-pool.ts'
import { createSshCredentialsStore } from '../services/ssh/ssh-logins.ts'
import type { TerminalPool } from '../services/terminal/terminal-pool.ts'
import type { WindowTray } from './window-tray.ts'

const MAX_SSH_CONNECTIONS = 8

/**
 * Builds the parts in the order they need one another: pools, transport, runtime, reconnect. The
 * gateway gets them through its setters and is started last. What is returned shares these same
 * instances, and stopRemoteRuntime takes them down.
 */
export function bootWorkspaceRemoteRuntime(
  {
    userData: userDataPath,
    secretStorage,
    gateway,
    log,
  }: Pick<Services, 'userData' | 'secretStorage' | 'gateway' | 'log'>,
  terminalPool: Pick<TerminalPool, 'killForRemoteEndpoint'>,
  send: WindowTray['sendRendererEvent'],
) {
  // Serves only the log line below. A deployment gets its root from provideRemotePack, at the time
  // it asks for a context.
  const packRoot = getRemoteGatewayPackRoot()
  log.info(`Remote Agent 本地包: ${packRoot} ${describeRemoteGatewayPack(packRoot)}`)
  // A function and not a value: providing the pack may take time or fail, and so it does neither
  // while the program boots. Each call builds a new context.
  const buildRemoteGatewayPackContext = async (): Promise<PackContext> => ({
    packRoot: await provideRemotePack(log.warn),
    appVersion: APP_VERSION,
    // Progress goes only to a window that exists; `send` never creates one.
    onProgress: (progress) => send('ssh:remote-agent-deploy-progress', progress),
  })

  const remoteGatewayPool = createRemoteGatewayPool({ log: log.info })
  const portForwardManager = createPortForwardManager({ log: log.info })
  const credentialsStore = createSshCredentialsStore({ encryptor: secretStorage, userDataPath, log: log.warn })
  const sshPool = createSshConnectionPool({
    userDataPath,
    maxConnections: MAX_SSH_CONNECTIONS,
    log: log.info,
    // sshReconnect is declared further down, so this callback must not run before that line is
    // reached, or it throws a ReferenceError. Keep anything that opens or closes connections out
    // of the lines between. The terminals and agents of the closed endpoint are dropped before a
    // reconnect is scheduled.
    onTargetClose(endpointKey) {
      terminalPool.killForRemoteEndpoint(endpointKey)
      invalidateRemoteAgentsForEndpoint(endpointKey)
      gateway.broadcastEvent('ssh.connection_changed')
      sshReconnect.scheduleAfterClose(endpointKey)
    },
  })
  // The target is passed as a function, so the facade can ask for the one in force instead of
  // keeping the one from boot.
  const sshSessionManager = sshPool.createFacade(() => gateway.getEffectiveWorkspaceTarget())

  // Everything built from this works on the same pools and credentials; a second pool would have
  // connections that the others don't see.
  const base = { gateway, sshPool, remoteGatewayPool, credentialsStore }
  const awaitHost = createHostWait({ sshPool, credentialsStore, log: log.info })
  const transport = createSessionRemoteTransport({ ...base, buildRemoteGatewayPackContext, awaitHost, log: log.info })
  const runtime = createRemoteGatewayRuntime({ ...base, transport })
  const sshReconnect = createSshReconnect({
    ...base,
    transport,
    runtime,
    onReconnected: (event) => send('gateway:ssh-reconnected', event),
    log,
  })

  gateway.setSshManager(sshSessionManager)
  gateway.setSshConnectionPool(sshPool)
  gateway.setPortForwardManager(portForwardManager)
  // This and the setters below take functions without their object, so none of them may rely on
  // `this`. They are set before the start, so that the gateway has them from its first call on.
  gateway.setRemoteAgentInfoProvider(transport.getRemoteAgentInfoForScope)
  gateway.setHealRemoteAgentTransport(sshReconnect.healRemoteAgentTransport)
  gateway.setHostWait(transport.awaitHostOfCall)
  gateway.setLeasedSessionIdsProvider(transport.getLeasedSessionIds)
  gateway.setRemoteDisconnectGuard(transport.anyRemoteLeaseHeld)
  try {
    gateway.start()
    // Skipped when the start throws, as both stand in one `try`. The function still returns its
    // full result then.
    sshReconnect.scheduleAtStart()
  } catch (error) {
    log.error(`本地 Gateway 启动失败: ${messageOf(error)}`) // it still answers the calls of this process
  }

  return {
    sshConnectionPool: sshPool,
    sshCredentialsStore: credentialsStore,
    sshSessionManager,
    remoteGatewayPool,
    sessionRemoteTransport: transport,
    remoteGatewayRuntime: runtime,
    sshReconnect,
    awaitHost,
    sshActions: createSshActions({ ...base, transport, sshReconnect, sshSessionManager, portForwardManager, log }),
    /** The daemons go while their connections still stand: one that stayed would hold its index databases. */
    async stopRemoteRuntime() {
      // Comes first, so that no reconnect set earlier goes off while the daemons and connections
      // are being taken down.
      sshReconnect.disposeSshReconnectTimer()
      await remoteGatewayPool.stopAll()
      await sshPool.disconnectAll()
    },
  }
}
