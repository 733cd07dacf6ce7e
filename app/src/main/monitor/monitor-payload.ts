// Everything that a monitor server is told about this computer.
import { cpus, freemem, hostname, networkInterfaces, totalmem, uptime } from 'node:os'
import { APP_VERSION } from '../../foundation/base/app-version.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { ActivityStats } from '../activity-stats.ts'

const NO_MAC = '00:00:00:00:00:00'
const UNKNOWN_SYSTEM = { mac: '', clientIp: '127.0.0.1', cpu: 0, memory: 0 }

export type SystemInfo = typeof UNKNOWN_SYSTEM

const percent = (part: number, whole: number) => Math.min(100, Math.max(0, Math.round((100 * part) / whole) || 0))

function cpuTimes() {
  let [busy, all] = [0, 0]
  for (const { times } of cpus()) {
    const working = times.user + times.nice + times.sys + times.irq
    busy += working
    all += working + times.idle
  }
  return { busy, all }
}

/** The processor's load is that since the call before. */
export function createSystemProbe(log: Pick<Log, 'error'>) {
  let times = cpuTimes()

  return function getSystemInfo(): SystemInfo {
    try {
      const before = times
      times = cpuTimes()
      const active = Object.values(networkInterfaces())
        .flat()
        .find((one) => one?.family === 'IPv4' && !one.internal && one.mac !== NO_MAC)
      return {
        ...UNKNOWN_SYSTEM,
        ...(active && { mac: active.mac, clientIp: active.address }),
        cpu: percent(times.busy - before.busy, times.all - before.all),
        memory: percent(totalmem() - freemem(), totalmem()),
      }
    } catch (error) {
      log.error(`获取系统信息失败: ${messageOf(error)}`)
      return UNKNOWN_SYSTEM
    }
  }
}

/** Field by field, so that a counter which is added to the statistics does not leave the computer by itself. */
export const buildMonitorPayload = (computerId: string, system: SystemInfo, stats: Readonly<ActivityStats>) => ({
  computerId,
  mac: system.mac,
  hostname: hostname(),
  clientIp: system.clientIp,
  cpu: system.cpu,
  memory: system.memory,
  uptime: Math.round(uptime()),
  keystrokes: stats.keystrokesToday,
  keystrokesToday: stats.keystrokesToday,
  mouseClicks: stats.mouseClicksToday,
  clientVersion: APP_VERSION,
  tokensToday: stats.tokensToday,
  tokensTotal: stats.tokensTotal,
  promptTokensToday: stats.promptTokensToday,
  completionTokensToday: stats.completionTokensToday,
  cachedTokensToday: stats.cachedTokensToday,
  cachedTokensTotal: stats.cachedTokensTotal,
  cacheHitPromptTokensToday: stats.cacheHitPromptTokensToday,
  cacheHitPromptTokensMonth: stats.cacheHitPromptTokensMonth,
  promptTokensMonth: stats.promptTokensMonth,
  completionTokensMonth: stats.completionTokensMonth,
  cachedTokensMonth: stats.cachedTokensMonth,
  modelUsageToday: stats.modelUsageToday,
  modelUsageMonth: stats.modelUsageMonth,
  statsMonth: stats.lastResetMonth,
})
