// Copies what the user attaches and what an answer shows into the attachment library, and opens media outside.
import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type { Handlers } from '../../bridge/channel.ts'
import type { ATTACHMENT_CHANNELS, EncodedFile } from '../../bridge/channels/attachments.ts'
import { fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { resolveAttachmentScope } from '../../gateway/attachment-scope.ts'
import { openPath } from '../../services/commands/open-url.ts'
import { scheduleAttachmentPrune } from '../../services/files/attachment-prune.ts'
import {
  type AttachmentScope,
  type PinResult,
  pinDeliverableFiles,
  resolveAttachmentsDir,
  stageAttachment,
  stageAttachmentFiles,
} from '../../services/files/attachments.ts'
import { isAsideFolder } from '../../services/undo/undo-store.ts'
import type { MainServices } from '../main-services.ts'

const RESOLVE_TIMEOUT_MS = 8000
const PNG = 'image/png'

export function createAttachmentHandlers({ gateway, userData, getMainWindow }: MainServices) {
  async function resolveStageScope(sessionId: string | undefined): Promise<AttachmentScope> {
    return { ...(await resolveAttachmentScope(gateway, sessionId)), userDataPath: userData }
  }

  function scheduleAttachmentRetention(scope: AttachmentScope) {
    void scheduleAttachmentPrune(resolveAttachmentsDir(scope), getAgentLimits(userData, 'default'))
  }

  /** The gateway says which file a path means, and whether it may be read. */
  async function openMedia(filePath: string): Promise<string> {
    if (!filePath) throw new Error('路径为空')
    const firstByte = { filePath, encoding: 'base64', maxBytes: 1 }
    const file = await gateway.invokeRpc('artifact.read_file', firstByte, { timeoutMs: RESOLVE_TIMEOUT_MS })
    const { path } = file
    if (!path) throw new Error('无法解析文件路径')
    // The same path may name another file on this machine, which nobody has allowed to be opened.
    const isRemote = 'remote' in file && file.remote
    if (isRemote || !existsSync(path)) throw new Error('本机找不到该文件（远端工作区的文件请先下载到本地）')
    await openPath(path)
    return path
  }

  /** The paths are the model's, and the library may be read by every session: no copy of what this one may not read. */
  async function resolvePinSources(paths: string[], sessionId: string | undefined) {
    const sources = new Map<string, string>()
    const refused: PinResult['missing'] = []
    for (const filePath of paths) {
      try {
        const firstByte = { filePath, encoding: 'base64', maxBytes: 1, sessionId }
        const file = await gateway.invokeRpc('fs.read_file', firstByte, { timeoutMs: RESOLVE_TIMEOUT_MS })
        sources.set(filePath, file.path)
      } catch (error) {
        const errorCode = textOf(fieldsOf(error).code) || 'PIN_FAILED'
        // The library may still have the copy of a file that is gone.
        if (errorCode === 'FILE_NOT_FOUND' && isAbsolute(filePath)) sources.set(filePath, filePath)
        else refused.push({ path: filePath, errorCode })
      }
    }
    return { sources, refused }
  }

  return {
    async 'files:stage'(_page, { paths, sessionId }) {
      if (!paths.length) return []
      const scope = await resolveStageScope(sessionId)
      const staged = await stageAttachmentFiles(scope, paths)
      scheduleAttachmentRetention(scope)
      return staged
    },

    async 'files:stage-base64'(_page, { name, base64, mime, sessionId }) {
      if (!name || !base64) return null
      const scope = await resolveStageScope(sessionId)
      const file = {
        buffer: Buffer.from(base64, 'base64'),
        originalName: name,
        mime: mime || 'application/octet-stream',
      }
      const staged = await stageAttachment({ ...scope, ...file })
      scheduleAttachmentRetention(scope)
      return staged
    },

    async 'files:pin-deliverable'(_page, { paths, sessionId }) {
      if (!paths.length) return { ok: true, map: {}, missing: [] }
      const scope = await resolveStageScope(sessionId)
      const { sources, refused } = await resolvePinSources(paths, sessionId)
      const { map, missing } = await pinDeliverableFiles(scope, [...sources.values()], { sessionId })
      const copies = [...sources].flatMap(([written, file]) => (map[file] ? [[written, map[file]]] : []))
      if (copies.length) scheduleAttachmentRetention(scope)
      return { ok: true, map: Object.fromEntries(copies), missing: [...refused, ...missing] }
    },

    async 'media:open-path'(_page, { filePath }) {
      try {
        return { ok: true, path: await openMedia(filePath.trim()) }
      } catch (error) {
        return { ok: false, error: messageOf(error) || '打开失败' }
      }
    },

    async 'undo:open-aside'(_page, { folder }) {
      if (!isAsideFolder(userData, folder)) return { ok: false, error: '打开失败' }
      return openPath(folder).then(
        () => ({ ok: true as const }),
        (error) => ({ ok: false as const, error: messageOf(error) }),
      )
    },

    async 'clipboard:read-image'() {
      try {
        return await firstImageOf((await getMainWindow()?.readClipboard()) ?? [])
      } catch {
        return null // a clipboard that can't be read holds no image for us
      }
    },
  } satisfies Handlers<typeof ATTACHMENT_CHANNELS>
}

async function firstImageOf(items: Record<string, Uint8Array>[]): Promise<EncodedFile | null> {
  for (const item of items) {
    const [type, bytes] = Object.entries(item).find(([type]) => /^image\//i.test(type)) ?? []
    if (!type || !bytes?.length) continue
    const png = type === PNG ? bytes : await asPng(bytes)
    const mime = png ? PNG : type
    const extension = mime.slice('image/'.length).replace(/[^a-z\d]/gi, '') || 'png'
    return { base64: Buffer.from(png ?? bytes).toString('base64'), mime, name: `paste-${Date.now()}.${extension}` }
  }
  return null
}

async function asPng(bytes: Uint8Array): Promise<Uint8Array | null> {
  try {
    const { default: sharp } = await import('sharp')
    return await sharp(bytes).png().toBuffer()
  } catch {
    return null // the image stays as it came
  }
}
