// Ends a sharp pipeline. A module of its own, because the page sees the types of image-codec.ts and must not see Node's.
import type { Sharp } from 'sharp'

export function encodeResized(image: Sharp, width: number, height: number, jpegQuality?: number): Promise<Uint8Array> {
  const resized = image.resize(width, height, { fit: 'fill' })
  // What is clear in a PNG would turn black, and most drawings are dark.
  return (
    jpegQuality ? resized.flatten({ background: '#fff' }).jpeg({ quality: jpegQuality }) : resized.png()
  ).toBuffer()
}
