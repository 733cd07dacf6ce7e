// The attempts of a worker that does its work several times: which can win, and what the review sees of them.
import {
  attemptRolesOf,
  type Plan,
  type PlannerWorkerJob,
  type PlannerWorkerResult,
  roleOfWorker,
  type WorktreeContext,
  workersOf,
} from '../../foundation/core-client/planner-protocol.ts'

export interface Contest extends PlannerWorkerJob {
  /** The first is the worker's ordinary work. */
  attempts: PlannerWorkerResult[][]
  /** By role, what its copy holds. */
  patches: Record<string, string>
}

export const NO_CONTEST: Contest = { worker: '', tasks: [], attempts: [], patches: {} }

/** Of the next worker that writes and has only its ordinary work. */
export function nextContest({ subtasks, chosen }: Plan, results: PlannerWorkerResult[]): Contest | null {
  const writers = workersOf({ subtasks: subtasks.filter(({ agentType }) => agentType === 'build') })
  const worker = writers.find((writer) => !chosen[writer])
  if (!worker) return null
  const isOwn = (item: { worker: string }) => item.worker === worker
  return { worker, tasks: subtasks.filter(isOwn), attempts: [results.filter(isOwn)], patches: {} }
}

export interface Candidate {
  /** From 1. */
  number: number
  rows: PlannerWorkerResult[]
  patch: string
}

/** Only who has done every subtask can win. An empty attempt never wins over another's changes, which would be deleted. */
export function candidatesOf({ worker, tasks, attempts, patches }: Contest): Candidate[] {
  const isWhole = (rows: PlannerWorkerResult[]) =>
    tasks.every(({ id }) => rows.some((row) => row.id === id && !row.error))
  const all = attempts.map((rows, at) => ({ number: at + 1, rows, patch: patches[attemptRolesOf(worker)[at]!] ?? '' }))
  const whole = all.filter(({ rows }) => isWhole(rows))
  const changed = whole.filter(({ patch }) => patch.trim())
  return changed.length ? changed : whole
}

/** The changes of the attempts that were kept, under the names of their workers. */
export function changesThatCount(plan: Plan, context: WorktreeContext): WorktreeContext {
  const workers = new Map(workersOf(plan).map((worker) => [roleOfWorker(plan, worker), worker]))
  const kept = context.changes?.filter(({ roleId }) => workers.has(roleId)) ?? []
  const versions = Map.groupBy(kept, ({ repoPath }) => repoPath)
  const changes = kept.map((change) => ({
    ...change,
    roleId: workers.get(change.roleId)!,
    conflict: versions.get(change.repoPath)!.length > 1,
  }))
  return { ...context, ...(context.changes && { changes }) }
}
