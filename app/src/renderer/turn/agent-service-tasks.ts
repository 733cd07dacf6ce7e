// Tasks that the agent service hands to the window: each is refused, or sent as an ordinary turn and its end reported.

import type { AgentServiceTask, AgentServiceTaskCancel } from '../../agent/turn/agent-service-task.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { reconcileSessionLiveRunUi } from '../chat/live-run.ts'
import { initTaskMirror, pushAgentServiceCompletion } from '../chat/task-mirror.ts'
import { bridge } from '../core/bridge.ts'
import { currentSessionId, isSessionBusy, sessionActiveRuns } from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { loadChatFromGateway } from '../sessions/load-session.ts'
import { createNewSession } from '../sessions/new-session.ts'
import { applySessionWorkspace, resolveSessionWorkspacePath } from '../sessions/session-workspace.ts'
import { isSessionSwitchInFlight, switchSession } from '../sessions/switch-session.ts'
import { initBackgroundRuns } from './background-runs.ts'
import { getAgentContinueState } from './continue-state.ts'
import { giveUpPausedTurn } from './pauses.ts'
import { sendMessage } from './send-message.ts'
import { stopAgentRun } from './stop.ts'
import type { TurnEndReport } from './turn-state.ts'
import { showUnasked, watchTyping } from './unasked-view.ts'

const SESSION_BUSY = '该会话已有任务在执行'
const WAIT_MS = 30_000
const POLL_MS = 40
/** Of those that fail there may be no end: the conversation cannot be loaded, say. */
const OPENINGS_MAX = 3

interface TaskInHand {
  /** From the task's coming on: a stop must not be lost while it still waits for its turn, or is being sent. */
  stop: AbortController
  hasBegun?: boolean
}

/** The tasks that this page is working on, by their request ids. */
const inHand = new Map<string, TaskInHand>()

/** A turn begins in the viewed session, so the next task's comes into view once the one before is under way. */
const inOrder = createKeyedQueue()

export function initAgentLoopUI(): void {
  watchTyping()
  initTaskMirror()
  initBackgroundRuns()
  bridge.onAgentServiceSubmitTask?.((task) => {
    const hand: TaskInHand = { stop: new AbortController() }
    inHand.set(task.requestId, hand)
    void inOrder('', async () => {
      const opened = Promise.withResolvers<void>()
      void handleAgentServiceSubmitTask(task, hand, opened.resolve).finally(() => {
        inHand.delete(task.requestId)
        opened.resolve()
      })
      await opened.promise
    })
  })
  bridge.onAgentServiceCancelTask?.(cancelTask)
}

/**
 * A task that waits for its model to come back, has not begun, or was lost in a reload of the page must end too. A run
 * that its session has then is another's: a plan's, say.
 */
function cancelTask({ requestId, sessionId }: AgentServiceTaskCancel) {
  const isItsRun = sessionActiveRuns.get(sessionId)?.agentServiceRequestId === requestId
  if (!requestId || isItsRun)
    stopAgentRun(sessionId) // without a task it is the user's own turn
  else if (getAgentContinueState(sessionId)?.turn.agentServiceRequestId === requestId) void giveUpPausedTurn(sessionId)
  else {
    const hand = inHand.get(requestId)
    if (hand?.stop.signal.aborted) return // a second tap on 'stop', and the task's end has been told
    hand?.stop.abort()
    if (!hand?.hasBegun) bridge.agentServiceTaskCompleted?.({ requestId, sessionId, status: 'stopped' })
  }
}

async function until(isSo: () => boolean): Promise<boolean> {
  const deadline = Date.now() + WAIT_MS
  while (!isSo() && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, POLL_MS))
  return isSo()
}

/** The session is the task's by now: what still goes on there is closing, or about to learn that it has to wait. */
const untilIdle = (sessionId: string) => until(() => !isSessionBusy(sessionId))

/** A page that has just come is opening its first conversation, and its user may be on the way to another one. */
async function bringIntoView(wanted: string, stopped: AbortSignal): Promise<string> {
  let sessionId = wanted
  for (let opening = 1; opening <= OPENINGS_MAX; opening++) {
    await until(() => !isSessionSwitchInFlight())
    sessionId = await openAgentServiceSession(sessionId, stopped)
    await until(() => !isSessionSwitchInFlight())
    if (sessionId === currentSessionId || stopped.aborted) break
  }
  return sessionId
}

async function handleAgentServiceSubmitTask(task: AgentServiceTask, hand: TaskInHand, onOpened: () => void) {
  const { requestId, text } = task
  const { stop } = hand
  if (stop.signal.aborted) return
  if (!text.trim()) return rejectAgentServiceTask(requestId, undefined, '任务内容为空')
  try {
    await untilIdle(task.sessionId)
    const sessionId = await bringIntoView(task.sessionId, stop.signal)
    const isIdle = await untilIdle(sessionId)
    if (stop.signal.aborted) return // whoever stopped it has been told
    if (!isIdle) return rejectAgentServiceTask(requestId, sessionId, SESSION_BUSY)
    hand.hasBegun = true
    bridge.agentServiceTaskAccepted?.({ requestId, sessionId })
    // What the person at the window has attached and not yet sent is no part of the task.
    await sendMessage(text, { sessionId, agentServiceRequestId: requestId, attachments: [], stop, onOpened })
  } catch (error) {
    rejectAgentServiceTask(requestId, task.sessionId || currentSessionId, messageOf(error))
  }
}

/** Answers the task's session also when the switch to it failed: the send is then refused, not run in another one. */
async function openAgentServiceSession(sessionId: string, stopped: AbortSignal): Promise<string> {
  if (!sessionId) {
    await showUnasked(createNewSession)
    return currentSessionId
  }
  await resolveSessionWorkspacePath(sessionId) // the main process may just have bound another workspace
  if (sessionId !== currentSessionId) await showUnasked(async () => stopped.aborted || switchSession(sessionId))
  else {
    await applySessionWorkspace(sessionId)
    await loadChatFromGateway(null, sessionId)
    reconcileSessionLiveRunUi(sessionId)
    await refreshHistoryList()
    syncComposerForActiveSession()
  }
  return sessionId
}

export function rejectAgentServiceTask(requestId: string, sessionId: string | undefined, error: string): void {
  if (requestId) bridge.agentServiceTaskRejected?.({ requestId, sessionId, error })
}

/** A task ends once. A turn that goes on after a pause is from then on the user's own. */
export function createTaskEndReporter(taskId: string, sessionId: string, runId: string) {
  let requestId = taskId
  return (report: TurnEndReport) => {
    pushAgentServiceCompletion(runId, { ...report, requestId, sessionId })
    requestId = ''
  }
}
