// What a folder holds, and of which kind each entry is. Windows lists a file as a link when its share has deduplicated it,
// or a synced folder keeps it elsewhere; only a look at the file itself tells.
import { type Dirent, lstatSync, readdirSync, type Stats } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { join } from 'node:path'

export type FolderEntry = Pick<Dirent, 'name' | 'isFile' | 'isDirectory' | 'isSymbolicLink'>

const entryOf = (name: string, stats: Stats): FolderEntry => Object.assign(stats, { name })

export async function listFolder(folder: string): Promise<FolderEntry[]> {
  const entries: FolderEntry[] = await readdir(folder, { withFileTypes: true })
  for (const [at, entry] of entries.entries()) {
    if (!entry.isSymbolicLink()) continue
    const stats = await lstat(join(folder, entry.name)).catch(() => null) // gone since
    if (stats) entries[at] = entryOf(entry.name, stats)
  }
  return entries
}

export const listFolderSync = (folder: string): FolderEntry[] =>
  readdirSync(folder, { withFileTypes: true }).map((entry) => {
    const stats = entry.isSymbolicLink() && lstatSync(join(folder, entry.name), { throwIfNoEntry: false })
    return stats ? entryOf(entry.name, stats) : entry
  })
