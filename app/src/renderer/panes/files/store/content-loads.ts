// Which load may write into the file view: only the newest.
import { artifactPathsMatch } from '../workspace-mapping.ts'

/** A load that has hung for this long no longer keeps its file from being opened again. */
const ARTIFACT_CONTENT_LOADING_STALE_MS = 30_000

export interface ContentLoad {
  /** To be asked after every wait. */
  isCurrent(): boolean
  /** Aborted when the load is overtaken. */
  signal: AbortSignal
  end(): void
}

let newest: { path: string; startedAt: number; stop: AbortController } | null = null

/** Whoever fills the view without a load calls this first. */
export function cancelArtifactContentLoads() {
  newest?.stop.abort()
  newest = null
}

export function beginArtifactContentLoad(path: string): ContentLoad {
  cancelArtifactContentLoads()
  const load = { path, startedAt: Date.now(), stop: new AbortController() }
  newest = load
  return {
    isCurrent: () => newest === load,
    signal: load.stop.signal,
    end() {
      if (newest === load) newest = null
    },
  }
}

export function isArtifactContentLoading(path: string) {
  if (!newest || Date.now() - newest.startedAt > ARTIFACT_CONTENT_LOADING_STALE_MS) return false
  return artifactPathsMatch(newest.path, path)
}
