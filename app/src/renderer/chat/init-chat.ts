// Starts the chat view.

import { onPageEvent } from '../core/page-events.ts'
import { chatList, messages } from '../sessions/chat-state.ts'
import { initSandboxApprovalUI } from './cards/sandbox-approval.ts'
import { initChatNav } from './chat-nav.ts'
import { initNoModelHint } from './no-model-hint.ts'
import { renderChatFromMessagesYielding } from './render-chat.ts'
import { bindThinkingTransitionFollow, followChatStreamGrowth } from './scroll/follow.ts'
import { initChatScrollBottomBtn } from './scroll/overlays.ts'
import { bindChatUserScrollIntent } from './scroll/user-scroll.ts'

export function initChatRenderUI() {
  bindChatUserScrollIntent()
  bindThinkingTransitionFollow()
  // The composer grows into the list's room, and a pane beside it wraps its lines anew.
  new ResizeObserver(followChatStreamGrowth).observe(chatList)
  initChatScrollBottomBtn()
  initChatNav()
  initNoModelHint()
  initSandboxApprovalUI()
  onPageEvent(
    'zolvar:language-change',
    () => messages.length && void renderChatFromMessagesYielding({ forceScroll: false }),
  )
}
