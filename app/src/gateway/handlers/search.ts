// Content and name searches in the call's workspace, wherever it is.

import { existsSync } from 'node:fs'
import { join, relative, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import {
  expandTilde,
  LOCAL_PATH_PREFIX,
  normalizeFilePathInput,
  splitLocalGlob,
} from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { isUnderWorkspaceRoot } from '../../foundation/workspace/source-files.ts'
import { isForeignPosixPath } from '../../foundation/workspace/target.ts'
import type { RemoteFs } from '../../services/files/remote-fs.ts'
import { type GrepOptions, globWorkspace, grepWorkspace, type SearchFailure } from '../../services/files/search.ts'
import { hostWentAway } from '../../services/ssh/ssh-connection-pool.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { assertNoCredentialFile, createCredentialTest, realPathOf } from '../sandbox/credential-files.ts'

/**
 * Answers content and name searches by first settling where to look: on the SSH host, in the local
 * workspace, or in a local folder outside it. An explicit local path or a `local:` pattern goes to
 * this machine even when a host is connected. Every local root passes `assertAllowedPath` with the
 * call's read roots before the search starts, and content searches also leave out credential
 * files. Hits from a folder outside the workspace get that folder put before their paths, since a
 * relative path would be read against the workspace.
 */
export interface GrepParams extends GrepOptions {
  case_insensitive?: boolean
  before_context?: number
  after_context?: number
}

export function createSearchHandlers({
  ctx,
  assertFsReadEnabled,
  resolveFsTarget,
  getRemoteFs,
  cwdForCall,
  readRootsForCall,
}: RpcHandlerDeps) {
  function workspaceRoot(): string {
    const cwd = cwdForCall()
    if (!cwd) throw codedError('INVALID_WORKSPACE', '未设置工作区')
    return cwd
  }

  // Paths in `options` count from `root`. The starting point is checked before the search, and
  // each file found is tested again through the callback.
  function grepHere(root: string, options: GrepOptions) {
    const start = resolve(root, options.path ?? '')
    assertNoCredentialFile(start, ctx.userDataPath)
    // A search follows no link but the one that it starts at.
    const realStart = realPathOf(start)
    const isCredential = createCredentialTest(ctx.userDataPath)
    // The test needs real paths. If the start `/w/link` leads to `/data`, the file `/w/link/a.txt`
    // is tested as `/data/a.txt`.
    return grepWorkspace(root, options, (file) => isCredential(join(realStart, relative(start, file))))
  }

  /** A pattern that leads out of the workspace is taken as if it had the `local:` marker. */
  function placeOutside(pattern: string, root: string) {
    const whole = resolve(root, expandTilde(pattern))
    if (isUnderWorkspaceRoot(whole, root) || isForeignPosixPath(pattern)) return null
    const place = splitLocalGlob(LOCAL_PATH_PREFIX + whole)!
    // A leading slash may also stand for the workspace.
    if (existsSync(join(root, place.root))) return null
    return { ...place, root: assertAllowedPath(place.root, readRootsForCall()) }
  }

  return {
    async 'fs.grep'(params: GrepParams) {
      assertFsReadEnabled()
      const options = foldGrepParams(params)
      const { remote, explicitLocal, path } = resolveFsTarget(params.path)
      // The order matters: a glob that leads outside is refused before the host is asked, and an
      // empty answer from the host throws instead of falling back to this machine.
      if (remote) return leadsOutside(options.glob, remote) ?? (await remote.grep(options)) ?? noHost()
      // The path has become the root, so it is cleared; otherwise it would be resolved a second
      // time beneath itself.
      if (explicitLocal) return grepHere(assertAllowedPath(path, readRootsForCall()), { ...options, path: undefined })
      const root = assertAllowedPath(workspaceRoot(), readRootsForCall())
      const glob = expandTilde(options.glob ?? '')
      // A given path already says where to search, so the glob then only filters and can't move
      // the search.
      const outside = options.path ? null : placeOutside(glob, root)
      if (!outside)
        return grepHere(root, { ...options, glob, path: options.path && normalizeFilePathInput(options.path, root) })
      const found = await grepHere(outside.root, { ...options, glob: outside.pattern })
      if (found.ok) for (const hit of found.matches) hit.path = join(outside.root, hit.path)
      return found
    },

    async 'fs.glob'({ pattern: given, maxResults }: { pattern?: string; maxResults?: number }) {
      assertFsReadEnabled()
      const pattern = requirePattern(given)
      // Looked at before the host, so that the marker wins in an SSH workspace too.
      const here = splitLocalGlob(pattern)
      if (here)
        return globWorkspace(assertAllowedPath(here.root, readRootsForCall()), { pattern: here.pattern, maxResults })
      const remote = getRemoteFs()
      if (remote) return leadsOutside(pattern, remote) ?? (await remote.glob({ pattern, maxResults })) ?? noHost()
      const root = assertAllowedPath(workspaceRoot(), readRootsForCall())
      const outside = placeOutside(pattern, root)
      if (!outside) return globWorkspace(root, { pattern: expandTilde(pattern), maxResults })
      const found = await globWorkspace(outside.root, { pattern: outside.pattern, maxResults })
      return found.ok ? { ...found, files: found.files.map((file) => join(outside.root, file)) } : found
    },
  } satisfies RpcHandlers
}

/** On a host only the workspace is searched: elsewhere "no such file" would be said unseen. */
function leadsOutside(glob = '', { root }: RemoteFs): SearchFailure | null {
  if (!/^(?:~|\/|\.\.)/.test(glob) || glob.startsWith(`${root}/`)) return null
  return {
    ok: false,
    errorCode: 'GLOB_OUTSIDE_WORKSPACE',
    error: `${glob} 不是相对工作空间的模式，没有查找：别处的文件用 fs_list_dir 列目录，或用 host_exec 运行 find / grep`,
  }
}

/** A folder of this machine may have the same path; what it holds is no answer. */
function noHost(): never {
  throw hostWentAway()
}

/**
 * Null, undefined and blank text all throw. Other values are turned into text and trimmed, so a
 * content search for ` foo ` looks for `foo`.
 */
function requirePattern(given: unknown): string {
  const pattern = String(given ?? '').trim()
  if (!pattern) throw codedError('MISSING_PATTERN', 'pattern 必填')
  return pattern
}

/**
 * Brings both spellings of the options into one. A flag is on only for a literal `true`, in either
 * spelling. For the context counts the camel case one wins unless it is null or undefined, so
 * `beforeContext: 0` with `before_context: 3` gives 0. An empty `type` counts as none.
 */
function foldGrepParams(params: GrepParams): GrepOptions {
  const { glob, path, context, type, maxResults } = params
  return {
    pattern: requirePattern(params.pattern),
    glob,
    path,
    regex: params.regex === true,
    caseInsensitive: params.caseInsensitive === true || params.case_insensitive === true,
    context,
    beforeContext: params.beforeContext ?? params.before_context,
    afterContext: params.afterContext ?? params.after_context,
    multiline: params.multiline === true,
    type: type || undefined,
    count: params.count === true,
    maxResults,
  }
}
