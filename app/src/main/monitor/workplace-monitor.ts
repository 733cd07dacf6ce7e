// The workplace monitor's switch, and what it switches: the counting of input, and the reports to a configured server.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { readOwnRecord } from '../../foundation/home/damaged-file.ts'
import { WORKPLACE_MONITOR_FILE } from '../../foundation/home/user-data-dir.ts'
import type { ActivityStatsStore } from '../activity-stats.ts'
import { createInputHook } from './input-hook.ts'
import type { Reporter, ReporterDeps } from './reporter.ts'

const STATUS_PUSH_MS = 1000

export interface WorkplaceMonitorDeps extends ReporterDeps {
  activityStats: Pick<ActivityStatsStore, 'getStats' | 'resetDailyStats' | 'bumpActivityStats'>
  getMonitorServerCandidates(): string[]
  pushStatus(): void
}

export type WorkplaceMonitor = ReturnType<typeof createWorkplaceMonitor>

export function createWorkplaceMonitor(deps: WorkplaceMonitorDeps) {
  const { userData, log, activityStats, getMonitorServerCandidates, pushStatus } = deps
  const file = join(userData, WORKPLACE_MONITOR_FILE)
  const inputHook = createInputHook(log, (counts) => {
    activityStats.resetDailyStats()
    activityStats.bumpActivityStats(counts)
  })
  const stored = readOwnRecord(file) ?? { enabled: !existsSync(file) } // a damaged choice may have been a no
  let enabled = stored.enabled !== false
  let disposed = false
  let reporter: Reporter | undefined
  let pushTimer: NodeJS.Timeout | undefined

  /** Without a server, nothing that could reach the network is even loaded. */
  async function ensureWorkplaceMonitorConnection() {
    const addresses = getMonitorServerCandidates()
    if (!addresses.length) return
    const { createReporter } = await import('./reporter.ts')
    if (!enabled || disposed) return
    reporter ??= createReporter(deps)
    for (const address of addresses) reporter.connect(address)
  }

  function switchOn() {
    inputHook.startKeystrokeMonitor()
    ensureWorkplaceMonitorConnection().catch((error) => log.error(`监控连接失败: ${messageOf(error)}`))
  }

  function switchOff() {
    reporter?.disconnectWorkplaceMonitor()
    return inputHook.stopKeystrokeMonitor()
  }

  return {
    isWorkplaceMonitorEnabled: () => enabled,
    isMonitorRegistered: () => reporter?.isRegistered() ?? false,

    /** A choice that cannot be stored changes nothing. */
    async applyWorkplaceMonitorEnabled(wanted: boolean) {
      atomicWriteFileSync(file, JSON.stringify({ enabled: wanted }, null, 2))
      enabled = wanted
      if (enabled) switchOn()
      else await switchOff()
    },

    start() {
      if (enabled) switchOn()
      pushTimer ??= setInterval(pushStatus, STATUS_PUSH_MS)
    },

    dispose() {
      disposed = true
      clearInterval(pushTimer)
      return switchOff()
    },
  }
}
