// A session that is bound to a peer: what the user types there goes to that machine, and not to this one's model.

import { codeOf, messageOf } from '../../../foundation/base/unknown-value.ts'
import { scrollChatToBottom } from '../../chat/scroll/pin.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { chatList, currentSessionId, isSessionBusy } from '../../sessions/chat-state.ts'
import { refreshSessionAfterBackgroundTurn } from '../../sessions/load-session.ts'
import { markSessionCacheDiverged } from '../../sessions/message-cache.ts'
import { switchSession } from '../../sessions/switch-session.ts'
import type { SendOptions } from '../../turn/send-message.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { html, insertHtml } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { answerOf, reasonOf, showFailure } from './peer-calls.ts'
import { refreshPeerPanel } from './peer-pane.ts'
import { peerLinkForSession, peerNameForId } from './peer-state.ts'

/**
 * Sends a text of a bound session in two steps: the gateway stores it, then the bridge passes it
 * to the peer. If storing fails, the composer gets the text back; if delivery fails, the message
 * stays and a toast and a note tell why. Opening, unlinking and naming such sessions goes through
 * the same helpers, so a rejected call is handled like a refused one. This table words the known
 * delivery codes; an answer's own message goes first, and other codes appear as they are.
 */
const WHY_UNDELIVERED = {
  PEER_NOT_LINKED: 'peer_why_not_linked',
  NOT_TRUSTED: 'peer_why_not_trusted',
  PEER_REFUSED: 'peer_why_refused',
  PEER_IS_SELF: 'peer_why_self',
  PEER_NOT_FOUND: 'peer_why_unreachable',
  PEER_UNREACHABLE: 'peer_why_unreachable',
  ACK_TIMEOUT: 'peer_why_no_receipt',
} as const

const peerNameOfSession = (sessionId: string) => peerNameForId(peerLinkForSession(sessionId))

/** It is not stored: the next redraw of the chat takes it away. */
function peerShowNote(sessionId: string, text: string) {
  // The callers have waited for the peer by now, and the user may have moved to another session,
  // whose chat must not get this note.
  if (sessionId !== currentSessionId) return
  // Takes away the note before, so repeated sends do not pile up notes.
  chatList.querySelector(':scope > .peer-note')?.remove()
  insertHtml(chatList, 'beforeend', html`<p class="bot-note peer-note" role="status">${text}</p>`)
  scrollChatToBottom({ force: true })
}

export function showStoredPeerMessage(sessionId: string) {
  if (isSessionBusy(sessionId))
    markSessionCacheDiverged(sessionId) // the end of its turn reads the ledger
  else void refreshSessionAfterBackgroundTurn(sessionId)
}

/** False when the text was not even stored, so that the composer takes it back. */
export async function sendPeerSessionText(
  text: string,
  sessionId: string,
  { attachments, onStored }: Pick<SendOptions, 'attachments' | 'onStored'> = {},
): Promise<boolean> {
  try {
    // Thrown inside the try, so attachments end like a failed store: a toast, false, and nothing
    // stored or sent.
    if (attachments?.length) throw new Error(t('peer_text_only'))
    // Storing comes first, so a text that could not be kept never reaches the peer.
    await gatewayCall('memory.message_append', { sessionId, role: 'user', content: text })
    onStored?.()
  } catch (error) {
    const isGone = codeOf(error) === 'SESSION_NOT_FOUND'
    showFailure('peer_toast_send_failed', isGone ? t('peer_why_session_gone') : messageOf(error))
    return false
  }
  // Both are awaited before a note is shown, because the redraw of the chat would remove a note
  // written earlier. answerOf turns a rejected send into a failed answer, so it cannot break off
  // the Promise.all.
  const [answer] = await Promise.all([
    answerOf(bridge.peerSendSession({ sessionId, text })),
    refreshSessionAfterBackgroundTurn(sessionId),
  ])
  if (answer.ok) peerShowNote(sessionId, t('peer_sent_waiting', peerNameOfSession(sessionId)))
  else {
    const reason = reasonOf(answer, WHY_UNDELIVERED)
    showFailure('peer_toast_undelivered', reason)
    peerShowNote(sessionId, t('peer_note_undelivered', reason))
  }
  // True even when delivery failed, since the text is already in the session. False would put it
  // back into the composer, and sending it again would store it twice.
  return true
}

/** The new binding has reached the page as an event before the answer does. */
export async function openPeerChat(peerId: string) {
  const answer = await answerOf(bridge.peerOpenSession(peerId))
  if (!answer.ok) return showFailure('peer_toast_open_failed', reasonOf(answer))
  // The toast waits for the switch, so it appears when the opened session is in view.
  await switchSession(answer.sessionId)
  showAgentToast(t('peer_toast_opened'), t('peer_toast_opened_hint'))
}

export function renderPeerSessionRow() {
  // An empty string means that the session has no peer; the row is then hidden and its old text
  // left as it is.
  const isBound = peerLinkForSession(currentSessionId) !== ''
  $('peer-session-row').hidden = !isBound
  if (!isBound) return
  setTextIfChanged($('peer-session-text'), t('peer_session_bound', peerNameOfSession(currentSessionId)))
}

export async function unlinkViewedSession() {
  const answer = await answerOf(bridge.peerUnlinkSession(currentSessionId))
  if (!answer.ok) return showFailure('peer_toast_unlink_failed', reasonOf(answer))
  // The panel is read again before the toast, so it has been refreshed when the success is
  // announced.
  await refreshPeerPanel()
  showAgentToast(t('peer_toast_unlinked'), t('peer_toast_unlinked_hint'))
}
