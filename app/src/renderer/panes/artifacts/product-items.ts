// What a session has produced: the files that its trace knows and those that changed on disk, as one list.
import { lastPathSegment } from '../../trace/tools/tool-args.ts'
import { pathBelowRoot } from '../files/paths.ts'
import type { SessionArtifact } from '../files/store/session-artifacts.ts'
import { absolutePathIn, artifactPathKey, type WorkspacePlace } from '../files/workspace-mapping.ts'

/**
 * Merges file records that mean the same file, then gives each a name, a type group and a chip
 * from its extension, and sorts the result by time. Grouping happens after merging, so it works on
 * the path that was kept. The order of the groups here is also the order of the pane's headings.
 */
export const PRODUCT_GROUP_ORDER = ['doc', 'data', 'image', 'code', 'other'] as const
export type ProductGroup = (typeof PRODUCT_GROUP_ORDER)[number]

const PRODUCT_EXT_GROUP: Record<ProductGroup, string> = {
  doc: 'md markdown txt rst pdf docx doc html htm pptx ppt',
  data: 'xlsx xls csv tsv json xml sql',
  image: 'png jpg jpeg gif webp svg bmp ico heic avif tif tiff mp4 webm mov mp3 wav',
  code: 'js mjs cjs ts tsx jsx py rs go java kt c h cpp hpp cs php rb swift sh bash css scss less vue svelte yml yaml toml ini cfg bat ps1 lua dart',
  other: '',
}

export interface ProductsPaneItem extends SessionArtifact {
  name: string
  group: ProductGroup
  /** The type's chip. */
  label: string
}

function describe(file: SessionArtifact): ProductsPaneItem {
  const name = lastPathSegment(file.path)
  // Needs a character before the last dot, so ".gitignore" and "README" have no extension, while
  // "a.tar.GZ" gives "gz".
  const ext = /.\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  const group = PRODUCT_GROUP_ORDER.find((group) => PRODUCT_EXT_GROUP[group].split(' ').includes(ext)) ?? 'other'
  // The chip has at most four letters: "markdown" becomes "MARK", and a file without an extension
  // gets "FILE".
  return { ...file, name, group, label: ext.slice(0, 4).toUpperCase() || 'FILE' }
}

/** Newest first. A file that is named twice has its first path and counts, and its later time. */
export function productsPanelItems(files: readonly SessionArtifact[], place: WorkspacePlace | null) {
  const merged = new Map<string, SessionArtifact>()
  for (const { path, ts, diff } of files) {
    const key = artifactPathKey(path, place)
    const known = merged.get(key) ?? { path: absolutePathIn(place, path), ts, diff }
    // Counts that are null are filled from a later record of the same file, so a scan result,
    // which has none, does not hide those of the trace.
    merged.set(key, { path: known.path, ts: Math.max(known.ts, ts), diff: known.diff ?? diff })
  }
  return [...merged.values()].map(describe).sort((a, b) => b.ts - a.ts)
}

export function productDisplayPath(path: string, place: WorkspacePlace | null) {
  // Only a local workspace shortens the path. Null, for no such place or no path below the root,
  // shows it in full, and an empty rest shows as a dot.
  const below = place?.kind === 'local' ? pathBelowRoot(path, place.root) : null
  return below === null ? path : below || '.'
}
