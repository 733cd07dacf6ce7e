// Decodes pictures and encodes them at another size.
import { encodeResized } from './sharp-encode.ts'

const JPEG_QUALITY = 82
const MIN_SHOT_EDGE = 320
const SHRINK_FACTOR = 0.7
const ATTEMPTS = 4

export interface DecodedImage {
  width: number
  height: number
  /** With a quality a JPEG, without one a PNG. */
  encode(width: number, height: number, jpegQuality?: number): Promise<Uint8Array>
}
export type ImageDecoder = (bytes: Uint8Array) => Promise<DecodedImage | null>

export async function decodeWithSharp(bytes: Uint8Array): Promise<DecodedImage | null> {
  const { default: sharp } = await import('sharp') // loads a native library: only when an image must shrink
  // Photos carry their rotation in metadata that the new file will not have.
  const { width, height } = (await sharp(bytes).metadata()).autoOrient
  if (!width || !height) return null
  return {
    width,
    height,
    encode: (...how) => encodeResized(sharp(bytes).autoOrient(), ...how),
  }
}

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
export async function encodeWithinBudget(image: DecodedImage, budget: VisionBudget): Promise<BudgetedImage> {
  const nativeEdge = Math.max(image.width, image.height)
  let edge = Math.min(nativeEdge, budget.maxEdge || nativeEdge)
  const fits = ({ base64 }: BudgetedImage) => !budget.maxBase64Chars || base64.length <= budget.maxBase64Chars

  async function encode(mime: BudgetedImage['mime']): Promise<BudgetedImage> {
    const scaled = (length: number) => Math.max(1, Math.round((length * edge) / nativeEdge))
    const [width, height] = [scaled(image.width), scaled(image.height)]
    const bytes = await image.encode(width, height, mime === 'image/jpeg' ? JPEG_QUALITY : undefined)
    return { mime, base64: Buffer.from(bytes).toString('base64'), width, height }
  }

  for (let attempt = 1; ; attempt++) {
    const png = await encode('image/png')
    if (fits(png)) return png
    const jpeg = await encode('image/jpeg')
    if (fits(jpeg)) return jpeg
    const next = Math.max(MIN_SHOT_EDGE, Math.round(edge * SHRINK_FACTOR))
    if (attempt === ATTEMPTS || next >= edge) return { ...jpeg, overBudget: true }
    edge = next
  }
}
