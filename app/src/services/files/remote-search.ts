// Content and name searches on an SSH host without an agent daemon: command lines, run with what the host has.
import { posix } from 'node:path'
import { expandBraces } from '../../foundation/workspace/path-patterns.ts'
import { remoteAllowedRoots } from '../../foundation/workspace/path-policy.ts'
import { resolveRemotePath, shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import type { SshSession } from '../ssh/ssh-session-manager.ts'
import { comparePaths } from './file-walk.ts'
import {
  collectHits,
  excludedFolders,
  type GlobOptions,
  type GlobResult,
  type GrepHit,
  type GrepOptions,
  type GrepResult,
  globBelow,
  LINE_MAX_CHARS,
  MAX_RAW_GREP_ITEMS,
  type RgRecord,
  resolveGrepContext,
  rgFileArgs,
  type SearchFailure,
  TYPE_EXT,
} from './search.ts'

const COUNT_LINES = 400
/** The status of the search itself: that of `head` says nothing. */
const EXIT_OF_SEARCH = `; exit \${PIPESTATUS[0]}`
const RG_MISSING = /command not found|: not found|No such file or directory/i
const COMMAND_ERROR =
  /command not found|unrecognized option|invalid option|usage:|No such file or directory|not a directory/i

export interface RemoteSearchDeps {
  isSshConnectedForCall: () => boolean
  /** Throws SSH_NOT_CONNECTED. */
  requireSshForCall: () => SshSession
}

interface CommandResult {
  program: 'rg' | 'grep'
  /** Null when the command never came to an end. */
  code: number | null
  stdout: string
  stderr: string
}

const failure = (errorCode: string, error: string): SearchFailure => ({ ok: false, errorCode, error })

/** What is missing, zero or no number counts as the fallback. */
function bounded(value: unknown, fallback: number, min: number, max: number): number {
  return Math.min(Math.max(Math.floor(Number(value) || fallback), min), max)
}
const hitLimit = (value: unknown) => bounded(value, 50, 1, 200)

export function createRemoteSearch({ isSshConnectedForCall, requireSshForCall }: RemoteSearchDeps) {
  /**
   * `regex` absent means basic regular expressions, which only grep has. Null when there is nothing to search with or
   * for.
   */
  async function grepViaRemoteExec(workspace: string | null, options: GrepOptions): Promise<GrepResult | null> {
    if (!options.pattern || !isSshConnectedForCall()) return null
    const ssh = requireSshForCall()
    const cwd = workspace ?? '/'
    const timeoutMs = bounded(options.timeoutMs, 60_000, 5000, 120_000)
    const limit = hitLimit(options.maxResults)
    const context = resolveGrepContext(options)
    const countOnly = options.count === true
    const glob = globBelow(cwd, options.glob ?? '')

    // Relative, so that the answered paths are relative to the workspace.
    const homeDir = ssh.getHomeDir()
    const roots = remoteAllowedRoots(cwd, homeDir)
    const targetOf = (path: string) =>
      (path && posix.relative(cwd, resolveRemotePath(path, roots, cwd, homeDir))) || '.'

    const run = async (program: 'rg' | 'grep', words: readonly string[]): Promise<CommandResult> => {
      const lines = countOnly ? COUNT_LINES : limit * (1 + context.before + context.after)
      const command = `${program} ${words.join(' ')} | head -n ${lines}${EXIT_OF_SEARCH}`
      try {
        return { program, ...(await ssh.exec(command, cwd, timeoutMs)) }
      } catch (error) {
        return { program, code: null, stdout: '', stderr: String((error as Error | null)?.message ?? error) }
      }
    }

    const shape = { limit, context, countOnly }
    let result: CommandResult | null = null
    try {
      if (options.regex !== undefined)
        result = await run('rg', rgWords({ ...options, glob }, shape, targetOf(options.path ?? '')))
      if (!result || result.code === 127 || RG_MISSING.test(result.stderr)) {
        if (options.multiline === true)
          return failure(
            'MULTILINE_UNSUPPORTED_REMOTE',
            '远端没有 ripgrep，跨行（multiline）搜索不可用：请去掉 multiline，改用 grep 定位 + fs_read_file 读上下文',
          )
        const isExcluded = glob.startsWith('!')
        // grep knows no `*.{ts,tsx}`, and would find nothing.
        const parts = isExcluded ? [] : expandBraces(glob).map(grepGlobParts)
        const folders = new Set(parts.map(({ dirHint }) => dirHint))
        const [dirHint = ''] = folders.size === 1 ? folders : []
        const includes = [...new Set(parts.map(({ include }) => include))].filter(Boolean)
        const words = grepWords(options, shape, includes, targetOf(options.path || dirHint))
        result = await run('grep', [...(isExcluded ? excludingWords(glob.slice(1)) : []), ...words])
      }
    } catch (error) {
      const { code, message } = error as { code?: string; message?: string }
      return failure(code || 'PATH_OUTSIDE', message || 'path 必须在工作空间内')
    }

    const { program, code, stdout, stderr } = result
    const source = program === 'rg' ? 'remote_rg' : 'remote_grep'
    const matches = countOnly ? [] : parseClassicGrepLines(stdout, limit, context)
    matches.sort((a, b) => comparePaths(a.path, b.path)) // the program searches several files at a time
    const counts = countOnly ? [...stdout.matchAll(/:(\d+)[^\S\n]*$/gm)].map(([, number]) => Number(number)) : []
    // Beside what was found, a complaint about one folder counts for little.
    if (matches.length + counts.length === 0 && ((code ?? 2) > 1 || COMMAND_ERROR.test(stderr))) {
      const detail = stderr.trim().slice(0, 300) || '无 stderr'
      return failure(
        'REMOTE_GREP_FAILED',
        `远程 ${program} 没有返回结果且命令报错（exit ${code ?? '未知'}）：${detail}`,
      )
    }
    if (!countOnly) return { ok: true, matches, truncated: matches.length >= limit, source }
    const count = counts.reduce((sum, number) => sum + number, 0)
    return { ok: true, matches, count, truncated: false, source, countOnly: true }
  }

  /** Null when the host is not connected. */
  async function globViaRemoteExec(workspace: string | null, options: GlobOptions): Promise<GlobResult | null> {
    if (!isSshConnectedForCall()) return null
    const limit = bounded(options.maxResults, 80, 1, 400)
    const timeoutMs = bounded(options.timeoutMs, 60_000, 3000, 60_000)
    const words = rgFileArgs(globBelow(workspace ?? '/', options.pattern), ['node_modules', '.git'], {
      quote: shellQuoteSingle,
    })
    const command = `rg --files --no-config ${words.join(' ')} 2>/dev/null | head -n ${limit}${EXIT_OF_SEARCH}`
    const result = await requireSshForCall()
      .exec(command, workspace, timeoutMs)
      .catch(() => null)
    // An empty list would say that there is no such file.
    if (!result || result.code === 127) return failure('GLOB_UNAVAILABLE', '远程没有 rg，改用 fs_list_dir')
    const files = result.stdout
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean)
      .slice(0, limit)
      .sort(comparePaths)
    return { ok: true, files, truncated: files.length >= limit, source: 'remote_rg' }
  }

  return { grepViaRemoteExec, globViaRemoteExec }
}

// ---- Command lines. Whatever a caller sent stands in quotes, and never where a program would look for an option. ----

interface AnswerShape {
  limit: number
  context: { before: number; after: number }
  countOnly: boolean
}

function rgWords(options: GrepOptions, { context, countOnly }: AnswerShape, target: string): string[] {
  const type = typeOf(options)
  return [
    '--no-config --no-heading --no-column --line-number --color=never --max-filesize 1M --with-filename',
    ...(options.regex === true ? [] : ['-F']),
    ...(options.caseInsensitive === true ? ['-i'] : []),
    ...rgFileArgs(options.glob ?? '', excludedFolders(target), { quote: shellQuoteSingle }),
    ...(type ? [`--type=${shellQuoteSingle(type)}`] : []),
    ...(options.multiline === true ? ['-U --multiline-dotall'] : []),
    ...(countOnly ? ['--count-matches'] : ['--null', ...contextWords(context)]),
    ...['--', shellQuoteSingle(options.pattern), shellQuoteSingle(target)],
  ]
}

function grepWords(
  options: GrepOptions,
  { limit, context, countOnly }: AnswerShape,
  include: readonly string[],
  target: string,
): string[] {
  const type = typeOf(options)
  const extensions = Object.hasOwn(TYPE_EXT, type) ? TYPE_EXT[type]! : []
  // To grep this is also about the folder that it is given, and `../x` begins with a dot.
  const hidden = target === '.' ? ['.?*'] : []
  const includes = [...include, ...extensions.map((extension) => `*${extension}`)]
  return [
    '-RIn --with-filename',
    ...(options.regex === undefined
      ? []
      : [options.regex !== true ? '-F' : PERL_ONLY.test(options.pattern) ? '-P' : '-E']),
    ...(options.caseInsensitive === true ? ['-i'] : []),
    ...[...hidden, ...excludedFolders(target)].map((name) => `--exclude-dir=${shellQuoteSingle(name)}`),
    ...includes.map((pattern) => `--include=${shellQuoteSingle(pattern)}`),
    ...(countOnly ? ['-c'] : ['--null', `-m ${limit}`, ...contextWords(context)]),
    ...['--', shellQuoteSingle(options.pattern), shellQuoteSingle(target)],
  ]
}

const typeOf = ({ type }: GrepOptions) =>
  String(type ?? '')
    .trim()
    .toLowerCase()

function contextWords({ before, after }: { before: number; after: number }): string[] {
  return [...(before > 0 ? [`-B ${before}`] : []), ...(after > 0 ? [`-A ${after}`] : [])]
}

/** What ripgrep and every model know, and an extended expression takes for something else: `\d`, `(?:a|b)`, `.*?`. */
const PERL_ONLY = /\\[dDhHpPxu]|\(\?|[*+?}][?+]/

/** For a glob that names what is left out: a file, or a folder as in `!dist/**`. */
function excludingWords(glob: string): string[] {
  const name = glob.split('/').findLast((segment) => /[^*]/.test(segment)) ?? ''
  return expandBraces(name).flatMap((one) =>
    ['exclude', 'exclude-dir'].map((option) => `--${option}=${shellQuoteSingle(one)}`),
  )
}

/** grep tests only base names, so the folders of a glob are searched instead, unless they hold wildcards. */
export function grepGlobParts(glob: unknown): { include: string; dirHint: string } {
  const segments = String(glob ?? '')
    .trim()
    .replaceAll('\\', '/')
    .split('/')
    .filter((segment) => segment && segment !== '.')
  const include = segments.pop() ?? ''
  const folder = segments.join('/')
  return { include, dirHint: /[*?[\]]/.test(folder) ? '' : folder }
}

// ---- Answers -----------------------------------------------------------------------------------------------------

// `:` marks a match and `-` a line around it.
const NAMED_LINE = /^([^\0]+)\0(\d+)([:-])(.*)$/s
const CLASSIC_LINE = /^(.+?)([:-])(\d+)\2(.*)$/s

/** Without the NUL behind the path, a name such as `2024-01-15.md` can't be told from a line number. */
export function parseClassicGrepLines(
  stdout: string,
  limit?: number,
  context: { before?: number; after?: number } = {},
): GrepHit[] {
  const files = new Map<string, RgRecord[]>()
  let accepted = 0
  for (const row of stdout.split(/\r?\n/)) {
    if (accepted >= MAX_RAW_GREP_ITEMS) break
    const named = NAMED_LINE.exec(row)
    const classic = named ? null : CLASSIC_LINE.exec(row)
    const [, name = '', line, mark, text = ''] =
      named ?? (classic ? ['', classic[1], classic[3], classic[2], classic[4]] : [])
    if (!name) continue
    accepted++
    const path = name.replace(/^\.\//, '').replaceAll('\\', '/')
    const records = files.get(path) ?? []
    if (records.length === 0) files.set(path, records)
    records.push({ isMatch: mark === ':', line: Number(line) || 1, text: text.slice(0, LINE_MAX_CHARS) })
  }
  return collectHits(
    [...files].map(([path, records]) => ({ path, records })),
    hitLimit(limit),
    resolveGrepContext({ beforeContext: context.before, afterContext: context.after }),
  )
}
