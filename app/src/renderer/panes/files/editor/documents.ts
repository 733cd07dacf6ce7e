// The texts of the files that were opened, with their unsaved edits. Only the user can make one of those go away.

import type { editor } from 'monaco-editor'
import { withSlashes } from '../../../../foundation/base/slashes.ts'
import { parseWorkspaceInput, sshTargetKey } from '../../../../foundation/workspace/target.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../../sessions/session-workspace.ts'
import { monacoPathKey } from '../paths.ts'
import { pathInOwnCopy } from '../workspace-mapping.ts'
import { type Draft, noteDraftChanged } from './drafts.ts'
import { sharedLines, toEditorText } from './file-text.ts'
import { guessMonacoLanguage } from './languages.ts'
import type { Monaco } from './monaco.ts'
import { renderArtifactsTabStrip } from './tab-strip.ts'

const MONACO_MODEL_LRU_MAX = 12
const LINE_FEEDS: editor.EndOfLinePreference.LF = 1

export interface EditorDocument {
  /** Where it was read and is saved. */
  path: string
  /** The SSH host of the path; empty for this machine. */
  readonly host: string
  /** Where it was last shown. */
  workspace: string | null
  /** What the file held when the text was taken from it or saved to it. */
  fileText: string
  /** The text while there is no model. */
  plainText: string
  model: editor.ITextModel | null
  viewState: editor.ICodeEditorViewState | null
  dirty: boolean
  /** A save would not give the file back: the text is a part of it, or its bytes are no UTF-8. */
  readOnly: boolean
  truncated: boolean
  sourceNote: string
}

/** The one shown longest ago comes first. */
const documents = new Map<string, EditorDocument>()
let isProgrammaticEdit = false

const viewedWorkspace = () => resolveSessionWorkspacePathSync(currentSessionId)
const viewedHost = () => sshTargetKey(parseWorkspaceInput(viewedWorkspace()))
const documentKey = (path: string, host = viewedHost()) => `${host}|${monacoPathKey(path)}`

export const findDocument = (path: string) => documents.get(documentKey(path))

export const isMonacoPathDirty = (path: string) => findDocument(path)?.dirty ?? false

export const unsavedDocumentsOfWorkspace = () =>
  [...documents.values()].filter(({ dirty, workspace }) => dirty && workspace === viewedWorkspace())

const emptyDocument = (path: string, host: string): EditorDocument => ({
  path,
  host,
  workspace: null,
  fileText: '',
  plainText: '',
  model: null,
  viewState: null,
  dirty: false,
  readOnly: false,
  truncated: false,
  sourceNote: '',
})

/** The document of a file that is about to be shown; an empty one for a file that has none. */
export function openDocument(path: string): EditorDocument {
  const key = documentKey(path)
  const doc = documents.get(key) ?? emptyDocument(path, viewedHost())
  doc.workspace = viewedWorkspace()
  documents.delete(key)
  dropSavedDocuments(MONACO_MODEL_LRU_MAX - 1)
  documents.set(key, doc)
  return doc
}

/** Drops the oldest until `keep` are left, but none that is unsaved or in the editor. */
export function dropSavedDocuments(keep = 0) {
  for (const [key, doc] of documents) {
    if (documents.size <= keep) return
    if (doc.dirty || doc.model?.isAttachedToEditor()) continue
    releaseModel(doc)
    documents.delete(key)
  }
}

// ---- Text --------------------------------------------------------------------------------------------------------

export const documentText = ({ model, plainText }: EditorDocument) => model?.getValue(LINE_FEEDS, true) ?? plainText

function draftOf(doc: EditorDocument): Draft | null {
  const { path, host, workspace, fileText } = doc
  return doc.dirty ? { path, host, workspace, fileText, text: documentText(doc) } : null
}

/** At every change of an unsaved text, or of the text that it was made on. */
function setDirty(doc: EditorDocument, dirty: boolean) {
  const wasDirty = doc.dirty
  doc.dirty = dirty
  if (dirty || wasDirty) noteDraftChanged(documentKey(doc.path, doc.host), () => draftOf(doc))
  if (dirty !== wasDirty) renderArtifactsTabStrip()
}

/** Edits from before this page was loaded. The file may have been opened again meanwhile. */
export function restoreDraft({ path, host, workspace, fileText, text }: Draft) {
  const key = documentKey(path, host)
  const doc = documents.get(key) ?? emptyDocument(path, host)
  if (doc.dirty) return
  showText(doc, text)
  documents.set(key, Object.assign(doc, { workspace, fileText, dirty: true, readOnly: false, truncated: false }))
}

/** A session that moves into its own copy of the project takes them along: no list would lead to the old place again. */
export function moveUnsavedDocuments(workspace: string, copy: string) {
  for (const [key, doc] of documents) {
    const path = doc.dirty && doc.workspace === workspace ? pathInOwnCopy(doc.path, workspace, copy) : null
    if (!path || documents.get(documentKey(path, doc.host))?.dirty) continue
    documents.delete(key)
    noteDraftChanged(key, () => null)
    documents.set(documentKey(path, doc.host), Object.assign(doc, { path, workspace: copy }))
    setDirty(doc, true)
  }
}

export function typePlainText(doc: EditorDocument, text: string) {
  doc.plainText = text
  setDirty(doc, true)
}

/** Not as an edit of the user's, and never over one. */
export function showText(doc: EditorDocument, text: string) {
  if (doc.dirty) return
  if (!doc.model) doc.plainText = text
  else if (documentText(doc) !== text) applyMonacoModelTextIncremental(doc.model, text)
}

/** What the file holds now. Unsaved edits stay as they are, and so does the text that they were made on. */
export function takeFileText(doc: EditorDocument, fileText: string) {
  if (doc.dirty) return
  doc.fileText = fileText
  showText(doc, toEditorText(fileText))
}

/** What was typed while the file was being written stays unsaved. */
export function noteSaved(doc: EditorDocument, fileText: string) {
  doc.fileText = fileText
  setDirty(doc, doc.dirty && documentText(doc) !== toEditorText(fileText))
  takeFileText(doc, fileText)
}

export function discardEdits(doc: EditorDocument) {
  setDirty(doc, false)
  takeFileText(doc, doc.fileText)
}

// ---- Models ------------------------------------------------------------------------------------------------------

/** One edit of the lines that differ, so that cursor, scroll position, folds and undo history stay. */
function applyMonacoModelTextIncremental(model: editor.ITextModel, text: string) {
  const [before, after] = [model.getLinesContent(), text.split('\n')]
  const shared = sharedLines(before, after)
  // Each side keeps a line in the edit: it then runs from the start of a line to the end of one.
  const spare = Math.min(before.length, after.length) - 1
  const leading = Math.min(shared.leading, spare)
  const trailing = Math.min(shared.trailing, spare - leading)
  const endLineNumber = before.length - trailing
  const lines = after.slice(leading, after.length - trailing).join('\n')
  const range = {
    startLineNumber: leading + 1,
    startColumn: 1,
    endLineNumber,
    endColumn: model.getLineMaxColumn(endLineNumber),
  }
  isProgrammaticEdit = true
  try {
    model.pushStackElement()
    model.pushEditOperations(null, [{ range, text: lines }], () => null)
    model.pushStackElement()
  } finally {
    isProgrammaticEdit = false
  }
}

function artifactModelUri({ Uri }: Monaco, { host, path }: EditorDocument) {
  const modelPath = `/${withSlashes(path)}`.replace(/\/+/g, '/')
  return Uri.from({ scheme: 'inmemory', authority: host || 'zolvar', path: modelPath })
}

export function ensureModel(monaco: Monaco, doc: EditorDocument) {
  if (doc.model) return doc.model
  const uri = artifactModelUri(monaco, doc)
  // An address has one model, and two spellings of a path may lead to it.
  for (const other of documents.values()) if (other.model?.uri.toString() === uri.toString()) releaseModel(other)
  const model = monaco.editor.createModel(doc.plainText, guessMonacoLanguage(doc.path), uri)
  model.updateOptions({ bracketColorizationOptions: { enabled: false, independentColorPoolPerBracketType: false } })
  model.setEOL(monaco.editor.EndOfLineSequence.LF)
  model.onDidChangeContent(() => isProgrammaticEdit || setDirty(doc, true))
  doc.model = model
  doc.plainText = ''
  return model
}

/** The text stays; its undo history goes. */
export function releaseModel(doc: EditorDocument) {
  doc.plainText = documentText(doc)
  doc.model?.dispose()
  doc.model = null
}

export function releaseAllModels() {
  for (const doc of documents.values()) releaseModel(doc)
}
