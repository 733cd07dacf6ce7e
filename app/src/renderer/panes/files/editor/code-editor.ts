// The window's one code editor instance. Showing another file only binds that file's model to it.

import type { editor } from 'monaco-editor'
import { wireCodeEditorSelectionDrag } from '../../../composer/selection-drag.ts'
import { startDocumentSync, stopDocumentSync } from '../problems/document-sync.ts'
import { type EditorDocument, ensureModel } from './documents.ts'
import { rememberOpenTab } from './editor-context.ts'
import type { Monaco } from './monaco.ts'

const FONT_SIZE_PX = 13
const GOTO_LINE_FLASH_MS = 2600
const DEFAULT_SCROLLBAR_PX = 8

export let activeEditor: editor.IStandaloneCodeEditor | null = null
/** The one whose model the editor shows. */
export let activeDocument: EditorDocument | null = null
let pendingGotoLine: [line: number, column: number] | null = null
let endGotoLineFlash: (() => void) | undefined

function editorOptions(): editor.IStandaloneEditorConstructionOptions {
  const width = Number.parseInt(getComputedStyle(document.documentElement).getPropertyValue('--scrollbar-size'), 10)
  const scrollbarSize = width > 0 ? width : DEFAULT_SCROLLBAR_PX
  return {
    model: null,
    automaticLayout: true,
    fixedOverflowWidgets: true, // suggestions are wider than the pane
    minimap: { enabled: false },
    scrollBeyondLastLine: false,
    contextmenu: false, // its own may not read the clipboard; the window's can paste
    fontFamily: getComputedStyle(document.documentElement).getPropertyValue('--mono'),
    lineNumbersMinChars: 3,
    wordWrap: 'on',
    tabSize: 2,
    padding: { top: 8, bottom: 8 },
    overviewRulerLanes: 0,
    overviewRulerBorder: false,
    hideCursorInOverviewRuler: true,
    renderLineHighlight: 'line',
    selectionHighlight: false,
    scrollbar: {
      vertical: 'auto',
      horizontal: 'hidden',
      verticalScrollbarSize: scrollbarSize,
      horizontalScrollbarSize: scrollbarSize,
      useShadows: false,
    },
    // Each of these goes through the whole file as it opens.
    stickyScroll: { enabled: false },
    inlayHints: { enabled: 'off' },
    codeLens: false,
    defaultColorDecorators: 'never',
    bracketPairColorization: { enabled: false },
    unicodeHighlight: { ambiguousCharacters: false }, // it would frame every Chinese comma
    unusualLineTerminators: 'off', // it would offer to change the file in a blocking box
    dropIntoEditor: { enabled: false }, // a selection on its way to the composer may be let go here
  }
}

/** Under the page's zoom the editor misplaces its popups. So it is taken out of the zoom, and its font grows instead. */
export function matchPageZoom() {
  const zoom = document.documentElement.currentCSSZoom
  activeEditor?.getContainerDomNode().style.setProperty('zoom', String(1 / zoom))
  activeEditor?.updateOptions({ fontSize: FONT_SIZE_PX * zoom })
}

/** Leaves the instance without a file. */
export function unbindMonacoArtifactEditor() {
  endGotoLineFlash?.()
  stopDocumentSync()
  if (activeDocument) activeDocument.viewState = activeEditor?.saveViewState() ?? activeDocument.viewState
  activeEditor?.setModel(null)
  activeDocument = null
}

export function disposeMonacoArtifactEditor() {
  unbindMonacoArtifactEditor()
  activeEditor?.dispose()
  activeEditor = null
}

export function createMonacoArtifactEditor(monaco: Monaco, host: HTMLElement, doc: EditorDocument) {
  if (!activeEditor) {
    activeEditor = monaco.editor.create(host, editorOptions())
    matchPageZoom()
    wireCodeEditorSelectionDrag(activeEditor)
  }
  activeEditor.updateOptions({ readOnly: doc.readOnly })
  if (activeDocument !== doc) {
    unbindMonacoArtifactEditor()
    activeEditor.layout() // the host may just have been shown, and the lines wrap at its width
    const model = ensureModel(monaco, doc)
    activeEditor.setModel(model)
    activeEditor.restoreViewState(doc.viewState)
    activeDocument = doc
    rememberOpenTab(doc.path)
    startDocumentSync(monaco, doc, model)
  }
  if (pendingGotoLine) revealMonacoLine(...pendingGotoLine)
}

/** Jumps to the position and flashes its line. While no file is in the editor, that happens in the next one. */
export function revealMonacoLine(line = 1, column = 1) {
  const model = activeEditor?.getModel()
  pendingGotoLine = model ? null : [line, column]
  if (!activeEditor || !model) return
  const { lineNumber } = model.validatePosition({ lineNumber: line, column })
  activeEditor.setPosition({ lineNumber, column })
  activeEditor.revealLineInCenter(lineNumber)
  activeEditor.focus()

  endGotoLineFlash?.()
  const flash = activeEditor.createDecorationsCollection([
    {
      range: { startLineNumber: lineNumber, startColumn: 1, endLineNumber: lineNumber, endColumn: 1 },
      options: { isWholeLine: true, className: 'monaco-goto-line-highlight' },
    },
  ])
  const timer = setTimeout(() => endGotoLineFlash?.(), GOTO_LINE_FLASH_MS)
  endGotoLineFlash = () => {
    clearTimeout(timer)
    flash.clear()
    endGotoLineFlash = undefined
  }
}
