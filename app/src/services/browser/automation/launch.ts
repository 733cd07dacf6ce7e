// Loads the driver, at first need, and starts the first installed browser that it can.
import { join } from 'node:path'
import type { Browser, LaunchOptions } from 'playwright-core'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { findBrowser, folderOfConfined } from '../../shell/browser/find-browser.ts'
import { browserEnvironment } from '../../shell/browser/profile.ts'

export type Channel = 'chrome' | 'msedge' | 'chromium'

const CHANNELS: Channel[] =
  process.platform === 'win32' ? ['msedge', 'chrome', 'chromium'] : ['chrome', 'msedge', 'chromium']

/** Loads nothing: every turn asks for the browser's status. */
export function isDriverAvailable(): boolean {
  try {
    return Boolean(import.meta.resolve('playwright-core'))
  } catch {
    return false
  }
}

async function loadDriver() {
  try {
    return (await import('playwright-core')).chromium
  } catch (cause) {
    const message = '缺少浏览器自动化模块：请重新安装 Zolvar Agent；开发环境请运行 npm install 安装依赖。'
    throw codedError('PLAYWRIGHT_MISSING', message, { cause })
  }
}

/** "chromium" is the browser that shows the program's own window, else the driver's own. */
function programOf(channel: Channel): LaunchOptions {
  if (channel !== 'chromium') return { channel }
  try {
    const folder = folderOfConfined()
    return { executablePath: findBrowser(), downloadsPath: folder && join(folder, 'zolvaragent-downloads') }
  } catch {
    return {}
  }
}

export async function launchBrowser(
  headless: boolean,
  log: (line: string) => void,
): Promise<{ browser: Browser; channel: Channel }> {
  const driver = await loadDriver()
  const options: LaunchOptions = {
    headless,
    env: browserEnvironment(),
    chromiumSandbox: process.getuid?.() !== 0, // as root the browser does not start with it
    // The program has its own order of quitting.
    handleSIGINT: false,
    handleSIGTERM: false,
    handleSIGHUP: false,
  }
  const attempts: string[] = []
  for (const channel of CHANNELS) {
    log(`browser launch: 尝试启动 ${channel}`)
    try {
      return { browser: await driver.launch({ ...options, ...programOf(channel) }), channel }
    } catch (error) {
      const [reason] = messageOf(error).split('\n') // the rest is the driver's whole log
      attempts.push(`· ${channel}: ${reason}`)
    }
  }
  const advice =
    '浏览器启动失败：请安装 Microsoft Edge 或 Google Chrome（开发环境可运行 npx playwright-core install chromium）。'
  throw codedError('PLAYWRIGHT_LAUNCH_FAILED', [advice, ...attempts].join('\n'))
}
