// Notices a page that no longer answers, and keeps the figures of its process at hand for that moment.

import { readFileSync } from 'node:fs'
import type { Session } from './browser/link.ts'
import type { ProcessFigures } from './shell.ts'

const ROUND_MS = 5000

export function watchPage(root: Session, page: Session, onHung: () => void) {
  let unansweredRounds = 0
  let reading: { pid: number; cpuTime: number; at: number; cpuPercent: number } | null = null

  async function readProcess() {
    const { processInfo } = await root.send('SystemInfo.getProcessInfo')
    // The others are spare processes and those of preview frames.
    const [busiest] = processInfo.filter(({ type }) => type === 'renderer').sort((a, b) => b.cpuTime - a.cpuTime)
    if (!busiest) return
    const { id: pid, cpuTime } = busiest
    const at = performance.now() / 1000
    const cpuPercent = reading?.pid === pid ? (100 * (cpuTime - reading.cpuTime)) / (at - reading.at) : 0
    reading = { pid, cpuTime, at, cpuPercent }
  }

  function answered() {
    unansweredRounds = 0
  }

  const timer = setInterval(async () => {
    await readProcess().catch(() => {}) // the last reading stays
    if (++unansweredRounds === 1) page.send('Runtime.evaluate', { expression: '1' }).then(answered, answered)
    else if (unansweredRounds === 2) onHung()
  }, ROUND_MS).unref()

  function figures(): ProcessFigures | null {
    return reading && { pid: reading.pid, cpuPercent: reading.cpuPercent, ...memoryOf(reading.pid) }
  }

  return { figures, answered, stop: () => clearInterval(timer) }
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
