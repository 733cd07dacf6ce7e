// What is wrong in each workspace, in memory. A file has one layer for each engine, so that no engine wipes out another's
// findings; readers get the layers merged. A file without findings has no entry.
import { workspaceStoreKey } from '../../../foundation/workspace/target.ts'
import { type LspDiagnostic, severityRank } from '../diagnostic.ts'
import { fileKey, isUnderRoot } from '../paths.ts'

/** In the order in which they are merged. */
const ENGINE_KEYS = ['lsp', 'tsc', 'pyright', 'eslint', 'ruff', 'prettier', 'report'] as const
export type EngineKey = (typeof ENGINE_KEYS)[number]

export interface StoreLayer {
  diagnostics: LspDiagnostic[]
  /** The server or tool. */
  server: string
  /** What made it run. */
  source: string
  ts: number
}

export interface StoreWrite {
  file: string
  diagnostics: LspDiagnostic[]
  language?: string
  server: string
  source?: string
}

interface DiagnosticsStoreEntry {
  file: string
  language: string
  byEngine: Partial<Record<EngineKey, StoreLayer>>
  /** When a layer was last written. */
  ts: number
}

/** A file whose last check failed: that it has no findings means nothing. */
export interface UncheckedFile {
  file: string
  error: string
}

interface Bucket {
  entries: Map<string, DiagnosticsStoreEntry>
  unchecked: Map<string, UncheckedFile>
}

type StoreItem = ReturnType<typeof buildItemView>
export type DiagnosticsStore = ReturnType<typeof createDiagnosticsStore>

/** A server and its command-line form differ in a code's prefix, a name's case, and how much of a message they print. */
const isSameFinding = (a: LspDiagnostic, b: LspDiagnostic) =>
  a.line === b.line &&
  a.col === b.col &&
  a.severity === b.severity &&
  a.code.replace(/^TS/, '') === b.code.replace(/^TS/, '') &&
  a.source.toLowerCase() === b.source.toLowerCase() &&
  a.message.split('\n')[0] === b.message.split('\n')[0]

function mergeDiagnosticsLayers(layers: StoreLayer[]): LspDiagnostic[] {
  const merged: LspDiagnostic[] = []
  for (const { diagnostics } of layers)
    for (const found of diagnostics) if (!merged.some((known) => isSameFinding(known, found))) merged.push(found)
  const group = ({ severity }: LspDiagnostic) => Math.min(severityRank(severity), 3)
  return merged.sort((a, b) => group(a) - group(b) || a.line - b.line || a.col - b.col)
}

function buildItemView(entry: DiagnosticsStoreEntry) {
  const layers = ENGINE_KEYS.flatMap((engine) => entry.byEngine[engine] ?? [])
  const sources = layers.filter(({ diagnostics }) => diagnostics.length).map(({ source }) => source)
  const server = layers[0]?.server ?? 'store'
  return { ...entry, diagnostics: mergeDiagnosticsLayers(layers), server, source: sources[0] ?? 'store', sources }
}

export function createDiagnosticsStore() {
  const buckets = new Map<string, Bucket>()
  /** Each message asks for all files several times, and few of them have changed. */
  const views = new WeakMap<DiagnosticsStoreEntry, StoreItem>()
  const viewOf = (entry: DiagnosticsStoreEntry) => views.getOrInsertComputed(entry, buildItemView)

  function bucketOf(root: string): Bucket {
    const key = workspaceStoreKey(root)
    const bucket = buckets.get(key) ?? { entries: new Map(), unchecked: new Map() }
    buckets.set(key, bucket)
    return bucket
  }

  function keep({ entries }: Bucket, key: string, entry: DiagnosticsStoreEntry) {
    const hasFindings = Object.values(entry.byEngine).some(({ diagnostics }) => diagnostics.length)
    if (hasFindings) entries.set(key, { ...entry, ts: Date.now() })
    else entries.delete(key)
  }

  /** A file outside the workspace is left out. */
  function upsertEngineLayer(root: string, engine: EngineKey, write: StoreWrite) {
    const { file, diagnostics, language, server, source = engine } = write
    if (!isUnderRoot(file, root)) return
    const [bucket, key] = [bucketOf(root), fileKey(file)]
    const known = bucket.entries.get(key) ?? { file, language: '', byEngine: {}, ts: 0 }
    const byEngine = { ...known.byEngine, [engine]: { diagnostics, server, source, ts: Date.now() } }
    keep(bucket, key, { ...known, language: language || known.language, byEngine })
  }

  function removeLayers(root: string, file: string, engines: EngineKey[]) {
    const [bucket, key] = [bucketOf(root), fileKey(file)]
    const known = bucket.entries.get(key)
    if (!known || !engines.some((engine) => known.byEngine[engine])) return
    const byEngine = { ...known.byEngine }
    for (const engine of engines) delete byEngine[engine]
    keep(bucket, key, { ...known, byEngine })
  }

  /** A file, or a folder with all that was in it. Answers whether anything was known of it. */
  function removePath(root: string, path: string): boolean {
    const { entries, unchecked } = bucketOf(root)
    const before = entries.size + unchecked.size
    const gone = fileKey(path)
    for (const files of [entries, unchecked])
      for (const key of files.keys()) if (key === gone || key.startsWith(`${gone}/`)) files.delete(key)
    return entries.size + unchecked.size < before
  }

  /** Null: the file was checked. */
  function noteCheckFailure(root: string, file: string, error: string | null) {
    if (error === null) bucketOf(root).unchecked.delete(fileKey(file))
    else bucketOf(root).unchecked.set(fileKey(file), { file, error })
  }

  function itemOf(root: string, file: string): StoreItem | undefined {
    const entry = bucketOf(root).entries.get(fileKey(file))
    return entry && viewOf(entry)
  }

  return {
    upsertEngineLayer,
    removeLayers,
    removePath,
    noteCheckFailure,
    itemOf,
    /** Those for which this engine has a layer. */
    filesOf: (root: string, engine: EngineKey) =>
      [...bucketOf(root).entries.values()].flatMap(({ file, byEngine }) => (byEngine[engine] ? file : [])),
    snapshot: (root: string) => [...bucketOf(root).entries.values()].map(viewOf),
    uncheckedFiles: (root: string) => [...bucketOf(root).unchecked.values()],
    countWorkspaces: () => buckets.size,
    clear: () => buckets.clear(),
  }
}
