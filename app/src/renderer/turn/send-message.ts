// The one way in which the page starts a turn, and the gate that refuses a send which cannot run.

import { createTraceRunId } from '../../foundation/messages/run-events.ts'
import type { AskingPeer } from '../../services/peer/letters.ts'
import { appendBubble } from '../chat/bubbles/bubbles.ts'
import { cleanupStaleSessionRun } from '../chat/live-run.ts'
import { renderChatFromMessages } from '../chat/render-chat.ts'
import type { PendingAttachment } from '../composer/attachments/pending-attachment.ts'
import { attachmentNeedsVision, resolveComposerModelForSend } from '../composer/model-pick/resolve-model.ts'
import { pauseComposerQueue } from '../composer/queue/send-queue.ts'
import { bridge } from '../core/bridge.ts'
import { reconnectGateway } from '../core/gateway.ts'
import { sendPeerSessionText } from '../panes/bot/peer-chat.ts'
import { peerLinkForSession } from '../panes/bot/peer-state.ts'
import {
  currentSessionId,
  isSessionSending,
  messagesBelongToSession,
  replaceMessageWindow,
  startingSends,
  withdrawingSessions,
} from '../sessions/chat-state.ts'
import { getPendingAttachments } from '../sessions/composer-drafts.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { catchUpWithLedger } from '../sessions/load-session.ts'
import { getSessionMessageCache } from '../sessions/message-cache.ts'
import { isSessionSwitchInFlight } from '../sessions/switch-session.ts'
import { t } from '../ui/i18n.ts'
import { createTaskEndReporter, rejectAgentServiceTask } from './agent-service-tasks.ts'
import { hasPausedRun } from './continue-state.ts'
import { AGENT_RUNTIME_UNAVAILABLE, isZolvarCoreReady } from './loop/agent-runtime.ts'
import { giveUpPausedTurn } from './pauses.ts'
import { closeTurnOfOtherWindow } from './records/recovery.ts'
import { closeStaleAgentRunForSession } from './records/run-records.ts'
import { releaseTurn } from './reserve-turn.ts'
import { runNewTurn } from './run-turn.ts'
import type { SendTurnState } from './turn-state.ts'
import { modelMeta, prepareGoalTurn, prepareSendUserTurn, SESSION_LEFT_WHILE_SENDING } from './user-turn.ts'

const SESSION_BUSY = '当前会话已有任务在执行'

export interface SendOptions {
  /** Sends run only in the viewed session; naming one refuses the send when the view has moved on. */
  sessionId?: string
  /** The composer's pending ones when absent. */
  attachments?: PendingAttachment[]
  /** Not refused in a busy session, and leaves the scroll position alone. */
  fromQueue?: boolean
  /** To whom the text was written, while the session was bound to that peer. Absent: just now. */
  peerId?: string
  /** The task of the agent service that hears of the refusal or the end. */
  agentServiceRequestId?: string
  /** A turn that the session's goal asks for: nothing is shown or stored for the user. */
  goalTurn?: { recallQuery: string }
  /** The planner run that the turn takes up again, in place of a new task. */
  resumeFromRunId?: string
  /** The peer whose paused task goes on. */
  peer?: AskingPeer
  /** The run that was reserved for it. */
  turnId?: string
  /** Its own when absent. */
  stop?: AbortController
  /** The turn is under way, and another session may come into view. */
  onOpened?(): void
  /** The ledger has the message. Where it has refused it, the user was told. */
  onStored?(): void
  /** Refused, for a turn that this page does not know of yet has the session. */
  onTaken?(): void
  /** Refused, for another window has deleted the session. */
  onDeleted?(): void
}

/** False when nothing was started. True whatever became of the turn: completed, paused, stopped or failed. */
export async function sendMessage(text: string, options: SendOptions = {}): Promise<boolean> {
  const { sessionId = currentSessionId, agentServiceRequestId = '', fromQueue = false, goalTurn } = options
  if (isForPeer(sessionId, options)) return sendPeerSessionText(text, sessionId, options)
  // The core may have come up since the page was loaded.
  if (!isZolvarCoreReady()) await reconnectGateway().catch(() => {})
  const admitted = gateSendMessage(text, sessionId, fromQueue)
  if ('refusal' in admitted) return refuse(admitted.refusal)

  // From here on the session is busy: a second message is queued, and a stop is not lost.
  const abortController = options.stop ?? new AbortController()
  startingSends.set(sessionId, abortController)
  syncComposerForActiveSession()
  const agentRunId = options.turnId ?? createTraceRunId()
  let sent: Awaited<ReturnType<typeof openTurn>> | undefined
  try {
    sent = await openTurn(text, sessionId, agentRunId, options)
  } finally {
    startingSends.delete(sessionId)
    if (!sent || 'refusal' in sent) {
      releaseTurn(agentRunId)
      syncComposerForActiveSession()
    }
  }
  if ('refusal' in sent) return refuse(sent.refusal)

  const { userMessage, prepared, storedId } = sent
  const turn: SendTurnState = {
    runSessionId: sessionId,
    agentRunId,
    agentServiceRequestId,
    placeholder: appendBubble('assistant', '', { loading: true, trace: [], skipScroll: fromQueue, sessionId }),
    userMessage,
    turnMeta: { ...userMessage?.meta, ts: userMessage?.created_at ?? Date.now(), ...modelMeta(admitted) },
    recallQuery: goalTurn?.recallQuery ?? prepared.textForStorage,
    resumeFromRunId: options.resumeFromRunId,
    ensureUserLocalMsgId: () => storedId,
    notifyAgentServiceDone: createTaskEndReporter(agentServiceRequestId, sessionId, agentRunId),
  }
  if (options.onStored) void storedId.then(options.onStored)
  const running = runNewTurn(turn, sent, abortController)
  options.onOpened?.()
  await running
  return true

  function refuse(reason: string) {
    rejectAgentServiceTask(agentServiceRequestId, sessionId, reason)
    return false
  }
}

/**
 * A peer's own message runs as a task in the bound session: sent on, it would bounce between the two machines. What was
 * written to this machine's agent stays here, though a turn has bound the session since.
 */
function isForPeer(sessionId: string, { agentServiceRequestId, goalTurn, resumeFromRunId, ...options }: SendOptions) {
  const bound = peerLinkForSession(sessionId)
  const { peerId = bound } = options
  return bound !== '' && peerId === bound && !agentServiceRequestId && !goalTurn && !resumeFromRunId
}

function gateSendMessage(text: string, sessionId: string, fromQueue: boolean) {
  if (isSessionSwitchInFlight()) return { refusal: '正在切换对话，请稍后再发' }
  cleanupStaleSessionRun(sessionId)
  const pick = resolveComposerModelForSend(text, { hasImages: attachmentNeedsVision(), sessionId })
  if (!pick.model || !pick.apiConfig.baseUrl) {
    appendBubble('assistant', t('chat_no_model'), { error: true })
    return { refusal: '尚未配置可用模型' }
  }
  const isBusy = startingSends.has(sessionId) || withdrawingSessions.has(sessionId)
  if (isBusy || (!fromQueue && isSessionSending(sessionId))) return { refusal: SESSION_BUSY }
  if (!isZolvarCoreReady()) {
    appendBubble('assistant', AGENT_RUNTIME_UNAVAILABLE, { error: true })
    return { refusal: 'Agent 不可用' }
  }
  return pick
}

/** Closes what the session's last turn has left open, then shows and stores the user's side of the new one. */
async function openTurn(text: string, sessionId: string, turnId: string, options: SendOptions) {
  const { attachments, fromQueue = false, goalTurn, peer } = options
  const taskId = options.agentServiceRequestId
  // First of all: the run that the ledger lists may be another window's.
  if (!options.turnId && (await bridge.agentBeginTurn?.({ sessionId, turnId, taskId, peer })) === false) {
    options.onTaken?.()
    return { refusal: SESSION_BUSY }
  }
  // What waits behind it counts on its end, and whoever writes from a phone does not see that anything waits.
  if (taskId && hasPausedRun(sessionId)) pauseComposerQueue(sessionId, 'user_stop')
  await giveUpPausedTurn(sessionId)
  if (!(await catchUpWithLedger(sessionId))) {
    options.onDeleted?.()
    return { refusal: '会话已被删除' }
  }
  await closeTurnOfOtherWindow(sessionId)
  await closeStaleAgentRunForSession(sessionId)
  if (sessionId !== currentSessionId) return { refusal: SESSION_LEFT_WHILE_SENDING }
  isolateViewMessagesForSend(sessionId)
  if (goalTurn) return prepareGoalTurn()
  return prepareSendUserTurn(sessionId, text, attachments ?? getPendingAttachments(), fromQueue)
}

/** A turn never builds on the messages of another session. */
function isolateViewMessagesForSend(sessionId: string) {
  if (messagesBelongToSession(sessionId)) return
  replaceMessageWindow(sessionId, getSessionMessageCache(sessionId) ?? [])
  renderChatFromMessages()
}
