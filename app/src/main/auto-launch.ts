// Start at login: an installed program switches it on by itself, unless the user has switched it off.
import { join } from 'node:path'
import type { AutoLaunchState } from '../bridge/channels/app.ts'
import { atomicWriteFileSync } from '../foundation/base/atomic-file.ts'
import { readJsonFile } from '../foundation/base/json-file.ts'
import { fieldsOf, messageOf } from '../foundation/base/unknown-value.ts'
import type { Log } from '../foundation/logs/log.ts'
import type { AppWindow, BoxText, LoginItem } from '../services/shell/shell.ts'

const LOGIN_LAUNCH_ARGS = ['--open-at-login', '--hidden']
const PREFS_FILE = 'auto-launch-prefs.json'
const TEXTS = {
  title: ['开机自启', 'Start at login'],
  installedOnly: ['开机自启仅支持安装版', 'Only an installed program can start at login'],
  installHint: [
    '开发模式下无法设置开机自启，请使用安装包安装后再试。',
    'It cannot be set in a run from the sources. Install the program and try again.',
  ],
  ok: ['确定', 'OK'],
} as const

export interface AutoLaunchDeps {
  userData: string
  /** Null in a run from the sources, which never registers anything. */
  installedExecutable: string | null
  loginItem: LoginItem
  log: Pick<Log, 'info' | 'warn' | 'error'>
  getMainWindow(): Pick<AppWindow, 'page' | 'show' | 'ask'> | null
  refreshTrayContextMenu(): void
}

export type AutoLaunch = ReturnType<typeof createAutoLaunch>

export function createAutoLaunch(deps: AutoLaunchDeps) {
  const { installedExecutable: executable, loginItem, log, getMainWindow, refreshTrayContextMenu } = deps
  const prefsFile = join(deps.userData, PREFS_FILE)

  const isLoginItemLaunch = () => LOGIN_LAUNCH_ARGS.some((argument) => process.argv.includes(argument))
  const isAutoLaunchEnabled = () => executable !== null && loginItem.isSet()
  const hasOptedOut = () => fieldsOf(readJsonFile(prefsFile)).userOptOut === true

  function getAutoLaunchState(): AutoLaunchState {
    return { available: executable !== null, enabled: isAutoLaunchEnabled(), userOptOut: hasOptedOut() }
  }

  /** Replaces whatever an earlier version has registered. */
  function register(enabled: boolean) {
    loginItem.set(enabled && executable ? [executable, ...LOGIN_LAUNCH_ARGS] : null)
  }

  function migrateAutoLaunchRegistration() {
    if (!isAutoLaunchEnabled()) return
    try {
      register(true)
      log.info('开机自启注册表已整理为单一条目')
    } catch (error) {
      log.error(`设置开机自启失败: ${messageOf(error)}`)
    }
  }

  function ensureAutoLaunchEnabled() {
    if (!executable || hasOptedOut() || isAutoLaunchEnabled()) return
    try {
      register(true)
      if (!isAutoLaunchEnabled()) return log.warn('尝试自动开启开机自启后仍未生效，请检查系统权限或安装路径')
      log.info('检测到未开启开机自启，已自动开启')
      refreshTrayContextMenu()
    } catch (error) {
      log.error(`自动开启开机自启失败: ${messageOf(error)}`)
    }
  }

  function saveOptOut(userOptOut: boolean) {
    try {
      atomicWriteFileSync(prefsFile, JSON.stringify({ userOptOut }))
    } catch (error) {
      log.warn(`保存开机自启偏好失败: ${messageOf(error)}`)
    }
  }

  /** The box is drawn in the window, which may be hidden. */
  function tell(title: BoxText, text: BoxText, detail?: BoxText) {
    const window = getMainWindow()
    window?.show()
    void window?.ask({ title, text, detail, buttons: [TEXTS.ok], cancel: 0 })
  }

  function setAutoLaunchEnabled(enabled: boolean, { silent = false } = {}): { ok: boolean } & AutoLaunchState {
    if (!executable) {
      if (!silent) tell('Zolvar Agent', TEXTS.installedOnly, TEXTS.installHint)
      return { ok: false, ...getAutoLaunchState() }
    }
    try {
      register(enabled)
    } catch (error) {
      log.error(`设置开机自启失败: ${messageOf(error)}`)
      if (!silent) tell(TEXTS.title, messageOf(error))
      return { ok: false, ...getAutoLaunchState() }
    }
    saveOptOut(!enabled)
    log.info(`开机自启: ${enabled ? '已开启' : '已关闭'} ${executable}`)
    refreshTrayContextMenu()
    const state = getAutoLaunchState()
    getMainWindow()?.page?.send('app:auto-launch-changed', state)
    return { ok: true, ...state }
  }

  return {
    isLoginItemLaunch,
    isAutoLaunchEnabled,
    getAutoLaunchState,
    setAutoLaunchEnabled,
    toggleAutoLaunch: () => void setAutoLaunchEnabled(!isAutoLaunchEnabled()),
    migrateAutoLaunchRegistration,
    ensureAutoLaunchEnabled,
  }
}
