// What the user has in the code editor, as a turn is told of it.
import { monacoPathKey } from '../paths.ts'
import { activeDocument, activeEditor } from './code-editor.ts'

const MONACO_OPEN_TABS_MAX = 40

export interface EditorSelection {
  startLine: number
  startColumn: number
  endLine: number
  endColumn: number
  text: string
}

export interface EditorContext {
  activeFilePath: string | null
  /** Null while nothing is selected. */
  selection: EditorSelection | null
}

/** The one shown last comes first. */
let openTabPaths: readonly string[] = []

export function rememberOpenTab(path: string) {
  const others = openTabPaths.filter((other) => monacoPathKey(other) !== monacoPathKey(path))
  openTabPaths = [path, ...others].slice(0, MONACO_OPEN_TABS_MAX)
}

export function forgetOpenTabs() {
  openTabPaths = []
}

/** The active file, then those that were in the editor before it. */
export const getMonacoEditorContextPaths = () => openTabPaths

function editorSelection(): EditorSelection | null {
  const range = activeEditor?.getSelection()
  const text = range && activeEditor?.getModel()?.getValueInRange(range)
  if (!text) return null
  const { startLineNumber: startLine, startColumn, endLineNumber: endLine, endColumn } = range
  return { startLine, startColumn, endLine, endColumn, text }
}

export function getMonacoEditorContext(): EditorContext {
  const activeFilePath = activeEditor?.getDomNode()?.isConnected ? (activeDocument?.path ?? null) : null
  return { activeFilePath, selection: activeFilePath ? editorSelection() : null }
}
