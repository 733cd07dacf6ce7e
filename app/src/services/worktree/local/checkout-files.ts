// Single files of a checkout as apply and restore handle them: a link is a file of its own and never a way to another.
import { createHash } from 'node:crypto'
import {
  chmodSync,
  closeSync,
  copyFileSync,
  lstatSync,
  openSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmdirSync,
  type Stats,
  symlinkSync,
  unlinkSync,
} from 'node:fs'
import { join } from 'node:path'
import { replaceFile } from '../../../foundation/base/atomic-file.ts'
import { fileStateOf, overwrite } from '../../files/file-replace.ts'
import { exactGitRelPath } from '../../git/git-target.ts'
import { foldersAbove, PERMISSION_BITS } from '../../undo/undo-disk.ts'

const OWNER_MAY_RUN = 0o100
const OWNER_MAY_ALL = 0o700

export interface CheckoutFile {
  root: string
  repoPath: string
}

function pathOf({ root, repoPath }: CheckoutFile): string {
  const isInside = exactGitRelPath(repoPath) === repoPath && !/(^|[\\/])\.git[. ]*([\\/]|$)/i.test(repoPath)
  if (!repoPath || !isInside) throw new Error(`路径不在仓库内: ${repoPath}`)
  return join(root, repoPath)
}

const lookAt = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** The file or link that stands where one of the path's folders should be. */
const blockerOf = ({ root, repoPath }: CheckoutFile) =>
  foldersAbove(repoPath).find((folder) => lookAt(join(root, folder))?.isDirectory() === false)

function statOf(file: CheckoutFile): Stats | undefined {
  const path = pathOf(file)
  return blockerOf(file) ? undefined : lookAt(path)
}

const hasContent = (info: Stats | undefined) => Boolean(info?.isFile() || info?.isSymbolicLink())

export const isFile = (file: CheckoutFile) => hasContent(statOf(file))
export const isFolder = (file: CheckoutFile) => Boolean(statOf(file)?.isDirectory())

/** The `fileState` of the file or link itself; empty where there is none. */
export function stateOf(file: CheckoutFile): string {
  const info = statOf(file)
  return hasContent(info) ? fileStateOf(info) : ''
}

/** Of a link, that of where it points. Null where there is no file. */
export function sha256Of(file: CheckoutFile): string | null {
  const info = statOf(file)
  if (!hasContent(info)) return null
  const bytes = info?.isFile() ? readFileSync(pathOf(file)) : readlinkSync(pathOf(file), 'buffer')
  return createHash('sha256').update(bytes).digest('hex')
}

/** A folder is never removed. */
export function removeFile(file: CheckoutFile) {
  if (isFile(file)) unlinkSync(pathOf(file))
}

function holdsOnlyFolders(folder: string): boolean {
  const entries = readdirSync(folder, { withFileTypes: true })
  return entries.every((entry) => entry.isDirectory() && holdsOnlyFolders(join(folder, entry.name)))
}

function removeEmptyFolders(folder: string) {
  for (const name of readdirSync(folder)) removeEmptyFolders(join(folder, name))
  rmdirSync(folder)
}

function makeRoom(file: CheckoutFile) {
  const blocker = blockerOf(file)
  if (blocker) throw new Error(`主工作区里 ${blocker} 不是目录，无法写入 ${file.repoPath}`)
  const info = statOf(file)
  if (!info || hasContent(info)) return
  if (!info.isDirectory() || !holdsOnlyFolders(pathOf(file)))
    throw new Error(`主工作区里 ${file.repoPath} 不是普通文件，未覆盖`)
  removeEmptyFolders(pathOf(file))
}

interface Copying {
  /** May still refuse it. */
  lastLook?(): void
  /** A container may have mounted the file there. */
  isMounted?: boolean
}

/** In one step, with the permissions of the source. */
export function copyFile(from: CheckoutFile, to: CheckoutFile, { lastLook = () => {}, isMounted }: Copying = {}) {
  const [source, destination] = [pathOf(from), pathOf(to)]
  makeRoom(to)
  if (isMounted && statOf(from)?.isFile() && statOf(to)?.isFile()) return copyOver(source, destination, lastLook)
  replaceFile(destination, (temporary) => {
    if (statOf(from)?.isSymbolicLink()) symlinkSync(readlinkSync(source, 'buffer'), temporary)
    else copyFileSync(source, temporary)
    lastLook()
  })
}

/** A backup has the old bytes. */
function copyOver(source: string, destination: string, lastLook: () => void) {
  const bytes = readFileSync(source)
  const file = openSync(destination, 'r+')
  try {
    lastLook()
    const before = readFileSync(destination)
    try {
      overwrite(file, bytes)
    } catch (error) {
      overwrite(file, before)
      throw error
    }
  } finally {
    closeSync(file)
  }
  chmodSync(destination, lstatSync(source).mode & PERMISSION_BITS)
}

/** Of permissions git knows only whether a file may be run: the others stay as the user has set them. */
export function copyFileKeepingMode(from: CheckoutFile, to: CheckoutFile, copying: Copying) {
  const [source, old] = [statOf(from), statOf(to)]
  const newFolders = foldersAbove(to.repoPath).filter((folder) => !lookAt(join(to.root, folder)))
  copyFile(from, to, copying)
  // What lies in a closed folder may be open itself. The owner goes on writing there.
  for (const folder of newFolders) {
    const [path, { mode }] = [join(to.root, folder), lstatSync(join(from.root, folder))]
    chmodSync(path, lstatSync(path).mode & PERMISSION_BITS & (mode | OWNER_MAY_ALL))
  }
  if (source?.isFile() && old?.isFile() && !((source.mode ^ old.mode) & OWNER_MAY_RUN))
    chmodSync(pathOf(to), old.mode & PERMISSION_BITS)
}
