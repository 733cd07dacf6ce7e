// Hands a turn over to the planner when its model has called `fan_out`: the only way in which a new task gets there.
import { factsOf } from '../../../agent/catalog/tool-catalog.ts'
import { mayHaveActed } from '../../../agent/catalog/tool-sets.ts'
import { CLARIFY_TOOL } from '../../../agent/catalog/tools/session-tools.ts'
import { joinPromptChunks } from '../../../agent/context/system-prompt-pack.ts'
import { findFanOutRequest, ownToolsOf, PLANNER_HANDOFF_PHASE } from '../../../agent/turn/turn-delivery.ts'
import { fieldsOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../../foundation/core-client/core-protocol.ts'
import { messageContentText } from '../../../foundation/messages/message-text.ts'
import type { TraceEntry, TraceTool } from '../../../foundation/messages/run-events.ts'
import { unsettleAssistantBubble } from '../../chat/live-run.ts'
import { type RunOptions, runAgentCompletion } from '../segment.ts'
import type { AgentRunFrame, SegmentOutcome, SendTurnState } from '../turn-state.ts'

const CALL_CHARS = 400
/** Many calls are told in fewer words each: one that is left out would be made again. */
const ALL_CALLS_CHARS = 16_000

/** Without what it answered: that may be a stranger's text, and this stands in the user's request. */
function describeCall({ name, toolArgs, argsBrief, failed }: TraceTool, maxChars: number): string {
  const args = factsOf(name).writes ? argsBrief : JSON.stringify(toolArgs ?? {}).slice(0, maxChars)
  return `- ${name} ${args} → ${failed ? '失败' : '完成'}`.toWellFormed()
}

/** Whoever takes over begins with the request, and would send again what the first loop has sent. */
function describeDone(trace: readonly TraceEntry[]): string {
  const calls = ownToolsOf(trace).filter(({ name }) => mayHaveActed(name))
  if (!calls.length) return ''
  const maxChars = Math.min(CALL_CHARS, ALL_CALLS_CHARS / calls.length)
  const lines = calls.map((call) => describeCall(call, maxChars))
  return `\n\n【本轮已经执行过的，不要再做一遍】\n${lines.join('\n')}`
}

/** With the options as they were shown: "the second one" says nothing without them. */
function describeAnswers(messages: readonly ChatMessage[] = []): string {
  const calls = messages.flatMap((message) => message.tool_calls ?? [])
  const questions = new Map(calls.map((call) => [call.id, call.function]))
  const answers = messages.flatMap(({ tool_call_id: id = '', content }) => {
    const question = questions.get(id)
    return question?.name === CLARIFY_TOOL.function.name
      ? `- ${question.arguments} → ${messageContentText(content)}`
      : []
  })
  return answers.length ? `\n\n【用户在本轮里的回答】\n${answers.join('\n')}` : ''
}

function splitHint(subtasks: unknown[]): string {
  const lines = subtasks.map((subtask, at) => {
    const { title, instruction } = fieldsOf(subtask)
    return `${at + 1}. ${[trimmed(title), trimmed(instruction)].filter(Boolean).join('：')}`
  })
  return lines.length ? `\n\n【模型执行中确认的切分（参考，可调整）】\n${lines.join('\n')}` : ''
}

function findObstacle(turn: SendTurnState, frame: AgentRunFrame): string {
  if (frame.hasImages) return '本轮带图片，忽略中途改道（planner 只搬文本）'
  return turn.agentServiceRequestId ? '外部提交的轮次不起 planner（写入要在「变更」面板人工应用）' : ''
}

/** The outcome that the turn delivers: the planner's, or the one given. */
export async function followFanOut(
  turn: SendTurnState,
  frame: AgentRunFrame,
  { continueFrom: _paused, ...options }: RunOptions,
  first: SegmentOutcome,
): Promise<SegmentOutcome> {
  const baseTrace = first.result.trace
  const request = first.done && !frame.plannerHasRun ? findFanOutRequest(baseTrace) : null
  if (!request) return first
  const obstacle = findObstacle(turn, frame)
  if (obstacle) {
    console.warn(`[zolvar:planner] ${obstacle}`)
    return first
  }

  unsettleAssistantBubble(turn.runSessionId)
  const done = describeAnswers(first.result.messages) + describeDone(baseTrace)
  frame.turnRide = joinPromptChunks([done, frame.turnRide]) // for the loop, should the plan have one worker only
  const planner = {
    userText: frame.userText + splitHint(request.subtasks) + done,
    plannerRoutePhase: PLANNER_HANDOFF_PHASE,
    plannerRouteReason: `模型执行途中要求改道：${request.reason}`,
  }
  // Its failure is the turn's: the first loop has only said that others would do the work.
  return runAgentCompletion(turn, frame, { ...options, planner, baseTrace })
}
