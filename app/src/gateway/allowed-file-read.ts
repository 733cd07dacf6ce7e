// The bounded read of a file on this machine, wherever the call may read.
import { readFile } from '../foundation/core-client/fs.ts'
import { normalizeFilePathInput } from '../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../foundation/workspace/path-policy.ts'
import type { FileReadResult, ReadWindow } from '../services/files/remote-fs.ts'

export interface AllowedFileReadDeps {
  cwdForCall: () => string | null
  readRootsForCall: () => string[]
}

export type AllowedFileRead = ReturnType<typeof createAllowedFileRead>

export function createAllowedFileRead({ cwdForCall, readRootsForCall }: AllowedFileReadDeps) {
  /** Throws PATH_NOT_ALLOWED. The window isn't moved to whole characters. */
  return async function readAllowedTextFile(
    filePath: string,
    encoding?: string,
    window: ReadWindow = {},
  ): Promise<FileReadResult> {
    const path = assertAllowedPath(normalizeFilePathInput(filePath, cwdForCall()), readRootsForCall())
    return readFile({ ...window, filePath: path, encoding })
  }
}
