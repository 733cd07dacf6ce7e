// Notices when a run makes no more progress, whatever it waits for, and says in which stage that happened.

const DEFAULT_WARN_MS = 5 * 60_000
const DEFAULT_ABORT_MS = 45 * 60_000

export interface RunStall {
  level: 'warn' | 'abort'
  stage: string
  idleMs: number
  message: string
}

export type RunStallWatchdog = ReturnType<typeof createRunStallWatchdog>

const positiveOr = (value: unknown, fallback: number) => (typeof value === 'number' && value > 0 ? value : fallback)

export function createRunStallWatchdog(options: { warnMs?: number; abortMs?: number } = {}) {
  const warnMs = positiveOr(options.warnMs, DEFAULT_WARN_MS)
  const abortMs = positiveOr(options.abortMs, Math.max(warnMs, DEFAULT_ABORT_MS))
  let stage = 'start'
  let lastProgressAt = Date.now()
  let warned = false
  let aborted = false

  return {
    /** Any progress starts the clock anew; an empty stage keeps the present one. */
    note(next?: string) {
      if (next) stage = next
      lastProgressAt = Date.now()
      warned = false
    },
    /** One warning for each quiet stretch and one abort for each run, never both at once. */
    check(now = Date.now(), runId = ''): RunStall | null {
      const idleMs = Math.max(0, now - lastProgressAt)
      if (idleMs < warnMs) return null
      const head = `run=${runId || '?'} stage=${stage} idleMs=${idleMs} (${Math.round(idleMs / 1000)}s 无任何进展)`
      if (!warned) {
        warned = true
        return { level: 'warn', stage, idleMs, message: `RUN_STALL ${head}` }
      }
      if (aborted || idleMs < abortMs) return null
      aborted = true
      const message = `RUN_STALL_ABORT ${head} — 已调用 agent.run.cancel 收尾（不再是永远 running）`
      return { level: 'abort', stage, idleMs, message }
    },
    get stage() {
      return stage
    },
    get idleMs() {
      return Date.now() - lastProgressAt
    },
  }
}
