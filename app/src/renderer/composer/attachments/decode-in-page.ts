// Decodes a picture with the browser's own means, and encodes it at another size.
import type { DecodedImage } from '../../../services/files/image-codec.ts'

export async function decodeInPage(bytes: Uint8Array): Promise<DecodedImage> {
  const bitmap = await createImageBitmap(new Blob([new Uint8Array(bytes)]))
  return {
    width: bitmap.width,
    height: bitmap.height,
    async encode(width, height, jpegQuality) {
      const canvas = new OffscreenCanvas(width, height)
      const context = canvas.getContext('2d')!
      context.imageSmoothingQuality = 'high'
      if (jpegQuality) {
        context.fillStyle = '#fff' // a JPEG has no clear ground
        context.fillRect(0, 0, width, height)
      }
      context.drawImage(bitmap, 0, 0, width, height)
      const how = jpegQuality ? { type: 'image/jpeg', quality: jpegQuality / 100 } : { type: 'image/png' }
      return (await canvas.convertToBlob(how)).bytes()
    },
  }
}
