// Reading the chat's pictures through the gateway: why one can't be shown, and the wait for a link that is not up yet.
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { gatewayCall } from '../core/gateway.ts'
import { withSessionRpcScope } from '../core/rpc-scope.ts'

export const MEBIBYTE = 1024 * 1024

const CHAT_IMAGE_TRANSIENT_CODES = new Set<unknown>([
  'SSH_NOT_CONNECTED',
  'REMOTE_TARGET_UNRESOLVED',
  'GATEWAY_UNAVAILABLE',
])

const IMAGE_MIME_BY_EXTENSION = new Map([
  ...['png', 'gif', 'webp', 'bmp', 'avif', 'heic', 'tiff'].map(
    (extension) => [extension, `image/${extension}`] as const,
  ),
  ['svg', 'image/svg+xml'],
  ['tif', 'image/tiff'],
  ['ico', 'image/x-icon'],
])

export const guessImageArtifactMime = (path: string) =>
  IMAGE_MIME_BY_EXTENSION.get(path.toLowerCase().split('.').at(-1) ?? '') ?? 'image/jpeg'

/** Read on the machine of the viewed session. */
export const readChatImage = (filePath: string, maxBytes: number) =>
  gatewayCall('fs.read_file', withSessionRpcScope({ filePath, encoding: 'base64', maxBytes }))

export const isTransientChatImageError = (error: unknown) => CHAT_IMAGE_TRANSIENT_CODES.has(fieldsOf(error).code)

export const isMissingImageError = (error: unknown) => fieldsOf(error).code === 'FILE_NOT_FOUND'

export function warnOfImageError(heading: string, error: unknown, path: string) {
  console.warn(heading, fieldsOf(error).code, messageOf(error), path)
}

const pendingReads = new Map<Element, () => unknown>()

/** `read` runs once when the SSH link has come up, if the element is still in the page. */
export function queuePendingChatImageRead(element: Element, read: () => unknown) {
  for (const waiting of pendingReads.keys()) if (!waiting.isConnected) pendingReads.delete(waiting)
  pendingReads.set(element, read)
}

export function retryPendingChatImageReads() {
  const waiting = [...pendingReads]
  pendingReads.clear()
  for (const [element, read] of waiting) if (element.isConnected) read()
}
