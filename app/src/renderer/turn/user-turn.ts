// The user's side of a turn: its bubble, its message in the view and in the ledger, and its footer.

import { cloneHistoryMessages, type StoredMessage } from '../../agent/context/session-transcript.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { packMessageMeta } from '../../foundation/messages/message-meta.ts'
import { GOAL_CONTINUE_USER_PREFIX } from '../../foundation/messages/message-text.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { appendBubble, appendUserTurn } from '../chat/bubbles/bubbles.ts'
import { formatModelFooterLabel } from '../chat/bubbles/turn-facts.ts'
import { finalizeUserTurnFooter, findUserTurnElement } from '../chat/bubbles/turn-footer.ts'
import { focusChatInput } from '../chat/focus-input.ts'
import { renderChatFromMessages } from '../chat/render-chat.ts'
import { scheduleHistoryListRefresh } from '../chat/run-dispatch.ts'
import { renderAttachmentChips } from '../composer/attachments/attachment-chips.ts'
import type { PreparedUserContent } from '../composer/attachments/outgoing-content.ts'
import { processAttachmentsForSend } from '../composer/attachments/outgoing-content.ts'
import type { PendingAttachment } from '../composer/attachments/pending-attachment.ts'
import { cloneAttachmentSnapshot, revokeAttachmentPreview } from '../composer/attachments/pending-attachment.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall } from '../core/gateway.ts'
import type { ViewMessage, ViewMessageMeta } from '../sessions/chat-state.ts'
import { canMutateViewMessages, currentSessionId, messages } from '../sessions/chat-state.ts'
import { getPendingAttachments } from '../sessions/composer-drafts.ts'
import { sessionListTitle } from '../sessions/list/session-title.ts'
import { invalidateSessionMessageCache } from '../sessions/message-cache.ts'
import { resolveSessionWorkspacePathSync } from '../sessions/session-workspace.ts'
import { storeViewMessage } from './records/run-records.ts'
import { finalizeTurnUndo } from './records/turn-undo.ts'
import type { SendTurnState } from './turn-state.ts'

export const SESSION_LEFT_WHILE_SENDING = '发送过程中已切换会话'
const GOAL_TURN_USER_MSG = `${GOAL_CONTINUE_USER_PREFIX}，继续推进（轮次、待办与检查事实见 system 里的目标块），不要向用户请示是否继续。`

export interface SentUserTurn extends Pick<SendTurnState, 'userMessage'> {
  prepared: PreparedUserContent
  /** A copy of the view's messages that ends with the one being sent. */
  historyMessages: (Pick<StoredMessage, 'role' | 'content' | 'reasoning'> & { id?: number })[]
  /** Nothing on the road to the run waits for it. */
  storedId: Promise<number | null>
}

const plainContent = (text: string): PreparedUserContent => ({ content: text, hasImages: false, textForStorage: text })

export function prepareGoalTurn(): SentUserTurn {
  return {
    userMessage: null,
    prepared: plainContent(''),
    historyMessages: [...cloneHistoryMessages(messages), { role: 'user', content: GOAL_TURN_USER_MSG }],
    storedId: Promise.resolve(null),
  }
}

export async function prepareSendUserTurn(
  sessionId: string,
  text: string,
  given: PendingAttachment[],
  fromQueue: boolean,
): Promise<SentUserTurn | { refusal: string }> {
  const attachments = cloneAttachmentSnapshot(given)
  const names = attachments.length ? `📎 ${attachments.map(({ originalName }) => originalName).join(', ')}` : ''
  const displayContent = [text, names].filter(Boolean).join('\n') || '(附件)'
  const { turn: userTurn } = appendUserTurn(displayContent, {
    attachments: cloneAttachmentSnapshot(attachments),
    skipScroll: fromQueue,
    forceScroll: !fromQueue,
  })

  function abandon(refusal: string) {
    userTurn.remove()
    return { refusal }
  }

  let prepared = plainContent(text)
  try {
    if (attachments.length) prepared = await takeAttachments(sessionId, text, given, attachments)
  } catch (error) {
    if (sessionId === currentSessionId) appendBubble('assistant', `附件处理失败：${messageOf(error)}`, { error: true })
    focusChatInput()
    return abandon(messageOf(error) || '附件处理失败')
  }
  if (!canMutateViewMessages(sessionId)) {
    invalidateSessionMessageCache(sessionId)
    return abandon(SESSION_LEFT_WHILE_SENDING)
  }

  const meta = { inputText: text, attachments }
  const content = packMessageMeta(prepared.textForStorage || text, meta, { role: 'user' })
  const userMessage: ViewMessage = { role: 'user', content, displayContent, meta, created_at: Date.now() }
  messages.push(userMessage)
  if (!userTurn.isConnected) renderChatFromMessages() // the view has left the session meanwhile, and come back
  const storedId = storeUserMessage(sessionId, userMessage)
  return { userMessage, prepared, historyMessages: cloneHistoryMessages(messages), storedId }
}

async function takeAttachments(
  sessionId: string,
  text: string,
  given: PendingAttachment[],
  snapshot: PendingAttachment[],
) {
  for (const attachment of snapshot) revokeAttachmentPreview(attachment)
  // A queued send brings its own: what the composer holds by now belongs to the next message.
  if (given === getPendingAttachments()) {
    given.length = 0
    renderAttachmentChips()
  }
  await bringToHost(sessionId, snapshot)
  return processAttachmentsForSend(text, snapshot)
}

/** What was attached before the session got its SSH host lies on this machine, where the agent would not find it. */
async function bringToHost(sessionId: string, attachments: PendingAttachment[]) {
  if (!isRemoteWorkspacePath(resolveSessionWorkspacePathSync(sessionId))) return
  for (const attachment of attachments) {
    const { path, remote, originalName } = attachment
    if (!path || remote) continue
    // Of an older message, taken back, nobody knows whether it lies there already.
    const [staged] = (await bridge.stageFiles?.([path], { sessionId }).catch(() => [])) ?? []
    if (staged) Object.assign(attachment, staged, { originalName })
  }
}

async function storeUserMessage(sessionId: string, message: ViewMessage): Promise<number | null> {
  const id = await storeViewMessage(sessionId, message)
  if (id === null) return null
  const shown = messages[findUserMessageIndex(sessionId, message)]
  if (shown) shown.id = shown.localMsgId = id
  const title = sessionListTitle({ preview: message.displayContent })
  void gatewayCall('memory.touch_session', { sessionId, title })
    .catch(() => {}) // the list names a session without a title by its first message
    .then(scheduleHistoryListRefresh)
  return id
}

/**
 * -1 when the view shows another session. Looked up at each use: while a turn runs, older pages are put in front of
 * its message, and a switch back brings a copy of it.
 */
function findUserMessageIndex(sessionId: string, own: ViewMessage | null): number {
  if (!own || !canMutateViewMessages(sessionId)) return -1
  return messages.findLastIndex(
    (shown) => shown.role === 'user' && (shown.created_at === own.created_at || (!!own.id && shown.id === own.id)),
  )
}

export const userMessageIndexOf = (turn: SendTurnState) => findUserMessageIndex(turn.runSessionId, turn.userMessage)

export const modelMeta = ({ model }: { model: string }): ViewMessageMeta => ({
  modelId: model,
  modelLabel: formatModelFooterLabel(model),
})

export function updateTurnMeta(turn: SendTurnState, patch: ViewMessageMeta = {}): void {
  Object.assign(turn.turnMeta, patch)
  const shown = messages[userMessageIndexOf(turn)]
  if (shown) shown.meta = { ...shown.meta, ...turn.turnMeta }
}

export async function finalizeUndoForUserTurn(turn: SendTurnState): Promise<void> {
  const { undoTurnId } = turn.turnMeta
  if (!undoTurnId) return
  await finalizeTurnUndo(undoTurnId, turn.runSessionId)
  updateTurnMeta(turn, { undoFinalized: true })
}

export function completeUserTurnFooter(turn: SendTurnState): void {
  const index = userMessageIndexOf(turn)
  if (index >= 0) finalizeUserTurnFooter(findUserTurnElement(index), index, turn.turnMeta)
}
