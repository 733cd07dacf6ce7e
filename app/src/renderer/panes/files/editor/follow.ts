// The editor shows what the agent writes, taken from the run's trace without a read.
import type { TraceTool } from '../../../../foundation/messages/run-events.ts'
import { isPaneVisible } from '../../../frame/side-panel.ts'
import { currentSessionId } from '../../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../../sessions/session-workspace.ts'
import { tracePrefs } from '../../../trace/trace-prefs.ts'
import {
  isEditToolName,
  parseWriteToolContentArg,
  resolveToolArgsFromTrace,
} from '../../../trace/tools/tool-args.ts'
import { artifactPathFromTool } from '../store/tool-paths.ts'
import { artifactsWorkspaceRoot } from '../store/listing-cache.ts'
import { absolutePathIn, applyWorkspaceArtifactPath, workspacePlaceOf } from '../workspace-mapping.ts'
import { activeDocument } from './code-editor.ts'
import { documentText, type EditorDocument, findDocument, showText, takeFileText } from './documents.ts'
import { documentInView } from './editor-shell.ts'
import { toEditorText } from './file-text.ts'
import { clearArtifactWriteBadge, paintArtifactWriteBadge } from './write-badge.ts'

const ARTIFACT_FOLLOW_MAX_CHARS = 400_000
const ARTIFACT_FOLLOW_FRESH_MS = 3000

interface ArtifactFollowWrite {
  /** The whole new text of the file. Null for a write that has ended without one: it failed, or the row has only a part. */
  text: string | null
  pending: boolean
}

let artifactFollowLastApplied = new WeakMap<EditorDocument, { text: string; at: number; pending: boolean }>()
/** For the next frame, the newest of each file. */
const pendingWrites = new Map<EditorDocument, ArtifactFollowWrite>()

function wholeNewText(tool: TraceTool) {
  if (tool.failed || tool.diff?.textTruncated) return null
  const { content, encoding } = resolveToolArgsFromTrace(tool)
  const text = tool.diff?.afterText ?? (encoding === 'base64' ? '' : parseWriteToolContentArg(content))
  return text && text.length <= ARTIFACT_FOLLOW_MAX_CHARS ? text : null
}

/** Never by the end of a path: that could be another file of the same name. */
function documentOfWrite(tool: TraceTool) {
  const place = workspacePlaceOf(resolveSessionWorkspacePathSync(currentSessionId) ?? artifactsWorkspaceRoot)
  return findDocument(absolutePathIn(place, applyWorkspaceArtifactPath(artifactPathFromTool(tool), place)))
}

/** While the tool still runs, only a text that adds to the end is shown: anything else would flicker. */
function follow(doc: EditorDocument, text: string, pending: boolean) {
  const shown = toEditorText(text)
  if (!pending) takeFileText(doc, text)
  else if (shown.startsWith(documentText(doc))) showText(doc, shown)
  else return
  artifactFollowLastApplied.set(doc, { text: shown, at: performance.now(), pending })
}

/** The file never got the text that was shown ahead of the write. */
function takeBack(doc: EditorDocument) {
  if (!artifactFollowLastApplied.get(doc)?.pending) return
  artifactFollowLastApplied.delete(doc)
  takeFileText(doc, doc.fileText)
}

function applyArtifactFollowPayload(doc: EditorDocument, { text, pending }: ArtifactFollowWrite) {
  if (!doc.model || doc.readOnly) return
  const isShown = doc === documentInView() && doc === activeDocument
  if (text === null) {
    takeBack(doc)
    if (isShown && !doc.dirty) clearArtifactWriteBadge()
    return
  }
  if (!doc.dirty) follow(doc, text, pending)
  if (isShown && isPaneVisible('files')) paintArtifactWriteBadge(doc.dirty ? 'paused' : pending ? 'writing' : 'done')
}

function applyPendingWrites() {
  for (const [doc, write] of pendingWrites) applyArtifactFollowPayload(doc, write)
  pendingWrites.clear()
}

/** Takes the rows of the viewed session's live run, each once and as it appears: later its text may be stale. */
export function followArtifactEditorOnWrite(tools: readonly TraceTool[]) {
  if (!tracePrefs.followWrites) return
  for (const tool of tools) {
    const doc = isEditToolName(tool.name) && documentOfWrite(tool)
    if (!doc) continue
    const write = { text: wholeNewText(tool), pending: Boolean(tool.pending) }
    if (write.pending && write.text === null) continue
    if (!pendingWrites.size) requestAnimationFrame(applyPendingWrites)
    pendingWrites.set(doc, write)
  }
}

/** Whether a read of the file now could undo what was just followed. */
export function isArtifactEditorFollowCurrent(filePath: string) {
  const doc = findDocument(filePath)
  const applied = doc && artifactFollowLastApplied.get(doc)
  return !!applied && performance.now() - applied.at <= ARTIFACT_FOLLOW_FRESH_MS && documentText(doc) === applied.text
}

export function resetArtifactFollowState() {
  artifactFollowLastApplied = new WeakMap()
  pendingWrites.clear()
}
