// Builds the services of the desktop program, joins them to the window, and opens their channels.

import type { KnowledgeMaintainer } from '../agent/knowledge/upkeep/maintainer.ts'
import { requestSandboxApproval, setLateSandboxApprovalHandler } from '../agent/tool-calls/renderer-tool-delegate.ts'
import { askerOf } from '../agent/turn/session-turns.ts'
import { AgentService } from '../entrances/agent-service.ts'
import { bootChannelsRuntime, type Channels } from '../entrances/channels/boot.ts'
import type { MobileBridge } from '../entrances/mobile/mobile-bridge.ts'
import { bootPeerRuntime } from '../entrances/peer/boot.ts'
import type { PeerCoordinator } from '../entrances/peer/coordinator.ts'
import type { Pet } from '../entrances/pet/pet.ts'
import type { PlansRuntime } from '../entrances/plans/runtime.ts'
import { createServices, type Services } from '../entrances/services.ts'
import { installedExecutable } from '../foundation/base/app-root.ts'
import { openDesktopSecrets } from '../foundation/home/desktop-secrets.ts'
import { gatewayReadableDir } from '../foundation/home/user-data-dir.ts'
import { createGatewayFileLogger } from '../foundation/logs/gateway-file-log.ts'
import { INDEX_UPKEEP } from '../gateway/index-upkeep.ts'
import type { BrowserService } from '../services/browser/browser-service.ts'
import { createComputerService } from '../services/computer/computer-service.ts'
import { migrateDesktopSkills } from '../services/skills/migrations.ts'
import { createTerminalPool, type TerminalPool } from '../services/terminal/terminal-pool.ts'
import { startBrowserService } from './browser.ts'
import { awaitCore, watchCore } from './core-watch.ts'
import type { DesktopFrame, DesktopOptions } from './desktop.ts'
import { type Alive, startAlive } from './ipc/alive.ts'
import { startKnowledgeMaintainer } from './ipc/knowledge.ts'
import { startMobileBridge } from './ipc/mobile.ts'
import { startPet } from './ipc/pet.ts'
import { startPlans } from './ipc/plans.ts'
import { startUpdater } from './ipc/updates.ts'
import { attachMediaProtocol } from './media-protocol.ts'
import { registerMainIpc } from './register-ipc.ts'
import type { AppUpdater } from './updates/app-updater.ts'
import { bootWorkspaceRemoteRuntime } from './workspace-remote-runtime.ts'

/** What the areas of channels are given. */
export type MainServices = Services &
  DesktopFrame &
  Channels &
  ReturnType<typeof bootWorkspaceRemoteRuntime> &
  Pick<DesktopOptions, 'log'> & {
    agentService: AgentService
    alive: Alive
    browser: BrowserService
    terminalPool: TerminalPool
    peer: PeerCoordinator | null
    knowledge: KnowledgeMaintainer
    mobileBridge: MobileBridge
    pet: Pet
    plans: PlansRuntime
    updater: AppUpdater
  }

export async function startMainServices({ userData, log, shell, core, quit }: DesktopOptions, frame: DesktopFrame) {
  const secretStorage = openDesktopSecrets({ userData, log })
  const watch = { log, quit, getMainWindow: frame.getMainWindow }
  const coreBridge = await awaitCore(core, watch)
  if (quit.hasBegun()) return null

  const gatewayOptions = {
    extraReadRoots: installedExecutable() ? [] : [process.cwd()],
    log: createGatewayFileLogger(gatewayReadableDir(userData), log.info),
    ...INDEX_UPKEEP,
  }
  const common = createServices({ userData, log, secretStorage, coreBridge, gatewayOptions })
  quit.onStep('services', common.stop)
  const terminalPool = createTerminalPool({ log: log.info })
  quit.onStep('terminals', terminalPool.stop)
  frame.windowTray.watchTerminals(terminalPool)
  const remote = bootWorkspaceRemoteRuntime(common, terminalPool, frame.windowTray.sendRendererEvent)
  quit.onStep('ssh', remote.stopRemoteRuntime)
  common.toolServices.sshActions = remote.sshActions
  common.turnServices.holdHostsForTurn = remote.sessionRemoteTransport.holdHostsForTurn
  const browser = startBrowserService({ shell, getMainWindow: frame.getMainWindow, log: log.info })
  quit.onStep('browser', browser.close)
  common.gateway.setBrowser(browser)
  common.gateway.setComputer(createComputerService({ log: log.info }))
  const agentService = new AgentService({ gateway: common.gateway, userDataPath: userData })
  const mobileBridge = startMobileBridge(agentService, userData, log)
  common.toolServices.getMobileBridge = () => mobileBridge
  quit.onStep('phones', () => mobileBridge.stop())
  const peer = bootPeerRuntime(common, { agentService })
  quit.onStep('peers', () => peer?.stop())
  void migrateDesktopSkills(userData, common.gateway.getWorkspace().workspacePath ?? '', log)
  const knowledge = startKnowledgeMaintainer(common, frame)
  common.turnServices.afterAgentRun = knowledge.afterAgentRun
  common.turnServices.onTurnEvent = (event) => frame.windowTray.sendRendererEvent('agent:background-turn', event)
  quit.onStep('knowledge', knowledge.stopSchedule)
  const plans = startPlans(common, frame, agentService)
  quit.onStep('plans', plans.stop)
  const alive = startAlive(common, frame, plans)
  quit.onStep('heartbeat', alive.stop)

  const channels = bootChannelsRuntime(common, (change) =>
    frame.windowTray.sendRendererEvent('channels:sessions-changed', change),
  )
  quit.onStep('channels', channels.channelRuntime.stopAll)
  const pet = startPet(common, shell, alive)
  quit.onStep('pet', pet.stop)
  const updater = startUpdater({ userData, log, quit }, frame)
  quit.onStep('updates', updater.stop)

  const services: MainServices = {
    ...common,
    ...frame,
    ...remote,
    ...channels,
    agentService,
    alive,
    browser,
    knowledge,
    mobileBridge,
    pet,
    plans,
    terminalPool,
    peer,
    updater,
    log,
  }
  joinToWindow(services)
  if (core) watchCore(core, { ...services, quit })
  registerMainIpc(shell.channels, services)
  attachMediaProtocol({ shell, gateway: common.gateway, log: log.info })
  channels.channelRuntime.startEnabled()
  return services
}

function joinToWindow({ gateway, agentService, mobileBridge, peer, windowTray, getMainWindow }: MainServices) {
  gateway.onEvent((event) => windowTray.sendRendererEvent('gateway:event', event))
  gateway.setSandboxApprovalChannel((request) =>
    requestSandboxApproval(getMainWindow()?.page, { ...request, asker: askerOf(request.sessionId ?? '') }),
  )
  setLateSandboxApprovalHandler((requestId, decision) => gateway.applyLateSandboxApproval(requestId, decision))
  mobileBridge.onPresence = (anyPaired) => windowTray.sendRendererEvent('mobile:paired', anyPaired)
  peer?.onEvent((event) => windowTray.sendRendererEvent('peer:event', event))
  agentService.setExecutor((task) =>
    windowTray.sendRendererAgentService('agent-service:submit-task', task, () =>
      agentService.abandonTask(task.requestId),
    ),
  )
  agentService.setCanceller((cancel) => windowTray.sendRendererAgentService('agent-service:cancel-task', cancel))
}
