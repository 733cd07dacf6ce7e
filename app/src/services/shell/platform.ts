// The seam between the shell and a system: what the browser can't do is done by that system's adapter.

import type { Browser } from './browser/browser.ts'
import type { ScreenInfo } from './browser/protocol.ts'
import type { OpenSurface } from './floating/floating.ts'
import type { Frame, FrameOptions } from './frame.ts'
import { createAutostart } from './linux/autostart.ts'
import { createLinuxPlatform } from './linux/linux-platform.ts'
import type { Desktop, ShellOptions } from './shell.ts'
import { createWindowsPlatform } from './windows/windows-platform.ts'

/** Called once the browser has opened the window. Null when the adapter has not found it. */
export type TakeFrame = (screen: ScreenInfo | undefined) => Promise<Frame | null>

export interface Platform {
  desktop: Desktop
  /** Called while the browser starts. Null where windows keep the system's frame. */
  expectWindow(browser: Browser, options: FrameOptions): Promise<TakeFrame | null>
  /** Absent where no window can float. */
  openSurface?: OpenSurface
  dispose(): void
}

/** For a system without an adapter: no tray, no notices, no start at login, and the system's frame. */
const BARE_PLATFORM: Platform = {
  desktop: {
    createTray: () => ({ visible: false, setTooltip() {}, setMenu() {}, destroy() {} }),
    notify: async () => false,
    loginItem: { isSet: () => false, set() {} },
  },
  expectWindow: async () => null,
  dispose() {},
}

export function createPlatform(windowless: boolean, log: ShellOptions['log']): Platform {
  if (process.platform === 'win32') return createWindowsPlatform(log)
  if (process.platform !== 'linux') return BARE_PLATFORM
  if (!windowless) return createLinuxPlatform(log)
  return { ...BARE_PLATFORM, desktop: { ...BARE_PLATFORM.desktop, loginItem: createAutostart() } }
}
