// An attachment that waits in the composer: its record, whether it is a picture, and its bytes.

import { isRecord, listOf } from '../../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { pictureForModel } from '../../../services/files/image-codec.ts'
import { guessImageArtifactMime, MEBIBYTE } from '../../chat/image-reads.ts'
import { gatewayCall, gwState } from '../../core/gateway.ts'
import { decodeInPage } from './decode-in-page.ts'

export const IMAGE_ATTACH_RE = /\.(?:png|jpe?g|gif|webp|bmp|svg|heic|tiff?|ico)$/i

export interface PendingAttachment {
  originalName: string
  /** Of the copy in the library; empty where the host can't keep one. */
  path: string
  absolutePath?: string
  workspaceRelative?: string
  size: number
  mime?: string
  /** The library is that of an SSH host. */
  remote?: true
  // The rest lives in the page only.
  previewUrl?: string | null
  _base64?: string
  _pasteBase64?: string
}

export type AttachmentName = Partial<Pick<PendingAttachment, 'originalName' | 'path' | 'mime'>>

export const attachmentImageMaxBytes = () => Math.round(getAgentLimits().chatImagePreviewMaxMb * MEBIBYTE)

export const wholeMegabytes = (bytes: number) => Math.round(bytes / MEBIBYTE)

/** Takes a whole data URL too. */
export const normalizeBase64 = (text: string) => text.slice(text.indexOf(',') + 1).replace(/\s+/g, '')

/** A scan in TIFF is none: no page can draw it. The agent's own reading of the file can. */
export const isImageAttachment = ({ mime, originalName, path }: AttachmentName) =>
  !/\.tiff?$/i.test(originalName || path || '') &&
  (Boolean(mime?.startsWith('image/')) || IMAGE_ATTACH_RE.test(originalName || path || ''))

export const guessImageMime = ({ mime, originalName, path }: AttachmentName) =>
  mime?.startsWith('image/') ? mime : guessImageArtifactMime(originalName || path || '')

export const agentAttachmentPath = ({ workspaceRelative, path }: PendingAttachment) => workspaceRelative || path

export const cloneAttachmentSnapshot = (list: readonly PendingAttachment[] = []): PendingAttachment[] =>
  list.map((attachment) => ({ ...attachment }))

/** One photo would fill the storage, and nothing could be kept any more. The library has its bytes. */
export function storedAttachment({ previewUrl: _preview, _base64, _pasteBase64, ...reference }: PendingAttachment) {
  return reference.path ? reference : { ...reference, _pasteBase64 }
}

export const readAttachments = (stored: unknown) =>
  cloneAttachmentSnapshot(listOf(stored).filter((entry): entry is PendingAttachment => isRecord(entry)))

/** Previews are data URLs: letting go of the text is all there is to release. */
export function revokeAttachmentPreview(attachment: PendingAttachment) {
  attachment.previewUrl = null
}

/** As the model gets it. A failure's message is written into the turn, for the user and the model. */
export async function readAttachmentBase64(attachment: PendingAttachment): Promise<string> {
  if (attachment._base64) return attachment._base64
  const whole = attachment._pasteBase64 || (await readFromLibrary(attachment))
  const picture = await pictureForModel(whole, Infinity, decodeInPage)
  attachment._base64 = picture?.base64 ?? whole
  return attachment._base64
}

async function readFromLibrary({ path, size }: PendingAttachment): Promise<string> {
  if (!path) throw new Error('附件路径无效')
  if (!gwState.authed) throw new Error('无法读取附件内容')
  const maxBytes = Math.min(attachmentImageMaxBytes(), size || Infinity)
  const read = await gatewayCall('fs.read_file', { filePath: path, encoding: 'base64', maxBytes })
  if (read.truncated)
    throw new Error(`图片未完整读取（约 ${wholeMegabytes(read.size || size)}MB），请压缩后重试或使用 Ctrl+V 粘贴`)
  if (!read.data) throw new Error('附件内容为空')
  return normalizeBase64(read.data)
}
