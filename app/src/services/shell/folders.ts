// What the folder picker shows of this machine's folders.

import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { FolderListing } from './wire.ts'

/**
 * `stat` follows links, so a link to a folder counts. One that leads nowhere or may not be read is
 * simply no folder.
 */
const isFolder = (path: string) =>
  stat(path).then(
    (status) => status.isDirectory(),
    () => false,
  )

export async function listFolder(typed: string): Promise<FolderListing> {
  // A leading tilde becomes a dot, resolved from the home folder: `~/a` gives `a` in it, and empty
  // text the home folder itself. `~bob` is an ordinary name.
  const path = resolve(homedir(), typed.replace(/^~(?=$|[/\\])/, '.'))
  const folders = []
  for (const entry of await readdir(path, { withFileTypes: true })) {
    const folder = { name: entry.name, path: join(path, entry.name) }
    if (entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(folder.path)))) folders.push(folder)
  }
  const hidden = ({ name }: { name: string }) => Number(name.startsWith('.'))
  // Names with a leading dot go last, and digits compare as numbers: `a2` comes before `a10`.
  folders.sort((a, b) => hidden(a) - hidden(b) || a.name.localeCompare(b.name, 'zh-CN', { numeric: true }))
  // Only a root is its own parent.
  if (dirname(path) !== path) return { path, parent: dirname(path), folders }
  return { path, parent: null, folders: [...(await otherDrives(path)), ...folders] }
}

/** On Windows no folder lies above the drives, so each lists the others. */
async function otherDrives(root: string): Promise<FolderListing['folders']> {
  if (process.platform !== 'win32') return []
  const roots = Array.from('CDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:\\`)
  const there = await Promise.all(roots.map(isFolder))
  return roots.filter((path, at) => there[at] && path !== root.toUpperCase()).map((path) => ({ name: path, path }))
}

/**
 * Without the recursive option, `mkdir` rejects if the folder exists or its parent does not, so an
 * existing folder is not passed off as new.
 */
export async function makeFolder(parent: string, name: string): Promise<FolderListing> {
  const path = join(parent, name)
  await mkdir(path)
  return listFolder(path)
}
