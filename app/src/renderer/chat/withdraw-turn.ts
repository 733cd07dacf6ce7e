// Takes back the last turn: its messages leave the view at once, then the ledger and the files follow in the background.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { setComposerContent } from '../composer/composer-text.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { invalidateWorkspaceArtifacts } from '../panes/files/lifecycle.ts'
import { forgetTracedArtifacts } from '../panes/files/store/trace-artifacts.ts'
import type { ViewMessage } from '../sessions/chat-state.ts'
import { canMutateViewMessages, currentSessionId, messages } from '../sessions/chat-state.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { updateSessionMessageCache } from '../sessions/message-cache.ts'
import { resolveSessionWorkspacePathSync } from '../sessions/session-workspace.ts'
import { clearAgentContinueState } from '../turn/continue-state.ts'
import { prepareTurnForWithdraw, rollbackTurnFiles } from '../turn/records/turn-undo.ts'
import { showAgentToast } from '../ui/toast.ts'
import { canWithdrawUserTurn, resolveUserFooterMeta } from './bubbles/turn-facts.ts'
import { focusChatInput } from './focus-input.ts'
import { renderChatFromMessagesYielding } from './render-chat.ts'

const LONG_TOAST_MS = 8000
const NO_RECORD = '没找到这一轮的撤回记录（更早的会话可能没有）。'
const REASON_TEXTS: Partial<Record<string, string>> = {
  'not-latest': '该轮之后还有更新的一轮改动，只能从最后一轮往前撤。',
  'not-finalized': '这一轮还没收尾，稍等再撤。',
  'already-rolled-back': '这一轮的文件已经撤回过。',
  disabled: '撤回功能未启用。',
}

export async function withdrawUserTurn(msgIndex: number) {
  const sessionId = currentSessionId
  const question = messages[msgIndex]
  if (!question || !canMutateViewMessages(sessionId) || !canWithdrawUserTurn(msgIndex)) return
  // After a reload only the reply knows the undo id, so this is read while it is still there.
  const { undoTurnId, inputText, attachments = [] } = resolveUserFooterMeta(question, msgIndex)
  const removed = messages.splice(msgIndex) // a turn that was paused and continued has several replies
  clearAgentContinueState(sessionId)
  updateSessionMessageCache(sessionId, messages)

  setComposerContent({
    text: inputText || question.displayContent || '',
    attachments: attachments.map((reference) => ({ originalName: '', path: '', size: 0, ...reference })),
  })
  forgetTracedArtifacts(sessionId)
  void renderChatFromMessagesYielding()
  focusChatInput()

  await deleteFromLedger(sessionId, removed)
  void refreshHistoryList()
  try {
    await restoreFiles(sessionId, undoTurnId)
  } catch (error) {
    console.error('withdraw background restore failed', error)
    showAgentToast('文件恢复失败', messageOf(error), { variant: 'error' })
  }
}

async function deleteFromLedger(sessionId: string, removed: readonly ViewMessage[]) {
  if (!gwState.authed) return
  const messageId = removed.flatMap(({ localMsgId, id }) => localMsgId || id || [])
  const removeCount = messageId.length ? undefined : removed.length
  try {
    const { deleted } = await gatewayCall('memory.messages_delete_turn', { sessionId, messageId, removeCount })
    if (!deleted) showAgentToast('记忆未同步', 'SQLite 未删除任何消息，请稍后重试', { variant: 'error' })
  } catch (error) {
    console.error(error)
    showAgentToast('记忆未同步', 'SQLite 消息删除失败，请稍后重试', { variant: 'error' })
  }
}

function reportFilesKept(reason = '') {
  const body = `${REASON_TEXTS[reason] ?? NO_RECORD}消息已经撤回，文件改动仍保留。`
  showAgentToast('文件未撤回', body, { variant: 'info', duration: LONG_TOAST_MS })
}

async function restoreFiles(sessionId: string, undoTurnId: string | null | undefined) {
  if (!undoTurnId) return reportFilesKept()
  const { canRollbackFiles, reason } = await prepareTurnForWithdraw(undoTurnId, sessionId)
  if (!canRollbackFiles) return reportFilesKept(reason)

  showAgentToast('正在恢复文件', '撤回已在后台进行，请稍候…', { variant: 'info', duration: 4000 })
  const result = await rollbackTurnFiles(undoTurnId, sessionId, resolveSessionWorkspacePathSync(sessionId))
  if (sessionId === currentSessionId) invalidateWorkspaceArtifacts()
  if ('error' in result) return showAgentToast('文件恢复失败', result.error, { variant: 'error' })
  const { ok, errors, restored, notice, warning } = result
  if (!ok) return showAgentToast('文件恢复失败', errors[0]?.error || '部分文件未能恢复', { variant: 'error' })
  if (restored) showAgentToast('已恢复文件', `已恢复 ${restored} 个文件`, { variant: 'success' })
  if (notice) showAgentToast('已撤回本轮提交', notice, { variant: 'success', duration: LONG_TOAST_MS })
  if (warning) showAgentToast('部分改动未还原', warning, { variant: 'info', duration: LONG_TOAST_MS })
}
