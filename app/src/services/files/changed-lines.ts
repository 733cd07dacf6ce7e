// What an edit changes in a text, without the text around it: a trace keeps it, at a size that follows the change.
import { isRecord } from '../../foundation/base/unknown-value.ts'
import type { ChangedLines, EditDiff, LineCounts, TraceTool } from '../../foundation/messages/run-events.ts'
import { buildLineDiffOps, computeLineDiffStats } from './line-diff.ts'

const CONTEXT_LINES = 3
const SIGNS = { eq: ' ', del: '-', add: '+' }

type Line = ChangedLines[number]
const signOf = (line?: Line) => (typeof line === 'string' ? line[0] : undefined)
const isChange = (line: Line): line is string => signOf(line) === '+' || signOf(line) === '-'
const countOf = (line: Line) => (typeof line === 'number' ? line : 1)

const compare = (beforeText: string | null, afterText: string) =>
  buildLineDiffOps(beforeText, afterText).map(({ type, line }) => SIGNS[type] + line)

/** Keeps the changes and the lines around them. */
function withContext(lines: ChangedLines): ChangedLines {
  const near = new Uint8Array(lines.length)
  for (const [at, line] of lines.entries())
    if (isChange(line)) near.fill(1, Math.max(0, at - CONTEXT_LINES), at + CONTEXT_LINES + 1)
  const kept: Line[] = []
  for (const [at, line] of lines.entries()) {
    const last = kept.at(-1)
    if (near[at] && typeof line === 'string') kept.push(line)
    else if (typeof last === 'number') kept[kept.length - 1] = last + countOf(line)
    else kept.push(countOf(line))
  }
  return kept
}

/** `beforeText` is null when there was no file. */
export const changedLines = (beforeText: string | null, afterText: string) =>
  withContext(compare(beforeText, afterText))

/** Of a large file only the changed places are known, as texts. */
export function changedLinesOf(diff: Partial<EditDiff>): ChangedLines | undefined {
  const { lines, textTrimmed, created, beforeText = diff.beforeSnippet, afterText = diff.afterSnippet } = diff
  if (lines || textTrimmed || afterText === undefined) return lines
  return changedLines(created ? null : (beforeText ?? ''), afterText)
}

/** The text before (without the added lines) or after (without the removed ones), as far as it is known. */
export const textWithout = (sign: '+' | '-', lines: ChangedLines) =>
  lines.flatMap((line) => (typeof line === 'number' ? '…' : line[0] === sign ? [] : line.slice(1))).join('\n')

export function countChangedLines(lines: ChangedLines): LineCounts {
  const count = (sign: string) => lines.filter((line) => signOf(line) === sign).length
  return { added: count('+'), removed: count('-') }
}

/** A line that was changed and changed back is none. */
function settle(lines: readonly Line[]): Line[] {
  let block: string[] = []
  const settled = [...lines, 0].flatMap((line) => {
    if (isChange(line)) {
      block.push(line)
      return []
    }
    const [before, after] = ['-', '+'].map((sign) => block.filter((changed) => changed[0] === sign))
    const text = (side: readonly string[]) => side.map((changed) => changed.slice(1)).join('\n')
    const both = before!.length && after!.length ? compare(text(before!), text(after!)) : block
    block = []
    return [...both, line]
  })
  return settled.slice(0, -1)
}

/** Null when the second edit did not begin with the text that the first one left. */
function joinEdits(first: ChangedLines, second: ChangedLines): ChangedLines | null {
  const [done, next] = [first.toReversed(), second.toReversed()] // taken from their ends
  const joined: Line[] = []
  while (done.length || next.length) {
    const [was, is] = [done.at(-1), next.at(-1)]
    if (signOf(was) === '-') joined.push(done.pop()!)
    else if (signOf(is) === '+') joined.push(next.pop()!)
    else {
      if (was === undefined || is === undefined) return null
      if (typeof was === 'string' && typeof is === 'string' && was.slice(1) !== is.slice(1)) return null
      const count = Math.min(countOf(was), countOf(is))
      for (const lines of [done, next]) {
        const line = lines.pop()!
        if (countOf(line) > count) lines.push(countOf(line) - count)
      }
      const isNew = signOf(was) === '+'
      if (!isNew) joined.push(typeof is === 'string' ? is : typeof was === 'string' ? was : count)
      else if (signOf(is) !== '-') joined.push(was)
    }
  }
  return withContext(settle(joined))
}

/** Edits with an unknown change between them stay apart. */
export function joinChangedLines(edits: readonly ChangedLines[]): ChangedLines[] {
  const parts: ChangedLines[] = []
  for (const edit of edits) {
    const joined = parts.length > 0 && joinEdits(parts.at(-1)!, edit)
    if (joined) parts[parts.length - 1] = joined
    else parts.push(edit)
  }
  return parts
}

const sumOf = (edits: readonly EditDiff[], side: keyof LineCounts) =>
  edits.reduce((sum, edit) => sum + (edit.share ?? edit)[side], 0)

/** What the edits of one file come to: its text before the first against that after the last. */
export function mergeEditDiffs(edits: readonly EditDiff[]): EditDiff | null {
  const [first, last] = [edits[0], edits.at(-1)]
  if (!first || !last || edits.length === 1) return first ?? null
  const created = first.created === true
  const sums = { created, added: sumOf(edits, 'added'), removed: sumOf(edits, 'removed') }
  if (edits.some(({ textTrimmed }) => textTrimmed)) return { ...sums, beforeText: '', afterText: '', textTrimmed: true }

  const isCut = edits.some(({ textTruncated }) => textTruncated)
  const [beforeText, afterText] = [created ? '' : first.beforeText, last.afterText]
  if (beforeText !== undefined && afterText !== undefined && !isCut)
    return { created, beforeText, afterText, ...computeLineDiffStats(created ? null : beforeText, afterText) }
  const known = edits.flatMap((edit, at) => [(at && edit.since) || [], changedLinesOf(edit) ?? []])
  const places = known.filter(({ length }) => length)
  const parts = isCut ? places : joinChangedLines(places)
  if (!parts.length) return sums
  const lines = parts.flatMap((part, at) => (at ? [0, ...part] : part))
  const isWhole = parts.length === 1 && edits.every(changedLinesOf)
  return isWhole ? { created, lines, ...countChangedLines(lines) } : { ...sums, textTruncated: true, lines }
}

/** `left` is the text that the turn's edit before this one has left. */
export function diffWithoutTexts<Diff extends EditDiff>(diff: Diff, left?: string) {
  const { beforeText, afterText, beforeSnippet: _before, afterSnippet: _after, ...counts } = diff
  if (beforeText === undefined || afterText === undefined) return diff
  const since = left !== undefined && left !== beforeText && { since: changedLines(left, beforeText) }
  return { ...counts, lines: changedLinesOf(diff), ...since }
}

/** A trace as it is stored: its size follows what was changed, not the files. */
export function withChangedLines<T>(trace: T): T {
  /** What the last edit of a file has left. */
  const texts = new Map<unknown, string>()

  function stored(tool: TraceTool): TraceTool {
    const { diff, path, toolArgs, failed } = tool
    if (!diff || diff.beforeText === undefined || diff.afterText === undefined) return tool
    const file = path ?? toolArgs?.filePath
    const left = texts.get(file)
    if (!failed) texts.set(file, diff.afterText)
    return { ...tool, diff: diffWithoutTexts(diff, left) }
  }

  function storedRound<R>(round: R): R {
    if (!isRecord(round)) return round
    const { tools, rounds } = round
    return {
      ...round,
      ...(Array.isArray(tools) && { tools: tools.map(stored) }),
      ...(Array.isArray(rounds) && { rounds: rounds.map(storedRound) }),
    }
  }
  return Array.isArray(trace) ? (trace.map(storedRound) as T) : trace
}
