// The editing area of the files pane. It is built once, and shows one document: in the code editor or as plain text.

import { t } from '../../../ui/i18n.ts'
import { elementOf, html, setHtmlIfChanged } from '../../../ui/markup.ts'
import { initProblemsPanel, refreshWorkspaceProblemsPanel } from '../problems/problems-list.ts'
import { getArtifactPathTranslation } from '../store/path-translations.ts'
import { showInFileView } from '../view/file-view.ts'
import { createMonacoArtifactEditor, disposeMonacoArtifactEditor, unbindMonacoArtifactEditor } from './code-editor.ts'
import {
  documentText,
  type EditorDocument,
  openDocument,
  releaseAllModels,
  releaseModel,
  takeFileText,
  typePlainText,
} from './documents.ts'
import { canUseMonacoEditor } from './languages.ts'
import { isMonacoLoadStarted, loadMonaco } from './monaco.ts'
import { startMonacoLoad } from './preload.ts'
import { saveArtifactEditorContent, saveLabelOf } from './save.ts'
import { syncArtifactTabAfterLoad } from './tabs.ts'
import { clearArtifactWriteBadge } from './write-badge.ts'

/**
 * Keeps one editing surface and decides how a document appears in it. renderArtifactEditor puts a
 * freshly read text into its document and hands over to showDocument, which paints the head,
 * places the shell in the file view and picks Monaco or the textarea. Both ways share
 * shownDocument, which the save button, typing and the head act on, and renderCount, which lets a
 * later render or a reset outdate one still waiting for Monaco. The shell is built on first use,
 * and again after resetArtifactsEditorShell.
 */
const SHOWN_CHARS_MAX = 500_000

let artifactsEditorShell: ReturnType<typeof buildShell> | undefined
let shownDocument: EditorDocument | null = null
let renderCount = 0
const plainTextPlaces = new WeakMap<EditorDocument, { start: number; end: number; top: number }>()

function buildShell() {
  const root = elementOf(html`
    <div class="artifacts-editor-shell">
      <div class="artifacts-editor-head">
        <span class="artifacts-editor-path"><bdi></bdi></span>
        <span class="artifacts-write-badge" role="status" hidden></span>
        <button type="button" class="btn btn-small artifacts-editor-save" aria-keyshortcuts="Control+S"></button>
      </div>
      <div class="artifacts-editor-notes"></div>
      <div class="artifacts-code-host" hidden></div>
      <textarea class="artifacts-editor-text agent-scroll" spellcheck="false" hidden></textarea>
    </div>`)
  const shell = {
    root,
    path: root.querySelector('bdi')!,
    badge: root.querySelector<HTMLElement>('.artifacts-write-badge')!,
    save: root.querySelector('button')!,
    notes: root.querySelector('.artifacts-editor-notes')!,
    codeHost: root.querySelector<HTMLElement>('.artifacts-code-host')!,
    textArea: root.querySelector('textarea')!,
  }
  initProblemsPanel(root)
  shell.save.addEventListener('click', () => shownDocument && saveArtifactEditorContent(shownDocument))
  shell.textArea.addEventListener('input', () => shownDocument && typePlainText(shownDocument, shell.textArea.value))
  root.addEventListener('pointerenter', startMonacoLoad)
  // Tab indents in the code editor, so it does not lead to the button.
  root.addEventListener('keydown', (event) => {
    // AltGr can be reported as Ctrl+Alt, so Alt rules the shortcut out. The browser's own save is
    // stopped even while the button is disabled, when click() does nothing.
    if (event.key.toLowerCase() !== 's' || !(event.ctrlKey || event.metaKey) || event.altKey) return
    event.preventDefault()
    shell.save.click()
  })
  return shell
}

export const editorShell = () => (artifactsEditorShell ??= buildShell())

/** Null while the view holds something else. */
export const documentInView = () => (artifactsEditorShell?.root.isConnected ? shownDocument : null)

function notesHtml({ path, truncated, sourceNote }: EditorDocument) {
  const asked = getArtifactPathTranslation(path)?.inputPath
  const notes = [truncated && t('editor_truncated'), sourceNote]
  return [
    notes.map((note) => note && html`<div class="artifacts-editor-note">${note}</div>`),
    asked &&
      html`<div class="artifacts-editor-note is-translation" title="${t('editor_translated_paths', asked, path)}">${t('editor_translated', asked)}</div>`,
  ]
}

export function paintEditorHead() {
  if (!shownDocument) return
  const { path, save, notes, textArea } = editorShell()
  const label = saveLabelOf(shownDocument)
  path.textContent = path.title = textArea.ariaLabel = shownDocument.path
  save.textContent = t(label)
  save.disabled = shownDocument.readOnly || label === 'editor_saving'
  save.title = shownDocument.readOnly ? t('editor_read_only') : ''
  setHtmlIfChanged(notes, notesHtml(shownDocument))
}

/**
 * Must run before shownDocument changes, because the textarea's cursor and scroll still belong to
 * the document shown until then. A hidden textarea is skipped: it has been emptied, and its zeros
 * would replace a good place.
 */
function rememberPlainTextPlace() {
  const doc = documentInView()
  const { hidden, selectionStart: start, selectionEnd: end, scrollTop: top } = editorShell().textArea
  if (doc && !hidden) plainTextPlaces.set(doc, { start, end, top })
}

function showAsPlainText(doc: EditorDocument, isNew: boolean) {
  const { codeHost, textArea } = editorShell()
  unbindMonacoArtifactEditor()
  releaseModel(doc)
  codeHost.hidden = true
  textArea.hidden = false
  textArea.readOnly = doc.readOnly
  // Setting the value would move the cursor, so the same document with unchanged text is left
  // alone. A document without a remembered place starts with selection and scroll at 0.
  if (!isNew && textArea.value === doc.plainText) return
  const { start = 0, end = 0, top = 0 } = plainTextPlaces.get(doc) ?? {}
  textArea.value = doc.plainText
  textArea.setSelectionRange(start, end)
  textArea.scrollTop = top
}

export async function showDocument(doc: EditorDocument) {
  const render = ++renderCount
  const { root, codeHost, textArea } = editorShell()
  const isNew = doc !== shownDocument
  if (isNew) clearArtifactWriteBadge()
  rememberPlainTextPlace()
  // Unsaved text stays where it was typed, whatever its length has become.
  const isCode = (doc.dirty && doc.model !== null) || canUseMonacoEditor(doc.path, documentText(doc))
  // Unsaved text in a visible textarea stays there even when Monaco could show it, so a new render
  // doesn't take the field away in the middle of typing.
  const isBeingTyped = !isNew && doc.dirty && !textArea.hidden
  shownDocument = doc
  paintEditorHead()
  showInFileView(root)
  void refreshWorkspaceProblemsPanel()
  // A load that failed still counts as started, so a later render passes this check, meets the
  // same rejection at the await below and falls back to plain text in the catch.
  if (!isCode || isBeingTyped || !isMonacoLoadStarted()) return showAsPlainText(doc, isNew)

  textArea.hidden = true
  textArea.value = ''
  codeHost.hidden = false
  try {
    const monaco = await loadMonaco()
    if (render === renderCount) createMonacoArtifactEditor(monaco, codeHost, doc)
  } catch (error) {
    console.warn('[monaco] 改用纯文本显示:', error)
    if (render === renderCount) showAsPlainText(doc, isNew)
  }
}

export interface RenderEditorOptions {
  /** The path that the user opened, where it is not the one that was read. */
  tabPath?: string
  readOnly?: boolean
}

/** Shows a text that was just read. Edits that were made before or during the read are shown in its place. */
export function renderArtifactEditor(
  filePath: string,
  text: string,
  truncated: boolean,
  sourceNote: string,
  { tabPath = filePath, readOnly = false }: RenderEditorOptions = {},
) {
  const doc = openDocument(filePath)
  if (!doc.dirty) {
    // A text of 600,000 characters is cut to its first 500,000 and becomes read-only, because a
    // save would write that part as the whole file. One of exactly 500,000 stays uncut and
    // editable, unless the caller passes truncated or readOnly.
    doc.truncated = truncated || text.length > SHOWN_CHARS_MAX
    doc.readOnly = readOnly || doc.truncated
    doc.sourceNote = sourceNote
    takeFileText(doc, text.slice(0, SHOWN_CHARS_MAX))
  }
  syncArtifactTabAfterLoad(tabPath, { kind: 'editor', readPath: filePath })
  return showDocument(doc)
}

/**
 * Dropping the shell and the document makes documentInView null at once, even if the old root is
 * still in the page. The next editorShell call builds a new one.
 */
export function resetArtifactsEditorShell() {
  renderCount++
  disposeMonacoArtifactEditor()
  clearArtifactWriteBadge()
  shownDocument = null
  artifactsEditorShell = undefined
}

/** The component's own menus take a language only when it is loaded. */
export function restartCodeEditor() {
  // Keeps a render that is still waiting from creating an editor with the component of the
  // language before. The models are released before showDocument asks for Monaco in the current
  // language; with no document in view, nothing is drawn again.
  renderCount++
  disposeMonacoArtifactEditor()
  releaseAllModels()
  const doc = documentInView()
  if (doc) void showDocument(doc)
}
