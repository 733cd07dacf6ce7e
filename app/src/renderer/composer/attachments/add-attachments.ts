// Takes files and bytes into the composer. Each is copied into the attachment library at once, so that a message only
// ever names a path.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { imageDataUrl } from '../../../foundation/llm/outbound-images.ts'
import { baseNameOf } from '../../../foundation/workspace/workspace-candidates.ts'
import { bridge } from '../../core/bridge.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { getPendingAttachments } from '../../sessions/composer-drafts.ts'
import { $ } from '../../ui/dom.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { renderAttachmentChips } from './attachment-chips.ts'
import type { PendingAttachment } from './pending-attachment.ts'
import {
  attachmentImageMaxBytes,
  guessImageMime,
  isImageAttachment,
  normalizeBase64,
  readAttachmentBase64,
} from './pending-attachment.ts'

const FAILURE_CHARS = 200

export function showAttachmentFailure(title: string, error: unknown) {
  showAgentToast(title, messageOf(error).slice(0, FAILURE_CHARS) || t('attach_unknown_reason'), { variant: 'error' })
}

/** By session: what is being read and copied. A message that is sent meanwhile waits for it. */
const additions = new Map<string, Promise<boolean>>()

/** Undefined when nothing is being added; else whether all of it has come in. */
export const attachmentsBeingAdded = (sessionId: string) => additions.get(sessionId)

export async function whileAdding<T>(sessionId: string, work: Promise<T>): Promise<T> {
  const isIn = work.then(
    () => true,
    () => false,
  )
  const all = Promise.all([additions.get(sessionId), isIn]).then((results) => !results.includes(false))
  additions.set(sessionId, all)
  void all.then(() => additions.get(sessionId) === all && additions.delete(sessionId))
  return work
}

/** Gives a picture from the library its thumbnail. */
async function loadAttachmentPreview(attachment: PendingAttachment) {
  if (!isImageAttachment(attachment) || attachment.size > attachmentImageMaxBytes()) return
  try {
    attachment.previewUrl = imageDataUrl(guessImageMime(attachment), await readAttachmentBase64(attachment))
  } catch {
    // The chip stays without a thumbnail; the send reads again and says what is wrong.
  }
}

/** Attachments that come back from the storage or the ledger have no thumbnails. */
export async function loadMissingPreviews() {
  const missing = getPendingAttachments().filter(({ previewUrl }) => !previewUrl)
  await Promise.all(missing.map(loadAttachmentPreview))
  if (missing.some(({ previewUrl }) => previewUrl)) renderAttachmentChips()
}

/** One that fails, such as an empty file, keeps none of the others away. The error names those that did. */
export async function addEach<T>(items: readonly T[], nameOf: (item: T) => string, add: (item: T) => Promise<void>) {
  const failures: string[] = []
  for (const item of items) await add(item).catch((error) => failures.push(`${nameOf(item)}: ${messageOf(error)}`))
  if (failures.length) throw new Error(failures.join('\n'))
}

/** The session is the one that was in view when the user chose it: copying takes its time. */
export async function addAttachmentFromPath(path: string, sessionId: string) {
  for (const staged of (await bridge.stageFiles?.([path], { sessionId })) ?? []) {
    await loadAttachmentPreview(staged)
    getPendingAttachments(sessionId).push(staged)
  }
  renderAttachmentChips()
}

export async function addAttachmentFromBase64(name: string, data: string, mime: string, sessionId: string) {
  const base64 = normalizeBase64(data)
  if (!base64) throw new Error(t('attach_empty_data'))
  const staged = await bridge.stageBase64?.({ name, base64, mime, sessionId })
  const inMemory = { originalName: name, path: '', size: Math.ceil((base64.length * 3) / 4), mime }
  getPendingAttachments(sessionId).push({
    ...(staged ?? inMemory),
    _pasteBase64: base64,
    previewUrl: mime.startsWith('image/') ? imageDataUrl(mime, base64) : null,
  })
  renderAttachmentChips()
}

export function initAttachButton() {
  const { pickFiles, stageFiles } = bridge
  const button = $('btn-upload-file')
  button.hidden = !pickFiles || !stageFiles
  if (!pickFiles) return
  button.addEventListener('click', async () => {
    const sessionId = currentSessionId
    try {
      const paths = await pickFiles()
      const addPath = (path: string) => addAttachmentFromPath(path, sessionId)
      await whileAdding(sessionId, addEach(paths, baseNameOf, addPath))
    } catch (error) {
      showAttachmentFailure(t('attach_failed'), error)
    }
  })
}
