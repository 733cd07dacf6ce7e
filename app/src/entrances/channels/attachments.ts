// Makes the attachments of a message usable: a picture is shown to the model, a file lands in the channel's inbox.
// One that fails costs a line of explanation, and never the turn.

import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { storeVisionImage } from '../../agent/vision/vision-image-store.ts'
import { headByBytes } from '../../foundation/base/cut-by-bytes.ts'
import { fileStamp } from '../../foundation/base/file-stamp.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChatContentPart } from '../../foundation/core-client/core-protocol.ts'
import { imageDataUrl, sniffImageMimeFromBytes } from '../../foundation/llm/outbound-images.ts'
import type { AttachmentReference } from '../../foundation/messages/message-meta.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import type { ChannelAttachment } from './wecom/frames.ts'
import { decryptMedia, downloadMedia } from './wecom/media.ts'

const INBOX_DIR = 'channels-inbox'
const INBOX_KEEP_MS = 7 * 24 * 60 * 60 * 1000
/** With the time before it, a name stays within the 255 bytes of a file system. */
const NAME_MAX_BYTES = 200
const EXTENSION_MAX_BYTES = 16
const LOGGED_URL_CHARS = 120

export interface AttachmentPlace {
  userDataPath: string
  channelId: string
  workspacePath: string
  signal: AbortSignal
  log(line: string): void
}

interface PreparedAttachment {
  note?: string
  reference?: AttachmentReference
  imagePart?: ChatContentPart
}

function safeFileName(given: string) {
  const name = given.replace(/[\\/:*?"<>|\p{Cc}]/gu, '_') || 'attachment.bin'
  const extension = Buffer.byteLength(extname(name)) > EXTENSION_MAX_BYTES ? '' : extname(name)
  const stem = name.slice(0, name.length - extension.length)
  return headByBytes(stem, NAME_MAX_BYTES - Buffer.byteLength(extension)) + extension
}

async function pruneInbox(inbox: string) {
  async function dropIfOld(name: string) {
    const file = await stat(join(inbox, name))
    if (file.isFile() && Date.now() - file.mtimeMs > INBOX_KEEP_MS) await rm(join(inbox, name))
  }
  await Promise.allSettled((await readdir(inbox).catch(() => [])).map(dropIfOld))
}

async function saveInboxFile(bytes: Buffer, name: string, place: AttachmentPlace): Promise<PreparedAttachment> {
  const inbox = join(place.userDataPath, INBOX_DIR, place.channelId)
  const path = join(inbox, `${fileStamp()}-${safeFileName(name)}`)
  await mkdir(inbox, { recursive: true })
  await writeFile(path, bytes, { flag: 'wx' })
  await pruneInbox(inbox)
  // Without the mark, a conversation that works on an SSH host would look for it there.
  const mark = isRemoteWorkspacePath(place.workspacePath) ? LOCAL_PATH_PREFIX : ''
  return { note: `[附件] ${mark}${path}`, reference: { path, originalName: name, size: bytes.length } }
}

/** Its bytes say what it is: the storage service calls everything a stream of octets. */
function takePicture(bytes: Buffer, place: AttachmentPlace): PreparedAttachment {
  const mime = sniffImageMimeFromBytes(bytes)
  if (!mime) return { note: `[图片] 解密后不是可识别的图片（${bytes.length} 字节），未进视觉通道` }
  const base64 = bytes.toString('base64')
  const imagePart = { type: 'image_url', image_url: { url: imageDataUrl(mime, base64) } }
  const path = storeVisionImage({ base64, mime }, place)?.path
  return path ? { imagePart, note: `[图片] ${path}`, reference: { path, mime } } : { imagePart }
}

async function prepareAttachment({ kind, url, name, aeskey }: ChannelAttachment, place: AttachmentPlace) {
  let failurePrefix = '下载失败：'
  try {
    const download = await downloadMedia(url, place.signal).catch((error) => {
      place.log(`[channels] 附件下载失败 ${url.slice(0, LOGGED_URL_CHARS)}：${messageOf(error)}`)
      throw error
    })
    failurePrefix = ''
    const bytes = decryptMedia(download.bytes, aeskey)
    failurePrefix = '落盘失败：'
    return kind === 'image' ? takePicture(bytes, place) : await saveInboxFile(bytes, name || download.name, place)
  } catch (error) {
    return { note: `[附件] ${failurePrefix}${messageOf(error)}` }
  }
}

export async function prepareAttachments(attachments: readonly ChannelAttachment[], place: AttachmentPlace) {
  const prepared: PreparedAttachment[] = []
  for (const attachment of attachments) prepared.push(await prepareAttachment(attachment, place))
  return {
    imageParts: prepared.flatMap(({ imagePart }) => imagePart ?? []),
    ledgerNotes: prepared.flatMap(({ note }) => note ?? []),
    ledgerAttachments: prepared.flatMap(({ reference }) => reference ?? []),
  }
}
