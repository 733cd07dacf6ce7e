// What the chat list shows in place of messages: nothing while a session loads, one line when it could not.
import { withSessionScrollCaptureSuppressed } from '../chat/scroll/saved-positions.ts'
import { t } from '../ui/i18n.ts'
import { type Html, html, setHtml } from '../ui/markup.ts'
import { chatList } from './chat-state.ts'

const FADE_OUT_MS = 85

let fadeOutTimer = 0

const shouldAnimateChatSwitch = () => !matchMedia('(prefers-reduced-motion: reduce)').matches

function replaceChatList(content: Html) {
  clearTimeout(fadeOutTimer)
  fadeOutTimer = 0
  // Emptying the list scrolls it, which must not pass for a session's reading position.
  withSessionScrollCaptureSuppressed(() => setHtml(chatList, content))
  chatList.classList.remove('chat-session-fade-out')
}

const showPlaceholderNow = () =>
  replaceChatList(html`<div class="history-empty chat-loading-placeholder" aria-hidden="true"></div>`)

export function showChatLoadingPlaceholder({ transition }: { transition: boolean }) {
  if (!transition || !shouldAnimateChatSwitch()) return showPlaceholderNow()
  chatList.classList.remove('chat-session-fade-in')
  chatList.classList.add('chat-session-fade-out')
  fadeOutTimer ||= window.setTimeout(showPlaceholderNow, FADE_OUT_MS)
}

/** The fade only covers the wait for the ledger: a session that is ready does not wait for it. */
export function cutChatFadeOutShort() {
  if (fadeOutTimer) showPlaceholderNow()
}

export const isChatLoadingPlaceholder = () => chatList.querySelector(':scope > .chat-loading-placeholder') !== null

export function showChatLoadError(message: string) {
  replaceChatList(html`<div class="history-empty">${message || t('chat_load_failed')}</div>`)
}
