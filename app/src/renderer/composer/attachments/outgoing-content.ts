// What the model gets of a message with attachments: pictures as parts with a marker line each, other files by path.

import { fenced } from '../../../foundation/base/fenced-text.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { imageDataUrl, sanitizeImageUrlForApi } from '../../../foundation/llm/outbound-images.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import type { PendingAttachment } from './pending-attachment.ts'
import {
  agentAttachmentPath,
  attachmentImageMaxBytes,
  guessImageMime,
  isImageAttachment,
  readAttachmentBase64,
  wholeMegabytes,
} from './pending-attachment.ts'

/** Stands for the text of a message that has only attachments. */
export const ATTACHMENTS_ONLY_TEXT = '请根据附件内容协助我。'

const MAX_ATTACH_TEXT = 12000
/** The file tools refuse to change a copy. A script that edits a Word file there succeeds, and the user finds nothing. */
const COPIES_NOTE =
  '（附件都是副本：改好的文件写到工作区，并告诉用户在哪里；要改原件，请用户在输入框下方选择它所在的文件夹）'
const REFUSAL_TOAST_MS = 7000

export type UserContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

export interface PreparedUserContent {
  /** A list exactly when a picture goes with the message. */
  content: string | UserContentPart[]
  hasImages: boolean
  /** Names every attachment by its path; never holds a picture's bytes. */
  textForStorage: string
}

async function prepareImages(images: PendingAttachment[]) {
  const markers: string[] = []
  const urls: string[] = []
  const refusals: string[] = []
  const maxBytes = attachmentImageMaxBytes()
  let number = 0
  for (const image of images) {
    const name = image.originalName
    const path = agentAttachmentPath(image) || name
    if (image.size > maxBytes) {
      markers.push(`[附件图 ${path}: 超过 ${wholeMegabytes(maxBytes)}MB，未随消息发送]`)
      refusals.push(t('image_too_large', name, wholeMegabytes(maxBytes)))
      continue
    }
    const place = `附件图 ${++number}/${images.length}: ${path}`
    markers.push(`[${place}]`)
    try {
      const url = sanitizeImageUrlForApi(imageDataUrl(guessImageMime(image), await readAttachmentBase64(image)))
      if (url) urls.push(url)
      else {
        markers.push(`[${place} 格式不受模型接口支持，未随消息发送]`)
        refusals.push(t('image_unsupported', name))
      }
    } catch (error) {
      markers.push(`（读取失败: ${messageOf(error)}）`)
      refusals.push(t('image_unreadable', name))
    }
  }
  if (urls.length) markers.push('（重新查看某张图：fs_read_file 设 encoding=base64）')
  return { markers, urls, refusals }
}

async function filePreviewLines({ path, size }: PendingAttachment): Promise<string[]> {
  if (!gwState.authed || size > MAX_ATTACH_TEXT) return []
  try {
    const { data } = await gatewayCall('fs.read_file', { filePath: path, encoding: 'utf8' })
    if (!data || data.includes('\0')) return []
    return ['  内容预览:', fenced(data.slice(0, MAX_ATTACH_TEXT))]
  } catch {
    return ['  （无法以文本读取，可通过 fs_read_file 访问）']
  }
}

async function fileBlock(files: PendingAttachment[]): Promise<string> {
  if (!files.length) return ''
  const lines = ['【用户附件】']
  for (const file of files) {
    lines.push(`- ${file.originalName} (${file.size} bytes)`, `  路径: ${agentAttachmentPath(file)}`)
    lines.push(...(await filePreviewLines(file)))
  }
  return lines.join('\n')
}

/** A picture that can't go is left out and named in a toast; the rest of the message goes all the same. */
export async function processAttachmentsForSend(
  userText: string,
  attachments: readonly PendingAttachment[],
): Promise<PreparedUserContent> {
  const { markers, urls, refusals } = await prepareImages(attachments.filter(isImageAttachment))
  if (refusals.length) {
    const body = t('images_left_out_body', refusals.join(t('images_left_out_separator')))
    showAgentToast(t('images_left_out'), body, { variant: 'warn', duration: REFUSAL_TOAST_MS })
  }
  const files = await fileBlock(attachments.filter((attachment) => !isImageAttachment(attachment)))
  const body = [userText, files].filter(Boolean).join('\n\n')
  // Markers first: a fold of the history keeps only the head of a message.
  const text = [...markers, body, attachments.length && COPIES_NOTE].filter(Boolean).join('\n').trim()
  if (!urls.length) return { content: text, hasImages: false, textForStorage: text }
  const images = urls.map((url) => ({ type: 'image_url', image_url: { url } }) as const)
  return { content: [{ type: 'text', text }, ...images], hasImages: true, textForStorage: text }
}
