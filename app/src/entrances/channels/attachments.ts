// Makes the attachments of a message usable: a picture is shown to the model, a file lands in the channel's inbox.
// One that fails costs a line of explanation, and never the turn.

import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { storeVisionImage } from '../../agent/vision/vision-image-store.ts'
import { fileStamp } from '../../foundation/base/file-stamp.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import type { ChatContentPart } from '../../foundation/core-client/core-protocol.ts'
import { imageDataUrl, sniffImageMimeFromBytes } from '../../foundation/llm/outbound-images.ts'
import type { AttachmentReference } from '../../foundation/messages/message-meta.ts'
import { LOCAL_PATH_PREFIX } from '../../foundation/workspace/host-local.ts'
import { isRemoteWorkspacePath } from '../../foundation/workspace/target.ts'
import { pictureForModel } from '../../services/files/image-codec.ts'
import { decodeWithSharp } from '../../services/files/sharp-codec.ts'
import { headByBytes } from './cut-by-bytes.ts'
import type { ChannelAttachment } from './wecom/frames.ts'
import { decryptMedia, downloadMedia } from './wecom/media.ts'

const INBOX_DIR = 'channels-inbox'
const INBOX_KEEP_MS = 7 * 24 * 60 * 60 * 1000
/** From the time in its name to that of its last byte. No answer of a model comes as soon. */
const WRITTEN_WITHIN_MS = 1000
/** With the time before it, a name stays within the 255 bytes of a file system. */
const NAME_MAX_BYTES = 200
const EXTENSION_MAX_BYTES = 16
const LOGGED_URL_CHARS = 120

export interface Inbox {
  userDataPath: string
  channelId: string
  signal: AbortSignal
  log(line: string): void
}

export interface TurnPlace {
  userDataPath: string
  workspacePath: string
}

/** Decrypted, in the inbox; or why it is not there. */
export type FetchedAttachment =
  { kind: ChannelAttachment['kind']; path: string; originalName: string; size: number } | { problem: string }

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

/** Null for what the agent has put there. */
function arrivalOf(name: string) {
  const [, day, hour, minute, second, ms] = /^(.{10})T(..)-(..)-(..)-(...)Z-/.exec(name) ?? []
  return day ? Date.parse(`${day}T${hour}:${minute}:${second}.${ms}Z`) : null
}

/** Only of what is as it came: the sender has that. A contract that the agent has corrected there is nowhere else. */
async function pruneInbox(inbox: string) {
  async function dropIfOld(name: string) {
    const arrival = arrivalOf(name)
    const file = await stat(join(inbox, name))
    const isAsItCame = arrival !== null && Math.abs(file.mtimeMs - arrival) < WRITTEN_WITHIN_MS
    if (file.isFile() && isAsItCame && Date.now() - arrival > INBOX_KEEP_MS) await rm(join(inbox, name))
  }
  await Promise.allSettled((await readdir(inbox).catch(() => [])).map(dropIfOld))
}

async function saveInboxFile(bytes: Buffer, originalName: string, { userDataPath, channelId }: Inbox) {
  const inbox = join(userDataPath, INBOX_DIR, channelId)
  const path = join(inbox, `${fileStamp()}-${safeFileName(originalName)}`)
  await mkdir(inbox, { recursive: true })
  await writeFile(path, bytes, { flag: 'wx' })
  await pruneInbox(inbox)
  return { path, originalName, size: bytes.length }
}

async function fetchAttachment(
  { kind, url, name, aeskey }: ChannelAttachment,
  inbox: Inbox,
): Promise<FetchedAttachment> {
  let failurePrefix = '下载失败：'
  try {
    const download = await downloadMedia(url, inbox.signal).catch((error) => {
      inbox.log(`[channels] 附件下载失败 ${url.slice(0, LOGGED_URL_CHARS)}：${messageOf(error)}`)
      throw error
    })
    failurePrefix = ''
    const bytes = decryptMedia(download.bytes, aeskey)
    failurePrefix = '落盘失败：'
    return { kind, ...(await saveInboxFile(bytes, name || download.name, inbox)) }
  } catch (error) {
    return { problem: `[附件] ${failurePrefix}${messageOf(error)}` }
  }
}

/** For a message that has just come: its turn may begin when the service has forgotten the addresses. */
export async function fetchAttachments(attachments: readonly ChannelAttachment[], inbox: Inbox) {
  const fetched: FetchedAttachment[] = []
  for (const attachment of attachments) fetched.push(await fetchAttachment(attachment, inbox))
  return fetched
}

/** Its bytes say what it is: the storage service calls everything a stream of octets. */
async function takePicture(bytes: Buffer, place: TurnPlace): Promise<PreparedAttachment> {
  const mime = sniffImageMimeFromBytes(bytes)
  if (!mime) return { note: `[图片] 解密后不是可识别的图片（${bytes.length} 字节），未进视觉通道` }
  const base64 = bytes.toString('base64')
  const light = (await pictureForModel(base64, Infinity, decodeWithSharp)) ?? { mime, base64 }
  const imagePart = { type: 'image_url', image_url: { url: imageDataUrl(light.mime, light.base64) } }
  const path = storeVisionImage({ base64, mime }, place)?.path
  return path ? { imagePart, note: `[图片] ${path}`, reference: { path, mime } } : { imagePart }
}

async function prepareAttachment(fetched: FetchedAttachment, place: TurnPlace): Promise<PreparedAttachment> {
  if ('problem' in fetched) return { note: fetched.problem }
  const { kind, ...reference } = fetched
  if (kind === 'file') {
    // Without the mark, a conversation that works on an SSH host would look for it there.
    const mark = isRemoteWorkspacePath(place.workspacePath) ? LOCAL_PATH_PREFIX : ''
    return { note: `[附件] ${mark}${reference.path}`, reference }
  }
  try {
    const bytes = await readFile(reference.path)
    await rm(reference.path)
    return await takePicture(bytes, place)
  } catch (error) {
    return { note: `[附件] 落盘失败：${messageOf(error)}` }
  }
}

export async function prepareAttachments(attachments: readonly FetchedAttachment[], place: TurnPlace) {
  const prepared: PreparedAttachment[] = []
  for (const attachment of attachments) prepared.push(await prepareAttachment(attachment, place))
  return {
    imageParts: prepared.flatMap(({ imagePart }) => imagePart ?? []),
    ledgerNotes: prepared.flatMap(({ note }) => note ?? []),
    ledgerAttachments: prepared.flatMap(({ reference }) => reference ?? []),
  }
}
