// Loaded into every Node.js process of the program. At a signal it collects its garbage and writes what it still holds
// into the user's home.
import { renameSync, writeFileSync } from 'node:fs'
import { writeHeapSnapshot } from 'node:v8'
import { isMainThread } from 'node:worker_threads'

const { HOME, SOAK_SNAPSHOTS } = process.env

async function report() {
  await globalThis.gc({ type: 'major', execution: 'async', flavor: 'last-resort' })
  const { heapUsed, external } = process.memoryUsage()
  if (SOAK_SNAPSHOTS) writeHeapSnapshot(`${SOAK_SNAPSHOTS}/${process.pid}-${Date.now()}.heapsnapshot`)
  writeFileSync(`${HOME}/heap.part`, String(heapUsed + external))
  renameSync(`${HOME}/heap.part`, `${HOME}/heap`)
}

if (isMainThread) process.on('SIGUSR2', report)
