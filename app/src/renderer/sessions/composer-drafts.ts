// The unsent text and the staged attachments of every session. They are stored a moment after each change, and so outlast
// a reload, a crash and the end of the program.

import { fieldsOf, textOf } from '../../foundation/base/unknown-value.ts'
import { renderAttachmentChips } from '../composer/attachments/attachment-chips.ts'
import type { PendingAttachment } from '../composer/attachments/pending-attachment.ts'
import {
  readAttachments,
  revokeAttachmentPreview,
  storedAttachment,
} from '../composer/attachments/pending-attachment.ts'
import type { ComposerContent } from '../composer/composer-text.ts'
import { cleanupSessionComposerModelPick } from '../composer/model-pick/model-pick.ts'
import { getComposerQueueEditing, keepLeftQueueEdit } from '../composer/queue/queue-edit.ts'
import { storeQueues } from '../composer/queue/send-queue.ts'
import { gatewayCall } from '../core/gateway.ts'
import { readStoredJson, writeStored } from '../core/stored-keys.ts'
import { peerLinkForSession } from '../panes/bot/peer-state.ts'
import { clearSessionCompactionSnapshot, refreshContextProgress } from '../panes/context/context-estimate.ts'
import { cleanupSessionContinueState } from '../turn/continue-state.ts'
import { chatInput, currentSessionId, LEGACY_SESSION, messages, messagesBelongToSession } from './chat-state.ts'

const STORE_PAUSE_MS = 300

const sessionPendingAttachments = new Map<string, PendingAttachment[]>()
const sessionComposerDrafts = new Map<string, string>()
/** The session that the text in the input belongs to; empty once that session is deleted. */
let composerDraftOwnerSessionId = ''
/** Typed while no real session was viewed; the next session claims it. */
let orphanComposerDraft = ''

/** Sent, and not in the ledger yet: what comes before may take long, and the end of the page would take it along. */
const beingSent = new Map<string, ComposerContent>()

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

export const clearSessionComposerDraft = (sessionId = currentSessionId) => setSessionComposerDraft(sessionId, '')

export function setSessionComposerDraft(sessionId: string, text: string) {
  if (text) sessionComposerDrafts.set(sessionId, text)
  else sessionComposerDrafts.delete(sessionId)
  noteUnsentChanged()
}

/** While a queued item is edited the composer holds that item, not the draft. */
function unsentContentOf(sessionId: string): ComposerContent {
  const editing = getComposerQueueEditing()
  if (editing?.sessionId === sessionId) return editing.composerDraftBefore
  const text = sessionId === composerDraftOwnerSessionId ? chatInput.value : getSessionComposerDraft(sessionId)
  return { text, attachments: sessionPendingAttachments.get(sessionId) ?? [] }
}

export function hasUnsentContent(sessionId: string) {
  const { text, attachments } = unsentContentOf(sessionId)
  return text.trim() !== '' || attachments.length > 0
}

export const isNewChat = (sessionId: string) =>
  messagesBelongToSession(sessionId) && !messages.length && !peerLinkForSession(sessionId)

function stashInput() {
  const owner = composerDraftOwnerSessionId
  const { text } = unsentContentOf(owner)
  if (getComposerQueueEditing()?.sessionId === owner) keepLeftQueueEdit(chatInput.value)
  if (isNewChat(owner)) leftNewChats.add(owner)
  if (!owner || owner === LEGACY_SESSION) orphanComposerDraft = text
  else setSessionComposerDraft(owner, text)
}

// ---- Storage -----------------------------------------------------------------------------------------------------

/** As this page has last read or written them: it leaves alone what another tab has stored for other sessions. */
const storedDrafts = new Map<string, string>()
/** Sessions whose unsent text this page has stored. */
const writtenHere = new Set<string>()
let storeTimer: number | undefined

/** The first change is stored at once, and those that follow it at this pace. */
export function noteUnsentChanged() {
  if (storeTimer) return
  queueMicrotask(storeDrafts)
  storeTimer = setTimeout(() => {
    storeTimer = undefined
    storeDrafts()
  }, STORE_PAUSE_MS)
}

function storedFormOf(sessionId: string): string {
  const sent = beingSent.get(sessionId)
  if (!sent && !hasUnsentContent(sessionId)) return ''
  const unsent = unsentContentOf(sessionId)
  const text = sent ? [sent.text, unsent.text].filter((part) => part.trim()).join('\n\n') : unsent.text
  const attachments = [...(sent?.attachments ?? []), ...unsent.attachments]
  return JSON.stringify({ text, attachments: attachments.filter(({ path }) => path).map(storedAttachment) })
}

function storeDrafts() {
  if (getComposerQueueEditing()) storeQueues()
  const sessionIds = [storedDrafts, sessionComposerDrafts, sessionPendingAttachments, beingSent].flatMap((map) => [
    ...map.keys(),
  ])
  const forms = new Map([...sessionIds, composerDraftOwnerSessionId].map((id) => [id, storedFormOf(id)]))
  const changed = [...forms].filter(([id, form]) => id && form !== (storedDrafts.get(id) ?? ''))
  if (!changed.length) return
  const all = fieldsOf(readStoredJson('composerDrafts'))
  for (const [id, form] of changed) {
    storedDrafts.set(id, form)
    if (form) writtenHere.add(id)
    all[id] = form ? JSON.parse(form) : undefined
  }
  writeStored('composerDrafts', JSON.stringify(all))
}

/** The next page finds it as a draft, unless the answer is called: when it is stored, or back in its place. */
export function keepWhileSending(sessionId: string, content: ComposerContent): () => void {
  beingSent.set(sessionId, content)
  storeDrafts()
  return () => {
    if (beingSent.get(sessionId) !== content) return
    beingSent.delete(sessionId)
    storeDrafts()
  }
}

/** As the page goes: a tab that shows the same session may have put its own text in the place of this one's. */
function storeDraftsAgain() {
  for (const id of writtenHere) storedDrafts.delete(id)
  storeDrafts()
}

function readDrafts() {
  for (const [sessionId, stored] of Object.entries(fieldsOf(readStoredJson('composerDrafts')))) {
    const { text, attachments } = fieldsOf(stored)
    storedDrafts.set(sessionId, JSON.stringify(stored))
    sessionComposerDrafts.set(sessionId, textOf(text))
    sessionPendingAttachments.set(sessionId, readAttachments(attachments))
    leftNewChats.add(sessionId) // perhaps: the ledger knows
  }
}

/** At the start of the page. The session may turn out to be gone. */
export function restoreComposerDrafts(sessionId: string) {
  readDrafts()
  composerDraftOwnerSessionId = sessionId
  const typedMeanwhile = chatInput.value
  chatInput.value = [getSessionComposerDraft(sessionId), typedMeanwhile].filter(Boolean).join('\n\n')
  if (typedMeanwhile) noteUnsentChanged()
  addEventListener('pagehide', storeDraftsAgain)
}

// ---- The viewed session ------------------------------------------------------------------------------------------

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

/** A phone or another tab may have written there since. */
export const hasMessages = async (sessionId: string) =>
  (await gatewayCall('memory.messages_recent', { sessionId, limit: 1 }).catch(() => [])).length > 0

/** For the next new chat: what was typed and attached in the last one that was left so. */
export async function takeUnsentContent(): Promise<ComposerContent | undefined> {
  for (const sessionId of [...leftNewChats].reverse()) {
    if (sessionId === currentSessionId || !hasUnsentContent(sessionId)) continue // a dictation may still end there
    const isInReach = await hasMessages(sessionId)
    if (isInReach) leftNewChats.delete(sessionId)
    if (isInReach || !hasUnsentContent(sessionId)) continue
    const content = {
      text: getSessionComposerDraft(sessionId),
      attachments: getPendingAttachments(sessionId).splice(0),
    }
    clearSessionComposerDraft(sessionId)
    return content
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
