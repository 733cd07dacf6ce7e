// Loaded into the desktop program with --import: notes each long task of its main process, in milliseconds of the
// thread's own time.
import { appendFileSync } from 'node:fs'

const NOTED_MS = 20

if (process.argv[1]?.endsWith('main-entry.ts')) {
  let before = process.threadCpuUsage()
  setInterval(() => {
    const { user, system } = process.threadCpuUsage(before)
    before = process.threadCpuUsage()
    const ms = (user + system) / 1000
    if (ms > NOTED_MS) appendFileSync(process.env.MAIN_TASKS_FILE, `${ms}\n`)
  }).unref()
}
