// A picture of the screen as it was grabbed. Comparing it is cheap; only the one that is delivered gets encoded.
import { crc32 } from 'node:zlib'
import type { DecodedImage } from '../files/image-codec.ts'
import { encodeResized } from '../files/sharp-codec.ts'
import type { Rect, Size } from '../shell/shell.ts'

export interface CapturedFrame extends DecodedImage {
  /** The rectangle must lie within the frame. */
  crop(rect: Rect): CapturedFrame
  /** Equal for equal pictures. */
  signature(): number
}

/** A pixel at a time: written backwards, its spare byte comes last, where the next pixel overwrites it. */
function toRgb({ buffer, byteOffset, length }: Uint8Array): Uint8Array {
  const source = new DataView(buffer, byteOffset, length)
  const target = new DataView(new ArrayBuffer((length / 4) * 3 + 1))
  for (let from = 0, to = 0; from < length; from += 4, to += 3) target.setUint32(to, source.getUint32(from, true) << 8)
  return new Uint8Array(target.buffer, 0, target.byteLength - 1)
}

export function frameOf(bgrx: Uint8Array, { width, height }: Size): CapturedFrame {
  let rgb: Uint8Array | undefined
  return {
    width,
    height,
    signature: () => crc32(bgrx),

    crop(rect) {
      if (rect.width === width && rect.height === height) return this
      const rowBytes = rect.width * 4
      const cropped = new Uint8Array(rowBytes * rect.height)
      for (let row = 0; row < rect.height; row++) {
        const start = ((rect.y + row) * width + rect.x) * 4
        cropped.set(bgrx.subarray(start, start + rowBytes), row * rowBytes)
      }
      return frameOf(cropped, rect)
    },

    async encode(toWidth, toHeight, jpegQuality) {
      const { default: sharp } = await import('sharp')
      rgb ??= toRgb(bgrx)
      return encodeResized(sharp(rgb, { raw: { width, height, channels: 3 } }), toWidth, toHeight, jpegQuality)
    },
  }
}
