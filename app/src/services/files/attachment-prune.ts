// Keeps the images of an attachment library under a total size by shrinking the oldest in place. It deletes nothing.

import { lstat, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { extname, join, posix } from 'node:path'
import { randomSuffix } from '../../foundation/base/random-suffix.ts'
import { type LimitsRecord, retentionLimit } from '../../foundation/home/retention-limit.ts'
import type { SftpEntry, SshSession } from '../ssh/ssh-session-manager.ts'
import type { AttachmentPlace } from './attachments.ts'
import type { ImageDecoder } from './image-codec.ts'
import { decodeWithSharp } from './sharp-codec.ts'

/**
 * Re-encodes images of an attachment folder, oldest first, until their total size fits the limit
 * or a pass has tried its maximum of files. `scheduleAttachmentPrune` allows one pass at a time
 * for a folder and spaces their starts; `pruneAttachmentImages` does the pass and reports it. Both
 * reach the files through an `ImageStore`, local or over SFTP, which swaps in new bytes under the
 * old path. The schedule and the list of images not worth another try live in memory, so a restart
 * forgets them.
 */
export const MAX_FILES_PER_PASS = 32
const IMAGE_EXT = new Set(['.png', '.jpg', '.jpeg', '.webp', '.bmp', '.gif'])
const RESIZABLE_EXT = new Set(['.png', '.jpg', '.jpeg']) // the others may hold animations
const JPEG_QUALITY = 72
/**
 * An image of 1,000,000 bytes is replaced only if the new one has fewer than 900,000. Smaller
 * gains are not worth another loss of quality.
 */
const MIN_SHRINK_RATIO = 0.9
/**
 * Applies to reads over SFTP. A larger file is left alone.
 */
const MAX_READ_BYTES = 64 * 1024 * 1024
const PRUNE_MIN_INTERVAL_MS = 60_000

export interface RetentionLimits {
  maxTotalBytes: number
  maxPx: number
  minBytes: number
}

export interface PruneReport {
  skipped?: 'no-workspace' | 'disabled'
  totalBytes: number
  downsized: number
  freedBytes: number
  checked: number
}

interface LibraryImage {
  name: string
  path: string
  size: number
  mtimeMs: number
}

/** Where the images lie, behind one form for this machine and an SSH host. */
interface ImageStore {
  list(): Promise<LibraryImage[]>
  read(path: string): Promise<Uint8Array | null>
  replace(path: string, bytes: Uint8Array): Promise<void>
}

/** As they are, nothing can be saved on them. Tried again in each pass, the oldest of them would hold up all the others. */
const incompressible = new Set<string>()
/**
 * Size, time and pixel limit are part of the key, so a changed file or a new limit earns another
 * try.
 */
const attemptAt = ({ path, size, mtimeMs }: LibraryImage, maxPx: number) => `${path}:${size}:${mtimeMs}:${maxPx}`

const schedule = new Map<string, { at: number; running?: Promise<void> }>()

const isImageName = (name: string) => IMAGE_EXT.has(extname(name).toLowerCase())
const isResizableName = (name: string) => RESIZABLE_EXT.has(extname(name).toLowerCase())

export function resolveRetentionLimits(limits?: LimitsRecord | null): RetentionLimits {
  return {
    maxTotalBytes: retentionLimit(limits, 'attachmentRetentionMaxMb') * 1024 * 1024,
    maxPx: retentionLimit(limits, 'attachmentDownsampleMaxPx'),
    minBytes: retentionLimit(limits, 'attachmentDownsampleMinKb') * 1024,
  }
}

/** Starts a pass in the background. The writes of one burst cause one pass; the promise never fails. */
export function scheduleAttachmentPrune(
  target: AttachmentPlace | null,
  limits?: LimitsRecord | null,
  { decodeImage }: { decodeImage?: ImageDecoder } = {},
): Promise<void> {
  if (!target) return Promise.resolve()
  const state = schedule.get(target.dir) ?? { at: 0 }
  // Stored before anything starts, so that later calls for the same folder share this state.
  schedule.set(target.dir, state)
  // Callers during a pass wait for that pass, and their own limits are not used.
  if (state.running !== undefined) return state.running
  if (Date.now() - state.at < PRUNE_MIN_INTERVAL_MS) return Promise.resolve()
  // Taken at the start and kept when the pass fails, so a failure also waits out the interval.
  // After a pass begun at 0 s, a call at 30 s does nothing and one at 61 s starts the next, if the
  // first has ended.
  state.at = Date.now()
  state.running = Promise.resolve()
    .then(() => pruneAttachmentImages({ target, limits, decodeImage }))
    .then(
      () => {},
      () => {}, // retention never shows: the next write tries again
    )
    .finally(() => {
      state.running = undefined
    })
  return state.running
}

export async function pruneAttachmentImages({
  target,
  limits,
  decodeImage = decodeWithSharp,
}: {
  target: AttachmentPlace | null
  limits?: LimitsRecord | null
  decodeImage?: ImageDecoder
}): Promise<PruneReport> {
  const report: PruneReport = { totalBytes: 0, downsized: 0, freedBytes: 0, checked: 0 }
  if (!target) return { skipped: 'no-workspace', ...report }
  const { maxTotalBytes, maxPx, minBytes } = resolveRetentionLimits(limits)
  // A limit of zero turns pruning off; it does not mean an empty library.
  if (maxTotalBytes <= 0) return { skipped: 'disabled', ...report }

  const store = target.kind === 'ssh' ? remoteImages(target.dir, target.ssh) : localImages(target.dir)
  const images = await store.list()
  // Counts images that cannot be shrunk too, such as GIF and WebP, so the total may stay above the
  // limit after a pass.
  report.totalBytes = images.reduce((total, { size }) => total + size, 0)
  if (report.totalBytes <= maxTotalBytes) return report

  const candidates = images
    .filter(
      (image) => image.size > minBytes && isResizableName(image.name) && !incompressible.has(attemptAt(image, maxPx)),
    )
    .sort((a, b) => a.mtimeMs - b.mtimeMs || a.name.localeCompare(b.name))
  for (const image of candidates) {
    // Failed and fruitless tries count as checked too, which bounds the work of one pass.
    if (report.totalBytes <= maxTotalBytes || report.checked >= MAX_FILES_PER_PASS) break
    report.checked++
    // Null and 0 differ: after an error the image is tried again in a later pass, while 0 means
    // that nothing was gained and puts it on the list of those to skip.
    const saved = await shrink(image, store, maxPx, decodeImage).catch(() => null) // the image stays as it is
    if (saved === 0) incompressible.add(attemptAt(image, maxPx))
    if (!saved) continue
    report.downsized++
    report.freedBytes += saved
    report.totalBytes -= saved
  }
  return report
}

/** The bytes saved; 0 when the image was left alone. */
async function shrink({ path, size }: LibraryImage, store: ImageStore, maxPx: number, decodeImage: ImageDecoder) {
  const bytes = await store.read(path)
  const image = bytes?.length ? await decodeImage(bytes) : null
  if (!image) return 0
  const longest = Math.max(image.width, image.height)
  // Never enlarges. With a limit of 2000, an image of 4000 x 3000 gets the scale 0.5 and becomes
  // 2000 x 1500. A limit of 0 keeps the dimensions and only encodes anew.
  const scale = maxPx > 0 && longest > maxPx ? maxPx / longest : 1
  // A very thin image would otherwise round to nothing: 5000 x 1 at a scale of 0.2 has a height of
  // 0.2, which becomes 1.
  const width = Math.max(1, Math.round(image.width * scale))
  const height = Math.max(1, Math.round(image.height * scale))
  const isPng = extname(path).toLowerCase() === '.png'
  const output = await image.encode(width, height, isPng ? undefined : JPEG_QUALITY)
  if (!output.length || output.length >= size * MIN_SHRINK_RATIO) return 0
  // The path stays, since stored messages name it. The new file has a new modification time, so it
  // moves to the end of the age order.
  await store.replace(path, output)
  return size - output.length
}

/**
 * Lies beside the image, so the rename stays within one folder. The added ending is no image
 * extension, which keeps a leftover out of later listings.
 */
const temporaryName = (path: string) => `${path}.tmp-${process.pid}-${Date.now()}-${randomSuffix()}`

function localImages(dir: string): ImageStore {
  async function list() {
    const entries = await readdir(dir, { withFileTypes: true }).catch(() => [])
    const images: LibraryImage[] = []
    for (const { name } of entries.filter((entry) => entry.isFile() && isImageName(entry.name))) {
      const path = join(dir, name)
      const status = await lstat(path).catch(() => null)
      if (status) images.push({ name, path, size: status.size, mtimeMs: status.mtimeMs })
    }
    return images
  }

  async function replace(path: string, bytes: Uint8Array) {
    const temporary = temporaryName(path)
    try {
      await writeFile(temporary, bytes)
      // Replaces the old image in one step, so a reader finds either the old or the new one, never
      // half a file.
      await rename(temporary, path)
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {}) // the first error counts
      throw error
    }
  }

  return { list, read: readFile, replace }
}

function remoteImages(dir: string, ssh: SshSession): ImageStore {
  async function list() {
    const entries = await ssh.sftpReaddir(dir).catch(() => [])
    return entries
      .filter((entry) => isImageName(entry.filename) && isRegularFile(entry))
      .map(({ filename, attrs }) => ({
        name: filename,
        path: posix.join(dir, filename),
        size: attrs.size || 0,
        mtimeMs: (attrs.mtime || 0) * 1000,
      }))
  }

  async function read(path: string) {
    const { buf, truncated } = await ssh.sftpReadFile(path, MAX_READ_BYTES)
    // A cut-off image must not be encoded, or the rest of the picture would be lost.
    return truncated ? null : buf
  }

  async function replace(path: string, bytes: Uint8Array) {
    const temporary = temporaryName(path)
    const discard = () => ssh.sftpUnlink(temporary).catch(() => {}) // the first error counts
    try {
      await ssh.sftpWriteFile(temporary, bytes)
    } catch (error) {
      await discard()
      throw error
    }
    try {
      await ssh.sftpRename(temporary, path)
      return
    } catch {
      // Some servers refuse to rename onto an existing file.
    }
    await ssh.sftpUnlink(path).catch(() => {}) // the rename tells whether it worked
    try {
      await ssh.sftpRename(temporary, path)
    } catch (error) {
      // A failed stat counts as gone. Writing the image again then does no harm, while wrongly
      // assuming that it is still there could lose it.
      const oldRemains = await ssh.sftpStat(path).then(
        () => true,
        () => false,
      )
      // With the old image gone the temporary file is the only copy: it goes only after the image is back.
      if (!oldRemains) await ssh.sftpWriteFile(path, bytes)
      // Not reached when the write above fails, so the temporary file survives as the last copy.
      await discard()
      // If the old image is still there, nothing was saved and the pass must not count it. If it
      // was gone, the new bytes now lie under its path and the call succeeds.
      if (oldRemains) throw error
    }
  }

  return { list, read, replace }
}

function isRegularFile({ attrs, longname }: SftpEntry) {
  // The mask keeps the file type: 0o100644 gives 0o100000, a regular file, while a link with
  // 0o120777 gives 0o120000. Without a mode, the first character of the `ls -l` style line
  // decides, which is "-" for a regular file.
  return attrs.mode ? (attrs.mode & 0o170000) === 0o100000 : longname.startsWith('-')
}
