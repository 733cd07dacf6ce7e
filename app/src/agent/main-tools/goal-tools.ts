// The tools with which the model opens a goal, revises it, runs its checks and asks to finish it.

import { codeOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import type { GatewayCaller } from '../../gateway/methods.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { factLine, UNDONE_TODOS_SHOWN, undoneTodosOf } from '../goals/goal-blocks.ts'
import { runGoalCheck } from '../goals/goal-check.ts'
import { judgeGoalFinish } from '../goals/goal-judgement.ts'
import {
  assertRunnableChecks,
  type GoalHolder,
  type GoalSpec,
  normalizeGoal,
  pushEvidence,
  recordClaim,
} from '../goals/goal-record.ts'
import { lateWriteReason } from '../goals/late-writes.ts'
import { isActiveGoal, loadGoal, normalizeSessionGoal, patchGoal, type SessionGoal } from '../goals/session-goal.ts'
import type { ToolCallContext } from '../tool-calls/tool-call.ts'
import type { MainToolDeps, MainToolHandler, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

/** A goal, wherever it is kept. */
interface GoalTarget {
  /**
   * Read once, before the tool runs. A tool judges by this copy, but what it stores has to go
   * through `update`, because the goal may have changed by the time a check or a judgement is
   * done.
   */
  holder: GoalHolder
  /** `change` sees the goal as it stands then; of one that has gone meanwhile nothing is stored. */
  update(change: (holder: GoalHolder) => Partial<GoalHolder>): Promise<GoalHolder | null>
}

type GoalTool = (gateway: GatewayCaller, args: ToolArgs, ctx: ToolCallContext) => Promise<object>
/**
 * The same call with the goal already found. `onTarget` turns one of these into a `GoalTool`, so
 * the tools below need not ask where the goal is kept.
 */
type TargetTool = (target: GoalTarget, ...rest: Parameters<GoalTool>) => Promise<object>

/**
 * Checks go out as bare commands, without their ids. `checkGoal` takes such a command as a
 * `check_id` too, so the model can use what it reads here.
 */
const summaryOf = ({ objective, checks, todos }: GoalSpec) => ({
  objective,
  checks: checks.map(({ command }) => command),
  todos,
})

// ---- goal_start --------------------------------------------------------------------------------------------------

function replacementOf(old: SessionGoal) {
  const { status, outcome, attempt, evidence, goal } = old
  const todosTotal = goal.todos.length
  const counts = { evidenceCount: evidence.length, todosDone: todosTotal - undoneTodosOf(old).length, todosTotal }
  return { objective: goal.objective, status, outcome, attempt, ...counts }
}

function createdAnswer(goal: GoalSpec, old: SessionGoal | null) {
  // Without an old goal the note is empty and `replaced` below is null. A goal that stopped
  // without an outcome is described by its status instead.
  const replacedNote = old
    ? `已替换上一条未在推进的目标「${old.goal.objective.slice(0, 60)}」（${old.outcome ?? old.status}，${old.attempt} 轮，${old.evidence.length} 条检查事实）：它的清单与事实已随替换清掉，必要时跟用户说一句。`
    : ''
  const hint = `${replacedNote}目标已建立。每轮结束会自动带着目标与检查事实再来一轮，直到 goal_finish 收尾或预算用尽。推进中随时 goal_check 留事实、goal_update 更新清单。`
  return { ok: true, created: true, ...summaryOf(goal), replaced: old && replacementOf(old), hint }
}

function existingAnswer({ goal: { objective, todos }, attempt }: SessionGoal) {
  const hint =
    '本会话已有进行中的目标（一个会话只有一个）：接着推进它，不要重复开。确实换了目标就先 goal_finish(outcome=blocked) 收尾，再 goal_start。'
  return { ok: true, created: false, existing: true, objective, attempt, todos, hint }
}

const startGoal: GoalTool = async (gateway, args, { planId, sessionId }) => {
  if (planId) return refusal('PLAN_GOAL_READONLY', '计划目标轮里不能再起会话目标：验收面在「自动化」的计划里')
  if (!sessionId) return refusal('NO_SESSION', 'goal_start 需要会话上下文：目标总是挂在某个会话上')
  // Without a folder of its own, its checks run in the workspace that the session has by then.
  const goal = normalizeGoal(args)
  // Stands unless the callback below sets another answer, which it does not do for an empty
  // objective.
  let answer: object = refusal('GOAL_START_FAILED', '建目标失败')
  // Whether a goal is in the way is decided inside the change, on the goal handed in there. Looked
  // up beforehand, another one could have been started between the look and the write.
  await patchGoal(gateway, sessionId, (old) => {
    if (old && isActiveGoal(old)) answer = existingAnswer(old)
    else if (goal.objective) {
      // Has to come before the answer and the new record: if it throws, neither is made, and
      // `handlerOf` puts the error into words.
      assertRunnableChecks(goal)
      answer = createdAnswer(goal, old)
      // Built from the new goal alone, so attempts, evidence and outcome of the old one do not
      // carry over. `createdAnswer` has taken their counts just before.
      return normalizeSessionGoal({ goal })
    }
    // Reached with an active goal and with an empty objective; in both cases there is no new goal
    // to store.
    return false
  })
  return answer
}

// ---- The tools that act on a goal --------------------------------------------------------------------------------

const updateGoal: TargetTool = async (target, _gateway, { objective, checks, todos }, { planId }) => {
  // Only this tool and `startGoal` turn a plan's turn away. Checking and finishing work on the
  // goal of a plan as well.
  if (planId)
    return refusal('PLAN_GOAL_READONLY', '计划目标的验收面在「自动化」的计划里有唯一定义，这里只更新会话目标的清单')
  const given = {
    ...(trimmed(objective) && { objective }), // without one the goal would count as absent
    ...(Array.isArray(checks) && { checks }),
    ...(Array.isArray(todos) && { todos }),
  }
  assertRunnableChecks(normalizeGoal(given))
  // Merged over the goal as it stands at the write, so a field that was not given keeps even a
  // value that arrived since the call began.
  const written = await target.update(({ goal }) => ({ goal: normalizeGoal({ ...goal, ...given }) }))
  return { ok: true, ...summaryOf(normalizeGoal(written?.goal)) }
}

function checkNotFound(wanted: string, { checks }: GoalSpec) {
  const suggestedFix = checks.length
    ? `可用的 check_id：${checks.map(({ id }) => id).join(' / ')}；也可以直接给 command`
    : '这个目标没有声明检查，直接给 command 一条能失败的命令'
  return { ...refusal('CHECK_NOT_FOUND', `没有这条声明检查：${wanted}`), suggestedFix }
}

const checkGoal: TargetTool = async ({ holder, update }, gateway, args, ctx) => {
  const { sessionId, runId, workspacePath } = ctx
  const limits = getAgentLimits(ctx.userDataPath, ctx.contextTierId)
  const wanted = trimmed(args.check_id) || trimmed(args.checkId)
  // A `check_id` may be the id of a declared check or its exact command, and it wins over
  // `command`. A free command gets an empty id, which marks its fact as belonging to no declared
  // check.
  const check = wanted
    ? holder.goal.checks.find(({ id, command }) => id === wanted || command === wanted)
    : { id: '', command: trimmed(args.command) }
  if (!check) return checkNotFound(wanted, holder.goal)

  // The goal's own folder comes first; an empty one falls back to the workspace of this turn.
  const place = { cwd: holder.goal.cwd || workspacePath, workspacePath, sessionId, runId }
  const { id: checkId, command } = check
  const fact = await runGoalCheck({ gateway, command, checkId, limits, round: holder.attempt, ...place })
  // The run may take long, so the fact is added to the goal as it is afterwards. Adding it to
  // `holder` would drop whatever was stored in the meantime.
  await update((now) => pushEvidence(now, fact, limits.goalEvidenceKeep))
  // Renamed because `ok` in the answer says that the tool worked: a failing check is answered with
  // `ok: true, passed: false`.
  const { ok: passed, exitCode, note, round, tail } = fact
  const hint = passed
    ? '这条检查通过并已记为事实；要收尾就调用 goal_finish(outcome=complete)'
    : '这条检查没通过，事实已记录：先修再重跑，别现在申请完成'
  return { ok: true, passed, exitCode, note, round, fact: factLine(fact), tail, hint }
}

function completionNotes(undoneTodos: string[]) {
  const hint = '已按完成收尾：本轮结束后不再续跑。把结论、证据出处与遗留项写给用户。'
  if (!undoneTodos.length) return { hint }
  const named = undoneTodos.slice(0, UNDONE_TODOS_SHOWN).join('、')
  return {
    undoneTodos,
    hint: `${hint}\n清单里还有 ${undoneTodos.length} 条没勾：${named}。目标已收尾，清单就此定格（收尾后 goal_update 不再接受）——结论里必须逐个说明这几项：是没做，还是做完了忘了勾。别让面板挂着未勾项却只写「已完成」。`,
  }
}

const finishGoal: TargetTool = async ({ holder, update }, _gateway, args, { sessionId = '' }) => {
  // Whatever is not exactly "blocked", a missing or misspelt outcome included, is judged as a
  // claim of completion.
  const outcome = trimmed(args.outcome) === 'blocked' ? 'blocked' : 'complete'
  const { accept, facts, reason: missing } = judgeGoalFinish(holder, outcome)
  // Late writes matter only to a completion that the judgement has already accepted; otherwise its
  // own reason stands. From here on, having a reason means being refused.
  const reason = accept && outcome === 'complete' ? lateWriteReason(sessionId, holder) : missing
  const accepted = !reason
  // Refused claims are recorded too, and before the answer goes out.
  await update((now) => recordClaim(now, { outcome, accepted, note: textOf(args.note) }))
  const answer = { ok: true, accepted, outcome, facts }
  if (!accepted)
    return { ...answer, reason, hint: '这次收尾申请没有事实支撑（已记录）：继续推进，用 goal_check 取新的事实再申请' }
  if (outcome === 'complete') return { ...answer, ...completionNotes(undoneTodosOf(holder)) }
  return { ...answer, hint: '已记为阻塞：本轮结束后不再续跑。把确切卡点与需要人做什么写给用户。' }
}

/**
 * Gives either a refusal or a target. `onTarget` tells them apart by the `holder` key, so a
 * refusal must not have one.
 */
async function findSessionTarget(gateway: GatewayCaller, sessionId?: string) {
  if (!sessionId) return refusal('NO_SESSION', '目标需要绑定一个会话：当前没有会话上下文')
  const holder = await loadGoal(gateway, sessionId)
  if (!holder)
    return refusal(
      'NO_SESSION_GOAL',
      '当前会话还没有目标。先 goal_start 建一个（objective 一句话说清什么算达成；没有验收命令时 checks 可留空），本回合内就可以直接接着 goal_check 跑检查、goal_finish 收尾。',
    )
  if (holder.outcome)
    return refusal(
      'GOAL_CLOSED',
      `这个目标已经收尾（${holder.outcome}）：不再接受 goal_check / goal_update / goal_finish。要做新的事情先 goal_start 开一个新目标（已收尾的这条不会被复用）。`,
    )
  // `change` returns only the fields it alters, hence the spread over the whole goal. A goal that
  // is gone stays null.
  const update: GoalTarget['update'] = (change) =>
    patchGoal(gateway, sessionId, (goal) => goal && { ...goal, ...change(goal) })
  return { holder, update }
}

export function createGoalHandlers({ gateway, plans }: MainToolDeps): MainToolHandlers {
  function findPlanTarget(planId: string) {
    if (!plans) return refusal('PLANS_UNAVAILABLE', '计划 API 不可用')
    const holder = plans.plansStore.get(planId)
    if (!holder) return refusal('PLAN_NOT_FOUND', `没有这个计划：${planId}`)
    // Being async, it gives the promise that `GoalTarget` asks for, and an exception from the
    // store becomes a rejection.
    const update: GoalTarget['update'] = async (change) => plans.plansStore.update(planId, change)
    return { holder, update }
  }

  const onTarget =
    (tool: TargetTool): GoalTool =>
    async (caller, args, ctx) => {
      // The plan wins when a turn has both a plan and a session, so a plan's turn does not touch
      // the goal of its session.
      const target = ctx.planId ? findPlanTarget(ctx.planId) : await findSessionTarget(caller, ctx.sessionId)
      return 'holder' in target ? tool(target, caller, args, ctx) : target
    }

  /** A failure is final: tried again, a check would run twice. */
  const handlerOf =
    (tool: GoalTool, failureCode = 'TOOL_ERROR'): MainToolHandler =>
    (args, ctx) =>
      tool(gateway, args, ctx).catch((error) =>
        refusal(codeOf(error).startsWith('GOAL_') ? codeOf(error) : failureCode, messageOf(error)),
      )

  // `goal_start` goes without `onTarget`, since it needs no goal to exist. The codes given here
  // apply only to errors whose own code does not begin with `GOAL_`.
  return {
    goal_start: handlerOf(startGoal, 'GOAL_START_FAILED'),
    goal_update: handlerOf(onTarget(updateGoal), 'GOAL_UPDATE_FAILED'),
    goal_check: handlerOf(onTarget(checkGoal)),
    goal_finish: handlerOf(onTarget(finishGoal)),
  }
}
