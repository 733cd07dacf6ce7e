// Lists what was written lately below a folder, newest first, whatever wrote it and wherever the folder is.
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { listFolder } from '../../foundation/base/list-folder.ts'

/** Dependencies, build output, version control and agent metadata. */
export const ARTIFACT_SKIP_DIRS: ReadonlySet<string> = new Set([
  ...['.git', '.agents', '.codex', '.zolvar', 'node_modules', '__pycache__', '.venv', 'venv', '.next', '.nuxt'],
  ...['coverage', 'dist', 'build', 'out', 'release', 'target', 'vendor', 'win-unpacked'],
])
const DEFAULT_ARTIFACT_SCAN_LIMIT = 200
const MAX_ARTIFACT_SCAN_LIMIT = 500
const DEFAULT_ARTIFACT_SCAN_MAX_DEPTH = 4
const MAX_ARTIFACT_SCAN_DEPTH = 12
/** Keeps a refresh short in a huge workspace. */
const MAX_ARTIFACT_SCAN_VISITED = 20_000

export interface ArtifactScanEntry {
  name: string
  isDirectory?: boolean
  isFile?: boolean
  mtimeMs?: number
  size?: number
}

/** How one tree is read: local disk, SFTP or the remote agent. */
export interface ArtifactScanIo {
  readdir(dir: string): Promise<ArtifactScanEntry[]>
  /** Asked only for entries that carry no time. */
  stat?(full: string): Promise<{ mtimeMs: number; size: number }>
  join(dir: string, name: string): string
  relative(base: string, full: string): string
}

export interface ArtifactFile {
  path: string
  relativePath: string
  size: number
  mtimeMs: number
  remote?: true
}

export interface ArtifactScanResult {
  base: string
  files: ArtifactFile[]
  /** Found before the limit was applied. */
  total: number
  /** The walk stopped before it had seen every file. */
  truncated: boolean
}

export interface ArtifactScanOptions {
  base: string
  sinceMs?: number
  limit?: number
  maxDepth?: number
}

export async function scanRecentArtifactFiles(
  io: ArtifactScanIo,
  options: ArtifactScanOptions,
): Promise<ArtifactScanResult> {
  const base = String(options.base ?? '').trim()
  if (!base) return { base: '', files: [], total: 0, truncated: false }
  const limit = boundedWhole(options.limit, 1, MAX_ARTIFACT_SCAN_LIMIT) ?? DEFAULT_ARTIFACT_SCAN_LIMIT
  const maxDepth = boundedWhole(options.maxDepth, 0, MAX_ARTIFACT_SCAN_DEPTH) ?? DEFAULT_ARTIFACT_SCAN_MAX_DEPTH
  const sinceMs = Math.max(Number(options.sinceMs) || 0, 0)

  const found: ArtifactFile[] = []
  let visited = 0
  const stack = [{ dir: base, depth: 0 }]
  for (let frame = stack.pop(); frame; frame = stack.pop()) {
    const { dir, depth } = frame
    const entries = await io.readdir(dir).catch(() => []) // not readable, or removed meanwhile
    if (!Array.isArray(entries)) continue
    for (const entry of entries) {
      // An office suite puts a `~$` file beside each open document.
      if (!entry?.name || entry.name.startsWith('~$')) continue
      const full = io.join(dir, entry.name)
      if (entry.isDirectory) {
        if (depth < maxDepth && !ARTIFACT_SKIP_DIRS.has(entry.name)) stack.push({ dir: full, depth: depth + 1 })
        continue
      }
      if (entry.isFile === false) continue
      if (++visited > MAX_ARTIFACT_SCAN_VISITED) return answer(true)
      const status = entry.mtimeMs === undefined ? await io.stat?.(full).catch(() => null) : entry
      if (!status) continue
      const mtimeMs = Number(status.mtimeMs) || 0
      if (sinceMs > 0 && mtimeMs < sinceMs) continue
      const relativePath = io.relative(base, full) || entry.name
      found.push({ path: full, relativePath, size: Number(status.size) || 0, mtimeMs })
    }
  }
  return answer(false)

  function answer(truncated: boolean): ArtifactScanResult {
    found.sort((a, b) => b.mtimeMs - a.mtimeMs)
    return { base, files: found.slice(0, limit), total: found.length, truncated }
  }
}

/** Undefined for what is no number of the wanted kind. */
function boundedWhole(value: unknown, least: 0 | 1, most: number): number | undefined {
  const given = value === undefined || value === null ? Number.NaN : Number(value)
  if (!Number.isFinite(given) || given < 0 || (least > 0 && given === 0)) return undefined
  return Math.min(Math.max(Math.floor(given), least), most)
}

/** Links are neither files nor folders here, so the scan passes them over. */
export function createLocalScanIo(): ArtifactScanIo {
  return {
    async readdir(dir) {
      const entries = await listFolder(dir)
      return entries.map((entry) => ({
        name: entry.name,
        isDirectory: entry.isDirectory(),
        isFile: entry.isFile(),
      }))
    },
    stat,
    join: path.join,
    relative: path.relative,
  }
}
