// The one main window and the tray icon that stands in for it while it is hidden.

import { hostname } from 'node:os'
import type { StatusPayload } from '../bridge/channels/app.ts'
import type { PushedEvents } from '../bridge/channels.ts'
import { APP_VERSION } from '../foundation/base/app-version.ts'
import { messageOf } from '../foundation/base/unknown-value.ts'
import { reportInEnglish } from '../foundation/english/in-english.ts'
import type { Log } from '../foundation/logs/log.ts'
import { readInjectedScript } from '../services/shell/page-files.ts'
import type { AppWindow, Shell, Tray, TrayMenuItem } from '../services/shell/shell.ts'
import type { ActivityStats } from './activity-stats.ts'
import { loadTrayIcon } from './app-icons.ts'
import type { AutoLaunch } from './auto-launch.ts'
import { buildEditContextMenuTemplate } from './edit-menu.ts'
import type { RendererFreezeReporter } from './ipc/renderer-freeze.ts'
import { createQuitQuestion } from './quit-question.ts'
import type { AppUpdater } from './updates/app-updater.ts'
import { MAIN_WINDOW_MIN_SIZE } from './window-size.ts'

const RELOAD_DELAY_MS = 300
/**
 * Goes to `answers` when the tray's quit asks whether the page still responds. This is also how
 * long a hung page can hold up that quit.
 */
const ANSWER_WAIT_MS = 1000

export interface WindowTrayDeps {
  shell: Pick<Shell, 'openWindow' | 'desktop'>
  log: Pick<Log, 'info' | 'error'>
  getComputerId(): string
  autoLaunch: Pick<AutoLaunch, 'isLoginItemLaunch' | 'isAutoLaunchEnabled' | 'toggleAutoLaunch'>
  getStats(): Readonly<ActivityStats>
  isMonitorRegistered(): boolean
  rendererFreeze: Pick<RendererFreezeReporter, 'reportRendererFreeze' | 'resetRendererBeat'>
  quit(): void
}

export type WindowTray = ReturnType<typeof createWindowTray>

/**
 * One closure holds the window, the tray, the updater and the language, and the returned functions
 * all work on these. A second call would start a separate set with its own window and tray.
 * createWindow comes before createTray where the icon should fit the screen, because the scale is
 * read from the window.
 */
export function createWindowTray(deps: WindowTrayDeps) {
  const { shell, log, getComputerId, autoLaunch, getStats, rendererFreeze, quit } = deps
  const quitQuestion = createQuitQuestion()
  let mainWindow: AppWindow | null = null
  // Remembers a wish to show the window that came before there was one. createWindow reads it into
  // `shown` and clears it, so a login launch, which otherwise starts hidden, still opens visibly
  // if showMainWindow was called first.
  let showMainWindowPending = false
  let isEnglish = false
  let tray: Tray | null = null
  let updater: AppUpdater | undefined
  // Stands for the tray of the moment. destroyTray aborts it, which also stops a createTray that
  // is still waiting for its icon.
  let trayLife = new AbortController()

  function createWindow(): AppWindow {
    const window = shell.openWindow({
      path: '/index.html',
      bridgeScript: readInjectedScript('bridge'),
      minSize: MAIN_WINDOW_MIN_SIZE,
      shown: showMainWindowPending || !autoLaunch.isLoginItemLaunch(),
      editMenu: buildEditContextMenuTemplate,
    })
    // Nothing sets this back to null, so a hidden window still counts as one and the functions
    // below keep sending to it.
    mainWindow = window
    showMainWindowPending = false

    window.on('maximisedChanged', pushMaxState)
    window.on('closing', () => void closeMainWindow())
    // Runs after a reload too: the new page knows nothing of what the old one was sent, so status
    // and maximised state go out again.
    window.on('loaded', () => {
      rendererFreeze.resetRendererBeat()
      pushStatus()
      pushMaxState()
    })
    window.on('shown', () => {
      pushMaxState()
      recoverMainWindowSurface('window-show')
      pushStatus()
    })
    window.on('hung', () =>
      rendererFreeze.reportRendererFreeze('unresponsive', { note: 'renderer main thread blocked' }),
    )
    window.on('crashed', (details) => {
      rendererFreeze.reportRendererFreeze('render-process-gone', details) // first: a reload leaves nothing to record
      // A page that ended with 'clean-exit' is left alone; for other reasons it is loaded again
      // after 300 ms.
      if (details.reason !== 'clean-exit') setTimeout(reloadCrashedPage, RELOAD_DELAY_MS)
    })
    return window
  }

  function reloadCrashedPage() {
    mainWindow?.reload().catch((error) => log.error(`渲染进程崩溃后重载失败 ${messageOf(error)}`))
  }

  function recoverMainWindowSurface(reason: string) {
    if (!mainWindow || mainWindow.state.loading) return
    log.info(`强制重绘主窗口表面（${reason}）`)
    mainWindow.repaint().catch((error) => log.error(`主窗口重绘失败 ${messageOf(error)}`))
  }

  function showMainWindow() {
    if (mainWindow) mainWindow.show()
    else showMainWindowPending = true
  }

  const hideMainWindow = () => mainWindow?.hide()
  const closesToTray = () => tray?.visible ?? false
  // Without a window there is nobody to ask, so the answer is yes.
  const mayQuit = async () => !mainWindow || quitQuestion.mayQuit(mainWindow)

  /** Where no tray icon is seen, this is the only way to quit. */
  async function closeMainWindow() {
    if (closesToTray()) hideMainWindow()
    else if (await mayQuit()) quit()
  }

  /** What works in the tray is out of sight. A page that hangs or never came can't ask, and may be the reason to quit. */
  async function quitFromTray() {
    // The order matters: a missing or loading page is ruled out before `answers` is awaited. While
    // the page loads, for example, canAsk is false and the quit follows at once, without a
    // question.
    const canAsk = mainWindow && !mainWindow.state.loading && (await mainWindow.answers(ANSWER_WAIT_MS))
    if (!canAsk || (await mayQuit())) quit()
  }

  // A minimised window counts as out of view even though it is `shown`. Without a window the
  // result is undefined, which callers treat as no.
  const isInView = () => mainWindow?.state.shown && !mainWindow.state.minimised

  /** Never creates or shows the window. */
  function sendRendererEvent<C extends keyof PushedEvents>(channel: C, payload: PushedEvents[C]): boolean {
    mainWindow?.page?.send(channel, payload)
    // True means that there is a window, not that a page received the payload: while `page` is
    // unset, the payload is dropped.
    return mainWindow !== null
  }

  /** For what must reach a page: creates the window when there is none, and waits for its page. */
  function sendRendererAgentService<C extends keyof PushedEvents>(
    channel: C,
    payload: PushedEvents[C],
    onPageGone?: () => void,
  ) {
    const window = mainWindow ?? createWindow()
    function send() {
      // The page is looked up only when sending, since a loading window may not have it yet.
      // Listening comes before sending, so that a page which goes away right after the event is
      // still noticed.
      if (onPageGone) window.page?.gone.addEventListener('abort', onPageGone)
      sendRendererEvent(channel, payload)
    }
    if (!window.state.loading) return send()
    // Taken off at its first call: 'loaded' fires again after each reload, and the same payload
    // would be sent once more.
    const off = window.on('loaded', () => {
      off()
      send()
    })
  }

  function pushMaxState() {
    sendRendererEvent('window-max-state', mainWindow?.state.maximised ?? false)
  }

  // Nothing is gathered for a window out of view; the 'shown' handler calls this again, so a
  // window coming back catches up.
  function pushStatus() {
    if (isInView()) sendRendererEvent('status', statusOf(getComputerId(), deps.isMonitorRegistered(), getStats()))
  }

  function checkOrInstallUpdate() {
    if (updater?.getPendingUpdateInfo()) void updater.installPendingUpdate()
    else updater?.checkForUpdatesNow()
  }

  const inWindowLanguage = (text: string) => (isEnglish ? reportInEnglish(text) : text)

  function setEnglish(wanted: boolean) {
    if (wanted === isEnglish) return
    isEnglish = wanted
    // Labels are translated while the menu is built, so a tray that already exists needs a new
    // menu to change language.
    tray?.setMenu(trayMenu())
  }

  const trayMenu = () =>
    trayRows().map((row) => (row === 'separator' ? row : { ...row, label: inWindowLanguage(row.label) }))

  // Labels are fixed when the menu is built, but checkOrInstallUpdate looks for a pending update
  // again at the click. After a change to the update or to auto-launch, refreshTrayContextMenu
  // brings the labels up to date.
  function trayRows(): TrayMenuItem[] {
    const autoLaunchLabel = `开机自启: ${autoLaunch.isAutoLaunchEnabled() ? '已开启' : '已关闭'}`
    return [
      { label: `ZolvarAgent v${APP_VERSION}` },
      'separator',
      { label: '打开ZolvarAgent', run: showMainWindow },
      { label: '隐藏窗口', run: hideMainWindow },
      'separator',
      { label: autoLaunchLabel, run: autoLaunch.toggleAutoLaunch },
      'separator',
      { label: updater?.getPendingUpdateInfo() ? '安装更新并重启' : '检查更新', run: checkOrInstallUpdate },
      { label: '退出', run: quitFromTray },
    ]
  }

  async function createTray(appUpdater: AppUpdater) {
    updater = appUpdater
    destroyTray()
    // Taken after destroyTray, which puts a new controller in place; the signal from before it
    // would already be aborted.
    const { signal } = trayLife
    const icon = await loadTrayIcon((await mainWindow?.scaleFactor()) ?? 1)
    // The tray may have been destroyed during the wait. If two calls overlap, the second aborts
    // the signal of the first, which stops here, and only one icon appears.
    if (signal.aborted) return
    tray = shell.desktop.createTray({
      icon,
      tooltip: `ZolvarAgent - ${getComputerId()}`,
      menu: trayMenu(),
      onActivate: () => (isInView() ? hideMainWindow() : mainWindow?.show()),
      onSessionEnd() {
        // The installer removes the present version first, and would be ended with the session half-way.
        appUpdater.leaveForNextStart()
        quit()
      },
    })
  }

  function destroyTray() {
    trayLife.abort()
    trayLife = new AbortController()
    tray?.destroy()
    tray = null
  }

  return {
    createWindow,
    getMainWindow: () => mainWindow,
    showMainWindow,
    closesToTray,
    closeMainWindow,
    mayQuit,
    noteUnsavedEdits: quitQuestion.noteUnsavedEdits,
    watchTerminals: quitQuestion.watchTerminals,
    setEnglish,
    inWindowLanguage,
    pushStatus,
    sendRendererEvent,
    sendRendererAgentService,
    createTray,
    getTray: () => tray && { setTooltip: (text: string) => tray?.setTooltip(inWindowLanguage(text)) },
    refreshTrayContextMenu: () => tray?.setMenu(trayMenu()),
    destroyTray,
  }
}

function statusOf(computerId: string, registered: boolean, stats: ActivityStats): StatusPayload {
  // The reset date is left out of the payload and the month goes under another name; the remaining
  // fields are passed on unchanged.
  const { lastResetDate: _, lastResetMonth: statsMonth, ...counters } = stats
  return { registered, computerId, hostname: hostname(), ...counters, statsMonth, version: APP_VERSION }
}
