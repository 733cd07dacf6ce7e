// Waits for a host that is being connected, or whose line has just dropped, and helps it back.
import { setTimeout as sleep } from 'node:timers/promises'
import { codeOf } from '../../foundation/base/unknown-value.ts'
import type { SshTarget } from '../../foundation/workspace/target.ts'
import { type AutoReconnectDeps, tryAutoReconnectSsh } from '../../services/ssh/auto-reconnect.ts'
import type { SshConnectionPool } from '../../services/ssh/ssh-connection-pool.ts'

export interface HostWaitDeps extends AutoReconnectDeps {
  sshPool: AutoReconnectDeps['sshPool'] & Pick<SshConnectionPool, 'isExpectedBack' | 'whenTried'>
}

export type HostWait = (target: SshTarget) => Promise<void>

const PAUSE_MS = 1000
/** A refused login is never tried again: that locks accounts. */
const HOST_IS_AWAY = [
  'SSH_CONN_REFUSED',
  'SSH_CONNECT_TIMEOUT',
  'SSH_HOST_UNREACHABLE',
  'SSH_HANDSHAKE_LOST',
  'SSH_JUMP_FORWARD_FAILED',
]

export const mayComeBack = (error: unknown) => HOST_IS_AWAY.includes(codeOf(error))

/** Whether the host is back the caller finds out itself. */
export function createHostWait(deps: HostWaitDeps): HostWait {
  return async (target) => {
    await deps.sshPool.probe(target)
    await deps.sshPool.whenTried(target)
    while (deps.sshPool.isExpectedBack(target)) {
      const error = await tryAutoReconnectSsh(target, deps).then(() => null, Object)
      if (!mayComeBack(error)) return
      await sleep(PAUSE_MS)
    }
  }
}
