// Where the paths of a tool call point: relative ones into the run's copy or workspace, and the writes of a worker always
// into its own copy. A worker's prompt still names the main workspace, and models write absolute paths.

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join, relative, resolve, sep } from 'node:path'
import { withSlashes } from '../../foundation/base/slashes.ts'
import { isGiven, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { isHostSidecarRef } from '../../foundation/home/host-sidecar.ts'
import {
  expandTilde,
  isLocalPathRef,
  looksLikeWindowsPath,
  splitHostLocalRef,
  withTilde,
} from '../../foundation/workspace/host-local.ts'
import { startsAtRemoteHome } from '../../foundation/workspace/remote-path.ts'
import {
  buildSshUri,
  isRemoteWorkspacePath,
  normalizeRemotePath,
  parseWorkspaceInput,
  stripWorktreeSuffix,
} from '../../foundation/workspace/target.ts'
import { realPathOf } from '../../gateway/sandbox/credential-files.ts'
import { effectsIn } from '../../gateway/sandbox/sandbox-policy.ts'
import { isUnder, isWindowsPath } from '../../gateway/sandbox/shell/places.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import { PROJECT_MEMORY_REL_PATH } from '../knowledge/project-memory.ts'
import { type ToolCallContext, workspaceOf } from './tool-call.ts'

/** A tool's answer when a path is refused. Nothing has run. */
export interface WorkerScopeDenial {
  error: string
  errorCode: 'WORKER_SCOPE_DENIED'
  retryable: false
}
export type ScopedPath = { path: string | undefined; denied?: undefined } | { denied: WorkerScopeDenial }

export interface WorkerWriteScope {
  /** The worker's copy. */
  root: string
  mainRoot: string
  map(target: string): ScopedPath
  mapRead(target: string, exists: (path: string) => boolean): string
  /** Of copy and workspace, where a link leads to them: most programs print these. */
  realNames?: Pick<WorkerWriteScope, 'root' | 'mainRoot'>
  /** Set when copy and workspace lie on an SSH host. */
  remote?: {
    /** The session's folder and the repository behind it. */
    mainRoots: string[]
    owns(path: string): boolean
  }
}

export function deny(error: string): WorkerScopeDenial {
  return { error, errorCode: 'WORKER_SCOPE_DENIED', retryable: false }
}

const MEMORY_DENIED = `项目的记忆（${PROJECT_MEMORY_REL_PATH}）不在副本里，执行器不能写：把要记住的事写进报告。`

/** Null for a run without a copy of its own. */
export function createWorkerWriteScope(workspacePath: unknown, worktreePath: unknown): WorkerWriteScope | null {
  const workspace = trimmed(workspacePath)
  const worktree = trimmed(worktreePath)
  if (!workspace || !worktree) return null
  const isRemote = isRemoteWorkspacePath(workspace) || isRemoteWorkspacePath(worktree)
  return isRemote ? remoteScope(remotePosixOf(workspace), remotePosixOf(worktree)) : localScope(workspace, worktree)
}

// ---- Copies on this machine ------------------------------------------------------------------------------------------

function isSameOrUnder(root: string, p: string): boolean {
  const path = relative(root, p)
  return path !== '..' && !path.startsWith(`..${sep}`) && !isAbsolute(path)
}

function localScope(workspace: string, worktree: string): WorkerWriteScope | null {
  const mainRoot = resolve(workspace)
  const root = resolve(worktree)
  if (mainRoot === root) return null
  const realRoot = realPathOf(mainRoot)
  const byGivenName = (path: string) =>
    isSameOrUnder(realRoot, path) && !isSameOrUnder(mainRoot, path) ? join(mainRoot, relative(realRoot, path)) : path

  /** Null for a target that the gateway resolves or refuses itself. */
  function absoluteOf(target: string): string | null {
    const path = expandTilde(target)
    if (!isLocalPathRef(target)) return isAbsolute(path) ? byGivenName(resolve(path)) : null
    try {
      return byGivenName(resolve(splitHostLocalRef(target).path))
    } catch {
      return null
    }
  }
  // The copy lies inside the main workspace, so it is looked at first.
  const counterpartOf = (path: string) =>
    !isSameOrUnder(root, path) && isSameOrUnder(mainRoot, path) ? join(root, relative(mainRoot, path)) : null

  return {
    root,
    mainRoot,
    ...(realRoot !== mainRoot && { realNames: { root: realPathOf(root), mainRoot: realRoot } }),
    map(target) {
      const path = absoluteOf(target)
      if (!path) return { path: target }
      const counterpart = counterpartOf(path)
      if (counterpart || isSameOrUnder(root, path)) return { path: counterpart ?? path }
      const denied = deny(
        `本轮是 worktree 里的执行器，只能写 ${root} 之内（主工作区 ${mainRoot} 下的路径会自动映射到副本）。${path} 落在这两处之外，未执行。`,
      )
      return { denied }
    },
    /** What the copy lacks, such as build output and dependencies, is read from the main workspace. */
    mapRead(target, exists) {
      const path = absoluteOf(target)
      if (!path) return target
      const counterpart = counterpartOf(path)
      return counterpart && exists(counterpart) ? counterpart : path
    },
  }
}

// ---- Copies on an SSH host -------------------------------------------------------------------------------------------

function isSameOrUnderPosix(root: string, p: string): boolean {
  const trim = (path: string) => path.replace(/(?<!\/)\/+$/, '') || '/'
  const [outer, inner] = [trim(root), trim(p)]
  return inner === outer || inner.startsWith(outer === '/' ? '/' : `${outer}/`)
}

/** The folder on the SSH host that a workspace or a copy names. */
function remotePosixOf(p: string): string {
  if (!p) return ''
  if (!isRemoteWorkspacePath(p)) return normalizeRemotePath(p)
  const target = parseWorkspaceInput(p)
  if (target?.kind === 'ssh') return target.remotePath
  return normalizeRemotePath(p.trim().replace(/^ssh:(?:\/\/)?[^/]*/i, '')) // an address without a user
}

function remoteScope(mainRoot: string, root: string): WorkerWriteScope | null {
  if (mainRoot === root) return null
  const mainRoots = [...new Set([mainRoot, stripWorktreeSuffix(mainRoot)])].filter((path) => path && path !== root)
  return {
    root,
    mainRoot,
    map(target) {
      const isAtHome = startsAtRemoteHome(target)
      if (!target.startsWith('/') && !isAtHome) return { path: target } // marked as a path of this machine
      const path = isAtHome ? target : normalizeRemotePath(target)
      if (isSameOrUnderPosix(root, path)) return { path }
      const main = mainRoots.find((candidate) => isSameOrUnderPosix(candidate, path))
      if (main) {
        const rest = path.slice(main.length).replace(/^\//, '')
        return { path: rest ? `${root}/${rest}` : root }
      }
      const denied = deny(
        `本轮是远端（SSH）副本里的执行器，只能写 ${root} 之内（会话副本 ${mainRoot} 及其仓库下的路径会自动映射到副本）。${path} 落在这两处之外，未执行。`,
      )
      return { denied }
    },
    mapRead: (target) => target, // looking for a counterpart would cost an exchange with the host at every read
    remote: {
      mainRoots,
      owns: (path) => path.trim().startsWith('/') && isSameOrUnderPosix(root, normalizeRemotePath(path)),
    },
  }
}

// ---- Commands --------------------------------------------------------------------------------------------------------

const BEFORE_PATH_RE = /[\s"'`=<>|&;(]/
const AFTER_PATH_RE = /[\\/\s"'`<>|&;),]/

function formsOf(root: string): string[] {
  const path = root
    .trim()
    .replace(/(?<![\\/])[\\/]+$/, '')
    .toLowerCase()
  return [...new Set([path, path.replaceAll('\\', '/'), path.replaceAll('/', '\\')])].filter(Boolean)
}

/** Catches the common case of a plain absolute path; the answer is the form that was found, or ''. */
export function findMainWorkspacePathInCommand(command: unknown, mainRoot: string, ownRoot: string): string {
  const text = textOf(command).toLowerCase()
  const ownForms = formsOf(ownRoot)
  const endsAt = (at: number) => at >= text.length || AFTER_PATH_RE.test(text[at]!)
  for (const form of formsOf(mainRoot)) {
    for (let at = text.indexOf(form); at >= 0; at = text.indexOf(form, at + 1)) {
      if (ownForms.some((own) => text.startsWith(own, at) && endsAt(at + own.length))) continue
      if ((at === 0 || BEFORE_PATH_RE.test(text[at - 1]!)) && endsAt(at + form.length)) return form
    }
  }
  return ''
}

/** The copy lies inside the main workspace, so `..` leads there without naming it. The answer is the place, or ''. */
function findMainWorkspaceWrite(command: unknown, cwd: string, { root, mainRoot, remote }: WorkerWriteScope): string {
  const { targets } = effectsIn({ cwd, homeDir: remote ? '' : homedir() }, textOf(command))
  const lies = (path: string, under: string) => isUnder(path, under, isWindowsPath(under))
  const isMain = (path: string) =>
    !lies(path, root) && (remote?.mainRoots ?? [mainRoot]).some((main) => lies(path, main))
  return targets.find(({ path }) => isMain(path))?.path ?? ''
}

/** Where the command would change the main workspace, or ''. */
export function findMainWorkspaceIn(command: unknown, cwd: string, scope: WorkerWriteScope): string {
  for (const named of scope.realNames ? [scope, { ...scope, ...scope.realNames }] : [scope]) {
    const place =
      findMainWorkspacePathInCommand(command, named.mainRoot, named.root) || findMainWorkspaceWrite(command, cwd, named)
    if (place) return place
  }
  return ''
}

const STASHING_RE = /^(?:\S*[\\/])?git(?:\.exe)?(?: -[Cc] \S+| -[^Cc]\S*)* stash(?! (?:list|show|apply)\b)/i

/** The user's checkout and all copies have one stash: `pop` takes out what came last, whoever has put it there. */
export function changesStash(command: unknown, cwd: string): boolean {
  return effectsIn({ cwd }, textOf(command)).commands.some((words) => STASHING_RE.test(words.join(' ')))
}

// ---- The paths of one call -------------------------------------------------------------------------------------------

/** The first of them that holds a path says where the call works. Calls that name a root must declare the same one. */
const PATH_HINT_KEYS = Object.freeze(['workspaceRoot', 'filePath', 'dirPath', 'path', 'cwd', 'baselinePath'])

const LEADING_RE = /^(?:\.?[\\/])/

export type CallPaths = ReturnType<typeof createCallPaths>

/**
 * Says for every tool which checkout it sees: files and commands those of the worker's copy, the index that of the
 * workspace. The gateway works where the call declares it.
 */
export function createCallPaths(ctx: ToolCallContext) {
  const { workspacePath, worktreePath, sessionId } = ctx
  const workspace = textOf(workspacePath)
  const scope = createWorkerWriteScope(workspace, worktreePath)
  const base = scope?.root ?? (textOf(worktreePath) || workspace)
  const target = scope?.remote ? parseWorkspaceInput(workspace) : null
  const workerScopeUri = target?.kind === 'ssh' ? buildSshUri({ ...target, remotePath: scope!.root }) : ''

  function resolvePath(value: unknown): string | undefined {
    if (!isGiven(value)) return undefined
    const p = withTilde(textOf(value))
    if (isLocalPathRef(p) || looksLikeWindowsPath(p) || !base || isRemoteWorkspacePath(base)) return p
    if (scope?.remote && startsAtRemoteHome(p.trim())) return p.trim() // the host knows where that is
    const atHome = expandTilde(p)
    if (atHome !== p.trim()) return atHome // nobody means a folder named `~`
    const separator = base.includes('\\') ? '\\' : '/'
    if (separator === '/' && p.startsWith('/')) return p
    return base.replace(/[\\/]+$/, '') + separator + p.replace(LEADING_RE, '')
  }

  function resolveReadTarget(value: unknown): string | undefined {
    if (scope && isHostSidecarRef(value)) {
      const path = trimmed(value)
      return scope.remote ? path : join(scope.mainRoot, path)
    }
    const path = resolvePath(value)
    return path && scope ? scope.mapRead(path, existsSync) : path
  }

  function resolveWriteTarget(value: unknown): ScopedPath {
    const path = resolvePath(value)
    if (!path || !scope) return { path }
    const target = scope.map(path)
    if (target.denied || !target.path) return target
    // It is in no commit, as a rule: a new one would take the place of all that is remembered once it is applied.
    const isMemory = withSlashes(target.path).endsWith(`/${PROJECT_MEMORY_REL_PATH}`)
    return isMemory && !existsSync(target.path) ? { denied: deny(MEMORY_DENIED) } : target
  }

  /** A file that a tool writes only when it is told where. */
  function writeFileArg(value: unknown): ScopedPath {
    return trimmed(value) ? resolveWriteTarget(value) : { path: undefined }
  }

  /** A command writes where it runs, so its folder is a write target. */
  function resolveExecCwd(value: unknown): ScopedPath {
    const cwd = textOf(value)
    if (!cwd) return { path: scope?.root || textOf(worktreePath) || localWorkspace() }
    if (!scope) return { path: cwd }
    const isWhole = isLocalPathRef(cwd) || looksLikeWindowsPath(cwd) || isAbsolute(cwd)
    if (isWhole || startsAtRemoteHome(cwd.trim())) return resolveWriteTarget(cwd)
    const rest = cwd.replace(LEADING_RE, '')
    return scope.map(scope.remote ? `${scope.root}/${rest}` : join(scope.root, rest))
  }

  const localWorkspace = () => (isRemoteWorkspacePath(workspace) ? undefined : workspace.trim() || undefined)

  /**
   * A remote call may only touch the root that it declares, and a worker's copy lies beside the session's, not in it. So
   * the root follows the path that the call really touches.
   */
  function declaredRootFor(params: ToolArgs): string {
    if (!workerScopeUri) return workspace
    const hint = PATH_HINT_KEYS.map((key) => params[key]).find((value) => typeof value === 'string' && value.trim())
    return hint === undefined || scope!.remote!.owns(hint as string) ? workerScopeUri : workspace
  }

  /** A worker searches its copy, and is told paths that are relative to it. Remote calls declare it by themselves. */
  function searchRootFor(path: string | undefined): string | undefined {
    if (!scope || scope.remote || (path && !isSameOrUnder(scope.root, path))) return undefined
    return scope.root
  }

  /** A copy has no index of its own. */
  const indexRootFor = (asked: unknown) => asked || workspaceOf(ctx)

  function withRunWorkspace(params: ToolArgs): ToolArgs {
    const runWorkspaceRoot = params.runWorkspaceRoot ?? declaredRootFor(params)
    return {
      ...params,
      ...(runWorkspaceRoot && { runWorkspaceRoot }),
      ...(sessionId && { sessionId: textOf(sessionId) }),
    }
  }

  return {
    scope,
    resolvePath,
    resolveReadTarget,
    resolveWriteTarget,
    writeFileArg,
    resolveExecCwd,
    searchRootFor,
    indexRootFor,
    withRunWorkspace,
  }
}
