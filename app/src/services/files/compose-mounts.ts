// Tells whether a compose project may have mounted a single file into a container. That goes on with the old file, whatever
// takes its name, so it has to be written in place.
import { constants } from 'node:fs'
import { access, readdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { foldersUpFrom } from '../../foundation/base/folders-up-from.ts'

const COMPOSE_FILE = /^(?:docker-)?compose.*\.ya?ml$/
/** Files are often written one after the other, and on a network drive each look takes its time. */
const REMEMBERED_MS = 3000

interface Folder {
  isTop: boolean
  /** Of its compose files. */
  text: string
}
const folders = new Map<string, Promise<Folder>>()

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []) // closed to us, or no folder

async function textOf(path: string) {
  try {
    return (await stat(path)).isFile() ? await readFile(path, 'utf8') : '' // a pipe would wait for its other end
  } catch {
    return '' // nor can it be composed
  }
}

/** A repository may keep its compose files in a folder of their own, so at its top those one below count too. */
async function lookAt(folder: string): Promise<Folder> {
  const entries = await entriesOf(folder)
  const isTop = entries.some(({ name }) => name === '.git')
  const below = entries.filter((entry) => isTop && !entry.isFile()).map(({ name }) => join(folder, name))
  const found = [entries, ...(await Promise.all(below.map(entriesOf)))].flat()
  const files = found.filter(({ name }) => COMPOSE_FILE.test(name))
  const texts = await Promise.all(files.map(({ parentPath, name }) => textOf(join(parentPath, name))))
  return { isTop, text: texts.join('\n') }
}

const folderAt = (path: string) =>
  folders.getOrInsertComputed(path, () => {
    setTimeout(() => folders.delete(path), REMEMBERED_MS).unref()
    return lookAt(path)
  })

/**
 * A compose file names it, beside it or above, up to the top of its repository. Paths there may hold variables. A file that
 * is protected against writing can only be replaced.
 */
export async function mayBeMounted(path: string): Promise<boolean> {
  for (const folder of foldersUpFrom(dirname(path))) {
    const { isTop, text } = await folderAt(folder)
    if (text.includes(basename(path)))
      return access(path, constants.W_OK).then(
        () => true,
        () => false,
      )
    if (isTop) return false
  }
  return false
}

/** For a write of many files without a pause. */
export async function mountedAmong(root: string, paths: readonly string[]): Promise<Set<string>> {
  const answers = await Promise.all(paths.map((path) => mayBeMounted(join(root, path))))
  return new Set(paths.filter((_, at) => answers[at]))
}

/** The same as a function of the shell, for the files of an SSH host. */
export const MAY_BE_MOUNTED = `
  may_be_mounted() {
    folder=$1
    while [ "$folder" ]; do
      folder=\${folder%/*} below=
      [ ! -e "$folder/.git" ] || below=1
      for file in "$folder"/compose* "$folder"/docker-compose* \${below:+"$folder"/*/compose* "$folder"/*/docker-compose*}; do
        case $file in *.yml | *.yaml) [ -f "$file" ] && grep -qsF -- "\${1##*/}" "$file" && [ -w "$1" ] && return ;; esac
      done
      [ ! "$below" ] || return 1
    done
    return 1
  }`
