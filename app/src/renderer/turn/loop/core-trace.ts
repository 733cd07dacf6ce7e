// From the tool calls and rounds that the core reports to the rows that the window shows and stores.
import { normalizeAgentToolName } from '../../../agent/catalog/tool-names.ts'
import { compactDiffForTrace } from '../../../agent/tool-results/compact-diff.ts'
import { summarizeToolResult } from '../../../agent/tool-results/tool-result-summary.ts'
import { fieldsOf, listOf, textOf, trimmed, trimmedString } from '../../../foundation/base/unknown-value.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { formatToolArgsBrief } from '../../trace/tools/tool-args.ts'

const MAX_IMAGE_PATHS = 8

export function pendingToolRow(toolName: string, toolArgs: unknown): TraceTool {
  const { name, args } = normalizeAgentToolName(toolName || 'tool', toolArgs)
  return { name, argsBrief: formatToolArgsBrief(name, args), toolArgs: args, summary: '', pending: true, failed: false }
}

/** Only paths reach the trace, never the data of an image. */
function liftToolImagePaths(result: unknown): Pick<TraceTool, 'imagePaths'> {
  const imagePaths = listOf(fieldsOf(result).imagePaths).filter((path): path is string => trimmedString(path) !== '')
  return imagePaths.length ? { imagePaths: imagePaths.slice(0, MAX_IMAGE_PATHS) } : {}
}

export function finishedToolRow(tool: TraceTool, { result, error }: Pick<TraceTool, 'result' | 'error'>): TraceTool {
  const outcome = fieldsOf(result)
  const errorCode = textOf(outcome.errorCode) || (error ? 'EXCEPTION' : '')
  const suggestedFix = textOf(outcome.suggestedFix)
  const diff = compactDiffForTrace(outcome.diff)
  return {
    ...tool,
    summary: error ? `错误: ${error}` : summarizeToolResult(tool.name, result),
    pending: false,
    failed: Boolean(error || outcome.error || outcome.ok === false),
    ...(errorCode && { errorCode }),
    ...(suggestedFix && { suggestedFix }),
    ...liftToolImagePaths(result),
    ...(diff && { diff }),
  }
}

function mapCoreTool(call: TraceTool): TraceTool {
  const tool = pendingToolRow(call.name, call.args ?? call.toolArgs)
  if (!call.pending) return finishedToolRow(tool, call)
  return call.error ? { ...tool, summary: `错误: ${call.error}` } : tool
}

/** Every run of the core counts from 1; behind a prefix its rounds are counted on, as those of the live trace are. */
export function mapRustAgentTrace(rustTrace: readonly TraceEntry[], prefixTrace: readonly TraceEntry[] = []) {
  const rows = rustTrace.map((row): TraceEntry => {
    const visibleContent = trimmed(row.visibleContent)
    return {
      round: prefixTrace.length + row.round,
      phase: row.phase ?? '',
      thought: row.thought,
      fullThought: row.fullThought || row.thought,
      tools: row.tools.map(mapCoreTool),
      ...(row.placeholder && { placeholder: true }),
      ...(visibleContent && { visibleContent }),
    }
  })
  return [...prefixTrace, ...rows]
}

function mergeTraceVisibleContent(mapped: readonly TraceEntry[], liveTrace: readonly TraceEntry[]) {
  const narrations = new Map(liveTrace.map((row) => [row.round, trimmed(row.visibleContent)]))
  return mapped.map((row) => {
    const visibleContent = narrations.get(row.round)
    return visibleContent && !trimmed(row.visibleContent) ? { ...row, visibleContent } : row
  })
}

/**
 * The core keeps only a preview of a large result, so its diff and its summary come from the row that saw the whole.
 * Calls are paired by name and order, those without a diff too: a failed edit must not be given the next one's.
 */
function mergeTraceEditDiffsFromLive(rows: readonly TraceEntry[], liveRows: readonly TraceEntry[]) {
  const liveTools = Map.groupBy(
    liveRows.flatMap(({ tools }) => tools),
    ({ name }) => name,
  )
  function restore(tool: TraceTool): TraceTool {
    const seen = liveTools.get(tool.name)?.shift()
    if (!seen || seen.pending || (tool.diff && !tool.diff.textTruncated)) return tool
    return { ...tool, summary: seen.summary, ...(seen.diff && { diff: seen.diff }) }
  }
  return rows.map((row) => ({ ...row, tools: row.tools.map(restore) }))
}

function applyCheckpointIdsToTrace(rows: readonly TraceEntry[], checkpointByRound: ReadonlyMap<number, string>) {
  return rows.map((row) => {
    const checkpointId = checkpointByRound.get(row.round)
    return checkpointId ? { ...row, checkpointId } : row
  })
}

/** The core keeps no times, and the trace graph is drawn from them. */
function mergeTraceTimesFromLive(rows: readonly TraceEntry[], liveRows: readonly TraceEntry[]) {
  const liveByRound = new Map(liveRows.map((row) => [row.round, row]))
  return rows.map((row) => {
    const { startedAt, endedAt } = liveByRound.get(row.round) ?? {}
    return startedAt ? { ...row, startedAt, endedAt } : row
  })
}

/** The trace of a finished segment: the core's rows, with what only the live rows know. */
export function finishedSegmentTrace(
  rustTrace: readonly TraceEntry[],
  prefix: readonly TraceEntry[],
  liveTrace: readonly TraceEntry[],
): TraceEntry[] {
  const liveRows = liveTrace.slice(prefix.length)
  const checkpointByRound = new Map(liveRows.map((row) => [row.round, row.checkpointId ?? '']))
  const rows = mergeTraceTimesFromLive(
    mergeTraceVisibleContent(mapRustAgentTrace(rustTrace, prefix).slice(prefix.length), liveRows),
    liveRows,
  )
  return [...prefix, ...applyCheckpointIdsToTrace(mergeTraceEditDiffsFromLive(rows, liveRows), checkpointByRound)]
}
