// The one way to git: a repository in a folder of this machine or of an SSH host, and the files beside it.

import { execFile, type SpawnOptions } from 'node:child_process'
import { access, lstat, open, readdir, readlink, unlink } from 'node:fs/promises'
import path from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { codeOf, messageOf } from '../../foundation/base/unknown-value.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import { startOnPipes } from '../commands/real-pipes.ts'
import { attachExecSettlement } from '../commands/shell-runner.ts'
import { encodeExactly } from '../files/file-content.ts'
import type { SshExecResult } from '../ssh/ssh-session-manager.ts'
import { WITHOUT_FOREIGN_PROGRAMS, withoutForeignPrograms } from './foreign-programs.ts'

/** The largest file that a snapshot for undo keeps. */
export const WORKTREE_SNAPSHOT_MAX_BYTES = 4 * 1024 * 1024

/** For commands that look at every file or write many. */
export const GIT_ROLLBACK_TIMEOUT_MS = 120_000

const GIT_MAX_BUFFER = 12 * 1024 * 1024
const GIT_DEFAULT_TIMEOUT_MS = 60_000
const GIT_MIN_TIMEOUT_MS = 1000
const TARGET_READ_MAX_BYTES = 200 * 1024
const REMOTE_READ_TIMEOUT_MS = 20_000
const REMOTE_FILE_TIMEOUT_MS = 15_000
const FILE_MISSING_STATUS = 44
/** As a shell says it. */
const NOT_INSTALLED_STATUS = 127
/** An SSH session keeps only the newest characters of longer output. */
const REMOTE_OUTPUT_MAX_BYTES = 512 * 1024
/** As much as every command line takes, quoting for a remote shell included. */
const PATHS_MAX_CHARS = 24_000

/** Who makes the commits that nobody asked for; never the user. */
export const AGENT_IDENTITY = ['-c', 'user.name=zolvar-agent', '-c', 'user.email=agent@zolvar.local'] as const

// What a repository or its user has configured must neither run programs nor change what git prints.
const PLAIN_CONFIG = [
  'core.fsmonitor=false',
  'diff.renames=true',
  'status.renames=true',
  'log.showSignature=false',
  'log.showRoot=true',
  'log.decorate=short',
]
const asArgs = (settings: string[]) => settings.flatMap((setting) => ['-c', setting])
/** Git LFS makes a folder for its hooks where there is none yet, so an existing file has to stand there. */
const plainArgs = (anyFile: string) => asArgs([...PLAIN_CONFIG, `core.hooksPath=${anyFile}`])
/** Text as UTF-8, whatever the user's own terminal speaks, such as GBK. Windows has a limit for paths that git can pass. */
const ALWAYS_ARGS = asArgs(['i18n.commitEncoding=UTF-8', 'i18n.logOutputEncoding=UTF-8', 'core.longPaths=true'])
// As variables, since old versions refuse options that they don't know. Paths are names, never patterns, and reading
// the status keeps nobody from committing. Git's own words are English, for they tell a missing repository from a broken one.
const PLAIN_ENV = { GIT_LITERAL_PATHSPECS: '1', GIT_OPTIONAL_LOCKS: '0', LANGUAGE: 'en' }

/** Git would look for changes inside each submodule, by the submodule's own configuration. */
const withoutInnerStatus = ([command = '', ...args]: readonly string[]) =>
  command === 'status' || command === 'diff' ? [command, '--ignore-submodules=dirty', ...args] : [command, ...args]

/** There is no repository, or no git. Any other failure says nothing about the folder. */
export const findsNoRepository = ({ code, stderr }: GitRunResult) =>
  /not a git repository/i.test(stderr) || code === NOT_INSTALLED_STATUS

/** For every command that prints a patch. */
export const PATCH_ARGS = [
  '--no-color',
  '--no-ext-diff',
  '--no-textconv',
  '--submodule=short',
  '--src-prefix=a/',
  '--dst-prefix=b/',
] as const

export interface GitRunOptions {
  timeoutMs?: number
  /** The beginning of a long output is enough; otherwise a cut output is a failure. */
  partial?: boolean
  /** For a commit that the user asked for: hooks, signing and filters run as configured. */
  hooks?: boolean
  /** For files that the user stages or restores: they pass the filters of the repository. */
  filters?: boolean
}

export interface GitRunResult {
  ok: boolean
  /** Null when the host never told it. */
  code: number | null
  stdout: string
  stderr: string
  /** Only the beginning of the output is here. */
  truncated?: boolean
}

interface GitTextRead {
  /** False for binary files and for what is no file. */
  ok: boolean
  binary: boolean
  truncated: boolean
  text: string
}

/** Runs a command in a folder of the SSH host. */
export type SshExec = (
  command: string,
  cwd: string,
  timeoutMs: number,
) => Promise<Pick<SshExecResult, 'stdout' | 'stderr'> & { code: number | null; truncated?: boolean }>

export type GitTargetOptions = { kind?: 'local'; root: string } | { kind: 'ssh'; root: string; sshExec: SshExec }

/** How git and the files are reached. Every `rel` is relative to the root. */
interface GitTransport {
  kind: 'local' | 'ssh'
  /** Where git runs; all paths are relative to it. */
  root: string
  sshExec?: SshExec
  /** Never fails: every failure is an answer. */
  run(args: readonly string[], options?: GitRunOptions): Promise<GitRunResult>
  /** A link reads as git keeps it: where it points to. Throws for a missing or unreadable file. */
  readText(rel: string, options?: { maxBytes?: number }): Promise<GitTextRead>
  /** Missing files are no failure. */
  removeFile(...rels: string[]): Promise<{ ok: true }>
  pathExists(rel: string): Promise<boolean>
  /** What git would delete to write a file there: a folder with files in it, or a file in place of a folder above. */
  findInTheWay(rel: string): Promise<string>
}

export interface GitTarget extends GitTransport {
  /** What git printed, without blanks at both ends; throws git's own words when it fails. */
  textOrThrow(args: readonly string[], options?: GitRunOptions): Promise<string>
  textOrEmpty(args: readonly string[], options?: GitRunOptions): Promise<string>
  isRepo(): Promise<boolean>
  /** The same transport in another folder. */
  atRoot(root: string): GitTarget
}

export function createGitTarget(options: GitTargetOptions): GitTarget {
  const transport = options.kind === 'ssh' ? createSshGitTarget(options) : createLocalGitTarget(options.root)

  async function textOrThrow(args: readonly string[], options?: GitRunOptions): Promise<string> {
    const result = await transport.run(args, options)
    if (!result.ok) throw new Error(gitFailure(result, `git ${args[0]} 失败`))
    return normalizeGitText(result.stdout)
  }

  return {
    ...transport,
    textOrThrow,
    textOrEmpty: (args: readonly string[], options?: GitRunOptions) => textOrThrow(args, options).catch(() => ''),
    isRepo: async () => (await transport.run(['rev-parse', '--git-dir'])).ok,
    atRoot: (root) => createGitTarget({ ...options, root }),
  }
}

/** Empty without a commit. */
export const readHead = (target: GitTarget) => target.textOrEmpty(['rev-parse', '--verify', '-q', 'HEAD'])

/** Outermost first. */
const foldersOf = (rel: string) => rel.split('/').flatMap((_, i, names) => (i ? [names.slice(0, i).join('/')] : []))

const clampTimeout = (timeoutMs?: number) => Math.max(GIT_MIN_TIMEOUT_MS, timeoutMs || GIT_DEFAULT_TIMEOUT_MS)

const clampReadBytes = (maxBytes?: number) =>
  maxBytes && maxBytes > 0 ? Math.min(Math.max(1, Math.floor(maxBytes)), TARGET_READ_MAX_BYTES) : TARGET_READ_MAX_BYTES

function textRead(bytes: Buffer, truncated: boolean): GitTextRead {
  if (bufferLooksBinary(bytes)) return { ok: false, binary: true, truncated: false, text: '' }
  return { ok: true, binary: false, truncated, text: bytes.toString() }
}

// ---- This machine ------------------------------------------------------------------------------------------------

/** A hook or a terminal that started this program may have set these for a repository of its own. */
const REPOSITORY_VARIABLE =
  /^GIT_(DIR|WORK_TREE|INDEX_FILE|PREFIX|NAMESPACE|COMMON_DIR|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES)$/
const IDENTITY_VARIABLE = /^GIT_(AUTHOR|COMMITTER)_/

function gitEnvironment(hooks: boolean): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, GIT_TERMINAL_PROMPT: '0' }
  delete env['GPG_TTY']
  for (const name of Object.keys(env))
    if (REPOSITORY_VARIABLE.test(name) || (!hooks && IDENTITY_VARIABLE.test(name))) delete env[name]
  return hooks ? env : { ...env, ...PLAIN_ENV }
}

/** Hooks and filters are programs of the user's. What they leave running may hold git's output for ever. */
async function runWithPrograms(words: string[], settings: SpawnOptions, lateFailure: string): Promise<GitRunResult> {
  try {
    // In a session of its own, none of them waits for an answer in the terminal that this program was started from.
    const detached = process.platform !== 'win32'
    const { child, out, err, life } = startOnPipes('git', words, { ...settings, detached })
    const options = { accumulate: true, maxChars: GIT_MAX_BUFFER } as const
    const { code, stdout, stderr } = await attachExecSettlement({ out, err, life }, options)
    out.destroy()
    err.destroy()
    return { ok: code === 0, code: code ?? 1, stdout, stderr: stderr || (child.killed ? lateFailure : '') }
  } catch (error) {
    const code = codeOf(error) === 'ENOENT' ? NOT_INSTALLED_STATUS : 1
    return { ok: false, code, stdout: '', stderr: messageOf(error) }
  }
}

function createLocalGitTarget(folder: string): GitTransport {
  const root = path.resolve(folder)
  const at = (rel: string) => path.join(root, rel)

  async function run(args: readonly string[], options: GitRunOptions = {}): Promise<GitRunResult> {
    const { timeoutMs, partial = false, hooks = false, filters = hooks } = options
    const env = gitEnvironment(hooks)
    const ignoreList = at('.gitignore')
    // Git would wait for its other end.
    if ((await lstat(ignoreList).catch(() => null))?.isFIFO())
      return { ok: false, code: 1, stdout: '', stderr: `不是普通文件，或文件过大：${ignoreList}` }
    const without = filters ? null : await withoutForeignPrograms(root, env).catch(messageOf)
    if (typeof without === 'string') return { ok: false, code: 1, stdout: '', stderr: without }
    const plain = hooks ? args : [...plainArgs(process.execPath), ...(without?.args ?? []), ...withoutInnerStatus(args)]
    const words = [...ALWAYS_ARGS, ...plain]
    const settings = {
      cwd: root,
      env: { ...env, ...without?.env },
      maxBuffer: GIT_MAX_BUFFER,
      timeout: clampTimeout(timeoutMs),
      windowsHide: true,
    }
    const lateFailure = `git ${args[0]} 未在 ${settings.timeout}ms 内完成`
    if (filters) return runWithPrograms(words, settings, lateFailure)
    return new Promise<GitRunResult>((resolve) => {
      const git = execFile('git', words, settings, (error, stdout, stderr) => {
        if (!error) return resolve({ ok: true, code: 0, stdout, stderr })
        if (partial && (error.code as unknown) === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER')
          return resolve({ ok: true, code: 0, stdout, stderr, truncated: true })
        if (typeof error.code === 'number') return resolve({ ok: false, code: error.code, stdout, stderr })
        if ((error.code as unknown) === 'ENOENT')
          return resolve({ ok: false, code: NOT_INSTALLED_STATUS, stdout, stderr: error.message })
        resolve({ ok: false, code: 1, stdout, stderr: stderr || (error.killed ? lateFailure : error.message) })
      })
      git.stdin?.on('error', () => {}) // it never reads
      git.stdin?.end()
    }).catch((error): GitRunResult => ({ ok: false, code: 1, stdout: '', stderr: (error as Error).message }))
  }

  async function readText(rel: string, { maxBytes }: { maxBytes?: number } = {}): Promise<GitTextRead> {
    const info = await lstat(at(rel))
    if (info.isSymbolicLink()) return textRead(Buffer.from(await readlink(at(rel))), false)
    // Opening a pipe would wait for its other end.
    if (!info.isFile()) return { ok: false, binary: false, truncated: false, text: '' }
    const file = await open(at(rel))
    try {
      const { size } = await file.stat()
      const bytes = Buffer.alloc(Math.min(size, clampReadBytes(maxBytes)))
      const { bytesRead } = await file.read(bytes, 0, bytes.length, 0)
      return textRead(bytes.subarray(0, bytesRead), size > bytes.length)
    } finally {
      await file.close()
    }
  }

  return {
    kind: 'local',
    root,
    run,
    readText,
    async removeFile(...rels) {
      for (const rel of rels)
        await unlink(at(rel)).catch((error) => {
          if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error
        })
      return { ok: true }
    },
    pathExists: (rel) =>
      access(at(rel)).then(
        () => true,
        () => false,
      ),
    async findInTheWay(rel) {
      for (const folder of foldersOf(rel)) {
        const info = await lstat(at(folder)).catch(() => null)
        if (!info) return ''
        if (!info.isDirectory()) return folder
      }
      const info = await lstat(at(rel)).catch(() => null)
      return info?.isDirectory() && (await readdir(at(rel))).length ? rel : ''
    },
  }
}

// ---- An SSH host -------------------------------------------------------------------------------------------------

function createSshGitTarget({ root: folder, sshExec }: { root: string; sshExec: SshExec }): GitTransport {
  if (typeof sshExec !== 'function') throw new Error('SSH git target 需要 sshExec')
  const root = folder.replaceAll('\\', '/').replace(/\/+$/, '') || '/'
  const plainEnv = Object.entries(PLAIN_ENV).map((pair) => pair.join('='))

  async function run(args: readonly string[], options: GitRunOptions = {}) {
    const { timeoutMs, partial, hooks, filters = hooks } = options
    const plain = hooks ? args : [...plainArgs('/dev/null'), ...withoutInnerStatus(args)]
    const words = [...ALWAYS_ARGS, ...plain].map(shellQuoteSingle)
    let line = [...(hooks ? [] : plainEnv), 'git', ...(filters ? [] : ['"$@"']), ...words].join(' ')
    if (partial) line = `set -o pipefail && ${line} | head -c ${REMOTE_OUTPUT_MAX_BYTES}`
    if (!filters) line = WITHOUT_FOREIGN_PROGRAMS + line
    try {
      const { code, stdout, stderr, truncated } = await sshExec(line, root, clampTimeout(timeoutMs))
      if (partial && Buffer.byteLength(stdout) >= REMOTE_OUTPUT_MAX_BYTES)
        return { ok: true, code: 0, stdout, stderr, truncated: true }
      // Without its beginning a list of files would be read wrongly, and files deleted that it doesn't name.
      if (truncated && !hooks)
        return { ok: false, code: code ?? null, stdout: '', stderr: 'git 输出过长，远程会话只保留了末尾' }
      return { ok: code === 0, code: code ?? null, stdout, stderr }
    } catch (error) {
      const { code, message } = error as { code?: unknown; message: string }
      return { ok: false, code: typeof code === 'number' ? code : null, stdout: '', stderr: message }
    }
  }

  async function readText(rel: string, { maxBytes }: { maxBytes?: number } = {}): Promise<GitTextRead> {
    const cap = clampReadBytes(maxBytes)
    const file = shellQuoteSingle(rel)
    const script =
      `if [ -h ${file} ]; then readlink -n -- ${file}; ` +
      `elif [ -e ${file} ]; then head -c ${cap + 1} -- ${file}; else exit ${FILE_MISSING_STATUS}; fi`
    const { code, stdout, stderr } = await sshExec(script, root, REMOTE_READ_TIMEOUT_MS)
    if (code === FILE_MISSING_STATUS) throw codedError('ENOENT', `远程文件不存在：${rel}`)
    if (code !== 0) {
      const reason = normalizeGitText(stderr) || `远程读取失败（exit=${code ?? '?'}）：${rel}`
      throw codedError('EIO', reason)
    }
    const bytes = Buffer.from(stdout)
    return textRead(bytes.subarray(0, cap), bytes.length > cap)
  }

  return {
    kind: 'ssh',
    root,
    sshExec,
    run,
    readText,
    async removeFile(...rels) {
      const { code, stderr } = await sshExec(
        `rm -f -- ${rels.map(shellQuoteSingle).join(' ')}`,
        root,
        REMOTE_FILE_TIMEOUT_MS,
      )
      if (code !== 0) throw new Error(normalizeGitText(stderr) || '远程删除文件失败')
      return { ok: true }
    },
    async findInTheWay(rel) {
      const script = `
        for folder in ${foldersOf(rel).map(shellQuoteSingle).join(' ')}; do
          [ -e "$folder" ] || [ -h "$folder" ] || exit 0
          if [ ! -d "$folder" ] || [ -h "$folder" ]; then printf %s "$folder"; exit 0; fi
        done
        path=${shellQuoteSingle(rel)}
        if [ -d "$path" ] && [ ! -h "$path" ] && [ "$(ls -A -- "$path")" ]; then printf %s "$path"; fi`
      const { code, stdout, stderr } = await sshExec(script, root, REMOTE_FILE_TIMEOUT_MS)
      if (code !== 0) throw new Error(normalizeGitText(stderr) || '远程读取失败')
      return stdout
    },
    pathExists: async (rel) =>
      (await sshExec(`test -e ${shellQuoteSingle(rel)}`, root, REMOTE_FILE_TIMEOUT_MS)).code === 0,
  }
}

// ---- Rules of working-tree content -------------------------------------------------------------------------------

/** A path inside the repository as people write it; empty when it is none. */
export function normalizeGitRelPath(input: unknown): string {
  const text = String(input ?? '')
    .replaceAll('\\', '/')
    .trim()
    .replace(/^\.\//, '')
    .replace(/^\/+/, '')
  const refused = text === '.' || /^[a-z]:\//i.test(text) || text.includes('\0') || text.split('/').includes('..')
  return refused ? '' : text
}

/** A path as git printed it, where blanks and backslashes belong to the name; empty when it leaves the repository. */
export function exactGitRelPath(input: unknown): string {
  return normalizeGitRelPath(input) && String(input).replace(/^(\.?\/)+/, '')
}

/** For commands that take paths: a command line has no room for thousands. */
export function batchPaths(paths: readonly string[]): string[][] {
  const batches: string[][] = []
  let room = 0
  for (const path of paths) {
    room -= path.length + 1
    if (room < 0) {
      batches.push([])
      room = PATHS_MAX_CHARS - path.length
    }
    batches.at(-1)!.push(path)
  }
  return batches
}

/** What a person is to read of a command: its output, else its complaint. */
export function normalizeGitText(stdout: string, stderr = ''): string {
  return (stdout || stderr).replaceAll('\r\n', '\n').trim()
}

export const gitFailure = ({ stdout, stderr }: GitRunResult, fallback: string) =>
  normalizeGitText(stdout, stderr) || fallback

/** No text file holds a NUL byte. */
export const bufferLooksBinary = (bytes: Uint8Array | null | undefined): boolean => bytes?.includes(0) ?? false

export interface EncodedWorktreeContent {
  before: string
  encoding: 'utf8' | 'base64'
  binary: boolean
}

/** Exact to the byte, also for text in another encoding than UTF-8. */
export function encodeWorktreeContent(bytes: Buffer): EncodedWorktreeContent {
  const { text, encoding } = encodeExactly(bytes)
  return { before: text, encoding, binary: bufferLooksBinary(bytes) }
}
