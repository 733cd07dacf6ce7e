// The editor shows what the agent writes, taken from the run's trace without a read.

import type { TraceTool } from '../../../../foundation/messages/run-events.ts'
import { isPaneVisible } from '../../../frame/side-panel.ts'
import type { SessionActiveRun } from '../../../sessions/chat-state.ts'
import { currentSessionId, sessionActiveRuns } from '../../../sessions/chat-state.ts'
import { isEditToolName, parseWriteToolContentArg, resolveToolArgsFromTrace } from '../../../trace/tools/tool-args.ts'
import { tracePrefs } from '../../../trace/trace-prefs.ts'
import { setSelectedArtifactContentMtime } from '../store/session-artifacts.ts'
import { artifactPathFromTool } from '../store/tool-paths.ts'
import { absolutePathInViewedWorkspace } from '../workspace-mapping.ts'
import { documentText, type EditorDocument, findDocument, showText, takeFileText } from './documents.ts'
import { documentInView } from './editor-shell.ts'
import { toEditorText } from './file-text.ts'
import { isActiveDocument } from './tabs.ts'
import { clearArtifactWriteBadge, isWriteBadgeShown, paintArtifactWriteBadge } from './write-badge.ts'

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
const toldWrites = new WeakMap<SessionActiveRun, Set<string>>()

function wholeNewText(tool: TraceTool) {
  if (tool.failed || tool.diff?.textTruncated) return null
  const { content, encoding } = resolveToolArgsFromTrace(tool)
  const text = tool.diff?.afterText ?? (encoding === 'base64' ? '' : parseWriteToolContentArg(content))
  return text && text.length <= ARTIFACT_FOLLOW_MAX_CHARS ? text : null
}

/** While the tool still runs, only a text that adds to the end is shown: anything else would flicker. */
function follow(doc: EditorDocument, text: string, pending: boolean) {
  const shown = toEditorText(text)
  if (!pending) takeFileText(doc, text)
  else if (shown.startsWith(documentText(doc))) showText(doc, shown)
  else return
  artifactFollowLastApplied.set(doc, { text: shown, at: performance.now(), pending })
  if (isActiveDocument(doc)) setSelectedArtifactContentMtime(0) // the disk has the last word
}

export const forgetFollowedText = (doc: EditorDocument) => artifactFollowLastApplied.delete(doc)

/** Only the last followed text is replaced. After a pause the file is read, and the next write is followed again. */
function isPaused(doc: EditorDocument, text: string) {
  const [shown, followed] = [documentText(doc), artifactFollowLastApplied.get(doc)?.text]
  return doc.dirty || (followed !== undefined && shown !== followed && shown !== toEditorText(text))
}

function applyArtifactFollowPayload(doc: EditorDocument, { text, pending }: ArtifactFollowWrite) {
  if (!doc.model || doc.readOnly) return
  const isShown = doc === documentInView() && isPaneVisible('files')
  if (text === null) {
    // What was shown ahead of the write may never have reached the file.
    if (artifactFollowLastApplied.get(doc)?.pending) takeFileText(doc, doc.fileText)
    forgetFollowedText(doc)
    if (doc === documentInView() && !doc.dirty) clearArtifactWriteBadge()
    return
  }
  const paused = isPaused(doc, text)
  if (!paused) follow(doc, text, pending)
  else if (!pending) forgetFollowedText(doc)
  if (isShown) paintArtifactWriteBadge(paused ? 'paused' : pending ? 'writing' : 'done')
  else if (doc === documentInView()) clearArtifactWriteBadge()
}

function applyPendingWrites() {
  for (const [doc, write] of pendingWrites) applyArtifactFollowPayload(doc, write)
  pendingWrites.clear()
}

/** A run tells its rows again when it ends. By then a command may have changed the file, and their texts are stale. */
function isNews(run: SessionActiveRun, path: string, { text, pending }: ArtifactFollowWrite) {
  const told = toldWrites.get(run) ?? new Set()
  const write = `${path}\n${pending}\n${text}`
  if (told.has(write)) return false
  toldWrites.set(run, told.add(write))
  return true
}

/** Takes the new tool rows of a live run. Tabs in the background follow too. */
export function followArtifactEditorOnWrite(tools: readonly TraceTool[], sessionId: string) {
  const run = sessionActiveRuns.get(sessionId)
  if (!run || !tracePrefs.followWrites) return
  for (const tool of tools.filter(({ name }) => isEditToolName(name))) {
    const path = artifactPathFromTool(tool)
    const write = { text: wholeNewText(tool), pending: Boolean(tool.pending) }
    const isDue = write.text === null ? !write.pending : isNews(run, path, write)
    // Never by the end of a path: that could be another file of the same name.
    const doc = isDue && sessionId === currentSessionId && findDocument(absolutePathInViewedWorkspace(path))
    if (!doc) continue
    if (!pendingWrites.size) requestAnimationFrame(applyPendingWrites)
    pendingWrites.set(doc, write)
  }
}

/** However a run has ended, a text that was shown ahead of its write is not the file's. */
export function settleArtifactFollow() {
  applyPendingWrites()
  const doc = documentInView()
  if (doc && isWriteBadgeShown('writing')) applyArtifactFollowPayload(doc, { text: null, pending: false })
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
