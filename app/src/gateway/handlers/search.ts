// Content and name searches in the call's workspace, wherever it is.

import { stat } from 'node:fs/promises'
import { join, posix, relative, resolve } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { withSlashes } from '../../foundation/base/slashes.ts'
import {
  expandTilde,
  LOCAL_PATH_PREFIX,
  splitLocalGlob,
  withNamesOnDisk,
} from '../../foundation/workspace/host-local.ts'
import { assertAllowedPath } from '../../foundation/workspace/path-policy.ts'
import { startsAtRemoteHome } from '../../foundation/workspace/remote-path.ts'
import type { RemoteFs } from '../../services/files/remote-fs.ts'
import {
  type GlobResult,
  type GrepOptions,
  globWorkspace,
  grepWorkspace,
  type SearchFailure,
} from '../../services/files/search.ts'
import { hostWentAway } from '../../services/ssh/ssh-connection-pool.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'
import { assertNoCredentialFile, createCredentialTest, realPathOf } from '../sandbox/credential-files.ts'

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

  function grepHere(root: string, options: GrepOptions) {
    const start = resolve(root, options.path ?? '')
    assertNoCredentialFile(start, ctx.userDataPath)
    // A search follows no link but the one that it starts at.
    const realStart = realPathOf(start)
    const isCredential = createCredentialTest(ctx.userDataPath)
    return grepWorkspace(root, options, (file) => isCredential(join(realStart, relative(start, file))))
  }

  /** With whole paths: others are relative to the workspace. */
  async function globElsewhere(pattern: string, maxResults?: number): Promise<GlobResult> {
    const place = splitLocalGlob(LOCAL_PATH_PREFIX + pattern)!
    const root = assertAllowedPath(place.root, readRootsForCall())
    const found = await globWorkspace(root, { pattern: place.pattern, maxResults })
    return found.ok ? { ...found, files: found.files.map((file) => join(root, file)) } : found
  }

  return {
    async 'fs.grep'(params: GrepParams) {
      assertFsReadEnabled()
      const options = foldGrepParams(params)
      const target = resolveFsTarget(params.path)
      const { remote } = target
      const { glob = '' } = options
      if (remote) {
        if (await leadsOutside(glob, remote.root, kindOn(remote))) return outsideWorkspace(glob)
        return (await remote.grep(await withNamedAsPath(options, kindOn(remote)))) ?? noHost()
      }
      const root = assertAllowedPath(target.explicitLocal ? target.path : workspaceRoot(), readRootsForCall())
      if (await leadsOutside(expandTilde(glob), root, kindIn(root))) return outsideWorkspace(glob)
      const here = {
        ...options,
        path: target.explicitLocal
          ? undefined
          : options.path && withNamesOnDisk(resolve(root, expandTilde(options.path))),
      }
      return grepHere(root, await withNamedAsPath(here, kindIn(root)))
    },

    async 'fs.glob'({ pattern: given, maxResults }: { pattern?: string; maxResults?: number }) {
      assertFsReadEnabled()
      const pattern = requirePattern(given)
      const here = splitLocalGlob(pattern)
      if (here)
        return globWorkspace(assertAllowedPath(here.root, readRootsForCall()), { pattern: here.pattern, maxResults })
      const remote = getRemoteFs()
      if (remote) {
        const there = startsAtRemoteHome(pattern) ? remote.resolve('~') + pattern.slice(1) : pattern
        if (await leadsOutside(there, remote.root, kindOn(remote))) return outsideWorkspace(pattern)
        return (await remote.glob({ pattern: await asNamed(there, kindOn(remote)), maxResults })) ?? noHost()
      }
      const root = assertAllowedPath(workspaceRoot(), readRootsForCall())
      const whole = expandTilde(pattern)
      if (await leadsOutside(whole, root, kindIn(root))) return globElsewhere(resolve(root, whole), maxResults)
      return globWorkspace(root, { pattern: await asNamed(pattern, kindIn(root)), maxResults })
    },
  } satisfies RpcHandlers
}

/** Null: there is nothing of that name. */
type KindOf = (path: string) => Promise<'file' | 'folder' | null>

const kindIn =
  (root: string): KindOf =>
  async (path) => {
    const info = await stat(resolve(root, path)).catch(() => null)
    return info && (info.isDirectory() ? 'folder' : 'file')
  }

const kindOn =
  (remote: RemoteFs): KindOf =>
  async (path) => {
    const info = await remote.stat(path).catch(() => null)
    return info && (info.isDirectory ? 'folder' : 'file')
  }

const WILDCARD_RE = /[*?[{!,]/
/** In the name of a file, such as "Test [9b].txt", they are no pattern. */
const BRACKET_RE = /[[\]{}]/g

const kindOfNamed = async (glob: string, kindOf: KindOf) => (/[*?]/.test(glob) ? null : kindOf(glob))

/** A glob is about files: `src` alone would find nothing, and the agent would take it that nothing is there. */
async function withNamedAsPath(options: GrepOptions, kindOf: KindOf): Promise<GrepOptions> {
  const { glob, path } = options
  const kind = glob && !path ? await kindOfNamed(glob, kindOf) : null
  // A plain name means the files of that name in all folders.
  const isMeant = kind === 'folder' || (kind === 'file' && glob?.search(BRACKET_RE) !== -1)
  return isMeant ? { ...options, path: glob, glob: undefined } : options
}

async function asNamed(pattern: string, kindOf: KindOf): Promise<string> {
  const kind = await kindOfNamed(pattern, kindOf)
  if (!kind) return pattern
  const literal = pattern.replace(BRACKET_RE, '?')
  return kind === 'folder' ? `${literal.replace(/\/+$/, '')}/**` : literal
}

/**
 * Whether the folder that a glob names lies outside the workspace: a search in there would find nothing, and the agent
 * would take it that there is no such file. A leading slash may also stand for the workspace itself.
 */
async function leadsOutside(pattern: string, root: string, kindOf: KindOf): Promise<boolean> {
  const [fixed = ''] = withSlashes(pattern).split(WILDCARD_RE, 1)
  const folder = fixed.slice(0, fixed.lastIndexOf('/') + 1)
  const placeOf = (path: string) =>
    posix.resolve('/', ...[root, path].map((part) => withSlashes(part).replace(/^(?=[a-z]:)/i, '/')))
  if (`${placeOf(folder)}/`.startsWith(`${placeOf('')}/`)) return false
  const isFolder = async (path: string) => (await kindOf(path)) === 'folder'
  return !(folder.startsWith('/') && (await isFolder(`.${folder}`))) && isFolder(folder)
}

const outsideWorkspace = (glob: string): SearchFailure => ({
  ok: false,
  errorCode: 'GLOB_OUTSIDE_WORKSPACE',
  error: `${glob} 在工作空间之外，没有查找：用 fs_list_dir 列那个目录，或用 host_exec 运行 find / grep`,
})

/** A folder of this machine may have the same path; what it holds is no answer. */
function noHost(): never {
  throw hostWentAway()
}

function requirePattern(given: unknown): string {
  const pattern = String(given ?? '').trim()
  if (!pattern) throw codedError('MISSING_PATTERN', 'pattern 必填')
  return pattern
}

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
