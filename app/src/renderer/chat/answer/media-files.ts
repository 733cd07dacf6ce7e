// How the page gets at a session's media: a picture is read whole, sound and film are streamed by range.

import { bridge } from '../../core/bridge.ts'
import { resolveSessionWorkspacePathForRpc } from '../../core/rpc-scope.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { guessImageArtifactMime, isMissingImageError, MEBIBYTE, readChatImage } from '../image-reads.ts'

const CHAT_IMAGE_INLINE_MAX_BYTES = 3 * MEBIBYTE
const ABSOLUTE_PATH_RE = /^(?:[a-z]:)?[\\/]/i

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

/** The file that a path of the model means in its session. Null when the gateway would not let the model read it. */
export async function resolveMediaPath(path: string, sessionId = currentSessionId) {
  try {
    return (await readChatImage(path, 1, sessionId)).path
  } catch (error) {
    // The library may still have the copy of a file that is gone.
    return isMissingImageError(error) && ABSOLUTE_PATH_RE.test(path) ? path : null
  }
}

export async function openLocalPathInSystemPlayer(path: string) {
  const reply = await bridge.openLocalPath?.((await resolveMediaPath(path)) ?? path).catch(() => null)
  if (reply?.ok === false) showAgentToast(t('chat_media_not_opened'), reply.error, { variant: 'error' })
}
