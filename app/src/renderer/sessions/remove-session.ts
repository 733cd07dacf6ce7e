// Archiving and deleting sessions, one or a whole folder of the list, with all that the page keeps for them.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { focusChatInput } from '../chat/focus-input.ts'
import { interruptTurn } from '../composer/queue/queue-flush.ts'
import { invalidateComposerQueueSession, pauseComposerQueue } from '../composer/queue/send-queue.ts'
import { gatewayCall, gwState } from '../core/gateway.ts'
import { cleanupSessionArtifacts } from '../panes/files/store/session-artifacts.ts'
import { stopTerminalSession } from '../panes/terminal/terminal-sessions.ts'
import { giveUpPausedTurn } from '../turn/pauses.ts'
import { deleteCheckpointsOf } from '../turn/planner/resume-checkpoint.ts'
import { clearSessionUndo } from '../turn/records/turn-undo.ts'
import { releaseTurn, takeIdleSession } from '../turn/reserve-turn.ts'
import { confirmDialog } from '../ui/dialogs.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { backgroundJobsOf, endJobs } from './background-jobs.ts'
import { currentSessionId } from './chat-state.ts'
import { cleanupSessionScopedComposerState } from './composer-drafts.ts'
import { countFilesInHostCopies } from './host-copies.ts'
import type { HistoryFolder } from './list/history-folders.ts'
import { forgetHistoryFolder, historyFolderLabel } from './list/history-folders.ts'
import { fetchSessionsList, refreshHistoryList } from './list/session-list.ts'
import { invalidateSessionMessageCache } from './message-cache.ts'
import { createNewSession, newestOwnSession } from './new-session.ts'
import { archivePlansOf, countFilesOfPlans } from './plan-work.ts'
import { switchSession } from './switch-session.ts'
import { cleanupSessionViewState } from './view-state.ts'

const TAKE_WAIT_MS = 2000
const TAKE_POLL_MS = 100

export async function archiveSession(sessionId: string, archived: boolean) {
  if (!gwState.authed) return
  try {
    const archive = () => gatewayCall('memory.session_archive', { sessionId, archived })
    await (archived ? atRest(sessionId, archive) : archive())
    if (archived && sessionId === currentSessionId) await createNewSession()
    await refreshHistoryList()
  } catch (error) {
    console.error(error)
    showAgentToast(t(archived ? 'archive_chat_failed' : 'restore_chat_failed'), messageOf(error), { variant: 'warn' })
  }
}

/** Nothing works on in a session that has no row and no stop button. What is queued there waits for the user's return. */
async function atRest(sessionId: string, act: () => Promise<unknown>) {
  if (!(await interruptTurn(sessionId))) throw new Error(t('queue_stop_timed_out'))
  pauseComposerQueue(sessionId, 'user_stop')
  const place = await takeSoon(sessionId)
  try {
    await giveUpPausedTurn(sessionId)
    await act()
  } finally {
    releaseTurn(place)
  }
}

/** A task that was just stopped lets its session go a moment later. */
async function takeSoon(sessionId: string): Promise<string> {
  for (const deadline = Date.now() + TAKE_WAIT_MS; Date.now() < deadline; ) {
    const place = await takeIdleSession(sessionId)
    if (place) return place
    await new Promise((resolve) => setTimeout(resolve, TAKE_POLL_MS))
  }
  throw new Error(t('chat_taken'))
}

/** Only the session's agent could still reach them. On a host that is away they go on. */
const endBackgroundJobs = async (sessionId: string) => endJobs(sessionId, await backgroundJobsOf(sessionId))

/** Fails, with the page untouched, when the session's turn can't be stopped or the ledger does not delete it. */
export async function purgeSessionRecords(sessionId: string) {
  await atRest(sessionId, async () => {
    await endBackgroundJobs(sessionId)
    await archivePlansOf(sessionId)
    await gatewayCall('memory.session_delete', { sessionId })
  })
  await deleteCheckpointsOf(sessionId)
  invalidateSessionMessageCache(sessionId)
  invalidateComposerQueueSession(sessionId)
  cleanupSessionScopedComposerState(sessionId)
  cleanupSessionViewState(sessionId)
  cleanupSessionArtifacts(sessionId)
  clearSessionUndo(sessionId)
  await stopTerminalSession(sessionId)
}

async function purgeSessions(sessionIds: readonly string[]) {
  const purged: string[] = []
  let failure: unknown
  for (const sessionId of sessionIds) {
    try {
      await purgeSessionRecords(sessionId)
      purged.push(sessionId)
    } catch (error) {
      console.error('删除对话失败:', error)
      failure = error
    }
  }
  if (failure) showAgentToast(t('delete_chat_failed'), messageOf(failure), { variant: 'error' })
  if (purged.includes(currentSessionId)) await leaveDeletedSession(currentSessionId)
  await refreshHistoryList()
  focusChatInput()
}

async function leaveDeletedSession(sessionId: string) {
  const newest = newestOwnSession(await fetchSessionsList().catch(() => []))
  if (newest) await switchSession(newest.id)
  else await createNewSession()
  cleanupSessionViewState(sessionId) // leaving it has made a record again
}

let isAsking = false

/** Asks once, however often the button is pressed while the hosts are being read. */
async function confirmLoss(question: string, sessionIds: readonly string[]): Promise<boolean> {
  if (isAsking) return false
  isAsking = true
  try {
    const [inCopies, ofPlans] = await Promise.all([countFilesInHostCopies(sessionIds), countFilesOfPlans(sessionIds)])
    const fileCount = inCopies + ofPlans
    return await confirmDialog(question + (fileCount ? t('delete_unapplied', fileCount) : ''))
  } finally {
    isAsking = false
  }
}

export async function deleteSession(sessionId: string) {
  if (gwState.authed && (await confirmLoss(t('delete_chat_confirm'), [sessionId]))) await purgeSessions([sessionId])
}

/** Only the sessions that the folder lists go; the workspace on disk is not touched. */
export async function removeHistoryFolder(folder: HistoryFolder) {
  const { key, sessions } = folder
  if (!gwState.authed) return
  const sessionIds = sessions.map(({ id }) => id)
  const question = t('remove_folder_confirm', historyFolderLabel(folder), sessions.length)
  if (!(await confirmLoss(question, sessionIds))) return
  await purgeSessions(sessionIds)
  forgetHistoryFolder(key)
}
