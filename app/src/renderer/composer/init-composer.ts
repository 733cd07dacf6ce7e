// Wires the controls around the input, and brings them in line with the session that comes into view.

export function initComposerToolbar() {
  initComposerPickers()
  bindImageLightbox()
  initComposerPasteAndDrop()
  initComposerMentionMenu()
  initWorkspacePicker()
  initAttachButton()
}

export function onComposerSessionActivated(sessionId: string) {
  leaveQueueEditOfOtherSession(sessionId)
  activateComposerModelForSession(sessionId)
  updateComposerQueueUi()
  renderAttachmentChips()
  updateComposerMentionMenu()
}
