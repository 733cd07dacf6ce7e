// The files of this machine for turn undo.
import { type BigIntStats, createReadStream, createWriteStream, lstatSync, renameSync, rmSync } from 'node:fs'
import {
  chmod,
  cp,
  lchown,
  link,
  lstat,
  mkdir,
  readdir,
  readFile,
  readlink,
  rename,
  rm,
  rmdir,
  utimes,
  writeFile,
} from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { temporaryFileName } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { retryWhileInUse } from '../../foundation/base/file-in-use.ts'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { fieldsOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { resolveRealPath } from '../../foundation/workspace/path-policy.ts'
import { mayBeMounted } from '../files/compose-mounts.ts'
import { fileState, replaceFileContent, whileFileIsQuiet } from '../files/file-replace.ts'
import {
  contentId,
  differInPermissions,
  type Found,
  isSameState,
  kindOf,
  OWNER_ONLY,
  PERMISSION_BITS,
  type Swap,
  type SwapResult,
  type UndoDisk,
  undoRelativeKey,
} from './undo-disk.ts'

/**
 * The limit holds for one call of `mapWithConcurrency`. `lastChangeIn` calls itself inside such a
 * call, so a deep tree can have more than 16 lookups open.
 */
const AT_ONCE = 16
/**
 * ENOTDIR means that a parent of the path is a file by now. Other codes, such as EACCES, still
 * fail, so that an unreadable path is not taken for an absent one.
 */
const NO_SUCH_PATH: readonly unknown[] = ['ENOENT', 'ENOTDIR', 'ELOOP']

export function createLocalDisk(root: string): UndoDisk {
  // An absolute path passes through unchanged: with root `/repo`, `a/b` gives `/repo/a/b`, but
  // `/tmp/x` stays `/tmp/x`.
  const at = (path: string) => resolve(root, path)

  return {
    isRemote: false,
    fullPath: at,
    now: async () => Date.now(),
    look: (paths) => collect(paths, (path) => lookAt(at(path))),
    readIds: (found) =>
      collect([...found.keys()], async (path) => {
        // The content of a link is its target, not the file it leads to. It is read as bytes,
        // because a target need not be valid text.
        const reading = found.get(path)?.kind === 'link' ? readlink(at(path), 'buffer') : readFile(at(path))
        return reading.then(contentId, () => undefined) // it then equals nothing that is known
      }),
    async changedFolders(folders, since) {
      // A folder that cannot be read counts as changed, so a failure never hides a change.
      const changed = await mapWithConcurrency(folders, AT_ONCE, (path) =>
        hasChanged(at(path), since).catch(() => true),
      )
      return folders.filter((_, i) => changed[i])
    },
    resolveLinks: async (path) => undoRelativeKey(await resolveRealPath(at(path)), await resolveRealPath(root)),
    read: (path) => readFile(at(path)),
    write: (path, bytes) => replaceFileContent(at(path), bytes),
    async writeBeside(path, bytes) {
      await mkdir(dirname(at(path)), { recursive: true })
      // In the same folder, so that `replace` can later rename it over the target, which works
      // only within one file system.
      const beside = join(dirname(at(path)), temporaryFileName())
      await wholeOrNothing(beside, writeFile(beside, bytes, { mode: OWNER_ONLY, flag: 'wx' }))
      return beside
    },
    setMode: (path, mode) => setMode(at(path), mode),
    async swap(swaps) {
      const result: SwapResult = { changed: [], errors: [] }
      // One after the other, and a failure does not stop the rest. A path in neither list has been
      // swapped; `changed` holds those where something unexpected stood.
      for (const swap of swaps)
        await swapHere(at(swap.path), swap).then(
          (isDone) => isDone || result.changed.push(swap.path),
          (error) => result.errors.push({ path: swap.path, error: messageOf(error) }),
        )
      return result
    },
    async copyInto(folder, paths, from = root) {
      for (const path of paths) await copyTo(resolve(from, path), placeIn(folder, path))
    },
    async writeInto(folder, path, bytes) {
      const place = placeIn(folder, path)
      await mkdir(dirname(place), { recursive: true, mode: OWNER_ONLY })
      await wholeOrNothing(place, writeFile(place, bytes))
      return place
    },
    removeEmptyFolder: (path) => removeEmptyFolder(at(path)),
    discard: (path) => rm(at(path), { recursive: true, force: true }).catch(() => {}), // it is in nobody's way
  }
}

/**
 * Keeps absolute paths inside the folder: `C:/a/b` lands in `folder/C/a/b`, and `/x/y` in
 * `folder/x/y`.
 */
const placeIn = (folder: string, path: string) => join(folder, path.replace(/^([a-z]):\//i, '$1/'))

async function collect<T>(paths: readonly string[], read: (path: string) => Promise<T | undefined>) {
  const values = await mapWithConcurrency(paths, AT_ONCE, read)
  return new Map(paths.flatMap((path, i) => (values[i] === undefined ? [] : [[path, values[i]] as const])))
}

const lookAt = (path: string) => lstat(path, { bigint: true }).then(foundOf, ignoreMissing)

/**
 * Synchronous, so that nothing else in this process can run between the look and a rename or
 * removal right after it.
 */
function lookAtNow(path: string) {
  const info = lstatSync(path, { bigint: true, throwIfNoEntry: false })
  return info && foundOf(info)
}

function ignoreMissing(error: unknown) {
  if (NO_SUCH_PATH.includes(fieldsOf(error).code)) return undefined
  throw error
}

function foundOf({ mode, uid, gid, size, dev, ino, nlink, ctimeNs, mtimeNs }: BigIntStats): Found {
  // Nanoseconds since 1970 are too large for an exact number, so they are cut to microseconds
  // first: 1234567890n becomes 1234567n, then 1234.567 ms.
  const inMs = (ns: bigint) => Number(ns / 1000n) / 1000
  return {
    kind: kindOf(Number(mode)),
    mode: Number(mode),
    owner: Number(uid),
    group: Number(gid),
    size: Number(size),
    inode: `${dev}:${ino}`,
    names: Number(nlink),
    changedAt: inMs(ctimeNs),
    writtenAt: inMs(mtimeNs),
  }
}

async function hasChanged(folder: string, since: number): Promise<boolean> {
  const names = (await readdir(folder)).filter((name) => name !== '.git')
  // An entry that vanishes after the listing makes this fail, which `changedFolders` turns into
  // "changed".
  const inside = await collect(names, (name) => lstat(join(folder, name)))
  // This level is checked before any subfolder is opened. A change in the very millisecond of
  // `since` counts. Links are not followed, so they cannot lead in circles.
  if (inside.values().some(({ ctimeMs }) => ctimeMs >= since)) return true
  for (const [name, info] of inside)
    if (info.isDirectory() && (await hasChanged(join(folder, name), since))) return true
  return false
}

/** Only where it differs: the file may belong to somebody else. */
async function setMode(path: string, mode: number) {
  // `mode` may be a whole mode as `foundOf` gives it, with the bits for the kind of file, which
  // the mask takes off.
  if (differInPermissions((await lstat(path)).mode, mode)) await chmod(path, mode & PERMISSION_BITS)
}

async function removeEmptyFolder(folder: string): Promise<boolean> {
  const entries = await readdir(folder, { withFileTypes: true })
  if (!entries.every((entry) => entry.isDirectory())) return false
  // Works from the bottom up. If a later subfolder holds a file, the answer is false, though empty
  // ones before it are already gone.
  for (const { name } of entries) if (!(await removeEmptyFolder(join(folder, name)))) return false
  await rmdir(folder)
  return true
}

/** False when something else than `found` stands there by now. */
async function swapHere(path: string, { path: name, from, found, keptIn, ...arrival }: Swap): Promise<boolean> {
  const kept = keptIn && placeIn(keptIn, name)
  // Without `from` nothing arrives, and the swap is a removal, with the old content moved to
  // `kept` if that is wanted.
  if (!from) {
    const isKnown = isSameState(lookAtNow(path), found)
    if (isKnown && kept) return move(path, kept)
    if (isKnown) rmSync(path)
    return isKnown
  }
  try {
    // A rename puts a new inode at the path, and a container that has mounted the single file
    // would go on seeing the old one. Such files are written in place instead.
    if (!arrival.keepsNames && !(await staysMounted(path, from, found)))
      return await replace(path, { from, found, kept, ...arrival })
  } catch (error) {
    // A second name of the file there would change with it.
    if (kept) await rm(kept, { force: true })
    // Writing in place can stand in for a failed replacement only where both sides are plain
    // files; for links, folders or a missing file the error goes on.
    if (found?.kind !== 'file' || (await lookAt(from))?.kind !== 'file') throw error
  }
  return whileFileIsQuiet(() => writeOver(path, { from, found, kept, ...arrival }))
}

/** Over a file with other names only `keepsNames` decides. */
const staysMounted = async (path: string, from: string, found?: Found) =>
  found?.kind === 'file' && found.names === 1 && (await lookAt(from))?.kind === 'file' && mayBeMounted(path)

interface Arrival extends Pick<Swap, 'mode' | 'found'> {
  from: string
  kept?: string
}

async function replace(path: string, { from, mode, found, kept }: Arrival): Promise<boolean> {
  await mkdir(dirname(path), { recursive: true })
  const own = await lookAt(from)
  // Changing the owner usually needs privileges. If it is refused, the error leads `swapHere` to
  // write in place, where the owner stays as it is.
  if (found?.kind === 'file' && (own?.owner !== found.owner || own.group !== found.group))
    await lchown(from, found.owner, found.group)
  if (mode !== undefined && own?.kind !== 'link') await setMode(from, mode) // last: another owner clears the set-user bit
  // Under a second name of its own the copy would go on changing.
  const mayLink = found?.names === 1 && isSameState(await lookAt(path), found)
  // After the rename below, the old inode lives on under `kept` alone, without a byte copied.
  const isLinked = kept !== undefined && mayLink && (await linkTo(path, kept))
  if (kept && !isLinked) await copyTo(path, kept).catch(ignoreMissing)

  // From here on nothing waits, so that no save of the user falls in between.
  const now = lookAtNow(path)
  // The link itself has changed the file's ctime and its count of names, so only the inode is
  // compared. A write in place since then is in `kept` too.
  const isKnown = isLinked ? now?.inode === lookAtNow(kept)?.inode : isSameState(now, found)
  if (isKnown) retryWhileInUse(() => renameSync(from, path))
  else if (kept) rmSync(kept, { force: true })
  return isKnown
}

/** In place the file keeps its owner and its other names. */
async function writeOver(path: string, { from, mode, found, kept }: Arrival): Promise<boolean> {
  // Read before the comparison and the copy, so that a save during the copy comes after this
  // state.
  const state = fileState(path)
  const isKnown = isSameState(lookAtNow(path), found)
  // Here it must be a real copy: a link would share the inode that is about to be overwritten.
  if (kept) await (isKnown ? copyTo(path, kept) : rm(kept, { force: true }))
  if (!isKnown) return false
  await replaceFileContent(path, await readFile(from), state)
  if (mode !== undefined) await setMode(path, mode)
  await rm(from)
  return true
}

/** False where the two lie on different disks, or on one that knows no such names. */
async function linkTo(path: string, other: string): Promise<boolean> {
  await mkdir(dirname(other), { recursive: true, mode: OWNER_ONLY })
  // Any failure to link gives false, and `replace` then copies. A failed `mkdir` still throws.
  return link(path, other).then(
    () => true,
    () => false,
  )
}

/** Half a file would go on filling the disk that had no room for it. */
const wholeOrNothing = (place: string, making: Promise<void>) =>
  making.catch(async (error) => {
    await rm(place, { recursive: true, force: true })
    throw error
  })

async function copyTo(path: string, other: string) {
  // It would go with a copy that fails.
  if (lookAtNow(other)) throw codedError('EEXIST', `已经有这个文件或文件夹：${other}`)
  await mkdir(dirname(other), { recursive: true, mode: OWNER_ONLY })
  // Link targets stay as written instead of becoming absolute. The filter copies plain files
  // itself and leaves folders and links to `cp`.
  const how = { recursive: true, verbatimSymlinks: true, preserveTimestamps: true, filter: copyUnlessFile }
  await wholeOrNothing(other, cp(path, other, how))
}

/** The platform's own copy of a file never ends if that gets shorter meanwhile. */
async function copyUnlessFile(path: string, other: string): Promise<boolean> {
  const info = await lstat(path)
  if (!info.isFile()) return true
  // `end` is inclusive: for 10 bytes it is 9. For an empty file it is 0, which reads nothing
  // unless the file has grown.
  const end = Math.max(info.size - 1, 0) // a program may add to it as fast as it is copied
  await pipeline(createReadStream(path, { end }), createWriteStream(other, { mode: 0o600 }))
  await chmod(other, info.mode & PERMISSION_BITS)
  // Comes after the writing, which would set the times anew.
  await utimes(other, info.atime, info.mtime)
  return false
}

/** False when somebody has written it, or into it, while it was copied to another disk: it then stays. */
async function move(from: string, to: string): Promise<boolean> {
  await mkdir(dirname(to), { recursive: true, mode: OWNER_ONLY })
  try {
    await rename(from, to)
    return true
  } catch (error) {
    // EXDEV means another file system, where only copying and deleting can move something.
    if (fieldsOf(error).code !== 'EXDEV') throw error
    const changedAt = await lastChangeIn(from)
    await copyTo(from, to)
    // If `from` cannot be read any more, that counts as changed too, and the copy is removed
    // instead of the original.
    const isCopied = (await lastChangeIn(from).catch(() => undefined)) === changedAt
    await rm(isCopied ? from : to, { recursive: true })
    return isCopied
  }
}

async function lastChangeIn(path: string): Promise<number> {
  const info = await lstat(path)
  const names = info.isDirectory() ? await readdir(path) : []
  const inside = await mapWithConcurrency(names, AT_ONCE, (name) => lastChangeIn(join(path, name)))
  // A folder's own time counts as well, since adding or deleting an entry changes it: a folder at
  // 100 with files at 90 and 120 gives 120.
  return inside.reduce((last, changedAt) => Math.max(last, changedAt), info.ctimeMs)
}
