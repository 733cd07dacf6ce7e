// The shell's adapter for Windows.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Platform } from '../platform.ts'
import type { ShellOptions } from '../shell.ts'
import { ensureWindowsNotificationAppId } from './app-id.ts'
import { expectBrowserWindow } from './browser-frame.ts'
import { RUN_KEY_ITEM } from './login-item.ts'
import { openLayeredSurface } from './surface.ts'
import { createTray, type WindowsTray } from './tray.ts'

export function createWindowsPlatform(log: ShellOptions['log']): Platform {
  let latest: WindowsTray | undefined

  /** It must be set before the icon is, from which the notices come. */
  function ensureAppId() {
    try {
      ensureWindowsNotificationAppId()
    } catch (error) {
      log.warn(`ensureWindowsNotificationAppId 失败: ${messageOf(error)}`)
    }
  }

  return {
    desktop: {
      createTray(options) {
        ensureAppId()
        latest = createTray(options, (error) => log.warn(`托盘创建失败: ${messageOf(error)}`))
        return latest.tray
      },
      async notify(notice) {
        ensureAppId()
        return latest?.notify(notice) ?? false
      },
      loginItem: RUN_KEY_ITEM,
    },
    async expectWindow(browser, options) {
      const life = new AbortController()
      void browser.ended.then(() => life.abort())
      return expectBrowserWindow(browser.isProcess, options, life.signal)
    },
    openSurface: openLayeredSurface,
    dispose: () => latest?.tray.destroy(),
  }
}
