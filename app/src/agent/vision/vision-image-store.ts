// Read-only copies of the pictures that tools produce, named by their content, and what the model is told about a picture.

import { createHash } from 'node:crypto'
import { existsSync, globSync, lstatSync, mkdirSync, rmdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import {
  isVirtualWorkspacePath,
  keepOutOfGit,
  pathWithoutLinks,
  workspaceRelativeSpillPath,
} from '../../foundation/home/host-sidecar.ts'
import { normalizeVisionImageMime } from '../../foundation/llm/outbound-images.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import { resolveSpillRoot } from '../tool-results/tool-output-spill.ts'
import { DEFAULT_IMAGE_MIME, type VisionShot } from './vision-buffer.ts'
import { visionTokensForSize } from './vision-tokens.ts'

const VISION_IMAGE_DIR = 'vision'
const EXTENSIONS: Partial<Record<string, string>> = { 'image/jpeg': '.jpg', 'image/webp': '.webp', 'image/gif': '.gif' }
const KB = 1024
const MB = KB * KB

/** With which the model can look at a picture again. */
export interface VisionHandle {
  /** Of a copy; a file that the tool saved itself has none. */
  id?: string
  path: string
  /** As the model sees it, which may be smaller than the copy. */
  width: number
  height: number
  mime: string
  bytes: number
  tokens: number
}

export interface VisionStoreOptions {
  workspacePath?: string
  userDataPath?: string
  limits?: Partial<AgentLimits>
}

export type PictureFacts = Pick<VisionShot, 'mime' | 'width' | 'height'>

export function visionHandleOf(
  path: string,
  bytes: number,
  { mime = DEFAULT_IMAGE_MIME, width = 0, height = 0 }: PictureFacts,
): VisionHandle {
  return { path, width, height, mime, bytes, tokens: visionTokensForSize(width, height) }
}

/** Null when it is no picture that a model takes, or can't be written. */
export function storeVisionImage(
  shot: PictureFacts & { base64: string },
  options: VisionStoreOptions,
): VisionHandle | null {
  const { workspacePath, userDataPath, limits } = options
  const mime = normalizeVisionImageMime(shot.mime || DEFAULT_IMAGE_MIME)
  const bytes = Buffer.from(shot.base64, 'base64')
  if (!mime || !bytes.length) return null
  const hex = createHash('sha256').update(bytes).digest('hex')
  const shard = `${VISION_IMAGE_DIR}/${hex.slice(0, 2)}`
  const name = hex + (EXTENSIONS[mime] ?? '.png')
  const root = resolveSpillRoot(workspacePath, userDataPath)
  // A project may bring this folder along as a link, and old copies are deleted there.
  const file = pathWithoutLinks(root, `${shard}/${name}`)
  if (!file) return null
  if (!existsSync(file)) {
    keepOutOfGit(root)
    try {
      mkdirSync(dirname(file), { recursive: true })
      atomicWriteFileSync(file, bytes)
    } catch {
      return null
    }
    pruneVisionImages(
      join(root, VISION_IMAGE_DIR),
      limits?.visionImageKeepFiles || AGENT_LIMITS_DEFAULTS.visionImageKeepFiles,
    )
  }
  const path = isVirtualWorkspacePath(workspacePath) ? workspaceRelativeSpillPath(shard, name) : file
  return { id: `sha256:${hex}`, ...visionHandleOf(path, bytes.length, { ...shot, mime }) }
}

/** Keeps the newest copies, whichever session made them. */
function pruneVisionImages(root: string, keep: number): void {
  if (keep < 1) return
  const copies = globSync('*/*', { cwd: root }).flatMap((name) => {
    const file = pathWithoutLinks(root, name)
    if (!file) return []
    const status = lstatSync(file, { throwIfNoEntry: false })
    return status?.isFile() ? [{ file, at: status.mtimeMs }] : []
  })
  for (const { file } of copies.sort((a, b) => b.at - a.at).slice(keep)) {
    try {
      rmSync(file)
      rmdirSync(dirname(file))
    } catch {
      // the shard holds other copies, or the next pass tries again
    }
  }
}

// ---- Texts for the model ---------------------------------------------------------------------------------------------

export const sizeText = ({ width, height }: PictureFacts) => (width && height ? `${width}×${height}` : '')

function byteSizeText(bytes: number): string {
  if (!bytes) return '大小未知'
  return bytes >= MB ? `${(bytes / MB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / KB))} KB`
}

export function visionHandleText(handle: VisionHandle, hint = ''): string {
  const { id, mime, bytes, tokens, path } = handle
  const facts = [mime, byteSizeText(bytes), tokens && `视觉约 ${tokens} token`].filter(Boolean).join('，')
  return `图片${id ? ` ${id}` : ''}，预览 ${sizeText(handle) || '尺寸未知'}（${facts}）；只读副本：${path}。${hint}`
}

export const visionUnseenText = (reason: string) =>
  `这张图没有进入视觉通道（${reason}），所以你看不到画面，也不要假设自己已经看过。`

export function visionOmitText(reason: string, handle?: VisionHandle | null): string {
  const unseen = visionUnseenText(reason)
  if (!handle) return `${unseen}这张图也没有留下可读副本。`
  const copy = [handle.path, sizeText(handle)].filter(Boolean).join('，')
  return `${unseen}只读副本仍在：${copy}；要看就 fs_read_file 它，或用 host_exec 裁剪放大。`
}

export function visionCameraText(photo: VisionShot): string {
  const subject = photo.source === 'desktopCamera' ? '本机摄像头' : '手机摄像头'
  const size = sizeText(photo)
  return `这张${subject}照片${size && `（${size}）`}会作为图片输入附在下一轮，请直接据此回答。现实画面不落盘、也没有可读副本：需要更清楚或换个角度，就再拍一张（或请用户调整机位），不要凭记忆补细节。`
}
