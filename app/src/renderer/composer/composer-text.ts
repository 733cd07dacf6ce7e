// Putting text into the composer by other means than typing.

import { refreshContextProgress } from '../panes/context/context-estimate.ts'
import { chatInput, currentSessionId } from '../sessions/chat-state.ts'
import {
  clearSessionComposerDraft,
  getPendingAttachments,
  getSessionComposerDraft,
  noteUnsentChanged,
  setSessionComposerDraft,
} from '../sessions/composer-drafts.ts'
import { loadMissingPreviews } from './attachments/add-attachments.ts'
import { setPendingAttachments } from './attachments/attachment-chips.ts'
import type { PendingAttachment } from './attachments/pending-attachment.ts'
import { cloneAttachmentSnapshot, storedAttachment } from './attachments/pending-attachment.ts'
import { updateComposerMentionMenu } from './mention-menu.ts'

export interface ComposerContent {
  text: string
  attachments: PendingAttachment[]
}

/** What follows every change of the input's text. */
export function onComposerTextChanged() {
  refreshContextProgress()
  updateComposerMentionMenu()
  noteUnsentChanged()
}

export const readComposerContent = (): ComposerContent => ({
  text: chatInput.value,
  attachments: cloneAttachmentSnapshot(getPendingAttachments()),
})

export function setComposerContent({ text, attachments }: ComposerContent) {
  chatInput.value = text
  setPendingAttachments(cloneAttachmentSnapshot(attachments))
  updateComposerMentionMenu()
  void loadMissingPreviews()
}

/** What was not sent after all, or was taken back, comes before what the user has put there since. */
export function putBackComposerContent(sessionId: string, { text, attachments }: ComposerContent) {
  const join = (draft: string) => [text, draft].filter((part) => part.trim()).join('\n\n')
  const all = [...attachments, ...getPendingAttachments(sessionId)]
  if (sessionId === currentSessionId) return setComposerContent({ text: join(chatInput.value), attachments: all })
  setSessionComposerDraft(sessionId, join(getSessionComposerDraft(sessionId)))
  setPendingAttachments(all, sessionId)
}

/** By session, what the last turn that was taken back has found there and what it has left. */
const recalled = new Map<string, Record<'before' | 'after', ComposerContent>>()

const isSame = (one: ComposerContent, other: ComposerContent) =>
  one.text === other.text &&
  JSON.stringify(one.attachments.map(storedAttachment)) === JSON.stringify(other.attachments.map(storedAttachment))

/** The question of a turn that is taken back replaces that of the one taken back before, unless the user has changed it. */
export function recallQuestion(sessionId: string, question: ComposerContent) {
  if (sessionId !== currentSessionId) return putBackComposerContent(sessionId, question)
  const [now, last] = [readComposerContent(), recalled.get(sessionId)]
  const before = last && isSame(now, last.after) ? last.before : now
  setComposerContent(before)
  putBackComposerContent(sessionId, question)
  recalled.set(sessionId, { before, after: readComposerContent() })
}

/** The stored draft goes too, or a switch away and back would bring back what was sent. */
export function clearComposerPendingAndRefresh() {
  clearSessionComposerDraft()
  setComposerContent({ text: '', attachments: [] })
}

export function insertTextAtCursor(text: string) {
  chatInput.setRangeText(text, chatInput.selectionStart, chatInput.selectionEnd, 'end')
  chatInput.focus()
  onComposerTextChanged()
}

/** As a paragraph of its own, and otherwise unchanged. In another session it ends the draft. */
export function insertComposerQuotedText(text: string, sessionId = currentSessionId) {
  if (!text.trim()) return
  if (sessionId !== currentSessionId) {
    const draft = getSessionComposerDraft(sessionId)
    return setSessionComposerDraft(sessionId, draft.trim() ? `${draft}\n\n${text}` : text)
  }
  const before = chatInput.value.slice(0, chatInput.selectionStart)
  let separator = before.endsWith('\n') ? '\n' : '\n\n'
  if (!before || before.endsWith('\n\n')) separator = ''
  insertTextAtCursor(separator + text.replaceAll('\r\n', '\n'))
}
