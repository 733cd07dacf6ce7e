// Keeps what is shown for the selected file in step with the disk, and leaves it alone while the disk has not changed.
// The file itself is asked for its time, not the listing: it may lie in another folder than the browsed one.

import { isPaneVisible } from '../../../frame/side-panel.ts'
import { isMonacoPathDirty } from '../editor/documents.ts'
import { isArtifactEditorFollowCurrent } from '../editor/follow.ts'
import { syncArtifactTabsWithSelection } from '../editor/tabs.ts'
import { isArtifactContentLoading } from '../store/content-loads.ts'
import {
  selectedArtifactContentMtime,
  selectedArtifactPath,
  setSelectedArtifactContentMtime,
} from '../store/session-artifacts.ts'
import { artifactPathsMatch, resolveArtifactPathInWorkspace } from '../workspace-mapping.ts'
import { isFileViewBlank } from './file-view.ts'
import { loadArtifactContent } from './load-content.ts'
import { statArtifactFile } from './read-file.ts'

const ARTIFACTS_EDITOR_MAX_STALE_MS = 30_000
/** Stands for the time of a file that can't be reached, so that its coming back is a change. */
const NO_FILE = -1

let checkedAt = 0

export const diskTimeOf = async (filePath: string) => (await statArtifactFile(filePath))?.mtimeMs || NO_FILE

/** After a save, or the next refresh would take the editor's own text for a change on disk. */
export async function syncSelectedArtifactContentMtimeFromDisk(filePath: string) {
  const mtime = await diskTimeOf(filePath)
  if (artifactPathsMatch(selectedArtifactPath, filePath)) setSelectedArtifactContentMtime(mtime)
}

const mayReload = (path: string) =>
  isPaneVisible('files') && path === selectedArtifactPath && !isArtifactContentLoading(path) && !isMonacoPathDirty(path)

export async function maybeReloadSelectedArtifactContent() {
  const path = selectedArtifactPath
  if (!path || !mayReload(path)) return
  const mapped = resolveArtifactPathInWorkspace(path)
  if (!mapped.ok) return
  checkedAt = Date.now()
  const mtime = await diskTimeOf(mapped.path)
  if (mtime !== selectedArtifactContentMtime && mayReload(path)) await loadArtifactContent(path)
}

/** After every paint of the list. It asks the disk only for a tab that came back from memory, and now and then. */
export function syncSelectedArtifactEditorFromList() {
  syncArtifactTabsWithSelection()
  const path = selectedArtifactPath
  if (!path) return
  const isOverdue = Date.now() - checkedAt > ARTIFACTS_EDITOR_MAX_STALE_MS
  if (isFileViewBlank()) void loadArtifactContent(path)
  else if ((isOverdue || !selectedArtifactContentMtime) && !isArtifactEditorFollowCurrent(path))
    void maybeReloadSelectedArtifactContent()
}
