// One line for every tool call of the agent, and the figures made of these lines.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseJsonOrUndefined } from '../../foundation/base/unknown-value.ts'
import type { CoreMethods } from '../../foundation/core-client/core-protocol.ts'
import { DEFAULT_MAX_BYTES, flushLog, getRotatingLog, truncateLog } from '../../foundation/logs/rotating-log.ts'

const DEFAULT_WINDOW_ROWS = 200
const MAX_TOOLS = 12
const MAX_ERRORS = 8
const MAX_PAIRS = 20
const MAX_GROUP_ERRORS = 5

export interface ToolTelemetryRow {
  tool: string
  ok: boolean
  /** `ok` for a call that succeeded. */
  errorCode: string
  model: string
  sessionId: string
  /** Retries and the waits between them included; 0 for a call that was refused before it ran. */
  durationMs: number
  /** At which the call ended, counted from 0. */
  attempt: number
}
/** A line as it was read back, which earlier versions or a damaged file may have written. */
type StoredRow = Partial<ToolTelemetryRow> & { ts?: number }

/**
 * Which tools count as using an index. `grep` reads files and `lsp` asks a language server, so they don't.
 */
const INDEX_TOOL_GROUPS = Object.freeze([
  { id: 'codebase', label: '代码索引', tools: ['codebase_search'] },
  { id: 'graph', label: '结构索引', tools: ['graph', 'read_symbol'] },
] as const)

export interface ErrorCount {
  errorCode: string
  count: number
}

/** Rates and shares are per cent with one decimal. */
export interface ToolTelemetrySummary {
  /** How many rows were asked for, also when there are fewer. */
  windowRows: number
  total: number
  ok: number
  failed: number
  successRate: number
  repeatBlocks: number
  retries: number
  byTool: { tool: string; total: number; ok: number; failed: number; repeatBlocks: number; successRate: number }[]
  topErrors: ErrorCount[]
  /** How often each tool ended with each code, `<tool>::<code>`. */
  rows: { key: string; count: number }[]
  /** Of all rows in the file. */
  indexUsage: IndexUsageSummary
}

export interface IndexUsageSummary {
  total: number
  since: number | null
  until: number | null
  indexCalls: number
  groups: {
    id: string
    label: string
    tools: readonly string[]
    calls: number
    ok: number
    failed: number
    share: number
    successRate: number
    byTool: { tool: string; calls: number }[]
    topErrors: ErrorCount[]
  }[]
}

export interface IndexInjectionSummary {
  /** Model requests whose snapshot says what was injected. */
  rounds: number
  /** All request snapshots of the window. */
  total: number
  since: number | null
  until: number | null
  repoMap: number
  repoMapShare: number
  codeAuto: number
  codeExplicit: number
  code: number
  codeShare: number
}

export const telemetryPath = (userDataPath: string) => join(userDataPath, 'tool-telemetry.jsonl')

export function recordToolTelemetry(userDataPath: string | null | undefined, row: ToolTelemetryRow): void {
  if (!userDataPath) return
  const log = getRotatingLog(telemetryPath(userDataPath), { maxBytes: DEFAULT_MAX_BYTES })
  log?.write(`${JSON.stringify({ ts: Date.now(), ...row })}\n`)
}

/** Empties the file. Lines still on their way to it are gone too. */
export function clearToolTelemetry(userDataPath?: string | null): boolean {
  return userDataPath ? truncateLog(telemetryPath(userDataPath)) : false
}

const percentOf = (part: number, whole: number) => (whole ? Math.round((part * 1000) / whole) / 10 : 0)
const numberOrNull = (value: unknown) => (Number.isFinite(value) ? (value as number) : null)

/** The most frequent first; equal counts stay in the order of their first appearance. */
function mostFrequent(counts: Map<string, number>, max: number): [key: string, count: number][] {
  return [...counts].sort((a, b) => b[1] - a[1]).slice(0, max)
}

function countUp(counts: Map<string, number>, key: string) {
  counts.set(key, (counts.get(key) ?? 0) + 1)
}

/** Failures without a code of their own say nothing about their reason. */
const topErrors = (counts: Map<string, number>, max: number): ErrorCount[] =>
  mostFrequent(counts, max).map(([errorCode, count]) => ({ errorCode, count }))

function readRows(userDataPath: string): StoredRow[] {
  const path = telemetryPath(userDataPath)
  flushLog(path)
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch {
    return [] // nothing recorded yet
  }
  return text.trim().split('\n').map(parseJsonOrUndefined).filter(isRecord) // a crash may leave a torn line
}

/** The last `limit` calls. */
export function summarizeTelemetry(
  userDataPath: string | null | undefined,
  limit = DEFAULT_WINDOW_ROWS,
): ToolTelemetrySummary {
  const rows = userDataPath ? readRows(userDataPath) : []
  const window = limit > 0 ? rows.slice(-limit) : []
  const tools = new Map<string, { total: number; ok: number; failed: number; repeatBlocks: number }>()
  const errors = new Map<string, number>()
  const pairs = new Map<string, number>()
  let ok = 0
  let repeatBlocks = 0
  let retries = 0
  for (const row of window) {
    const tool = row.tool || '?'
    const code = row.errorCode || (row.ok ? 'ok' : 'err')
    let figures = tools.get(tool)
    if (!figures) tools.set(tool, (figures = { total: 0, ok: 0, failed: 0, repeatBlocks: 0 }))
    figures.total++
    countUp(pairs, `${tool}::${code}`)
    if (row.ok) {
      ok++
      figures.ok++
    } else {
      figures.failed++
      if (code !== 'err') countUp(errors, code)
    }
    if (code === 'REPEAT_BLOCK') {
      repeatBlocks++
      figures.repeatBlocks++
    }
    if (typeof row.attempt === 'number' && row.attempt > 0) retries++
  }
  return {
    windowRows: limit,
    total: window.length,
    ok,
    failed: window.length - ok,
    successRate: percentOf(ok, window.length),
    repeatBlocks,
    retries,
    byTool: [...tools]
      .sort((a, b) => b[1].total - a[1].total)
      .slice(0, MAX_TOOLS)
      .map(([tool, figures]) => ({ tool, ...figures, successRate: percentOf(figures.ok, figures.total) })),
    topErrors: topErrors(errors, MAX_ERRORS),
    rows: mostFrequent(pairs, MAX_PAIRS).map(([key, count]) => ({ key, count })),
    indexUsage: summarizeIndexUsage(rows),
  }
}

/** How much of the calls went to an index. The rows come oldest first. */
function summarizeIndexUsage(input: unknown): IndexUsageSummary {
  const rows: StoredRow[] = Array.isArray(input) ? input : []
  const groups = INDEX_TOOL_GROUPS.map((group) => {
    const byTool = new Map<string, number>(group.tools.map((tool) => [tool, 0]))
    const errors = new Map<string, number>()
    let calls = 0
    let ok = 0
    for (const { tool = '', ok: succeeded, errorCode } of rows) {
      if (!byTool.has(tool)) continue
      calls++
      countUp(byTool, tool)
      if (succeeded) ok++
      else if (errorCode && errorCode !== 'err') countUp(errors, errorCode)
    }
    return {
      ...group,
      calls,
      ok,
      failed: calls - ok,
      share: percentOf(calls, rows.length),
      successRate: percentOf(ok, calls),
      byTool: [...byTool].map(([tool, toolCalls]) => ({ tool, calls: toolCalls })),
      topErrors: topErrors(errors, MAX_GROUP_ERRORS),
    }
  })
  return {
    total: rows.length,
    since: numberOrNull(rows[0]?.ts),
    until: numberOrNull(rows.at(-1)?.ts),
    indexCalls: groups.reduce((sum, group) => sum + group.calls, 0),
    groups,
  }
}

type IndexAudit = ReturnType<CoreMethods['memory.request_snapshot_index_audit']>

/** What the preparation of requests took from the indexes by itself; null when the core gave no answer. */
export function describeIndexInjections(raw: unknown): IndexInjectionSummary | null {
  if (typeof raw !== 'object' || raw === null || Array.isArray(raw)) return null
  const audit = raw as Partial<IndexAudit>
  const count = (value: unknown) => numberOrNull(value) ?? 0
  const rounds = count(audit.rounds)
  const repoMap = count(audit.repoMap)
  const codeAuto = count(audit.codeAuto)
  const codeExplicit = count(audit.codeExplicit)
  const code = codeAuto + codeExplicit
  return {
    rounds,
    total: count(audit.total),
    since: numberOrNull(audit.since),
    until: numberOrNull(audit.until),
    repoMap,
    repoMapShare: percentOf(repoMap, rounds),
    codeAuto,
    codeExplicit,
    code,
    codeShare: percentOf(code, rounds),
  }
}
