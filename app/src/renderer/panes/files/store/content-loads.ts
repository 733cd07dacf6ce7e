// Which load may write into the file view: only the newest.
import { artifactPathsMatch } from '../workspace-mapping.ts'

/** A load that has hung for this long no longer keeps its file from being opened again. */
const ARTIFACT_CONTENT_LOADING_STALE_MS = 30_000

export interface ContentLoad {
  /** To be asked after every wait. */
  isCurrent(): boolean
  end(): void
}

let newest: { path: string; startedAt: number; ended: boolean } | null = null

export function beginArtifactContentLoad(path: string): ContentLoad {
  const load = { path, startedAt: Date.now(), ended: false }
  newest = load
  return {
    isCurrent: () => newest === load,
    end() {
      load.ended = true
    },
  }
}

/** Whoever fills the view without a load calls this first. */
export function cancelArtifactContentLoads() {
  newest = null
}

export function isArtifactContentLoading(path: string) {
  if (!newest || newest.ended || Date.now() - newest.startedAt > ARTIFACT_CONTENT_LOADING_STALE_MS) return false
  return artifactPathsMatch(newest.path, path)
}
