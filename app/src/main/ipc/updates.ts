// Joins the updater to the window and the tray, and serves its channels.
import { join } from 'node:path'
import type { Handlers } from '../../bridge/channel.ts'
import type { UPDATE_CHANNELS } from '../../bridge/channels/updates.ts'
import { installedExecutable } from '../../foundation/base/app-root.ts'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { UPDATES_DIR } from '../../foundation/home/user-data-dir.ts'
import { createAutoUpdater } from '../../services/update/auto-updater.ts'
import type { DesktopFrame, DesktopOptions } from '../desktop.ts'
import { type AppUpdater, createAppUpdater } from '../updates/app-updater.ts'

export function startUpdater(
  { userData, log, quit }: Pick<DesktopOptions, 'userData' | 'log' | 'quit'>,
  { config, windowTray, trayNotify }: DesktopFrame,
) {
  const autoUpdater = createAutoUpdater({
    currentVersion: APP_VERSION,
    system: `${process.platform}-${process.arch}`,
    cacheDir: join(userData, UPDATES_DIR),
    publicKey: config.UPDATE_PUBLIC_KEY,
  })
  return createAppUpdater({
    autoUpdater,
    config,
    log,
    platform: process.platform,
    installedExecutable: installedExecutable(),
    getMainWindow: windowTray.getMainWindow,
    pushState: (state) => windowTray.sendRendererEvent('app:update-state', state),
    refreshTrayContextMenu: windowTray.refreshTrayContextMenu,
    notifyUpdateTray: trayNotify.notifyUpdateTray,
    mayQuit: windowTray.mayQuit,
    quit: () => quit.begin(),
  })
}

export function createUpdateHandlers({ updater }: { updater: AppUpdater }) {
  return {
    'app:check-updates'() {
      const pending = updater.getPendingUpdateInfo()
      if (pending) updater.showRestartUpdateDialog(pending)
      else updater.checkForUpdatesNow()
      return { ok: true, pending: !!pending, version: pending?.version ?? APP_VERSION }
    },
    'app:get-update-state'() {
      const pending = updater.getPendingUpdateInfo()
      const known = { currentVersion: APP_VERSION, pending: !!pending, version: pending?.version ?? null }
      return { ...known, ...updater.getLastAppUpdateState() }
    },
    'app:install-update': updater.installPendingUpdate,
  } satisfies Handlers<typeof UPDATE_CHANNELS>
}
