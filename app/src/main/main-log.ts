// The desktop program's log: a file in the data directory, and standard error for what went wrong.
import { join } from 'node:path'
import { printable } from '../foundation/base/printable.ts'
import type { Log } from '../foundation/logs/log.ts'
import { getRotatingLog } from '../foundation/logs/rotating-log.ts'

const MAX_BYTES = 5 * 1024 * 1024

export interface MainLog extends Log {
  path: string
}

export function openMainLog(userData: string): MainLog {
  const path = join(userData, 'logs', 'main.log')
  const file = getRotatingLog(path, { maxBytes: MAX_BYTES })
  process.stderr.on('error', () => {}) // the terminal may be gone; the file has the line

  const writer = (level: 'error' | 'warn' | 'info') => (message: string) => {
    const line = `[${localTime(new Date())}] [${level}] ${printable(message)}\n`
    file?.write(line)
    if (level !== 'info') process.stderr.write(line)
  }
  return { path, error: writer('error'), warn: writer('warn'), info: writer('info'), debug() {} }
}

/** "2026-01-31 09:05:07.123" */
function localTime(now: Date): string {
  const shifted = new Date(now.getTime() - now.getTimezoneOffset() * 60_000)
  return shifted.toISOString().slice(0, -1).replace('T', ' ')
}
