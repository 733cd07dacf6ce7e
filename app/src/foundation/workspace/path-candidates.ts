// How to look for a file in a remote workspace when its path was written from another machine's viewpoint.
import { plainPathOf } from './target.ts'

const MAX_SEGMENT_LEN = 128 // a longer name is a hash or encoded text and tells nothing
export const MAX_CANDIDATE_SEGMENTS = 3 // with more, one differing folder in the middle defeats every pattern
export const MAX_CANDIDATE_LIMIT = 50
const DEFAULT_CANDIDATES = 20

export interface PathCandidate {
  path: string
  relativePath: string
  size: number
  mtimeMs: number
  /** The tail of the wanted path that found this file. */
  matchKind: string
}

export function normalizeResolveInput(inputPath: unknown): string {
  const text = String(inputPath ?? '')
    .trim()
    .replace(/^["']+|["']+$/g, '')
  return plainPathOf(text)
}

/** The last segments that can be recognised on another machine, in path order. */
export function extractTailSegments(inputPath: unknown, limit?: number): string[] {
  const segments = normalizeResolveInput(inputPath)
    .split('/')
    .filter((segment) => segment && !/^(?:\.\.?|[a-z]:)$/i.test(segment) && segment.length <= MAX_SEGMENT_LEN)
  return segments.slice(-Math.max(1, Math.floor(Number(limit) || MAX_CANDIDATE_SEGMENTS)))
}

/** From the longest tail to the shortest: the search stops at the first one that finds anything. */
export function buildCandidateGlobs(segments: readonly string[]): string[] {
  const tail = segments.filter(Boolean)
  return tail.map((_, start) => `**/${tail.slice(start).join('/')}`)
}

export function rankPathCandidates(
  candidates: readonly Partial<PathCandidate>[],
  { maxCandidates }: { maxCandidates?: number } = {},
) {
  const wanted = Math.floor(Number(maxCandidates) || DEFAULT_CANDIDATES)
  const limit = Math.min(MAX_CANDIDATE_LIMIT, Math.max(1, wanted))

  const found = new Map<string, PathCandidate>()
  for (const hit of candidates) {
    const path = String(hit.path ?? '').trim()
    const identity = path.replaceAll('\\', '/')
    if (!path || found.has(identity)) continue
    const { relativePath = '', size = 0, mtimeMs = 0, matchKind = '' } = hit
    found.set(identity, { path, relativePath, size, mtimeMs, matchKind })
  }
  // The file changed last is the likeliest one, then the one that lies less deep.
  const ranked = [...found.values()].sort(
    (a, b) => b.mtimeMs - a.mtimeMs || a.path.length - b.path.length || (a.path < b.path ? -1 : 1),
  )
  return { candidates: ranked.slice(0, limit), truncated: ranked.length > limit, total: ranked.length }
}
