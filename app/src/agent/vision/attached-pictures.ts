// Makes the pictures that come with a message light enough to travel with every request of its run.
import type { ChatMessage } from '../../foundation/core-client/core-protocol.ts'
import { imageDataUrl, mapChatImages } from '../../foundation/llm/outbound-images.ts'
import { PICTURE_BASE64_CHARS, pictureForModel } from '../../services/files/image-codec.ts'

/**
 * Hands back the given array itself when no picture is heavy, otherwise a new array.
 */
export async function withLightPictures(given: ChatMessage[], maxBase64Chars: number): Promise<ChatMessage[]> {
  const light = new Map<string, string>()
  mapChatImages({ messages: given }, (_part, { url }) => {
    // The whole data URL is the key, so a picture repeated across messages is converted once. It
    // stands for itself until a lighter one is found.
    if (url.startsWith('data:') && url.length > PICTURE_BASE64_CHARS) light.set(url, url)
    return null
  })
  if (!light.size) return given
  for (const url of light.keys()) {
    const picture = await pictureForModel(url.slice(url.indexOf(',') + 1), maxBase64Chars)
    // Overwriting an existing key doesn't lengthen this loop over the keys.
    if (picture) light.set(url, imageDataUrl(picture.mime, picture.base64))
  }
  // These copies are shallow and still share their parts with the caller's messages, so a changed
  // part must be a new object.
  const messages = given.map((message) => ({ ...message }))
  mapChatImages({ messages }, (part, { url }) => {
    const lighter = light.get(url)
    return lighter ? { ...part, image_url: { url: lighter } } : null
  })
  return messages
}
