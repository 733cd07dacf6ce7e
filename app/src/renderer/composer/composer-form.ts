// What Enter and the send button do: send, queue, save an edited queue item, resume or stop.

import { messageOf } from '../../foundation/base/unknown-value.ts'
import { appendBubble } from '../chat/bubbles/bubbles.ts'
import { finishSessionActiveRun } from '../chat/live-run.ts'
import { chatForm, chatInput, composerSendBtn, currentSessionId, isSessionBusy } from '../sessions/chat-state.ts'
import { keepWhileSending } from '../sessions/composer-drafts.ts'
import { syncComposerForActiveSession } from '../sessions/composer-sync.ts'
import { createNewSession } from '../sessions/new-session.ts'
import { isSessionSwitchInFlight } from '../sessions/switch-session.ts'
import { isUserAbortError } from '../turn/loop/user-abort.ts'
import { requestResumeInterruptedTurn } from '../turn/resume.ts'
import { sendMessage } from '../turn/send-message.ts'
import { stopAgentRun } from '../turn/stop.ts'
import { t } from '../ui/i18n.ts'
import { showAgentToast } from '../ui/toast.ts'
import { attachmentsBeingAdded } from './attachments/add-attachments.ts'
import { ATTACHMENTS_ONLY_TEXT } from './attachments/outgoing-content.ts'
import { cloneAttachmentSnapshot } from './attachments/pending-attachment.ts'
import type { ComposerContent } from './composer-text.ts'
import {
  clearComposerPendingAndRefresh,
  onComposerTextChanged,
  putBackComposerContent,
  readComposerContent,
} from './composer-text.ts'
import { commitEditComposerQueueItem, isEditingComposerQueueItem } from './queue/queue-edit.ts'
import { initComposerQueueUI } from './queue/queue-strip.ts'
import { enqueueComposerMessage } from './queue/send-queue.ts'
import { endDictationBeforeSend } from './voice/voice-input.ts'

/** Safari ends the composition before it reports the Enter that confirmed it, and marks that key with this code. */
const INPUT_METHOD_KEY_CODE = 229

function handleComposerSendError(error: unknown) {
  if (isUserAbortError(error)) return
  console.error(error)
  appendBubble('assistant', t('composer_send_failed', messageOf(error)), { error: true })
  finishSessionActiveRun(currentSessionId)
  syncComposerForActiveSession()
}

/**
 * True means that the submit or click has been used up by the edit, and the caller must go no
 * further.
 */
function tryCommitComposerQueueEdit(): boolean {
  const isEditing = isEditingComposerQueueItem(currentSessionId)
  if (isEditing) commitEditComposerQueueItem()
  return isEditing
}

/** What was typed for a conversation that is gone. */
async function moveToNewChat(content: ComposerContent) {
  await createNewSession()
  putBackComposerContent(currentSessionId, content)
}

/**
 * A message that `sendMessage` does not send must end up somewhere: in a new chat if its session
 * was deleted, in the queue if `onTaken` was reported and the session is still in view, and
 * otherwise back in the composer of its own session.
 */
async function send(text: string, content: ComposerContent) {
  const sessionId = currentSessionId
  let isTaken = false
  let isDeleted = false
  // `sendMessage` answers with a plain yes or no; these two flags tell the kinds of no apart.
  const onTaken = () => (isTaken = true)
  const onDeleted = () => (isDeleted = true)
  const onStored = keepWhileSending(sessionId, content)
  try {
    // Copies of the records, so that fields set on them while sending do not show up in `content`,
    // which may have to be put back.
    const attachments = cloneAttachmentSnapshot(content.attachments)
    if (await sendMessage(text, { attachments, onTaken, onDeleted, onStored })) return
    if (isDeleted) return await moveToNewChat(content)
    if (sessionId !== currentSessionId) showAgentToast(t('composer_not_sent'), '', { variant: 'warn' })
    if (!isTaken || sessionId !== currentSessionId) return putBackComposerContent(sessionId, content)
    // No session id is passed here, which is why a message whose session has left the view was put
    // back above.
    enqueueComposerMessage(text, content.attachments)
    syncComposerForActiveSession()
  } catch (error) {
    handleComposerSendError(error)
    putBackComposerContent(sessionId, content)
  } finally {
    // Also handed to `sendMessage`, so it can run twice for one message.
    onStored() // or back in the composer, or in the queue
  }
}

/** A paused turn tells the user to send the word on its button. */
const isContinueWord = ({ text, attachments }: ComposerContent) =>
  !attachments.length && /^(?:继续|continue)[。.!！]?$/i.test(text.trim())

const awaitingAttachments = new Set<string>()

/** A picture that was pasted just before the Enter goes with its message. After a failure the user decides. */
async function submitOnceAdded(sessionId: string, added: Promise<boolean>) {
  // A second Enter during the wait is dropped, or the form would be submitted twice once the
  // attachments are there.
  if (awaitingAttachments.has(sessionId)) return
  awaitingAttachments.add(sessionId)
  const isComplete = await added
  awaitingAttachments.delete(sessionId)
  if (!isComplete) return
  // Goes through `onSubmit` again with all its checks, and sends the text as it stands now, not as
  // it was at the first Enter.
  if (sessionId === currentSessionId) chatForm.requestSubmit()
  else showAgentToast(t('composer_not_sent'), '', { variant: 'warn' })
}

/**
 * The input is read and cleared only after the checks for dictation, attachments still being
 * added, a queue edit and a session switch. A submit during a switch therefore leaves the typed
 * text where it is.
 */
function onSubmit(event: SubmitEvent) {
  event.preventDefault()
  if (endDictationBeforeSend()) return
  const added = attachmentsBeingAdded(currentSessionId)
  if (added !== undefined) return void submitOnceAdded(currentSessionId, added)
  if (tryCommitComposerQueueEdit()) return
  if (isSessionSwitchInFlight()) {
    showAgentToast(t('composer_cannot_send_now'), t('composer_switching'), { variant: 'warn' })
    return
  }
  const content = readComposerContent()
  if (!content.text.trim() && !content.attachments.length) {
    requestResumeInterruptedTurn()
    return
  }
  const text = content.text.trim() || ATTACHMENTS_ONLY_TEXT
  // `content` holds its own snapshot by now, so clearing loses nothing, and `send` can still put
  // it back.
  clearComposerPendingAndRefresh()
  // "continue." resumes the paused turn, "continue please" does not match. With no turn to resume,
  // the word goes out as an ordinary message.
  if (isContinueWord(content) && requestResumeInterruptedTurn()) return
  if (isSessionBusy(currentSessionId)) enqueueComposerMessage(text, content.attachments)
  else void send(text, content)
}

/**
 * The click comes before the submit that it causes. Cancelling it keeps a committed queue edit
 * from being followed by a send, and turns the button into a stop while the session is busy; Enter
 * queues the message instead.
 */
function onSendButton(event: MouseEvent) {
  if (tryCommitComposerQueueEdit()) event.preventDefault()
  else if (isSessionBusy(currentSessionId)) {
    event.preventDefault()
    void stopAgentRun()
  }
}

function onKeyDown(event: KeyboardEvent) {
  const isComposing = event.isComposing || event.keyCode === INPUT_METHOD_KEY_CODE
  if (event.key !== 'Enter' || event.shiftKey || isComposing) return
  event.preventDefault()
  // Unlike `submit()`, this fires the submit event that `onSubmit` listens for.
  chatForm.requestSubmit()
}

export function initComposerFormUI() {
  initComposerQueueUI()
  chatForm.addEventListener('submit', onSubmit)
  composerSendBtn.addEventListener('click', onSendButton)
  chatInput.addEventListener('keydown', onKeyDown)
  chatInput.addEventListener('input', onComposerTextChanged)
}
