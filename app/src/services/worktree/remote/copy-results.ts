// Where the results of workers stay on a host.
import { posix } from 'node:path'
import { timeLimitOf } from '../agent-copy.ts'
import { askCopy, type Copy } from '../copy-script.ts'
import { isMade, listIgnored, listResults } from '../ignored-files.ts'
import { copyFolderOf, RESULTS_FOLDER } from '../layout.ts'
import { hostRepo, type WorktreeHost } from './host-repo.ts'

const pathOf = (copy: Copy) => posix.join(copy.repo.root, copyFolderOf(copy))

/** One that can't be looked into may hold some. */
export const holdsResults = (host: WorktreeHost, copy: Copy): Promise<boolean> =>
  listResults(hostRepo(host, pathOf(copy))).then(
    ({ length }) => length > 0,
    () => true,
  )

const DROP = `
  [ $state = live ] && ! has_changes "$wt" || exit 0
  cd "$wt"
  for path; do quietly rm -rf "./\${path%/}" || true; done`

/**
 * For a copy that nobody has used for long. Almost every project leaves a `.env` or a log there: the copy stays for it, but
 * not its packages and builds, or they would fill the host's disk.
 */
export async function keepsOnlyResults(host: WorktreeHost, copy: Copy): Promise<boolean> {
  if (!(await holdsResults(host, copy))) return false
  const made = (await listIgnored(hostRepo(host, pathOf(copy)))).filter(isMade).sort((a, b) => a.length - b.length)
  // A command line has its limits; the next clean-up takes what is left.
  if (made.length) await askCopy(copy, DROP, made.slice(0, 500), timeLimitOf(copy))
  return true
}

// A second training writes under the names of the first. Its model must not lie beside the first one's figures, so the
// results stay together: if one of them doesn't fit, all go beside the copy, which would otherwise have to stay for them.
const MOVE = `
  [ $state = live ] || fail '副本不是 git 工作树'
  target=$1
  shift
  cd "$wt"
  each_in() {
    for inner in "$2"/* "$2"/.[!.]*; do
      if [ -e "$inner" ] || [ -h "$inner" ]; then $1 "$inner" || return 1; fi
    done
  }
  is_new() { [ ! -e "$target/$1" ] && [ ! -h "$target/$1" ]; }
  is_folder() { [ -d "$1" ] && [ ! -h "$1" ]; }
  fits() {
    if is_new "$1"; then return 0
    elif is_folder "$1" && [ -d "$target/$1" ]; then each_in fits "$1"
    else quietly cmp "$1" "$target/$1"
    fi
  }
  move() {
    if is_new "$1"; then
      mkdir -p "$target/\${1%/*}"
      mv "$1" "$target/$1"
    elif is_folder "$1"; then
      each_in move "$1"
      quietly rmdir "$1" || true
    elif quietly cmp "$1" "$target/$1"; then rm -f "$1"
    fi
  }
  for path; do fits "./\${path%/}" || { target=\${PWD%/*}/${RESULTS_FOLDER}/\${wt##*/}; break; }; done
  say "$target"
  for path; do
    move "./\${path%/}"
    if [ -e "./$path" ] || [ -h "./$path" ]; then say "$path"; fi
  done`

/** Into another copy if they fit there, for nothing is overwritten. Answers where each of them lies now. */
export async function moveResults(host: WorktreeHost, copy: Copy, session: string): Promise<string[]> {
  const folder = pathOf(copy)
  const paths = await listResults(hostRepo(host, folder))
  if (!paths.length) return []
  const moved = await askCopy(copy, MOVE, [session, ...paths], timeLimitOf(copy)).catch(() => [])
  const [target = folder, ...left] = moved
  return paths.map((path) => posix.join(left.includes(path) ? folder : target, path))
}
