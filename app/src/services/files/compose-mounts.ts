// Tells whether a compose project may have mounted a single file into a container. That goes on with the old file, whatever
// takes its name, so it has to be written in place.
import { accessSync, constants, existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { foldersUpFrom } from '../../foundation/base/folders-up-from.ts'
import { plainTextOrEmpty } from '../../foundation/base/plain-file.ts'

/** By name, since to list a folder of thousands for each of its files would take minutes. */
const COMPOSE_FILES = ['compose', 'docker-compose'].flatMap((stem) =>
  ['', '.override', '.dev', '.prod'].flatMap((use) => [`${stem}${use}.yml`, `${stem}${use}.yaml`]),
)

/**
 * A compose file names it, beside it or above, up to the top of its repository. Paths there may hold variables. A file that
 * is protected against writing can only be replaced.
 */
export function mayBeMounted(path: string): boolean {
  const isNamedIn = (file: string) => existsSync(file) && plainTextOrEmpty(file).includes(basename(path))
  for (const folder of foldersUpFrom(dirname(path))) {
    if (COMPOSE_FILES.some((name) => isNamedIn(join(folder, name)))) return isWritable(path)
    if (existsSync(join(folder, '.git'))) return false
  }
  return false
}

function isWritable(path: string): boolean {
  try {
    accessSync(path, constants.W_OK)
    return true
  } catch {
    return false
  }
}

/** The same as a function of the shell, for the files of an SSH host. */
export const MAY_BE_MOUNTED = `
  may_be_mounted() {
    folder=$1
    while [ "$folder" ]; do
      folder=\${folder%/*}
      for name in ${COMPOSE_FILES.join(' ')}; do
        [ -f "$folder/$name" ] && grep -qsF -- "\${1##*/}" "$folder/$name" && [ -w "$1" ] && return
      done
      [ ! -e "$folder/.git" ] || return 1
    done
    return 1
  }`
