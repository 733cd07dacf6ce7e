// The files of a workspace as turn undo sees them, on this machine or on a host: nothing here follows a link.
import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { posix } from 'node:path'
import { textOf } from '../../foundation/base/unknown-value.ts'

export interface Found {
  kind: 'file' | 'link' | 'folder' | 'other'
  /** With the type, as the system gives it. */
  mode: number
  /** The user's number. */
  owner: number
  /** The group's number: a service often reads by it what belongs to somebody else. */
  group: number
  size: number
  /** Equal for all names of one file. */
  inode: string
  names: number
  /** Moves with every change, also of the name or the permissions. Like all times here, by the disk's own clock. */
  changedAt: number
  /** Stays when the file is moved. */
  writtenAt: number
}

/**
 * A path gets another content, or is emptied, in one step: nobody ever finds the file missing or cut. Only a file that
 * can't be replaced, since it belongs to somebody else or its folder is protected, is written over, and so is one that a
 * container may have mounted.
 */
export interface Swap {
  path: string
  /** What is to stand there, under its full path on the same disk. Absent: nothing. */
  from?: string
  mode?: number
  /** The file there is written over, and so keeps its other names. */
  keepsNames?: boolean
  /** What the decision was made about. Whatever else stands there by now is left alone. */
  found?: Found
  /** The folder of which its content is to be found afterwards. */
  keptIn?: string
}

export interface SwapResult {
  /** Somebody has written them meanwhile. */
  changed: string[]
  errors: { path: string; error: string }[]
}

export interface Identified extends Found {
  /** Equal ids mean equal bytes; empty for what has none. */
  id: string
}

/** Paths are relative to the workspace or full, with forward slashes. */
export interface UndoDisk {
  isRemote: boolean
  fullPath(path: string): string
  now(): Promise<number>
  /** What is missing has no entry. */
  look(paths: readonly string[]): Promise<Map<string, Found>>
  /** `contentId` of each file, and of where each link points. */
  readIds(found: ReadonlyMap<string, Found>): Promise<Map<string, string>>
  /** Those of the folders in which anything but a `.git` has changed since then. */
  changedFolders(folders: readonly string[], since: number): Promise<string[]>
  /** Where a write to the path lands, relative where that is in the workspace. */
  resolveLinks(path: string): Promise<string>
  read(path: string, maxBytes: number): Promise<Buffer>
  /** Keeps the other names and the owner of a file that is there. */
  write(path: string, bytes: Buffer): Promise<void>
  /** Puts a private file beside the path, for a swap. Answers its full path. */
  writeBeside(path: string, bytes: Buffer): Promise<string>
  setMode(path: string, mode: number): Promise<void>
  swap(swaps: readonly Swap[]): Promise<SwapResult>
  /** Leaves the files where they are, in the workspace or `from` another folder, and copies under their own paths. */
  copyInto(folder: string, paths: readonly string[], from?: string): Promise<void>
  /** Makes a file in a folder that only its owner can enter. Answers its full path. */
  writeInto(folder: string, path: string, bytes: Buffer): Promise<string>
  /** False, and nothing is lost, when there is a file anywhere in it. */
  removeEmptyFolder(path: string): Promise<boolean>
  /** With all that is in it. Never fails. */
  discard(path: string): Promise<void>
}

export const PERMISSION_BITS = 0o7777
/** The contents may come from files that only their owner can read. */
export const OWNER_ONLY = 0o700

/** A larger file is told by its place and time, which is as sure and costs nothing. */
const HASHED_MAX_BYTES = 4 * 1024 * 1024
const KINDS = new Map<number, Found['kind']>([
  [constants.S_IFREG, 'file'],
  [constants.S_IFLNK, 'link'],
  [constants.S_IFDIR, 'folder'],
])

export const kindOf = (mode: number) => KINDS.get(mode & constants.S_IFMT) ?? 'other'

export const differInPermissions = (mode: number, other: number) => Boolean((mode ^ other) & PERMISSION_BITS)

/** The name that git gives these bytes, so that they can be compared with what it keeps. */
export const contentId = (bytes: Buffer) =>
  createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')

export const withoutEndSlash = (path: string) => path.replace(/\/$/, '')

/** Relative to the root with forward slashes; a path elsewhere stays whole. */
export function undoRelativeKey(filePath: unknown, workspaceRoot: unknown): string {
  const path = withSlashes(textOf(filePath))
  const root = withSlashes(textOf(workspaceRoot)).replace(/\/+$/, '')
  if (!root || (path !== root && !path.startsWith(`${root}/`))) return path
  return path.slice(root.length + 1)
}

/** In an absolute POSIX path a backslash belongs to a name. */
const withSlashes = (path: string) =>
  path.startsWith('/') && process.platform !== 'win32' ? path : path.replaceAll('\\', '/')

/** Outermost first. The root of a disk and the server of a network share are none. */
export function foldersAbove(path: string): string[] {
  const parent = posix.dirname(path)
  return /^(\.|\/|[a-z]:|\/\/[^/]*)$/i.test(parent) ? [] : [...foldersAbove(parent), parent]
}

/** A path behind a link or a file is not there, whatever the link leads to: `blockers` tells what is in its way. */
export async function survey(disk: UndoDisk, paths: readonly string[]) {
  const seen = await disk.look([...new Set([...paths, ...paths.flatMap(foldersAbove)])])
  const found = new Map<string, Found>()
  const blockers = new Map<string, string>()
  for (const path of paths) {
    const blocker = foldersAbove(path).find((folder) => (seen.get(folder)?.kind ?? 'folder') !== 'folder')
    const here = seen.get(path)
    if (blocker) blockers.set(path, blocker)
    else if (here) found.set(path, here)
  }
  return { found, blockers }
}

/** Equal for as long as nobody writes the file or puts another one there. */
export const isSameState = (one: Found | undefined, other: Found | undefined) =>
  one?.inode === other?.inode && one?.size === other?.size && one?.writtenAt === other?.writtenAt

export async function identify(disk: UndoDisk, found: ReadonlyMap<string, Found>): Promise<Map<string, Identified>> {
  const hasBytes = ({ kind }: Found) => kind === 'file' || kind === 'link'
  const ids = await disk.readIds(new Map([...found].filter(([, it]) => hasBytes(it) && it.size <= HASHED_MAX_BYTES)))
  const stampOf = (it: Found) => (hasBytes(it) ? `${it.inode}:${it.size}:${it.changedAt}` : '')
  return new Map([...found].map(([path, it]) => [path, { ...it, id: ids.get(path) ?? stampOf(it) }]))
}

/** Those that are gone or have changed since then. Folders may end with a slash. */
export async function listChangedSince(disk: UndoDisk, paths: readonly string[], since: number): Promise<string[]> {
  const { found } = await survey(disk, paths.map(withoutEndSlash))
  const folders = [...found].filter(([, { kind }]) => kind === 'folder').map(([path]) => path)
  const changedFolders = new Set(await disk.changedFolders(folders, since))
  return paths.filter((path) => {
    const it = found.get(withoutEndSlash(path))
    return !it || it.changedAt >= since || changedFolders.has(withoutEndSlash(path))
  })
}
