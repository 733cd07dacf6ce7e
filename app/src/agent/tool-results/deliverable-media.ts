// Copies the pictures that a tool result offers from inside the workspace into the attachment library, while they are
// sure to exist: models clear their scratch folders before they answer.

import { isRecord, listOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { stripWindowsExtendedPrefix } from '../../foundation/home/host-sidecar.ts'
import { getAgentLimits } from '../../foundation/settings/agent-limits.ts'
import { resolveAttachmentScope } from '../../gateway/attachment-scope.ts'
import { scheduleAttachmentPrune } from '../../services/files/attachment-prune.ts'
import { pinDeliverableFiles, resolveAttachmentsDir } from '../../services/files/attachments.ts'

export type ScopeGateway = Parameters<typeof resolveAttachmentScope>[0]

export interface PinMediaOptions {
  gateway: ScopeGateway
  sessionId?: string
  userDataPath: string
  workspaceRoots: (string | undefined)[]
}

const normalizeForCompare = (path: unknown) =>
  stripWindowsExtendedPrefix(trimmed(path)).replaceAll('\\', '/').replace(/\/+$/, '').toLowerCase()

/** By the text alone: this decides what is copied, not what may be read. */
function isUnderRoot(root: unknown, filePath: string): boolean {
  const folder = normalizeForCompare(root)
  return folder !== '' && `${normalizeForCompare(filePath)}/`.startsWith(`${folder}/`)
}

/** The result with `imagePaths` pointing at the copies; a picture that can't be copied keeps its path. */
export async function pinToolResultMedia(result: unknown, options: PinMediaOptions): Promise<unknown> {
  const { gateway, sessionId, userDataPath, workspaceRoots } = options
  if (!isRecord(result)) return result
  const paths = listOf(result.imagePaths).map(textOf)
  const volatile = paths.filter((path) => workspaceRoots.some((root) => isUnderRoot(root, path)))
  if (!volatile.length) return result
  const scope = { ...(await resolveAttachmentScope(gateway, sessionId)), userDataPath }
  const { map } = await pinDeliverableFiles(scope, volatile, { sessionId })
  if (!Object.keys(map).length) return result
  void scheduleAttachmentPrune(resolveAttachmentsDir(scope), getAgentLimits(userDataPath))
  return { ...result, imagePaths: [...new Set(paths.map((path) => map[path] ?? path))] }
}
