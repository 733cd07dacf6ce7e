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
function signatureOf({ line, col, code, message, severity, source }: LspDiagnostic) {
  return [line, col, code.replace(/^TS/, ''), message.split('\n')[0], severity, source.toLowerCase()].join(':')
}

function mergeDiagnosticsLayers(layers: StoreLayer[]): LspDiagnostic[] {
  const all = layers.flatMap(({ diagnostics }) => diagnostics)
  const group = ({ severity }: LspDiagnostic) => Math.min(severityRank(severity), 3)
  return [...Map.groupBy(all, signatureOf).values()]
    .flatMap((alike) => alike.slice(0, 1))
    .sort((a, b) => group(a) - group(b) || a.line - b.line || a.col - b.col)
}

function buildItemView(entry: DiagnosticsStoreEntry) {
  const layers = ENGINE_KEYS.flatMap((engine) => entry.byEngine[engine] ?? [])
  const sources = layers.filter(({ diagnostics }) => diagnostics.length).map(({ source }) => source)
  const server = layers[0]?.server ?? 'store'
  return { ...entry, diagnostics: mergeDiagnosticsLayers(layers), server, source: sources[0] ?? 'store', sources }
}

export function createDiagnosticsStore() {
  const buckets = new Map<string, Bucket>()

  function bucketOf(root: string): Bucket {
    const key = workspaceStoreKey(root)
    const bucket = buckets.get(key) ?? { entries: new Map(), unchecked: new Map() }
    buckets.set(key, bucket)
    return bucket
  }

  function keep(root: string, entry: DiagnosticsStoreEntry) {
    const hasFindings = Object.values(entry.byEngine).some(({ diagnostics }) => diagnostics.length)
    if (hasFindings) bucketOf(root).entries.set(fileKey(entry.file), { ...entry, ts: Date.now() })
    else bucketOf(root).entries.delete(fileKey(entry.file))
  }

  /** A file outside the workspace is left out. */
  function upsertEngineLayer(root: string, engine: EngineKey, write: StoreWrite) {
    const { file, diagnostics, language, server, source = engine } = write
    if (!isUnderRoot(file, root)) return
    const known = bucketOf(root).entries.get(fileKey(file)) ?? { file, language: '', byEngine: {}, ts: 0 }
    const byEngine = { ...known.byEngine, [engine]: { diagnostics, server, source, ts: Date.now() } }
    keep(root, { ...known, language: language || known.language, byEngine })
  }

  function removeLayers(root: string, file: string, engines: EngineKey[]) {
    const known = bucketOf(root).entries.get(fileKey(file))
    if (!known || !engines.some((engine) => known.byEngine[engine])) return
    const byEngine = { ...known.byEngine }
    for (const engine of engines) delete byEngine[engine]
    keep(root, { ...known, byEngine })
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
    return entry && buildItemView(entry)
  }

  return {
    upsertEngineLayer,
    removeLayers,
    removePath,
    noteCheckFailure,
    itemOf,
    snapshot: (root: string) => [...bucketOf(root).entries.values()].map(buildItemView),
    uncheckedFiles: (root: string) => [...bucketOf(root).unchecked.values()],
    countWorkspaces: () => buckets.size,
    clear: () => buckets.clear(),
  }
}
