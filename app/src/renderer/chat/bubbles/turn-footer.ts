// The line under a finished turn: mode, model and time, and the buttons that take the turn back and copy it.

import { chatList, messages, type ViewMessage, type ViewMessageMeta } from '../../sessions/chat-state.ts'
import { writeClipboardText } from '../../ui/clipboard.ts'
import { fmtClock } from '../../ui/format.ts'
import { type LabelKey, labelButton, shownReport, t } from '../../ui/i18n.ts'
import { type IconName, icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { focusChatInput } from '../focus-input.ts'
import { withdrawUserTurn } from '../withdraw-turn.ts'
import type { TurnFooterMeta } from './turn-facts.ts'
import { canWithdrawUserTurn, normalizeTurnFooterMeta, resolveUserTurnCopyText } from './turn-facts.ts'

const COPIED_PREVIEW_CHARS = 48
const FOOTER_LINGER_MS = 180

async function copyTurnText(text: string) {
  const fail = (reason: LabelKey) => showAgentToast(t('chat_copy_failed'), t(reason), { variant: 'error' })
  if (!text) return fail('chat_copy_nothing')
  if (!(await writeClipboardText(text))) return fail('chat_copy_refused')
  focusChatInput()
  showAgentToast(
    t('chat_copied'),
    text.length > COPIED_PREVIEW_CHARS ? `${text.slice(0, COPIED_PREVIEW_CHARS)}…` : text,
  )
}

/** Keeps the buttons shown from a press until a moment after the pointer has left the turn. */
function markFooterActive(turn: Element) {
  turn.classList.add('is-footer-active')
  turn.addEventListener(
    'pointerleave',
    () => setTimeout(() => turn.classList.remove('is-footer-active'), FOOTER_LINGER_MS),
    { once: true },
  )
}

function actionButton(action: string, outline: IconName, labels: [LabelKey, LabelKey?], run: () => unknown) {
  const button = elementOf(
    html`<button type="button" class="msg-action-btn" data-action="${action}">${icon(outline)}</button>`,
  )
  labelButton(button, ...labels)
  button.addEventListener('pointerdown', (event) => {
    event.stopPropagation()
    markFooterActive(button.closest('.msg-turn')!)
  })
  button.addEventListener('click', (event) => {
    event.stopPropagation()
    run()
  })
  return button
}

/** The row's place is looked up at the click: older pages move it. */
const withdrawButton = (row: ViewMessage) =>
  actionButton('withdraw', 'undo', ['chat_withdraw', 'chat_withdraw_hint'], () =>
    withdrawUserTurn(messages.indexOf(row)),
  )

export function buildMsgTurnFooter(row: ViewMessage, meta: TurnFooterMeta) {
  const facts = [shownReport(meta.modeLabel), meta.modelLabel, fmtClock(meta.ts)].filter(Boolean).join(' · ')
  const footer = elementOf(html`<div class="msg-turn-footer"><span class="msg-turn-meta">${facts}</span></div>`)
  const actions = footer.appendChild(elementOf(html`<div class="msg-turn-actions"></div>`))
  if (canWithdrawUserTurn(messages.indexOf(row))) actions.append(withdrawButton(row))
  actions.append(actionButton('copy', 'copy', ['chat_copy'], () => copyTurnText(resolveUserTurnCopyText(row, meta))))
  return footer
}

/** The element of the user row at this place in `messages`. */
export function findUserTurnElement(index: number) {
  const place = messages.slice(0, index).filter(({ role }) => role === 'user').length
  return chatList.querySelectorAll<HTMLElement>(':scope > .msg-turn')[place]
}

/** At the end of a turn, however it ended. */
export function finalizeUserTurnFooter(turn: HTMLElement | null | undefined, index: number, meta: ViewMessageMeta) {
  const row = messages[index]
  if (row?.role !== 'user') return
  const footerMeta = normalizeTurnFooterMeta(meta, row)
  row.meta = footerMeta
  turn?.querySelector('.msg-turn-footer')?.remove()
  turn?.append(buildMsgTurnFooter(row, footerMeta))
}
