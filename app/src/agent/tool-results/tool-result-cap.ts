// Bounds what a tool hands back to the model. Nothing is dropped without a word: a long text keeps its beginning, a large
// record the beginning and the end of its JSON. Files, the bulk of all results, stay readable.
import { inspect } from 'node:util'
import { fieldsOf, isRecord, listOf } from '../../foundation/base/unknown-value.ts'
import type { ToolResultInput } from '../../foundation/core-client/core-protocol.ts'
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { byteLengthIn } from '../../services/files/file-content.ts'

const MAX_TAIL_CHARS = 4000
/** Room for what tells the model where a shortened file goes on. */
const SLICE_NOTE_CHARS = 120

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
function tailAwarePreview(text: string, max: number): TruncatedToolResult {
  const tail = Math.min(Math.floor((max * 3) / 10), MAX_TAIL_CHARS)
  return {
    truncated: true,
    originalChars: text.length,
    preview: text.slice(0, Math.max(0, max - tail)).toWellFormed(),
    previewTail: text.slice(Math.max(0, text.length - tail)).toWellFormed(),
    note: 'Tool result truncated for context budget',
  }
}

/** The window draws the whole change of a file; the model has just written it. */
function withoutFileTexts(value: object): object {
  const { diff } = value as Record<string, unknown>
  if (!isRecord(diff) || !('afterSnippet' in diff)) return value
  const { added, removed, created } = diff
  return { ...value, diff: { added, removed, ...(created === true && { created }) } }
}

/**
 * A read file shows less of itself and says where to go on, and output that was kept in a file as one endless line shows
 * its two ends.
 */
function shortenFileResult(value: object, json: string, max: number): object | null {
  const result = value as Record<string, unknown>
  const { data, encoding, offset, size, outputFile, preview } = result
  if (outputFile && typeof preview === 'string') {
    const part = Math.floor(max / 8) // escapes may double it
    const ends = [preview.slice(0, 2 * part), preview.slice(-part)].map((end) => end.toWellFormed())
    return { ...result, preview: ends.join('\n…\n') }
  }
  if (typeof data !== 'string' || typeof encoding !== 'string' || encoding === 'base64') return null
  if (typeof offset !== 'number' || typeof size !== 'number') return null
  const escaped = JSON.stringify(data)
  const room = Math.max(0, max - (json.length - escaped.length) - SLICE_NOTE_CHARS)
  const whole = escaped.slice(1, room).replace(/(?<!\\)((?:\\\\)*)\\(?:u.{0,3})?$/, '$1') // no half of an escape
  const text: string = JSON.parse(`"${whole}"`)
  const shown = text.slice(0, text.lastIndexOf('\n') + 1 || undefined).replace(/[\ud800-\udbff]$/, '')
  // Bytes that are no text can't be counted by the characters in their place.
  if (!shown || shown.includes('\ufffd')) return null
  const nextOffset = offset + byteLengthIn(shown, encoding)
  return { ...result, data: shown, truncated: true, nextOffset, note: `后面还有内容，续读用 offset=${nextOffset}` }
}

const rowLength = (row: unknown) => JSON.stringify(row).length + 1

/** The beginning and the end, where a page has its search and its "next". */
function rowsThatFit(rows: unknown[], room: number): unknown[] {
  const take = (from: unknown[], chars: number) => {
    let left = chars
    const end = from.findIndex((row) => (left -= rowLength(row)) < 0)
    return end < 0 ? from.length : end
  }
  const tail = take(rows.toReversed(), room * 0.3)
  const head = take(rows.slice(0, rows.length - tail), room * 0.7)
  const missing = rows.length - head - tail
  const gap = `（此处省略 ${missing} 个控件）`
  return [...rows.slice(0, head), ...(missing ? [gap] : []), ...rows.slice(rows.length - tail)]
}

/** A control that the model doesn't see can't be clicked, so everything else about the page is left out first. */
function shortenPageSnapshot(value: object, max: number): object | null {
  const { elements, renderHealth: _, target: __, coverage: ___, ...facts } = value as Record<string, unknown>
  if (!Array.isArray(elements) || !elements.every(isRecord) || !('snapshotId' in facts)) return null
  const room = max - JSON.stringify(facts).length - SLICE_NOTE_CHARS
  const rows: Record<string, unknown>[] = elements.map(({ frame: _, framePath, ...row }) => ({
    ...Object.fromEntries(Object.entries(row).filter(([, field]) => field !== '')),
    ...(framePath !== 'main' && { framePath }),
  }))
  const isWhole = rows.reduce((sum, row) => sum + rowLength(row), 0) <= room
  const shown = isWhole
    ? rows
    : rowsThatFit(
        rows.map(({ href: _, selector: __, options, ...row }) => ({
          ...row,
          ...(options !== undefined && { options: listOf(options).map((option) => fieldsOf(option).label) }),
        })),
        room,
      )
  return { ...facts, elements: shown }
}

export function capToolResultValue(result: unknown, maxChars?: unknown): unknown {
  const max = resolveCap(maxChars)
  if (result === null || result === undefined) return result
  if (typeof result !== 'object') {
    const text = String(result)
    if (text.length <= max) return text
    return `${text.slice(0, max).toWellFormed()}\n…（工具结果已截断，原文 ${text.length} 字符）`
  }
  const value = withoutFileTexts(result)
  let json: string
  try {
    json = JSON.stringify(value) ?? ''
  } catch {
    return tailAwarePreview(inspect(value), max)
  }
  if (json.length <= max) return value
  const shorter = shortenPageSnapshot(value, max) ?? shortenFileResult(value, json, max)
  return shorter && JSON.stringify(shorter).length <= max ? shorter : tailAwarePreview(json, max)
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
