// The files of an SSH host for turn undo. Bytes travel over SFTP; all else is asked of the shell, many paths at a time.
import { posix } from 'node:path'
import { temporaryFileName } from '../../foundation/base/atomic-file.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { shellQuoteSingle as quote } from '../../foundation/workspace/remote-path.ts'
import { MAY_BE_MOUNTED } from '../files/compose-mounts.ts'
import { batchPaths } from '../git/git-target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import {
  contentId,
  type Found,
  isSameState,
  kindOf,
  PERMISSION_BITS,
  type Swap,
  type SwapResult,
  type UndoDisk,
  undoRelativeKey,
} from './undo-disk.ts'

/**
 * Holds for each command by itself, not for a whole operation: 100 arriving files take three
 * commands in putInPlace, and each of them may use the full time.
 */
const TIMEOUT_MS = 60_000
/** Each has seven words. */
const SWAPS_AT_ONCE = 40
/**
 * How many characters moveAway puts into one command, counted before quoting.
 */
const COMMAND_CHARS = 24_000

// No path holds two slashes in a row, so they begin the line of a file whatever its name is.
const LOOK = `
  if stat -c %s / > /dev/null 2>&1; then stat -c '//%f %u %g %s %h %d:%i %.6Z %.6Y %n' -- / "$@"
  else stat -f '//%Xp %u %g %z %l %d:%i %.6Fc %.6Fm %N' -- / "$@"
  fi 2> /dev/null || true`
/**
 * The NUL is printed even when `readlink` fails, so the answers stay in step with the paths. A
 * newline would not do as the end, since a link target may contain one.
 */
const LINK_TARGETS = `for path; do readlink -n -- "$path"; printf '\\0'; done`
/**
 * The errors of `find` go into the same test as its findings, so a folder that can't be read or is
 * missing answers `y`. One line is enough for the answer, and what lies in `.git` doesn't count.
 */
const CHANGED_FOLDERS = (seconds: number) => `
  for path; do
    if [ "$(find "$path" -name .git -prune -o -newerct @${seconds} -print 2>&1 | head -n 1)" ]; then echo y; else echo n; fi
  done`
/** From the folder of each: busybox takes the target of a link to a missing file from the current one. */
const REAL_PATHS = `
  for path; do { cd -- "\${path%/*}/"; readlink -nm -- "$path" || readlink -nf -- "$path" || printf %s "$path"; } 2> /dev/null; printf '\\0'; done`
/**
 * A single entry that is not a folder keeps the whole tree, and then nothing is printed. `-depth`
 * brings the inner folders first, as `rmdir` takes only empty ones.
 */
const REMOVE_EMPTY_FOLDER = `
  if [ -z "$(find "$1" ! -type d | head -n 1)" ]; then find "$1" -depth -exec rmdir {} + && echo removed; fi`
/**
 * Takes the target folder, then pairs of source and relative place. The first failure removes its
 * own half copy and ends the script; pairs copied before it stay. Links are copied as links.
 */
const COPY = `
  folder=$1 && shift && umask 077 || exit
  while [ $# -gt 0 ]; do
    mkdir -p "$folder/\${2%/*}" && cp -pPR -- "$1" "$folder/$2" || { rm -rf -- "$folder/$2"; exit 1; }
    shift 2
  done`

/**
 * For each folder: where its files go, how many they are, and the files. On its way to another disk `mv` would leave half a
 * copy where there is no room. Only this script may remove one: it goes on when the connection is lost, and then removes
 * what it has copied.
 */
const MOVE = `
  umask 077
  if stat -c %s / > /dev/null 2>&1; then option=-c changed_at=%.6Z; else option=-f changed_at=%.6Fc; fi
  disk_of() { stat "$option" %d -- "$1"; }
  last_change_in() { find "$1" -exec stat "$option" "$changed_at" {} + | sort | tail -n 1; }
  unfinished=
  trap 'rm -rf -- "$unfinished"; exit 1' TERM # it has taken too long
  copy_and_remove() {
    [ ! -e "$2" ] || return
    unfinished=$2
    before=$(last_change_in "$1")
    if cp -a -- "$1" "$2" && [ "$(last_change_in "$1")" = "$before" ]; then unfinished= && rm -rf -- "$1"
    else rm -rf -- "$2" && false
    fi
  }
  while [ $# -gt 0 ]; do
    to=$1 count=$2
    shift 2
    if ! mkdir -p "$to"; then failed=1
    elif [ "$(disk_of "$to")" = "$(disk_of "$1")" ]; then mv -- "\${@:1:count}" "$to/" || failed=1
    else for path in "\${@:1:count}"; do copy_and_remove "$path" "$to/\${path##*/}" || failed=1; done
    fi
    shift "$count"
  done
  [ -z "$failed" ]`

/*
 * For each swap: the path, its state as it was seen, what comes there, with which permissions, where its content is to be
 * kept, whether by a link, since the file has no other names, and whether the file there is written over, which it also is
 * when it can't be replaced. A link keeps also what a program that has it open writes yet.
 */
const SWAP = `
  if time=$(stat -c %.6Y / 2> /dev/null); then
    [ "$time" = "\${time%.*}" ] && zeros=.000000 || zeros= # busybox knows whole seconds only
    state() { stat -c "%d:%i %s %.6Y$zeros %g %u" -- "$1" 2> /dev/null; }
  else state() { stat -f '%d:%i %z %.6Fm %g %u' -- "$1" 2> /dev/null; }
  fi
  is_file() { [ -f "$1" ] && [ ! -h "$1" ]; }
  ${MAY_BE_MOUNTED}
  swap() {
    path=$1 was=$2 from=$3 mode=$4 kept=$5 link=$6 over=$7
    [ "$(state "$path")" = "$was" ] || return 9
    if is_file "$path"; then
      group=\${was% *}
      chown -h "\${was##* }:\${group##* }" "$from" || over=1
    fi
    [ "$link" ] && is_file "$path" && is_file "$from" && may_be_mounted "$path" && over=1
    [ -d "\${path%/*}" ] || mkdir -p "\${path%/*}" || return 1
    if [ "$kept" ]; then
      [ -d "\${kept%/*}" ] || (umask 077 && mkdir -p "\${kept%/*}") || return 1
      if [ "$link" ] && [ -z "$over" ] && ln -- "$path" "$kept" 2> /dev/null; then
        [ -h "$path" ] || [ "$path" -ef "$kept" ] || { rm -f -- "$kept"; return 9; }
      else cp -pP -- "$path" "$kept" || { rm -f -- "$kept"; return 1; }
      fi
    fi
    if [ "$over" ]; then
      is_file "$from" || return 1
      [ "$(state "$path")" = "$was" ] || { rm -f -- "$kept"; return 9; }
      cat < "$from" > "$path" || return 1
      rm -f -- "$from"
      [ -z "$mode" ] || [ "$(find "$path" -perm "$mode")" ] || chmod "$mode" "$path"
      return
    fi
    [ -z "$mode" ] || [ -L "$from" ] || chmod "$mode" "$from" || return 1
    # A link to a folder would take the file into that folder.
    [ ! -h "$path" ] || rm -f -- "$path" || return 1
    mv -f -- "$from" "$path" && return
    is_file "$path" || return 1
    [ -z "$kept" ] || rm -f -- "$kept"
    swap "$1" "$2" "$3" "$4" "$5" '' over
  }
  while [ $# -gt 0 ]; do
    problem=$(swap "$1" "$2" "$3" "$4" "$5" "$6" "$7" 2>&1) && problem= || { [ $? = 9 ] && problem=changed || problem="failed \${problem}"; }
    printf '%s\\0' "$problem"
    shift 7
  done`

/** `ssh` is asked each time: the connection may be a new one. */
export function createHostDisk(root: string, ssh: () => SshSession): UndoDisk {
  // An absolute path passes through unchanged, which moveAway relies on when it looks at places
  // outside the root. With the root `/srv/app`, `src/a.ts` gives `/srv/app/src/a.ts`, while
  // `/keep/a.ts` stays as it is.
  const at = (path: string) => posix.resolve('/', root, path)

  // The arguments are quoted and become `$1`, `$2` and so on, so no path is ever read as shell
  // code. Scripts must end with code 0 when they succeed, because any other code throws here.
  async function run(script: string, args: readonly string[] = []): Promise<string> {
    const command = `export LC_ALL=C; set -- ${args.map(quote).join(' ')}\n${script}`
    const { code, stdout, stderr, truncated } = await ssh().exec(command, null, TIMEOUT_MS, { loginFiles: false })
    // Output that was cut off counts as a failure too: callers match answers to paths by position,
    // and missing ones would pass for facts about the files.
    if (code !== 0 || truncated) throw new Error(stderr.trim() || '远程文件操作失败')
    return stdout
  }

  /** For a script that ends its answer about each path with `end`. */
  async function askOfEach(script: string, paths: readonly string[], end: string): Promise<string[]> {
    const answers: string[] = []
    // Text that ends with `end` splits into one piece too many: `a\0b\0` gives `a`, `b` and an
    // empty string. The limit drops that last piece, which would otherwise shift the answers of
    // all later batches by one.
    for (const some of batchPaths(paths.map(at))) answers.push(...(await run(script, some)).split(end, some.length))
    return answers
  }

  // The result has the paths as the caller wrote them, and a path that doesn't exist has no entry.
  async function look(paths: readonly string[]) {
    const seen = new Map<string, Found>()
    for (const some of batchPaths(paths.map(at))) {
      // The newline in front and the slashes at the end make every line, the first and the last
      // included, lie between two separators. So no name keeps the final newline of the output,
      // and a name with a newline inside stays whole.
      const lines = `\n${await run(LOOK, some)}//`.split('\n//').filter(Boolean)
      for (const line of lines) seen.set(...parseStat(line))
      // Otherwise every file would pass for missing.
      if (!seen.has('/')) throw new Error('远程主机上无法运行 stat')
    }
    return new Map(paths.flatMap((path) => (seen.has(at(path)) ? [[path, seen.get(at(path))!] as const] : [])))
  }

  // A link is identified by the text of its target, not by the file it leads to. Paths that are
  // neither files nor links get no id, nor do files that can't be read.
  async function readIds(found: ReadonlyMap<string, Found>) {
    const ofKind = (kind: Found['kind']) => [...found.keys()].filter((path) => found.get(path)?.kind === kind)
    const [files, links] = [ofKind('file'), ofKind('link')]
    const targets = await askOfEach(LINK_TARGETS, links, '\0')
    const ids = new Map(links.map((path, i) => [path, contentId(Buffer.from(targets[i] ?? ''))]))
    // Without git on the host, the bytes have to come here.
    const hashes = await askOfEach('cd / && git hash-object --no-filters -- "$@"', files, '\n').catch(() => [])
    for (const [i, path] of files.entries()) {
      // A failed read gives an empty id, which the next line leaves out.
      const id = hashes[i] ?? (await read(path, (found.get(path)?.size ?? 0) + 1).then(contentId, () => ''))
      if (id) ids.set(path, id)
    }
    return ids
  }

  const read = async (path: string, maxBytes: number) => (await ssh().sftpReadFile(at(path), maxBytes, 0)).buf

  const octal = (mode: number) => (mode & PERMISSION_BITS).toString(8)
  // Keeps the relative path below the folder: `/keep` and `src/a.ts` give `/keep/src/a.ts`.
  // Leading slashes go, so an absolute path also lands inside.
  const placeIn = (folder: string, path: string) => `${folder}/${path.replace(/^\/+/, '')}`

  /** As the script reads it. */
  const stateOf = ({ inode, size, writtenAt, group, owner }: Found) =>
    `${inode} ${size} ${(writtenAt / 1000).toFixed(6)} ${group} ${owner}`

  /** As they are now, whatever they hold: so nothing has to be looked at. */
  async function moveAway(swaps: readonly Swap[]): Promise<SwapResult> {
    // One `mv` can take many files only if they go to the same folder, so the swaps are grouped by
    // the folder of their place. The file name itself doesn't change on the way.
    const groups = Map.groupBy(swaps, ({ path, keptIn = '' }) => posix.dirname(placeIn(keptIn, path)))
    const batches = [...groups].flatMap(([to, some]) =>
      batchPaths(some.map(({ path }) => at(path))).map((files) => [to, files] as const),
    )
    // Starting without room makes the first batch open a command, so `commands.at(-1)` exists
    // below.
    let room = 0
    const commands: string[][] = []
    for (const [to, files] of batches) {
      const words = [to, String(files.length), ...files]
      const length = words.join(' ').length
      // With three batches of 10,000 characters, the first two share a command and leave room for
      // 4,000, so the third opens another. A batch longer than the limit is not split: it gets a
      // command to itself and leaves the room negative, which makes the next batch open a new one.
      if (length > room) {
        commands.push([])
        room = COMMAND_CHARS
      }
      room -= length
      commands.at(-1)!.push(...words)
    }
    let hasFailed = false
    // A failed command doesn't stop the others. Its exit code doesn't tell which files were moved,
    // so after any failure the disk is looked at again for all swaps.
    for (const command of commands) await run(MOVE, command).catch(() => (hasFailed = true))
    if (!hasFailed) return { changed: [], errors: [] }
    const placeOf = ({ path, keptIn = '' }: Swap) => placeIn(keptIn, path)
    const [there, kept] = [await look(swaps.map(({ path }) => path)), await look(swaps.map(placeOf))]
    const stateAfter = (swap: Swap) => {
      const now = there.get(swap.path)
      // The place is filled: if the path still has the inode that was seen, the original has not
      // gone, so it counts as left. No file there, or one with another inode, means that the move
      // was done.
      if (kept.has(placeOf(swap))) return now?.inode === swap.found?.inode ? 'left' : 'moved'
      // Nothing arrived at the place: an unchanged file was just not moved, while any other state
      // means that somebody else has changed or removed it.
      return isSameState(now, swap.found) ? 'left' : 'changed'
    }
    // Moved files are in neither list, as success is not reported. The defaults are needed because
    // `groupBy` leaves out groups without members.
    const { changed = [], left = [] } = Object.groupBy(swaps, stateAfter)
    return {
      changed: changed.map(({ path }) => path),
      errors: left.map(({ path }) => ({ path, error: '远程文件操作失败' })),
    }
  }

  // For files whose content is not kept. Only those still in the state that was seen are removed;
  // the others are reported as changed and stay.
  async function removeKnown(swaps: readonly Swap[]): Promise<SwapResult> {
    const now = await look(swaps.map(({ path }) => path))
    const changed = swaps.filter(({ path, found }) => !isSameState(now.get(path), found)).map(({ path }) => path)
    const same = swaps.map(({ path }) => path).filter((path) => !changed.includes(path))
    const errors: SwapResult['errors'] = []
    for (const some of batchPaths(same))
      await run('rm -f -- "$@"', some.map(at)).catch(async (error) => {
        // `rm` may have removed some of the batch before it failed, so only paths that are still
        // there get the error.
        const left = await look(some)
        errors.push(...[...left.keys()].map((path) => ({ path, error: messageOf(error) })))
      })
    return { changed, errors }
  }

  async function putInPlace(swaps: readonly Swap[]): Promise<SwapResult> {
    const result: SwapResult = { changed: [], errors: [] }
    for (let first = 0; first < swaps.length; first += SWAPS_AT_ONCE) {
      const some = swaps.slice(first, first + SWAPS_AT_ONCE)
      // The order must match `$1` to `$7` in the script, and an absent value must be an empty word
      // to hold its position. An empty state means that no file was seen: the script's `state`
      // also prints nothing for a missing path, so a file that has appeared since gives `changed`.
      const words = some.flatMap(({ path, from = '', mode, keepsNames, found, keptIn }) => [
        ...[at(path), found ? stateOf(found) : '', from],
        ...[
          mode === undefined ? '' : octal(mode),
          keptIn ? placeIn(keptIn, path) : '',
          found?.names === 1 ? 'link' : '',
          keepsNames ? 'over' : '',
        ],
      ])
      // There is one answer for each swap, in the same order, and an empty one means success.
      for (const [i, problem] of (await run(SWAP, words)).split('\0', some.length).entries()) {
        const { path } = some[i]!
        if (problem === 'changed') result.changed.push(path)
        else if (problem)
          result.errors.push({ path, error: problem.replace(/^failed /, '').trim() || '远程文件操作失败' })
      }
    }
    return result
  }

  async function writeNew(full: string, bytes: Buffer) {
    try {
      // Creates the file under the strict umask before any content arrives, so the bytes go into a
      // file that only its owner can read.
      await run('umask 077; : > "$1"', [full])
      await ssh().sftpWriteFile(full, bytes)
    } catch (error) {
      await run('rm -f -- "$1"', [full]).catch(() => {}) // the first error tells what went wrong
      throw error
    }
  }

  return {
    isRemote: true,
    fullPath: at,
    // The host's own clock, since the times from `stat` come from there too and the local clock
    // may differ. `1700000000.250000000` becomes 1700000000250 milliseconds.
    now: async () => Number.parseFloat(await run('date +%s.%N')) * 1000,
    look,
    readIds,
    async changedFolders(folders, since) {
      const answers = await askOfEach(CHANGED_FOLDERS(since / 1000), folders, '\n')
      // Only a clear `n` rules a folder out; a missing or odd answer counts as changed.
      return folders.filter((_, i) => answers[i] !== 'n')
    },
    async resolveLinks(path) {
      // The root is resolved together with the path, so that both are compared in their real form
      // even when the root is itself reached through a link.
      const [realPath, realRoot] = await askOfEach(REAL_PATHS, [path, root], '\0')
      return undoRelativeKey(realPath, realRoot)
    },
    read,
    write: (path, bytes) => ssh().sftpWriteFile(at(path), bytes),
    async writeBeside(path, bytes) {
      const folder = posix.dirname(at(path))
      await ssh().sftpMkdirp(folder)
      // In the same folder, so that the later `mv` onto the path is normally a rename and not a
      // copy between disks. The returned path is absolute, as putInPlace hands `from` to the
      // script without resolving it.
      const beside = posix.join(folder, temporaryFileName())
      await writeNew(beside, bytes)
      return beside
    },
    async setMode(path, mode) {
      await run(`chmod ${octal(mode)} "$1"`, [at(path)])
    },
    // Files leave before others arrive. If the file `a` goes and `a/b` comes, the folder `a` can
    // be made only once the file is away.
    async swap(swaps) {
      const arriving = swaps.filter(({ from }) => from)
      const leaving = swaps.filter(({ from }) => !from)
      const results = [
        await removeKnown(leaving.filter(({ keptIn }) => !keptIn)),
        await moveAway(leaving.filter(({ keptIn }) => keptIn)),
        await putInPlace(arriving),
      ]
      return {
        changed: results.flatMap(({ changed }) => changed),
        errors: results.flatMap(({ errors }) => errors),
      }
    },
    async copyInto(folder, paths, from = root) {
      // The source is made absolute, while the second word stays relative, because the script puts
      // it below the folder.
      const pairs = (some: string[]) => some.flatMap((path) => [posix.resolve('/', from, path), path])
      for (const some of batchPaths(paths)) await run(COPY, [folder, ...pairs(some)])
    },
    async writeInto(folder, path, bytes) {
      const place = placeIn(folder, path)
      await run('umask 077; mkdir -p "$1"', [posix.dirname(place)])
      await writeNew(place, bytes)
      return place
    },
    removeEmptyFolder: async (path) => Boolean(await run(REMOVE_EMPTY_FOLDER, [at(path)])),
    discard: (path) =>
      run('rm -rf -- "$1"', [at(path)]).then(
        () => {},
        () => {}, // it is in nobody's way
      ),
  }
}

function parseStat(line: string): [path: string, found: Found] {
  // The fields come in the order that LOOK prints them, with the name last. A name may hold
  // spaces, so the rest of the words are collected and joined again: `/a b.txt` arrives as two
  // words.
  const [rawMode = '', owner, group, size, names, inode = '', changed, written, ...name] = line.split(' ')
  // Both forms of `stat` in LOOK print the mode in hex: `81a4` is octal 100644, a regular file
  // with permissions 644.
  const mode = Number.parseInt(rawMode, 16)
  const found = {
    kind: kindOf(mode),
    mode,
    owner: Number(owner),
    group: Number(group),
    size: Number(size),
    inode,
    names: Number(names),
    changedAt: Number(changed) * 1000,
    writtenAt: Number(written) * 1000,
  }
  return [name.join(' '), found]
}
