// Encodes pictures at the size that a model, or a watcher, has use for. The page does it too, with a decoder of its own.
import { sniffVisionImageMime } from '../../foundation/llm/outbound-images.ts'

const JPEG_QUALITY = 82
const MIN_SHOT_EDGE = 320
const SHRINK_FACTOR = 0.7
const ATTEMPTS = 4
/** A photo of 1 MB shows a model all that it can make out, small print too. Some services refuse 5 MB. */
const PICTURE_BASE64_CHARS = Math.ceil((1024 ** 2 * 4) / 3)
const PICTURE_PIXELS = 4_000_000

export interface DecodedImage {
  width: number
  height: number
  /** Of a scan, which may be a whole letter. */
  pages?: number
  /** With a quality a JPEG, without one a PNG. */
  encode(width: number, height: number, jpegQuality?: number): Promise<Uint8Array>
}
export type ImageDecoder = (bytes: Uint8Array) => Promise<DecodedImage | null>

export interface VisionBudget {
  maxEdge: number
  maxBase64Chars: number
}

export interface BudgetedImage {
  mime: 'image/png' | 'image/jpeg'
  base64: string
  width: number
  height: number
  /** Even the last attempt is too long. */
  overBudget?: true
}

/** Without loss where that fits, else as JPEG, else smaller. A budget of 0 is none. */
export async function encodeWithinBudget(
  image: DecodedImage,
  budget: VisionBudget,
  { isPhoto = false } = {}, // as PNG it would only be larger
): Promise<BudgetedImage> {
  const nativeEdge = Math.max(image.width, image.height)
  let edge = Math.min(nativeEdge, budget.maxEdge || nativeEdge)
  const fits = ({ base64 }: BudgetedImage) => !budget.maxBase64Chars || base64.length <= budget.maxBase64Chars

  async function encode(mime: BudgetedImage['mime']): Promise<BudgetedImage> {
    const scaled = (length: number) => Math.max(1, Math.round((length * edge) / nativeEdge))
    const [width, height] = [scaled(image.width), scaled(image.height)]
    const bytes = await image.encode(width, height, mime === 'image/jpeg' ? JPEG_QUALITY : undefined)
    return { mime, base64: bytes.toBase64(), width, height }
  }

  for (let attempt = 1; ; attempt++) {
    const png = isPhoto ? null : await encode('image/png')
    if (png && fits(png)) return png
    const jpeg = await encode('image/jpeg')
    if (fits(jpeg)) return jpeg
    const next = Math.max(MIN_SHOT_EDGE, Math.round(edge * SHRINK_FACTOR))
    if (attempt === ATTEMPTS || next >= edge) return { ...jpeg, overBudget: true }
    edge = next
  }
}

export interface ModelPicture extends Pick<DecodedImage, 'pages'> {
  mime: string
  base64: string
}

/** A picture of the user's as it goes to a model; null when it is too large or of a kind that can't be decoded. */
export async function pictureForModel(
  base64: string,
  maxBase64Chars: number,
  decode: ImageDecoder,
): Promise<ModelPicture | null> {
  const mime = sniffVisionImageMime(base64)
  const asItIs = mime && base64.length <= maxBase64Chars ? { mime, base64 } : null
  const budget = Math.min(PICTURE_BASE64_CHARS, maxBase64Chars)
  if (asItIs && base64.length <= budget) return asItIs
  try {
    const image = await decode(Uint8Array.fromBase64(base64))
    if (!image) return asItIs
    const { width, height, pages } = image
    // By its area: the screenshot of a long chat would lose its letters if its height counted.
    const scale = Math.min(1, Math.sqrt(PICTURE_PIXELS / (width * height)))
    const maxEdge = Math.round(Math.max(width, height) * scale)
    const isPhoto = mime === 'image/jpeg'
    const { overBudget, ...encoded } = await encodeWithinBudget(image, { maxEdge, maxBase64Chars: budget }, { isPhoto })
    return overBudget ? asItIs : { ...encoded, pages }
  } catch {
    return asItIs
  }
}
