// Starts the chat view.
import { initSandboxApprovalUI } from './cards/sandbox-approval.ts'
import { initChatNav } from './chat-nav.ts'
import { initNoModelHint } from './no-model-hint.ts'
import { bindThinkingTransitionFollow } from './scroll/follow.ts'
import { initChatScrollBottomBtn } from './scroll/overlays.ts'
import { bindChatUserScrollIntent } from './scroll/user-scroll.ts'

export function initChatRenderUI() {
  bindChatUserScrollIntent()
  bindThinkingTransitionFollow()
  initChatScrollBottomBtn()
  initChatNav()
  initNoModelHint()
  initSandboxApprovalUI()
}
