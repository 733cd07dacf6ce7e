// Between a picture's file and its pixels, which are red, green, blue and alpha.
import type { Bitmap } from './render-health.ts'

const loadSharp = async () => (await import('sharp')).default // a native library: only when pixels are needed

/** What is no picture gives a bitmap of no size. */
export async function decodeBitmap(bytes: Uint8Array): Promise<Bitmap> {
  const sharp = await loadSharp()
  try {
    const image = sharp(bytes).toColourspace('srgb').ensureAlpha()
    const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
    return { width: info.width, height: info.height, data }
  } catch {
    return { width: 0, height: 0, data: new Uint8Array() }
  }
}

export async function encodePng({ width, height, data }: Bitmap): Promise<Buffer> {
  const sharp = await loadSharp()
  return sharp(data, { raw: { width, height, channels: 4 } })
    .png()
    .toBuffer()
}

/** From the header, which every PNG file begins with. */
export const pngSize = (png: Buffer) => ({ width: png.readUInt32BE(16), height: png.readUInt32BE(20) })
