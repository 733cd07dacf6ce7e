// What a session has produced on disk, for the pages that list and open it.
import { resolveHostSidecarLocalPath } from '../../foundation/home/host-sidecar.ts'
import { normalizeFilePathInput } from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { createLocalScanIo, scanRecentArtifactFiles } from '../../services/files/artifact-scan.ts'
import type { ReadWindow } from '../../services/files/remote-fs.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { readSidecarFileAt } from '../sidecar-files.ts'

export interface ScanWindow {
  /** Only files modified since then; 0 lists all. */
  sinceMs?: number
  maxDepth?: number
}

/** These serve the pages, not the agent's tools, so no permission flag applies: the roots of the call do. */
export function createArtifactHandlers({
  cwdForCall,
  getRemoteFs,
  readRootsForCall,
  readAllowedTextFile,
  sidecarReadOpts,
}: RpcHandlerDeps) {
  function listAllowedArtifactFiles(dirPath: string | undefined, limit: number | undefined, window: ScanWindow) {
    const cwd = cwdForCall()
    const base = assertAllowedPath(normalizeFilePathInput(dirPath || cwd, cwd), readRootsForCall())
    return scanRecentArtifactFiles(createLocalScanIo(), { ...window, base, limit })
  }

  return {
    async 'artifact.read_file'({
      filePath = '',
      encoding,
      offset,
      maxBytes,
    }: ReadWindow & { filePath?: string; encoding?: string }) {
      const window = { offset, maxBytes }
      // Tool output and terminal logs stay on this machine, also those of an SSH workspace.
      const kept = resolveHostSidecarLocalPath(filePath, sidecarReadOpts())
      if (kept) return readSidecarFileAt(kept, encoding, window)
      const remote = getRemoteFs()
      return remote ? remote.readFile(filePath, encoding, window) : readAllowedTextFile(filePath, encoding, window)
    },

    /** On an SSH host the base is always the workspace. */
    async 'artifact.list_files'({
      dirPath,
      limit,
      sinceMs,
      maxDepth,
    }: ScanWindow & { dirPath?: string; limit?: number }) {
      const window = { sinceMs, maxDepth }
      const remote = getRemoteFs()
      return remote ? remote.listArtifactFiles(limit, window) : listAllowedArtifactFiles(dirPath, limit, window)
    },
  } satisfies RpcHandlers
}
