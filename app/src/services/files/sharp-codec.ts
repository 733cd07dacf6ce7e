// Decodes pictures with sharp, and encodes them at another size.
import type { Sharp } from 'sharp'
import type { DecodedImage } from './image-codec.ts'

/** `page` counts from 0. */
export async function decodeWithSharp(bytes: Uint8Array, page = 0): Promise<DecodedImage | null> {
  const { default: sharp } = await import('sharp') // loads a native library: only when an image must shrink
  // Photos carry their rotation in metadata that the new file will not have.
  const { autoOrient, format, pages } = await sharp(bytes, { page }).metadata()
  const { width, height } = autoOrient
  if (!width || !height) return null
  return {
    width,
    height,
    ...(format === 'tiff' && { pages }),
    encode: (...how) => encodeResized(sharp(bytes, { page }).autoOrient(), ...how),
  }
}

export function encodeResized(image: Sharp, width: number, height: number, jpegQuality?: number): Promise<Uint8Array> {
  const resized = image.resize(width, height, { fit: 'fill' })
  // What is clear in a PNG would turn black, and most drawings are dark.
  return (
    jpegQuality ? resized.flatten({ background: '#fff' }).jpeg({ quality: jpegQuality }) : resized.png()
  ).toBuffer()
}
