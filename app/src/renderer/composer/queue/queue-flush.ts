// Sends what is queued: one message after the other while the viewed session is idle, or one of them at once.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { ensureChatScrollAfterLayout } from '../../chat/scroll/pin.ts'
import { currentSessionId, isSessionBusy } from '../../sessions/chat-state.ts'
import { keepWhileSending } from '../../sessions/composer-drafts.ts'
import {
  holdComposerQueueFlush,
  releaseComposerQueueFlush,
  shouldAutoFlushComposerQueue,
} from '../../sessions/composer-sync.ts'
import { isSessionSwitchInFlight } from '../../sessions/switch-session.ts'
import { giveUpPausedTurn } from '../../turn/pauses.ts'
import { releaseTurn, reserveTurn } from '../../turn/reserve-turn.ts'
import { type SendOptions, sendMessage } from '../../turn/send-message.ts'
import { stopAgentRun } from '../../turn/stop.ts'
import type { LabelKey } from '../../ui/i18n.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { cloneAttachmentSnapshot } from '../attachments/pending-attachment.ts'
import { getComposerQueueEditing, isEditingComposerQueueItem } from './queue-edit.ts'
import { updateComposerQueueUi } from './queue-strip.ts'
import type { ComposerQueueItem } from './send-queue.ts'
import {
  clearComposerQueuePause,
  countSoftFailure,
  getComposerQueue,
  isComposerQueuePaused,
  pauseComposerQueue,
  putBackComposerQueueItem,
  queuePositionOf,
  resetSoftFailures,
  takeComposerQueueItem,
} from './send-queue.ts'

const IDLE_WAIT_MS = 30_000
const IDLE_POLL_MS = 40

/** By session: a flush lasts as long as its turns, and must not hold up the queue of the session viewed next. */
const flushing = new Set<string>()
/** The session whose turn a send-now is stopping. That stop neither pauses the queue nor starts it. */
let interruptedSessionId: string | undefined

export let isSendingNow = false

/** Whether a queued message is about to be sent. */
export const canFlushComposerQueueSession = (sessionId: string) =>
  sessionId === currentSessionId &&
  sessionId !== interruptedSessionId &&
  getComposerQueue(sessionId).length > 0 &&
  !isEditingComposerQueueItem(sessionId) &&
  !isSessionSwitchInFlight() &&
  shouldAutoFlushComposerQueue(sessionId)

/** Answers after the whole turn; false when none was started. */
const sendItem = (
  sessionId: string,
  { text, attachments, peerId }: ComposerQueueItem,
  options: Pick<SendOptions, 'turnId' | 'onStored'>,
) =>
  sendMessage(text, {
    fromQueue: true,
    attachments: cloneAttachmentSnapshot(attachments),
    sessionId,
    peerId,
    ...options,
  })

const showSendFailure = (error: unknown) =>
  showAgentToast(t('queue_send_failed'), messageOf(error), { variant: 'error' })

function refuse(reason: LabelKey): false {
  showAgentToast(t('queue_cannot_send'), t(reason), { variant: 'warn' })
  return false
}

async function sendHead(sessionId: string) {
  // The answer before is in view when the next turn begins.
  await ensureChatScrollAfterLayout()
  const turnId = await reserveTurn(sessionId)
  try {
    await sendReserved(sessionId, turnId)
  } finally {
    releaseTurn(turnId)
  }
}

async function sendReserved(sessionId: string, turnId: string) {
  const [item] = getComposerQueue(sessionId)
  if (!item || !canFlushComposerQueueSession(sessionId)) return
  const onStored = keepWhileSending(sessionId, item)
  // Out of the storage too: after a kill in mid-turn the message must not run a second time.
  takeComposerQueueItem(sessionId, 0)
  let failure: unknown
  try {
    if (await sendItem(sessionId, item, { turnId, onStored })) return resetSoftFailures(sessionId)
  } catch (error) {
    console.error('composer queue flush', error)
    failure = error
  }
  putBackComposerQueueItem(sessionId, 0, item)
  onStored()
  if (sessionId === currentSessionId && !isSessionSwitchInFlight()) countSoftFailure(sessionId)
  if (failure && !isComposerQueuePaused(sessionId)) showSendFailure(failure)
}

export async function flushComposerQueue(sessionId = currentSessionId) {
  if (flushing.has(sessionId)) return
  flushing.add(sessionId)
  try {
    while (canFlushComposerQueueSession(sessionId)) await sendHead(sessionId)
  } finally {
    flushing.delete(sessionId)
  }
}

export async function sendNextComposerQueueItem(sessionId = currentSessionId) {
  if (isSessionBusy(sessionId)) return void refuse('queue_still_running')
  await giveUpPausedTurn(sessionId) // it would hold the queue
  clearComposerQueuePause(sessionId)
  void flushComposerQueue(sessionId)
}

export function pauseComposerQueueAfterUserStop(sessionId = currentSessionId): boolean {
  return sessionId !== interruptedSessionId && pauseComposerQueue(sessionId, 'user_stop')
}

const isBusy = (sessionId: string) => isSessionBusy(sessionId) || flushing.has(sessionId)

/** False when the turn has not ended in time. Its queue neither pauses nor goes on. */
export async function interruptTurn(sessionId: string): Promise<boolean> {
  interruptedSessionId = sessionId
  try {
    if (isSessionBusy(sessionId)) void stopAgentRun(sessionId)
    const deadline = Date.now() + IDLE_WAIT_MS
    while (isBusy(sessionId) && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, IDLE_POLL_MS))
    return !isBusy(sessionId)
  } finally {
    interruptedSessionId = undefined
  }
}

async function interruptAndSend(sessionId: string, item: ComposerQueueItem, onStored: () => void): Promise<boolean> {
  if (!(await interruptTurn(sessionId))) return refuse('queue_stop_timed_out')
  if (sessionId !== currentSessionId) return refuse('queue_switched_meanwhile')
  if (isSessionSwitchInFlight()) return refuse('queue_switching')
  holdComposerQueueFlush(sessionId)
  return sendItem(sessionId, item, { onStored })
}

export async function sendComposerQueueItemNow(sessionId: string, id: string): Promise<boolean> {
  if (isSendingNow) return false
  if (sessionId !== currentSessionId) return refuse('queue_not_viewed')
  if (isSessionSwitchInFlight()) return refuse('queue_switching')
  if (getComposerQueueEditing()?.id === id) return refuse('queue_finish_edit_first')
  const position = queuePositionOf(sessionId, id)
  const item = getComposerQueue(sessionId)[position]
  if (!item) return refuse('queue_item_gone')

  isSendingNow = true
  const onStored = keepWhileSending(sessionId, item)
  takeComposerQueueItem(sessionId, position)
  clearComposerQueuePause(sessionId)
  const sent = await interruptAndSend(sessionId, item, onStored).catch((error: unknown) => {
    showSendFailure(error)
    return false
  })
  if (!sent) putBackComposerQueueItem(sessionId, position, item)
  onStored()
  releaseComposerQueueFlush(sessionId)
  isSendingNow = false
  updateComposerQueueUi()
  void flushComposerQueue(sessionId)
  return sent
}
