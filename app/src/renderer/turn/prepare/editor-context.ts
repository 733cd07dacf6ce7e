// What a turn is told of the files that the user looks at. The editor speaks only for the session in view.
import type { EditorSignals } from '../../../agent/context/context-signals.ts'
import { fenced } from '../../../foundation/base/fenced-text.ts'
import { getAgentLimits } from '../../../foundation/settings/agent-limits.ts'
import { unsavedDocumentsOfWorkspace } from '../../panes/files/editor/documents.ts'
import {
  type EditorContext,
  getMonacoEditorContext,
  getMonacoEditorContextPaths,
} from '../../panes/files/editor/editor-context.ts'
import { monacoPathKey } from '../../panes/files/paths.ts'
import { getContextFilePathsForAgent } from '../../panes/files/store/change-rows.ts'
import { getSelectedArtifactPath } from '../../panes/files/store/session-artifacts.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { ctxLimitsFor } from './context-limits.ts'

export interface EditorFocus extends EditorContext {
  /** The file that is selected in the session's files pane. */
  artifactPath: string | null
  /** What the user has typed there is not in the files that the agent reads. */
  unsavedPaths: string[]
}

/** Of a turn for a peer: what the user has open or selected is not for that machine, nor what its "here" means. */
export const NO_FOCUS: EditorFocus = { activeFilePath: null, selection: null, artifactPath: null, unsavedPaths: [] }

export function editorFocusOf(sessionId: string): EditorFocus {
  const isViewed = sessionId === currentSessionId
  const editor = isViewed ? getMonacoEditorContext() : { activeFilePath: null, selection: null }
  const unsavedPaths = isViewed ? unsavedDocumentsOfWorkspace().map(({ path }) => path) : []
  return { ...editor, artifactPath: getSelectedArtifactPath(sessionId), unsavedPaths }
}

export const editorSignalsOf = ({ activeFilePath, selection, artifactPath }: EditorFocus): EditorSignals => ({
  hasActiveFile: Boolean(activeFilePath),
  hasSelection: Boolean(selection),
  hasArtifact: Boolean(artifactPath),
})

export function getMergedContextFilePaths(sessionId: string) {
  const editorPaths = sessionId === currentSessionId ? getMonacoEditorContextPaths() : []
  const spellings = Map.groupBy([...editorPaths, ...getContextFilePathsForAgent(sessionId)], monacoPathKey)
  return [...spellings.values()].map(([first]) => first!).slice(0, ctxLimitsFor({ sessionId }).OPEN_FILES_MAX)
}

function cappedSelection(text: string) {
  const max = getAgentLimits().editorSelectionMax
  return text.length > max ? `${text.slice(0, max).toWellFormed()}\n…（已截断，原文 ${text.length} 字符）` : text
}

const unsavedLine = (paths: string[]) =>
  paths.length > 0 && `用户在编辑器里有还没保存的修改，磁盘上的是旧内容，要改先请他保存：${paths.join('、')}`

export const buildEditorContextBlock = (focus: EditorFocus) =>
  [focusBlock(focus), unsavedLine(focus.unsavedPaths)].filter(Boolean).join('\n')

function focusBlock({ activeFilePath, selection, artifactPath }: EditorFocus) {
  if (selection)
    return [
      '【编辑器上下文 · 当前焦点】',
      `当前文件：${activeFilePath}`,
      `选区：L${selection.startLine}:${selection.startColumn}-L${selection.endLine}:${selection.endColumn}`,
      fenced(cappedSelection(selection.text)),
    ].join('\n')
  if (activeFilePath) return `【编辑器】${activeFilePath}`
  if (!artifactPath) return ''
  return [
    '【编辑器上下文 · 侧栏选中】',
    `当前关注文件：${artifactPath}`,
    '说明：文件已在侧栏选中；优先基于此文件修 bug，必要时 fs_read_file。',
  ].join('\n')
}
