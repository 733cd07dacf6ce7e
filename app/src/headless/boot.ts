// Assembles the services of a process without windows, and takes them down again. Each service is one step of
// `bootHeadless` and, where it must be ended, one line of `stop`.
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { ensureAgentHomeDirs, zolvarDefaultWorkspaceDir } from '../agent-home.ts'
import { type CoreBridge, createCoreBridge } from '../core-bridge.ts'
import { isRustCoreEnabled, resolveZolvarCoreBinary } from '../core-bridge-path.ts'
import { scheduleDefaultWorkspaceGc } from '../default-workspace-gc.ts'
import type { LocalGateway } from '../gateway/local-gateway.ts'
import { resolveUserDataDir } from '../user-data-dir.ts'
import { ensureZolvarMdInHome } from '../zolvar-md.ts'
import type { HeadlessLogger } from './log.ts'
import { createSecretStorage } from './secret-storage.ts'

/** For the log only: nothing consults it. */
export const UNAVAILABLE_CAPABILITIES: readonly string[] = Object.freeze([
  'browser_*（需桌面外壳的内嵌浏览器）',
  'computer_*（需桌面截图 / 输入）',
  'camera_look（需手机端连接）',
  'desktop_camera_look（需本机摄像头与 ffmpeg）',
  'desktop_camera_ptz（需带云台的本机摄像头：DirectShow / v4l2-ctl）',
  'agent_clarify / session_new / session_set_workspace（Renderer-only）',
])

export interface BootOptions {
  log: HeadlessLogger
  userData?: string
  workspace?: string
  /** For this process only; the stored permissions stay as they are. */
  sandbox?: string
  secretKeyFile?: string
  /** False: without a core the boot goes on without one. */
  requireCore?: boolean
}

export type HeadlessBoot = Awaited<ReturnType<typeof bootHeadless>>

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

function makeDir(path: string): string {
  mkdirSync(path, { recursive: true })
  return path
}

/** What has been started so far. */
interface Running {
  coreBridge: CoreBridge | null
  gateway: LocalGateway | null
}

export async function bootHeadless(options: BootOptions) {
  const { log } = options
  const running: Running = { coreBridge: null, gateway: null }
  const stop = createStop(running)
  try {
    const userData = makeDir(resolveUserDataDir({ overrideDir: options.userData }))
    const givenWorkspace = options.workspace || process.env['ZOLVAR_WORKSPACE']?.trim()
    const workspacePath = makeDir(resolve(givenWorkspace || zolvarDefaultWorkspaceDir()))

    // A process start takes its time, and so does loading the services: they go side by side.
    const coreBinary = isRustCoreEnabled() ? resolveZolvarCoreBinary() : null
    const coreStarted = coreBinary ? startCore(coreBinary, userData, running, log) : null
    if (!coreStarted && options.requireCore !== false) throw coreMissing()
    const [
      { setLoopRunnerLog },
      { setLlmCompleteBridge },
      { getAgentLimits },
      { createMainCompactionAgent },
      { createMainToolBridge },
      { describeLocalGatewayEndpoint, isEndpointListening },
      { LocalGateway },
      { killActiveShellChildren },
      { setModelSettingsEncryptor },
    ] = await Promise.all([
      import('../agent/loop-runner.ts'),
      import('../agent/llm-complete.ts'),
      import('../agent/agent-limits.ts'),
      import('../agent/compaction-agent.ts'),
      import('../agent/tool-bridge-main.ts'),
      import('../gateway/endpoint.ts'),
      import('../gateway/local-gateway.ts'),
      import('../gateway/process-handles.ts'),
      import('../model-settings.ts'),
    ])
    setLoopRunnerLog(log.warn)

    // Credentials. The model settings hold some, so this comes before anything reads them.
    const keyFile = options.secretKeyFile || process.env['ZOLVAR_SECRET_KEY_FILE']?.trim()
    const secretStorage = createSecretStorage({ keyFile, log: log.warn })
    if (!secretStorage.isEncryptionAvailable())
      log.warn('未配置 ZOLVAR_SECRET_KEY_FILE：MCP / SSH / 频道凭据将无法保存（不会回退明文）')
    setModelSettingsEncryptor(secretStorage)

    // Agent home. The gateway takes only folders that are there for its roots.
    ensureAgentHomeDirs(userData, workspacePath)
    seedUserRules(log)

    // Gateway. Nobody can be asked, so what the sandbox would ask about is refused.
    const gateway = new LocalGateway({
      userDataPath: userData,
      readableDir: makeDir(join(userData, 'gateway-readable')),
      sandboxModeOverride: options.sandbox || null,
      log: log.info,
      logDebug: log.debug,
    })
    running.gateway = gateway
    const { sandboxMode } = gateway.getPermissions()
    log.info(
      options.sandbox
        ? `沙箱档位已覆盖（仅本次运行，未落盘）：${sandboxMode}`
        : `沙箱档位：${sandboxMode}（无审批通道，越界动作一律拒绝）`,
    )

    // Core
    await coreStarted
    const { coreBridge } = running
    if (coreBridge) {
      gateway.setRustCore(coreBridge)
      setLlmCompleteBridge(coreBridge)
      log.info(`zolvar-core 已启动：${coreBinary}`)
    }

    scheduleDefaultWorkspaceGc({ limits: getAgentLimits(userData), log })
    const compactionAgent = createMainCompactionAgent(userData, coreBridge)

    // The gateway's listener. This process calls the gateway directly and needs it only for others.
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
    return {
      userData,
      workspacePath,
      gateway,
      coreBridge,
      secretStorage,
      compactionAgent,
      /** A new one for each turn. Without a page, the tools of pages fail at once. */
      createToolBridge: () => createMainToolBridge({ gateway, userDataPath: userData }),
      /** Ends what the tools of a session have started and still wait for. */
      stopCommands: (sessionId: string) => killActiveShellChildren({ sessionId }),
      stop,
    }
  } catch (error) {
    await stop()
    throw error
  }
}

/** Ends the services in this order, and each even when another fails. */
function createStop(running: Running) {
  let stopped = false
  return async function stop(): Promise<void> {
    if (stopped) return
    stopped = true
    if (running.gateway) {
      // Commands lead process groups of their own: the end of this process would not be theirs.
      const { killActiveShellChildren } = await import('../gateway/process-handles.ts')
      await killActiveShellChildren()
      await settle(() => running.gateway?.stop())
    }
    await settle(() => running.coreBridge?.stop())
  }
}

async function settle(end: () => unknown) {
  try {
    await end()
  } catch {
    // the process is about to end, and with it whatever would not stop
  }
}

function startCore(binaryPath: string, userData: string, running: Running, log: HeadlessLogger): Promise<void> {
  const bridge = createCoreBridge({ binaryPath, log: log.info })
  running.coreBridge = bridge
  const started = bridge.start()
  started.catch(() => {}) // whoever waits for the start meets the failure
  // The ledger opens while this process is still loading; the gateway sends the rest of the configuration.
  bridge.configure({ data_dir: userData }).catch(() => {})
  return started
}

function coreMissing() {
  const message = 'zolvar-core 未就绪：请设置 ZOLVAR_CORE_BIN 或把 bin/zolvar-core 放到探测路径（见 docs/HEADLESS.md）'
  return Object.assign(new Error(message), { code: 'CORE_UNAVAILABLE' })
}

function seedUserRules(log: HeadlessLogger) {
  try {
    const { created, path } = ensureZolvarMdInHome()
    if (created) log.info(`已创建 zolvar.md：${path}`)
  } catch (error) {
    log.warn(`zolvar.md 初始化失败：${messageOf(error)}`)
  }
}
