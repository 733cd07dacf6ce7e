// The paused turn that each session may have, the budget of a segment, and the messages with which it goes on.

import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { isSyntheticLoopUserContent, messageContentText } from '../../foundation/messages/message-text.ts'
import { dismissAgentContinueRows } from '../chat/bubbles/continue-row.ts'
import { getModelRuntimeValues } from '../models/tier-values.ts'
import { canMutateViewMessages, currentSessionId, isSessionBusy, messages } from '../sessions/chat-state.ts'
import { clearPendingResumeCheckpoint, getPendingResumeCheckpoint } from './planner/resume-checkpoint.ts'
import type { AgentContinueState } from './turn-state.ts'

/** Its opening marks it as the program's, so that the user's own text stays the current task. */
const SEGMENT_CONTINUE_USER_MSG = '[系统] 本段工具轮次已达上限，请在同一会话中继续未完成任务，勿重复已完成的步骤。'
const PICTURES_GONE = '[系统] 工具此前附上的图片现在都看不到了，需要就重新获取。'

const continueStates = new Map<string, AgentContinueState>()

export const getAgentContinueState = (sessionId = currentSessionId) => continueStates.get(sessionId)

/** A turn that has lost its network has no reply yet. */
export function getUnansweredPause(sessionId = currentSessionId) {
  const paused = getAgentContinueState(sessionId)
  return paused?.reason === 'network' ? paused : undefined
}

/** The note under a reply whose turn has paused at its budget ends so. */
export const BUDGET_PAUSE_END = '，已在断点处停下；点「继续」或直接回车接着跑。'

/** After a reload only the stored reply tells of the pause, and the turn goes on as a new one. */
const isPausedByRecord = (sessionId: string) =>
  canMutateViewMessages(sessionId) &&
  !isSessionBusy(sessionId) &&
  messages.at(-1)?.content.endsWith(`${BUDGET_PAUSE_END}）`) === true

/** A paused turn, or a planner run that was cut off. */
export const hasPausedRun = (sessionId: string) =>
  continueStates.has(sessionId) || getPendingResumeCheckpoint(sessionId) !== undefined

export const hasAgentContinueCheckpoint = (sessionId = currentSessionId) =>
  hasPausedRun(sessionId) || isPausedByRecord(sessionId)

export function setAgentContinueState(state: AgentContinueState): void {
  continueStates.set(state.turn.runSessionId, state)
}

export function clearAgentContinueState(sessionId: string): void {
  cleanupSessionContinueState(sessionId)
  if (sessionId === currentSessionId) dismissAgentContinueRows()
}

export function cleanupSessionContinueState(sessionId: string): void {
  continueStates.delete(sessionId)
  clearPendingResumeCheckpoint(sessionId)
}

export const getAgentToolCallLimit = (sessionId: string) => getModelRuntimeValues({ sessionId }).agentToolCallLimit
export const getAgentMaxRounds = (sessionId: string) => getModelRuntimeValues({ sessionId }).agentMaxRounds

export function buildSegmentContinueMessages(
  loopMessages: readonly ChatMessage[],
  partialContent: string,
): ChatMessage[] {
  const answer = partialContent.trim()
  const last = loopMessages.at(-1)
  const isSaid = last?.role === 'assistant' && messageContentText(last.content).trim() === answer
  const said: ChatMessage[] = answer && !isSaid ? [{ role: 'assistant', content: answer }] : []
  return [...loopMessages, ...said, { role: 'user', content: SEGMENT_CONTINUE_USER_MSG }]
}

/** Results promise pictures, which go along with one request only. A message of its own would pass for the user's task. */
export function withPicturesGone(messages: ChatMessage[]): ChatMessage[] {
  const last = messages.at(-1)
  const text = messageContentText(last?.content)
  const isOurs = last?.role === 'tool' || isSyntheticLoopUserContent(text)
  if (!last || !isOurs || text.endsWith(PICTURES_GONE)) return messages
  return messages.with(-1, { ...last, content: `${text}\n\n${PICTURES_GONE}` })
}
