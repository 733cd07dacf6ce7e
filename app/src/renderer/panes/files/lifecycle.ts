// What the files pane lets go of when its session, its workspace or one of its files goes away.
// Unsaved text outlives all of it: the editor keeps that.

import { emitPageEvent } from '../../core/page-events.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import { resetProductsScan } from '../artifacts/products-scan.ts'
import { resetArtifactsTabs } from './editor/tabs.ts'
import { paintArtifactsFileList, renderArtifactsList } from './list/file-list.ts'
import { scheduleArtifactsUiRefresh } from './refresh.ts'
import { artifactsDirEntries, dropListingCache, setArtifactsDirEntries } from './store/listing-cache.ts'
import {
  applyArtifactBucketToGlobals,
  selectedArtifactPath,
  setSelectedArtifactPath,
} from './store/session-artifacts.ts'
import { forgetTracedArtifacts } from './store/trace-artifacts.ts'
import { clearArtifactsFileView } from './view/file-view.ts'
import { artifactPathsMatch } from './workspace-mapping.ts'

/** Tabs that were kept across workspaces would make one of a local and a remote file of the same path. */
function teardownArtifactsCodeEditor() {
  resetArtifactsTabs()
  clearArtifactsFileView()
}

/** What was listed and opened no longer holds. The session's files stay, and its selected file is read again. */
export function invalidateWorkspaceArtifacts() {
  dropListingCache()
  paintArtifactsFileList() // a click on a row of the place before would open that one's file
  resetProductsScan()
  teardownArtifactsCodeEditor()
  scheduleArtifactsUiRefresh('full')
  emitPageEvent('zolvar:files-settled', null)
}

/** After the viewed session has changed. Within one workspace the listing and the tabs stay. */
export function switchSessionArtifacts(previousId: string) {
  applyArtifactBucketToGlobals()
  clearArtifactsFileView()
  resetProductsScan()
  if (resolveSessionWorkspacePathSync(previousId) === resolveSessionWorkspacePathSync(currentSessionId))
    scheduleArtifactsUiRefresh('full')
  else invalidateWorkspaceArtifacts()
}

/** After a session's files were put back to an earlier state. */
export function clearArtifacts(sessionId: string) {
  forgetTracedArtifacts(sessionId)
  if (sessionId === currentSessionId) invalidateWorkspaceArtifacts()
}

/** For a file that no longer exists. */
export function dropArtifactFromWorkspaceFileList(path: string) {
  setArtifactsDirEntries(artifactsDirEntries.filter((row) => !artifactPathsMatch(row.path, path)))
  if (artifactPathsMatch(selectedArtifactPath, path)) setSelectedArtifactPath(null)
  renderArtifactsList()
}
