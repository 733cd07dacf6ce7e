// The files of an SSH host for turn undo. Bytes travel over SFTP; all else is asked of the shell, many paths at a time.
import { posix } from 'node:path'
import { shellQuoteSingle as quote } from '../../foundation/workspace/remote-path.ts'
import { batchPaths } from '../git/git-target.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import {
  contentId,
  differInPermissions,
  type Found,
  kindOf,
  PERMISSION_BITS,
  type UndoDisk,
  undoRelativeKey,
} from './undo-disk.ts'

const TIMEOUT_MS = 60_000

// No path holds two slashes in a row, so they begin the line of a file whatever its name is.
const LOOK = `
  if stat -c %s / > /dev/null 2>&1; then stat -c '//%f %s %h %d:%i %.6Z %.6Y %.6W %n' -- / "$@"
  else stat -f '//%Xp %z %l %d:%i %Fc %Fm %FB %N' -- / "$@"
  fi 2> /dev/null || true`
const LINK_TARGETS = `for path; do readlink -n -- "$path"; printf '\\0'; done`
const CHANGED_FOLDERS = (seconds: number) => `
  for path; do
    if [ "$(find "$path" -name .git -prune -o -newerct @${seconds} -print 2>&1 | head -n 1)" ]; then echo y; else echo n; fi
  done`
const REAL_PATHS = `
  for path; do { readlink -nm -- "$path" || readlink -nf -- "$path" || printf %s "$path"; } 2> /dev/null; printf '\\0'; done`
const REMOVE_EMPTY_FOLDER = `
  if [ -z "$(find "$1" ! -type d | head -n 1)" ]; then find "$1" -depth -exec rmdir {} + && echo removed; fi`
const MOVE = `
  cd "$1" && folder=$2 && shift 2 && umask 077 || exit
  for path; do to="$folder/$path"; mkdir -p "\${to%/*}" && mv -- "$path" "$to" || exit; done`

/** `ssh` is asked each time: the connection may be a new one. */
export function createHostDisk(root: string, ssh: () => SshSession): UndoDisk {
  const at = (path: string) => posix.resolve('/', root, path)

  async function run(script: string, args: readonly string[] = []): Promise<string> {
    const command = `export LC_ALL=C; set -- ${args.map(quote).join(' ')}\n${script}`
    const { code, stdout, stderr, truncated } = await ssh().exec(command, null, TIMEOUT_MS, { loginFiles: false })
    if (code !== 0 || truncated) throw new Error(stderr.trim() || '远程文件操作失败')
    return stdout
  }

  /** For a script that ends its answer about each path with `end`. */
  async function askOfEach(script: string, paths: readonly string[], end: string): Promise<string[]> {
    const answers: string[] = []
    for (const some of batchPaths(paths.map(at))) answers.push(...(await run(script, some)).split(end, some.length))
    return answers
  }

  async function look(paths: readonly string[]) {
    const seen = new Map<string, Found>()
    for (const some of batchPaths(paths.map(at))) {
      const lines = `\n${await run(LOOK, some)}//`.split('\n//').filter(Boolean)
      for (const line of lines) seen.set(...parseStat(line))
      // Otherwise every file would pass for missing.
      if (!seen.has('/')) throw new Error('远程主机上无法运行 stat')
    }
    return new Map(paths.flatMap((path) => (seen.has(at(path)) ? [[path, seen.get(at(path))!] as const] : [])))
  }

  async function readIds(found: ReadonlyMap<string, Found>) {
    const ofKind = (kind: Found['kind']) => [...found.keys()].filter((path) => found.get(path)?.kind === kind)
    const [files, links] = [ofKind('file'), ofKind('link')]
    const targets = await askOfEach(LINK_TARGETS, links, '\0')
    const ids = new Map(links.map((path, i) => [path, contentId(Buffer.from(targets[i] ?? ''))]))
    // Without git on the host, the bytes have to come here.
    const hashes = await askOfEach('cd / && git hash-object --no-filters -- "$@"', files, '\n').catch(() => [])
    for (const [i, path] of files.entries()) {
      const id = hashes[i] ?? (await read(path, (found.get(path)?.size ?? 0) + 1).then(contentId, () => ''))
      if (id) ids.set(path, id)
    }
    return ids
  }

  const read = async (path: string, maxBytes: number) => (await ssh().sftpReadFile(at(path), maxBytes, 0)).buf

  async function setMode(path: string, mode: number) {
    await run(`chmod ${(mode & PERMISSION_BITS).toString(8)} "$1"`, [at(path)])
  }

  return {
    isRemote: true,
    fullPath: at,
    now: async () => Number.parseFloat(await run('date +%s.%N')) * 1000,
    look,
    readIds,
    async changedFolders(folders, since) {
      const answers = await askOfEach(CHANGED_FOLDERS(since / 1000), folders, '\n')
      return folders.filter((_, i) => answers[i] !== 'n')
    },
    async resolveLinks(path) {
      const [realPath, realRoot] = await askOfEach(REAL_PATHS, [path, root], '\0')
      return undoRelativeKey(realPath, realRoot)
    },
    read,
    async write(path, bytes, mode) {
      await ssh().sftpMkdirp(posix.dirname(at(path)))
      if (mode !== undefined) await run('umask 077; : >> "$1"', [at(path)])
      await ssh().sftpWriteFile(at(path), bytes)
      if (mode !== undefined && differInPermissions((await ssh().sftpStat(at(path))).mode, mode))
        await setMode(path, mode)
    },
    setMode,
    async remove(paths) {
      for (const some of batchPaths(paths.map(at))) await run('rm -f -- "$@"', some)
    },
    removeEmptyFolder: async (path) => Boolean(await run(REMOVE_EMPTY_FOLDER, [at(path)])),
    async moveInto(folder, paths) {
      for (const some of batchPaths(paths)) await run(MOVE, [root, folder, ...some])
    },
  }
}

function parseStat(line: string): [path: string, found: Found] {
  const [rawMode = '', size, names, inode = '', changed, written, born, ...name] = line.split(' ')
  const mode = Number.parseInt(rawMode, 16)
  const found = {
    kind: kindOf(mode),
    mode,
    size: Number(size),
    inode,
    names: Number(names),
    changedAt: Number(changed) * 1000,
    writtenAt: Number(written) * 1000,
    bornAt: (Number(born) || Number(written)) * 1000,
  }
  return [name.join(' '), found]
}
