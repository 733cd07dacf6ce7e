// What a process without windows adds to the common services: its key file, its workspace, its sandbox mode, and an
// executor for the tasks that a window would run.

import type { PlanRecord, PlanRunResult } from '../agent/plans/plan-record.ts'
import { AgentService } from '../entrances/agent-service.ts'
import type { StartingCore } from '../entrances/core-start.ts'
import { createLocalExecutor } from '../entrances/local-executor.ts'
import { bootPeerRuntime } from '../entrances/peer/boot.ts'
import { tellPhonesOfPlan } from '../entrances/plans/plan-end.ts'
import { createServices } from '../entrances/services.ts'
import { outliveUpgrades } from '../foundation/base/late-pieces.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { withTimeout } from '../foundation/base/with-timeout.ts'
import type { CoreBridge } from '../foundation/core-client/core-bridge.ts'
import { hasDesktopKey, openDesktopSecrets } from '../foundation/home/desktop-secrets.ts'
import { onFileMistake } from '../foundation/home/hand-written-file.ts'
import { createSecretStorage } from '../foundation/home/secret-storage.ts'
import { describeLocalGatewayEndpoint, isEndpointListening } from '../gateway/endpoint.ts'
import type { LocalGateway } from '../gateway/local-gateway.ts'
import type { BootOptions } from './boot.ts'
import type { WebUi } from './web/web-ui.ts'

/** For the stopped tasks to note their end in their sessions. */
const TASKS_END_LIMIT_MS = 3000
const FIRST_RESTART_PAUSE_MS = 500
const LONGEST_RESTART_PAUSE_MS = 60_000

export interface HeadlessServiceOptions extends BootOptions {
  userData: string
  workspacePath: string
  core: StartingCore | null
}

interface CoreKeeper extends Pick<HeadlessServiceOptions, 'log'> {
  gateway: Pick<LocalGateway, 'setCore'>
  hasEnded(): boolean
}

/** Nobody is there to be asked, and without the core nothing runs. One that keeps ending is started ever more rarely. */
function keepCoreRunning(core: CoreBridge, { gateway, log, hasEnded }: CoreKeeper) {
  let pauseMs = FIRST_RESTART_PAUSE_MS
  let startedAt = Date.now()

  function restartSoon() {
    if (Date.now() - startedAt > LONGEST_RESTART_PAUSE_MS) pauseMs = FIRST_RESTART_PAUSE_MS
    setTimeout(restart, pauseMs).unref()
    pauseMs = Math.min(2 * pauseMs, LONGEST_RESTART_PAUSE_MS)
  }

  async function restart() {
    if (hasEnded()) return
    startedAt = Date.now()
    try {
      await core.start()
      gateway.setCore(core) // sends it its configuration
      log.info('zolvar-core 已重新启动')
    } catch (error) {
      log.warn(`zolvar-core 重新启动失败：${messageOf(error)}`)
      restartSoon()
    }
  }

  core.onExit((lastWords) => {
    if (hasEnded()) return
    log.warn(lastWords)
    restartSoon()
  })
}

export async function assembleServices(options: HeadlessServiceOptions) {
  const { log, userData, workspacePath, core } = options
  const keyFile = options.secretKeyFile || process.env['ZOLVAR_SECRET_KEY_FILE']?.trim()
  const secretStorage =
    !keyFile && hasDesktopKey(userData)
      ? openDesktopSecrets({ userData, log })
      : createSecretStorage({ keyFile, log: log.warn })
  if (!secretStorage.isEncryptionAvailable())
    log.warn('未配置 ZOLVAR_SECRET_KEY_FILE：MCP / SSH / 频道凭据将无法保存（不会回退明文）')

  outliveUpgrades('headless/main.ts', log.info)
  onFileMistake(log.warn)

  // It grows with what has started, so that a boot that fails leaves nothing behind either.
  let stop = async () => core?.bridge.stop()
  let hasEnded = false
  try {
    const gatewayOptions = {
      sandboxModeOverride: options.sandbox || null, // nobody can be asked here, so what it would ask about is refused
      diagnosesChanges: Boolean(options.web), // else nothing shows diagnostics or puts them into a prompt
      // Else the index is brought up to date when the agent asks for it.
      ...(options.web && (await import('../gateway/index-upkeep.ts')).INDEX_UPKEEP),
    }
    const services = createServices({ userData, log, secretStorage, coreBridge: core?.bridge ?? null, gatewayOptions })
    const { gateway } = services
    const { sandboxMode } = gateway.getPermissions()
    log.info(
      options.sandbox
        ? `沙箱档位已覆盖（仅本次运行，未落盘）：${sandboxMode}`
        : `沙箱档位：${sandboxMode}（无审批通道，越界动作一律拒绝）`,
    )

    const agentService = new AgentService({ gateway, userDataPath: userData })
    const { model, route } = options
    const executor = createLocalExecutor({ ...services, agentService, workspacePath, model, route, log: log.info })
    agentService.setExecutor(executor.executor)
    agentService.setCanceller(executor.canceller)
    const { isBrief } = options
    const peer = bootPeerRuntime(services, { agentService, workspacePath, unattended: true, isBrief })
    stop = async () => {
      await peer?.stop()
      await core?.bridge.stop()
    }

    // All of the above was done while the core started; what follows needs it.
    const [isTaken] = await Promise.all([isEndpointListening(gateway.endpoint), core?.started])
    gateway.setWorkspace(workspacePath) // it is stored, which a boot that failed must not do
    if (core) {
      log.info(`zolvar-core 已启动：${core.binaryPath}`)
      keepCoreRunning(core.bridge, { gateway, log, hasEnded: () => hasEnded })
    }
    if (isTaken)
      log.warn(
        `本地 Gateway 端点 ${describeLocalGatewayEndpoint(gateway.endpoint)} 已被占用：` +
          '可能已有另一个Zolvar进程在使用同一数据目录（或桌面端正在运行）。headless 自身不受影响。',
      )
    gateway.start()
    let web: WebUi | undefined
    const onFinished = (plan: PlanRecord, result: PlanRunResult) => tellPhonesOfPlan(agentService, plan, result)
    const plans = options.plans
      ? (await import('../entrances/plans/runtime.ts')).bootPlansRuntime(services, { onFinished })
      : null
    if (plans) log.info('定时计划调度器已启动')

    const booted = { ...services, workspacePath, agentService, executor, peer }
    stop = async () => {
      hasEnded = true
      plans?.stop()
      await withTimeout(executor.abortAll(), TASKS_END_LIMIT_MS, { mode: 'null' })
      web?.stop()
      await peer?.stop()
      await services.stop()
    }
    if (options.web) web = await (await import('./web/web-ui.ts')).startWebUi(booted, options)

    return { ...booted, plans, mobileBridge: web?.mobileBridge ?? null, stop }
  } catch (error) {
    await stop()
    throw error
  }
}
