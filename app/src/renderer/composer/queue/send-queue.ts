// What was submitted while a session ran, and whether it may go out by itself. Both outlast the window. All tabs of a
// browser have the same queues.

import { randomSuffix } from '../../../foundation/base/random-suffix.ts'
import { fieldsOf, isRecord, listOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { onStoredByOtherTab, readStoredJson, writeStored } from '../../core/stored-keys.ts'
import { peerLinkForSession } from '../../panes/bot/peer-state.ts'
import { chatInput, currentSessionId } from '../../sessions/chat-state.ts'
import { hasPausedRun } from '../../turn/continue-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { ATTACHMENTS_ONLY_TEXT } from '../attachments/outgoing-content.ts'
import type { PendingAttachment } from '../attachments/pending-attachment.ts'
import { readAttachments, storedAttachment } from '../attachments/pending-attachment.ts'
import type { ComposerContent } from '../composer-text.ts'
import { readComposerContent } from '../composer-text.ts'
import {
  cancelEditComposerQueueItem,
  closeQueueEditSlot,
  getComposerQueueEditing,
  isEditingComposerQueueItem,
} from './queue-edit.ts'
import { updateComposerQueueUi } from './queue-strip.ts'

/** The flush starts itself again after a send that came to nothing; this ends that circle. */
const SOFT_FAILURE_LIMIT = 3

export interface ComposerQueueItem extends ComposerContent {
  id: string
  enqueuedAt: number
  updatedAt: number
  /** Raised by each change. */
  rev: number
  /** Queued while a turn was paused already, which it ends like any newer message. */
  endsPause: boolean
  /** To whom it was written; empty for this machine's agent. That agent may bind the session to a peer meanwhile. */
  peerId: string
}

export interface QueuePause {
  reason: 'user_stop' | 'soft_fail'
  at: number
}

const queues = new Map<string, readonly ComposerQueueItem[]>()
const pauses = new Map<string, QueuePause>()
const softFailures = new Map<string, number>()

export const getComposerQueue = (sessionId = currentSessionId) => queues.get(sessionId) ?? []

export const queuePositionOf = (sessionId: string, id: string) =>
  getComposerQueue(sessionId).findIndex((item) => item.id === id)

export const isComposerQueuePaused = (sessionId = currentSessionId) => pauses.has(sessionId)

const newItemId = () => `cq-${Date.now().toString(36)}-${randomSuffix()}`

function normalizeItem(fields: Record<string, unknown>): ComposerQueueItem {
  const enqueuedAt = Number(fields.enqueuedAt) || Date.now()
  return {
    id: trimmed(fields.id) || newItemId(),
    text: trimmed(fields.text) || ATTACHMENTS_ONLY_TEXT,
    attachments: readAttachments(fields.attachments),
    enqueuedAt,
    updatedAt: Number(fields.updatedAt) || enqueuedAt,
    rev: Math.max(0, Number(fields.rev) || 0),
    endsPause: fields.endsPause === true,
    peerId: trimmed(fields.peerId),
  }
}

/** What is being typed into an item outlasts the page too. */
function storedFormOf(item: ComposerQueueItem) {
  const { sessionId, id, rev } = getComposerQueueEditing() ?? {}
  const isEdited = sessionId === currentSessionId && id === item.id && rev === item.rev && chatInput.value.trim()
  const { text, attachments } = isEdited ? readComposerContent() : item
  return { ...item, text, attachments: attachments.map(storedAttachment) }
}

export function storeQueues() {
  const stored = [...queues].map(([sessionId, items]) => [sessionId, items.map(storedFormOf)])
  writeStored('composerQueue', JSON.stringify(Object.fromEntries(stored)))
}

function storePauses() {
  writeStored('composerQueuePause', JSON.stringify(Object.fromEntries(pauses)))
}

function readStoredQueues() {
  const stored = Object.entries(fieldsOf(readStoredJson('composerQueue')))
  const read = stored.map(([id, items]) => [id, listOf(items).filter(isRecord).map(normalizeItem)] as const)
  return new Map(read.filter(([, items]) => items.length))
}

/** What another tab has sent must not be sent again here, nor be lost with the next change of this one. */
function followOtherTab() {
  const stored = readStoredQueues()
  for (const sessionId of queues.keys()) if (!stored.has(sessionId)) forgetQueue(sessionId)
  for (const [sessionId, items] of stored) {
    const known = getComposerQueue(sessionId)
    if (!known.length) pauses.set(sessionId, { reason: 'user_stop', at: Date.now() }) // that tab sends it
    const held = (item: ComposerQueueItem) => known.find(({ id, rev }) => id === item.id && rev === item.rev) ?? item
    queues.set(sessionId, items.map(held))
  }
  updateComposerQueueUi()
}

export function loadComposerQueues() {
  for (const [sessionId, items] of readStoredQueues()) queues.set(sessionId, items)
  // Items of older versions have just got their ids.
  if (queues.size) storeQueues()
  // A queue waits for a turn, which has ended with its page. What follows on half-finished work is the user's to say.
  const stored = fieldsOf(readStoredJson('composerQueuePause'))
  for (const sessionId of queues.keys()) {
    const { reason, at } = fieldsOf(stored[sessionId])
    pauses.set(sessionId, { reason: reason === 'soft_fail' ? reason : 'user_stop', at: Number(at) || Date.now() })
  }
  onStoredByOtherTab('composerQueue', followOtherTab)
}

function forgetQueue(sessionId: string) {
  queues.delete(sessionId)
  if (pauses.delete(sessionId)) storePauses()
}

function setQueue(sessionId: string, items: readonly ComposerQueueItem[]) {
  if (items.length) queues.set(sessionId, items)
  else forgetQueue(sessionId)
  storeQueues()
  updateComposerQueueUi()
}

export function enqueueComposerMessage(text: string, attachments: PendingAttachment[]) {
  const circumstances = { endsPause: hasPausedRun(currentSessionId), peerId: peerLinkForSession(currentSessionId) }
  const items = [...getComposerQueue(), normalizeItem({ text, attachments, ...circumstances })]
  setQueue(currentSessionId, items)
  showAgentToast(t('queue_added'), t('queue_added_body', items.length), { variant: 'info', duration: 3200 })
}

/** For a send, which puts the item back when it comes to nothing. */
export function takeComposerQueueItem(sessionId: string, position: number) {
  setQueue(sessionId, getComposerQueue(sessionId).toSpliced(position, 1))
}

export function putBackComposerQueueItem(sessionId: string, position: number, item: ComposerQueueItem) {
  setQueue(sessionId, getComposerQueue(sessionId).toSpliced(position, 0, item))
}

export function updateComposerQueueItem(sessionId: string, id: string, content: ComposerContent) {
  const updated = (item: ComposerQueueItem) =>
    normalizeItem({ ...item, ...content, rev: item.rev + 1, updatedAt: Date.now() })
  setQueue(
    sessionId,
    getComposerQueue(sessionId).map((item) => (item.id === id ? updated(item) : item)),
  )
}

export function reorderComposerQueueItem(sessionId: string, id: string, target: number) {
  const items = getComposerQueue(sessionId)
  const item = items.find((other) => other.id === id)
  if (item && items[target]) setQueue(sessionId, items.filter((other) => other !== item).toSpliced(target, 0, item))
}

export function removeComposerQueueItem(sessionId: string, id: string) {
  const items = getComposerQueue(sessionId).filter((item) => item.id !== id)
  if (!items.length) resetSoftFailures(sessionId)
  setQueue(sessionId, items)
  if (getComposerQueueEditing()?.id === id) cancelEditComposerQueueItem({ silent: true })
}

export function clearComposerQueue(sessionId = currentSessionId) {
  resetSoftFailures(sessionId)
  setQueue(sessionId, [])
  if (isEditingComposerQueueItem(sessionId)) cancelEditComposerQueueItem({ silent: true })
}

/** For a deleted session: its draft from before an edit must not come back. */
export function invalidateComposerQueueSession(sessionId: string) {
  if (isEditingComposerQueueItem(sessionId)) closeQueueEditSlot()
  clearComposerQueue(sessionId)
}

/** False when nothing waits. */
export function pauseComposerQueue(sessionId: string, reason: QueuePause['reason']): boolean {
  if (!queues.has(sessionId)) return false
  pauses.set(sessionId, { reason, at: Date.now() })
  storePauses()
  updateComposerQueueUi()
  return true
}

export function clearComposerQueuePause(sessionId = currentSessionId): boolean {
  if (!pauses.delete(sessionId)) return false
  storePauses()
  updateComposerQueueUi()
  return true
}

export function resetSoftFailures(sessionId: string) {
  softFailures.delete(sessionId)
}

export function countSoftFailure(sessionId: string) {
  const count = (softFailures.get(sessionId) ?? 0) + 1
  softFailures.set(sessionId, count)
  if (count < SOFT_FAILURE_LIMIT) return
  resetSoftFailures(sessionId)
  pauseComposerQueue(sessionId, 'soft_fail')
  showAgentToast(t('queue_paused'), t('queue_paused_body'), { variant: 'warn', duration: 4000 })
}
