// Brings peers up for either program. It waits for nothing, and a failure here never stops the program.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { AgentService } from '../agent-service.ts'
import type { Services } from '../services.ts'
import { createPeerCoordinator, type PeerCoordinator, type PeerCoordinatorDeps } from './coordinator.ts'

export interface PeerBootOptions extends Pick<PeerCoordinatorDeps, 'isBrief'> {
  agentService: AgentService
  /** Nobody is at a screen to answer a request for trust. */
  unattended?: boolean
  /** Until the gateway has one. */
  workspacePath?: string
}

/** Call it before the first turn can start: it gives the tools their coordinator. */
export function bootPeerRuntime(
  { userData, gateway, toolServices, log }: Services,
  { agentService, unattended, workspacePath = '', isBrief }: PeerBootOptions,
): PeerCoordinator | null {
  try {
    const coordinator = createPeerCoordinator({
      userDataPath: userData,
      getWorkspacePath: () => gateway.getWorkspace().workspacePath ?? workspacePath,
      rpc: gateway.invokeRpc,
      agentService,
      limits: () => getAgentLimits(userData),
      isBrief,
      log: log.info,
    })
    if (unattended) logTrustPosture(coordinator, log)
    toolServices.peerCoordinator = coordinator
    agentService.peerNameIn = coordinator.peerNameIn
    void start(coordinator, log)
    return coordinator
  } catch (error) {
    log.error(`内网 agent 互通初始化失败：${messageOf(error)}`)
    return null
  }
}

function logTrustPosture({ settings, settingsFile }: PeerCoordinator, log: Log) {
  if (!settings().autoTrust)
    return log.info(`内网互通：授权采用人工确认（autoTrust=false，清单见 ${settingsFile} 同目录 trusted-peers.json）`)
  log.warn(
    '内网互通：本机没有「确认对方」界面，授权默认值 autoTrust=true —— ' +
      '同网段内未表态的对端可直接让本机跑一轮（明确 deny 仍拦）。' +
      `要收回到人工确认：把 ${settingsFile} 的 autoTrust 改成 false；要完全静默：enabled:false。`,
  )
}

async function start(coordinator: PeerCoordinator, log: Log) {
  try {
    await coordinator.start()
    const { name, port } = coordinator.status()
    if (port) log.info(`内网 agent 互通已启动: ${name} @ :${port}`)
  } catch (error) {
    log.warn(`内网 agent 互通启动失败：${messageOf(error)}`)
  }
}
