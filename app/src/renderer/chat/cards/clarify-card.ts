// The card by which the model asks what the user means. The turn waits until it is answered.

import { fieldsOf, listOf, textOf, trimmed } from '../../../foundation/base/unknown-value.ts'
import { putBackComposerContent } from '../../composer/composer-text.ts'
import { currentSessionId, getSessionAbortSignal } from '../../sessions/chat-state.ts'
import { motionMs } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { showTrayBalloon, speakNotice } from '../../ui/toast.ts'
import { focusChatInput } from '../focus-input.ts'
import { scrollChatToBottom } from '../scroll/pin.ts'

/**
 * Shows a question with options and a free text field, and returns a promise that a submitted
 * answer resolves and a stopped turn rejects. The map of open cards is the shared state: a card
 * enters when it is shown and leaves when it is answered, stopped or given up, and leaving it is
 * what prevents a second ending. Open cards can be moved into another bubble meanwhile. Text typed
 * but not sent goes back to the composer before a card is emptied or removed.
 */
const CLARIFY_OPTIONS_MAX = 8
const CLARIFY_DISMISS_MS = 5000
/**
 * Added to the motion time, so that the timed removal comes after the end of the fold.
 */
const FOLD_MARGIN_MS = 120

/**
 * The ids and labels run in the order of the options, and both are empty for an answer in free
 * text alone.
 */
interface ClarifyAnswer {
  ok: true
  selectedIds: string[]
  labels: string[]
  freeText?: string
}

type ClarifyOption = ReturnType<typeof readOption>

/** Cards that wait for an answer, and their sessions. They outlive the bubble that they were first shown in. */
const openCards = new Map<HTMLElement, string>()

/**
 * Id and label stand in for each other: the plain string "Yes" gives both the id and the label
 * "Yes".
 */
function readOption(option: unknown) {
  const { id, label, description, preview } = typeof option === 'string' ? { label: option } : fieldsOf(option)
  return {
    id: textOf(id) || textOf(label),
    label: textOf(label) || textOf(id),
    description: textOf(description),
    preview: textOf(preview),
  }
}

function optionTableHtml(options: ClarifyOption[], multiple: boolean) {
  const rows = options.map(
    ({ id, label, description }) => html`<tr>
      <td><input type="${multiple ? 'checkbox' : 'radio'}" name="option" value="${id}" aria-label="${label}"></td>
      <td>${label}</td>
      <td>${description}</td>
    </tr>`,
  )
  const heads = [multiple ? t('chat_clarify_pick') : '', t('chat_clarify_option'), t('chat_clarify_description')]
  return html`<table class="agent-clarify-table">
    <thead><tr>${heads.map((head) => html`<th>${head}</th>`)}</tr></thead>
    <tbody>${rows}</tbody>
  </table>`
}

function buildClarifyPreviewPane(first: ClarifyOption) {
  const pane = elementOf(html`<div class="agent-clarify-preview"></div>`)
  const title = pane.appendChild(elementOf(html`<div class="agent-clarify-preview-title"></div>`))
  const block = pane.appendChild(document.createElement('pre'))
  // Refills the same two elements, so an option without a preview leaves its title over an empty
  // block.
  function show({ label, preview }: ClarifyOption) {
    title.textContent = label
    block.textContent = preview
  }
  show(first)
  return { pane, show }
}

/** The table, with a pane beside it when there is anything to compare. */
function buildChoices(options: ClarifyOption[], multiple: boolean) {
  const table = elementOf(optionTableHtml(options, multiple))
  // The pane opens on the first option that has a preview, which need not be the first row. If all
  // previews are blank there is no pane.
  const firstPreviewed = options.find(({ preview }) => preview.trim())
  const preview = firstPreviewed && buildClarifyPreviewPane(firstPreviewed)
  for (const [index, row] of table.querySelectorAll('tbody tr').entries()) {
    const control = row.querySelector('input')!
    // A click anywhere in the row is passed to its control. That second click bubbles up to the
    // row again, and the target check stops it from going round for ever.
    row.addEventListener('click', ({ target }) => target !== control && control.click())
    // Pointer, keyboard focus and choice all lead the preview; the events of the control bubble up
    // to its row.
    for (const type of ['pointerenter', 'focusin', 'change'])
      row.addEventListener(type, () => preview?.show(options[index]!))
  }
  if (!preview) return table
  const split = elementOf(html`<div class="agent-clarify-split"></div>`)
  split.append(table, preview.pane)
  return split
}

/** A form, so that each card's radio buttons are a group of their own and an input method's Enter sends nothing. */
function buildClarifyCard(args: Record<string, unknown>, onSubmit: (answer: ClarifyAnswer) => void) {
  // Cut before reading: of ten options the first eight are shown, and the rest cannot be chosen.
  const options = listOf(args.options).slice(0, CLARIFY_OPTIONS_MAX).map(readOption)
  const placeholder = textOf(args.inputPlaceholder) || t('chat_clarify_placeholder')
  const card = elementOf(html`<div class="agent-clarify-card"><form class="agent-clarify-body">
    <div class="agent-clarify-question">${trimmed(args.question) || t('chat_clarify_question')}</div>
    <div class="agent-clarify-actions">
      <input type="text" class="agent-clarify-free-input" autocomplete="off" placeholder="${placeholder}" aria-label="${placeholder}">
      <button type="submit" class="btn btn-primary agent-clarify-submit" data-i18n="chat_clarify_submit">${t('chat_clarify_submit')}</button>
    </div>
  </form></div>`)
  const choices = buildChoices(options, args.allowMultiple === true)
  // The choices go inside the form, where the radio buttons are grouped, and above the free text.
  card.querySelector('.agent-clarify-actions')!.before(choices)

  card.addEventListener('submit', (event) => {
    event.preventDefault()
    // Searched in the choices alone, so the free text field is not counted and the control at an
    // index belongs to the option at that index.
    const controls = choices.querySelectorAll('input')
    const chosen = options.filter((_option, index) => controls[index]!.checked)
    const freeText = freeTextOf(card).value.trim()
    // An empty answer is ignored and the card stays open.
    if (!chosen.length && !freeText) return
    const labels = chosen.map(({ label }) => label)
    // Spreading an empty string adds nothing, so the field is missing when no text was typed.
    onSubmit({ ok: true, selectedIds: chosen.map(({ id }) => id), labels, ...(freeText && { freeText }) })
  })
  return card
}

/**
 * Labels first, then the free text; whichever is empty drops out with its separator.
 */
const buildClarifySelectionSummary = ({ labels, freeText }: ClarifyAnswer) =>
  t('chat_clarify_chosen', [labels.join(t('list_separator')), freeText].filter(Boolean).join(' · '))

function scheduleClarifyCardDismiss(card: HTMLElement) {
  setTimeout(() => {
    card.classList.add('agent-clarify-dismiss')
    // Transitions of elements inside the card bubble up too; only the card's own end may remove
    // it.
    card.addEventListener('transitionend', ({ target }) => target === card && card.remove())
    // Removes the card also where no transition runs. Removing it a second time does nothing.
    setTimeout(() => card.remove(), motionMs('--motion-slow') + FOLD_MARGIN_MS)
  }, CLARIFY_DISMISS_MS)
}

function closeCard(card: HTMLElement, outcome: string) {
  // Taken out first, so that a later stop of the turn finds the card settled and leaves it alone.
  openCards.delete(card)
  const question = card.querySelector('.agent-clarify-question')!
  question.textContent = outcome
  // The question's element now carries the outcome and replaces all that the form held. The inputs
  // are gone after this, so unsent text must be read before.
  question.parentElement!.replaceChildren(question)
  card.classList.add('agent-clarify-done')
  scheduleClarifyCardDismiss(card)
}

const freeTextOf = (card: HTMLElement) => card.querySelector<HTMLInputElement>('.agent-clarify-free-input')!

/** It was typed for the model, and can still be sent. */
function keepUnsentAnswer(card: HTMLElement, sessionId: string) {
  const input = freeTextOf(card)
  if (!input.value.trim()) return
  // Noted while the input is still in the page; the focus moves to the composer only if the user
  // was typing here, and is otherwise left where it is.
  const isTyping = input === document.activeElement
  putBackComposerContent(sessionId, { text: input.value, attachments: [] })
  if (isTyping) focusChatInput()
}

/** The model has gone on without an answer, which would reach nobody now. */
export function closeUnansweredCards(sessionId: string) {
  // Closing deletes from the map during the loop, which a Map allows without skipping the
  // remaining entries.
  for (const [card, owner] of openCards) {
    if (owner !== sessionId) continue
    keepUnsentAnswer(card, sessionId)
    closeCard(card, t('chat_clarify_unanswered'))
  }
}

/** After a switch or a rebuild, the turn would otherwise wait for a card that nobody sees. */
export function showOpenClarifyCards(sessionId: string, bubble: Element) {
  // Appending moves the existing element, so ticks, typed text and listeners survive the change of
  // bubble.
  for (const [card, owner] of openCards) if (owner === sessionId && card.parentElement !== bubble) bubble.append(card)
}

/** Fails with an abort when the session's turn is stopped first. */
export function showClarifyInBubble(bubble: Element | null, args: Record<string, unknown>, sessionId: string) {
  const { promise, resolve, reject } = Promise.withResolvers<ClarifyAnswer>()
  const card = buildClarifyCard(args, (answer) => {
    // The card is closed before the promise resolves, so code that goes on with the answer no
    // longer finds it among the open ones.
    closeCard(card, buildClarifySelectionSummary(answer))
    focusChatInput()
    resolve(answer)
  })
  function stop() {
    // False once the card was answered or closed, so a stop after that neither removes the summary
    // nor gives text back twice.
    if (!openCards.delete(card)) return
    keepUnsentAnswer(card, sessionId)
    card.remove()
    reject(new DOMException('已停止', 'AbortError'))
  }
  // Registered even without a bubble, so that the card can be put into one later.
  openCards.set(card, sessionId)
  bubble?.append(card)
  // Taken from the card, so that the notices use the same wording, including the default for a
  // blank question.
  const question = card.querySelector('.agent-clarify-question')!.textContent
  const isInView = sessionId === currentSessionId
  if (isInView) {
    scrollChatToBottom()
    speakNotice(t('chat_asks', question))
  }
  // The model does not wait for ever.
  if (!isInView || !document.hasFocus()) void showTrayBalloon(t('chat_clarify_question'), question, 'warn')

  const signal = getSessionAbortSignal(sessionId)
  // A signal that has already aborted fires no further event, so the stop is called directly and
  // the returned promise is already rejected.
  if (signal?.aborted) stop()
  else signal?.addEventListener('abort', stop, { once: true })
  return promise
}
