// How a goal's facts and state are worded for the model. Neither block says whether the goal is reached.
import type { AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { elapsedMs, factResult, goalCheckProgress } from './goal-judgement.ts'
import { type GoalEvidence, type GoalHolder, resolveGoalBudget } from './goal-record.ts'
import { isActiveGoal, type SessionGoal } from './session-goal.ts'

const FACTS_SHOWN = 5
export const UNDONE_TODOS_SHOWN = 12
/**
 * The cap counts UTF-16 units of the session block alone. The truncation marker is added after the
 * cut, so a cut block ends up slightly longer than this.
 */
const SESSION_BLOCK_MAX_CHARS = 4000
const FENCE = '```'
/** A goal's rounds follow each other at once, and a training of some hours would outlast them all. */
export const WAIT_FOR_JOBS =
  '后台任务（编译、备份等）没有跑完时，用 host_exec 执行 sleep（设 waitMs）等它，不要先结束这一轮。'

/**
 * Rounds to the nearest minute: 29,000 ms shows as 0 and 90,000 ms as 2.
 */
const minutes = (ms: number) => Math.round(ms / 60_000)
const quoted = (command: string, maxChars: number) => `\`${command.slice(0, maxChars)}\``

/**
 * Round 0 gets no round prefix. A fact with an exit code reads like `exit 1（fail）`; without one,
 * factResult falls back to the note, so a timeout shows its note both as the result and in the
 * brackets.
 */
export function factLine(fact: GoalEvidence): string {
  const round = fact.round > 0 ? `第 ${fact.round} 轮 ` : ''
  const time = fact.at.replace('T', ' ').slice(0, 19)
  const mark = fact.ok ? '通过' : fact.note || '未通过'
  return `- ${round}${time} ${quoted(fact.command, 160)} → ${factResult(fact) || '—'}（${mark}）`
}

/**
 * Evidence runs oldest first, so the last entry is the newest. Only that one brings its output
 * tail; the others get a single line each, which keeps the block short.
 */
function factLines(evidence: readonly GoalEvidence[]): string[] {
  const newest = evidence.at(-1)
  if (!newest) return ['检查事实：这一轮还没有检查记录']
  const tail = newest.tail ? [`最近一次输出尾部（${quoted(newest.command, 80)}）：`, FENCE, newest.tail, FENCE] : []
  return ['检查事实（代码记录，不可编辑）：', ...evidence.slice(-FACTS_SHOWN).map(factLine), ...tail]
}

export interface EvidenceBlockOptions {
  /** Of the round that is about to begin, not of the one that has ended. */
  upcoming?: boolean
  /** The round's tool calls that changed the workspace, when they were counted. */
  writes?: number
}

export function renderEvidenceBlock(holder: GoalHolder, limits: AgentLimits, options: EvidenceBlockOptions = {}) {
  const { maxAttempts, maxWallMs } = resolveGoalBudget(holder, limits)
  // `attempt` counts rounds already begun. With attempt 2, the block reads round 2 during or after
  // that round, and round 3 when written for the one about to start.
  const round = holder.attempt + (options.upcoming ? 1 : 0)
  const commands = holder.goal.checks.map(({ command }) => quoted(command, 120))
  return [
    `【目标第 ${round}/${maxAttempts} 轮 · 已跑 ${minutes(elapsedMs(holder))} 分钟 / 预算 ${minutes(maxWallMs)} 分钟】`,
    commands.length
      ? `声明的检查（${commands.length} 条）：${commands.join('、')}`
      : '声明的检查：无（未验证模式 —— 完成申请不会被代码核对，事实块会标注「未验证」）',
    ...(options.writes === undefined ? [] : [`本轮改动工作区的工具调用：${options.writes} 次`]),
    '',
    ...factLines(holder.evidence),
  ].join('\n')
}

/**
 * The outcome is tested before the status because an accepted claim sets only `outcome`: a
 * finished goal can still carry the status `active`. Past the first test, any outcome left is
 * `blocked`. An active goal without an outcome yields no line.
 */
function stateLines({ outcome, status }: SessionGoal): string[] {
  if (outcome === 'complete') return ['状态：已收尾（complete，代码已核对通过检查事实）']
  if (outcome || status === 'blocked') return ['状态：已阻塞（blocked）—— 有具体卡点等用户处理，不要重复尝试']
  if (status === 'stalled')
    return [
      '状态：自动推进的预算已用尽（未收尾）—— 不要再自己接着跑，向用户说明跑了多少轮、最后一条检查结果，不要假装完成；',
      '预算只管「无人值守自动续跑」：用户明确要求继续时照做（新进展用 goal_check 记事实），要不要重置预算由用户在面板点「继续」。',
    ]
  return status === 'paused' ? ['状态：已暂停（用户停止）—— 用户恢复前不要自动推进'] : []
}

export const undoneTodosOf = ({ goal }: GoalHolder) => goal.todos.filter(({ done }) => !done).map(({ text }) => text)

function todoLines(goal: SessionGoal): string[] {
  const total = goal.goal.todos.length
  const undone = undoneTodosOf(goal)
  const lines = total ? [`清单：${total - undone.length}/${total} 项已完成`] : []
  // Only the names are capped. The count above covers the whole list, so 20 undone items of 30
  // read 10/30 with 12 of them named.
  if (undone.length) lines.push(`未完成：${undone.slice(0, UNDONE_TODOS_SHOWN).join('、')}`)
  if (undone.length && isActiveGoal(goal))
    lines.push(
      '收尾前先把清单理清（做完的勾上、不做的删掉）：收尾之后清单不可改，未勾项会一直挂在面板上，用户会读成「任务结束了还没划掉」。',
    )
  return lines
}

/**
 * Pending covers checks that were never run as well as those whose latest run failed, so an
 * earlier pass does not count once a rerun fails.
 */
function acceptanceLines(goal: SessionGoal): string[] {
  const { total, passed, pending } = goalCheckProgress(goal)
  const open = pending.length ? `（未通过：${pending.map(({ command }) => command.slice(0, 80)).join('、')}）` : ''
  return total ? [`验收：${passed}/${total} 条声明的检查最新结果通过${open}`] : []
}

function closingLines(goal: SessionGoal): string[] {
  if (isActiveGoal(goal))
    return [
      '未收尾就继续推进：自己决定下一步做什么，不要停下来问用户「要不要继续」；',
      '要不要收尾由 goal_check 的事实说话（没有通过的事实，goal_finish(complete) 会被打回）。',
      WAIT_FOR_JOBS,
    ]
  // A paused, stalled or blocked goal without an outcome gets no closing lines; its state line has
  // already said how to proceed.
  if (!goal.outcome) return []
  return [
    ...(goal.outcome === 'complete' ? ['目标已收尾：没有新需求就不要重复推进；用户提新需求时按新需求做。'] : []),
    '这条已收尾的目标不会被复用：用户这次的需求如果本身又是多轮长任务（要跑不止一轮，',
    '或要一条能证明做完了的命令），先 goal_start 开一个新目标再做，不要在这条旧目标上接着推。',
  ]
}

export function renderSessionGoalBlock(goal: SessionGoal, limits: AgentLimits): string {
  const text = [
    `【当前目标】${goal.goal.objective}`,
    ...stateLines(goal),
    ...todoLines(goal),
    ...acceptanceLines(goal),
    renderEvidenceBlock(goal, limits),
    ...closingLines(goal),
  ].join('\n')
  // The cut takes from the end, so objective and state, which come first, outlast facts and
  // closing advice. It may split a surrogate pair, and toWellFormed replaces the lone half with
  // U+FFFD so that the text stays valid Unicode.
  if (text.length <= SESSION_BLOCK_MAX_CHARS) return text
  return `${text.slice(0, SESSION_BLOCK_MAX_CHARS).toWellFormed()}\n……（目标块已截断）`
}
