// Ends a sharp pipeline. A module of its own, because the page sees the types of image-codec.ts and must not see Node's.
import type { Sharp } from 'sharp'

export function encodeResized(image: Sharp, width: number, height: number, jpegQuality?: number): Promise<Uint8Array> {
  const resized = image.resize(width, height, { fit: 'fill' })
  return (jpegQuality ? resized.jpeg({ quality: jpegQuality }) : resized.png()).toBuffer()
}
