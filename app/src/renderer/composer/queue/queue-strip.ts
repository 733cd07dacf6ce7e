// The viewed session's queue as a strip above the input, and the bar that shows while one of its items is edited.

import { focusChatInput } from '../../chat/focus-input.ts'
import { onPageEvent } from '../../core/page-events.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { $, onSingleClick, setTextIfChanged } from '../../ui/dom.ts'
import type { LabelKey } from '../../ui/i18n.ts'
import { labelButton, t } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import type { HtmlValue } from '../../ui/markup.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { showAgentToast, toastPreviewText } from '../../ui/toast.ts'
import {
  beginEditComposerQueueItem,
  cancelEditComposerQueueItem,
  commitEditComposerQueueItem,
  getComposerQueueEditing,
  isEditingComposerQueueItem,
} from './queue-edit.ts'
import { isSendingNow, sendComposerQueueItemNow, sendNextComposerQueueItem } from './queue-flush.ts'
import type { ComposerQueueItem } from './send-queue.ts'
import {
  clearComposerQueue,
  getComposerQueue,
  isComposerQueuePaused,
  loadComposerQueues,
  queuePositionOf,
  removeComposerQueueItem,
  reorderComposerQueueItem,
} from './send-queue.ts'

/**
 * Every part of the strip is drawn from the queue, the edit slot and isSendingNow; the buttons
 * change that state and leave the drawing to updateComposerQueueUi. The limit shortens only the
 * visible text, as the row's title keeps the whole message.
 */
const PREVIEW_CHARS = 120

/** What the list was last drawn from: the composer syncs often, and a rebuild takes the focus out of the list. */
let drawnFrom: unknown[] = []

function rowButton(face: HtmlValue, label: LabelKey, disabled: boolean, act: (event: MouseEvent) => unknown) {
  const button = elementOf<HTMLButtonElement>(html`<button type="button">${face}</button>`)
  labelButton(button, label)
  button.disabled = disabled
  button.addEventListener('click', act)
  return button
}

function rowOf({ id, text, attachments }: ComposerQueueItem, position: number, items: readonly ComposerQueueItem[]) {
  // The session is fixed when the row is drawn, so a late click still names the session the row
  // belongs to, even if another is viewed by then.
  const sessionId = currentSessionId
  const isEdited = getComposerQueueEditing()?.id === id
  const edit = () => beginEditComposerQueueItem(sessionId, id)
  // Called while drawing, it returns the click handler. The target comes from the position at that
  // time: for the row at 2, up asks for 1 and down for 3.
  const move = (step: number) => () => reorderComposerQueueItem(sessionId, id, position + step)
  const row = elementOf(html`
    <div class="composer-queue-item ${isEdited && 'is-editing'}" data-queue-id="${id}">
      <span class="composer-queue-text" title="${text}">${isEdited && '✎ '}${toastPreviewText(text, PREVIEW_CHARS)}</span>
      ${attachments.length > 0 && html`<span class="composer-queue-attachments">📎 ${attachments.length}</span>`}
    </div>`)
  // The listener sits on the text alone, so two quick clicks on a button do not begin an edit.
  row.firstElementChild?.addEventListener('dblclick', edit)
  // The edited row can be neither moved nor sent, but it can be removed; a later save then finds
  // the item gone. While any send-now is under way, the send buttons of all rows are disabled.
  row.append(
    rowButton('↑', 'queue_up', isEdited || position === 0, move(-1)),
    rowButton('↓', 'queue_down', isEdited || position === items.length - 1, move(1)),
    rowButton('✎', isEdited ? 'queue_editing' : 'queue_edit', isEdited, edit),
    rowButton(icon('send'), 'queue_send_now', isEdited || isSendingNow, () => sendComposerQueueItemNow(sessionId, id)),
    rowButton(
      '×',
      'queue_remove',
      false,
      onSingleClick(() => removeComposerQueueItem(sessionId, id)),
    ),
  )
  return row
}

function renderList(items: readonly ComposerQueueItem[]) {
  const sources = [items, getComposerQueueEditing(), isSendingNow]
  // The comparison is by identity, so a change shows only if the queue arrives as a new array and
  // the edit as a new slot object. An array changed in place would leave the old rows standing.
  // The first call draws even an empty queue, since drawnFrom has no entries yet.
  if (sources.every((source, at) => source === drawnFrom[at])) return
  drawnFrom = sources
  const list = $('composer-queue-list')
  // This has to be asked before the rows are replaced, because removing the focused button drops
  // its focus.
  const hadFocus = list.contains(document.activeElement)
  list.replaceChildren(...items.map(rowOf))
  if (hadFocus) focusChatInput()
}

function renderEditBar() {
  const slot = isEditingComposerQueueItem(currentSessionId) ? getComposerQueueEditing() : null
  // Positions count from 0 and the label from 1, so the item at position 2 is shown as 3. Zero
  // means there is no number and selects the general label.
  const number = slot ? queuePositionOf(slot.sessionId, slot.id) + 1 : 0
  $('composer-queue-edit-bar').hidden = !slot
  setTextIfChanged($('composer-queue-edit-label'), number ? t('queue_edit_nth', number) : t('queue_edit_message'))
}

function hintLabel(): LabelKey {
  // Editing comes before paused, so a paused queue still shows the editing hint during an edit.
  if (isEditingComposerQueueItem(currentSessionId)) return 'queue_hint_editing'
  return isComposerQueuePaused() ? 'queue_hint_paused' : 'queue_hint'
}

export function updateComposerQueueUi() {
  const items = getComposerQueue()
  const paused = isComposerQueuePaused()
  renderList(items)
  renderEditBar()
  $('composer-queue').hidden = !items.length
  $('composer-queue').classList.toggle('is-paused', paused)
  // Going on by hand is offered only for a paused queue.
  $('composer-queue-send-next').hidden = !paused
  setTextIfChanged($('composer-queue-count'), items.length ? String(items.length) : '')
  setTextIfChanged($('composer-queue-title'), t(paused ? 'queue_title_paused' : 'queue_title'))
  setTextIfChanged($('composer-queue-hint'), t(hintLabel()))
}

export function initComposerQueueUI() {
  // The stored queues are loaded before the first draw at the end, which would otherwise show none
  // of them.
  loadComposerQueues()
  const clear = () => {
    clearComposerQueue()
    showAgentToast(t('queue_cleared'), '', { variant: 'info', duration: 2400 })
    focusChatInput()
  }
  $('composer-queue-clear').addEventListener('click', onSingleClick(clear))
  $('composer-queue-send-next').addEventListener('click', () => {
    // The call is not awaited: it may have to give up a paused turn first. The focus moves to the
    // input at once, since this button is hidden when the pause is cleared.
    void sendNextComposerQueueItem()
    focusChatInput()
  })
  $('composer-queue-edit-save').addEventListener('click', commitEditComposerQueueItem)
  // The arrow function keeps the click event from being passed as the options argument.
  $('composer-queue-edit-cancel').addEventListener('click', () => cancelEditComposerQueueItem())
  onPageEvent('zolvar:language-change', updateComposerQueueUi)
  updateComposerQueueUi()
}
