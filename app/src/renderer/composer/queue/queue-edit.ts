// Editing a queued message in the composer. The page has one slot for it.

import { focusChatInput } from '../../chat/focus-input.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { getPendingAttachments } from '../../sessions/composer-drafts.ts'
import { syncComposerForActiveSession } from '../../sessions/composer-sync.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { setPendingAttachments } from '../attachments/attachment-chips.ts'
import { cloneAttachmentSnapshot } from '../attachments/pending-attachment.ts'
import type { ComposerContent } from '../composer-text.ts'
import { readComposerContent, setComposerContent } from '../composer-text.ts'
import { updateComposerQueueUi } from './queue-strip.ts'
import { getComposerQueue, pauseComposerQueue, storeQueues, updateComposerQueueItem } from './send-queue.ts'

/**
 * An edit borrows the composer: beginning one sets the user's draft aside here and loads the item,
 * and every way out either gives the draft back or leaves it with its session. While the slot is
 * held, canFlushComposerQueueSession refuses the slot's session. The id and rev together tell
 * whether the item is still the one that was loaded.
 */
interface QueueEditSlot {
  sessionId: string
  id: string
  /** Of the item when the edit began. */
  rev: number
  composerDraftBefore: ComposerContent
}

let slot: QueueEditSlot | null = null

export const getComposerQueueEditing = () => slot

export const isEditingComposerQueueItem = (sessionId: string) => slot?.sessionId === sessionId

/**
 * Only forgets the edit. Putting the draft back is up to the caller, who must read it from the
 * slot first.
 */
export function closeQueueEditSlot() {
  slot = null
}

export function beginEditComposerQueueItem(sessionId: string, id: string) {
  const item = getComposerQueue(sessionId).find((other) => other.id === id)
  if (sessionId !== currentSessionId || !item) {
    showAgentToast(t('queue_cannot_edit'), t(item ? 'queue_not_viewed' : 'queue_item_gone'), { variant: 'warn' })
    return
  }
  // Beginning the same item again only returns the focus, so text already typed is not
  // overwritten.
  if (slot?.id !== id) {
    // When the edit moves from item A to item B, the composer holds A's text, so the draft saved
    // at the first edit is carried over instead of being read again.
    slot = { sessionId, id, rev: item.rev, composerDraftBefore: slot?.composerDraftBefore ?? readComposerContent() }
    setComposerContent(item)
  }
  updateComposerQueueUi()
  focusChatInput()
}

/** The queue has stood still during the edit, and the turn before it may have ended meanwhile. */
function endEdit(content: ComposerContent) {
  // The slot must be empty before the sync below, because its session's queue cannot be flushed
  // while it is being edited.
  closeQueueEditSlot()
  storeQueues()
  setComposerContent(content)
  syncComposerForActiveSession()
  focusChatInput()
}

export function commitEditComposerQueueItem() {
  if (slot?.sessionId !== currentSessionId) return
  const { sessionId, id, rev, composerDraftBefore } = slot
  const item = getComposerQueue(sessionId).find((other) => other.id === id)
  const content = readComposerContent()
  // A removed item has no rev, so this one test catches both a changed and a missing item.
  if (item?.rev !== rev) {
    endEdit(composerDraftBefore)
    showAgentToast(t('queue_save_failed'), t(item ? 'queue_item_changed' : 'queue_item_gone'), { variant: 'warn' })
  } else if (!content.text.trim() && !content.attachments.length) {
    // The slot stays open here, so the user can go on typing or cancel.
    showAgentToast(t('queue_cannot_save'), t('queue_empty_content'), { variant: 'warn' })
  } else {
    // The new content goes in before endEdit, which stores the queues and may let them run again.
    updateComposerQueueItem(sessionId, id, content)
    endEdit(composerDraftBefore)
    showAgentToast(t('queue_saved'), '', { variant: 'info', duration: 2200 })
  }
}

export function cancelEditComposerQueueItem({ silent = false } = {}) {
  // This also covers an empty slot, for which the called function does nothing.
  if (slot?.sessionId !== currentSessionId) return leaveQueueEditOfOtherSession(currentSessionId)
  endEdit(slot.composerDraftBefore)
  if (!silent) showAgentToast(t('queue_edit_cancelled'), '', { variant: 'info', duration: 2000 })
}

/** The view leaves the session in mid-edit: what was typed there is kept, and not sent before the user is back. */
export function keepLeftQueueEdit(text: string) {
  if (!slot) return
  const { sessionId, id, rev } = slot
  const attachments = cloneAttachmentSnapshot(getPendingAttachments(sessionId))
  const isUnchanged = getComposerQueue(sessionId).some((item) => item.id === id && item.rev === rev)
  // Empty content does not overwrite the item, and neither does an edit of an item that has
  // changed since. The pause below applies in either case.
  if (isUnchanged && (text.trim() || attachments.length)) updateComposerQueueItem(sessionId, id, { text, attachments })
  pauseComposerQueue(sessionId, 'user_stop')
}

/** The session that was left has its text back already, as its draft. */
export function leaveQueueEditOfOtherSession(viewedSessionId: string) {
  if (!slot || slot.sessionId === viewedSessionId) return
  // The session is named because the composer already shows another one.
  setPendingAttachments(slot.composerDraftBefore.attachments, slot.sessionId)
  closeQueueEditSlot()
}
