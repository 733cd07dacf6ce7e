// Hands a turn over to the planner when its model has called `fan_out`: the only way in which a new task gets there.
import { findFanOutRequest, PLANNER_HANDOFF_PHASE, phaseRow } from '../../../agent/turn/turn-delivery.ts'
import { fieldsOf, messageOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { unsettleAssistantBubble } from '../../chat/live-run.ts'
import { isUserAbortError } from '../loop/user-abort.ts'
import { type RunOptions, runAgentCompletion } from '../segment.ts'
import type { AgentRunFrame, SegmentOutcome, SendTurnState } from '../turn-state.ts'

function splitHint(subtasks: unknown[]): string {
  const lines = subtasks.map((subtask, at) => {
    const { title, instruction } = fieldsOf(subtask)
    return `${at + 1}. ${[trimmed(title), trimmed(instruction)].filter(Boolean).join('：')}`
  })
  return lines.length ? `\n\n【模型执行中确认的切分（参考，可调整）】\n${lines.join('\n')}` : ''
}

function findObstacle(turn: SendTurnState, fc: AgentRunFrame): string {
  if (fc.hasImages) return '本轮带图片，忽略中途改道（planner 只搬文本）'
  return turn.agentServiceRequestId ? '外部提交的轮次不起 planner（写入要在「变更」面板人工应用）' : ''
}

/** The outcome that the turn delivers: the planner's, or the one given. */
export async function followFanOut(
  turn: SendTurnState,
  fc: AgentRunFrame,
  { continueFrom: _paused, ...options }: RunOptions,
  first: SegmentOutcome,
): Promise<SegmentOutcome> {
  const baseTrace = first.result.trace
  const request = first.done && !fc.plannerHasRun ? findFanOutRequest(baseTrace) : null
  if (!request) return first
  const obstacle = findObstacle(turn, fc)
  if (obstacle) {
    console.warn(`[zolvar:planner] ${obstacle}`)
    return first
  }

  unsettleAssistantBubble(turn.runSessionId)
  const planner = {
    userText: fc.userText + splitHint(request.subtasks),
    plannerRoutePhase: PLANNER_HANDOFF_PHASE,
    plannerRouteReason: `模型执行途中要求改道：${request.reason}`,
  }
  try {
    return await runAgentCompletion(turn, fc, { ...options, planner, baseTrace })
  } catch (error) {
    // A failure of the loop that took over again has its own trace, and ends the turn like any other.
    if (isUserAbortError(error) || 'trace' in fieldsOf(error)) throw error
    console.warn('[zolvar:planner]', error)
    const row = phaseRow('调度 · 中途改道失败', `没能起 planner（${messageOf(error)}），已按当前进度交付`)
    return { done: true, result: { ...first.result, trace: [row, ...baseTrace] } }
  }
}
