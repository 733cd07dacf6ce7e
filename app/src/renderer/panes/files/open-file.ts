// The ways into the files pane from outside it: a file that the user points at, and the first file of a workspace.

import { gwState } from '../../core/gateway.ts'
import { getSidePanelTab, isOtherPaneInUse, isSidePanelOpen, openSidePanel } from '../../frame/side-panel.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { getMergedContextFilePaths } from '../../turn/prepare/editor-context.ts'
import { revealMonacoLine } from './editor/code-editor.ts'
import { isMonacoPathDirty } from './editor/documents.ts'
import { openArtifactTab } from './editor/tabs.ts'
import { refreshArtifactsDirectory } from './list/directory-listing.ts'
import { resolveBrowseDirAbs } from './paths.ts'
import { warmWorkspaceDiagnostics } from './problems/problems-list.ts'
import { workspaceArtifacts } from './store/listing-cache.ts'
import { selectedArtifactPath } from './store/session-artifacts.ts'
import { statArtifactFile } from './view/read-file.ts'
import {
  absolutePathInViewedWorkspace,
  artifactPathsMatch,
  getWorkspaceContext,
  type WorkspacePlace,
} from './workspace-mapping.ts'

const DEFAULT_EDITOR_REL_CANDIDATES = ['AGENTS.md', 'README.md', 'readme.md', 'package.json']
const WARMED_FILES = 8
const CODE_FILE_EXT_RE = /\.(?:tsx?|jsx?|[mc]js|vue|py|go|rs|java|cs|cpp|c|h|md|json|ya?ml)$/i

/** The path may have been written from another machine's point of view. Unsaved text is shown as it is. */
export async function openArtifactFileAtLine(filePath: string, line = 1, column = 1) {
  const path = absolutePathInViewedWorkspace(filePath)
  if (!path) return
  openSidePanel({ tab: 'files' })
  if (!isMonacoPathDirty(path)) await openArtifactTab(path, { force: true, authoritative: true })
  else if (!artifactPathsMatch(selectedArtifactPath, path)) await openArtifactTab(path)
  if (artifactPathsMatch(selectedArtifactPath, path)) revealMonacoLine(line, column)
}

async function pickDefaultEditorFile({ root, kind }: WorkspacePlace) {
  const paths = DEFAULT_EDITOR_REL_CANDIDATES.map((rel) => resolveBrowseDirAbs(root, rel, kind))
  const [stats] = await Promise.all([Promise.all(paths.map(statArtifactFile)), refreshArtifactsDirectory('')])
  return (
    paths.find((_, at) => stats[at]?.isFile) ??
    workspaceArtifacts().find(({ name }) => CODE_FILE_EXT_RE.test(name))?.path
  )
}

const shownPane = () => isSidePanelOpen() && getSidePanelTab()

/** Shows a newly bound workspace, so that the editor has context to give before the first message. */
export async function ensureDefaultWorkspaceEditor() {
  const sessionId = currentSessionId
  const paneBefore = shownPane()
  const context = gwState.authed && (await getWorkspaceContext())
  if (!context || (context.kind === 'ssh' && !context.sshConnected)) return
  const file = await pickDefaultEditorFile(context)
  if (sessionId !== currentSessionId) return
  // A pane that the user has turned to meanwhile stays, and one in which he types: the agent may have moved the session.
  if (!isOtherPaneInUse('files') && (!shownPane() || shownPane() === paneBefore)) openSidePanel({ tab: 'files' })
  if (file && !selectedArtifactPath) await openArtifactTab(file, { unasked: true })
  if (file) void warmWorkspaceDiagnostics([file, ...getMergedContextFilePaths(sessionId).slice(0, WARMED_FILES)])
}
