// Turns a downloaded update into an installed one, as each system needs it, and ends the program for that.

import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { isAnyTurnUnderWay } from '../../agent/turn/session-turns.ts'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { Log } from '../../foundation/logs/log.ts'
import { activeShellChildren } from '../../services/commands/process-handles.ts'
import type { AppWindow } from '../../services/shell/shell.ts'
import type { DownloadedUpdate } from '../../services/update/auto-updater.ts'
import { isDescribedBy } from '../../services/update/feed-client.ts'
import {
  EXIT_FILE_CHANGED,
  EXIT_OLDER,
  getSelfNoNewPrivs,
  installDebInCleanTree,
  installDebInOwnTree,
  manualInstallCommand,
  relaunchInCleanTree,
  relaunchInOwnTree,
  resolveSystemdRun,
} from '../../services/update/linux-deb-install.ts'
import { launchUpdateBootstrap, startInstaller } from '../../services/update/update-bootstrap/launch.ts'
import type { UpdateStates } from './update-state.ts'

const QUIT_DELAY_MS = 800
const IDLE_CHECK_MS = 500
const UI_THEME_READ_TIMEOUT_MS = 1500
const THEME_KEY = 'zolvia.theme.v1'

const STARTING = '正在启动安装程序…'
const WAITING = '更新已安装，等正在运行的任务结束后重启'
const MISSING = '找不到已下载的安装包'
const CHANGED = '安装包在下载之后被改动，已拒绝安装；请重新检查更新'
const OLDER = '安装包的版本低于已安装的版本，已拒绝安装'
const NO_RIGHTS = '本进程 NoNewPrivs=1（pkexec/sudo 无法提权），且没有可用的 systemd 用户实例'

/** The file must be installed in no way, not by hand either. */
const UNUSABLE = 'UPDATE_FILE_UNUSABLE'
const FAILED = 'UPDATE_INSTALL_FAILED'

export interface UpdateInstallDeps {
  log: Pick<Log, 'info' | 'warn' | 'error'>
  platform: NodeJS.Platform
  getMainWindow(): Pick<AppWindow, 'readStored'> | null
  /** Asks the user when work would be lost. */
  mayQuit(): Promise<boolean>
  quit(): void
  sendUpdateUiState: UpdateStates['sendUpdateUiState']
  /** The next check then downloads it again. */
  dropPendingUpdate(): void
}

/** A goal's next round begins a moment after the one before. */
async function untilIdle(isBusy: () => boolean) {
  for (let quiet = 0; quiet < 2; quiet = isBusy() ? 0 : quiet + 1) await sleep(IDLE_CHECK_MS)
}

export function createUpdateInstall(deps: UpdateInstallDeps) {
  const { log, platform, sendUpdateUiState } = deps
  /** From the request until it has failed, or until the program's end. */
  let underWay: Promise<boolean> | null = null
  /** Linux only: every check shows it again, so that the way out stays in view. */
  let lastInstallError: { message: string; debPath: string; command: string } | null = null

  async function assertUnchanged(update: DownloadedUpdate) {
    if (!(await isDescribedBy(update, update.path)))
      throw codedError(UNUSABLE, existsSync(update.path) ? CHANGED : MISSING)
  }

  async function installDeb(update: DownloadedUpdate, exePath: string, systemdRun: string | null) {
    const givenUp = new Set(activeShellChildren) // the user has just agreed to that
    const isBusy = () => isAnyTurnUnderWay() || !activeShellChildren.isSubsetOf(givenUp)
    const install = systemdRun ? installDebInCleanTree(systemdRun, update) : installDebInOwnTree(update)
    const { exitCode, reason } = await install
    if (exitCode === EXIT_FILE_CHANGED) throw codedError(UNUSABLE, CHANGED)
    if (exitCode === EXIT_OLDER) throw codedError(UNUSABLE, OLDER)
    if (exitCode !== 0) throw codedError(FAILED, `自动安装失败（${reason}）`)

    // The password may have taken minutes, and the user, a plan or a phone may have started a task meanwhile. What it has
    // left running in the background, such as a training, would end with the program.
    if (isBusy()) sendUpdateUiState('installing', WAITING)
    await untilIdle(isBusy)
    log.info(systemdRun ? 'deb 安装完成，正在用独立进程树重启应用' : 'deb 安装完成，正在重启应用')
    const { ok, command } = await (systemdRun ? relaunchInCleanTree(systemdRun, exePath) : relaunchInOwnTree(exePath))
    if (!ok) throw codedError(FAILED, `安装已完成，但自动重启失败；可手动启动：${command}`)
    setTimeout(deps.quit, QUIT_DELAY_MS)
  }

  /** Does not wait for the password. */
  function installOnLinux(update: DownloadedUpdate, exePath: string) {
    const systemdRun = resolveSystemdRun()
    if (!systemdRun && getSelfNoNewPrivs() === 1) throw codedError(FAILED, NO_RIGHTS)
    installDeb(update, exePath, systemdRun).catch((error) => failInstall(update, error))
  }

  async function installOnWindows({ path, version }: DownloadedUpdate) {
    const stored = deps.getMainWindow()?.readStored(THEME_KEY)
    const theme = (await withTimeout(stored, UI_THEME_READ_TIMEOUT_MS, { mode: 'null' })) === 'dark' ? 'dark' : 'light'
    try {
      launchUpdateBootstrap({ installerPath: path, version, fromVersion: APP_VERSION, theme })
    } catch (error) {
      log.warn(`更新引导程序未能启动，改为直接运行安装包: ${messageOf(error)}`)
      await startInstaller(path, { silent: false }).catch(() => Promise.reject(error))
    }
    setTimeout(deps.quit, QUIT_DELAY_MS)
  }

  /** False when there is none. */
  function resendInstallError(): boolean {
    if (!lastInstallError) return false
    const { message, debPath, command } = lastInstallError
    const fields = { manualCommand: command || null, installerPath: debPath, percent: null }
    const wayOut = command && `；可手动安装：${command}。装好后请重启本程序`
    sendUpdateUiState('error', message + wayOut, fields)
    return true
  }

  function failInstall({ path }: DownloadedUpdate, error: unknown) {
    underWay = null
    log.error(`更新安装失败: ${messageOf(error)}`)
    if (codeOf(error) === UNUSABLE) deps.dropPendingUpdate()
    else if (platform === 'linux') {
      const command = /\.deb$/i.test(path) ? manualInstallCommand(path) : ''
      lastInstallError = { message: messageOf(error), debPath: path, command }
      if (command) log.info(`可手动安装: ${command}`)
    }
    if (!resendInstallError())
      sendUpdateUiState('error', messageOf(error), { manualCommand: null, installerPath: null })
  }

  async function attempt(update: DownloadedUpdate, exePath: string): Promise<boolean> {
    if (!(await deps.mayQuit())) {
      underWay = null
      return false
    }
    lastInstallError = null
    sendUpdateUiState('installing', STARTING, { version: update.version, percent: null })
    try {
      await assertUnchanged(update)
      await (platform === 'linux' ? installOnLinux(update, exePath) : installOnWindows(update))
      return true
    } catch (error) {
      failInstall(update, error)
      return false
    }
  }

  return {
    /** A second request gets the first one's answer. */
    install: (update: DownloadedUpdate, exePath: string) => (underWay ??= attempt(update, exePath)),
    isInstalling: () => underWay !== null,
    resendInstallError,
    clearInstallError() {
      lastInstallError = null
    },
    /** Not on Linux, where it would ask for a password when the user has left. */
    async installOnQuit(update: DownloadedUpdate) {
      if (platform === 'linux' || underWay !== null) return
      await assertUnchanged(update)
      await startInstaller(update.path, { silent: true })
    },
  }
}
