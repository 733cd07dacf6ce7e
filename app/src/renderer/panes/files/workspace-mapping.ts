// The workspace of the files pane, and the one mapping of a path into it.
// A path maps by a fixed rule or is refused: a guess would open another file, and a save would write over it.
import { withSlashes } from '../../../foundation/base/slashes.ts'
import { messageOf } from '../../../foundation/base/unknown-value.ts'
import { isLocalPathRef } from '../../../foundation/workspace/host-local.ts'
import { isRemoteWorkspacePath, projectWorkspacePath } from '../../../foundation/workspace/target.ts'
import type { ResolvePathResult } from '../../../gateway/handlers/workspace.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { withSessionRpcScope } from '../../core/rpc-scope.ts'
import { currentSessionId } from '../../sessions/chat-state.ts'
import { resolveSessionWorkspacePathSync } from '../../sessions/session-workspace.ts'
import { pathsMatch } from '../../trace/tools/tool-args.ts'
import { t } from '../../ui/i18n.ts'
import {
  extractRemotePathFromSshUri,
  isAbsolutePath,
  isUnderPosixRoot,
  joinPosixPath,
  monacoPathKey,
  normalizePosixRoot,
  pathBelowRoot,
  resolveBrowseDirAbs,
  type WorkspaceKind,
} from './paths.ts'
import { artifactsWorkspaceKind, artifactsWorkspaceRoot } from './store/listing-cache.ts'

export interface WorkspacePlace {
  kind: WorkspaceKind
  /** The local folder, or the folder on the SSH host. */
  root: string
}

export interface FilesWorkspaceContext extends WorkspacePlace {
  /** As the session stores it. */
  workspacePath: string
  /** Of the main process's present workspace, whichever host that is. */
  sshConnected: boolean
}

export type ArtifactPathResolution = { ok: true; path: string } | { ok: false; path: string; reason: string }

export function workspacePlaceOf(workspacePath: string | null): WorkspacePlace | null {
  if (!workspacePath) return null
  if (!isRemoteWorkspacePath(workspacePath)) return { kind: 'local', root: workspacePath }
  return { kind: 'ssh', root: normalizePosixRoot(extractRemotePathFromSshUri(workspacePath)) }
}

const mainWorkspace = () => bridge.getWorkspace().catch(() => null)

/** The main process is asked last: during a switch it may still report the workspace of the session before. */
export async function getWorkspaceContext(): Promise<FilesWorkspaceContext | null> {
  const workspacePath = resolveSessionWorkspacePathSync(currentSessionId) || (await mainWorkspace())?.workspacePath
  if (!workspacePath) return null
  const place = workspacePlaceOf(workspacePath)!
  const sshConnected = place.kind === 'ssh' && Boolean((await mainWorkspace())?.sshConnected)
  return { ...place, workspacePath, sshConnected }
}

/** The parameters of a gateway call of the side panel's panes, with the session and the workspace that it is for. */
export async function artifactRpcParams<const Params extends object>(extra: Params, sessionId?: string) {
  const params = withSessionRpcScope(extra, sessionId)
  if (params.runWorkspaceRoot) return params
  const runWorkspaceRoot = (await getWorkspaceContext())?.workspacePath
  return runWorkspaceRoot ? { ...params, runWorkspaceRoot } : params
}

const listedWorkspace = (): WorkspacePlace | null =>
  artifactsWorkspaceRoot ? { kind: artifactsWorkspaceKind, root: artifactsWorkspaceRoot } : null

/** Where every path is this machine's anyway. `~` is the home folder only behind the mark. */
const NEEDLESS_LOCAL_MARK = /^local:(?=[\\/]|[a-z]:)/i

export function resolveArtifactPathInWorkspace(filePath: string, place = listedWorkspace()): ArtifactPathResolution {
  const input = filePath.trim()
  const refuse = (reason: string) => ({ ok: false, path: input, reason }) as const
  if (!input) return refuse(t('files_path_empty'))
  if (place?.kind !== 'ssh') return { ok: true, path: input.replace(NEEDLESS_LOCAL_MARK, '') }
  if (isLocalPathRef(input)) return { ok: true, path: input }

  const { root } = place
  const isAddress = isRemoteWorkspacePath(input)
  const path = isAddress ? extractRemotePathFromSshUri(input) || '/' : withSlashes(input)
  if (/^[a-z]:\//i.test(path)) return refuse(t('files_path_is_local'))
  if (!path.startsWith('/')) return { ok: true, path: joinPosixPath(root, path) }
  if (isUnderPosixRoot(root, path)) return { ok: true, path: normalizePosixRoot(path) }
  return refuse(t(isAddress ? 'files_address_outside' : 'files_path_outside', root))
}

/** A path that does not map stays as it is, so that whoever reads it refuses it. */
export const applyWorkspaceArtifactPath = (filePath: string, place?: WorkspacePlace | null) =>
  resolveArtifactPathInWorkspace(filePath, place).path

/** A relative path is joined to the root, where there is one. */
export function absolutePathIn(place: WorkspacePlace | null, path: string) {
  if (!place || !path || isAbsolutePath(path)) return path
  return resolveBrowseDirAbs(place.root, path.replace(/^(?:\.[\\/])+/, ''), place.kind)
}

/** Where a session that moves into its own copy of the project finds a file that it had open; null for any other move. */
export function pathInOwnCopy(path: string | null, workspace: string, copy: string) {
  const [before, after] = [workspacePlaceOf(workspace), workspacePlaceOf(copy)]
  const rest = before && projectWorkspacePath(copy) === workspace ? pathBelowRoot(path ?? '', before.root) : null
  return after && rest ? resolveBrowseDirAbs(after.root, rest, after.kind) : null
}

const viewedWorkspace = () => listedWorkspace() ?? workspacePlaceOf(resolveSessionWorkspacePathSync(currentSessionId))

export const absolutePathInViewedWorkspace = (path: string, place = viewedWorkspace()) =>
  absolutePathIn(place, applyWorkspaceArtifactPath(path, place))

/** Equal for all spellings of one file, as far as the workspace is known. */
export const artifactPathKey = (path: string, place = viewedWorkspace()) =>
  monacoPathKey(absolutePathInViewedWorkspace(path, place))

/** Whether two paths name one file. Only without a known root does "a.md" pass for any file of that name. */
export function artifactPathsMatch(a: string | null, b: string | null, place = viewedWorkspace()) {
  if (!a || !b) return false
  const [one, other] = [artifactPathKey(a, place), artifactPathKey(b, place)]
  return one === other || (!(isAbsolutePath(one) && isAbsolutePath(other)) && pathsMatch(one, other))
}

/** May search the SSH host, so only an open by the user asks. Never fails. */
export async function resolveArtifactPathViaGateway(inputPath: string): Promise<ResolvePathResult> {
  try {
    return await gatewayCall('workspace.resolve_path', await artifactRpcParams({ inputPath }))
  } catch (error) {
    return { ok: false, code: 'RPC_FAILED', reason: messageOf(error), inputPath }
  }
}
