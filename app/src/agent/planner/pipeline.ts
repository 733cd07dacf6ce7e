// Steps one planner run: each answer of the core names one thing that it needs, the host does it and reports back.
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import {
  type PlannerStartParams,
  type PlannerState,
  type PlannerStep,
  workersOf,
} from '../../foundation/core-client/planner-protocol.ts'
import { raceAbortable, throwIfAborted } from '../../foundation/llm/llm-reconnect-retry.ts'
import { clampModelRuntimeValue } from '../../foundation/settings/model-runtime-schema.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { UnmergedRole } from '../../services/worktree/remote/remote-run-worktree.ts'
import { stripToolCallMarkup } from '../catalog/tool-call-fallback.ts'
import { buildExploreTools } from '../catalog/tool-sets.ts'
import { EMPTY_RESPONSE_MARKER, PLANNER_HANDOFF_PHASE } from '../turn/turn-delivery.ts'
import { runExploreLoop } from './inner-loops.ts'
import { fetchChatCompletion, fetchReview, fetchSynthesis } from './model-calls.ts'
import { openPlannerRun, type PlacedPlannerRequest, type PlannerRun, type PlannerRunDeps } from './planner-run.ts'
import type { PlannerFallback, PlannerRunResult } from './planner-turn.ts'
import { createWorkerJobs } from './worker-jobs.ts'

/**
 * Drives a run as a loop over the core's state: takeStep does the host work that the phase asks
 * for, its result goes out with the next continue call, and the reply is the next state. start
 * comes first and sets coreRunId, which the continue calls and the final cancel name. A plan with
 * fewer than two workers leaves the loop early as a fallback; otherwise, at done, mergeBack merges
 * the workers' copies back and its notes are appended to the answer. On a stop, putAway runs
 * before the hold on the copies is released.
 */
const START_TIMEOUT_MS = 30_000
/** Of the core's answer alone: the long work of a step is done before it is reported. */
const STEP_TIMEOUT_MS = 120_000
const CANCEL_TIMEOUT_MS = 10_000
const LAST_TOOL_CALLS_MS = 5000
const NAMED_RESULTS = 20

/**
 * With the two closing phases excluded, the switch in takeStep covers what remains and needs no
 * default; the loop deals with done and cancelled itself.
 */
type OpenState = Exclude<PlannerState, { phase: 'done' | 'cancelled' }>
type Workers = ReturnType<typeof createWorkerJobs>

function startParamsOf({
  request,
  model,
  bestOfN,
  loopSpec,
  loopOptions,
}: PlannerRun): Omit<PlannerStartParams, 'resumeCheckpoint' | 'uncommitted'> {
  const { userText, sysContent, chatHistoryBlock = '', hasImages = false } = request
  const { maxOutputTokens, maxTokens, temperature } = loopOptions.settings
  // A run handed over under this phase gets no explore tools from the host's side, even if the
  // request's tools would yield some.
  const hasReadTheCode = request.plannerRoutePhase?.trim() === PLANNER_HANDOFF_PHASE
  return {
    ...{ model, sysContent, userText, chatHistoryBlock, hasImages, bestOfN },
    isOnHost: isRemoteWorkspacePath(request.workspacePath),
    hasExploreTools: !hasReadTheCode && buildExploreTools(request.tools).length > 0,
    maxWorkerRetries: 1,
    maxOutputTokens: clampModelRuntimeValue('maxOutputTokens', maxOutputTokens || maxTokens),
    temperature: clampModelRuntimeValue('temperature', temperature),
    maxToolCalls: loopSpec.maxToolCalls,
    maxRounds: loopSpec.maxRounds,
  }
}

/**
 * Does the work of one phase and shapes its result as the step the core expects. An error from a
 * model call or a worker is not caught here: it ends the loop and reaches runPlannerPipeline.
 */
async function takeStep(run: PlannerRun, workers: Workers, state: OpenState): Promise<PlannerStep> {
  switch (state.phase) {
    case 'need_explore_loop': {
      const { content, hitRoundLimit } = await runExploreLoop(run, state.loopStart)
      run.checkpoint.noteExploreNotes(content)
      // At the round limit the same notes go out twice, as content and as partialContent;
      // otherwise both extra fields are absent.
      return { step: 'explore_loop', content, ...(hitRoundLimit && { hitRoundLimit, partialContent: content }) }
    }
    case 'need_plan_llm':
      return { step: 'plan_llm', content: (await fetchChatCompletion(run, state.llmBody)).content }
    case 'need_workers':
    case 'need_retry_workers': {
      // First runs and retries share this path; the flag alone tells runWorkerBatch which one it
      // is. The preview is taken after the batch has ended, so it can show what the batch wrote.
      const outcome = await workers.runWorkerBatch(state.workerJobs, state.phase === 'need_retry_workers')
      return { step: 'worker_batch', ...outcome, worktreeCtx: await workers.previewChanges() }
    }
    case 'need_best_of_n_attempt':
      return { step: 'best_of_n_attempt', ...(await workers.runAttempt(state.workerJob, state.worktreeRole)) }
    case 'need_best_of_n_pick_llm':
      return { step: 'best_of_n_pick_llm', content: (await fetchChatCompletion(run, state.llmBody)).content }
    case 'need_review_llm':
      return { step: 'review_llm', content: await fetchReview(run, state.llmBody) }
    case 'need_synthesize_llm':
      return { step: 'synthesize_llm', content: await fetchSynthesis(run, state.llmBody) }
  }
}

/** Null for a plan that is worth its copies, its review and its summary. */
function findFallback({ trace }: PlannerRun, { plan, trace: coreRows }: PlannerState): PlannerFallback | null {
  // A missing plan gives no fallback, and neither do two or more workers; one worker, or none,
  // does.
  if (!plan || workersOf(plan).length > 1) return null
  const reason = `计划只有 1 个执行器（${workersOf(plan).join('、')}）：没有可并行写入的独立交付物，改回普通循环继续执行（不建副本、不额外验收汇总）`
  // The merge must come first: it replaces the rows with the core's and would drop a host note
  // added before it.
  trace.mergePlannerTrace(coreRows)
  trace.appendHostRow('调度 · 放弃并行', reason)
  return { plannerFallback: { reason, plan }, trace: trace.list() }
}

function describeMergeFailure({ roleId, conflict, paths, wtPath, branch, error }: UnmergedRole): string {
  const parts = [
    conflict ? `${roleId}（冲突）` : `${roleId}：${error}`,
    paths.length > 0 && `冲突文件：${paths.join('、')}`,
    `副本 ${wtPath}（分支 ${branch}）`,
  ]
  return `- ${parts.filter(Boolean).join('；')}\n  自查：git -C ${wtPath} show --stat --oneline HEAD`
}

/** The reports name the results in copies that are gone by now. */
function notesFor(results: string[], failed: UnmergedRole[]): string {
  const places = [...new Set(results)] // those of several workers may lie together
  // With 23 distinct places, the first 20 are named and an ellipsis stands for the other three.
  const named = places.slice(0, NAMED_RESULTS).join('、') + (places.length > NAMED_RESULTS ? '、…' : '')
  const unmerged = failed.map(({ wtPath }) => wtPath).join('、')
  const notes = [
    unmerged && `有执行器的改动没能并入会话副本，仍在它们自己的副本里，可以让我去合并：${unmerged}`,
    named && `执行器写到 git 忽略位置的文件不随「应用改动」进入项目，它们现在在：${named}`,
  ]
  // Empty notes vanish without leaving a blank paragraph, so a run with nothing to tell adds an
  // empty string to the answer.
  return notes.map((note) => (note ? `\n\n（${note}）` : '')).join('')
}

/** Answers what the user must know of it beside the answer: the workers could not tell yet. */
async function mergeBack({ copies, runId, trace, warn }: PlannerRun, willGoOn: boolean): Promise<string> {
  const { merged, failed, results } = await copies.worktreeFinalizeRun(runId, willGoOn)
  // This changes the cards without publishing them; they show up with the next published trace or
  // in the list that the result takes.
  for (const { roleId } of merged) trace.markCardsOf(roleId, { inWorkspace: true })
  if (failed.length) {
    const what = failed.some(({ conflict }) => conflict) ? '时有冲突' : '失败'
    const note = `执行器产出并回会话副本${what}（这些改动**没有被覆盖**，副本已保留）：\n${failed.map(describeMergeFailure).join('\n')}`
    warn(note)
    trace.appendHostRow('调度 · 并回副本', note)
  }
  return notesFor(results, failed)
}

/**
 * Opens the run in the core. For a resumed run the copies are restored first, because what
 * restoreCopies returns is the checkpoint that the core receives. A fresh run sends null there and
 * its uncommitted paths instead.
 */
async function start(run: PlannerRun, workers: Workers): Promise<PlannerState> {
  const { resumed, coreBridge, copies } = run
  const uncommitted = resumed ? [] : await copies.uncommittedPaths().catch(() => []) // the plan is made without it
  const resumeCheckpoint = resumed && (await workers.restoreCopies(resumed))
  const state = await coreBridge.invoke(
    'planner.run.start',
    { ...startParamsOf(run), uncommitted, resumeCheckpoint },
    START_TIMEOUT_MS,
  )
  // Set as soon as the core has answered. If the start fails it stays empty, and the cleanup at
  // the end sends no cancel.
  run.coreRunId = state.runId
  run.emit({ phase: 'started', data: { runId: state.runId, coordinatorRunId: run.runId } })
  run.trace.mergePlannerTrace(state.trace)
  return state
}

async function stepToTheEnd(run: PlannerRun): Promise<PlannerRunResult | PlannerFallback> {
  const { signal, trace, checkpoint, coreBridge } = run
  const workers = createWorkerJobs(run)
  let state = await start(run, workers)
  // Copied by value, so it has to be read after start; earlier it would be the empty string.
  const { coreRunId } = run

  while (state.phase !== 'done') {
    // Checked before each step, so that a stop which came during the last exchange starts no new
    // work.
    throwIfAborted(signal)
    if (state.phase === 'cancelled') throw new Error(state.message || 'planner 未正常结束')
    run.emit({ phase: state.phase, data: { runId: coreRunId } })
    const step = await takeStep(run, workers, state)
    // The race lets a stop end the wait at once instead of after up to STEP_TIMEOUT_MS.
    state = await raceAbortable(
      coreBridge.invoke('planner.run.continue', { runId: coreRunId, ...step }, STEP_TIMEOUT_MS),
      signal,
    )
    // Asked before followPlan, so a plan that is given up is never handed to the workers.
    const fallback = step.step === 'plan_llm' && findFallback(run, state) // later, work would be thrown away
    if (fallback) return fallback
    if (state.plan) await workers.followPlan(state.plan)
    trace.mergePlannerTrace(state.trace)
  }

  const { hitRoundLimit, plan = null, results, review } = state
  // Merging precedes the closing of the checkpoint: if it throws, the checkpoint is still there to
  // resume from. It also follows the last mergePlannerTrace, so its note on failed merges stays in
  // the final trace.
  const unmerged = await mergeBack(run, hitRoundLimit)
  checkpoint.close({ hitRoundLimit, isMerged: isRemoteWorkspacePath(run.request.workspacePath) })
  return {
    ...{ runId: run.runId, hitRoundLimit, plan, results, review, deferWorktreeCleanup: true },
    content: (stripToolCallMarkup(state.content) || EMPTY_RESPONSE_MARKER) + unmerged,
    trace: trace.list(),
    tokenUsage: run.getUsage(),
  }
}

/** A stop is a pause: the work goes onto the branches of its copies, where a resumed run finds it. */
async function putAway({ runId, coordinator, copies, toolCallsInFlight }: PlannerRun) {
  coordinator.cancelRun(runId, '用户停止')
  // With no calls in flight this settles at once to an empty array, which is truthy, so the
  // cleanup below still runs.
  const haveEnded = await withTimeout(Promise.allSettled(toolCallsInFlight), LAST_TOOL_CALLS_MS, { mode: 'null' })
  if (haveEnded) await copies.worktreeCleanupRun(runId) // else a tool may still write, and the copies stay
}

export async function runPlannerPipeline(deps: PlannerRunDeps, request: PlacedPlannerRequest) {
  const run = openPlannerRun(deps, request)
  const { coreBridge, signal, runId } = run
  // Taken before the removal of leftovers begins, and given back only in the finally block, after
  // putAway has finished with the copies.
  const release = run.copies.holdRun(runId)
  void run.copies
    .removeLeftovers(run.limits.plannerRunWorktreeKeep)
    .then((obstacle) => obstacle && run.warn(`过期副本回收未完成：${obstacle}`))
  try {
    return await stepToTheEnd(run)
  } catch (error) {
    // Only a stop puts the copies away; after any other error this step is skipped. The error is
    // passed on in both cases.
    if (signal.aborted) await putAway(run)
    throw error
  } finally {
    // The core has forgotten a run that is done, and one that is gone needs no telling.
    if (run.coreRunId)
      coreBridge.invoke('planner.run.cancel', { runId: run.coreRunId }, CANCEL_TIMEOUT_MS).catch(() => {})
    run.coordinator.endRun(runId)
    release()
  }
}
