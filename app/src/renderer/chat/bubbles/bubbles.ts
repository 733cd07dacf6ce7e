// The elements of the chat list: a user's turn, and an assistant's bubble.

import type { TraceEntry } from '../../../foundation/messages/run-events.ts'
import { chatList } from '../../sessions/chat-state.ts'
import { renderAssistantBubbleContent } from '../../trace/bubble-content.ts'
import { shownReport, t } from '../../ui/i18n.ts'
import { elementOf, html, setHtml } from '../../ui/markup.ts'
import { attachTtsBarToBubble } from '../read-aloud/read-aloud.ts'
import { scrollChatToBottom } from '../scroll/pin.ts'
import { stopChatFollowSettle } from '../scroll/settle.ts'
import type { CheckpointRestore } from './turn-facts.ts'
import type { ChatAttachment } from './user-attachments.ts'
import { renderUserAttachments } from './user-attachments.ts'

export interface AppendOptions {
  /** For a stored message that is drawn again, as opposed to one that is new. */
  skipScroll?: boolean
  /** False leaves a user who has scrolled up where they are. */
  forceScroll?: boolean
}

export interface TurnOptions extends AppendOptions {
  footer?: HTMLElement | null
}

export interface BubbleOptions extends AppendOptions, Partial<CheckpointRestore> {
  loading?: boolean
  error?: boolean
  /** The session whose live run the bubble shows. */
  sessionId?: string
  trace?: TraceEntry[]
  hitRoundLimit?: boolean
  stopped?: boolean
  cutShort?: boolean
}

function appendToChat(element: HTMLElement, { skipScroll = false, forceScroll = true }: AppendOptions) {
  chatList.append(element)
  if (!skipScroll) scrollChatToBottom({ force: forceScroll })
}

/** Named by who speaks, for those who only hear it. */
function emptyBubble(role: 'assistant' | 'user') {
  const speaker = `chat_${role}` as const
  return elementOf(
    html`<div class="msg ${role}" role="article" aria-label="${t(speaker)}" data-i18n-aria="${speaker}"></div>`,
  )
}

export function appendBubble(role: 'assistant' | 'user', content: string, options: BubbleOptions = {}) {
  const { loading = false, error = false, sessionId, skipScroll, forceScroll, ...shown } = options
  const bubble = emptyBubble(role)
  bubble.classList.toggle('loading', loading)
  bubble.classList.toggle('error', error)
  if (sessionId) bubble.dataset.runSessionId = sessionId

  if (role === 'user') bubble.textContent = content
  else if (error && !shown.trace?.length) setHtml(bubble, html`<div class="msg-answer">${shownReport(content)}</div>`)
  else renderAssistantBubbleContent(bubble, { ...shown, content, loading })

  // A new turn takes the scrolling over from the answer before it.
  if (loading && !skipScroll) stopChatFollowSettle({ capture: false })
  appendToChat(bubble, { skipScroll, forceScroll })
  // The bubble of a live run gets its bar when the run is done.
  if (role === 'assistant' && !error && !loading && !sessionId) attachTtsBarToBubble(bubble)
  return bubble
}

/** `bubble` is what started the turn: the user's words, or the notice of a trigger. */
export function appendTurn(bubble: HTMLElement, options: TurnOptions) {
  const turn = elementOf(html`<div class="msg-turn"></div>`)
  turn.append(bubble)
  if (options.footer) turn.append(options.footer)
  if (!options.skipScroll) for (const earlier of chatList.children) earlier.classList.add('is-earlier')
  appendToChat(turn, options)
  return { turn, bubble }
}

export function appendUserTurn(
  displayContent: string,
  { attachments = [], ...options }: TurnOptions & { attachments?: readonly ChatAttachment[] } = {},
) {
  const text = displayContent || t('chat_attachments_only')
  const bubble = emptyBubble('user')
  if (attachments.length) {
    setHtml(bubble, html`<div class="msg-user-text">${text}</div>`)
    bubble.append(renderUserAttachments(attachments))
  } else bubble.textContent = text
  return appendTurn(bubble, options)
}
