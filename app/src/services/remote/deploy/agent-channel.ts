// Reaches the daemon's socket through the SSH connection itself: no port on the host, no tunnel on the desktop.
import type { Duplex } from 'node:stream'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../../foundation/base/with-timeout.ts'
import type { AgentHost } from './agent-host.ts'

/** On the connection that the host has now: after a reconnect it is another one. */
export function openAgentChannel(host: AgentHost, socketPath: string): Promise<Duplex> {
  return new Promise((resolve, reject) => {
    if (!host.status().connected) throw codedError('SSH_NOT_CONNECTED', 'SSH 会话未就绪，无法连接远端 Agent')
    const fail = (message: string) => reject(codedError('REMOTE_AGENT_CHANNEL_FAILED', message, { retryable: true }))
    try {
      host.getClient().openssh_forwardOutStreamLocal(socketPath, (error, channel) => {
        if (error) return fail(`远端 Agent 通道打不开（${socketPath}）：${error.message}`)
        channel.on('error', () => {}) // its close follows
        resolve(channel)
      })
    } catch (error) {
      fail(`远端 Agent 通道异常：${messageOf(error)}`)
    }
  })
}

/** A channel that opens proves that the connection lives and that the daemon listens. One that comes late is closed too. */
export async function probeAgentSocket(host: AgentHost, socketPath: string, timeoutMs = 3000): Promise<boolean> {
  const opened = openAgentChannel(host, socketPath).then((channel) => channel.resume().destroy())
  return (await withTimeout(opened, timeoutMs, { mode: 'null' })) !== null
}
