// The two faces of the send button, and the run clock that goes by them.
import { noteComposerSessionRunEnd, noteComposerSessionRunStart } from '../panes/context/session-usage.ts'
import { composerSendBtn, currentSessionId } from '../sessions/chat-state.ts'
import { labelButton } from '../ui/i18n.ts'

let isSending = false

export function setComposerSendingState(sending: boolean) {
  const wasSending = isSending
  isSending = sending
  if (sending && !wasSending) noteComposerSessionRunStart(currentSessionId)
  if (wasSending && !sending) noteComposerSessionRunEnd(currentSessionId)
  composerSendBtn.type = sending ? 'button' : 'submit'
  composerSendBtn.classList.toggle('stopping', sending)
  labelButton(composerSendBtn, sending ? 'composer_stop' : 'composer_send')
}
