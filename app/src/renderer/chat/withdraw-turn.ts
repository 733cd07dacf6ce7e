// Takes back the last turn: first its files, and once they are as before, its messages in the ledger and in the view.

import { getToolByName } from '../../agent/catalog/tool-catalog.ts'
import { traceToolsOf } from '../../agent/turn/turn-delivery.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { unpackMessageMeta } from '../../foundation/messages/message-meta.ts'
import type { TraceTool } from '../../foundation/messages/run-events.ts'
import type { GatewayResult } from '../../gateway/methods.ts'
import { recallQuestion } from '../composer/composer-text.ts'
import { pauseComposerQueue } from '../composer/queue/send-queue.ts'
import { bridge } from '../core/bridge.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { takeBackPlans } from '../panes/changes/plan/review-actions.ts'
import { invalidateWorkspaceArtifacts } from '../panes/files/lifecycle.ts'
import { forgetTracedArtifacts } from '../panes/files/store/trace-artifacts.ts'
import { takeBackSessionGoal } from '../panes/goal/goal-pane.ts'
import { refreshWorkspaceMenuItems } from '../panes/ssh/ssh-pane.ts'
import { backgroundJobsOf, endJobs } from '../sessions/background-jobs.ts'
import type { ViewMessage } from '../sessions/chat-state.ts'
import {
  canMutateViewMessages,
  currentSessionId,
  isSessionBusy,
  messages,
  withdrawingSessions,
} from '../sessions/chat-state.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { refreshHistoryList } from '../sessions/list/session-list.ts'
import { loadChatFromGateway } from '../sessions/load-session.ts'
import { invalidateSessionMessageCache, updateSessionMessageCache } from '../sessions/message-cache.ts'
import { resolveSessionWorkspacePathSync } from '../sessions/session-workspace.ts'
import { clearAgentContinueState, getAgentContinueState } from '../turn/continue-state.ts'
import { tryDetectResumeCheckpoint } from '../turn/planner/resume-checkpoint.ts'
import { replyBeingStored } from '../turn/records/ended-turn.ts'
import { closeStaleAgentRunForSession } from '../turn/records/run-records.ts'
import { readAgentTraceRecord } from '../turn/records/trace-read-cache.ts'
import { leaveTurnFiles, prepareTurnForWithdraw, rollbackTurnFiles } from '../turn/records/turn-undo.ts'
import { releaseTurn, takeIdleSession } from '../turn/reserve-turn.ts'
import type { SendTurnState } from '../turn/turn-state.ts'
import { userMessageIndexOf } from '../turn/user-turn.ts'
import { confirmDialog } from '../ui/dialogs.ts'
import { type LabelKey, t } from '../ui/i18n.ts'
import { showAgentToast, toastPreviewText } from '../ui/toast.ts'
import { canWithdrawUserTurn, isReminder, resolveUserFooterMeta, undoTurnIdOf } from './bubbles/turn-facts.ts'
import { focusChatInput } from './focus-input.ts'
import { stopReadingOfRemovedReply } from './read-aloud/read-aloud.ts'
import { renderChatFromMessagesYielding } from './render-chat.ts'
import { tellWhatIsLeft } from './set-aside-notice.ts'

const LONG_TOAST_MS = 8000
const JOB_SHOWN_CHARS = 200
const PLANS_SHOWN_CHARS = 150
const REASON_LABELS: Partial<Record<string, LabelKey>> = {
  'not-latest': 'withdraw_not_latest',
  'not-finalized': 'withdraw_not_finalized',
  disabled: 'withdraw_disabled',
}

export async function withdrawUserTurn(msgIndex: number) {
  const sessionId = currentSessionId
  const question = messages[msgIndex]
  if (!question || isSessionBusy(sessionId) || !canMutateViewMessages(sessionId) || !canWithdrawUserTurn(msgIndex))
    return
  const { inputText, attachments = [] } = resolveUserFooterMeta(question, msgIndex)
  const since = messages.slice(msgIndex)
  const reminderAt = since.findIndex(isReminder)
  // With every reply: a turn that was paused has two, a goal adds its own. Reminders that came since stay.
  const removed = reminderAt < 0 ? since : since.slice(0, reminderAt)
  const paused = getAgentContinueState(sessionId)
  const isPausedBefore = paused?.turn.userMessage && userMessageIndexOf(paused.turn) < msgIndex
  const pausedTurn = isPausedBefore ? undefined : paused?.turn
  const unstored: ViewMessage[] = pausedTurn
    ? [{ role: 'assistant', content: '', transientTrace: paused?.partialResult.trace }]
    : []

  pauseComposerQueue(sessionId, 'user_stop') // what waits there was meant to follow the turn
  withdrawingSessions.add(sessionId)
  syncComposerForActiveSession()
  let place: string | null = null
  try {
    place = await takeIdleSession(sessionId)
    if (!place) return showAgentToast(t('withdraw_not_now'), t('chat_taken'), { variant: 'info' })
    await replyBeingStored(sessionId) // right after a stop the reply has no id yet, and would stay behind
    const undoTurnIds = undoTurnIdsOf(removed, pausedTurn)
    const hasWorked = undoTurnIds.length > 0 || removed.some(hasTrace)
    if (hasWorked) await offerToEndJobs(sessionId, question.created_at)
    // First: where the turn itself has written into that file, it would no longer be as the turn left it.
    await bridge.agentKnowledgeForgetLearned?.({ sessionId, messageIds: storedIdsOf(removed) }).catch(console.warn)
    // The messages tell of the files: they go only once the files are back, and the button with them.
    const obstacle = hasWorked ? await restoreFiles(sessionId, undoTurnIds) : ''
    if (obstacle) {
      if (!(await mayLeaveFiles([...removed, ...unstored], obstacle))) return
      for (const undoTurnId of undoTurnIds) await leaveTurnFiles(undoTurnId, sessionId)
    }
    if (pausedTurn || !paused) {
      clearAgentContinueState(sessionId)
      pausedTurn?.notifyAgentServiceDone({ status: 'stopped', trace: [] })
      await closeStaleAgentRunForSession(sessionId) // or the next visit would take what is gone for cut off
    }
    await takeBackSessionGoal(sessionId, question.created_at ?? Date.now())
    await deleteFromLedger(sessionId, removed)
    forgetTracedArtifacts(sessionId)
    removeFromView(sessionId, removed)
    recallQuestion(sessionId, {
      text: inputText || question.displayContent || '',
      attachments: attachments.map((reference) => ({ originalName: '', path: '', size: 0, ...reference })),
    })
    if (sessionId === currentSessionId) focusChatInput()
    void refreshHistoryList()
    void tellOfScheduledPlans([...removed, ...unstored])
    void takeBackPlans(sessionId, undoTurnIds, !obstacle).then(() => tryDetectResumeCheckpoint(sessionId))
  } catch (error) {
    console.error('withdraw failed', error)
    showAgentToast(t('withdraw_restore_failed'), messageOf(error), { variant: 'error' })
  } finally {
    if (place) releaseTurn(place)
    withdrawingSessions.delete(sessionId)
    syncComposerForActiveSession()
  }
}

/** Who takes back a job with a mistake sends it again: both would write the same files, and only the turn told of the first. */
async function offerToEndJobs(sessionId: string, since = Date.now()) {
  const jobs = (await backgroundJobsOf(sessionId)).filter(({ startedAt }) => startedAt >= since)
  const commands = jobs.map(({ command }) => command.slice(0, JOB_SHOWN_CHARS)).join('\n')
  if (jobs.length && (await confirmDialog(t('withdraw_jobs', commands)))) await endJobs(sessionId, jobs)
}

/** They go on: whoever corrects the question and sends it again has two. */
async function tellOfScheduledPlans(removed: readonly ViewMessage[]) {
  const tools = (await Promise.all(removed.map(traceOf))).flatMap((stored) => traceToolsOf(stored?.trace))
  const made = tools.filter(({ name }) => name === 'plan_create').map(({ target }) => target)
  const plans = (await bridge.plansList?.()) ?? []
  const left = plans.filter(({ id, enabled }) => enabled && made.includes(`plan:${id}`))
  const names = toastPreviewText(left.map(({ name }) => name).join(t('list_separator')), PLANS_SHOWN_CHARS)
  if (names)
    showAgentToast(t('withdraw_partly'), t('withdraw_plans', names), { variant: 'info', duration: LONG_TOAST_MS })
}

/** The user may view another session by now. */
function removeFromView(sessionId: string, removed: readonly ViewMessage[]) {
  if (!canMutateViewMessages(sessionId)) return invalidateSessionMessageCache(sessionId)
  const at = messages.indexOf(removed[0]!)
  if (at < 0) return void loadChatFromGateway(null, sessionId, { forceRefresh: true })
  messages.splice(at, removed.length)
  updateSessionMessageCache(sessionId, messages)
  void renderChatFromMessagesYielding().then(stopReadingOfRemovedReply)
}

/** What was never stored has none, and nothing of the ledger goes in its place. */
const storedIdsOf = (removed: readonly ViewMessage[]) => removed.flatMap(({ localMsgId, id }) => localMsgId || id || [])

async function deleteFromLedger(sessionId: string, removed: readonly ViewMessage[]) {
  const messageId = storedIdsOf(removed)
  if (!gwState.authed || !messageId.length) return
  try {
    const { deleted } = await gatewayCall('memory.messages_delete_turn', { sessionId, messageId })
    if (!deleted) showAgentToast(t('withdraw_not_stored'), t('withdraw_none_deleted'), { variant: 'error' })
  } catch (error) {
    console.error(error)
    showAgentToast(t('withdraw_not_stored'), t('withdraw_delete_failed'), { variant: 'error' })
  }
}

/** Otherwise the turn has failed before it could do anything. */
const hasTrace = ({ transientTrace, content }: ViewMessage) =>
  Boolean(transientTrace?.length || unpackMessageMeta(content).meta?.traceRunId)

/** The newest first, for only the newest can be taken back. */
function undoTurnIdsOf(removed: readonly ViewMessage[], pausedTurn?: SendTurnState) {
  const ids = [...removed.map(undoTurnIdOf), pausedTurn?.turnMeta.undoTurnId]
  return [...new Set(ids.reverse())].filter((id) => id !== undefined)
}

/** Whether only the messages go. Nobody is asked about a turn that has changed nothing. */
async function mayLeaveFiles(removed: readonly ViewMessage[], obstacle: string): Promise<boolean> {
  const changes = await Promise.all(removed.map(mayHaveChangedFiles))
  if (!changes.includes(true)) return true
  if (!(await confirmDialog(t('withdraw_messages_only', obstacle)))) return false
  showAgentToast(t('withdraw_files_kept'), t('withdraw_files_kept_body'), { variant: 'info', duration: LONG_TOAST_MS })
  return true
}

/** Null when it is gone. */
async function traceOf({ transientTrace, content }: ViewMessage) {
  const runId = unpackMessageMeta(content).meta?.traceRunId
  return !transientTrace?.length && runId ? readAgentTraceRecord(runId) : { trace: transientTrace ?? [] }
}

/** So it may when its trace is gone, or it called what the program does not know. */
async function mayHaveChangedFiles(message: ViewMessage): Promise<boolean> {
  const stored = await traceOf(message)
  const onlyReads = ({ name }: TraceTool) => getToolByName(name)?.facts.changes === 'nothing'
  return !stored?.trace.every(({ isolated, tools }) => !isolated && tools.every(onlyReads))
}

/** Answers why the files are not as before the turn; empty when they are. */
async function restoreFiles(sessionId: string, undoTurnIds: readonly string[]): Promise<string> {
  const rollbacks: GatewayResult<'undo.rollback'>[] = []
  let obstacle = undoTurnIds.length ? '' : t('withdraw_no_record')
  for (const undoTurnId of undoTurnIds) {
    const { canRollbackFiles, reason } = await prepareTurnForWithdraw(undoTurnId, sessionId)
    if (reason === 'already-rolled-back') continue // by an attempt that failed later
    if (!canRollbackFiles) obstacle = t(REASON_LABELS[reason] ?? 'withdraw_no_record')
    else {
      showAgentToast(t('withdraw_restoring'), t('withdraw_restoring_body'), { variant: 'info', duration: 4000 })
      const result = await rollbackTurnFiles(undoTurnId, sessionId, resolveSessionWorkspacePathSync(sessionId))
      if (!('error' in result)) rollbacks.push(result)
      if (!result.ok) {
        obstacle = ('error' in result ? result.error : result.errors[0]?.error) || t('withdraw_some_failed')
      }
    }
    if (obstacle) break
  }
  if (sessionId === currentSessionId) {
    invalidateWorkspaceArtifacts()
    void refreshWorkspaceMenuItems() // what was applied to the project before is still there
  }
  reportRollbacks(rollbacks)
  return obstacle
}

function reportRollbacks(rollbacks: readonly GatewayResult<'undo.rollback'>[]) {
  const restored = rollbacks.reduce((sum, rollback) => sum + (rollback.ok ? rollback.restored : 0), 0)
  if (restored) showAgentToast(t('withdraw_restored'), t('withdraw_restored_body', restored), { variant: 'success' })
  for (const rollback of rollbacks) {
    const { notice } = rollback
    if (notice) showAgentToast(t('withdraw_commits_reverted'), notice, { variant: 'success', duration: LONG_TOAST_MS })
    tellWhatIsLeft(rollback)
  }
}
