// The short form of a stored trace that a replayed conversation shows until the user opens a round.
import { fieldsOf, isRecord } from '../base/unknown-value.ts'
import type { EditDiff, LineCounts, TraceTool } from './run-events.ts'

type Fields = Record<string, unknown>
type MergeEdits = (edits: readonly EditDiff[]) => EditDiff | null

export interface DisplayShape {
  thoughtHeadChars?: unknown
  /** Tells what repeated edits of a file come to, for which their texts are needed. */
  mergeEdits?: MergeEdits
}

/** Answers the share of each edit in what the turn has changed in its file so far; nothing for a first edit. */
function createShares(mergeEdits: MergeEdits) {
  const files = new Map<unknown, EditDiff>()
  return ({ toolArgs, failed, diff }: TraceTool): LineCounts | undefined => {
    const path = toolArgs?.filePath
    if (!path || failed || !diff || (diff.lines ?? diff.afterText) === undefined) return undefined
    const known = files.get(path)
    const total = (known && mergeEdits([known, diff])) ?? diff
    files.set(path, total)
    return known && { added: total.added - known.added, removed: total.removed - known.removed }
  }
}

/** Without results and arguments. A diff keeps its counts, and its emptied texts as keys by which it is shown. */
export function trimToolForDisplay<T>(tool: T): { tool: T; trimmed: boolean } {
  if (!isRecord(tool)) return { tool, trimmed: false }
  const { result: _result, args: _args, ...shown } = tool as Fields
  let trimmed = 'result' in tool || 'args' in tool

  if (isRecord(shown.toolArgs)) {
    // The encoding tells a picture that the agent has shown from a file that it has read.
    const { filePath, encoding } = shown.toolArgs
    const kept = { filePath, ...(encoding !== undefined && { encoding }) }
    if (!filePath) {
      delete shown.toolArgs
      trimmed = true
    } else if (Object.keys(shown.toolArgs).length > Object.keys(kept).length) {
      shown.toolArgs = kept
      trimmed = true
    }
  }

  const { diff } = shown
  if (isRecord(diff) && !diff.textTrimmed) {
    const { lines, since: _since, ...rest } = diff
    if (lines || diff.beforeText || diff.afterText) {
      shown.diff = { ...rest, beforeText: '', afterText: '', textTrimmed: true }
      trimmed = true
    } else if ('beforeText' in diff || 'afterText' in diff) shown.diff = { ...diff }
  }
  return { tool: shown as T, trimmed }
}

/** The given row stays as it is. Whoever stores a trace again or judges by it needs the full row. */
export function shapeTraceForDisplay<T>(row: T, { thoughtHeadChars, mergeEdits }: DisplayShape = {}): T {
  if (!isRecord(row) || !Array.isArray(row.trace) || !row.trace.length) return row
  const headChars = Math.max(0, Math.floor(Number(thoughtHeadChars)) || 0)
  let truncatedThoughts = 0
  let trimmedFields = 0
  const shareOf = mergeEdits && createShares(mergeEdits)

  const trace = row.trace.map((entry: unknown) => {
    if (!isRecord(entry)) return entry
    const shown = { ...entry }
    if (entry.isolated) return shown // a sub-agent's card is shown open, with its own rounds
    if (Array.isArray(entry.tools))
      shown.tools = entry.tools.map((stored: unknown) => {
        const { tool, trimmed } = trimToolForDisplay(stored)
        if (trimmed) trimmedFields++
        const share = shareOf?.(stored as TraceTool)
        return share && isRecord(tool) ? { ...tool, diff: { ...fieldsOf(tool.diff), share } } : tool
      })
    const { fullThought } = entry
    if (headChars > 0 && typeof fullThought === 'string' && fullThought.length > headChars) {
      shown.fullThought = fullThought.slice(0, headChars)
      shown.fullThoughtTruncated = true
      shown.fullThoughtChars = fullThought.length
      truncatedThoughts++
    }
    return shown
  })
  return { ...row, trace, displayShape: { thoughtHeadChars: headChars, truncatedThoughts, trimmedFields } }
}
