// The list of messages: the stored ones, and behind them the question that was just sent and the answer that grows.
import { unpackMessageMeta } from '../../../foundation/messages/message-meta.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { elementOf, type HtmlValue, html, setHtml } from '../../ui/markup.ts'
import { messagesFollower } from '../frame/follow-scroll.ts'
import { shortTime, t } from '../language.ts'
import type { AnswerOf } from '../link/connection.ts'
import { openTraceSheetForMessage, traceEntryHtml } from '../trace/stored-traces.ts'
import { markReading, toggleReading, ttsButtonHtml } from '../voice/read-aloud.ts'
import { cleanAssistantContent } from './message-text.ts'

export type MessageRow = AnswerOf<'messages.list'>[number]

/** Null until the first ones have come. */
let rows: readonly MessageRow[] | null = null
/** The list is not built again for the same markup, so a selection in it lasts. */
let drawn = ''

/** By the computer's clock. Until the messages in view have come, the phone's has to do. */
export const newestMessageAt = () => (rows ? (rows.at(-1)?.createdAt ?? 0) : Date.now())

export interface SentText {
  text: string
  sessionId: string
  /** Its message is newer than this. */
  after: number
}

/** The computer has taken it, but it has not begun: until then only this page holds its text. */
let waiting: (SentText & { requestId: string }) | null = null

export const waitingText = () => waiting
export const noteWaiting = (sent: typeof waiting) => {
  waiting = sent
}

/** The computer stores a message as its task begins. Others may have written there since. */
export const isStoredIn = (stored: readonly MessageRow[], { text, after }: SentText) =>
  stored.some(
    ({ role, createdAt, content }) =>
      role === 'user' && createdAt > after && unpackMessageMeta(content).content.trim() === text,
  )

const liveMessage = () => $('messages').querySelector('[data-live-assistant]')

function messageParts(sender: 'you' | 'agent', content: HtmlValue, { at = 0, above = html`` } = {}) {
  return html`<p class="msg-meta">${t(sender)} · ${shortTime(at)}</p>${above}<div class="bubble">${content}</div>`
}

const answerHtml = (answer: string) => answer && html`<div class="msg-answer">${answer}</div>`

function storedHtml({ id, role, content, createdAt: at }: MessageRow) {
  if (role === 'user')
    return html`<article class="msg user" data-message-id="${id}">${messageParts('you', unpackMessageMeta(content).content, { at })}</article>`
  const answer = cleanAssistantContent(content)
  const parts = messageParts('agent', answerHtml(answer), { at, above: traceEntryHtml(id) })
  return html`<article class="msg assistant" data-message-id="${id}">${parts}${answer && ttsButtonHtml()}</article>`
}

/** Without rows, the last ones are drawn again. What was not stored goes only when new rows take its place. */
export function renderMessages(fresh?: readonly MessageRow[]) {
  rows = fresh ?? rows
  if (!rows) return
  const unstored = [...$('messages').querySelectorAll('.msg:not([data-message-id])')]
  for (const message of unstored) message.remove()
  const markup = rows.length ? html`${rows.map(storedHtml)}` : html`<p class="empty-state">${t('no_messages')}</p>`
  if (drawn !== String(markup)) setHtml($('messages'), markup)
  drawn = String(markup)
  if (!fresh) $('messages').append(...unstored)
  markReading()
  messagesFollower.setFollowing(messagesFollower.isFollowing())
}

export function clearMessages() {
  rows = null
  drawn = ''
  $('messages').replaceChildren()
}

export function appendOptimisticUserMessage(text: string) {
  const message = elementOf(html`<article class="msg user">${messageParts('you', text)}</article>`)
  $('messages').append(message)
  messagesFollower.setFollowing(true)
  return message
}

/** Behind the stored ones. */
export function renderWaiting(sessionId: string) {
  if (waiting?.sessionId === sessionId && !isStoredIn(rows ?? [], waiting)) appendOptimisticUserMessage(waiting.text)
}

/** Below a question that nobody answers any more, which else looks like one that is still being worked on. */
export function renderCutOff() {
  $('messages').append(
    elementOf(html`<article class="msg"><p class="empty-state">${t('task_unfinished')}</p></article>`),
  )
}

export function renderLiveAnswer(answer: string) {
  if (!liveMessage()) {
    const parts = messageParts('agent', html`<div class="msg-answer msg-answer-pending"></div>`)
    $('messages').append(elementOf(html`<article class="msg assistant" data-live-assistant="1">${parts}</article>`))
  }
  setTextIfChanged(liveMessage()!.querySelector('.msg-answer')!, answer)
  messagesFollower.schedule()
}

export function initMessages() {
  $('messages').addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button')
    const message = button?.closest<HTMLElement>('.msg')
    if (!button || !message) return
    if (button.matches('.msg-tts-btn')) toggleReading(button)
    else openTraceSheetForMessage(Number(message.dataset.messageId))
  })
}
