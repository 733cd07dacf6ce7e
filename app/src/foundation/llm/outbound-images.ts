// Which images may leave for a model: one bad image makes the endpoint refuse the whole request, and history repeats it.
import { isRecord, trimmedString } from '../base/unknown-value.ts'

const VISION_IMAGE_MIME: readonly string[] = Object.freeze(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

const UNSUPPORTED_IMAGE_EXT_RE = /\.(?:bmp|svg|heic|heif|tiff?|ico|avif|jxl)(?:$|[?#])/i

export type ChatPart = Record<string, unknown>

/** Stands in place of an unusable image; a request may not keep an empty part there. */
export const UNSUPPORTED_IMAGE_PLACEHOLDER: Readonly<ChatPart> = Object.freeze({
  type: 'text',
  text: '（图片格式不受模型接口支持，已省略；仅支持 png/jpeg/gif/webp）',
})

/** The accepted form of a declared type, or ''. */
export function normalizeVisionImageMime(mime: unknown): string {
  const type = trimmedString(mime).toLowerCase()
  const normal = type === 'image/jpg' ? 'image/jpeg' : type
  return VISION_IMAGE_MIME.includes(normal) ? normal : ''
}

/** The accepted type that the first bytes show, or ''; 16 bytes are enough. */
export function sniffImageMimeFromBytes(bytes: Uint8Array | null | undefined): string {
  if (!bytes || bytes.length < 3) return ''
  const text = String.fromCharCode(...bytes.subarray(0, 12))
  if (bytes.length >= 8 && text.startsWith('\x89PNG')) return 'image/png'
  if (text.startsWith('\xff\xd8\xff')) return 'image/jpeg'
  if (/^GIF8[79]a/.test(text)) return 'image/gif'
  if (bytes.length >= 12 && text.startsWith('RIFF') && text.endsWith('WEBP')) return 'image/webp'
  return ''
}

const HEAD_BYTES = 16
// Whole groups of four characters, which every decoder takes.
const HEAD_CHARS = Math.floor(Math.ceil((4 * HEAD_BYTES) / 3) / 4) * 4

function decodeBase64Head(base64: string): Uint8Array | null {
  // Only text full of white space needs more than its beginning.
  let head = base64.slice(0, 4 * HEAD_CHARS).replace(/\s+/g, '')
  if (head.length < HEAD_CHARS) head = base64.replace(/\s+/g, '')
  try {
    return Uint8Array.from(atob(head.slice(0, HEAD_CHARS)), (char) => char.charCodeAt(0))
  } catch {
    return null // not base64, so no image
  }
}

export function sniffVisionImageMime(base64: unknown): string {
  return typeof base64 === 'string' ? sniffImageMimeFromBytes(decodeBase64Head(base64)) : ''
}

/** The payload of a data URL; its declared type counts for nothing. */
function dataUrlPayload(url: string): string {
  const comma = url.indexOf(',')
  return comma < 0 ? '' : url.slice(comma + 1)
}

/** An address that is safe to send, with the type that the bytes show, or '' when the image must stay behind. */
export function sanitizeImageUrlForApi(address: unknown): string {
  const url = trimmedString(address)
  if (/^https?:/i.test(url)) return UNSUPPORTED_IMAGE_EXT_RE.test(url) ? '' : url
  const payload = /^data:/i.test(url) ? dataUrlPayload(url) : url
  const mime = sniffVisionImageMime(payload)
  if (!mime) return ''
  const prefix = `data:${mime};base64,`
  const clean = payload.replace(/\s+/g, '')
  // A good address is returned as it is, so that a long history is not copied at every request.
  return url.startsWith(prefix) && url.length === prefix.length + clean.length ? url : prefix + clean
}

export function isChatImagePart(part: unknown): part is ChatPart {
  return isRecord(part) && (part.type === 'image_url' || part.type === 'input_image' || part.type === 'image')
}

function sourceAddress(source: unknown): string {
  if (!isRecord(source)) return ''
  if (source.type === 'url') return typeof source.url === 'string' ? source.url : ''
  const data = source.type === 'base64' && typeof source.data === 'string' ? source.data.replace(/\s+/g, '') : ''
  const mime = trimmedString(source.media_type)
  return data && `data:${mime || 'application/octet-stream'};base64,${data}`
}

export function imagePartUrl(part: ChatPart): string {
  const { image_url: image, url, source } = part
  if (typeof image === 'string') return image
  if (isRecord(image) && typeof image.url === 'string') return image.url
  return typeof url === 'string' ? url : sourceAddress(source)
}

/** The part with another address in the field that held the old one. */
function withImageUrl(part: ChatPart, url: string): ChatPart {
  const { image_url: image } = part
  if (typeof image === 'string') return { ...part, image_url: url }
  if (isRecord(image) && typeof image.url === 'string') return { ...part, image_url: { ...image, url } }
  return { ...part, url }
}

export type ImageDecision = (
  part: ChatPart,
  place: { messageIndex: number; url: string },
) => Readonly<ChatPart> | null | undefined

/** Replaces image parts of a request body in place; true when any was. No answer, or the same part, keeps it. */
export function mapChatImages(body: unknown, decide: ImageDecision): boolean {
  if (!isRecord(body) || !Array.isArray(body.messages)) return false
  let changed = false
  for (const [messageIndex, message] of body.messages.entries()) {
    if (!isRecord(message) || !Array.isArray(message.content)) continue
    const parts: unknown[] = message.content
    let next: unknown[] | undefined
    for (const [i, part] of parts.entries()) {
      if (!isChatImagePart(part)) continue
      const answer = decide(part, { messageIndex, url: imagePartUrl(part) })
      if (!answer || answer === part) continue
      next ??= [...parts]
      next[i] = answer
    }
    if (next) {
      message.content = next
      changed = true
    }
  }
  return changed
}

/** The last gate of every model request: wrong types are corrected, unusable images become a short text. */
export function sanitizeChatBodyImagesForApi(body: unknown): boolean {
  return mapChatImages(body, (part, { url }) => {
    const safe = sanitizeImageUrlForApi(url)
    if (!safe) return { ...UNSUPPORTED_IMAGE_PLACEHOLDER }
    return part.type === 'image' || safe === url ? null : withImageUrl(part, safe)
  })
}

export const imageDataUrl = (mime: string, base64: string) => `data:${mime};base64,${base64}`
