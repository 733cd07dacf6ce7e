// What the files pane lets go of when its session, its workspace or one of its files goes away.
import { resetProductsScan } from '../artifacts/products-scan.ts'
import { renderArtifactsList } from './list/file-list.ts'
import { scheduleArtifactsUiRefresh } from './refresh.ts'
import { cancelArtifactContentLoads } from './store/content-loads.ts'
import { artifactsDirEntries, dropListingCache, setArtifactsDirEntries } from './store/listing-cache.ts'
import {
  forgetSessionArtifacts,
  removeSessionArtifact,
  selectedArtifactPath,
  setSelectedArtifactPath,
} from './store/session-artifacts.ts'
import { clearArtifactsFileView } from './view/file-view.ts'
import { artifactPathsMatch } from './workspace-mapping.ts'

/** The pane's workspace is no longer the one that was listed. The session's files and its selection stay. */
export function invalidateWorkspaceArtifacts() {
  dropListingCache()
  resetProductsScan()
  clearArtifactsFileView()
  scheduleArtifactsUiRefresh('full')
}

/** After the files of the viewed session were put back. */
export function clearArtifacts() {
  cancelArtifactContentLoads()
  forgetSessionArtifacts()
}

/** For a file that no longer exists. */
export function dropArtifactFromWorkspaceFileList(path: string, { keepSession = false } = {}) {
  if (!keepSession) removeSessionArtifact(path)
  setArtifactsDirEntries(artifactsDirEntries.filter((row) => !artifactPathsMatch(row.path, path)))
  if (artifactPathsMatch(selectedArtifactPath, path)) setSelectedArtifactPath(null)
  renderArtifactsList()
}
