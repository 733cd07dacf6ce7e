// Console lines that tell where the changes of the viewed session's plan are read from, and why it shows none.

import { traceToolsOf } from '../../../../agent/turn/turn-delivery.ts'
import { fieldsOf } from '../../../../foundation/base/unknown-value.ts'
import type { TraceEntry } from '../../../../foundation/messages/run-events.ts'
import {
  activeViewSessionWorkspacePath,
  currentSessionHasActiveRemoteRun,
} from '../../../sessions/session-workspace.ts'
import { resolveToolDiffBody } from '../../../trace/tools/file-changes.ts'
import { isEditToolName } from '../../../trace/tools/tool-args.ts'
import { artifactPathFromTool } from '../../files/store/tool-paths.ts'
import { workspacePlaceOf } from '../../files/workspace-mapping.ts'
import { getPendingWorktreeApply, shouldPlanUseTraceDiffFallback, shouldSuppressPlanTraceDiff } from './pending-row.ts'

/**
 * Prints a plan's diff state as console warnings, each one a tag and a JSON snapshot built by
 * logPlanTraceDiffState. The start of a plan resets the flag for the detailed report, and the
 * trace's writes are then reported as held back, found or still without a path. These limits keep
 * a line short however long the trace is.
 */
const SHOWN_PATHS = 8
const SHOWN_WRITES = 4
const ARGS_CHARS = 80

/**
 * Compared with the newest line only: A, A, B, A prints A, B, A.
 */
let lastLine = ''
let hasToldArtifacts = false

/** A trace comes anew at every progress, so a line that only repeats the last one is left out. */
function logPlanTraceDiffState(tag: string, extra: object = {}) {
  const row = getPendingWorktreeApply()
  const kind = workspacePlaceOf(activeViewSessionWorkspacePath)?.kind ?? null
  const state = {
    suppress: shouldSuppressPlanTraceDiff(),
    enabled: shouldPlanUseTraceDiffFallback(),
    path: activeViewSessionWorkspacePath,
    kind,
    remote: currentSessionHasActiveRemoteRun(),
    pending: row && {
      live: row.live,
      runId: row.runId,
      traceFallback: row.traceFallbackReason !== '',
      reason: row.traceFallbackReason,
    },
    probe: kind === 'ssh' ? { supported: false, reason: 'ssh' } : null,
    ...extra,
  }
  const line = `[plan-trace-diff:${tag}] ${JSON.stringify(state)}`
  if (line !== lastLine) console.warn(line)
  lastLine = line
}

export function logPlanBegin() {
  hasToldArtifacts = false
  logPlanTraceDiffState('begin')
}

export const logPlanWorktreeMode = () => logPlanTraceDiffState('mode')

/** What the pane makes of the writes in the viewed session's trace, while a plan runs or waits for review. */
export function logPlanTraceWrites(trace: readonly TraceEntry[]) {
  // With neither condition true there is nothing to tell: no plan is in view, or it has ended and
  // its local worktrees await the decision.
  const isHeldBack = shouldSuppressPlanTraceDiff()
  if (!isHeldBack && !shouldPlanUseTraceDiffFallback()) return
  const writes = traceToolsOf(trace).filter(({ name, failed }) => isEditToolName(name) && !failed)
  const writeTools = writes.length
  if (!writeTools) return
  if (isHeldBack) return logPlanTraceDiffState('suppressed', { writeTools })

  const found = writes.map(artifactPathFromTool).filter(Boolean)
  // Counted before duplicates go: three writes, two to the same file and one without a path, give
  // missingPath 1 and tracked 1.
  const missingPath = writeTools - found.length
  const paths = [...new Set(found)]
  if (!hasToldArtifacts) {
    const sample = writes.slice(0, SHOWN_WRITES).map((tool) => ({
      name: tool.name,
      pending: tool.pending === true,
      failed: tool.failed === true,
      path: artifactPathFromTool(tool) || null,
      hasDiff: resolveToolDiffBody(tool) !== null,
      argsBrief: tool.argsBrief?.slice(0, ARGS_CHARS) ?? null,
      hasResultPath: Boolean(fieldsOf(tool.result).path || fieldsOf(tool.result).filePath),
    }))
    const tracked = paths.length
    logPlanTraceDiffState('artifacts', { writeTools, missingPath, tracked, paths: paths.slice(0, SHOWN_PATHS), sample })
  }
  // The sample is taken at the first writes after logPlanBegin, even if none has a path yet. From
  // then on only the pending line below can follow, and lastLine drops it while its state stays
  // the same.
  hasToldArtifacts = true
  if (!paths.length) logPlanTraceDiffState('artifacts-pending', { writeTools, missingPath })
}
