// Keeps what is shown for the selected file in step with the disk, and leaves it alone while the disk has not changed.
import { gatewayCall } from '../../../core/gateway.ts'
import { isArtifactContentLoading } from '../store/content-loads.ts'
import { artifactsDirEntries } from '../store/listing-cache.ts'
import { selectedArtifactPath, setSelectedArtifactContentMtime } from '../store/session-artifacts.ts'
import { artifactPathsMatch, artifactRpcParams } from '../workspace-mapping.ts'

export const findArtifactEntry = (path: string) =>
  artifactsDirEntries.find((row) => row.kind === 'file' && artifactPathsMatch(row.path, path))

/** After a save, or the next refresh would take the editor's own text for a change on disk. */
export async function syncSelectedArtifactContentMtimeFromDisk(filePath: string) {
  try {
    const { mtimeMs } = await gatewayCall('fs.stat', await artifactRpcParams({ filePath }))
    if (mtimeMs && artifactPathsMatch(selectedArtifactPath, filePath)) setSelectedArtifactContentMtime(mtimeMs)
    return Boolean(mtimeMs)
  } catch {
    return false
  }
}

export function syncSelectedArtifactEditorFromList() {
  if (!selectedArtifactPath || isArtifactContentLoading(selectedArtifactPath)) return
}
