// A tool call as a row of a trace: while it runs, and with what it came to. Every round of every run holds such rows.

import { fieldsOf, listOf, textOf, trimmedString } from '../../foundation/base/unknown-value.ts'
import type { LoopDelegate } from '../../foundation/core-client/core-protocol.ts'
import type { TraceTool } from '../../foundation/messages/run-events.ts'
import { isLocalPathRef } from '../../foundation/workspace/host-local.ts'
import { isInAgentCopy } from '../../foundation/workspace/own-folder.ts'
import { isAbsoluteWorkspacePath } from '../../foundation/workspace/workspace-candidates.ts'
import { factsOf } from '../catalog/tool-catalog.ts'
import { normalizeAgentToolName } from '../catalog/tool-names.ts'
import { compactDiffForTrace } from './compact-diff.ts'
import { formatToolArgsBrief } from './tool-brief.ts'
import { summarizeToolResult, unmetExpectation } from './tool-result-summary.ts'

const MAX_IMAGE_PATHS = 8
/** The summary of a call that was cut off. */
export const STOPPED_TOOL = '已停止'

/** As a tool answers; `error` is set when it threw. */
export interface ToolOutcome {
  result?: unknown
  error?: string
}

export function pendingToolRow({ id, name: called, arguments: given }: LoopDelegate): TraceTool {
  const { name, args } = normalizeAgentToolName(called || 'tool', given)
  const argsBrief = formatToolArgsBrief(name, args)
  return { id, name, argsBrief, toolArgs: args, summary: '', pending: true, failed: false, startedAt: Date.now() }
}

/** A relative path would name another file as soon as the session works in another folder. */
function lastingPathOf({ name, toolArgs = {} }: TraceTool, writtenPath: string) {
  const asked = toolArgs.filePath || writtenPath
  if (!factsOf(name).writes || !isAbsoluteWorkspacePath(writtenPath) || isInAgentCopy(writtenPath)) return asked
  return isAbsoluteWorkspacePath(textOf(asked)) || isLocalPathRef(asked) ? asked : writtenPath
}

/** A row never holds the result itself: it can be large, and a trace crosses to the window many times while it grows. */
export function finishedToolRow(tool: TraceTool, { result, error }: ToolOutcome): TraceTool {
  const outcome = fieldsOf(result)
  const { toolArgs = {}, startedAt = 0 } = tool
  const writtenPath = textOf(outcome.path)
  const filePath = lastingPathOf(tool, writtenPath)
  const errorCode = textOf(outcome.errorCode) || (error ? 'EXCEPTION' : '')
  const suggestedFix = textOf(outcome.suggestedFix)
  const target = textOf(fieldsOf(outcome.change).target)
  const imagePaths = listOf(outcome.imagePaths).filter((path): path is string => trimmedString(path) !== '')
  const diff = compactDiffForTrace(outcome.diff)
  const exitCode = outcome.code ?? outcome.exitCode
  const unmet = tool.name === 'browser_expect' ? error || unmetExpectation(outcome) : ''
  const endedAt = Date.now()
  return {
    ...tool,
    toolArgs: filePath ? { ...toolArgs, filePath } : toolArgs,
    summary: error ? `错误: ${error}` : summarizeToolResult(tool.name, result),
    pending: false,
    failed: Boolean(error || outcome.error || outcome.ok === false || (tool.name === 'host_exec' && exitCode)),
    ...(isInAgentCopy(writtenPath) && { path: writtenPath }),
    ...(target && { target }),
    ...(errorCode && { errorCode }),
    ...(suggestedFix && { suggestedFix }),
    ...(imagePaths.length > 0 && { imagePaths: imagePaths.slice(0, MAX_IMAGE_PATHS) }),
    ...(diff && { diff }),
    ...(typeof exitCode === 'number' && { exitCode }),
    ...(unmet && { unmet }),
    ...(startedAt > 0 && { endedAt, ms: endedAt - startedAt }),
  }
}

/** The rows of a round after one of its calls has answered. */
export const withToolOutcome = (tools: readonly TraceTool[], { id, ...outcome }: ToolOutcome & { id: string }) =>
  tools.map((tool) => (tool.id === id ? finishedToolRow(tool, outcome) : tool))

/** Of a run that has ended: what was still running was cut off with it. */
export function stoppedToolRow(tool: TraceTool): TraceTool {
  if (!tool.pending) return tool
  return { ...tool, pending: false, summary: !tool.summary || tool.summary === '执行中…' ? STOPPED_TOOL : tool.summary }
}
