// The entry of the desktop program. It loads little, so that the browser and the core start while the rest is loaded.
import { endingSignals, takeLauncherNotes } from '../foundation/base/ending-signals.ts'
import { stackOf } from '../foundation/base/unknown-value.ts'
import { configure } from '../foundation/home/user-data-dir.ts'
import { createShell } from '../services/shell/create-shell.ts'
import { servePageFile } from '../services/shell/page-files.ts'
import type { Shell } from '../services/shell/shell.ts'
import { openMainLog } from './main-log.ts'
import { createQuitSequence } from './quit.ts'
import { claimSingleInstance } from './single-instance.ts'
import { MAIN_WINDOW_SIZE } from './window-size.ts'

const NOTICE_CHARS = 300

takeLauncherNotes()
// For whatever the agent signs: a passphrase asked for in the terminal behind the window would never be given.
delete process.env['GPG_TTY']
const userData = configure()
const log = openMainLog(userData)
log.info('应用启动中...')

// Until there is a window to bring forward, a second launch is remembered.
let showRequested = false
let showMainWindow = () => {
  showRequested = true
}
function onSecondLaunch(argumentsText: string) {
  log.info(`second-instance ${argumentsText}`)
  showMainWindow()
}
const quit = createQuitSequence(log)
if ((await claimSingleInstance({ userData, log, onSecondLaunch, isEnding: quit.hasBegun })) === 'duplicate') {
  log.info('检测到已有实例（命名管道），退出重复进程')
  process.exit(0)
}

for (const signal of endingSignals()) process.on(signal, () => quit.begin())
process.on('unhandledRejection', (reason) => log.error(`Unhandled rejection: ${stackOf(reason)}`))
process.on('uncaughtException', (error) => log.error(`Uncaught exception: ${stackOf(error)}`))

let shell: Shell | undefined

/** Whoever has started it from a menu sees no log. */
async function fail(reason: string) {
  log.error(`应用启动失败: ${reason}`)
  const { APP_ICON_PATH: iconPath } = await import('./app-icons.ts')
  const notice = {
    title: 'Zolvar Agent',
    body: `应用启动失败: ${reason}`.slice(0, NOTICE_CHARS),
    iconPath,
    onClick() {},
  }
  await shell?.desktop.notify(notice).catch(() => {})
  quit.begin(1)
}

try {
  const disableGpu = process.env['ZOLVAR_DISABLE_GPU'] === '1'
  if (disableGpu) log.info('ZOLVAR_DISABLE_GPU=1：禁用硬件加速')
  shell = createShell({
    userData,
    content: servePageFile,
    windowSize: MAIN_WINDOW_SIZE,
    disableGpu,
    log,
    onFailure: ({ message }) => void fail(message),
  })
  quit.onStep('shell', shell.quit)
  const { startCore } = await import('../entrances/core-start.ts')
  const core = quit.hasBegun() ? null : startCore(userData, log.info)
  quit.onStep('core', () => core?.bridge.stop())

  const { startDesktop } = await import('./desktop.ts')
  if (!quit.hasBegun()) {
    const desktop = startDesktop({ userData, log, shell, core, quit })
    showMainWindow = desktop.showMainWindow
    if (showRequested) showMainWindow()
    await desktop.started
  }
} catch (error) {
  void fail(stackOf(error))
}
