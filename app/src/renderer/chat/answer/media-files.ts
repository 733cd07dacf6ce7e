// How the page gets at a session's media: a picture is read whole, sound and film are streamed by range.

import { bridge } from '../../core/bridge.ts'
import { resolveSessionWorkspacePathForRpc } from '../../core/rpc-scope.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { guessImageArtifactMime, MEBIBYTE, readChatImage } from '../image-reads.ts'

const CHAT_IMAGE_INLINE_MAX_BYTES = 3 * MEBIBYTE

/** Null for a file that is empty or too large. The caller revokes the address. */
export async function loadArtifactImageObjectUrl(path: string) {
  const { data, truncated } = await readChatImage(path, CHAT_IMAGE_INLINE_MAX_BYTES)
  if (truncated || !data) return null
  return URL.createObjectURL(new Blob([Uint8Array.fromBase64(data)], { type: guessImageArtifactMime(path) }))
}

export function artifactMediaUrlForCurrentSession(path: string) {
  const query = { p: path, s: currentSessionId, w: resolveSessionWorkspacePathForRpc(currentSessionId) ?? '' }
  const pairs = Object.entries(query).map(([key, value]) => `${key}=${encodeURIComponent(value.toWellFormed())}`)
  return `zolvar-media://file?${pairs.join('&')}`
}

export async function openLocalPathInSystemPlayer(path: string) {
  // A relative path means a file of the viewed session's workspace, which the channel does not know.
  const file = await readChatImage(path, 1).catch(() => ({ path }))
  const reply = await bridge.openLocalPath?.(file.path).catch(() => null)
  if (reply?.ok === false) showAgentToast(t('chat_media_not_opened'), reply.error, { variant: 'error' })
}
