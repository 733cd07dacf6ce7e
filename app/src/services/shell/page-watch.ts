// Notices a page that no longer answers, and keeps the figures of its process at hand for that moment.

import { readFileSync } from 'node:fs'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { Session } from './browser/link.ts'
import type { ProcessFigures } from './shell.ts'

// Rare, since each wakes three processes of a program that is otherwise at rest.
const PING_EVERY_MS = 10_000
const READING_EVERY_MS = 60_000
const HUNG_AFTER_MS = 5000

export function watchPage(root: Session, page: Session, onHung: () => void) {
  let unansweredPing: Promise<unknown> | null = null
  let reading: { pid: number; cpuTime: number; at: number; cpuPercent: number } | null = null

  /** When the browser does not tell, the last reading stays. */
  async function readProcess() {
    const answer = await root.send('SystemInfo.getProcessInfo').catch(() => null)
    // The others are spare processes, those of preview frames, and the pet's, which in time is the busiest.
    const renderers = answer?.processInfo.filter(({ type }) => type === 'renderer') ?? []
    const [busiest] = renderers.sort((a, b) => b.cpuTime - a.cpuTime)
    const own = renderers.find(({ id }) => id === reading?.pid) ?? busiest
    if (!own) return
    const { id: pid, cpuTime } = own
    const at = performance.now() / 1000
    const cpuPercent = reading?.pid === pid ? (100 * (cpuTime - reading.cpuTime)) / (at - reading.at) : 0
    reading = { pid, cpuTime, at, cpuPercent }
  }

  async function ping() {
    if (unansweredPing) return
    const sent = page.send('Runtime.evaluate', { expression: '1' }).catch(() => 'gone')
    unansweredPing = sent
    void sent.then(() => {
      if (unansweredPing === sent) unansweredPing = null
    })
    // Two readings within the silence tell a page that loops from one that waits.
    for (let half = 0; half < 2; half++) {
      if (await withTimeout(sent, HUNG_AFTER_MS / 2, { mode: 'null', unref: true })) return
      await readProcess()
    }
    if (unansweredPing === sent) onHung()
  }

  function pageLoaded() {
    unansweredPing = null
    void readProcess()
  }

  function figures(): ProcessFigures | null {
    return reading && { pid: reading.pid, cpuPercent: reading.cpuPercent, ...memoryOf(reading.pid) }
  }

  const timers = [setInterval(ping, PING_EVERY_MS).unref(), setInterval(readProcess, READING_EVERY_MS).unref()]
  return { figures, pageLoaded, stop: () => timers.forEach(clearInterval) }
}

function memoryOf(pid: number) {
  let status = ''
  try {
    status = readFileSync(`/proc/${pid}/status`, 'utf8')
  } catch {
    // The process has ended, or the system has no such file.
  }
  const kilobytes = (field: string) => Number(status.match(new RegExp(`^${field}:\\s*(\\d+)`, 'm'))?.[1] ?? 0)
  return { workingSetKB: kilobytes('VmRSS'), privateKB: kilobytes('RssAnon') }
}
