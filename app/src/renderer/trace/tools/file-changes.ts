// What an edit row tells of its file: the path, the texts and the counts. Live, stored and old rows keep them in different places.
import { STOPPED_TOOL } from '../../../agent/tool-results/tool-row.ts'
import { fieldsOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { EditDiff, LineCounts, TraceTool, TraceToolDiff } from '../../../foundation/messages/run-events.ts'
import { isLocalPathRef } from '../../../foundation/workspace/host-local.ts'
import { mergeEditDiffs } from '../../../services/files/changed-lines.ts'
import { computeLineDiffStats } from '../../../services/files/line-diff.ts'
import { artifactPathsMatch } from '../../panes/files/workspace-mapping.ts'
import {
  barePath,
  extractPathFieldsFromArgsBrief,
  isEditToolName,
  isPlausibleArtifactPath,
  lastPathSegment,
  parseWriteToolContentArg,
  resolveToolArgsFromTrace,
} from './tool-args.ts'
import { pickDiffDisplayText, toolDiffHasBody } from './trace-diff.ts'

export interface TraceFileChange {
  path: string
  name: string
  /** Null when the row gives no way to count. */
  added: number | null
  removed: number | null
  pending: boolean
}

/** The result lacks the mark by which a session on an SSH host tells this machine's files from the host's. */
function calledPath(tool: TraceTool, args: TraceTool['args']): string {
  const asked = trimmed(args?.filePath || args?.path)
  const { path, filePath } = fieldsOf(tool.result)
  return isLocalPathRef(asked) ? asked : trimmed(path || filePath) || asked
}

function briefPath(brief: string): string {
  if (!/^[{[]/.test(brief)) return barePath(brief)
  const { filePath, path } = extractPathFieldsFromArgsBrief(brief)
  return filePath || path || ''
}

/** The summary of an edit begins with the file's name. */
const summaryPath = ({ name, summary = '' }: TraceTool) =>
  isEditToolName(name) && summary.includes('·') ? trimmed(summary.split('·')[0]) : ''

/** A call that has succeeded named a real file, however odd its name. Any other text may be no path at all. */
function provenPath(tool: TraceTool): string {
  return tool.pending || tool.failed ? '' : calledPath(tool, tool.toolArgs ?? tool.args)
}

function guessedPath(tool: TraceTool): string {
  const named = calledPath(tool, resolveToolArgsFromTrace(tool)) || textOf(tool.filePath || tool.path)
  const path = barePath(named) || briefPath(trimmed(tool.argsBrief)) || summaryPath(tool)
  return isPlausibleArtifactPath(path) ? path : ''
}

/** Also of a call that was cut off by a stop: its row tells only what it would have written. */
export const hasNotWritten = ({ failed, summary }: TraceTool) => Boolean(failed) || summary === STOPPED_TOOL

export const canonicalArtifactPathFromTool = (tool: TraceTool) => provenPath(tool) || guessedPath(tool)

const writtenContent = (tool: TraceTool) => parseWriteToolContentArg(resolveToolArgsFromTrace(tool).content)
const countsOf = (diff?: Partial<LineCounts>): LineCounts | null =>
  diff?.added || diff?.removed ? { added: diff.added ?? 0, removed: diff.removed ?? 0 } : null

/** The "+N -M" in a tool's summary. */
export function countsInSummary(summary = ''): LineCounts | null {
  const found = /\+(\d+)\s+-(\d+)/.exec(summary)
  return found && { added: Number(found[1]), removed: Number(found[2]) }
}

/** The row's diff with whatever its result and its arguments can add. Its texts are not capped. */
export function resolveToolDiffBody(tool: TraceTool): TraceToolDiff | null {
  if (!isEditToolName(tool.name)) return null
  const reported: Partial<TraceToolDiff> = fieldsOf(fieldsOf(tool.result).diff)
  const diff = { ...reported, ...tool.diff, ...countsOf(reported) }
  if (diff.lines) return diff as TraceToolDiff
  const before = pickDiffDisplayText(diff, 'before')
  const after = pickDiffDisplayText(diff, 'after') || writtenContent(tool)
  if (!after && !toolDiffHasBody(diff)) return null
  return {
    ...diff,
    ...(before && !diff.beforeText && { beforeText: before }),
    ...(after && !diff.afterText && { afterText: after }),
    ...(countsOf(diff) ?? computeLineDiffStats(before, after)),
    created: diff.created ?? Boolean(!before && after),
    textTruncated: Boolean(diff.textTruncated),
  }
}

/** Null when the row gives no way to count. */
export function diffOfEdit(tool: TraceTool): EditDiff | null {
  const body = resolveToolDiffBody(tool)
  return toolDiffHasBody(body) ? body : (countsOf(tool.diff) ?? countsInSummary(tool.summary))
}

/** Where a file was first edited, with what all its edits come to. */
export function collectFileChanges(tools: readonly TraceTool[]): TraceFileChange[] {
  const files: { path: string; tool: TraceTool }[][] = []
  for (const tool of tools) {
    const path = isEditToolName(tool.name) && !hasNotWritten(tool) && canonicalArtifactPathFromTool(tool)
    if (!path) continue
    const known = files.find(([first]) => artifactPathsMatch(first!.path, path))
    known ? known.push({ tool, path }) : files.push([{ tool, path }])
  }
  return files.map((edits) => {
    const { path, tool } = edits.at(-1)!
    const { added = null, removed = null } = mergeEditDiffs(edits.flatMap((edit) => diffOfEdit(edit.tool) ?? [])) ?? {}
    return { path, name: lastPathSegment(path), added, removed, pending: Boolean(tool.pending) }
  })
}
