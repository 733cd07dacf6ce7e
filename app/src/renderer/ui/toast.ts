// Passing notices: toasts in the page, a line that is only heard, and the system's notification with a toast to fall back on.

import { oneLine } from '../../foundation/base/unknown-value.ts'
import { bridge } from '../core/bridge.ts'
import { $ } from './dom.ts'
import { shownReply, shownReport, t } from './i18n.ts'
import { icon } from './icons.ts'
import { elementOf, type Html, type HtmlValue, html } from './markup.ts'

const BODY_CHARS = 240
const SHOWN_MS = 4800
const SHOWN_WITH_ACTION_MS = 9000
const FADE_MS = 320
/**
 * Leaves the text of a link or image: `[guide](a.md)` becomes `guide`.
 */
const MARKDOWN_LINK_RE = /!?\[([^\]]*)\]\([^)]*\)/g
/**
 * The fence stands before the single backtick, so that its language word goes too. Heading and
 * quote marks count only at the start of a line.
 */
const MARKDOWN_MARKS_RE = /```\w*|`|\*\*|^(?:#+|>) /gm

export interface ToastOptions {
  variant?: 'success' | 'info' | 'warn' | 'error'
  duration?: number
  actionLabel?: string
  onAction?: () => unknown
}

function openToast(title: string, variant: ToastOptions['variant'], content: HtmlValue) {
  const toast = elementOf(html`
    <div class="agent-toast agent-toast-${variant === 'warn' ? 'info' : variant}" role="status">
      <div class="agent-toast-title">${shownReport(title) || t('app_title')}</div>
      ${content}
    </div>`)
  $('agent-toast-stack').append(toast)
  // A frame later, so that the toast has been in the page without the class and a transition has a
  // state to start from.
  requestAnimationFrame(() => toast.classList.add('show'))
  function dismiss() {
    toast.classList.remove('show')
    // The element outlives its `show` class by the length of the fade.
    setTimeout(() => toast.remove(), FADE_MS)
  }
  return { toast, dismiss }
}

export function showAgentToast(title: string, body = '', options: ToastOptions = {}) {
  const { variant = 'success', duration = 0, actionLabel, onAction } = options
  const { toast, dismiss } = openToast(title, variant, [
    body && html`<div class="agent-toast-body selectable">${shownReport(body).slice(0, BODY_CHARS)}</div>`,
    actionLabel &&
      onAction &&
      html`<button type="button" class="btn btn-small agent-toast-action">${actionLabel}</button>`,
  ])

  // The toast goes at once, without waiting for the action. A throw or a rejection ends in the
  // console.
  async function runAction() {
    dismiss()
    try {
      await onAction?.()
    } catch (error) {
      console.warn('[toast] action failed', error)
    }
  }

  // The button can still be clicked during the fade; `once` keeps the action from running twice.
  toast.querySelector('button')?.addEventListener('click', runAction, { once: true })
  // A duration of zero or less means the default, and a label sets a floor: 3000 stays 3000
  // without one and becomes 9000 with one, while 12000 stays as it is.
  setTimeout(dismiss, Math.max(duration > 0 ? duration : SHOWN_MS, actionLabel ? SHOWN_WITH_ACTION_MS : 0))
}

/** Whole, and there until the user closes it. The keyboard stays where it is. */
export function showLastingToast(title: string, content: Html, onButton: (button: HTMLButtonElement) => unknown) {
  const close = html`<button type="button" class="icon-btn agent-toast-close" title="${t('close')}" aria-label="${t('close')}">${icon('close')}</button>`
  const { toast, dismiss } = openToast(title, 'info', [close, content])
  // A click may land on the icon inside a button, hence `closest`.
  const buttonAt = ({ target }: Event) => (target as Element).closest('button')
  // Cancelling the mousedown keeps the focus from moving to the button; the click still comes.
  toast.addEventListener('mousedown', (event) => buttonAt(event) && event.preventDefault())
  toast.addEventListener('click', (event) => {
    const button = buttonAt(event)
    // Only the cross dismisses; any other button goes to the caller and the toast stays.
    if (button?.classList.contains('agent-toast-close')) dismiss()
    else if (button) onButton(button)
  })
}

/** For a screen reader alone, of what others see appear. The same text a second time is heard again. */
export const speakNotice = (text: string) => $('spoken-notice').replaceChildren(text)

export async function showTrayBalloon(fullTitle: string, fullBody = '', variant?: ToastOptions['variant']) {
  const title = fullTitle.slice(0, 64) || t('app_title')
  const body = fullBody.slice(0, 256)
  // Without `trayNotify` the whole chain, `catch` included, is skipped and gives undefined; a
  // rejection gives null. Both lead to the toast.
  const answer = await bridge.trayNotify?.({ title, content: body || title }).catch(() => null)
  if (!answer || answer.channel === 'tooltip-only') showAgentToast(title, body, { variant })
}

export function toastPreviewText(text: string, max = 72) {
  const line = oneLine(text)
  // The ellipsis comes on top of `max`: 80 characters are cut to 72 and end up as 73.
  return line.length > max ? `${line.slice(0, max)}…` : line
}

/** A notice can't draw Markdown, so it leaves out the marks. */
export const replyPreviewText = (reply: string) =>
  toastPreviewText(shownReply(reply).replace(MARKDOWN_LINK_RE, '$1').replace(MARKDOWN_MARKS_RE, ''))
