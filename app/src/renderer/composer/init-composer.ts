// Wires the controls around the input, and brings them in line with the session that comes into view.

import { initComposerPathPerm } from '../settings/permissions/path-permission.ts'
import { initWorkspacePicker } from '../workspace/workspace-menu.ts'
import { initAttachButton } from './attachments/add-attachments.ts'
import { renderAttachmentChips } from './attachments/attachment-chips.ts'
import { bindImageLightbox } from './attachments/image-lightbox.ts'
import { initComposerPasteAndDrop } from './attachments/paste-and-drop.ts'
import { initComposerFormUI } from './composer-form.ts'
import { initComposerMentionMenu, updateComposerMentionMenu } from './mention-menu.ts'
import { activateComposerModelForSession } from './model-pick/model-pick.ts'
import { initComposerPickers } from './model-pick/pickers.ts'
import { leaveQueueEditOfOtherSession } from './queue/queue-edit.ts'
import { updateComposerQueueUi } from './queue/queue-strip.ts'
import { initSelectionToComposerDrag } from './selection-drag.ts'
import { initComposerVoice } from './voice/voice-input.ts'

function initComposerToolbar() {
  initComposerPickers()
  bindImageLightbox()
  initComposerPasteAndDrop()
  initComposerMentionMenu()
  initWorkspacePicker()
  initAttachButton()
  initComposerVoice()
  initComposerPathPerm()
}

/**
 * Meant to run once: several of these functions bind inline listeners, which the browser would add
 * again on a second call.
 */
export function initComposer() {
  initComposerToolbar()
  initComposerFormUI()
  initSelectionToComposerDrag()
  // Draws the attachments that are already pending; later changes of session draw them through
  // `onComposerSessionActivated`.
  renderAttachmentChips()
}

/**
 * Expects the session to be the current one already, because the queue, the chips and the mention
 * menu are refreshed without its id. The mention menu goes by the input's text and caret, so a
 * menu left open by the former session closes unless an at sign stands there too.
 */
export function onComposerSessionActivated(sessionId: string) {
  leaveQueueEditOfOtherSession(sessionId)
  activateComposerModelForSession(sessionId)
  updateComposerQueueUi()
  renderAttachmentChips()
  updateComposerMentionMenu()
}
