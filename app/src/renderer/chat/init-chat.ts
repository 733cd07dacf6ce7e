// Starts the chat view.

export function initChatRenderUI() {
  bindChatUserScrollIntent()
  bindThinkingTransitionFollow()
  initChatScrollBottomBtn()
  initChatNav()
  initNoModelHint()
  initSandboxApprovalUI()
}
