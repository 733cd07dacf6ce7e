// The window's one code editor instance. Showing another file only binds that file's model to it.
import type { editor } from 'monaco-editor'
import { wireCodeEditorSelectionDrag } from '../../../composer/selection-drag.ts'
import { type EditorDocument, ensureModel } from './documents.ts'
import { rememberOpenTab } from './editor-context.ts'
import type { Monaco } from './monaco.ts'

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
    minimap: { enabled: false },
    scrollBeyondLastLine: false,
    fontSize: 13,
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
    unicodeHighlight: { ambiguousCharacters: false }, // it would frame every Chinese comma
    unusualLineTerminators: 'off', // it would offer to change the file in a blocking box
    dropIntoEditor: { enabled: false }, // a selection on its way to the composer may be let go here
  }
}

/** Leaves the instance without a file. */
export function unbindMonacoArtifactEditor() {
  endGotoLineFlash?.()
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
    wireCodeEditorSelectionDrag(activeEditor)
  }
  activeEditor.updateOptions({ readOnly: doc.readOnly })
  if (activeDocument !== doc) {
    unbindMonacoArtifactEditor()
    activeEditor.layout() // the host may just have been shown, and the lines wrap at its width
    activeEditor.setModel(ensureModel(monaco, doc))
    activeEditor.restoreViewState(doc.viewState)
    activeDocument = doc
    rememberOpenTab(doc.path)
  }
  if (pendingGotoLine) revealMonacoLine(...pendingGotoLine)
}

/** Jumps to the position and flashes its line. While no file is in the editor, that happens in the next one. */
export function revealMonacoLine(line = 1, column = 1) {
  const model = activeEditor?.getModel()
  pendingGotoLine = model ? null : [line, column]
  if (!activeEditor || !model) return
  const position = model.validatePosition({ lineNumber: line, column })
  const { lineNumber } = position
  activeEditor.setPosition(position)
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
