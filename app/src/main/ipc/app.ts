// Serves the window's own controls, start at login, notices, the log viewer and the usage statistics.
import { clearCompactionTelemetry } from '../../agent/context/compaction-telemetry.ts'
import { clearToolTelemetry } from '../../agent/tool-calls/tool-telemetry.ts'
import type { Handlers } from '../../bridge/channel.ts'
import type { APP_CHANNELS, TokenTotals, UsageReport } from '../../bridge/channels/app.ts'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { usageToActivityPatch } from '../../foundation/llm/llm-usage-stats.ts'
import { cleanLogs, fetchAllLogs } from '../../foundation/logs/log-sources.ts'
import type { Page } from '../../services/shell/shell.ts'
import { type ActivityStatsStore, normalizeModelUsageKey } from '../activity-stats.ts'
import type { AutoLaunch } from '../auto-launch.ts'
import type { MainLog } from '../main-log.ts'
import type { WorkplaceMonitor } from '../monitor/workplace-monitor.ts'
import type { TrayNotify } from '../tray-notify.ts'
import type { WindowTray } from '../window-tray.ts'

export interface AppHandlerDeps {
  userData: string
  log: Pick<MainLog, 'warn' | 'path'>
  windowTray: WindowTray
  autoLaunch: AutoLaunch
  trayNotify: TrayNotify
  activityStats: ActivityStatsStore
  monitor: WorkplaceMonitor
}

/** Null for what is no finite number. */
function between(min: number, max: number, value: unknown): number | null {
  const number = Number(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : null
}

export function createAppHandlers({
  userData,
  log,
  windowTray,
  autoLaunch,
  trayNotify,
  activityStats,
  monitor,
}: AppHandlerDeps) {
  const { getMainWindow } = windowTray
  const isMaximized = () => getMainWindow()?.state.maximised ?? false

  function bookUsage(usage: UsageReport) {
    const model = usage.model || usage.modelId || usage.model_id
    const patch = usageToActivityPatch(usage, model)
    if (!patch) return
    if (!Object.keys(patch.modelUsage).length) patch.modelUsage = { [normalizeModelUsageKey(model)]: patch.tokensToday }
    activityStats.resetDailyStats()
    activityStats.bumpActivityStats(patch)
  }

  function tokenTotals(): TokenTotals {
    const stats = activityStats.getStats()
    return {
      tokensToday: stats.tokensToday,
      promptTokensToday: stats.promptTokensToday,
      completionTokensToday: stats.completionTokensToday,
      cachedTokensToday: stats.cachedTokensToday,
      modelUsageToday: stats.modelUsageToday,
      modelUsageMonth: stats.modelUsageMonth,
    }
  }

  return {
    'window:minimize': () => getMainWindow()?.minimise(),
    'window:maximize-toggle': () => getMainWindow()?.setMaximised(!isMaximized()),
    'window:hide': windowTray.closeMainWindow,
    'window:closes-to-tray': windowTray.closesToTray,
    'window:set-unsaved-edits': windowTray.noteUnsavedEdits,
    'window:set-language': (_page, language) => windowTray.setEnglish(language === 'en'),
    'window:is-maximized': isMaximized,
    'window:set-opacity'(_page, value) {
      const opacity = between(0.5, 1, value)
      if (opacity !== null) getMainWindow()?.setOpacity(opacity)
    },
    async 'window:set-zoom'(_page, value) {
      const factor = between(0.85, 1.5, value)
      try {
        if (factor !== null) await getMainWindow()?.setZoom(factor)
      } catch (error) {
        log.warn(`界面缩放设置失败: ${messageOf(error)}`)
      }
    },

    'app:get-auto-launch': autoLaunch.getAutoLaunchState,
    'app:set-auto-launch': (_page, enabled) => autoLaunch.setAutoLaunchEnabled(enabled !== false, { silent: true }),
    'app:get-version': () => APP_VERSION,
    'tray:notify': async (_page, { title, content }) => ({
      ok: true,
      channel: await trayNotify.notifyUpdateTray(title, content),
    }),

    // The path is never the page's to choose.
    'logs:fetch-all': (_page, options) => fetchAllLogs(userData, { ...options, mainLogPath: log.path }),
    'logs:clean': (_page, options) => cleanLogs(userData, { ...options, mainLogPath: log.path }),

    'stats:add-tokens'(_page, usage) {
      bookUsage(typeof usage === 'number' ? { totalTokens: usage } : usage)
      return tokenTotals()
    },
    'stats:clear'() {
      const cleared = {
        activity: activityStats.clearAllStats().ok,
        toolTelemetry: clearToolTelemetry(userData),
        compactionTelemetry: clearCompactionTelemetry(userData),
      }
      windowTray.pushStatus()
      log.warn(`统计信息已清空: ${JSON.stringify(cleared)}`)
      return { ok: true, cleared, clearedAt: Date.now() }
    },

    'workplace-monitor:get': () => ({ enabled: monitor.isWorkplaceMonitorEnabled() }),
    async 'workplace-monitor:set'(_page, { enabled }) {
      if (enabled !== undefined) await monitor.applyWorkplaceMonitorEnabled(enabled)
      return { enabled: monitor.isWorkplaceMonitorEnabled() }
    },
  } satisfies Handlers<typeof APP_CHANNELS, Page>
}
