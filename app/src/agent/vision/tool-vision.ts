// Takes the pictures out of tool results and queues them for the model's next request. The result says in words whether the
// picture will really arrive, and where a copy lies.
import { fieldsOf, isRecord, textOf, trimmed, trimmedString } from '../../foundation/base/unknown-value.ts'
import { sniffVisionImageMime } from '../../foundation/llm/outbound-images.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../foundation/settings/read-limits.ts'
import { isLocalPathRef } from '../../foundation/workspace/host-local.ts'
import { encodeWithinBudget, pictureForModel } from '../../services/files/image-codec.ts'
import { decodeWithSharp } from '../../services/files/sharp-codec.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { type ToolCallContext, workspaceOf } from '../tool-calls/tool-call.ts'
import {
  extractShot,
  isCameraShot,
  recordVisionImage,
  resolveVisionLimits,
  type VisionLimits,
  type VisionShot,
} from './vision-buffer.ts'
import {
  sizeText,
  storeVisionImage,
  type VisionHandle,
  type VisionStoreOptions,
  visionCameraText,
  visionHandleOf,
  visionHandleText,
  visionOmitText,
  visionUnseenText,
} from './vision-image-store.ts'

const VISION_OFF = '当前模型未开启视觉输入'
const NOT_TWICE = '不要重复截同一屏。'
const HANDLES_NAMED = 2
const SNIFFED_BYTES = 512
/** Else the first of many photos, which a later request no longer carries, would be named by guess. */
const SEEN_ONCE = '它只附这一次，之后要用的先写下。'

/** Where the pictures of one tool call go. */
export interface CallVision {
  runId: string
  limits: VisionLimits
  store: VisionStoreOptions
}

function visionStoreOf(ctx: ToolCallContext) {
  const { userDataPath, contextTierId } = ctx
  return { workspacePath: workspaceOf(ctx), userDataPath, limits: getAgentLimits(userDataPath, contextTierId) }
}

/** Null when the model takes no pictures, or the call belongs to no run. */
export function callVisionOf(ctx: ToolCallContext): CallVision | null {
  const { runId } = ctx
  if (ctx.browserVision !== true || !runId) return null
  const store = visionStoreOf(ctx)
  return { runId, limits: resolveVisionLimits(store.limits), store }
}

// ---- A picture that the model reads ----------------------------------------------------------------------------------

/** As text they are noise. */
const PICTURE_NAME = /\.(?:png|jpe?g|gif|webp|bmp|hei[cf]|tiff?|ico|avif)$/i

/** A read from an offset goes on with a file in pieces: nobody wants to look at that. */
export const isVisionImageReadRequest = (name: string, { encoding, filePath, offset }: ToolArgs) =>
  name === 'fs_read_file' &&
  (textOf(encoding).toLowerCase() === 'base64' || PICTURE_NAME.test(trimmed(filePath))) &&
  !(Number(offset) > 0)

/** Its bytes say so. Those that no model takes go by their name too. */
function isPicture(data: unknown, path: string) {
  return (
    sniffVisionImageMime(data) !== '' || (PICTURE_NAME.test(path) && Buffer.from(textOf(data), 'base64').includes(0))
  )
}

export async function invokeVisionImageRead(
  args: ToolArgs,
  { runId, limits }: CallVision,
  read: (args: ToolArgs) => Promise<unknown>,
): Promise<unknown> {
  if (!limits.maxBase64Chars) return read(args)
  const result = await read({ ...args, encoding: 'base64', offset: 0, maxBytes: ABSOLUTE_READ_MAX_BYTES })
  const { data, truncated, ...facts } = fieldsOf(result)
  if (facts.error || facts.ok === false) return result
  // Without its marker a session on an SSH host would look for the file there.
  const path = trimmed(isLocalPathRef(args.filePath) ? args.filePath : facts.path || args.filePath)
  if (!isPicture(data, path)) return read(args)

  const refusal = (errorCode: string, error: string) => ({ ok: false, errorCode, retryable: false, error, path })
  const picture = truncated ? null : await pictureForModel(textOf(data), limits.maxBase64Chars, decodeWithSharp)
  if (!picture && !truncated && !sniffVisionImageMime(data))
    return refusal('IMAGE_UNSUPPORTED', '看不了这种格式的图片（HEIC 等），请用户把它另存为 JPG。')
  if (!picture) {
    const megabytes = Math.round(limits.maxBase64Chars / 1024 ** 2)
    return refusal(
      'IMAGE_TOO_LARGE',
      `图片超过单张视觉输入上限（约 ${megabytes}MB base64），未注入。请改用文字描述，或让用户重新发送更小的图片。`,
    )
  }
  const { mime, base64, pages = 1 } = picture
  if (!recordVisionImage(runId, { source: 'attachment', mime, base64, path }, limits))
    return refusal(
      'VISION_BUDGET_EXCEEDED',
      `本轮补看额度已用完（每轮最多 ${limits.maxPerSource.attachment} 张）；请基于已见内容作答，下一轮可再补看。`,
    )
  const firstPage = pages > 1 ? `它有 ${pages} 页，只附了第 1 页，其余的请用户另存为 PDF。` : ''
  return {
    ...facts,
    ok: true,
    visionInjected: true,
    mime,
    imagePaths: [path],
    base64Omitted: true,
    base64Length: base64.length,
    note: `图片已作为视觉输入附在下一轮消息中，请直接据此作答，无需重复读取。${firstPage}${SEEN_ONCE}`,
  }
}

/** A model without vision would guess what the bytes show. */
export async function invokeUnseenImageRead(
  args: ToolArgs,
  read: (args: ToolArgs) => Promise<unknown>,
): Promise<unknown> {
  const { data, path, size } = fieldsOf(await read({ ...args, encoding: 'base64', maxBytes: SNIFFED_BYTES }))
  if (!isPicture(data, trimmed(args.filePath))) return read(args)
  return { note: `你看不到这张图（${VISION_OFF}），不要描述它：请用户换用多模态模型。`, path, size }
}

// ---- Screenshots and photos ------------------------------------------------------------------------------------------

/** Null when the shot is within the limits as it is, or can't be brought there. */
async function fitVisionShotToBudget(shot: VisionShot, limits: VisionLimits): Promise<VisionShot | null> {
  const edge = Math.max(shot.width ?? 0, shot.height ?? 0)
  const edgeFits = !limits.maxEdge || (edge > 0 && edge <= limits.maxEdge)
  if (edgeFits && (!limits.maxBase64Chars || shot.base64.length <= limits.maxBase64Chars)) return null
  try {
    const image = await decodeWithSharp(Buffer.from(shot.base64, 'base64'))
    const encoded = image && (await encodeWithinBudget(image, limits))
    return encoded && !encoded.overBudget ? { ...shot, ...encoded } : null
  } catch {
    return null // the buffer judges it as it is
  }
}

function visionDropReason({ base64: { length } }: VisionShot, { maxBase64Chars: cap }: VisionLimits): string {
  return cap > 0 && length > cap
    ? `编码后 base64 ${length} 字符，超过单张上限 ${cap}`
    : '本轮同来源截图张数已满，或图片格式不被上游支持'
}

function queuedScreenshotText(native: VisionShot, fitted: VisionShot | null, handle: VisionHandle | null): string {
  if (!handle) return `截图已进入视觉通道，会作为图片输入附在下一轮；${NOT_TWICE}`
  const shrunk =
    fitted && sizeText(native)
      ? `${sizeText(native)} 的图已缩到 ${sizeText(fitted)} 注入，小字细节请读只读副本或用 host_exec 裁剪。`
      : ''
  return visionHandleText(handle, `这张图会作为图片输入附在下一轮；${NOT_TWICE}${shrunk}`)
}

/** The result with its note about the picture. The pixels are taken out by a later step. */
export async function absorbScreenshot(result: unknown, tool: string, vision: CallVision | null): Promise<unknown> {
  const shot = extractShot(tool, result)
  if (!shot || !isRecord(result)) return result
  // A wait that ran out, or a host that can't be driven, says so here.
  const ownNote = shot.source === 'computer' && result.note ? `${textOf(result.note)} ` : ''
  if (!vision) {
    if (shot.source === 'browser') return result // the page's text says the rest
    const advice = '请让用户在模型设置里选择多模态模型后重试，或改用文本途径（host_exec / browser_snapshot）获取信息。'
    return { ...result, note: ownNote + visionOmitText(VISION_OFF) + advice }
  }
  const { runId, limits, store } = vision
  const queue = (image: VisionShot) => recordVisionImage(runId, image, limits, { evictOldest: true })
  // Photos of the real world are never written to disk.
  if (isCameraShot(shot))
    return { ...result, note: queue(shot) ? visionCameraText(shot) : visionOmitText(visionDropReason(shot, limits)) }

  // The copy keeps every pixel, so that small text can be cropped out of it.
  const fitted = await fitVisionShotToBudget(shot, limits)
  const copy = { ...shot, width: (fitted ?? shot).width, height: (fitted ?? shot).height }
  const savedPath = trimmedString(result.path) || trimmedString(result.savePath)
  const handle = savedPath ? visionHandleOf(savedPath, Number(result.bytes) || 0, copy) : storeVisionImage(copy, store)
  const note = queue(fitted ?? shot)
    ? queuedScreenshotText(shot, fitted, handle)
    : visionOmitText(visionDropReason(shot, limits), handle)
  return {
    ...result,
    ...(handle?.id && { visionImage: handle.id, imagePaths: [handle.path] }),
    ...(handle?.tokens && { visionTokens: handle.tokens }),
    note: ownNote + note,
  }
}

// ---- Pictures of MCP servers -----------------------------------------------------------------------------------------

function mcpImagesText(queued: number, handles: VisionHandle[], visionEnabled: boolean): string {
  const named = handles.slice(0, HANDLES_NAMED).map((handle) => visionHandleText(handle))
  const more = handles.length > HANDLES_NAMED ? `（另有 ${handles.length - HANDLES_NAMED} 张副本同目录）` : ''
  const copies = named.join('') + more
  if (queued) return `图片已作为视觉输入附在下一轮（${queued} 张），请直接据此判断，无需重复调用。${copies}`
  const reason = visionEnabled ? '超出单张体积或每轮张数上限' : VISION_OFF
  if (copies) return `${visionUnseenText(reason)}对话里会给用户显示；要保存就复制副本。${copies}`
  const advice = visionEnabled
    ? '需要看图请降低分辨率后重取，或分批调用。'
    : '请改用工具返回的文字/数值字段判断，或让用户看图确认。'
  return visionOmitText(reason) + advice
}

/** Each is kept, also one that the model can't see: it may be what the user has asked and paid for, or a code to scan. */
export function absorbMcpVision(
  result: unknown,
  tool: string,
  vision: CallVision | null,
  ctx: ToolCallContext,
): unknown {
  const { visionImages, ...rest } = fieldsOf(result)
  if (!Array.isArray(visionImages)) return result
  const shots = visionImages
    .map(fieldsOf)
    .map(({ mime, base64 }): VisionShot => ({ source: 'mcp', tool, mime: textOf(mime), base64: textOf(base64) }))
  const accepted = shots.filter(
    (shot) => vision && recordVisionImage(vision.runId, shot, vision.limits, { evictOldest: true }),
  )
  const store = vision?.store ?? visionStoreOf(ctx)
  const handles = shots.flatMap((shot) => storeVisionImage(shot, store) ?? [])
  // Beyond the quota the later ones have pushed out the earlier: the model must not be told that it sees them all.
  const queued = Math.min(accepted.length, vision?.limits.maxPerSource.mcp ?? 0)
  return {
    ...rest,
    visionInjected: queued > 0,
    visionImagesProvided: shots.length,
    visionImagesDropped: shots.length - queued,
    ...(handles.length > 0 && { imagePaths: handles.map(({ path }) => path) }),
    note: [rest.note, mcpImagesText(queued, handles, vision !== null)].filter(Boolean).join(' '),
  }
}
