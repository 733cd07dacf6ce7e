// Pictures pasted into the composer, and files and text dropped on it.

import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { appendBubble } from '../../chat/bubbles/bubbles.ts'
import { bridge } from '../../core/bridge.ts'
import { composerBox, currentSessionId } from '../../sessions/chat-state.ts'
import { t } from '../../ui/i18n.ts'
import { showAgentToast } from '../../ui/toast.ts'
import { insertComposerQuotedText, insertTextAtCursor } from '../composer-text.ts'
import {
  addAttachmentFromBase64,
  addAttachmentFromPath,
  addEach,
  showAttachmentFailure,
  whileAdding,
} from './add-attachments.ts'
import { guessImageMime, IMAGE_ATTACH_RE, isImageAttachment } from './pending-attachment.ts'

const TOAST_NAME_CHARS = 48
const HTML_IMAGE_RE = /src\s*=\s*["'](data:image\/[^"']*)["']/i
const BASE64_URL_RE = /^data:(image\/[^;,]+);base64,/i
/**
 * `.` stops at a line break, so text of several lines is no path. `C:\a.png`, `/tmp/a.png` and
 * `\\host\a.png` all pass.
 */
const ABSOLUTE_PATH_RE = /^(?:[a-z]:\\|\/|\\\\).*$/i

/** Adds what was pasted, and answers the name of the picture, or null when there was none. */
type PasteTaker = (sessionId: string) => Promise<string | null>

const pasteName = (ending = 'png') => `paste-${Date.now()}.${ending}`

function readAsDataUrl(file: File) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result)))
    reader.addEventListener('error', () => reject(reader.error))
    reader.readAsDataURL(file)
  })
}

/**
 * One copied picture may come in several formats: PNG wins, then JPEG, then whichever image is
 * listed first. Undefined when no file is an image.
 */
function imageFileOf({ files }: DataTransfer) {
  const images = [...files].filter(({ type }) => type.startsWith('image/'))
  const ofType = (wanted: string) => images.find(({ type }) => type === wanted)
  return ofType('image/png') ?? ofType('image/jpeg') ?? images[0]
}

async function takeImageFile(file: File, sessionId: string) {
  // An empty name or a bare `image.png` tells the user nothing, so the time takes its place:
  // `image/jpeg` gives `paste-<ms>.jpg`, and `image/svg+xml` gets the ending `svg`.
  const isGeneric = !file.name || /^image\.\w+$/i.test(file.name)
  const ending = /^image\/(\w+)/.exec(file.type)?.[1]?.replace('jpeg', 'jpg')
  const name = isGeneric ? pasteName(ending) : file.name
  await addAttachmentFromBase64(name, await readAsDataUrl(file), file.type, sessionId)
  // May be empty, which is not the same as null: a picture was added, and the toast falls back to
  // a general label.
  return file.name
}

async function takeEncodedImage(name: string, data: string, mime: string, sessionId: string) {
  await addAttachmentFromBase64(name, data, mime, sessionId)
  return name
}

async function takeImagePath(path: string, sessionId: string) {
  try {
    await addAttachmentFromPath(path, sessionId)
    return path
  } catch (error) {
    // A path of another machine, say: the user still gets what they pasted.
    insertTextAtCursor(path)
    // Thrown on after the text is in the input, so that the paste handler still reports the
    // failure.
    throw error
  }
}

/**
 * The system's picture wins over the text. Without one, the text is inserted by hand, since the
 * browser's own paste has been cancelled by then, and null keeps the toast away.
 */
async function takeNativeImage(text: string, sessionId: string) {
  const image = await bridge.readClipboardImage?.()
  if (image?.base64)
    return takeEncodedImage(image.name || pasteName(), image.base64, image.mime || 'image/png', sessionId)
  if (!text) throw new Error(t('paste_no_image'))
  insertTextAtCursor(text)
  return null
}

/** A screenshot often comes as a blank text, with a picture that only the system's clipboard has. */
function shouldProbeNativeClipboard(clipboard: DataTransfer | null): boolean {
  if (!clipboard) return true
  const { types } = clipboard
  if (types.some((type) => /^image\//i.test(type) || type === 'PNG' || type === 'JFIF')) return true
  if (HTML_IMAGE_RE.test(clipboard.getData('text/html'))) return true
  // Blank text counts only where plain text is listed or nothing is. A clipboard that lists just
  // `Files`, with no image among them, is not probed.
  return !clipboard.getData('text/plain').trim() && (types.includes('text/plain') || !types.length)
}

/** None for ordinary text. It must decide at once: after a wait the input has pasted by itself. */
function pasteTakerOf(clipboard: DataTransfer | null): PasteTaker | undefined {
  // The sources are tried in order: an image file, a picture embedded in HTML, a path, the
  // system's clipboard. Each case only returns a function, so no bytes are read before the paste
  // is cancelled.
  const file = clipboard && imageFileOf(clipboard)
  if (file) return (sessionId) => takeImageFile(file, sessionId)
  const url = HTML_IMAGE_RE.exec(clipboard?.getData('text/html') ?? '')?.[1] ?? ''
  const mime = BASE64_URL_RE.exec(url)?.[1]
  if (mime) return (sessionId) => takeEncodedImage(pasteName(), url, mime, sessionId)
  const text = clipboard?.getData('text/plain').trim() ?? ''
  if (bridge.stageFiles && ABSOLUTE_PATH_RE.test(text) && IMAGE_ATTACH_RE.test(text))
    return (sessionId) => takeImagePath(text, sessionId)
  if (bridge.readClipboardImage && shouldProbeNativeClipboard(clipboard))
    return (sessionId) => takeNativeImage(text, sessionId)
  return undefined
}

async function handleComposerPaste(event: ClipboardEvent) {
  const take = pasteTakerOf(event.clipboardData)
  if (!take) return
  // Has to stand before the first await, as the browser does not wait for a promise before it
  // pastes.
  event.preventDefault()
  event.stopImmediatePropagation()
  try {
    // Both uses of the session id are read before the wait, so the picture stays with its
    // conversation even if the user switches meanwhile.
    const name = await whileAdding(currentSessionId, take(currentSessionId))
    if (name !== null) showAgentToast(t('paste_added'), name.slice(0, TOAST_NAME_CHARS) || t('paste_image'))
  } catch (error) {
    showAttachmentFailure(t('paste_failed'), error)
  }
}

/**
 * Name and type may each be empty, and one helps to fill in the other. A nameless `image/png`
 * becomes `drop.png`; a file with neither becomes `file.bin` of type `application/octet-stream`.
 */
async function addDroppedBytes(file: File, sessionId: string) {
  const attachment = { originalName: file.name, mime: file.type }
  const isImage = isImageAttachment(attachment)
  const name = file.name || (isImage ? 'drop.png' : 'file.bin')
  const mime = file.type || (isImage ? guessImageMime(attachment) : 'application/octet-stream')
  await addAttachmentFromBase64(name, await readAsDataUrl(file), mime, sessionId)
}

function addDroppedFile(file: File, sessionId: string) {
  const path = bridge.getPathForFile(file)
  return path ? addAttachmentFromPath(path, sessionId) : addDroppedBytes(file, sessionId)
}

async function handleComposerDrop(event: DragEvent) {
  event.preventDefault()
  const files = [...(event.dataTransfer?.files ?? [])]
  // Without files it was text that was dragged, and blank text inserts nothing.
  if (!files.length) return insertComposerQuotedText(event.dataTransfer?.getData('text/plain').trim() ?? '')
  // Held for the whole batch: the session in view can change between two files.
  const sessionId = currentSessionId
  const nameOf = ({ name }: File) => name
  try {
    await whileAdding(
      sessionId,
      addEach(files, nameOf, (file) => addDroppedFile(file, sessionId)),
    )
  } catch (error) {
    appendBubble('assistant', t('drop_failed', messageOf(error)), { error: true })
  }
}

export function initComposerPasteAndDrop() {
  // In the capture phase this runs before the listeners of the input inside, so a paste that is
  // taken here never gets to them.
  composerBox.addEventListener('paste', handleComposerPaste, { capture: true })
  composerBox.addEventListener('drop', handleComposerDrop)
  composerBox.addEventListener('dragover', (event) => {
    // Without this the browser refuses the drop, and no drop event follows.
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'copy'
  })
}
