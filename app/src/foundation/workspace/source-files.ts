// Which folders and files the code index, the change watch and the search leave out.
import { closeSync, constants, openSync, readSync } from 'node:fs'
import { basename, extname, isAbsolute, relative, resolve, sep } from 'node:path'

const SNIFF_BYTES = 512

export const IGNORED_DIRS: ReadonlySet<string> = new Set([
  ...['node_modules', '.git', 'dist', 'build', 'out', '.zolvar', 'coverage', '__pycache__', '.venv', 'venv'],
  ...['.next', '.nuxt', 'target', 'vendor', 'win-unpacked'],
])

/** Extensions of files that are not searched for text. */
const BINARY_EXT: ReadonlySet<string> = new Set(
  (
    '.png .jpg .jpeg .gif .webp .ico .bmp .svg .psd .ai .zip .7z .rar .gz .tgz .bz2 .xz .tar .exe .dll .so .dylib ' +
    '.bin .o .obj .a .lib .wasm .pdf .doc .docx .xls .xlsx .ppt .pptx .woff .woff2 .ttf .otf .eot .mp4 .mp3 .wav ' +
    '.avi .mov .mkv .webm .flac .sqlite .db .mdb .pyc .pyo .class .jar .apk .dmg .iso'
  ).split(' '),
)

export type SourceLanguage = 'javascript' | 'typescript' | 'tsx' | 'python' | 'go' | 'rust' | 'java' | 'cpp'

/** The files that the structure graph parses. C is read as C++. */
const GRAPH_SOURCE_EXT: ReadonlyMap<string, SourceLanguage> = new Map(
  (
    [
      ['javascript', '.js .mjs .cjs .jsx'],
      ['typescript', '.ts .mts .cts'],
      ['tsx', '.tsx'],
      ['python', '.py'],
      ['go', '.go'],
      ['rust', '.rs'],
      ['java', '.java'],
      ['cpp', '.c .h .cc .cpp .cxx .hh .hpp .hxx'],
    ] as const
  ).flatMap(([language, extensions]) => extensions.split(' ').map((extension) => [extension, language] as const)),
)

export const languageOf = (path: string) => GRAPH_SOURCE_EXT.get(extname(path).toLowerCase())

export const isGraphSourcePath = (path: string) => languageOf(path) !== undefined

export function shouldSkipDir(name: string): boolean {
  return IGNORED_DIRS.has(name) || name.startsWith('.')
}

export function shouldSkipFile(path: string): boolean {
  return BINARY_EXT.has(extname(path).toLowerCase())
}

/** The change watch's filter, on a path relative to its root. */
export function isIgnoredRelPath(rel: string): boolean {
  const folders = rel.split(/[\\/]/)
  const name = folders.pop()
  if (!name || folders.some(shouldSkipDir)) return true
  return extname(name) ? shouldSkipFile(name) : name.startsWith('.')
}

/** Whether a change is worth a refresh. It leans towards yes: a file that is missed leaves the index stale. */
export function isCodebaseSourcePath(path: string): boolean {
  if (shouldSkipFile(path)) return false
  if (!extname(path) || basename(path).startsWith('.env')) return true
  try {
    const start = readStart(path)
    return start.length > 0 && !start.includes(0)
  } catch {
    return true // it may just have been deleted
  }
}

function readStart(path: string): Buffer {
  const file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK) // a pipe would wait for its other end
  try {
    const bytes = Buffer.alloc(SNIFF_BYTES)
    return bytes.subarray(0, readSync(file, bytes))
  } finally {
    closeSync(file)
  }
}

export function isUnderWorkspaceRoot(path: string, root: string): boolean {
  if (!path || !root) return false
  const rel = relative(resolve(root), resolve(path))
  return rel.split(sep)[0] !== '..' && !isAbsolute(rel)
}
