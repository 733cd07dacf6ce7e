// The order in which the desktop program starts. The window opens first: its page loads while the services do, and
// its calls wait for their handlers.
import { isatty } from 'node:tty'
import type { StartingCore } from '../entrances/core-start.ts'
import { installedExecutable } from '../foundation/base/app-root.ts'
import { outliveUpgrades } from '../foundation/base/late-pieces.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { withTimeout } from '../foundation/base/with-timeout.ts'
import { getDeployConfig } from '../foundation/home/deploy-config.ts'
import { onFileMistake } from '../foundation/home/hand-written-file.ts'
import { setLlmUsageRecorder } from '../foundation/llm/llm-complete.ts'
import { cleanLogs } from '../foundation/logs/log-sources.ts'
import type { AppWindow, Shell } from '../services/shell/shell.ts'
import { createActivityStats } from './activity-stats.ts'
import { type AppConfig, getMonitorServerCandidates, loadAppConfig } from './app-config.ts'
import { createAutoLaunch } from './auto-launch.ts'
import { createRendererFreezeReporter } from './ipc/renderer-freeze.ts'
import type { MainLog } from './main-log.ts'
import { createWorkplaceMonitor } from './monitor/workplace-monitor.ts'
import type { QuitSequence } from './quit.ts'
import { createTrayNotify } from './tray-notify.ts'
import { createWindowTray, type WindowTray } from './window-tray.ts'

const LOAD_WAIT_MS = 5000
/** After the first seconds without an answer. */
const HUNG_WAIT_MS = 10_000
const LAST_WAIT_MS = 1000

export interface DesktopOptions {
  userData: string
  log: MainLog
  shell: Shell
  core: StartingCore | null
  quit: QuitSequence
}

export type DesktopFrame = ReturnType<typeof createDesktopFrame>

export function startDesktop(options: DesktopOptions) {
  const { shell, quit } = options
  const frame = createDesktopFrame(options)
  const { windowTray, activityStats, autoLaunch, monitor } = frame

  quit.onStep('tray', windowTray.destroyTray)
  quit.onStep('monitor', monitor.dispose)
  quit.onStep('statistics', activityStats.dispose)
  activityStats.loadActivityStats()
  setLlmUsageRecorder(activityStats.recordLlmUsageFromApi)
  const window = windowTray.createWindow()
  window.on('hung', () => void offerReload(window, frame.trayNotify))
  const loaded = new Promise<void>((resolve) => window.on('loaded', resolve))

  const registered = import('./main-services.ts').then(({ startMainServices }) => startMainServices(options, frame))
  shell.channels.holdUntil(registered)

  // Nothing of the rest may delay the first paint. A page that never loads must not cost the tray, the way to quit.
  const started = Promise.all([registered, withTimeout(loaded, LOAD_WAIT_MS, { mode: 'null' })]).then(([services]) => {
    if (!services || quit.hasBegun()) return
    outliveUpgrades('main/main-entry.ts', options.log.info)
    if (process.platform === 'linux' && installedExecutable() && !isatty(0))
      void import('./terminal-variables.ts')
        .then(({ takeTerminalVariables }) => takeTerminalVariables())
        .then(services.gateway.syncCoreConfig) // the core runs already
    cleanOldLogs(options)
    autoLaunch.migrateAutoLaunchRegistration()
    autoLaunch.ensureAutoLaunchEnabled()
    monitor.start()
    services.updater.setupAutoUpdater()
    return windowTray.createTray(services.updater)
  })
  return { showMainWindow: windowTray.showMainWindow, started }
}

/** A page that hangs takes no click and no key, and its window can't be closed either. */
async function offerReload(window: AppWindow, { notifyUpdateTray }: DesktopFrame['trayNotify']) {
  if (await window.answers(HUNG_WAIT_MS)) return
  await notifyUpdateTray('', '窗口没有响应。点击这里重新加载，正在运行的任务会停止', async () => {
    window.show()
    if (!(await window.answers(LAST_WAIT_MS))) window.endPage()
  })
}

/** What lies around the agent and needs none of its services. Nothing of it starts any work here. */
function createDesktopFrame({ userData, log, shell, quit }: DesktopOptions) {
  const config = loadAppConfig({ deployCfg: getDeployConfig() })
  log.info('应用就绪')
  logConfiguration(config, log)

  const getComputerId = () => config.COMPUTER_ID
  const getMainWindow = () => windowTray.getMainWindow()
  const activityStats = createActivityStats({ userData, log, onChanged: () => windowTray.pushStatus() })
  const rendererFreeze = createRendererFreezeReporter({ log, getMainWindow })
  const autoLaunch = createAutoLaunch({
    userData,
    installedExecutable: installedExecutable(),
    loginItem: shell.desktop.loginItem,
    log,
    getMainWindow,
    refreshTrayContextMenu: () => windowTray.refreshTrayContextMenu(),
  })
  const monitor = createWorkplaceMonitor({
    userData,
    log,
    activityStats,
    getComputerId,
    getMonitorServerCandidates: monitorServers,
    getTray: () => windowTray.getTray(),
    pushStatus: () => windowTray.pushStatus(),
  })
  const windowTray: WindowTray = createWindowTray({
    shell,
    log,
    getComputerId,
    autoLaunch,
    getStats: activityStats.getStats,
    isMonitorRegistered: monitor.isMonitorRegistered,
    rendererFreeze,
    quit: () => quit.begin(),
  })
  const trayNotify = createTrayNotify({
    inWindowLanguage: windowTray.inWindowLanguage,
    desktop: shell.desktop,
    log,
    getComputerId,
    getTray: windowTray.getTray,
    showMainWindow: windowTray.showMainWindow,
  })
  onFileMistake((mistake) => {
    log.warn(mistake)
    void trayNotify.notifyUpdateTray('配置文件有误', mistake)
  })
  return { config, activityStats, monitor, rendererFreeze, autoLaunch, windowTray, trayNotify, getMainWindow }
}

const monitorServers = () => getMonitorServerCandidates({ deployCfg: getDeployConfig() })

function logConfiguration(config: AppConfig, log: MainLog) {
  log.info(`配置 - 工位监控: ${monitorServers().join(' , ') || '(未配置)'}`)
  log.info(`配置 - Computer ID: ${config.COMPUTER_ID}`)
  if (!config.SERVER_URL)
    log.info(
      '工位监控未配置（可选 SERVER_URL 或 ~/.zolvar/deploy.json → monitor.serverUrl，见 deploy.defaults.example.json）',
    )
}

function cleanOldLogs({ userData, log }: DesktopOptions) {
  try {
    const { results, deletedArchives } = cleanLogs(userData, { mainLogPath: log.path })
    const lines = results.reduce((sum, result) => sum + ('removedLines' in result ? result.removedLines : 0), 0)
    if (lines || deletedArchives.length) log.info(`日志清理: 删除 ${lines} 行旧记录, 归档 ${deletedArchives.length} 个`)
  } catch (error) {
    log.warn(`启动时日志清理失败: ${messageOf(error)}`)
  }
}
