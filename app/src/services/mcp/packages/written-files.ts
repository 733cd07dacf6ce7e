// What a server has written beside its program, such as all that it was told to remember. npm replaces a package's folder
// as a whole, so it is kept in another while npm works.
import { existsSync } from 'node:fs'
import { cp, lstat, readdir, rm, stat } from 'node:fs/promises'
import { join, sep } from 'node:path'

const keptIn = (root: string) => join(root, '.kept')
const packageIn = (root: string, name: string) => join(root, 'node_modules', name)

/** npm writes its own list of what is there last: whatever is newer came later. */
async function listWrittenFiles(root: string, name: string): Promise<string[]> {
  const list = await stat(join(root, 'node_modules/.package-lock.json')).catch(() => null)
  const folder = packageIn(root, name)
  if (!list || !existsSync(folder)) return []
  const written: string[] = []
  for (const path of await readdir(folder, { recursive: true })) {
    if (path.split(sep).includes('node_modules')) continue
    const file = await lstat(join(folder, path))
    if (file.isFile() && file.mtimeMs > list.mtimeMs) written.push(path)
  }
  return written
}

export const dropKeptFiles = (root: string) => rm(keptIn(root), { recursive: true, force: true })

export async function keepWrittenFiles(root: string, name: string) {
  await dropKeptFiles(root)
  for (const path of await listWrittenFiles(root, name))
    await cp(join(packageIn(root, name), path), join(keptIn(root), name, path))
}

/** A file that the new version brings itself stays. */
export async function putBackWrittenFiles(root: string, name: string) {
  const kept = join(keptIn(root), name)
  if (existsSync(kept)) await cp(kept, packageIn(root, name), { recursive: true, force: false })
}
