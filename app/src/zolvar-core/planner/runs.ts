// Keeps the planner's runs between the steps of the host.
import { codedError } from '../../foundation/base/coded-error.ts'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import type {
  PlannerStartParams,
  PlannerState,
  PlannerStep,
  WorkerLoopParams,
  WorkerLoopSpec,
} from '../../foundation/core-client/planner-protocol.ts'
import { invalidParams } from '../params.ts'
import { advance, needOf, type PlannerRun, startRun } from './machine.ts'
import { workerMessages } from './prompts.ts'

/**
 * One hour. During it a late call for a cancelled run is told so; afterwards the id is simply
 * unknown.
 */
const CANCEL_MEMORY_MS = 3_600_000
const CANCELLED_TEXT = 'run 已取消'

export function createPlannerRuns() {
  const runs = new Map<string, PlannerRun>()
  const cancelled = new Set<string>()

  function find(runId: string): PlannerRun {
    const run = runs.get(runId)
    if (run) return run
    throw cancelled.has(runId)
      ? codedError('AGENT_CANCELLED', CANCELLED_TEXT)
      : codedError('RUN_NOT_FOUND', '找不到该运行')
  }

  function keep(runId: string, run: PlannerRun): PlannerState {
    // A finished run is forgotten at once, so a further step or workerLoop call for it ends in
    // RUN_NOT_FOUND.
    if (run.phase === 'done') runs.delete(runId)
    else runs.set(runId, run)
    // runId and trace come after the spread, so they win over fields of the same name from needOf.
    return { ...needOf(run), runId, trace: run.trace, ...(run.plan && { plan: run.plan }) }
  }

  return {
    start(params: PlannerStartParams): PlannerState {
      if (!params.model) throw invalidParams('缺少参数 model')
      return keep(`planner-${Date.now()}-${randomSuffix(8)}`, startRun(params))
    },

    continueRun({ runId, ...step }: PlannerStep & { runId: string }): PlannerState {
      // Must come before find, which would throw for this id. The host gets an ordinary state to
      // stop on, with an empty trace because the run itself is gone.
      if (cancelled.has(runId)) return { phase: 'cancelled', runId, trace: [], message: CANCELLED_TEXT }
      return keep(runId, advance(find(runId), step))
    },

    workerLoop(loop: WorkerLoopParams): WorkerLoopSpec {
      const run = find(loop.runId)
      // Before a plan exists the lookup gives undefined and ends in the same error as an unknown
      // task id.
      const task = run.plan?.subtasks.find(({ id }) => id === loop.taskId)
      if (!task) throw invalidParams(`计划里没有子任务 ${loop.taskId}`)
      const { model, maxToolCalls, maxRounds } = run.params
      return { messages: workerMessages(run, task, loop), model, maxToolCalls, maxRounds }
    },

    cancel(runId: string) {
      // An unknown, finished or already cancelled id leaves no mark and starts no timer.
      if (!runs.delete(runId)) return
      cancelled.add(runId)
      // unref keeps this timer from holding the process open for the hour.
      setTimeout(() => cancelled.delete(runId), CANCEL_MEMORY_MS).unref()
    },
  }
}
