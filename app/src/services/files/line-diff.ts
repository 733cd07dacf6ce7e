// How many lines a text write added and removed, and the one limit up to which lines are compared exactly.
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'

const LINE_DIFF_MAX_LINE_SUM = 4000
const LINE_DIFF_MAX_LINE_PRODUCT = 400_000
/** Longest text, in UTF-16 units, that a write summary carries whole. */
export const DIFF_FULL_TEXT_CAP = AGENT_LIMITS_DEFAULTS.diffFullTextCap

export interface LineDiffPreparation {
  before: string[]
  after: string[]
  /** Common leading lines. */
  start: number
  /** Last line of the changed block; `start - 1` when the block is empty. */
  beforeEnd: number
  afterEnd: number
  added: number
  removed: number
}

/** What a local text write reports about its change. */
export interface WriteDiffSummary {
  added: number
  removed: number
  beforeLines: number
  afterLines: number
  created: boolean
  /** The whole texts, unless one of them is too long. */
  beforeText?: string
  afterText?: string
  textTruncated?: true
  /** The changed blocks. */
  beforeSnippet: string
  afterSnippet: string
}

/** Whether changed blocks of these line counts are compared line by line; whoever draws a diff asks too. */
export function withinLineDiffBudget(beforeLines: number, afterLines: number): boolean {
  const before = Math.max(Number(beforeLines) || 0, 0)
  const after = Math.max(Number(afterLines) || 0, 0)
  return before + after <= LINE_DIFF_MAX_LINE_SUM && before * after <= LINE_DIFF_MAX_LINE_PRODUCT
}

/** `beforeText` is null when there was no file. */
export function computeLineDiffStats(beforeText: string | null, afterText: string) {
  const { added, removed } = prepareLineDiff(beforeText, afterText)
  return { added, removed }
}

export function prepareLineDiff(beforeText: string | null, afterText: string): LineDiffPreparation {
  const before = beforeText === null ? [] : beforeText.split(/\r?\n/)
  const after = afterText.split(/\r?\n/)
  let start = 0
  while (start < before.length && start < after.length && before[start] === after[start]) start++
  let beforeEnd = before.length - 1
  let afterEnd = after.length - 1
  while (beforeEnd >= start && afterEnd >= start && before[beforeEnd] === after[afterEnd]) {
    beforeEnd--
    afterEnd--
  }
  const changedBefore = beforeEnd - start + 1
  const changedAfter = afterEnd - start + 1
  const kept = withinLineDiffBudget(changedBefore, changedAfter)
    ? commonLineCount(before.slice(start, beforeEnd + 1), after.slice(start, afterEnd + 1))
    : 0
  return { before, after, start, beforeEnd, afterEnd, added: changedAfter - kept, removed: changedBefore - kept }
}

/** Length of the longest common subsequence. */
function commonLineCount(before: readonly string[], after: readonly string[]): number {
  if (before.length === 0 || after.length === 0) return 0
  // Numbers for lines: the loop below compares each pair.
  const ids = new Map<string, number>()
  for (const line of after) if (!ids.has(line)) ids.set(line, ids.size)
  const afterIds = Uint16Array.from(after, (line) => ids.get(line)!)
  const row = new Uint16Array(after.length + 1)
  for (const line of before) {
    const id = ids.get(line)
    if (id === undefined) continue
    let diagonal = 0
    for (let at = 0; at < afterIds.length; at++) {
      const above = row[at + 1]!
      if (afterIds[at] === id) row[at + 1] = diagonal + 1
      else if (row[at]! > above) row[at + 1] = row[at]!
      diagonal = above
    }
  }
  return row[after.length]!
}

export function summarizeLineDiff(beforeText: string | null, afterText: string): WriteDiffSummary {
  const { before, after, start, beforeEnd, afterEnd, added, removed } = prepareLineDiff(beforeText, afterText)
  const whole = (beforeText?.length ?? 0) <= DIFF_FULL_TEXT_CAP && afterText.length <= DIFF_FULL_TEXT_CAP
  return {
    added,
    removed,
    beforeLines: before.length,
    afterLines: after.length,
    created: beforeText === null,
    ...(whole ? { beforeText: beforeText ?? '', afterText } : { textTruncated: true }),
    beforeSnippet: before.slice(start, beforeEnd + 1).join('\n'),
    afterSnippet: after.slice(start, afterEnd + 1).join('\n'),
  }
}
