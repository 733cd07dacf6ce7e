// What a planner run has achieved so far, kept on disk so that it can go on as the same run after a stop or a crash.
import { existsSync } from 'node:fs'
import { fieldsOf, isRecord, textOf } from '../../foundation/base/unknown-value.ts'
import type { Plan, PlannerProgress, PlannerWorkerResult } from '../../foundation/core-client/planner-protocol.ts'
import { isRemoteWorkspacePath, projectWorkspacePath } from '../../foundation/workspace/target.ts'
import { realPathOf } from '../../services/worktree/local/run-folders.ts'
import { deleteCheckpoint, loadCheckpoint, saveCheckpoint } from './checkpoint-store.ts'
import type { PlannerRunRequest } from './planner-turn.ts'

/** A local project that is no longer where it was has been moved or renamed, and is the same. */
function isElsewhere(began: string, now: string): boolean {
  if (!began || began === now) return false
  return isRemoteWorkspacePath(began) || (existsSync(began) && realPathOf(began) !== realPathOf(now))
}

/**
 * Null when there is nothing to go on from: the run then starts afresh. In another workspace it would take for done what
 * is not there, and write the rest into the wrong project.
 */
export function loadPlannerProgress(
  zolvarHome: string,
  runId: string | undefined,
  workspacePath: string,
): PlannerProgress | null {
  const loaded = runId ? loadCheckpoint(zolvarHome, runId) : null
  const data = fieldsOf(loaded?.ok && loaded.data)
  const began = projectWorkspacePath(textOf(data.workspacePath))
  if (isElsewhere(began, projectWorkspacePath(workspacePath)))
    throw new Error(`这个任务是在另一个工作空间里开始的，请先切回去再点「继续」：${began}`)
  const isWhole = isRecord(data.plan) && Array.isArray(data.plan.subtasks) && Array.isArray(data.completedOutputs)
  // An earlier version stored no choice.
  return isWhole
    ? ({ exploreNotes: '', ...data, plan: { chosen: {}, ...fieldsOf(data.plan) } } as PlannerProgress)
    : null
}

export function createPlannerCheckpoint(
  zolvarHome: string,
  runId: string,
  request: PlannerRunRequest & { workspacePath: string },
  resumed: PlannerProgress | null,
  warn: (line: string) => void,
) {
  const { userText = request.userText, undoTurnId = request.undoTurnId } = resumed ?? {}
  const outputs = new Map(resumed?.completedOutputs.map((row) => [row.id, row]))
  let plan = resumed?.plan ?? null
  let exploreNotes = resumed?.exploreNotes ?? ''

  /** The run matters more than its checkpoint. */
  function attempt(write: () => unknown) {
    try {
      write()
    } catch (error) {
      warn(`断点没有写成：${error}`)
    }
  }

  function persistPlannerCheckpoint(extra?: object) {
    if (!plan) return
    const { planSummary } = plan
    const { sessionId = null, workspacePath } = request
    const head = { status: 'running', sessionId, workspacePath, undoTurnId, userText, planSummary }
    const progress = { plan, completedOutputs: [...outputs.values()], exploreNotes }
    attempt(() => saveCheckpoint(zolvarHome, runId, { ...head, ...progress, resumable: true, ...extra }))
  }

  return {
    get plan() {
      return plan
    },
    /** With the outputs of the attempts that it has newly chosen. */
    notePlan(made: Plan, chosenOutputs: PlannerWorkerResult[] = []) {
      plan = made
      for (const row of chosenOutputs) outputs.set(row.id, row)
      persistPlannerCheckpoint()
    },
    noteExploreNotes(notes: string) {
      exploreNotes = notes
      persistPlannerCheckpoint()
    },
    noteOutput(row: PlannerWorkerResult) {
      outputs.set(row.id, row)
      persistPlannerCheckpoint({ worker: row.worker, lastSubtaskId: row.id, lastSubagentId: row.subagentId })
    },
    /** Before their copy is wiped: a resumed run would take work for done that is no longer there. */
    forgetOutputs(subtaskIds: string[]) {
      for (const id of subtaskIds) outputs.delete(id)
      persistPlannerCheckpoint()
    },
    /**
     * A run at its limit has answered, but it is not finished. The work of one that is done waits in its copies, where
     * nobody finds it before its answer is stored: until then a crash or a stop lets it go on, and who stores it deletes
     * the checkpoint. What `isMerged` has arrived already, and would be done a second time.
     */
    close({ hitRoundLimit, isMerged }: { hitRoundLimit: boolean; isMerged: boolean }) {
      if (hitRoundLimit) return persistPlannerCheckpoint({ hitRoundLimit })
      const unreadable = request.resumeFromRunId !== runId && request.resumeFromRunId
      for (const id of [unreadable, isMerged && runId]) if (id) attempt(() => deleteCheckpoint(zolvarHome, id))
    },
  }
}
