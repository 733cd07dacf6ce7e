// Bounds what a tool hands back to the model. Nothing is dropped without a word: a long text keeps its beginning, a large
// record the beginning and the end of its JSON.
import { inspect } from 'node:util'
import type { ToolResultInput } from '../core-protocol.ts'
import { AGENT_LIMITS_DEFAULTS } from './agent-limits-schema.ts'

const MAX_TAIL_CHARS = 4000

export interface TruncatedToolResult {
  truncated: true
  originalChars: number
  preview: string
  previewTail: string
  note: 'Tool result truncated for context budget'
}

function resolveCap(maxChars: unknown): number {
  const cap = Math.floor(Number(maxChars))
  return Number.isFinite(cap) && cap > 0 ? cap : AGENT_LIMITS_DEFAULTS.toolResultMaxJson
}

// Half a surrogate pair at a cut would make some endpoints refuse the whole request, hence toWellFormed.

/** The end matters too: lists carry their totals and notes behind the rows. */
export function tailAwarePreview(text: string, max: number): TruncatedToolResult {
  const tail = Math.min(Math.floor((max * 3) / 10), MAX_TAIL_CHARS)
  return {
    truncated: true,
    originalChars: text.length,
    preview: text.slice(0, Math.max(0, max - tail)).toWellFormed(),
    previewTail: text.slice(Math.max(0, text.length - tail)).toWellFormed(),
    note: 'Tool result truncated for context budget',
  }
}

export function capToolResultValue(value: unknown, maxChars?: unknown): unknown {
  const max = resolveCap(maxChars)
  if (value === null || value === undefined) return value
  if (typeof value !== 'object') {
    const text = String(value)
    if (text.length <= max) return text
    return `${text.slice(0, max).toWellFormed()}\n…（工具结果已截断，原文 ${text.length} 字符）`
  }
  let json: string
  try {
    json = JSON.stringify(value) ?? ''
  } catch {
    return tailAwarePreview(inspect(value), max)
  }
  return json.length <= max ? value : tailAwarePreview(json, max)
}

/** Rows of calls that raised pass whole. */
export function capDelegateResults(results: unknown, maxChars?: unknown): ToolResultInput[] {
  if (!Array.isArray(results)) return []
  return (results as ToolResultInput[]).map((row) =>
    typeof row !== 'object' || row === null || row.error
      ? row
      : { ...row, result: capToolResultValue(row.result, maxChars) },
  )
}
