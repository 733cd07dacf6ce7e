// One line for every attempt to shorten a history that was really triggered, and the figures made of these lines.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseJsonOrUndefined, trimmed } from '../../foundation/base/unknown-value.ts'
import type { CompactionFoldResult } from '../../foundation/core-client/core-protocol.ts'
import { flushLog, getRotatingLog, truncateLog } from '../../foundation/logs/rotating-log.ts'

const COMPACTION_TELEMETRY_FILE = 'compaction-telemetry.jsonl'
const TRIGGER_AUTO = 'auto'
const TRIGGER_FORCE = 'force'
const RESULT_COMPACTED = 'compacted'
/** Triggered, but nothing could be folded: a matter of settings or content, not a fault. */
const RESULT_NOOP = 'noop'
const RESULT_FAILED = 'failed'
const DETAIL_MAX_CHARS = 200
const MAX_REASONS = 8
const DEFAULT_WINDOW_ROWS = 200

export interface CompactionTelemetryRow {
  sessionId?: string
  trigger: typeof TRIGGER_AUTO | typeof TRIGGER_FORCE
  result: typeof RESULT_COMPACTED | typeof RESULT_NOOP | typeof RESULT_FAILED
  reason?: string
  detail?: string
  tokensBefore?: number
  tokensAfter?: number
  savedTokens?: number
  triggerSource?: string
  level?: number
  foldedToolResults?: number
  foldedTexts?: number
  foldedImages?: number
  ms: number
}

export interface CompactionTelemetrySummary {
  windowRows: number
  attempted: number
  auto: number
  forced: number
  ok: number
  failed: number
  noop: number
  /** Per cent, one decimal. */
  successRate: number
  savedTokensTotal: number
  savedTokensAvg: number
  elapsedMsAvg: number
  byReason: { reason: string; count: number }[]
}

export interface CompactionAttempt {
  payload: Partial<CompactionFoldResult> | null | undefined
  force?: boolean
  sessionId?: string | null
  startedAt?: number
}

export const compactionTelemetryPath = (userDataPath: string) => join(userDataPath, COMPACTION_TELEMETRY_FILE)

export function recordCompactionTelemetry(userDataPath?: string | null, row?: CompactionTelemetryRow | null): void {
  if (!userDataPath || !row) return
  getRotatingLog(compactionTelemetryPath(userDataPath))?.write(`${JSON.stringify({ ts: Date.now(), ...row })}\n`)
}

const countOrAbsent = (value: unknown) => Number(value) || undefined

/** Null for an attempt that stayed below the trigger line: those come before every request and say nothing. */
export function compactionTelemetryRow(attempt: CompactionAttempt): CompactionTelemetryRow | null {
  const { payload, force, sessionId, startedAt } = attempt
  if (!payload || typeof payload !== 'object' || !payload.triggered) return null
  const compacted = !!payload.compacted
  const foldError = String(payload.foldError ?? '')
  const tokensBefore = Number(payload.tokensBefore) || 0
  const tokensAfter = Number(payload.tokensAfter) || 0
  // The count before is the server's, the one after an estimate: the saving is taken between two estimates.
  const estimatedBefore = Number(payload.tokensBeforeEstimated) || 0
  const saved = (estimatedBefore > 0 ? estimatedBefore : tokensBefore) - tokensAfter
  return {
    sessionId: trimmed(sessionId) || undefined,
    trigger: force ? TRIGGER_FORCE : TRIGGER_AUTO,
    result: compacted ? RESULT_COMPACTED : foldError.trim() ? RESULT_FAILED : RESULT_NOOP,
    reason: compacted ? undefined : String(payload.foldSkipped ?? '').trim() || 'no_foldable',
    detail: foldError.slice(0, DETAIL_MAX_CHARS) || undefined,
    tokensBefore: tokensBefore || undefined,
    tokensAfter: tokensAfter || undefined,
    savedTokens: compacted && saved > 0 ? saved : undefined,
    triggerSource: payload.triggerSource || undefined,
    level: countOrAbsent(payload.level),
    foldedToolResults: countOrAbsent(payload.foldedToolResults),
    foldedTexts: countOrAbsent(payload.foldedTexts),
    foldedImages: countOrAbsent(payload.foldedImages),
    ms: Number.isFinite(startedAt) ? Date.now() - startedAt! : 0,
  }
}

const emptySummary = (windowRows: number): CompactionTelemetrySummary => ({
  windowRows,
  attempted: 0,
  auto: 0,
  forced: 0,
  ok: 0,
  failed: 0,
  noop: 0,
  successRate: 0,
  savedTokensTotal: 0,
  savedTokensAvg: 0,
  elapsedMsAvg: 0,
  byReason: [],
})

/** Earlier versions wrote failures as attempts with nothing to fold; only a failure ever has a detail. */
const isFailure = ({ result, detail }: Partial<CompactionTelemetryRow>) =>
  result === RESULT_FAILED || (result === RESULT_NOOP && !!String(detail ?? '').trim())

/** The last `limit` attempts of one session, or of all. */
export function summarizeCompactionTelemetry(
  userDataPath: string | null | undefined,
  limit = DEFAULT_WINDOW_ROWS,
  sessionId?: string | null,
): CompactionTelemetrySummary {
  const summary = emptySummary(limit)
  if (!userDataPath) return summary
  let lines: string[]
  try {
    const path = compactionTelemetryPath(userDataPath)
    flushLog(path)
    lines = readFileSync(path, 'utf8').trim().split('\n')
  } catch {
    return summary // nothing recorded yet
  }
  const session = trimmed(sessionId)
  if (session) {
    // Before the window is cut, or other sessions would fill it. The closing quote keeps longer ids out.
    const sessionNeedle = `"sessionId":${JSON.stringify(session)}`
    lines = lines.filter((line) => line.includes(sessionNeedle))
  }

  let elapsedMs = 0
  let savingRows = 0
  const reasons = new Map<string, number>()
  for (const line of limit > 0 ? lines.slice(-limit) : []) {
    const row = parseJsonOrUndefined(line) as Partial<CompactionTelemetryRow> | undefined
    if (!isRecord(row)) continue // a torn line
    summary[row.trigger === TRIGGER_FORCE ? 'forced' : 'auto']++
    elapsedMs += Number(row.ms) || 0
    if (row.result === RESULT_COMPACTED) {
      summary.ok++
      const saved = Number(row.savedTokens) || 0
      if (saved > 0) {
        summary.savedTokensTotal += saved
        savingRows++
      }
    } else if (isFailure(row)) {
      summary.failed++
      const reason = row.reason || 'unknown'
      reasons.set(reason, (reasons.get(reason) ?? 0) + 1)
    } else summary.noop++
  }

  const attempted = summary.ok + summary.failed + summary.noop
  summary.attempted = attempted
  if (attempted) {
    summary.successRate = Math.round((summary.ok / attempted) * 1000) / 10
    summary.elapsedMsAvg = Math.round(elapsedMs / attempted)
  }
  if (savingRows) summary.savedTokensAvg = Math.round(summary.savedTokensTotal / savingRows)
  summary.byReason = [...reasons]
    .map(([reason, count]) => ({ reason, count }))
    .sort((a, b) => b.count - a.count)
    .slice(0, MAX_REASONS)
  return summary
}

/** Empties the file. Lines still on their way to it are gone too. */
export function clearCompactionTelemetry(userDataPath?: string | null): boolean {
  return userDataPath ? truncateLog(compactionTelemetryPath(userDataPath)) : false
}
