// The files that browser calls write and read back, on this machine or on the call's SSH host.
import { statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { trimmed } from '../../../foundation/base/unknown-value.ts'
import { ABSOLUTE_READ_MAX_BYTES } from '../../../foundation/settings/read-limits.ts'
import { normalizeFilePathInput } from '../../../foundation/workspace/host-local.ts'
import { assertAllowedPath, isPathMissingError } from '../../../foundation/workspace/path-policy.ts'
import { defaultDownloadDir, defaultOutputName, ensureExtension } from '../../../services/browser/output-paths.ts'
import { fileKeyHere } from '../../../services/files/file-order.ts'
import { fileState, fileStateOf, replaceFileContent } from '../../../services/files/file-replace.ts'
import { assertUserTextSeen, noteStateKnown } from '../../../services/files/known-files.ts'
import type { RemoteFs } from '../../../services/files/remote-fs.ts'
import { turnOfSession } from '../../../services/files/session-turn.ts'
import type { RpcHandlerDeps } from '../../handler-deps.ts'

const SANDBOX_LABEL = 'browser_artifact'

interface Artifact {
  content: string
  encoding: 'base64' | 'utf8'
  ext: string
  /** Names the file when the caller does not. */
  prefix: string
}

export function createBrowserArtifacts(deps: RpcHandlerDeps) {
  const { resolveFsTarget, assertSandboxWritable } = deps

  async function writeOnHost(remote: RemoteFs, name: string, { content, encoding }: Artifact) {
    const path = remote.resolve(name)
    await assertSandboxWritable(path, SANDBOX_LABEL, { remote: true })
    const write = { filePath: path, remote: true, written: Buffer.from(content, encoding) }
    const { path: writtenPath } = await deps.writeForTurn(deps.getActiveCallSessionId(), write, () =>
      remote.writeFile(name, content, encoding),
    )
    return writtenPath
  }

  async function writeHere(path: string, { content, encoding }: Artifact) {
    await deps.makeFolder(dirname(path))
    await replaceFileContent(path, Buffer.from(content, encoding))
    return path
  }

  /** Last month's bill was `invoice.pdf` too, maybe by this very conversation: each turn is refused anew, once. */
  async function writeDocument(path: string, artifact: Artifact) {
    const session = deps.getActiveCallSessionId() ?? ''
    const turn = deps.turnUndo.runningRecord(session)
    const [sessionId, key] = [turn?.turnId ?? turnOfSession(session), await fileKeyHere(path)]
    const info = statSync(path, { throwIfNoEntry: false })
    const seen = { sessionId, since: turn?.createdAt, state: fileStateOf(info), changedAt: info?.ctimeMs }
    assertUserTextSeen(key, path, seen)
    await writeHere(path, artifact)
    noteStateKnown(sessionId, key, fileState(path))
    return path
  }

  async function writeAt(filePath: string, artifact: Artifact) {
    const { remote, path, base } = resolveFsTarget(filePath)
    if (remote) return writeOnHost(remote, ensureExtension(path, artifact.ext), artifact)
    const absPath = ensureExtension(normalizeFilePathInput(path, base), artifact.ext)
    await assertSandboxWritable(absPath, SANDBOX_LABEL) // first: a folder that the user approves becomes a root
    const allowed = assertAllowedPath(absPath, deps.writeRootsForCall())
    const writeIt = artifact.ext === 'pdf' && !deps.isCallByUser() ? writeDocument : writeHere
    const write = { filePath: allowed, remote: false, written: Buffer.from(artifact.content, artifact.encoding) }
    return deps.writeForTurn(deps.getActiveCallSessionId(), write, () => writeIt(allowed, artifact))
  }

  /** On this machine the place is the program's own choice, so nobody is asked. */
  function writeUnnamed(artifact: Artifact) {
    const name = defaultOutputName(artifact.prefix, artifact.ext)
    const remote = deps.getRemoteFs()
    return remote ? writeOnHost(remote, name, artifact) : writeHere(join(defaultDownloadDir(), name), artifact)
  }

  async function writeArtifact(filePath: unknown, artifact: Artifact) {
    const path = await (trimmed(filePath) ? writeAt(trimmed(filePath), artifact) : writeUnnamed(artifact))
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
    if (truncated) throw codedError('BASELINE_TOO_LARGE', `基准图过大，无法完整读取：${path}`)
    return Buffer.from(data, 'base64')
  }

  /** Null only for a missing or empty file: a baseline that can't be read must not be replaced by a new one. */
  async function readArtifactIfExists({ remote, path }: ReturnType<typeof resolveArtifactPath>) {
    try {
      const bytes = await (remote ? readOnHost(remote, path) : readFile(path))
      return bytes.length ? bytes : null
    } catch (error) {
      if (isPathMissingError(error)) return null
      throw error
    }
  }

  return { writeArtifact, resolveArtifactPath, readArtifactIfExists }
}
