// One slot for each workspace root on an SSH host. The slots of one host all reach its one daemon.
import { codedError } from '../../foundation/base/coded-error.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { normalizeRemotePath, type SshTarget, sshGatewayKey, sshTargetKey } from '../../foundation/workspace/target.ts'
import type { AgentHost } from './deploy/agent-host.ts'
import type { PackContext } from './deploy/deploy-pack.ts'
import { type RemoteAgentInfo, remoteAgentKey } from './remote-agent-client.ts'
import { createRemoteGatewayManager, type RemoteGatewayManager } from './remote-gateway-manager.ts'

interface Slot {
  gatewayKey: string
  targetKey: string
  manager: RemoteGatewayManager
}

export type RemoteGatewayPool = ReturnType<typeof createRemoteGatewayPool>

/** A host that can't run the agent must not cost every turn another upload. */
const FAILURE_PAUSE_MS = 10 * 60_000

export function createRemoteGatewayPool({ log }: { log: (line: string) => void }) {
  const slots = new Map<string, Slot>()
  const failures = new Map<string, { error: unknown; until: number }>() // by endpoint
  const managerOf = (target: SshTarget) => slots.get(sshGatewayKey(target))?.manager
  const slotsOfEndpoint = (targetKey: string) => [...slots.values()].filter((slot) => slot.targetKey === targetKey)

  /** All are stopped before anything is waited for: one that lived on would start the daemon again. */
  async function stop(stopped: Slot[], what: string) {
    await Promise.all(
      stopped.map(async ({ gatewayKey, manager }) => {
        slots.delete(gatewayKey)
        await manager.stop()
        log(`Remote Gateway pool ${what} ${gatewayKey}`)
      }),
    )
  }

  const getInfoForTarget = (target: SshTarget) => managerOf(target)?.getInfo() ?? null

  return {
    /** Whether a daemon that runs can be used is the manager's decision alone. */
    async ensureForTarget(target: SshTarget, sshManager: AgentHost, pack: PackContext): Promise<RemoteAgentInfo> {
      const [gatewayKey, targetKey] = [sshGatewayKey(target), sshTargetKey(target)]
      if (!gatewayKey) throw codedError('REMOTE_GATEWAY_INVALID_TARGET', '无效的远程 Gateway 目标')
      const { manager } = slots.getOrInsertComputed(gatewayKey, () => {
        log(`Remote Gateway pool slot ${gatewayKey}`)
        const manager = createRemoteGatewayManager(target, log)
        return { gatewayKey, targetKey, manager }
      })
      const failure = failures.get(targetKey)
      if (failure && Date.now() < failure.until && !manager.getInfo()) throw failure.error
      try {
        return await manager.ensureRemoteGateway({ ...pack, sshManager })
      } catch (error) {
        const isOfHost = sshManager.status().connected && slots.get(gatewayKey)?.manager === manager
        if (isOfHost && !fieldsOf(error).retryable)
          failures.set(targetKey, { error, until: Date.now() + FAILURE_PAUSE_MS })
        throw error
      }
    },

    /** The user asks for another try. */
    forgetFailures: () => failures.clear(),

    getInfoForTarget,

    /**
     * For a call whose root need not be a session's: it borrows the socket of any live slot of the same login and
     * declares its own root, from which the daemon derives what it may touch. Null: the call goes over SFTP.
     */
    getInfoForWorkspace(target: SshTarget): RemoteAgentInfo | null {
      const targetKey = sshTargetKey(target)
      const live = slotsOfEndpoint(targetKey).flatMap(({ manager }) => manager.getInfo() ?? [])
      const info = getInfoForTarget(target) ?? live[0]
      const workspaceRoot = normalizeRemotePath(target.remotePath)
      return info ? { ...info, workspaceRoot, key: remoteAgentKey(targetKey, info.socketPath, workspaceRoot) } : null
    },

    /** Null unless its daemon is in effect. */
    getStatusForTarget(target: SshTarget) {
      const status = managerOf(target)?.getStatus()
      return status?.active ? status : null
    },

    stopForEndpoint: (target: SshTarget) => stop(slotsOfEndpoint(sshTargetKey(target)), 'stopped endpoint'),
    /** While the connections still stand. */
    stopAll: () => stop([...slots.values()], 'stopped'),
  }
}
