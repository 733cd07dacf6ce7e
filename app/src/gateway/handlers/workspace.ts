// Finds what a path stands for in an SSH workspace when it was written from another machine's viewpoint.
import { posix } from 'node:path'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import {
  buildCandidateGlobs,
  extractTailSegments,
  MAX_CANDIDATE_LIMIT,
  MAX_CANDIDATE_SEGMENTS,
  normalizeResolveInput,
  type PathCandidate,
  rankPathCandidates,
} from '../../foundation/workspace/path-candidates.ts'
import { workspacePathForSession } from '../../foundation/workspace/target.ts'
import type { RemoteFs } from '../../services/files/remote-fs.ts'
import type { GlobResult } from '../../services/files/search.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/**
 * Looks a path up on the SSH host in two stages: first as it stands, then by searching the
 * workspace for files that end in the same segments. The search goes from the most specific
 * pattern to the least and stops at the first one with hits, which are then examined and ranked
 * for the caller to choose from. One deadline governs when further patterns may start, and a short
 * memory of recent calls turns away quick repeats of the same path. Expected failures come back as
 * a code and a reason, not as exceptions.
 */
const DEFAULT_TIMEOUT_MS = 10_000
const MIN_TIMEOUT_MS = 3000
const MAX_TIMEOUT_MS = 30_000
const DEFAULT_MAX_CANDIDATES = 20
const DEDUPE_WINDOW_MS = 5000
const STAT_CONCURRENCY = 5

export interface ResolvePathParams {
  inputPath?: string
  timeoutMs?: number
  maxCandidates?: number
}

/**
 * Patterns holds the globs actually tried, so it is empty after an exact hit and shorter than the
 * full list when time ran out.
 */
interface SearchedPlaces {
  patterns: string[]
  roots: string[]
  elapsedMs: number
}

/** A candidate is never chosen here, not even a single one. */
export type ResolvePathResult =
  | { ok: true; exact: true; path: string; candidates: []; truncated: false; searched: SearchedPlaces }
  | { ok: true; exact: false; path: ''; candidates: PathCandidate[]; truncated: boolean; searched: SearchedPlaces }
  | { ok: false; code: string; reason: string; inputPath: string }

type WorkspaceHandlerDeps = Pick<
  RpcHandlerDeps,
  | 'getRemoteFs'
  | 'globViaRemoteExec'
  | 'resolveCallWorkspaceTarget'
  | 'isSshConnectedForCall'
  | 'getActiveCallSessionId'
>

/**
 * The memory of recent calls lives in this closure, so every call through one set of handlers
 * shares it.
 */
export function createWorkspaceHandlers(deps: WorkspaceHandlerDeps) {
  const { getRemoteFs, globViaRemoteExec, resolveCallWorkspaceTarget, isSshConnectedForCall } = deps
  /** When each path was last looked for, by session and workspace. */
  const lastAccepted = new Map<string, number>()

  // Not a pure test: a call that passes is recorded. A refused one does not renew the time, so
  // after a call at 0 ms, one at 3000 is refused and one at 5000 passes.
  function isReentrant(inputPath: string, now: number): boolean {
    // Dropping old entries on each call keeps the map from growing; deleting during iteration is
    // allowed for a Map.
    for (const [key, at] of lastAccepted) if (now - at > DEDUPE_WINDOW_MS) lastAccepted.delete(key)
    // Encoding the parts as a JSON array keeps them apart, whatever characters the path contains.
    const key = JSON.stringify([
      deps.getActiveCallSessionId(),
      workspacePathForSession(resolveCallWorkspaceTarget()),
      inputPath,
    ])
    const last = lastAccepted.get(key)
    if (last !== undefined && now - last < DEDUPE_WINDOW_MS) return true
    lastAccepted.set(key, now)
    return false
  }

  async function resolvePath(params: ResolvePathParams): Promise<ResolvePathResult> {
    const inputPath = normalizeResolveInput(params.inputPath)
    const refuse = (code: string, reason: string): ResolvePathResult => ({ ok: false, code, reason, inputPath })
    if (!inputPath) return refuse('INVALID_PATH', '路径为空')
    if (resolveCallWorkspaceTarget()?.kind !== 'ssh')
      return refuse('NOT_SSH_WORKSPACE', '当前工作区在本地，本地路径无需远程解析')
    if (!isSshConnectedForCall()) return refuse('SSH_NOT_CONNECTED', 'SSH 未连接')
    const remote = remoteFsOrNull(getRemoteFs)
    if (!remote?.root) return refuse('SSH_NOT_CONNECTED', '远程工作区不可用')
    const { root } = remote

    const started = Date.now()
    const deadline = started + boundedWhole(params.timeoutMs, DEFAULT_TIMEOUT_MS, MIN_TIMEOUT_MS, MAX_TIMEOUT_MS)
    const maxCandidates = boundedWhole(params.maxCandidates, DEFAULT_MAX_CANDIDATES, 1, MAX_CANDIDATE_LIMIT)
    // Comes after the connection checks, so a call refused for lack of a connection leaves no
    // entry and can be repeated at once.
    if (isReentrant(inputPath, started)) return refuse('THROTTLED', '刚刚已解析过这个路径，请稍候再试')
    const searched = (patterns: string[]) => ({ patterns, roots: [root], elapsedMs: Date.now() - started })

    // Any failure of stat counts as absent, not just a missing file, and leads on to the search.
    const exists = await remote.stat(inputPath).then(
      () => true,
      () => false,
    )
    if (exists)
      return { ok: true, exact: true, path: inputPath, candidates: [], truncated: false, searched: searched([]) }

    const segments = extractTailSegments(inputPath, MAX_CANDIDATE_SEGMENTS)
    const globs = buildCandidateGlobs(segments)
    if (globs.length === 0) return refuse('NOT_FOUND', '该路径没有可用于匹配的文件名特征')
    const notFound = refuse('NOT_FOUND', `远程工作区内没有与 ${segments.join('/')} 匹配的文件`)

    // From the longest tail to the shortest, so that a precise one isn't buried under files of the same name.
    const patterns: string[] = []
    let found: string[] = []
    for (const glob of globs) {
      // Checked only between globs. A glob begun just before the deadline still gets
      // MIN_TIMEOUT_MS: with a limit of 10000 ms, one begun at 9500 may run until 12500.
      if (Date.now() >= deadline) break
      patterns.push(glob)
      // One result more than wanted is requested, so that the ranking can see that some were left
      // out.
      const answer = await globViaRemoteExec(root, {
        pattern: literalTail(glob),
        maxResults: maxCandidates + 1,
        timeoutMs: Math.max(MIN_TIMEOUT_MS, deadline - Date.now()),
      }).catch((): GlobResult | null => null)
      // An explicit refusal ends the search, since shorter tails would need the same tool. A
      // rejected call became null above and counts as no hits, so the next glob gets its turn.
      if (answer?.ok === false)
        return refuse('SEARCH_UNAVAILABLE', `远程检索不可用：${answer.error || answer.errorCode}`)
      found = answer?.files ?? []
      if (found.length > 0) break
    }

    const paths = found.slice(0, maxCandidates + 1).map((file) => posix.resolve(root, file))
    const matchKind = (patterns.at(-1) ?? '').slice(ANYWHERE.length)
    const facts = await statCandidates(remote, paths)
    const hits = facts.map((fact) => ({
      ...fact,
      relativePath: posix.relative(root, fact.path) || fact.path,
      matchKind,
    }))
    const { candidates, truncated } = rankPathCandidates(hits, { maxCandidates })
    if (candidates.length === 0) return notFound
    return { ok: true, exact: false, path: '', candidates, truncated, searched: searched(patterns) }
  }

  return { 'workspace.resolve_path': resolvePath } satisfies RpcHandlers
}

const ANYWHERE = '**/'

/** The tail is a path: folders named `[id]` or `{a}` are meant as they stand. */
const literalTail = (glob: string) => ANYWHERE + glob.slice(ANYWHERE.length).replace(/[\\*?[\]{}]/g, '\\$&')

function remoteFsOrNull(getRemoteFs: () => RemoteFs | null): RemoteFs | null {
  try {
    return getRemoteFs()
  } catch {
    return null // the connection went down just now
  }
}

function boundedWhole(value: unknown, fallback: number, min: number, max: number): number {
  // Null and undefined take the fallback here and unusable text does so below, because NaN would
  // pass through min and max unchanged. As a timeout, 500 becomes 3000 and 99999 becomes 30000.
  const wanted = Number(value ?? fallback)
  return Math.min(Math.max(Math.floor(Number.isNaN(wanted) ? fallback : wanted), min), max)
}

/** In the order given. What can't be examined ranks last. */
function statCandidates(remote: Pick<RemoteFs, 'stat'>, paths: readonly string[]) {
  // At most STAT_CONCURRENCY requests run at once. A file that vanished since the search gets
  // zeros, so that it does not fail the whole call.
  return mapWithConcurrency(paths, STAT_CONCURRENCY, async (path) => {
    const { size, mtimeMs } = await remote.stat(path).catch(() => ({ size: 0, mtimeMs: 0 }))
    return { path, size, mtimeMs }
  })
}
