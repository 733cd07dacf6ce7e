// The files under a user's words. Pictures of earlier turns are read back from where they were staged.

import { imageDataUrl } from '../../../foundation/llm/outbound-images.ts'
import type { AttachmentReference } from '../../../foundation/messages/message-meta.ts'
import {
  attachmentImageMaxBytes,
  guessImageMime,
  isImageAttachment,
  type PendingAttachment,
} from '../../composer/attachments/pending-attachment.ts'
import { type LabelKey, t } from '../../ui/i18n.ts'
import { elementOf, html } from '../../ui/markup.ts'
import { onActivate } from '../activation.ts'
import {
  isMissingImageError,
  isTransientChatImageError,
  queuePendingChatImageRead,
  readChatImage,
  warnOfImageError,
} from '../image-reads.ts'

/** An attachment of a turn that was just sent may still have its picture in memory. */
export type ChatAttachment = AttachmentReference & Pick<PendingAttachment, 'previewUrl' | '_base64' | '_pasteBase64'>

const nameOf = ({ originalName, path }: ChatAttachment) => originalName || path || ''

/**
 * Without data the result is an empty string, not a broken address, so callers can test it for a
 * picture.
 */
const dataUrlOf = (attachment: ChatAttachment, base64?: string) =>
  base64 ? imageDataUrl(guessImageMime(attachment), base64) : ''

/**
 * A ready preview address wins over data in memory. An empty result means that the picture has to
 * be read from its path.
 */
const inlinePictureOf = (attachment: ChatAttachment) =>
  attachment.previewUrl || dataUrlOf(attachment, attachment._base64 || attachment._pasteBase64)

/** The picture's address, or what its caption says in its place. */
async function readPicture(attachment: ChatAttachment): Promise<{ url: string } | { status: LabelKey }> {
  // The same limit serves twice: against the recorded size before the read, and as the cap of the
  // read itself.
  const limit = attachmentImageMaxBytes()
  const path = (attachment.absolutePath || attachment.workspaceRelative || attachment.path)?.trim()
  // A recorded size above the limit saves the read. An unknown size counts as 0 and passes; the
  // truncated flag then catches a file that is too large.
  if ((attachment.size ?? 0) > limit) return { status: 'chat_image_too_large' }
  if (!path) return { status: 'chat_image_unread' }
  try {
    const { data, truncated } = await readChatImage(path, limit)
    // A picture that was cut off at the limit is not shown in part.
    if (truncated) return { status: 'chat_image_too_large' }
    const url = dataUrlOf(attachment, data)
    return url ? { url } : { status: 'chat_image_empty' }
  } catch (error) {
    // A passing failure gets its own status, which makes the caller queue another try, and is not
    // logged. Other failures are logged and end in a final caption.
    if (isTransientChatImageError(error)) return { status: 'chat_image_waiting' }
    warnOfImageError('[chat-image] 读取失败', error, path)
    return { status: isMissingImageError(error) ? 'chat_image_gone' : 'chat_image_failed' }
  }
}

/**
 * Returns the figure at once, even when its picture must still be read; the caption tells of the
 * progress until then.
 */
function buildPicture(attachment: ChatAttachment) {
  const name = nameOf(attachment) || t('chat_image')
  const figure = elementOf(html`<figure class="msg-user-image"></figure>`)
  const image = elementOf<HTMLImageElement>(
    html`<img alt="${name}" loading="lazy" decoding="async" tabindex="0" hidden>`,
  )
  const caption = document.createElement('figcaption')
  figure.append(image, caption)
  onActivate(image, () => figure.classList.toggle('is-expanded'))

  // Used for both ways in, memory and read, so that the image is revealed only once it has a
  // source.
  function show(url: string) {
    image.src = url
    image.hidden = false
    caption.textContent = name
  }

  // Can run more than once for the same figure, so each run starts by hiding the image and
  // resetting the caption. Failures come back from the read as a status, not as an exception,
  // which is why the caller need not await it.
  async function hydrateChatImageAttachment() {
    image.hidden = true
    caption.textContent = `${name} · ${t('chat_image_reading')}`
    const picture = await readPicture(attachment)
    if ('url' in picture) return show(picture.url)
    caption.textContent = t(picture.status)
    // Only the waiting status is tried again. The function passes itself on, so a later run that
    // still has to wait queues once more.
    if (picture.status === 'chat_image_waiting') queuePendingChatImageRead(figure, hydrateChatImageAttachment)
  }

  const inline = inlinePictureOf(attachment)
  if (inline) show(inline)
  else void hydrateChatImageAttachment()
  return figure
}

/**
 * Keeps the order of the attachments; an empty list gives an empty container.
 */
export function renderUserAttachments(attachments: readonly ChatAttachment[]) {
  const container = elementOf(html`<div class="msg-user-attachments"></div>`)
  for (const attachment of attachments) {
    const file = html`<div class="msg-user-file">${nameOf(attachment)}</div>`
    container.append(isImageAttachment(attachment) ? buildPicture(attachment) : elementOf(file))
  }
  return container
}
