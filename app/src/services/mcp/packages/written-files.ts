// What a server has written beside its program, such as all that it was told to remember. npm replaces a package's folder
// as a whole, so it is kept in another while npm works.
import { existsSync } from 'node:fs'
import { copyFile, link, lstat, mkdir, readdir, rename, rm, utimes } from 'node:fs/promises'
import { dirname, join, sep } from 'node:path'

/** Far longer than npm takes to write one package. */
const UNPACKED_WITHIN_MS = 5 * 60_000

/** A server makes them anew when they are gone. Those of the old version it would take for its own, and not start. */
const MADE_ANEW = new Set(['node_modules', '.venv', 'venv', '__pycache__', '.cache'])

const keptIn = (root: string, name = '') => join(root, '.kept', name)
const packageIn = (root: string, name: string) => join(root, 'node_modules', name)

export const dropKeptFiles = (root: string) => rm(keptIn(root), { recursive: true, force: true })

async function filesBelow(folder: string) {
  const paths = existsSync(folder) ? await readdir(folder, { recursive: true }) : []
  const own = paths.filter((path) => !path.split(sep).some((name) => MADE_ANEW.has(name)))
  const found = await Promise.all(own.map(async (path) => ({ path, stats: await lstat(join(folder, path)) })))
  return found.filter(({ stats }) => stats.isFile())
}

/** npm ends by writing a list of what is there, also when it has changed nothing. */
async function listWrittenFiles(root: string, name: string) {
  const timeOf = (path: string) => lstat(path).then(({ mtimeMs }) => mtimeMs)
  const listedAt = await timeOf(join(root, 'node_modules/.package-lock.json'))
  const unpackedAt = await timeOf(join(packageIn(root, name), 'package.json'))
  const since = Math.min(listedAt, unpackedAt + UNPACKED_WITHIN_MS)
  return (await filesBelow(packageIn(root, name))).filter(({ stats }) => stats.mtimeMs > since)
}

export async function keepWrittenFiles(root: string, name: string) {
  await dropKeptFiles(root)
  for (const { path } of await listWrittenFiles(root, name).catch(() => [])) {
    const [file, kept] = [join(packageIn(root, name), path), join(keptIn(root, name), path)]
    await mkdir(dirname(kept), { recursive: true })
    await link(file, kept).catch(() => copyFile(file, kept)) // it may be large, and mostly npm changes nothing
  }
}

/** A file that the new version brings itself stays. All are newer than npm's list again, or the next time would miss them. */
export async function putBackWrittenFiles(root: string, name: string) {
  for (const { path } of await filesBelow(keptIn(root, name))) {
    const file = join(packageIn(root, name), path)
    await mkdir(dirname(file), { recursive: true })
    if (!existsSync(file)) await rename(join(keptIn(root, name), path), file)
    await utimes(file, new Date(), new Date())
  }
}
