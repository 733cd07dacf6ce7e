// The shell's adapter for Linux: windows through X11, tray and notices through the session bus.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import type { Platform } from '../platform.ts'
import type { ShellOptions } from '../shell.ts'
import { createAutostart } from './autostart.ts'
import { type Display, openDisplay } from './display.ts'
import { connectNotices } from './notices.ts'
import { openSessionBus, type SessionBus } from './session-bus.ts'
import { createTray } from './tray.ts'
import { expectX11Window } from './x11-frame.ts'

export function createLinuxPlatform(log: ShellOptions['log']): Platform {
  // Each connection is made at its first use. The promise is kept rather than its result, so calls
  // that come while it is opening share it.
  let display: Promise<Display | null> | undefined
  let sessionBus: Promise<SessionBus | null> | undefined
  let notices: Promise<Awaited<ReturnType<typeof connectNotices>> | null> | undefined

  // The null is kept like a success: after one failure there is no second attempt, and the warning
  // is logged once.
  function withoutDisplay(error: unknown) {
    log.warn(`无法连接 X11，窗口保留系统边框: ${messageOf(error)}`)
    return null
  }

  return {
    desktop: {
      createTray: (options) => createTray(options, (error) => log.warn(`托盘创建失败: ${messageOf(error)}`)),
      async notify(notice) {
        sessionBus ??= openSessionBus()
        // Without a bus this stays null, and each notice is answered with false.
        notices ??= sessionBus.then((session) => session && connectNotices(session.bus))
        return (await notices)?.(notice) ?? false
      },
      loginItem: createAutostart(),
    },
    async expectWindow(browser, options) {
      if (!process.env.DISPLAY) return null
      display ??= openDisplay().catch(withoutDisplay)
      const opened = await display
      // Ends with the browser, so that the listeners and late answers for its window stop having
      // an effect.
      const life = new AbortController()
      void browser.ended.then(() => life.abort())
      return opened && expectX11Window(opened, browser.isProcess, options, life.signal)
    },
    openSurface: process.env.DISPLAY
      ? async (options) => (await import('./x11-surface.ts')).openX11Surface(options)
      : undefined,
    dispose() {
      // Chained to the promise, so a connection that is still opening is closed once it is there,
      // and one never asked for is not opened.
      void display?.then((opened) => opened?.close())
      void sessionBus?.then((session) => session?.bus.close())
    },
  }
}
