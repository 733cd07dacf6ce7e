// The services of a process without windows. Each is one step of `assembleServices` and, where something must be ended,
// one line of its `stop`.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { createMainCompactionAgent } from '../agent/context/compaction-agent.ts'
import { setLoopRunnerLog } from '../agent/run/loop-runner.ts'
import { createMainToolBridge } from '../agent/tool-calls/tool-bridge-main.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { ensureAgentHomeDirs } from '../foundation/home/agent-home.ts'
import { scheduleDefaultWorkspaceGc } from '../foundation/home/default-workspace-gc.ts'
import { createSecretStorage } from '../foundation/home/secret-storage.ts'
import { ensureZolvarMdInHome } from '../foundation/home/zolvar-md.ts'
import { setLlmCompleteBridge } from '../foundation/llm/llm-complete.ts'
import { getAgentLimits } from '../foundation/settings/agent-limits.ts'
import { setModelSettingsEncryptor } from '../foundation/settings/model-settings.ts'
import { describeLocalGatewayEndpoint, isEndpointListening } from '../gateway/endpoint.ts'
import { LocalGateway } from '../gateway/local-gateway.ts'
import { killActiveShellChildren } from '../services/commands/process-handles.ts'
import { type BootOptions, type StartingCore, UNAVAILABLE_CAPABILITIES } from './boot.ts'

export interface ServiceOptions extends BootOptions {
  userData: string
  workspacePath: string
  core: StartingCore | null
}

export async function assembleServices(options: ServiceOptions) {
  const { log, userData, workspacePath, core } = options
  const coreBridge = core?.bridge ?? null
  let gateway: LocalGateway | null = null
  let stopped = false

  /** In this order, and each even when another fails. */
  async function stop(): Promise<void> {
    if (stopped) return
    stopped = true
    // Commands lead process groups of their own: the end of this process would not be theirs.
    await settle(() => killActiveShellChildren())
    await settle(() => gateway?.stop())
    await settle(() => coreBridge?.stop())
  }

  async function start() {
    setLoopRunnerLog(log.warn)

    // The model settings hold credentials, so these come before anything that reads them.
    const keyFile = options.secretKeyFile || process.env['ZOLVAR_SECRET_KEY_FILE']?.trim()
    const secretStorage = createSecretStorage({ keyFile, log: log.warn })
    if (!secretStorage.isEncryptionAvailable())
      log.warn('未配置 ZOLVAR_SECRET_KEY_FILE：MCP / SSH / 频道凭据将无法保存（不会回退明文）')
    setModelSettingsEncryptor(secretStorage)

    // Before the gateway, which leaves out roots that don't exist.
    const readableDir = join(userData, 'gateway-readable')
    mkdirSync(readableDir, { recursive: true })
    ensureAgentHomeDirs(userData, workspacePath)
    seedUserRules()

    // Nobody can be asked here, so what the sandbox would ask about is refused.
    gateway = new LocalGateway({
      userDataPath: userData,
      readableDir,
      sandboxModeOverride: options.sandbox || null,
      log: log.info,
      logDebug: log.debug,
    })
    const { sandboxMode } = gateway.getPermissions()
    log.info(
      options.sandbox
        ? `沙箱档位已覆盖（仅本次运行，未落盘）：${sandboxMode}`
        : `沙箱档位：${sandboxMode}（无审批通道，越界动作一律拒绝）`,
    )

    if (core) {
      await core.started
      gateway.setRustCore(core.bridge)
      setLlmCompleteBridge(core.bridge)
      log.info(`zolvar-core 已启动：${core.binaryPath}`)
    }

    scheduleDefaultWorkspaceGc({ limits: getAgentLimits(userData), log })

    const compactionAgent = createMainCompactionAgent(userData, coreBridge)

    gateway.setWorkspace(workspacePath)
    if (await isEndpointListening(gateway.endpoint))
      log.warn(
        `本地 Gateway 端点 ${describeLocalGatewayEndpoint(gateway.endpoint)} 已被占用：` +
          '可能已有另一个Zolvar进程在使用同一数据目录（或桌面端正在运行）。headless 自身不受影响。',
      )
    gateway.start()

    log.info(`工作空间：${workspacePath}`)
    log.info(`数据目录：${userData}`)
    log.info(`无窗口模式不可用的能力：${UNAVAILABLE_CAPABILITIES.join('、')}`)
    return { gateway, secretStorage, compactionAgent }
  }

  function seedUserRules() {
    try {
      const { created, path } = ensureZolvarMdInHome()
      if (created) log.info(`已创建 zolvar.md：${path}`)
    } catch (error) {
      log.warn(`zolvar.md 初始化失败：${messageOf(error)}`)
    }
  }

  try {
    const services = await start()
    return {
      userData,
      workspacePath,
      coreBridge,
      ...services,
      /** A new one for each turn. Without a page, the tools of pages fail at once. */
      createToolBridge: () => createMainToolBridge({ gateway: services.gateway, userDataPath: userData }),
      /** Ends the commands that a session's tools are still waiting for. */
      stopCommands: (sessionId: string) => killActiveShellChildren({ sessionId }),
      stop,
    }
  } catch (error) {
    await stop()
    throw error
  }
}

async function settle(end: () => unknown) {
  try {
    await end()
  } catch {
    // the process is about to end, and with it whatever would not stop
  }
}
