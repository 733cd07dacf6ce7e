// The planner as a pure function from a run and the host's step to the next run: survey, plan, work, review, answer.
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import {
  type AttemptOutcome,
  attemptRolesOf,
  type Plan,
  type PlannerNeed,
  type PlannerStartParams,
  type PlannerStep,
  type PlannerWorkerJob,
  type PlannerWorkerResult,
  type PlanReview,
  type WorktreeContext,
  workersOf,
} from '../../foundation/core-client/planner-protocol.ts'
import type { TraceEntry } from '../../foundation/messages/run-events.ts'
import { invalidParams } from '../params.ts'
import { type Contest, candidatesOf, changesThatCount, NO_CONTEST, nextContest } from './attempts.ts'
import { exploreMessages, pickMessages, planMessages, reportsOf, reviewMessages, synthesisMessages } from './prompts.ts'
import { normalizePlan, readPick, readPlan, readVerdict, singleTaskPlan, type Verdict } from './replies.ts'

/** The step that answers each state. */
const AWAITED_STEPS = {
  need_explore_loop: 'explore_loop',
  need_plan_llm: 'plan_llm',
  need_workers: 'worker_batch',
  need_retry_workers: 'worker_batch',
  need_best_of_n_attempt: 'best_of_n_attempt',
  need_best_of_n_pick_llm: 'best_of_n_pick_llm',
  need_review_llm: 'review_llm',
  need_synthesize_llm: 'synthesize_llm',
  done: null,
} as const

/**
 * Never changed in place: each step returns a new run, so a refused step leaves the old one as it
 * was. `phase` says what the host must do next, and `AWAITED_STEPS` which step it must answer
 * with.
 */
export interface PlannerRun {
  params: PlannerStartParams
  phase: keyof typeof AWAITED_STEPS
  /** The model's last reply to this question was of no use. It is asked twice at most. */
  isAskedAgain: boolean
  trace: TraceEntry[]
  exploreNotes: string
  plan: Plan | null
  /** The newest row of each subtask. One without a row is still to do. */
  results: PlannerWorkerResult[]
  /**
   * Replaced by what the host reports with each batch or attempt, not merged with it.
   */
  worktreeCtx: WorktreeContext
  contest: Contest
  /**
   * Counts rounds of rework, not workers: three workers sent back by one review use up one.
   */
  retriesUsed: number
  /** By worker, of those that do their work over. */
  retryReasons: ReadonlyMap<string, string>
  review: PlanReview | null
  hitRoundLimit: boolean
  partialContent: string
  content: string
}

/**
 * Clears `isAskedAgain`, so each question gets its own second try. Code that wants to ask again
 * must therefore spread the run itself and not come through here.
 */
function moved(run: PlannerRun, phase: PlannerRun['phase'], changes?: Partial<PlannerRun>): PlannerRun {
  return { ...run, phase, isAskedAgain: false, ...changes }
}

function noted(run: PlannerRun, title: string, thought: string): PlannerRun {
  const row = { round: run.trace.length + 1, phase: `调度 · ${title}`, thought, fullThought: thought, tools: [] }
  return { ...run, trace: [...run.trace, row] }
}

/**
 * A row with an error counts as done here too; work is reopened only by removing its rows, as
 * `afterReview` does. With subtasks a1 and a2 of A and b1 of B, and a row for a1, the jobs are A
 * with a2 and B with b1.
 */
function openJobs({ plan, results, retryReasons }: PlannerRun): PlannerWorkerJob[] {
  const open = (plan?.subtasks ?? []).filter(({ id }) => !results.some((row) => row.id === id))
  return [...Map.groupBy(open, ({ worker }) => worker)].map(([worker, tasks]) => ({
    worker,
    tasks,
    retryReason: retryReasons.get(worker),
  }))
}

const describePlan = ({ planSummary, subtasks }: Plan) =>
  [planSummary, ...subtasks.map(({ worker, title }) => `${worker} · ${title}`)].join('\n')

export function startRun(params: PlannerStartParams): PlannerRun {
  const run: PlannerRun = {
    params,
    phase: params.hasExploreTools ? 'need_explore_loop' : 'need_plan_llm',
    isAskedAgain: false,
    trace: [],
    exploreNotes: '',
    plan: null,
    results: [],
    worktreeCtx: {},
    contest: NO_CONTEST,
    retriesUsed: 0,
    retryReasons: new Map(),
    review: null,
    hitRoundLimit: false,
    partialContent: '',
    content: '',
  }
  const saved = params.resumeCheckpoint
  const read = normalizePlan(saved?.plan)
  // Without a saved plan that can be read, the run begins from the start and the rest of the
  // checkpoint is not used.
  if (!saved || !read) return run

  const { bestOfN, chosen } = saved.plan
  // The lower number holds: 3 saved and 2 asked for now gives 2. A 0 saved after the budget ran
  // out stays 0, so merged work is not put up against new attempts.
  const plan = { ...read, bestOfN: Math.min(bestOfN, params.bestOfN), chosen }
  const { userText = params.userText, exploreNotes, completedOutputs: results, worktreeCtx = {} } = saved
  const resumed = { ...run, params: { ...params, userText }, plan, exploreNotes, results, worktreeCtx }
  const text = `从断点继续（${results.length}/${plan.subtasks.length} 个子任务已完成）：${describePlan(plan)}`
  // When every subtask has its row there is nothing to hand out, and the run goes on where a
  // finished batch would.
  return noted(openJobs(resumed).length ? moved(resumed, 'need_workers') : afterAttempts(resumed, plan), '续跑', text)
}

function afterPlanning(run: PlannerRun, reply: string): PlannerRun {
  const read = readPlan(reply)
  // The phase stays, so `needOf` puts the question once more. A second unreadable reply makes the
  // whole request a single subtask.
  if (!read && !run.isAskedAgain) return { ...run, isAskedAgain: true }
  const plan = { ...(read ?? singleTaskPlan(run.params.userText)), bestOfN: run.params.bestOfN }
  const text = read ? describePlan(plan) : '模型没有给出可读的计划，整件事按一个子任务处理'
  return noted(moved(run, 'need_workers', { plan }), '拆解', text)
}

/**
 * A map keeps the place of a key's first entry and the value of its last: old a and b with a new a
 * give the new a, then b. The order of the rows survives rework.
 */
const withNewest = (results: PlannerWorkerResult[], newer: PlannerWorkerResult[]) => [
  ...new Map([...results, ...newer].map((row) => [row.id, row])).values(),
]

/**
 * A batch that ran out of budget skips both the attempts and the review. An earlier verdict is
 * cleared with it, since it judged other work.
 */
function afterWork(run: PlannerRun, plan: Plan, batch: Extract<PlannerStep, { step: 'worker_batch' }>): PlannerRun {
  const { workerResults, worktreeCtx, hitRoundLimit, partialContent = '' } = batch
  const worked = { ...run, results: withNewest(run.results, workerResults), worktreeCtx }
  if (!hitRoundLimit) return afterAttempts(worked, plan)
  const cut = moved(worked, 'need_synthesize_llm', {
    // On a host the work is merged now, so no other attempt can take its place later.
    plan: { ...plan, bestOfN: 0 },
    worktreeCtx: changesThatCount(plan, worktreeCtx),
    hitRoundLimit,
    partialContent,
    review: null,
  })
  return noted(cut, '预算用完', '有执行器用完了本段预算，先交付已完成的部分')
}

/** Without copies a second attempt would write over the first. */
function afterAttempts(run: PlannerRun, plan: Plan): PlannerRun {
  // Takes up one worker at a time: `choose` comes back here until `nextContest` finds none.
  // `chosen` outlives a refused review, so a worker sent back for rework is not put through a
  // second contest.
  const { results, worktreeCtx } = run
  const contest = plan.bestOfN && worktreeCtx.ok ? nextContest(plan, results) : null
  if (contest) return moved(run, 'need_best_of_n_attempt', { contest })
  return moved(run, 'need_review_llm', { worktreeCtx: changesThatCount(plan, worktreeCtx) })
}

function afterAttempt(run: PlannerRun, plan: Plan, outcome: AttemptOutcome): PlannerRun {
  const { workerResults, worktreeCtx, patches } = outcome
  const attempts = [...run.contest.attempts, workerResults]
  const contest = { ...run.contest, attempts, patches: { ...run.contest.patches, ...patches } }
  const next = moved(run, 'need_best_of_n_attempt', { contest, worktreeCtx })
  // The ordinary work is the first of `attempts`. With `bestOfN` 3, the first extra attempt makes
  // two and asks for another; the second makes three and goes on to the choice.
  if (attempts.length < plan.bestOfN) return next
  const [first, second] = candidatesOf(contest)
  if (second) return moved(next, 'need_best_of_n_pick_llm')
  // One candidate wins without asking the model. With none, the ordinary work is kept, errors
  // included, and left to the review.
  return choose(next, plan, first?.number ?? 1)
}

function afterPick(run: PlannerRun, plan: Plan, reply: string): PlannerRun {
  // A number that is not among the candidates counts as an unreadable reply. After the second one
  // the lowest candidate wins; there is one, as this phase is entered only with two or more.
  const numbers = candidatesOf(run.contest).map(({ number }) => number)
  const { number, reason } = readPick(reply) ?? {}
  if (number && numbers.includes(number)) return choose(run, plan, number, reason)
  return run.isAskedAgain ? choose(run, plan, numbers[0]!) : { ...run, isAskedAgain: true }
}

/**
 * Numbers begin at 1 and both lists at 0, so attempt 2 is at index 1 in the roles and in
 * `attempts`. The entry in `chosen` is what lets `nextContest` move on; without it the same worker
 * would be taken again.
 */
function choose(run: PlannerRun, plan: Plan, number: number, reason = ''): PlannerRun {
  const { worker, attempts } = run.contest
  const role = attemptRolesOf(worker)[number - 1]!
  const decided = { ...plan, chosen: { ...plan.chosen, [worker]: { role, reason } } }
  const results = withNewest(run.results, attempts[number - 1]!)
  const text = `执行器 ${worker} 做了 ${attempts.length} 次，保留第 ${number} 次${reason && `：${reason}`}`
  return noted(afterAttempts({ ...run, plan: decided, results }, decided), '择优', text)
}

/**
 * By worker: a job that failed, and edits of which the copies show nothing. Whoever has sent a message or filled in a form
 * has changed no file either, and would do it a second time: only a reviewer can tell them apart.
 */
function plainFaults({ plan, results, worktreeCtx: { ok, changes } }: PlannerRun, isRefused: boolean) {
  const faults = new Map<string, string>()
  // Looks at the list of changes as a whole: a single change by anyone clears all the workers that
  // write.
  if (isRefused && ok && !changes?.length)
    for (const { worker, agentType } of plan?.subtasks ?? [])
      if (agentType === 'build') faults.set(worker, '子任务要求改文件，但副本里没有任何改动')
  // Comes second, so that a real error replaces the remark about missing changes.
  for (const { worker, error } of results) if (error) faults.set(worker, `执行失败：${error}`)
  return faults
}

/** A refusal that names no worker is meant for all of them. */
function reasonsToRetry(plan: Plan, verdict: Verdict, faults: Map<string, string>): Map<string, string> {
  const workers = workersOf(plan)
  // Faulty workers are sent back even when the reviewer accepted. With workers A, B and C, a
  // refusal that names B and a fault of C, B and C do their work over and A keeps its own.
  const named = workers.filter((worker) => faults.has(worker) || (!verdict.accepted && verdict.retries.has(worker)))
  // The reviewer's own words come first. An empty reason falls through to the fault, then to the
  // general notes.
  const reasonOf = (worker: string) =>
    verdict.retries.get(worker) || faults.get(worker) || verdict.notes || '验收未通过'
  return new Map((named.length ? named : workers).map((worker) => [worker, reasonOf(worker)]))
}

const listByWorker = (texts: Map<string, string>) => [...texts].map(([worker, text]) => `${worker}：${text}`)

function afterReview(run: PlannerRun, plan: Plan, reply: string): PlannerRun {
  const read = readVerdict(reply)
  // A refusal is clear when each name in it belongs to the plan. One without names passes as well
  // and later means all workers.
  const isClear =
    read !== null && (read.accepted || [...read.retries.keys()].every((name) => workersOf(plan).includes(name)))
  if (!isClear && !run.isAskedAgain) return { ...run, isAskedAgain: true }
  const verdict = read ?? { accepted: false, notes: '验收没有给出结论', retries: new Map() }
  // An unreadable reply is not a refusal, so missing changes are not held against anybody then;
  // failed jobs still are.
  const faults = plainFaults(run, read?.accepted === false)
  const accepted = verdict.accepted && !faults.size
  const notes = [verdict.notes, ...listByWorker(faults)].filter(Boolean).join('\n')
  const text = [accepted ? '验收通过' : '验收未通过', notes].filter(Boolean).join('：')
  const judged = noted({ ...run, review: { accepted, notes } }, '验收', text)
  // Doing it over wipes the copies. A reviewer who doesn't say whose is no reason to throw work away.
  const hasReason = isClear || faults.size > 0
  // With `maxWorkerRetries` 1, the first refusal finds 0 used and sends work back; the second
  // finds 1 and goes on to the answer, with the refusal kept in `review`.
  if (accepted || !hasReason || run.retriesUsed >= run.params.maxWorkerRetries)
    return moved(judged, 'need_synthesize_llm')

  const retryReasons = reasonsToRetry(plan, verdict, faults)
  // All rows of these workers go, those of subtasks that succeeded too, so `openJobs` hands out
  // their whole work again.
  const results = run.results.filter(({ worker }) => !retryReasons.has(worker))
  const retry = moved(judged, 'need_retry_workers', { retryReasons, results, retriesUsed: run.retriesUsed + 1 })
  return noted(retry, '重做', `退回重做 ${listByWorker(retryReasons).join('\n')}`)
}

function afterSynthesis(run: PlannerRun, reply: string): PlannerRun {
  // Blank text counts as no answer. After the second one the workers' reports stand in for the
  // summary, with the notes of a refusal below them, so the run still ends.
  if (reply.trim()) return moved(run, 'done', { content: reply.trim() })
  if (!run.isAskedAgain) return { ...run, isAskedAgain: true }
  const refusal = run.review?.accepted === false ? `\n\n验收未通过：${run.review.notes}` : ''
  return moved(run, 'done', { content: `模型没有写出汇总，以下是各执行器的报告。\n\n${reportsOf(run)}${refusal}` })
}

/**
 * The only way from one run to the next. A step that does not fit the phase, or needs a plan that
 * is not there, falls through to the error. `done` awaits null, which no step matches, so a
 * finished run takes nothing more.
 */
export function advance(run: PlannerRun, step: PlannerStep): PlannerRun {
  const { plan } = run
  if (step.step === AWAITED_STEPS[run.phase]) {
    if (step.step === 'explore_loop') return moved(run, 'need_plan_llm', { exploreNotes: step.content })
    if (step.step === 'plan_llm') return afterPlanning(run, step.content)
    if (step.step === 'worker_batch' && plan) return afterWork(run, plan, step)
    if (step.step === 'best_of_n_attempt' && plan) return afterAttempt(run, plan, step)
    if (step.step === 'best_of_n_pick_llm' && plan) return afterPick(run, plan, step.content)
    if (step.step === 'review_llm' && plan) return afterReview(run, plan, step.content)
    if (step.step === 'synthesize_llm') return afterSynthesis(run, step.content)
  }
  throw invalidParams(`planner 处于 ${run.phase}，不接受步骤 ${step.step}`)
}

/**
 * Works from the run alone and changes nothing, so the host may ask again without moving the run.
 */
export function needOf(run: PlannerRun): PlannerNeed {
  const { phase, params, content, hitRoundLimit, results, review, contest } = run
  const { model, temperature, maxOutputTokens, maxToolCalls, maxRounds } = params
  const bodyOf = (messages: ChatMessage[]) => ({ model, messages, temperature, max_tokens: maxOutputTokens })
  switch (phase) {
    case 'need_explore_loop':
      return { phase, loopStart: { model, messages: exploreMessages(run), maxToolCalls, maxRounds } }
    case 'need_plan_llm':
      return { phase, llmBody: bodyOf(planMessages(run)) }
    case 'need_workers':
    case 'need_retry_workers':
      return { phase, workerJobs: openJobs(run) }
    case 'need_best_of_n_attempt': {
      const { worker, tasks, attempts } = contest
      // The number of attempts so far is the index of the next role: with only the ordinary work
      // there is one, which gives index 1. `candidatesOf` looks up the patches by the same order
      // of roles.
      return { phase, workerJob: { worker, tasks }, worktreeRole: attemptRolesOf(worker)[attempts.length]! }
    }
    case 'need_best_of_n_pick_llm':
      return { phase, llmBody: bodyOf(pickMessages(run)) }
    case 'need_review_llm':
      return { phase, llmBody: bodyOf(reviewMessages(run)) }
    case 'need_synthesize_llm':
      return { phase, llmBody: bodyOf(synthesisMessages(run)) }
    case 'done':
      // `review` is null when the budget ran out before a verdict.
      return { phase, content, hitRoundLimit, results, review }
  }
}
