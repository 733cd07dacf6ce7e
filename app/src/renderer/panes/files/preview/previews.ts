// The read-only previews: pictures, PDF, Word files, spreadsheets, sound and video. Each offers the file's own program.

import { IMAGE_ARTIFACT_RE } from '../../../../agent/turn/tool-media.ts'
import { isDocument } from '../../../../foundation/workspace/document-types.ts'
import { mediaKindForPath } from '../../../../foundation/workspace/media-types.ts'
import { artifactMediaUrlForCurrentSession, openLocalPathInSystemPlayer } from '../../../chat/answer/media-files.ts'
import { guessImageArtifactMime, MEBIBYTE } from '../../../chat/image-reads.ts'
import { bridge } from '../../../core/bridge.ts'
import { setForeignHtml } from '../../../ui/foreign-markup.ts'
import { type LabelKey, t } from '../../../ui/i18n.ts'
import { elementOf, html } from '../../../ui/markup.ts'
import { readArtifactFileRpc } from '../view/read-file.ts'
import { convertDocument, type DocumentKind } from './convert-document.ts'

/**
 * Builds the read-only element that stands in for a file which is not shown as text. The path is
 * first sorted into a kind, and the kind decides whether any bytes are read. Sound, video and
 * unshown office files go straight into the common shell; the rest are read as base64 under one
 * size limit, decoded, and made into a picture, a frame or converted markup. Blob addresses are
 * noted on the element that uses them, and failures reach the caller as a rejected promise.
 */
const OFFICE_ARTIFACT_READ_MAX_BYTES = 16 * MEBIBYTE
const PDF_MARK_WITHIN_BYTES = 1024

/** Text and its structure. No link to follow, no style, and no id that could pass for one of the page's. */
const DOCUMENT_MARKUP = {
  elements: 'p h1 h2 h3 h4 h5 h6 ul ol li dl dt dd table thead tbody tr th td strong em s sub sup a br img'.split(' '),
  attributes: ['colspan', 'rowspan', 'src', 'alt'],
}

export type PreviewKind = 'video' | 'audio' | 'image' | 'pdf' | 'office' | DocumentKind

/** Null for a file that is shown as text. */
export function previewKindOf(path: string): PreviewKind | null {
  // The first match wins. The Word and spreadsheet tests stand before the general document test,
  // so 'a.docx' yields 'docx' whatever that later test would say.
  if (IMAGE_ARTIFACT_RE.test(path)) return 'image'
  if (/\.pdf$/i.test(path)) return 'pdf'
  if (/\.docx$/i.test(path)) return 'docx'
  // Both endings share one kind: 'old.XLS' and 'new.xlsx' yield 'xlsx'.
  if (/\.xlsx?$/i.test(path)) return 'xlsx'
  if (isDocument(path)) return 'office'
  return mediaKindForPath(path) || null
}

const labelled = (className: string, key: LabelKey) =>
  elementOf(html`<div class="${className}" data-i18n="${key}">${t(key)}</div>`)

const line = (key: LabelKey) => labelled('artifacts-empty', key)

function openButton(kind: PreviewKind, path: string) {
  const key = kind === 'video' || kind === 'audio' ? 'files_system_player' : 'files_own_program'
  const button = elementOf(html`<button type="button" class="btn btn-small" data-i18n="${key}">${t(key)}</button>`)
  button.addEventListener('click', () => void openLocalPathInSystemPlayer(path))
  return button
}

/**
 * A note may be false, so callers can write a condition and a key in one expression. The hint's
 * key is built from the kind, so a new kind needs its own files_…_hint label.
 */
function previewShell(kind: PreviewKind, path: string, content: Element, ...notes: (LabelKey | false)[]) {
  const shell = elementOf(html`<div class="artifacts-preview-shell" data-preview="${kind}">
    <div class="artifacts-editor-head"><span class="artifacts-editor-path" title="${path}"><bdi>${path}</bdi></span></div>
  </div>`)
  const body = elementOf(html`<div class="artifacts-preview-body"></div>`)
  body.append(content)
  shell.firstElementChild!.append(labelled('artifacts-preview-hint', `files_${kind}_hint`))
  if (bridge.openLocalPath) shell.firstElementChild!.append(openButton(kind, path))
  for (const note of notes) if (note) shell.append(labelled('artifacts-editor-note', note))
  shell.append(body)
  return shell
}

type Bytes = Uint8Array<ArrayBuffer>

/** The address lives until its owner leaves the file view. */
function heldBlobUrl(owner: HTMLElement, bytes: Bytes, type: string) {
  // One element records one address; a second call for the same owner would overwrite the first
  // record.
  owner.dataset.artifactBlobUrl = URL.createObjectURL(new Blob([bytes], { type }))
  return owner.dataset.artifactBlobUrl
}

function picture(path: string, bytes: Bytes) {
  const image = Object.assign(document.createElement('img'), { alt: path, decoding: 'async' })
  // Set before the source, so no failure is missed. The address is revoked here because the image
  // that carries its record gives way to a line of text.
  image.onerror = () => {
    URL.revokeObjectURL(image.src)
    image.replaceWith(line('files_image_undecodable'))
  }
  image.src = heldBlobUrl(image, bytes, guessImageArtifactMime(path))
  return image
}

function pdfFrame(path: string, bytes: Bytes) {
  // This decoder gives one character for each byte, so the slice below counts bytes, and binary
  // content can't make the decoding fail.
  const text = new TextDecoder('latin1').decode(bytes)
  // The opening mark must lie in the first 1024 bytes, and one sign of an ending may lie anywhere.
  // A file that starts with '%PDF-' but has none of the three words counts as damaged.
  const isWhole = text.slice(0, PDF_MARK_WITHIN_BYTES).includes('%PDF-') && /%%EOF|startxref|trailer/.test(text)
  if (!isWhole) throw new Error(t('files_damaged', 'PDF'))
  const frame = Object.assign(document.createElement('iframe'), { title: path })
  // The viewer's own bar would offer to upload the file.
  frame.src = `${heldBlobUrl(frame, bytes, 'application/pdf')}#toolbar=0&navpanes=0`
  return frame
}

function documentBody(kind: DocumentKind, markup: string) {
  if (!markup) return line(kind === 'docx' ? 'files_empty_document' : 'files_empty_workbook')
  const body = elementOf(html`<div class="artifacts-document selectable"></div>`)
  setForeignHtml(body, markup, DOCUMENT_MARKUP)
  return body
}

/** The player asks for ranges by itself, so a long film is sought without being held in memory. */
function mediaPreview(kind: 'video' | 'audio', path: string) {
  // With 'metadata' the browser is asked to load little more than length and dimensions before
  // playback.
  const player = Object.assign(document.createElement(kind), { controls: true, preload: 'metadata' })
  player.toggleAttribute('playsinline', kind === 'video')
  player.onerror = () => player.replaceWith(line('files_unplayable'))
  player.src = artifactMediaUrlForCurrentSession(path)
  return previewShell(kind, path, player)
}

/** Fails when the file can't be read or converted, and once `signal` is aborted. */
export async function buildPreview(kind: PreviewKind, path: string, signal: AbortSignal) {
  // Players and unshown office files leave before the read, so the size limit does not apply to
  // them.
  if (kind === 'video' || kind === 'audio') return mediaPreview(kind, path)
  if (kind === 'office') return previewShell(kind, path, line('files_office_unshown'))
  const read = await readArtifactFileRpc(path, { encoding: 'base64', maxBytes: OFFICE_ARTIFACT_READ_MAX_BYTES })
  // The read is not given the signal, so an abort during it is noticed only here, before the
  // decoding.
  signal.throwIfAborted()
  const bytes = Uint8Array.fromBase64(read.data)
  if (kind === 'docx' || kind === 'xlsx') {
    // The conversion transfers the buffer to its worker, which leaves `bytes` empty here. Nothing
    // after this call may read it.
    const { markup, isCut, leavesOut } = await convertDocument({ kind, path, bytes, truncated: read.truncated }, signal)
    // The file may be cut by the read or by the converter's own row and column limits; both lead
    // to the same note.
    const cut = (read.truncated || isCut) && 'files_document_cut'
    return previewShell(kind, path, documentBody(kind, markup), cut, leavesOut && `files_${kind}_leaves_out`)
  }
  // Part of a picture or PDF is not tried: of a 20 MiB picture 16 MiB arrive, and a line of text
  // takes its place.
  if (read.truncated) return previewShell(kind, path, line(`files_${kind}_too_large`), `files_${kind}_cut`)
  return previewShell(kind, path, kind === 'pdf' ? pdfFrame(path, bytes) : picture(path, bytes))
}
