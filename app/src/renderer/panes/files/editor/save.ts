// Saves a document as its whole file, and never unasked over what somebody else has put there.

import { messageOf } from '../../../../foundation/base/unknown-value.ts'
import { gatewayCall } from '../../../core/gateway.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { alertDialog, confirmDialog } from '../../../ui/dialogs.ts'
import { t } from '../../../ui/i18n.ts'
import { cancelArtifactContentLoads } from '../store/content-loads.ts'
import { confirmTranslatedPathSave } from '../store/path-translations.ts'
import { isMissingArtifactReadError } from '../view/read-file.ts'
import { syncSelectedArtifactContentMtimeFromDisk } from '../view/selected-file.ts'
import { artifactRpcParams } from '../workspace-mapping.ts'
import { documentText, type EditorDocument, findDocument, noteSaved } from './documents.ts'
import { documentInView, paintEditorHead } from './editor-shell.ts'
import { toFileText } from './file-text.ts'
import { forgetFollowedText } from './follow.ts'
import { artifactTabName, isActiveDocument } from './tabs.ts'
import { clearArtifactWriteBadge } from './write-badge.ts'

const SAVED_LABEL_MS = 1200

type SaveLabel = 'editor_save' | 'editor_saving' | 'editor_saved' | 'editor_save_failed'

const saveLabels = new WeakMap<EditorDocument, SaveLabel>()

export const saveLabelOf = (doc: EditorDocument) => saveLabels.get(doc) ?? 'editor_save'

function setSaveLabel(doc: EditorDocument, label: SaveLabel) {
  saveLabels.set(doc, label)
  paintEditorHead()
}

/** Null when there is no file. A cut read counts with its size, so that it equals no text that was edited. */
async function readPresentText(file: { filePath: string }) {
  try {
    const { data, truncated, size } = await gatewayCall('fs.read_file', { ...file, encoding: 'utf8' })
    return truncated ? `${data}\0${size}` : data
  } catch (error) {
    if (isMissingArtifactReadError(error)) return null
    throw error
  }
}

/** The file may change once more while the question is open. */
async function mayOverwrite(file: { filePath: string }, known: string | null, data: string): Promise<boolean> {
  const present = await readPresentText(file)
  if (present === known || present === data) return true
  const question = t(present === null ? 'editor_save_deleted' : 'editor_save_changed', artifactTabName(file.filePath))
  return (await confirmDialog(question)) && mayOverwrite(file, present, data)
}

/** False when the user has decided against it. */
async function writeDocument(doc: EditorDocument, sessionId = currentSessionId): Promise<boolean> {
  // Taken before the first wait: by the time of the write the view may show another text, session or host.
  const { path, fileText: known } = doc
  const data = toFileText(documentText(doc), known)
  const file = await artifactRpcParams({ filePath: path }, sessionId)
  if (!(await confirmTranslatedPathSave(path)) || !(await mayOverwrite(file, known, data))) return false
  if (doc.path === path) await gatewayCall('fs.write_file', { ...file, data, encoding: 'utf8' })
  // The session has moved into its own copy of the project, and the text with it.
  if (doc.path !== path) return writeDocument(doc, sessionId)

  doc.sourceNote = ''
  noteSaved(doc, data)
  forgetFollowedText(doc)
  if (doc === documentInView()) clearArtifactWriteBadge()
  if (!isActiveDocument(doc)) return true
  if (doc === documentInView()) cancelArtifactContentLoads() // a read under way may bring the text from before
  await syncSelectedArtifactContentMtimeFromDisk(doc.path)
  return true
}

export async function saveArtifactEditorContent(doc: EditorDocument) {
  // During a switch the view still shows a file of the host before.
  if (findDocument(doc.path) !== doc) return
  setSaveLabel(doc, 'editor_saving')
  try {
    setSaveLabel(doc, (await writeDocument(doc)) ? 'editor_saved' : 'editor_save')
    setTimeout(() => saveLabelOf(doc) === 'editor_saved' && setSaveLabel(doc, 'editor_save'), SAVED_LABEL_MS)
  } catch (error) {
    setSaveLabel(doc, 'editor_save_failed')
    await alertDialog(messageOf(error))
  }
}
