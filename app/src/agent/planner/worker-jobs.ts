// The workers of a planner run: each gets a copy of the repository and does its subtasks in one conversation, while the
// others do theirs.
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import {
  type AttemptOutcome,
  attemptRolesOf,
  type LoopLimit,
  type Plan,
  type PlannerProgress,
  type PlannerSubtask,
  type PlannerWorkerJob,
  type PlannerWorkerResult,
  roleOfWorker,
  type WorktreeContext,
  workersOf,
} from '../../foundation/core-client/planner-protocol.ts'
import { throwIfAborted } from '../../foundation/llm/llm-reconnect-retry.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { copyFolderOf } from '../../services/worktree/layout.ts'
import type { LoopResult } from '../run/loop-runner.ts'
import { settleAllAbortable } from '../run/parallel-jobs.ts'
import { buildIsolatedCard, finishIsolatedCard } from '../subagents/isolated-card.ts'
import { textsBefore } from '../turn/turn-account.ts'
import { filterTools, runToolLoopFromSpec } from './inner-loops.ts'
import type { PlannerRun } from './planner-run.ts'

const TASK_TIMEOUT_MS = 3_600_000
const WORKER_LOOP_TIMEOUT_MS = 15_000
const RECORDED_OUTPUT_CHARS = 8000
const PRIOR_OUTPUT_CHARS = 400

interface JobOutcome extends LoopLimit {
  workerResults: PlannerWorkerResult[]
}

interface JobOptions {
  isRetry: boolean
  parallel: boolean
  /** Of its copy. Null: the job works in the workspace itself. */
  worktreeRole: string | null
}

interface WorkerBatchPlan {
  limit: number
  /** Why the batch gets no copies; empty when it does. */
  note: string
}

/** What the subtasks of one job hand to each other. */
interface JobState extends JobOptions {
  job: PlannerWorkerJob
  worktreePath?: string
  priorSummary: string
  conversation: ChatMessage[]
}

function shouldUseCoordinatorTaskQueue(plan: Plan | null, bestOfN: number): boolean {
  return bestOfN >= 2 || (plan !== null && (plan.subtasks.length > 3 || workersOf(plan).length > 1))
}

/** A later subtask keeps all that the earlier ones have read and done; only the system message is its own. */
const carriedOn = (conversation: ChatMessage[], opening: ChatMessage[]) =>
  opening.toSpliced(1, 0, ...conversation.slice(1))

function failureRows({ worker, tasks }: PlannerWorkerJob, reason: unknown): PlannerWorkerResult[] {
  const error = messageOf(reason) || 'worker failed'
  return tasks.map(({ id }) => ({ id, worker, subagentId: null, output: null, error }))
}

export function createWorkerJobs(run: PlannerRun) {
  const { runId, request, signal, copies, coordinator, checkpoint, trace } = run
  /** By role. */
  const made = new Map<string, { ok: true; path: string; baseSha: string }>()
  /** By role, the outputs of the attempts beyond the first: the checkpoint takes only those that are chosen. */
  const attempts = new Map<string, PlannerWorkerResult[]>()
  const roleOf = (worker: string) => roleOfWorker(checkpoint.plan!, worker)
  /** Once any worker of the run has a copy, none works without: its writes would pass by the user's review. */
  const hasCopies = () => made.size > 0

  async function createCopy(role: string) {
    const copy = made.get(role) ?? (await copies.worktreeCreate(runId, role))
    if (copy.ok) made.set(role, copy)
    return copy
  }

  /**
   * Of work that is given up. Its copy ends what runs there; this ends jobs that have gone on elsewhere too, and forgets
   * those that are over: their reports would pass for the kept work's.
   */
  async function endJobs(roleId: string) {
    const place = { runWorkspaceRoot: request.workspacePath }
    const list = run.gateway.invokeRpc('host.proc_list', { ...place, includeFinished: true })
    const { processes } = await list.catch(() => ({ processes: [] })) // commands are switched off
    const folder = `/${copyFolderOf({ runId, roleId })}/`
    for (const { id, cwd } of processes)
      if (`${cwd.replaceAll('\\', '/')}/`.includes(folder))
        await run.gateway.invokeRpc('host.proc_kill', { ...place, id })
  }

  /** After its attempts were compared, or when there is to be no comparison any more. */
  async function dropRivals(worker: string) {
    for (const role of attemptRolesOf(worker)) {
      if (role === roleOf(worker)) continue
      await endJobs(role)
      await copies.worktreeDrop(runId, role) // one that stays would be merged too
      made.delete(role)
      trace.markCardsOf(role, { discarded: true })
    }
  }

  /** The choice is stored before anything goes: a run that is cut off in between finds it, and drops the others then. */
  async function followPlan(plan: Plan) {
    const decided = Object.keys(plan.chosen).filter((worker) => !checkpoint.plan?.chosen[worker])
    checkpoint.notePlan(
      plan,
      decided.flatMap((worker) => attempts.get(roleOfWorker(plan, worker)) ?? []),
    )
    for (const worker of decided) await dropRivals(worker)
  }

  /** A stop has archived and removed the copies, also those of workers that have nothing left to do. */
  async function restoreCopies(progress: PlannerProgress) {
    const { plan, completedOutputs } = progress
    const workers = workersOf(plan)
    const restored = await Promise.all(workers.map((worker) => createCopy(roleOf(worker))))
    // The run would end as done, without that worker's work.
    for (const [at, copy] of restored.entries())
      if (!copy.ok && completedOutputs.some((row) => row.worker === workers[at] && (hasCopies() || row.hasChanges)))
        throw new Error(`续跑时无法恢复执行器 ${workers[at]} 的副本（它的产出仍在分支上）：${copy.error}`)
    if (plan.bestOfN && hasCopies())
      for (const worker of workers) if (plan.chosen[worker] || !run.bestOfN) await dropRivals(worker)
    const worktreeCtx = await previewChanges()
    // Somebody has deleted the copies or their branches: what was done there has to be done again.
    const isThere = ({ worker, hasChanges }: PlannerWorkerResult) =>
      !hasChanges || !worktreeCtx.ok || worktreeCtx.changes?.some(({ roleId }) => roleId === roleOf(worker))
    const kept = completedOutputs.filter(isThere)
    if (kept.length < completedOutputs.length)
      checkpoint.forgetOutputs(completedOutputs.flatMap((row) => (kept.includes(row) ? [] : row.id)))
    return {
      ...progress,
      completedOutputs: kept,
      worktreeCtx: kept.length < plan.subtasks.length ? {} : worktreeCtx,
    }
  }

  async function hasChangesIn(role: string | null): Promise<boolean> {
    if (!role) return false
    const { changes = [] } = await copies.worktreePreviewRun(runId).catch((): WorktreeContext => ({}))
    return changes.some(({ roleId }) => roleId === role)
  }

  /** The probes are the copies of the jobs that start first, so they cost nothing. */
  async function resolveWorkerBatchPlan(jobs: PlannerWorkerJob[]): Promise<WorkerBatchPlan> {
    const limit = Math.max(1, Math.min(run.limits.plannerMaxParallelWorkers, jobs.length))
    const [probe] = hasCopies()
      ? []
      : await Promise.all(jobs.slice(0, limit).map(({ worker }) => createCopy(roleOf(worker))))
    if (!probe || probe.ok || hasCopies()) return { limit, note: '' }
    const where = isRemoteWorkspacePath(request.workspacePath) ? '远端会话' : '本地工作区'
    return { limit: 1, note: `${where}建不出隔离副本（${probe.error || '未知原因'}）：本批串行在主工作区执行` }
  }

  function announceConcurrency(jobs: PlannerWorkerJob[], { limit, note }: WorkerBatchPlan) {
    const reasons = [
      `并发上限为 ${limit}（帮助 → 编码参数 →「并行执行器上限」）`,
      jobs.some(({ tasks }) => tasks.length > 1) && '同一执行器的多个子任务在同一份副本里顺序执行',
      note,
    ]
      .filter(Boolean)
      .join('；')
    const subtasks = jobs.flatMap(({ tasks }) => tasks).length
    const text = limit > 1 ? `${jobs.length} 个执行器 / ${subtasks} 个子任务，并发上限 ${limit}` : `串行：${reasons}`
    run.warn(`本批实际并发 · ${text}`)
    trace.appendHostRow('调度 · 实际并发', text)
    if (limit === 1)
      run.emit({ phase: 'workers_serial_fallback', data: { runId: run.coreRunId, jobs: jobs.length, note: reasons } })
  }

  async function prepareCopy({ tasks }: PlannerWorkerJob, role: string, isRetry: boolean): Promise<string> {
    const copy = await createCopy(role)
    if (!copy.ok)
      throw new Error(
        `并行执行器 ${role} 没有拿到 worktree（工作区不是 git 仓库或创建失败）：已拒绝让多路执行器同时写主工作区。` +
          '请改用 git 工作区，或在 帮助 → 编码参数 里关掉「多 Agent 并行执行」',
      )
    if (!isRetry) return copy.path
    throwIfAborted(signal)
    checkpoint.forgetOutputs(tasks.map(({ id }) => id))
    await endJobs(role)
    const reset = await copies.worktreeReset(copy.path, copy.baseSha)
    if (!reset.ok) throw new Error(`重试前重置 worktree 失败（${role}）：${reset.error || '未知原因'}`)
    trace.markCardsOf(role, { discarded: true })
    return copy.path
  }

  /** Null in a run that is too small to be recorded. */
  function recordStart(state: JobState, { id, instruction, ...task }: PlannerSubtask) {
    const { job, isRetry, worktreePath, worktreeRole } = state
    if (!shouldUseCoordinatorTaskQueue(checkpoint.plan, run.bestOfN) || coordinator.isRunCancelled(runId)) return null
    const { taskId } = coordinator.enqueueTask(runId, {
      ...task,
      roleId: worktreeRole ?? job.worker,
      taskId: isRetry ? `${id}-retry` : id,
      instruction: isRetry ? `${instruction}\n\n【重试原因】${job.retryReason ?? ''}` : instruction,
      timeoutMs: TASK_TIMEOUT_MS,
      worktreePath,
    }).task
    coordinator.markTaskRunning(runId, taskId)
    return taskId
  }

  async function runSubtask(state: JobState, task: PlannerSubtask): Promise<LoopResult & { subagentId: string }> {
    const { job, worktreePath, worktreeRole, priorSummary, parallel } = state
    const { worker } = job
    const toolSet = filterTools(request, task.agentType)
    if (!toolSet.tools.length) throw new Error(`子任务 ${task.id} 无可用工具`)
    const place = { worker: worktreeRole ?? worker, inWorkspace: !worktreeRole }
    const meta = { ...run.namer.next(task.agentType), ...place, label: task.title, parallel }
    const { subagentId } = meta
    trace.upsertIsolatedTrace(
      buildIsolatedCard(meta, [{ round: 1, thought: '准备中…', fullThought: '', placeholder: true, tools: [] }]),
    )
    const asked = { runId: run.coreRunId, worker, taskId: task.id, subagentId, worktreePath, priorSummary }
    const spec = await run.coreBridge
      .invoke('planner.run.worker_loop', asked, WORKER_LOOP_TIMEOUT_MS)
      .catch((error) => {
        trace.upsertIsolatedTrace(finishIsolatedCard(meta, []))
        throw error
      })
    const messages = carriedOn(state.conversation, spec.messages)
    return { ...(await runToolLoopFromSpec(run, { ...spec, ...toolSet, messages, worktreePath }, meta)), subagentId }
  }

  async function runWorkerJob(job: PlannerWorkerJob, options: JobOptions): Promise<JobOutcome> {
    throwIfAborted(signal)
    const worktreePath = options.worktreeRole
      ? await prepareCopy(job, options.worktreeRole, options.isRetry)
      : undefined
    const state: JobState = { ...options, job, worktreePath, priorSummary: '', conversation: [] }
    const workerResults: PlannerWorkerResult[] = []
    for (const task of job.tasks) {
      throwIfAborted(signal)
      const taskId = recordStart(state, task)
      const done = await runSubtask(state, task).catch((error) => {
        if (taskId) coordinator.failTask(runId, taskId, error, { cancel: signal.aborted })
        throw error
      })
      if (done.hitRoundLimit) return { workerResults, hitRoundLimit: true, partialContent: done.content }

      const output = done.content.trim() || textsBefore('', done.trace)
      const hasChanges = await hasChangesIn(options.worktreeRole)
      const row = { id: task.id, worker: job.worker, subagentId: done.subagentId, output, error: null, hasChanges }
      workerResults.push(row)
      if (!options.worktreeRole || options.worktreeRole === roleOf(job.worker)) checkpoint.noteOutput(row)
      if (taskId) coordinator.completeTask(runId, taskId, { output: output.slice(0, RECORDED_OUTPUT_CHARS) })
      state.conversation = done.messages ?? []
      state.priorSummary += `[${task.id}] ${output.slice(0, PRIOR_OUTPUT_CHARS)}\n`
    }
    return { workerResults }
  }

  /** Fails only on a stop: the failure of a job is a row for each of its subtasks, and the review decides. */
  async function runWorkerBatch(jobs: PlannerWorkerJob[], isRetry: boolean): Promise<JobOutcome> {
    const plan = await resolveWorkerBatchPlan(jobs)
    if (jobs.length > 1) announceConcurrency(jobs, plan)
    // Every wait of a job ends with a stop, but for the making of its copy, which the clean-up must not overtake.
    const settled = await settleAllAbortable(
      jobs,
      (job) =>
        runWorkerJob(job, { isRetry, parallel: plan.limit > 1, worktreeRole: plan.note ? null : roleOf(job.worker) }),
      { limit: plan.limit },
    )
    throwIfAborted(signal)
    const outcomes = settled.map(
      (outcome, at): JobOutcome =>
        outcome.status === 'fulfilled' ? outcome.value : { workerResults: failureRows(jobs[at]!, outcome.reason) },
    )
    const workerResults = outcomes.flatMap((outcome) => outcome.workerResults)
    return { ...outcomes.find(({ hitRoundLimit }) => hitRoundLimit), workerResults }
  }

  async function previewChanges(): Promise<WorktreeContext> {
    return hasCopies() ? copies.worktreePreviewRun(runId) : {}
  }

  async function readPatch(role: string) {
    return [role, await copies.worktreePatch(runId, role).catch(messageOf)]
  }

  /** One more attempt at a worker's job, in a copy of its own. One that fails can't win, and that is all. */
  async function runAttempt(job: PlannerWorkerJob, worktreeRole: string): Promise<AttemptOutcome> {
    const options = { isRetry: false, parallel: false, worktreeRole }
    const { workerResults } = await runWorkerJob(job, options).catch((error) => {
      throwIfAborted(signal)
      return { workerResults: failureRows(job, error) }
    })
    attempts.set(worktreeRole, workerResults)
    const patches = Object.fromEntries(await Promise.all([job.worker, worktreeRole].map(readPatch)))
    return { workerResults, patches, worktreeCtx: await previewChanges() }
  }

  return { restoreCopies, followPlan, runWorkerBatch, runAttempt, previewChanges }
}
