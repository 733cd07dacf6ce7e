// What the daemon does for one workspace root. The methods have the names of the local gateway's and run its modules.
import { mkdir, readFile as readWholeFile, stat, unlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { codedError } from '../../../foundation/base/coded-error.ts'
import { trimmedString } from '../../../foundation/base/unknown-value.ts'
import { listDir, readFile } from '../../../foundation/core-client/fs.ts'
import { normalizeFilePathInput } from '../../../foundation/workspace/host-local.ts'
import { assertAllowedPath, remoteAllowedRoots } from '../../../foundation/workspace/path-policy.ts'
import { inFolder, shellQuoteSingle } from '../../../foundation/workspace/remote-path.ts'
import { requireWorkspaceFolder } from '../../../foundation/workspace/workspace-folder.ts'
import { runShell } from '../../commands/shell-runner.ts'
import { type ArtifactScanOptions, createLocalScanIo, scanRecentArtifactFiles } from '../../files/artifact-scan.ts'
import { decodeWriteData, encodingToKeep } from '../../files/file-content.ts'
import { replaceFileContent } from '../../files/file-replace.ts'
import { type EditArgs, runEditFile, toEditableText } from '../../files/fs-edit.ts'
import { computeLineDiffStats } from '../../files/line-diff.ts'
import type { ReadWindow } from '../../files/remote-fs.ts'
import { type GlobOptions, type GrepOptions, globWorkspace, grepWorkspace } from '../../files/search.ts'
import { createClientPool } from '../../lsp/client-pool.ts'
import { type LspQuery, queryLspPosition } from '../../lsp/navigate-service.ts'
import { createIndexIncrements } from './index-increments.ts'
import { createRemoteIndexCoreHandlers, RemoteIndexCoreHost } from './remote-index-core.ts'

export interface DaemonPlace {
  /** Absolute and normalised. */
  root: string
  packRoot: string
  log(line: string): void
}

export type RemoteGatewayTable = ReturnType<typeof createRemoteGatewayHandlers>

interface FileParams {
  filePath?: string
  encoding?: string
}
type ReadParams = FileParams & ReadWindow
type LspParams = LspQuery & { op?: string; filePath?: string; file_path?: string }

const remote = true

/** Starts no process: the index core and the language servers start with their first call. */
export function createRemoteGatewayHandlers(place: DaemonPlace) {
  const { root, packRoot, log } = place
  const roots = remoteAllowedRoots(root, homedir())
  const resolvePath = (input: unknown) => assertAllowedPath(normalizeFilePathInput(input, root), roots)
  const core = new RemoteIndexCoreHost(place)
  const increments = createIndexIncrements({ root, core, resolvePath, log })
  const languageServers = createClientPool({ userDataPath: join(packRoot, '.lsp'), log })

  const isInWorkspace = (path: string) => `${path}/`.startsWith(`${root}/`)

  async function read({ filePath, ...window }: ReadParams) {
    return { ...(await readFile({ ...window, filePath: resolvePath(filePath) })), remote }
  }

  async function write({ filePath, data, encoding }: FileParams & { data?: string }) {
    const path = resolvePath(filePath)
    if (typeof data !== 'string') throw codedError('FS_WRITE_INVALID_DATA', 'fs.write_file 缺少 data')
    const isText = encoding !== 'base64'
    const before = isText ? await textBefore(path) : null
    if (isInWorkspace(path)) await requireWorkspaceFolder(root)
    await mkdir(dirname(path), { recursive: true })
    await replaceFileContent(path, decodeWriteData(data, encoding))
    increments.scheduleIndexForChange({ filePath: path, encoding: isText ? 'utf8' : encoding })
    return { ok: true, path, diff: isText ? computeLineDiffStats(before, data) : null, remote }
  }

  const handlers: Record<string, (params: never) => unknown> = {
    'workspace.get': () => ({
      kind: 'local',
      workspacePath: root,
      displayPath: root,
      sshConnected: false,
      remoteGateway: true,
    }),

    'fs.read_file': read,
    'artifact.read_file': read,
    'fs.write_file': write,

    async 'fs.edit_file'(params: EditArgs) {
      const answer = await runEditFile(params, {
        readUtf8: async (filePath, maxBytes) => toEditableText(await read({ filePath, encoding: 'base64', maxBytes })),
        writeUtf8: (filePath, data, { undoBeforeText: text, encodingRead }) =>
          write({ filePath, data, encoding: encodingToKeep({ text, encoding: encodingRead }, data, filePath) }),
      })
      return { ...answer, remote }
    },

    async 'fs.mkdir'({ dirPath }: { dirPath?: string }) {
      const path = resolvePath(dirPath)
      if (isInWorkspace(path)) await requireWorkspaceFolder(root)
      await mkdir(path, { recursive: true })
      return { ok: true, path, remote }
    },

    async 'fs.list_dir'({ dirPath }: { dirPath?: string }) {
      const path = resolvePath(dirPath || root)
      await stat(`${path}/.`) // a folder that is not there must not pass for an empty one
      return listDir({ dirPath: path })
    },

    async 'fs.stat'({ filePath }: FileParams) {
      const info = await stat(resolvePath(filePath))
      return { isFile: info.isFile(), isDirectory: info.isDirectory(), size: info.size, mtimeMs: info.mtimeMs, remote }
    },

    async 'fs.delete_file'({ filePath }: FileParams) {
      const path = resolvePath(filePath)
      await unlink(path)
      increments.scheduleIndexForChange({ filePath: path, op: 'delete' })
      return { ok: true, path, remote }
    },

    'fs.grep': async (options: GrepOptions) => ({ ...(await grepWorkspace(root, options)), remote }),
    'fs.glob': async (options: GlobOptions) => ({ ...(await globWorkspace(root, options)), remote }),

    async 'artifact.list_files'({ limit, sinceMs, maxDepth }: Omit<ArtifactScanOptions, 'base'>) {
      const found = await scanRecentArtifactFiles(createLocalScanIo(), { base: root, limit, sinceMs, maxDepth })
      return { ...found, files: found.files.map((file) => ({ ...file, remote })) }
    },

    'host.exec'({ command, cwd, timeoutMs }: { command?: string; cwd?: string; timeoutMs?: number }) {
      const script = trimmedString(command)
      if (!script) throw codedError('INVALID_COMMAND', 'command 必填')
      const folder = resolvePath(cwd || root)
      // The login files may change the folder.
      return runShell(`exec bash -lc ${shellQuoteSingle(inFolder(script, folder))}`, { cwd: folder, timeoutMs })
    },

    'lsp.query'({ operation, op, filePath, file_path, line, character, query }: LspParams) {
      const file = filePath || file_path
      const position = { absPath: file && resolvePath(file), line, character }
      return queryLspPosition({ operation: operation || op, workspaceRoot: root, query, ...position }, languageServers)
    },

    'index.notify_change': increments.scheduleIndexForChange,
    ...createRemoteIndexCoreHandlers(core),
  }

  return {
    root,
    /** Each method states the parameters that it reads; they come from our own desktop. */
    async call(method: string, params: object) {
      if (!Object.hasOwn(handlers, method)) throw codedError('UNKNOWN_METHOD', method)
      return handlers[method]?.(params as never)
    },
    dispose() {
      increments.cancel()
      core.stop()
    },
  }
}

/** Only the counts of changed lines depend on it. A pipe would never end. */
async function textBefore(path: string): Promise<string | null> {
  try {
    return (await stat(path)).isFile() ? await readWholeFile(path, 'utf8') : null
  } catch {
    return null
  }
}
