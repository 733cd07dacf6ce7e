// The files of this machine for turn undo.
import { chmod, cp, lstat, mkdir, readdir, readFile, readlink, rename, rm, rmdir, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { fieldsOf } from '../../foundation/base/unknown-value.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import {
  contentId,
  differInPermissions,
  type Found,
  kindOf,
  OWNER_ONLY,
  PERMISSION_BITS,
  type UndoDisk,
  undoRelativeKey,
} from './undo-disk.ts'

const AT_ONCE = 16
const NO_SUCH_PATH: readonly unknown[] = ['ENOENT', 'ENOTDIR', 'ELOOP']

export function createLocalDisk(root: string): UndoDisk {
  const at = (path: string) => resolve(root, path)

  return {
    isRemote: false,
    fullPath: at,
    now: async () => Date.now(),
    look: (paths) => collect(paths, (path) => lookAt(at(path))),
    readIds: (found) =>
      collect([...found.keys()], async (path) => {
        const reading = found.get(path)?.kind === 'link' ? readlink(at(path), 'buffer') : readFile(at(path))
        return reading.then(contentId, () => undefined) // it then equals nothing that is known
      }),
    async changedFolders(folders, since) {
      const changed = await mapWithConcurrency(folders, AT_ONCE, (path) =>
        hasChanged(at(path), since).catch(() => true),
      )
      return folders.filter((_, i) => changed[i])
    },
    resolveLinks: async (path) => undoRelativeKey(await resolveRealPath(at(path)), await resolveRealPath(root)),
    read: (path) => readFile(at(path)),
    async write(path, bytes, mode) {
      await mkdir(dirname(at(path)), { recursive: true })
      await writeFile(at(path), bytes, { mode: mode === undefined ? undefined : OWNER_ONLY })
      if (mode !== undefined) await setMode(at(path), mode)
    },
    setMode: (path, mode) => setMode(at(path), mode),
    async remove(paths) {
      for (const path of paths) await rm(at(path), { force: true })
    },
    removeEmptyFolder: (path) => removeEmptyFolder(at(path)),
    async moveInto(folder, paths) {
      for (const path of paths) await move(at(path), join(folder, path.replace(/^([a-z]):\//i, '$1/')))
    },
  }
}

async function collect<T>(paths: readonly string[], read: (path: string) => Promise<T | undefined>) {
  const values = await mapWithConcurrency(paths, AT_ONCE, read)
  return new Map(paths.flatMap((path, i) => (values[i] === undefined ? [] : [[path, values[i]] as const])))
}

async function lookAt(path: string): Promise<Found | undefined> {
  try {
    const { mode, size, dev, ino, nlink, ctimeNs, mtimeNs, birthtimeNs } = await lstat(path, { bigint: true })
    const inMs = (ns: bigint) => Number(ns / 1000n) / 1000
    return {
      kind: kindOf(Number(mode)),
      mode: Number(mode),
      size: Number(size),
      inode: `${dev}:${ino}`,
      names: Number(nlink),
      changedAt: inMs(ctimeNs),
      writtenAt: inMs(mtimeNs),
      bornAt: inMs(birthtimeNs || mtimeNs),
    }
  } catch (error) {
    if (NO_SUCH_PATH.includes(fieldsOf(error).code)) return undefined
    throw error
  }
}

async function hasChanged(folder: string, since: number): Promise<boolean> {
  const names = (await readdir(folder)).filter((name) => name !== '.git')
  const inside = await collect(names, (name) => lstat(join(folder, name)))
  if (inside.values().some(({ ctimeMs }) => ctimeMs >= since)) return true
  for (const [name, info] of inside)
    if (info.isDirectory() && (await hasChanged(join(folder, name), since))) return true
  return false
}

/** Only where it differs: the file may belong to somebody else. */
async function setMode(path: string, mode: number) {
  if (differInPermissions((await lstat(path)).mode, mode)) await chmod(path, mode & PERMISSION_BITS)
}

async function removeEmptyFolder(folder: string): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true })
  if (!entries.every((entry) => entry.isDirectory())) return false
  for (const { name } of entries) if (!(await removeEmptyFolder(join(folder, name)))) return false
  await rmdir(folder)
  return true
}

async function move(from: string, to: string) {
  await mkdir(dirname(to), { recursive: true, mode: OWNER_ONLY })
  try {
    await rename(from, to)
  } catch (error) {
    if (fieldsOf(error).code !== 'EXDEV') throw error
    await cp(from, to, { recursive: true, verbatimSymlinks: true, preserveTimestamps: true })
    await rm(from, { recursive: true })
  }
}
