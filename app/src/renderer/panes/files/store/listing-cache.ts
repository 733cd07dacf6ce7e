// The folder that the files pane shows, as it was last listed.
import type { WorkspaceKind } from '../paths.ts'
import type { FilesWorkspaceContext } from '../workspace-mapping.ts'

export interface ArtifactDirEntry {
  kind: 'dir' | 'file'
  name: string
  path: string
  relativePath: string
  /** The modification time; 0 when the listing gives none. */
  ts: number
  remote: boolean
}

/** The folder that the user has asked for, relative to the root. */
export let artifactsBrowseRel = ''
/** The folder that the rows are of; another one while the listing is under way. */
export let artifactsListedRel = ''
export let artifactsWorkspaceRoot: string | null = null
export let artifactsWorkspaceKind: WorkspaceKind = 'local'
/** Folders first, then by name. Replaced as a whole, so that painters need to compare only the list itself. */
export let artifactsDirEntries: readonly ArtifactDirEntry[] = []
/** A listing has finished, be it in failure. */
export let workspaceArtifactsLoaded = false
export let workspaceArtifactsError = ''
let artifactsDirRefreshGen = 0

/** The files among the rows. */
export const workspaceArtifacts = () => artifactsDirEntries.filter(({ kind }) => kind === 'file')

export function setArtifactsDirEntries(rows: readonly ArtifactDirEntry[]) {
  artifactsDirEntries = rows
}

export interface Listing {
  context: FilesWorkspaceContext | null
  rel: string
  rows?: readonly ArtifactDirEntry[]
  error?: string
}

/** Answers the function that stores the result. It refuses once a newer listing has begun or the cache was dropped. */
export function beginListing(rel: string) {
  const gen = ++artifactsDirRefreshGen
  artifactsBrowseRel = rel
  return function finishListing(listing: Listing) {
    if (gen !== artifactsDirRefreshGen) return false
    storeListing(listing)
    workspaceArtifactsLoaded = true
    return true
  }
}

function storeListing({ context, rel, rows = [], error = '' }: Listing) {
  artifactsWorkspaceRoot = context?.root ?? null
  artifactsWorkspaceKind = context?.kind ?? 'local'
  artifactsListedRel = rel
  artifactsDirEntries = rows
  workspaceArtifactsError = error
}

export function dropListingCache() {
  artifactsDirRefreshGen++
  artifactsBrowseRel = ''
  storeListing({ context: null, rel: '' })
  workspaceArtifactsLoaded = false
}
