// The unsent text and the staged attachments of every session. They live in the page and are gone after a reload.

import { renderAttachmentChips } from '../composer/attachments/attachment-chips.ts'
import type { PendingAttachment } from '../composer/attachments/pending-attachment.ts'
import { revokeAttachmentPreview } from '../composer/attachments/pending-attachment.ts'
import type { ComposerContent } from '../composer/composer-text.ts'
import { cleanupSessionComposerModelPick } from '../composer/model-pick/model-pick.ts'
import { getComposerQueueEditing, keepLeftQueueEdit } from '../composer/queue/queue-edit.ts'
import { peerLinkForSession } from '../panes/bot/peer-state.ts'
import { clearSessionCompactionSnapshot, refreshContextProgress } from '../panes/context/context-estimate.ts'
import { cleanupSessionContinueState } from '../turn/continue-state.ts'
import { chatInput, currentSessionId, LEGACY_SESSION, messages, messagesBelongToSession } from './chat-state.ts'

const sessionPendingAttachments = new Map<string, PendingAttachment[]>()
const sessionComposerDrafts = new Map<string, string>()
/** The session that the text in the input belongs to; empty once that session is deleted. */
let composerDraftOwnerSessionId = ''
/** Typed while no real session was viewed; the next session claims it. */
let orphanComposerDraft = ''

/** New chats that were left before their first message. They have no row in the list by which to come back. */
const leftNewChats = new Set<string>()

/** The list itself: callers change it in place. */
export function getPendingAttachments(sessionId = currentSessionId): PendingAttachment[] {
  const attachments = sessionPendingAttachments.get(sessionId) ?? []
  if (sessionId) sessionPendingAttachments.set(sessionId, attachments)
  return attachments
}

function clearSessionPendingAttachments(sessionId = currentSessionId) {
  for (const attachment of getPendingAttachments(sessionId).splice(0)) revokeAttachmentPreview(attachment)
}

export const getSessionComposerDraft = (sessionId = currentSessionId) => sessionComposerDrafts.get(sessionId) ?? ''

export function clearSessionComposerDraft(sessionId = currentSessionId) {
  sessionComposerDrafts.delete(sessionId)
}

export function setSessionComposerDraft(sessionId: string, text: string) {
  if (text) sessionComposerDrafts.set(sessionId, text)
  else sessionComposerDrafts.delete(sessionId)
}

function stashInput() {
  const owner = composerDraftOwnerSessionId
  // While a queued item is edited the input holds that item, not the draft.
  const editing = getComposerQueueEditing()
  const isEditing = editing?.sessionId === owner
  if (isEditing) keepLeftQueueEdit(chatInput.value)
  const text = isEditing ? editing.composerDraftBefore.text : chatInput.value
  if (messagesBelongToSession(owner) && !messages.length && !peerLinkForSession(owner)) leftNewChats.add(owner)
  if (!owner || owner === LEGACY_SESSION) orphanComposerDraft = text
  else setSessionComposerDraft(owner, text)
}

export function initComposerDraftOwner(sessionId: string) {
  composerDraftOwnerSessionId = sessionId
}

/** Puts the input's text aside for its owner and shows the draft of the given session. */
export function bindComposerDraft(sessionId: string) {
  if (sessionId === composerDraftOwnerSessionId) return
  stashInput()
  composerDraftOwnerSessionId = sessionId
  if (sessionId) {
    setSessionComposerDraft(sessionId, getSessionComposerDraft(sessionId) || orphanComposerDraft)
    orphanComposerDraft = ''
  }
  chatInput.value = getSessionComposerDraft(sessionId)
  renderAttachmentChips()
  refreshContextProgress()
}

/** For the next new chat: what was typed and attached in the last one that was left so. */
export function takeUnsentContent(): ComposerContent | undefined {
  for (const sessionId of [...leftNewChats].reverse()) {
    leftNewChats.delete(sessionId)
    const content = {
      text: getSessionComposerDraft(sessionId),
      attachments: getPendingAttachments(sessionId).splice(0),
    }
    clearSessionComposerDraft(sessionId)
    if (content.text.trim() || content.attachments.length) return content
  }
  return undefined
}

/** Forgets what the composer holds for a deleted session. */
export function cleanupSessionScopedComposerState(sessionId: string) {
  clearSessionPendingAttachments(sessionId)
  sessionPendingAttachments.delete(sessionId)
  clearSessionComposerDraft(sessionId)
  if (composerDraftOwnerSessionId === sessionId) {
    chatInput.value = ''
    composerDraftOwnerSessionId = ''
  }
  cleanupSessionContinueState(sessionId)
  cleanupSessionComposerModelPick(sessionId)
  clearSessionCompactionSnapshot(sessionId)
}
