// The difference of two texts in lines. What is counted and what is drawn come from the same comparison.
import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { type CommonLine, findCommonLines } from './common-lines.ts'

/** Longest text, in UTF-16 units, that a write summary carries whole. */
export const DIFF_FULL_TEXT_CAP = AGENT_LIMITS_DEFAULTS.diffFullTextCap

interface LineDiffPreparation {
  before: string[]
  after: string[]
  /** Common leading lines. */
  start: number
  /** Last line of the changed block; `start - 1` when the block is empty. */
  beforeEnd: number
  afterEnd: number
  /** The unchanged lines inside the changed block, counted from `start`. */
  kept: CommonLine[]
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

export interface LineDiffOp {
  type: 'eq' | 'del' | 'add'
  line: string
}

/** `beforeText` is null when there was no file. */
export function computeLineDiffStats(beforeText: string | null, afterText: string) {
  const { added, removed } = prepareLineDiff(beforeText, afterText)
  return { added, removed }
}

function prepareLineDiff(beforeText: string | null, afterText: string): LineDiffPreparation {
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
  const changedBefore = before.slice(start, beforeEnd + 1)
  const changedAfter = after.slice(start, afterEnd + 1)
  const kept = findCommonLines(changedBefore, changedAfter)
  const counts = { added: changedAfter.length - kept.length, removed: changedBefore.length - kept.length }
  return { before, after, start, beforeEnd, afterEnd, kept, ...counts }
}

/** Every line of both texts, in order. Within a changed block the deletions come first. */
export function buildLineDiffOps(beforeText: string | null, afterText: string): LineDiffOp[] {
  const { before, after, start, beforeEnd, afterEnd, kept } = prepareLineDiff(beforeText, afterText)
  const unchanged = (line: string): LineDiffOp => ({ type: 'eq', line })
  const ops = before.slice(0, start).map(unchanged)
  let beforeAt = start
  let afterAt = start

  function changeUpTo(beforeStop: number, afterStop: number) {
    while (beforeAt < beforeStop) ops.push({ type: 'del', line: before[beforeAt++]! })
    while (afterAt < afterStop) ops.push({ type: 'add', line: after[afterAt++]! })
  }

  for (const [inBefore, inAfter] of kept) {
    changeUpTo(start + inBefore, start + inAfter)
    ops.push(unchanged(before[beforeAt++]!))
    afterAt++
  }
  changeUpTo(beforeEnd + 1, afterEnd + 1)
  return ops.concat(before.slice(beforeAt).map(unchanged))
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
