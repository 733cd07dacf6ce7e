// The changed files of one workspace that wait for their refresh. A mass write becomes one timer, one entry for each
// file, and small batches with pauses between them.
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { fileKey } from '../paths.ts'

export const WATCH_DEBOUNCE_MS = 450
const WATCH_BATCH_MAX_FILES = 24
const WATCH_BATCH_GAP_MS = 800
const WATCH_DIRTY_MAX_QUEUE = 400
const MAX_ATTEMPTS = 2

export interface RefreshQueueDeps {
  root: string
  refresh(file: string): Promise<{ count: number }>
  log(line: string): void
  logDebug(line: string): void
}
export type RefreshQueue = ReturnType<typeof createRefreshQueue>

export function createRefreshQueue({ root, refresh, log, logDebug }: RefreshQueueDeps) {
  /** The oldest first. A file leaves when its refresh begins. */
  const dirty = new Map<string, { file: string; failures: number }>()
  let timer: NodeJS.Timeout | undefined
  let isDraining = false

  /** Later files don't push the timer back. */
  function add(file: string, failures = 0) {
    take(file)
    dirty.set(fileKey(file), { file, failures })
    for (const oldest of dirty.keys().take(Math.max(0, dirty.size - WATCH_DIRTY_MAX_QUEUE))) dirty.delete(oldest)
    if (!isDraining) timer ??= setTimeout(drain, WATCH_DEBOUNCE_MS).unref()
  }

  /** Answers whether it was waiting. */
  const take = (file: string) => dirty.delete(fileKey(file))

  /** One file after another: parallel opens only raise a server's memory. */
  async function drain() {
    timer = undefined
    isDraining = true
    const tally = { files: 0, batches: 0, withDiagnostics: 0, failed: 0 }
    while (dirty.size) {
      tally.batches++
      for (const { file, failures } of [...dirty.values()].slice(-WATCH_BATCH_MAX_FILES).reverse()) {
        if (!take(file)) continue
        try {
          if ((await refresh(file)).count) tally.withDiagnostics++
          tally.files++
        } catch (error) {
          tally.failed++
          if (failures + 1 < MAX_ATTEMPTS) add(file, failures + 1)
          else log(`[diagnostics] watch 放弃 ${file}（连续失败 ${MAX_ATTEMPTS} 次）: ${messageOf(error)}`)
        }
      }
      if (dirty.size) await new Promise((resolve) => setTimeout(resolve, WATCH_BATCH_GAP_MS).unref())
    }
    isDraining = false
    const { files, batches, withDiagnostics, failed } = tally
    const line = `[diagnostics] watch batch ${root} files=${files} batches=${batches} withDiagnostics=${withDiagnostics}`
    if (failed) log(`${line} failed=${failed}`)
    else if (withDiagnostics) log(line)
    else if (files) logDebug(line) // a poll of a host drains every 25 seconds
  }

  /** A refresh in progress finishes. */
  function clear() {
    clearTimeout(timer)
    timer = undefined
    dirty.clear()
  }

  return { add: (file: string) => add(file), take, clear, size: () => dirty.size }
}
