// The connections to monitor servers: registers with each, then sends a report every five seconds. It only sends.
import { join } from 'node:path'
import { io, type Socket } from 'socket.io-client'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { Log } from '../../foundation/logs/log.ts'
import type { Tray } from '../../services/shell/shell.ts'
import type { ActivityStatsStore } from '../activity-stats.ts'
import { parseMonitorServerUrl } from '../app-config.ts'
import { buildMonitorPayload, createSystemProbe } from './monitor-payload.ts'
import { createPublicIpResolver } from './public-ip.ts'
import { createStatusOutbox } from './status-outbox.ts'

const REPORT_INTERVAL_MS = 5000
const RECONNECT_DELAY_MS = 5000

export interface ReporterDeps {
  userData: string
  log: Pick<Log, 'info' | 'warn' | 'error'>
  activityStats: Pick<ActivityStatsStore, 'getStats' | 'resetDailyStats'>
  getComputerId(): string
  getTray(): Pick<Tray, 'setTooltip'> | null
}

interface Connection {
  socket: Socket
  registered: boolean
  retry?: NodeJS.Timeout
}

export type Reporter = ReturnType<typeof createReporter>

export function createReporter({ userData, log, activityStats, getComputerId, getTray }: ReporterDeps) {
  const outbox = createStatusOutbox({ persistPath: join(userData, 'monitor-status-outbox.json') })
  const getSystemInfo = createSystemProbe(log)
  const resolvePublicIp = createPublicIpResolver(log)
  const connections = new Map<string, Connection>()
  let statusTimer: NodeJS.Timeout | undefined

  const registeredConnections = () => [...connections.values()].filter(({ registered }) => registered)

  function currentReport() {
    activityStats.resetDailyStats()
    return buildMonitorPayload(getComputerId(), getSystemInfo(), activityStats.getStats())
  }

  async function register(address: string, connection: Connection) {
    const { socket } = connection
    const { id } = socket
    const publicIp = await resolvePublicIp()
    if (socket.id !== id) return // the connection ended during the lookup; its successor registers for itself
    const report = currentReport()
    socket.emit('register', { ...report, ...(publicIp && { publicIp }) })
    connection.registered = true
    log.info(`已向监控服务器注册: ${address} ${report.hostname} (${report.computerId})`)
    const kept = outbox.peek()
    if (kept) socket.emit('status-update', kept)
    outbox.markFlushed()
  }

  function sendStatus() {
    try {
      const report = currentReport()
      const receivers = registeredConnections()
      outbox.update(report, { connected: receivers.length > 0 })
      for (const { socket } of receivers) socket.emit('status-update', report)
      const { computerId, cpu, memory, keystrokesToday } = report
      getTray()?.setTooltip(`ZolvarAgent · ${computerId}\nCPU ${cpu}% · 内存 ${memory}%\n今日按键 ${keystrokesToday}`)
    } catch (error) {
      log.error(`状态更新失败: ${messageOf(error)}`)
    }
  }

  /** The client comes back by itself after a break, but not after the server has sent it away. */
  function retryIfSentAway(connection: Connection) {
    if (!connection.socket.active) connection.retry = setTimeout(() => connection.socket.connect(), RECONNECT_DELAY_MS)
  }

  function connect(address: string) {
    if (connections.has(address)) return
    log.info(`正在连接监控服务器: ${address}`)
    const { url, path } = parseMonitorServerUrl(address)
    const socket = io(url, { path, forceNew: true, reconnectionDelay: RECONNECT_DELAY_MS })
    const connection: Connection = { socket, registered: false }
    connections.set(address, connection)

    socket.on('connect', () => {
      log.info(`已连接到监控服务器: ${address}`)
      register(address, connection).catch((error) => log.warn(`监控注册失败: ${address} ${messageOf(error)}`))
    })
    socket.on('disconnect', () => {
      log.warn(`与监控服务器断开: ${address}`)
      connection.registered = false
      outbox.markDisconnected()
      retryIfSentAway(connection)
    })
    socket.on('connect_error', ({ message }) => {
      log.error(`监控连接失败: ${address} ${message}`)
      retryIfSentAway(connection)
    })
    statusTimer ??= setInterval(sendStatus, REPORT_INTERVAL_MS)
  }

  function disconnectWorkplaceMonitor() {
    clearInterval(statusTimer)
    statusTimer = undefined
    for (const { socket, retry } of connections.values()) {
      clearTimeout(retry)
      socket.off().close()
    }
    connections.clear()
  }

  return { connect, disconnectWorkplaceMonitor, isRegistered: () => registeredConnections().length > 0 }
}
