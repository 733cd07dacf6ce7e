// Takes back the last turn: its messages leave the view at once, then the ledger and the files follow in the background.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { GatewayResult } from '../../gateway/methods.ts'
import { setComposerContent } from '../composer/composer-text.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { invalidateWorkspaceArtifacts } from '../panes/files/lifecycle.ts'
import { forgetTracedArtifacts } from '../panes/files/store/trace-artifacts.ts'
import type { ViewMessage } from '../sessions/chat-state.ts'
import { canMutateViewMessages, currentSessionId, messages } from '../sessions/chat-state.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { updateSessionMessageCache } from '../sessions/message-cache.ts'
import { resolveSessionWorkspacePathSync } from '../sessions/session-workspace.ts'
import { clearAgentContinueState, getAgentContinueState } from '../turn/continue-state.ts'
import { tryDetectResumeCheckpoint } from '../turn/planner/resume-checkpoint.ts'
import { replyBeingStored } from '../turn/records/ended-turn.ts'
import { prepareTurnForWithdraw, rollbackTurnFiles } from '../turn/records/turn-undo.ts'
import type { SendTurnState } from '../turn/turn-state.ts'
import { alertDialog } from '../ui/dialogs.ts'
import { type LabelKey, t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { canWithdrawUserTurn, resolveUserFooterMeta, undoTurnIdOf } from './bubbles/turn-facts.ts'
import { focusChatInput } from './focus-input.ts'
import { renderChatFromMessagesYielding } from './render-chat.ts'

const LONG_TOAST_MS = 8000
const REASON_LABELS: Partial<Record<string, LabelKey>> = {
  'not-latest': 'withdraw_not_latest',
  'not-finalized': 'withdraw_not_finalized',
  'already-rolled-back': 'withdraw_already_done',
  disabled: 'withdraw_disabled',
}

export async function withdrawUserTurn(msgIndex: number) {
  const sessionId = currentSessionId
  const question = messages[msgIndex]
  if (!question || !canMutateViewMessages(sessionId) || !canWithdrawUserTurn(msgIndex)) return
  const { inputText, attachments = [] } = resolveUserFooterMeta(question, msgIndex)
  const removed = messages.splice(msgIndex) // with every reply: a turn that was paused has two, a goal adds its own
  const pausedTurn = getAgentContinueState(sessionId)?.turn
  clearAgentContinueState(sessionId)
  updateSessionMessageCache(sessionId, messages)

  setComposerContent({
    text: inputText || question.displayContent || '',
    attachments: attachments.map((reference) => ({ originalName: '', path: '', size: 0, ...reference })),
  })
  forgetTracedArtifacts(sessionId)
  void renderChatFromMessagesYielding()
  focusChatInput()

  await replyBeingStored(sessionId) // right after a stop the reply has no id yet, and would stay behind
  await deleteFromLedger(sessionId, removed)
  void refreshHistoryList()
  void tryDetectResumeCheckpoint(sessionId)
  try {
    await restoreFiles(sessionId, undoTurnIdsOf(removed, pausedTurn))
  } catch (error) {
    console.error('withdraw background restore failed', error)
    showAgentToast(t('withdraw_restore_failed'), messageOf(error), { variant: 'error' })
  }
}

async function deleteFromLedger(sessionId: string, removed: readonly ViewMessage[]) {
  if (!gwState.authed) return
  const messageId = removed.flatMap(({ localMsgId, id }) => localMsgId || id || [])
  const removeCount = messageId.length ? undefined : removed.length
  try {
    const { deleted } = await gatewayCall('memory.messages_delete_turn', { sessionId, messageId, removeCount })
    if (!deleted) showAgentToast(t('withdraw_not_stored'), t('withdraw_none_deleted'), { variant: 'error' })
  } catch (error) {
    console.error(error)
    showAgentToast(t('withdraw_not_stored'), t('withdraw_delete_failed'), { variant: 'error' })
  }
}

function reportFilesKept(reason = '') {
  const body = t('withdraw_files_kept_body', t(REASON_LABELS[reason] ?? 'withdraw_no_record'))
  showAgentToast(t('withdraw_files_kept'), body, { variant: 'info', duration: LONG_TOAST_MS })
}

/** The newest first, for only the newest can be taken back. */
function undoTurnIdsOf(removed: readonly ViewMessage[], pausedTurn?: SendTurnState) {
  const ids = [...removed.map(undoTurnIdOf), pausedTurn?.turnMeta.undoTurnId]
  return [...new Set(ids.reverse())].filter((id) => id !== undefined)
}

async function restoreFiles(sessionId: string, undoTurnIds: readonly string[]) {
  if (!undoTurnIds.length) return reportFilesKept()
  const fail = (reason: string) => showAgentToast(t('withdraw_restore_failed'), reason, { variant: 'error' })
  const rollbacks: GatewayResult<'undo.rollback'>[] = []
  for (const undoTurnId of undoTurnIds) {
    const { canRollbackFiles, reason } = await prepareTurnForWithdraw(undoTurnId, sessionId)
    if (!canRollbackFiles) {
      reportFilesKept(reason)
      break
    }
    if (!rollbacks.length)
      showAgentToast(t('withdraw_restoring'), t('withdraw_restoring_body'), { variant: 'info', duration: 4000 })
    const result = await rollbackTurnFiles(undoTurnId, sessionId, resolveSessionWorkspacePathSync(sessionId))
    if (!('error' in result)) rollbacks.push(result)
    if (!result.ok) {
      fail('error' in result ? result.error : result.errors[0]?.error || t('withdraw_some_failed'))
      break
    }
  }
  if (sessionId === currentSessionId) invalidateWorkspaceArtifacts()
  await reportRollbacks(rollbacks)
}

async function reportRollbacks(rollbacks: readonly GatewayResult<'undo.rollback'>[]) {
  const restored = rollbacks.reduce((sum, rollback) => sum + (rollback.ok ? rollback.restored : 0), 0)
  if (restored) showAgentToast(t('withdraw_restored'), t('withdraw_restored_body', restored), { variant: 'success' })
  for (const { notice, warning, setAside } of rollbacks) {
    if (notice) showAgentToast(t('withdraw_commits_reverted'), notice, { variant: 'success', duration: LONG_TOAST_MS })
    // A toast is cut short and goes by, and the user needs the place.
    if (setAside.length) await alertDialog(warning)
    else if (warning) showAgentToast(t('withdraw_partly'), warning, { variant: 'info', duration: LONG_TOAST_MS })
  }
}
