// The page's road into the attachment library, to the clipboard's image and to the system's viewers.
import type { PinResult, StagedAttachment } from '../../services/files/attachments.ts'
import { type IpcReply, request, shaped } from '../channel.ts'

export interface SessionPaths {
  paths: string[]
  /** Decides on which machine's library is meant. */
  sessionId: string
}

export interface EncodedFile {
  name: string
  base64: string
  mime: string
}

const sessionPaths = (paths: string[], { sessionId = '' }: { sessionId?: string } = {}) => ({ paths, sessionId })

export const ATTACHMENT_CHANNELS = {
  stageFiles: shaped(request<SessionPaths, StagedAttachment[]>()('files:stage'), sessionPaths),
  stageBase64: request<Partial<EncodedFile> & { sessionId?: string }, StagedAttachment | null>()('files:stage-base64'),
  pinDeliverableMedia: shaped(request<SessionPaths, PinResult>()('files:pin-deliverable'), sessionPaths),
  readClipboardImage: request<void, EncodedFile | null>()('clipboard:read-image'),
  openLocalPath: shaped(
    request<{ filePath: string }, IpcReply<{ path: string }>>()('media:open-path'),
    (filePath: string) => ({ filePath }),
  ),
  /** A folder of what taking a turn back has moved. */
  openSetAside: shaped(request<{ folder: string }, IpcReply>()('undo:open-aside'), (folder: string) => ({ folder })),
}
