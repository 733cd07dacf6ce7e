// What floats over the chat list: the button that leads to its bottom, and the question of the running turn.

import { oneLine } from '../../../foundation/base/unknown-value.ts'
import { chatList, isCurrentSessionSending } from '../../sessions/chat-state.ts'
import { getChatAutoFollow, setChatAutoFollow } from '../../sessions/view-state.ts'
import { $, setTextIfChanged } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { pinChatToBottom } from './pin.ts'
import { isChatNearBottom, lastInChatList, maxChatScroll } from './position.ts'

/** For a very long way, or a scroll whose end is never reported. */
const SMOOTH_SCROLL_MAX_MS = 900
const PUSHED_OUT_MARGIN_PX = 8
/** More than its one line holds; a pasted file is not read again on every frame. */
const FLOAT_MAX_CHARS = 600

let smoothScrollTimer: number | undefined

export const isChatScrollingToBottom = () => smoothScrollTimer !== undefined

function updateChatScrollBottomBtn() {
  const needless = isChatScrollingToBottom() || getChatAutoFollow() || isChatNearBottom()
  $('chat-scroll-bottom').toggleAttribute('hidden', needless)
}

export function cancelChatScrollToBottom() {
  clearTimeout(smoothScrollTimer)
  smoothScrollTimer = undefined
  chatList.removeEventListener('scrollend', finishChatScrollToBottom)
  updateChatScrollBottomBtn()
}

/** The content may have grown on the way. */
function finishChatScrollToBottom() {
  cancelChatScrollToBottom()
  if (getChatAutoFollow()) pinChatToBottom()
}

function scrollChatToBottomSmooth() {
  setChatAutoFollow(true)
  cancelChatScrollToBottom()
  if (isChatNearBottom(chatList, 1)) return pinChatToBottom()
  smoothScrollTimer = setTimeout(finishChatScrollToBottom, SMOOTH_SCROLL_MAX_MS)
  chatList.addEventListener('scrollend', finishChatScrollToBottom)
  chatList.scrollTo({ top: maxChatScroll(), behavior: 'smooth' })
}

export function initChatScrollBottomBtn() {
  $('chat-scroll-bottom').addEventListener('click', scrollChatToBottomSmooth)
}

function pushedOutQuestion() {
  const turn = isCurrentSessionSending() ? lastInChatList('.msg-turn') : null
  if (!turn || turn.getBoundingClientRect().bottom >= chatList.getBoundingClientRect().top + PUSHED_OUT_MARGIN_PX)
    return null
  return turn.querySelector('.msg.user')
}

export function updateLastTurnFloat() {
  updateChatScrollBottomBtn()
  const question = pushedOutQuestion()
  $('last-turn-float').toggleAttribute('hidden', !question)
  if (!question) return
  const text = oneLine(question.textContent.trimStart().slice(0, FLOAT_MAX_CHARS))
  setTextIfChanged($('last-turn-float-user'), text || t('chat_current_question'))
}
