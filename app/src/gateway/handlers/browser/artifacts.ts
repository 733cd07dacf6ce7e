// The files that browser calls write and read back, on this machine or on the call's SSH host.
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../../foundation/settings/read-limits.ts'
import { normalizeFilePathInput } from '../../../foundation/workspace/host-local.ts'
import { assertAllowedPath, isPathMissingError } from '../../../foundation/workspace/path-policy.ts'
import { defaultDownloadDir, defaultOutputName, ensureExtension } from '../../../services/browser/output-paths.ts'
import { encodeExactly } from '../../../services/files/file-content.ts'
import { fileKeyHere, fileKeyOnHost } from '../../../services/files/file-order.ts'
import { replaceFileContent } from '../../../services/files/file-replace.ts'
import { assertUserTextSeen, noteStateKnown } from '../../../services/files/known-files.ts'
import type { RemoteFs } from '../../../services/files/remote-fs.ts'
import { turnOfSession } from '../../../services/files/session-turn.ts'
import { contentId } from '../../../services/undo/undo-disk.ts'
import type { RpcHandlerDeps } from '../../handler-deps.ts'

/**
 * Writes the pictures, documents and logs that browser calls produce and reads back those needed
 * for a comparison. A named file is resolved to this machine or the host, checked against the
 * sandbox and written through `replace`, which reads the old content first and records the change
 * for undo. A file without a name gets a default one, and on this machine goes straight to the
 * disk. Reading keeps a missing file apart from one that can't be read, because only the first may
 * count as absent.
 */
const SANDBOX_LABEL = 'browser_artifact'

interface Artifact {
  content: string
  encoding: 'base64' | 'utf8'
  ext: string
  /** Names the file when the caller does not. */
  prefix: string
}

interface Place {
  remote: RemoteFs | null
  path: string
}

export function createBrowserArtifacts(deps: RpcHandlerDeps) {
  const { resolveFsTarget, assertSandboxWritable } = deps

  /**
   * What it replaces goes into the record of the turn. Last month's bill was `invoice.pdf` too, maybe by this very
   * conversation: each turn is refused anew, once.
   */
  async function replace<T>(place: Place, { content, encoding }: Artifact, write: () => Promise<T>): Promise<T> {
    const { remote, path } = place
    const session = deps.getActiveCallSessionId() ?? ''
    const turn = deps.turnUndo.runningRecord(session)
    const ids = { undoSessionId: turn?.sessionId, undoTurnId: turn?.turnId }
    // Must come before the write: the old bytes serve both the check and the undo record below. If
    // they can't be read, this throws and nothing is written.
    const before = await readIfExists(place)
    const undoPlace = await deps.locateUndoWrite(ids, path, Boolean(remote))
    const key = remote ? fileKeyOnHost(deps.resolveCallWorkspaceTarget(), path) : await fileKeyHere(path)
    const sessionId = turn?.turnId ?? turnOfSession(session)
    // Only an explicit false gives infinity. True or an unset flag falls back to the start of the
    // turn, and without a running turn `since` is undefined.
    const since = turn?.shellMutated === false ? Number.POSITIVE_INFINITY : turn?.startedAt
    // An empty file is still a Buffer and so truthy: it gets a content id like any other, and only
    // a missing file takes the other branch.
    const state = before ? contentId(before) : ''
    // A call by the user skips this check, but what it writes is noted and recorded all the same.
    if (!deps.isCallByUser())
      assertUserTextSeen(key, path, { sessionId, since, state, changedAt: undoPlace.found?.writtenAt ?? 0 })
    const answer = await write()
    const written = Buffer.from(content, encoding)
    // Only after the write has succeeded: noted earlier, a failed write would leave a state on
    // record that the file never had.
    noteStateKnown(sessionId, key, contentId(written))
    const was = before && encodeExactly(before)
    deps.captureUndoWrite({ ...ids, ...undoPlace, written, beforeText: was?.text ?? null, encoding: was?.encoding })
    return answer
  }

  async function writeOnHost(remote: RemoteFs, name: string, artifact: Artifact) {
    const path = remote.resolve(name)
    await assertSandboxWritable(path, SANDBOX_LABEL, { remote: true })
    const { content, encoding } = artifact
    const written = await replace({ remote, path }, artifact, () => remote.writeFile(name, content, encoding))
    return written.path
  }

  async function writeHere(path: string, { content, encoding }: Artifact) {
    await deps.makeFolder(dirname(path))
    await replaceFileContent(path, Buffer.from(content, encoding))
    return path
  }

  async function writeAt(filePath: string, artifact: Artifact) {
    const { remote, path, base } = resolveFsTarget(filePath)
    if (remote) return writeOnHost(remote, ensureExtension(path, artifact.ext), artifact)
    // The ending is added before the checks, so that the path that gets approved is the one that
    // is written.
    const absPath = ensureExtension(normalizeFilePathInput(path, base), artifact.ext)
    await assertSandboxWritable(absPath, SANDBOX_LABEL) // first: a folder that the user approves becomes a root
    const allowed = assertAllowedPath(absPath, deps.writeRootsForCall())
    return replace({ remote, path: allowed }, artifact, () => writeHere(allowed, artifact))
  }

  /** On this machine the place is the program's own choice, so nobody is asked. */
  function writeUnnamed(artifact: Artifact) {
    const name = defaultOutputName(artifact.prefix, artifact.ext)
    const remote = deps.getRemoteFs()
    // On a host even a default name goes through the sandbox check and the undo record. Here
    // `writeHere` is called directly, without `replace`.
    return remote ? writeOnHost(remote, name, artifact) : writeHere(join(defaultDownloadDir(), name), artifact)
  }

  async function writeArtifact(filePath: unknown, artifact: Artifact) {
    const path = await (trimmed(filePath) ? writeAt(trimmed(filePath), artifact) : writeUnnamed(artifact))
    // Counts decoded bytes, not characters: the base64 text `QUJD` has four characters and counts
    // as 3.
    return { path, bytes: Buffer.byteLength(artifact.content, artifact.encoding) }
  }

  /** Throws PATH_NOT_ALLOWED: a file out of reach is not a missing one. */
  function resolveArtifactPath(filePath: unknown) {
    const { remote, path, base } = resolveFsTarget(filePath)
    if (remote) return { remote, path: remote.resolve(path) }
    return {
      remote,
      path: assertAllowedPath(normalizeFilePathInput(path, base), deps.readRootsForCall()),
    }
  }

  async function readOnHost(remote: RemoteFs, path: string) {
    const { data, truncated } = await remote.readFile(path, 'base64', { maxBytes: ABSOLUTE_READ_MAX_BYTES })
    // A file that was cut off must neither be compared as a whole picture nor be recorded as the
    // state before a write.
    if (truncated) throw codedError('BASELINE_TOO_LARGE', `基准图过大，无法完整读取：${path}`)
    return Buffer.from(data, 'base64')
  }

  /** What can't be read must not be replaced. */
  async function readIfExists({ remote, path }: Place) {
    try {
      // The await belongs inside the try: a promise returned as it is would reject past the catch,
      // and a missing file would come out as a failure.
      return await (remote ? readOnHost(remote, path) : readFile(path))
    } catch (error) {
      if (isPathMissingError(error)) return null
      throw error
    }
  }

  /** Null for an empty file too. */
  async function readArtifactIfExists(place: Place) {
    const bytes = await readIfExists(place)
    // A comparison thus takes an empty file for no baseline, whereas `replace` calls
    // `readIfExists` and sees content that is about to be replaced.
    return bytes?.length ? bytes : null
  }

  return { writeArtifact, resolveArtifactPath, readArtifactIfExists }
}
