// Keeps the desktop program current: which feed is asked and when, and how the user hears of what was found.

import type { UpdateUiState } from '../../bridge/channels/updates.ts'
import { clampNumber } from '../../foundation/base/clamp.ts'
import { MINUTE_MS } from '../../foundation/base/durations.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { LONGEST_TIMER_MS } from '../../foundation/base/with-timeout.ts'
import type { AutoUpdater, DownloadedUpdate, DownloadProgress } from '../../services/update/auto-updater.ts'
import { getSelfNoNewPrivs, resolveSystemdRun } from '../../services/update/linux-deb-install.ts'
import type { AppConfig } from '../app-config.ts'
import { createUpdateInstall, type UpdateInstallDeps } from './update-install.ts'
import { createUpdateStates } from './update-state.ts'

const LONGEST_MINUTES = Math.floor(LONGEST_TIMER_MS / MINUTE_MS)

const NO_FEED = '未配置更新源（UPDATE_URL 或 deploy.json → updates）'

export interface AppUpdaterDeps extends Omit<UpdateInstallDeps, 'sendUpdateUiState' | 'dropPendingUpdate'> {
  autoUpdater: AutoUpdater
  config: Pick<AppConfig, Exclude<keyof AppConfig & `UPDATE_${string}`, 'UPDATE_PUBLIC_KEY'>>
  /** Null in a run from the sources, which is never updated. */
  installedExecutable: string | null
  pushState(state: UpdateUiState): void
  refreshTrayContextMenu(): void
  notifyUpdateTray(title: string, content: string, onClick: () => unknown): unknown
}

export type AppUpdater = ReturnType<typeof createAppUpdater>

/** A feed names a folder. */
function getUpdateFeedCandidates(...urls: string[]): string[] {
  const given = urls.map((url) => url.trim()).filter(Boolean)
  return [...new Set(given.map((url) => (url.endsWith('/') ? url : `${url}/`)))]
}

export function createAppUpdater(deps: AppUpdaterDeps) {
  const { autoUpdater, config, installedExecutable, log } = deps
  const feeds = getUpdateFeedCandidates(config.UPDATE_URL, config.UPDATE_URL_FALLBACK)
  const { sendUpdateUiState, getLastAppUpdateState } = createUpdateStates(deps.pushState)
  const installer = createUpdateInstall({ ...deps, sendUpdateUiState, dropPendingUpdate: () => setPending(null) })
  /** Only rises: the primary feed is not asked again before the next start. */
  let activeUpdateFeedIndex = 0
  let updateCheckTimer: NodeJS.Timeout | undefined
  let updateRetryTimer: NodeJS.Timeout | undefined
  let updateProgressBucket = -1
  let pendingUpdateInfo: DownloadedUpdate | null = null

  function setPending(update: DownloadedUpdate | null) {
    pendingUpdateInfo = update
    deps.refreshTrayContextMenu()
  }

  function sendReady({ version }: DownloadedUpdate) {
    sendUpdateUiState('ready', `新版本 v${version} 已下载，可安装并重启`, { version, percent: 100 })
  }

  function checkForUpdatesNow() {
    if (!installedExecutable) return log.info('开发模式，跳过更新检查')
    const feedUrl = feeds[activeUpdateFeedIndex]
    if (!feedUrl) return sendUpdateUiState('idle', NO_FEED)
    clearTimeout(updateRetryTimer)
    if (!pendingUpdateInfo) void autoUpdater.checkForUpdates(feedUrl)
    else if (!installer.isInstalling() && !installer.resendInstallError()) sendReady(pendingUpdateInfo)
  }

  async function installPendingUpdate(): Promise<boolean> {
    return !!pendingUpdateInfo && !!installedExecutable && installer.install(pendingUpdateInfo, installedExecutable)
  }

  /** Opens no dialog: the notice, the tray's entry and the window's display lead to the install. */
  function showRestartUpdateDialog(update: DownloadedUpdate) {
    if (installer.isInstalling()) return
    installer.clearInstallError()
    setPending(update)
    log.info(`更新 v${update.version} 已下载，等待安装`)
    sendReady(update)
    deps.notifyUpdateTray('Zolvar Agent', `新版本 v${update.version} 已就绪，点击安装`, installPendingUpdate)
  }

  function onProgress(progress: DownloadProgress) {
    const bucket = Math.floor(progress.percent / 10)
    if (bucket !== updateProgressBucket) log.info(`更新下载进度: ${progress.percent.toFixed(1)}%`)
    updateProgressBucket = bucket
    sendUpdateUiState('downloading', '正在下载更新…', progress)
  }

  function onFailure(error: unknown) {
    log.warn(`更新失败: ${messageOf(error)}`)
    sendUpdateUiState('error', messageOf(error))
    if (activeUpdateFeedIndex + 1 < feeds.length) {
      log.info(`改用备用更新源: ${feeds[++activeUpdateFeedIndex]}`)
      return checkForUpdatesNow()
    }
    const minutes = clampNumber(config.UPDATE_RETRY_MIN, 1, LONGEST_MINUTES, 15)
    log.info(`${minutes} 分钟后重试更新检查`)
    updateRetryTimer = setTimeout(checkForUpdatesNow, minutes * MINUTE_MS)
  }

  autoUpdater.events
    .on('checking', () => {
      log.info('正在检查更新')
      sendUpdateUiState('checking', '正在检查更新…', { percent: null })
    })
    .on('available', ({ version }) => {
      log.info(`发现新版本 v${version}`)
      updateProgressBucket = -1
      const start = { version, percent: 0, transferred: 0, total: 0 }
      sendUpdateUiState('downloading', `正在下载 v${version}…`, start)
    })
    .on('not-available', () => {
      log.info('已是最新版本')
      sendUpdateUiState('idle', '已是最新版本')
    })
    .on('progress', onProgress)
    .on('downloaded', showRestartUpdateDialog)
    .on('failed', onFailure)

  function beginChecks() {
    checkForUpdatesNow()
    const minutes = clampNumber(config.UPDATE_CHECK_INTERVAL_MIN, 15, LONGEST_MINUTES, 20)
    log.info(`每 ${minutes} 分钟检查一次更新`)
    updateCheckTimer = setInterval(checkForUpdatesNow, minutes * MINUTE_MS)
  }

  function setupAutoUpdater() {
    if (!feeds.length) return log.info('未配置更新源，跳过自动更新检查')
    log.info(`更新源: ${feeds[activeUpdateFeedIndex]}（共 ${feeds.length} 个）`)
    if (deps.platform === 'linux') {
      const way = resolveSystemdRun() ? '独立进程树（systemd-run）' : '本进程内'
      log.info(`NoNewPrivs=${getSelfNoNewPrivs() ?? '未知'}，安装方式: ${way}`)
    }
    if (!installedExecutable) return log.info('开发模式，跳过更新检查')
    const delayMs = clampNumber(config.UPDATE_CHECK_DELAY_SEC * 1000, 0, LONGEST_TIMER_MS, 0)
    updateCheckTimer = setTimeout(beginChecks, delayMs)
  }

  return {
    setupAutoUpdater,
    checkForUpdatesNow,
    installPendingUpdate,
    showRestartUpdateDialog,
    getPendingUpdateInfo: () => pendingUpdateInfo,
    getLastAppUpdateState,
    /** The next check finds it downloaded. */
    leaveForNextStart: () => setPending(null),
    /** At the program's end. */
    async stop() {
      clearTimeout(updateCheckTimer)
      clearTimeout(updateRetryTimer)
      if (pendingUpdateInfo) await installer.installOnQuit(pendingUpdateInfo)
    },
  }
}
