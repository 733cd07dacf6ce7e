// The chips above the input, one for each attachment that waits in the viewed session.

import { focusChatInput } from '../../chat/focus-input.ts'
import { refreshContextProgress } from '../../panes/context/context-estimate.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { getPendingAttachments, noteUnsentChanged } from '../../sessions/composer-drafts.ts'
import { $, onSingleClick } from '../../ui/dom.ts'
import { labelButton } from '../../ui/i18n.ts'
import { icon } from '../../ui/icons.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { openImageLightbox } from './image-lightbox.ts'
import type { PendingAttachment } from './pending-attachment.ts'
import { isImageAttachment, revokeAttachmentPreview } from './pending-attachment.ts'

function thumbnailOf(previewUrl: string, name: string) {
  const thumbnail = elementOf(html`<button type="button" class="attachment-thumb"><img alt=""></button>`)
  labelButton(thumbnail, 'attach_enlarge')
  // Megabytes of address, which need not pass the parser of markup.
  thumbnail.querySelector('img')!.src = previewUrl
  thumbnail.addEventListener('click', () => openImageLightbox(previewUrl, name, { name }))
  return thumbnail
}

/**
 * Matches by identity, not by name or path, so of two chips for the same file only the clicked one
 * goes.
 */
function removeAttachment(attachment: PendingAttachment) {
  revokeAttachmentPreview(attachment)
  setPendingAttachments(getPendingAttachments().filter((other) => other !== attachment))
}

function chipOf(attachment: PendingAttachment) {
  const { originalName, path, previewUrl } = attachment
  const isImage = isImageAttachment(attachment)
  // The tooltip falls back to the name because an attachment held only in memory has an empty
  // path. A picture whose preview is not loaded, or was too large to load, gets the file icon
  // instead of a thumbnail.
  const chip = elementOf(html`
    <div class="attachment-chip ${isImage && 'is-image'}">
      ${!previewUrl && icon('file')}
      <span class="attachment-name" title="${path || originalName}">${originalName}</span>
    </div>`)
  const remove = elementOf(html`<button type="button" class="attachment-remove">×</button>`)
  labelButton(remove, 'attach_remove')
  remove.addEventListener(
    'click',
    onSingleClick(() => removeAttachment(attachment)),
  )
  chip.append(remove)
  if (isImage && previewUrl) chip.prepend(thumbnailOf(previewUrl, originalName))
  return chip
}

/**
 * Rebuilds the whole row from the list of the viewed session, so whoever changes a list calls this
 * afterwards. After a change to another session's list it just draws the viewed one again.
 */
export function renderAttachmentChips() {
  const row = $('composer-attachments')
  // Has to be read before the chips are replaced: a focused button that leaves the document loses
  // the focus, and the check would then be false.
  const hadFocus = row.contains(document.activeElement)
  const attachments = getPendingAttachments()
  row.hidden = !attachments.length
  row.replaceChildren(...attachments.map(chipOf))
  refreshContextProgress()
  noteUnsentChanged()
  if (hadFocus) focusChatInput()
}

export function setPendingAttachments(attachments: readonly PendingAttachment[], sessionId = currentSessionId) {
  // Changes the array in place, since callers elsewhere push into the one that
  // getPendingAttachments returns. The new items are spread before the old ones are cut, so even
  // that same array may be passed in.
  getPendingAttachments(sessionId).splice(0, Infinity, ...attachments)
  renderAttachmentChips()
}
