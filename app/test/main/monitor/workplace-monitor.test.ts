import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { Server } from 'socket.io'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createActivityStats } from '../../../src/main/activity-stats.ts'
import { createPublicIpResolver } from '../../../src/main/monitor/public-ip.ts'
import { createWorkplaceMonitor } from '../../../src/main/monitor/workplace-monitor.ts'
import { startXvfb } from '../../fixtures/desktop/xvfb.ts'
import { tempDir } from '../../fixtures/files/temp-dir.ts'
import { startInternet } from '../../fixtures/network/internet.ts'
import { listen } from '../../fixtures/network/listen.ts'
import { descendantsOf } from '../../fixtures/processes.ts'

/** The test runner's own polling would move the test's clock. */
async function until(holds: () => unknown) {
  while (!holds()) await sleep(20)
}

const stored = (userData: string, file: string) => JSON.parse(readFileSync(join(userData, file), 'utf8'))

/** Only the reports and the status push follow the test's clock: the connections need the real one. */
function controlIntervals() {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  return vi.advanceTimersByTime
}

function startMonitor(userData: string, servers: string[] = []) {
  const logged: string[] = []
  const write = (line: string) => void logged.push(line)
  const log = { info: write, warn: write, error: write }
  const activityStats = createActivityStats({ userData, log })
  const [setTooltip, pushStatus] = [vi.fn(), vi.fn()]
  const monitor = createWorkplaceMonitor({
    userData,
    log,
    activityStats,
    pushStatus,
    getComputerId: () => 'ZOLVAR7',
    getMonitorServerCandidates: () => servers,
    getTray: () => ({ setTooltip }),
  })
  onTestFinished(monitor.dispose)
  monitor.start()
  const { getStats, bumpActivityStats } = activityStats
  return Object.assign(monitor, { getStats, bumpActivityStats, logged, setTooltip, pushStatus })
}

async function startMonitorServer() {
  const http = createServer()
  // A change of transport needs an interval of the server's, and these tests hold all intervals still.
  const server = new Server(http, { path: '/desk/socket.io', allowUpgrades: false })
  const received: [event: string, report: Record<string, unknown>][] = []
  server.on('connection', (socket) => socket.onAny((event, report) => received.push([event, report])))
  const address = `http://127.0.0.1:${await listen(http)}/desk/`
  onTestFinished(() => server.close())

  /** Each event so far with its report's key presses, once there are so many. */
  async function take(count: number) {
    await until(() => received.length >= count)
    return received.splice(0).map(([event, report]) => `${event} ${report.keystrokes}`)
  }
  return { server, address, received, take }
}

test('a server gets the registration, the reports, and the last one made while it was away', async () => {
  vi.stubEnv('DISPLAY', '')
  const internet = await startInternet((_, response) => response.end('{"ip":"203.0.113.9"}'))
  const { server, address, received, take } = await startMonitorServer()
  const userData = tempDir()
  const outbox = () => stored(userData, 'monitor-status-outbox.json')
  const pass = controlIntervals()
  const monitor = startMonitor(userData, [address, address])

  await until(() => received.length >= 1)
  monitor.bumpActivityStats({ keystrokesToday: 3, mouseClicksToday: 2, tokensToday: 50, modelUsage: { small: 50 } })
  pass(5000)
  await until(() => received.length >= 2)
  const [registration, report] = received.map(([, payload]) => payload)
  expect(registration).toMatchObject({ computerId: 'ZOLVAR7', publicIp: '203.0.113.9' })
  expect(report).toMatchObject({ keystrokesToday: 3, mouseClicks: 2, tokensTotal: 50, modelUsageToday: { small: 50 } })
  expect(report).not.toHaveProperty('publicIp')
  expect(await take(2)).toEqual(['register 0', 'status-update 3'])
  expect(monitor.setTooltip).toHaveBeenLastCalledWith(
    `ZolvarAgent · ZOLVAR7\nCPU ${report!.cpu}% · 内存 ${report!.memory}%\n今日按键 3`,
  )

  server.disconnectSockets(true)
  await until(() => !monitor.isMonitorRegistered())
  for (const keystrokesToday of [1, 1, 1]) {
    pass(5000)
    monitor.bumpActivityStats({ keystrokesToday })
  }
  expect(outbox()).toMatchObject({ payload: { keystrokes: 5 }, pending: true })
  expect(await take(2)).toEqual(['register 6', 'status-update 5'])
  expect(internet.requests).toHaveLength(1)

  await monitor.applyWorkplaceMonitorEnabled(false)
  await until(() => !server.sockets.sockets.size)
  pass(5000)
  expect(outbox()).toMatchObject({ payload: { keystrokes: 5 }, pending: false })

  await monitor.dispose()
  const restarted = startMonitor(userData, [address])
  expect(restarted.isWorkplaceMonitorEnabled()).toBe(false)
  await restarted.applyWorkplaceMonitorEnabled(true)
  expect(await take(2)).toEqual(['register 0', 'status-update 5'])
})

test('without a server, real key presses and clicks are counted while it is on, and nothing is sent', async () => {
  using xvfb = await startXvfb('320x200')
  vi.stubEnv('DISPLAY', xvfb.display)
  const internet = await startInternet((_, response) => response.end())
  const userData = tempDir()
  const pass = controlIntervals()
  const monitor = startMonitor(userData)
  const counters = () => descendantsOf(process.pid).filter(({ command }) => command.includes('input-counter'))
  const starts = () => monitor.logged.filter((line) => line === '键盘/鼠标监控已启动').length
  const type = () => execFileSync('xdotool', ['key', 'a', 'b', 'Return', 'mousemove', '9', '9', 'click', '1'])

  await until(() => starts() === 1)
  await monitor.applyWorkplaceMonitorEnabled(true)
  type()
  await until(() => monitor.getStats().mouseClicksToday >= 1)
  expect(monitor.getStats()).toMatchObject({ keystrokesToday: 3, mouseClicksToday: 1 })
  expect(counters()).toHaveLength(1)

  await monitor.applyWorkplaceMonitorEnabled(false)
  expect(counters()).toEqual([])
  type()
  await monitor.applyWorkplaceMonitorEnabled(true)
  await until(() => starts() === 2)
  type()
  await until(() => monitor.getStats().mouseClicksToday >= 2)
  expect(monitor.getStats()).toMatchObject({ keystrokesToday: 6, mouseClicksToday: 2 })

  monitor.pushStatus.mockClear()
  pass(10_000)
  expect(monitor.pushStatus).toHaveBeenCalledTimes(10)
  expect(internet.requests).toEqual([])
  expect(readdirSync(userData)).toEqual(['workplace-monitor.json'])

  xvfb[Symbol.dispose]()
  await until(() => monitor.logged.at(-1)?.startsWith('键盘监控启动失败'))
})

test('a choice that cannot be stored changes nothing', async () => {
  vi.stubEnv('DISPLAY', '')
  const userData = tempDir()
  const monitor = startMonitor(userData)
  mkdirSync(join(userData, 'workplace-monitor.json'))
  await expect(monitor.applyWorkplaceMonitorEnabled(false)).rejects.toThrow()
  expect(monitor.isWorkplaceMonitorEnabled()).toBe(true)
})

test.for([
  [['{"ip":"192.168.1.2"}', '{"ip":"2001:db8::1"}', ' 172.32.0.1 \n'], '172.32.0.1'],
  [['<html>', '{"ip":"100.64.0.1"}'], '100.64.0.1'],
  [['{"ip":"10.0.0.1"}', '{"ip":"172.31.0.1"}', '127.0.0.1'], ''],
] as const)('lookup services that answer %j', async ([answers, ip]) => {
  const left: string[] = [...answers]
  await startInternet((_, response) => response.end(left.shift()))
  const resolvePublicIp = createPublicIpResolver({ info() {} })
  expect(await Promise.all([resolvePublicIp(), resolvePublicIp()])).toEqual([ip, ip])
})
