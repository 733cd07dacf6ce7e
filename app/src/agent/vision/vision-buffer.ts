// The pictures that a run's model must really see. They wait here, in memory, for the run's next request; the quotas
// count what is waiting, so each request starts a fresh count.

import { fieldsOf, isRecord, trimmedString } from '../../foundation/base/unknown-value.ts'
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { imageDataUrl, normalizeVisionImageMime } from '../../foundation/llm/outbound-images.ts'
import { AGENT_LIMITS_DEFAULTS, type AgentLimits } from '../../foundation/settings/agent-limits-schema.ts'
import type { ToolName } from '../catalog/tool-catalog.ts'

export type VisionSource = 'browser' | 'attachment' | 'mcp' | 'computer' | 'camera' | 'desktopCamera'

export interface VisionShot {
  source: VisionSource
  tool?: string
  /** PNG when none is declared. */
  mime?: string
  base64: string
  /** Of a picture that has a file. */
  path?: string
  width?: number
  height?: number
}

export interface VisionLimits {
  maxPerSource: Record<VisionSource, number>
  maxBase64Chars: number
  maxEdge: number
}

export const DEFAULT_IMAGE_MIME = 'image/png'

const SHOT_SOURCES: ReadonlyMap<string, VisionSource> = new Map<ToolName, VisionSource>([
  ['browser_screenshot', 'browser'],
  ['browser_observe', 'browser'],
  ['computer', 'computer'],
  ['camera_look', 'camera'],
  ['desktop_camera_look', 'desktopCamera'],
])

const pending = new Map<string, VisionShot[]>()

export const isCameraShot = ({ source }: VisionShot) => source === 'camera' || source === 'desktopCamera'

/** A quota of 0 switches its source off. */
export function resolveVisionLimits(limits: Partial<AgentLimits> = {}): VisionLimits {
  function whole(key: keyof AgentLimits & `${'vision' | 'camera' | 'desktopCamera'}${string}`) {
    const value = Number(limits[key] ?? Number.NaN)
    return Number.isFinite(value) && value >= 0 ? Math.floor(value) : AGENT_LIMITS_DEFAULTS[key]
  }
  const shots = whole('visionShotsPerRound')
  return {
    maxPerSource: {
      browser: shots,
      attachment: whole('visionReattachPerRound'),
      mcp: shots,
      computer: shots,
      camera: whole('cameraShotsPerRound'),
      desktopCamera: whole('desktopCameraShotsPerRound'),
    },
    maxBase64Chars: whole('visionMaxBase64Chars'),
    maxEdge: whole('visionShotMaxEdge'),
  }
}

/** The picture in the result of a tool that takes screenshots or photos. */
export function extractShot(tool: string, result: unknown): VisionShot | null {
  const source = SHOT_SOURCES.get(tool)
  if (!source || !isRecord(result) || result.ok === false) return null
  const { base64, mime, width, height } = tool === 'browser_observe' ? fieldsOf(result.screenshot) : result
  if (typeof base64 !== 'string' || !base64) return null
  const shot = { source, tool, base64, width: Math.floor(Number(width)) || 0, height: Math.floor(Number(height)) || 0 }
  return { ...shot, mime: trimmedString(mime) || (isCameraShot(shot) ? 'image/jpeg' : DEFAULT_IMAGE_MIME) }
}

/**
 * Whether the picture is waiting afterwards. What the model asked for is refused when the quota is full, so that it can be
 * told; of what tools take by themselves the newest wins (`evictOldest`).
 */
export function recordVisionImage(
  runId: string,
  shot: VisionShot,
  limits: VisionLimits,
  { evictOldest = false } = {},
): boolean {
  const quota = limits.maxPerSource[shot.source]
  const mime = normalizeVisionImageMime(shot.mime?.trim() || DEFAULT_IMAGE_MIME)
  if (!shot.base64 || shot.base64.length > limits.maxBase64Chars || !quota || !mime) return false
  const waiting = pending.get(runId) ?? []
  const ofSource = waiting.filter(({ source }) => source === shot.source)
  if (shot.path && ofSource.some(({ path }) => path === shot.path)) return true
  const isFull = ofSource.length >= quota
  if (isFull && !evictOldest) return false
  const evicted = isFull ? ofSource[0] : null
  pending.set(runId, [...waiting.filter((other) => other !== evicted), { ...shot, mime }])
  return true
}

/** Oldest first. */
export function takePendingVisionImages(runId: string): VisionShot[] {
  const waiting = pending.get(runId) ?? []
  pending.delete(runId)
  return waiting
}

export function clearPendingVisionImages(runId: string): void {
  pending.delete(runId)
}

// ---- The message that carries them -----------------------------------------------------------------------------------

function listed(opening: string, names: Iterable<string | undefined>) {
  const given = [...names].filter(Boolean)
  return given.length ? opening + given.join('、') : ''
}
const from = (shots: VisionShot[]) => listed('，来自 ', new Set(shots.map(({ tool }) => tool)))
const paths = (shots: VisionShot[]) =>
  listed(
    '：',
    shots.map(({ path }) => path),
  )

/** In the order of their lines. */
const INTRODUCTIONS: Record<VisionSource, (shots: VisionShot[]) => string> = {
  browser: (shots) =>
    `以下是浏览器当前画面截图（${shots.length} 张${from(shots)}）。请据此做视觉判断；页面结构与可点元素仍以 browser_snapshot 返回的 ref 为准。`,
  attachment: (shots) =>
    `以下是重新读取的历史附件图片（${shots.length} 张${paths(shots)}）。请直接据此作答；同一张图已提供，无需再次读取。`,
  mcp: (shots) =>
    `以下是 MCP 工具返回的画面（${shots.length} 张${from(shots)}）。请据此做视觉判断（构图、光照、比例、模型朝向等）；数值仍以工具返回的结构化字段为准。`,
  computer: (shots) =>
    `以下是电脑屏幕当前画面截图（${shots.length} 张）。请据此决定 computer 工具的下一步动作；coordinate 直接用截图里的像素位置（左上角为原点），最后一张截图就是当前画面。`,
  camera: (shots) =>
    `以下是手机摄像头刚拍的现实画面（${shots.length} 张）。请据此回答「你看到了什么」类问题；看不清就说看不清并再拍一张，不要凭想象补细节。`,
  desktopCamera: (shots) =>
    `以下是这台电脑上接的摄像头刚抓的画面（${shots.length} 张）。请据此回答「你看到了什么」类问题；它是固定机位，看不到的角度就如实说看不到，不要凭想象补细节。`,
}

export function buildVisionMessage(images: VisionShot[]): ChatMessage {
  const lines = Object.entries(INTRODUCTIONS).flatMap(([source, introduce]) => {
    const shots = images.filter((shot) => shot.source === source)
    return shots.length ? [introduce(shots)] : []
  })
  const parts = images.map(({ mime = DEFAULT_IMAGE_MIME, base64 }) => ({
    type: 'image_url',
    image_url: { url: imageDataUrl(mime, base64) },
  }))
  return { role: 'user', content: [{ type: 'text', text: lines.join('\n') }, ...parts] }
}
