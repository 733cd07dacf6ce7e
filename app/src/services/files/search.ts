// Searches a folder of this machine by content and by name: with ripgrep, or without it by a bounded walk.
import { isUtf8 } from 'node:buffer'
import { spawn } from 'node:child_process'
import { readFileSync, statSync } from 'node:fs'
import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { createContext, Script } from 'node:vm'
import { createLineSplitter } from '../../foundation/base/line-splitter.ts'
import { listFolder } from '../../foundation/base/list-folder.ts'
import { isDocument } from '../../foundation/workspace/document-types.ts'
import { escapeRegex, foldersNamedIn, globToRegExp, withPlacesNamed } from '../../foundation/workspace/path-patterns.ts'
import { shouldSkipDir, shouldSkipFile } from '../../foundation/workspace/source-files.ts'
import { decodeConsoleBytes } from '../commands/console-decoding.ts'
import { bufferLooksBinary } from '../git/git-target.ts'
import { decodeUtf16 } from './file-content.ts'
import { comparePaths, hiddenFoldersLeftOut, isInRepository, matchesEveryPath, walkFiles } from './file-walk.ts'

const DEFAULT_GREP_LIMIT = 50
const MAX_GREP_LIMIT = 200
const DEFAULT_GLOB_LIMIT = 80
const MAX_GLOB_LIMIT = 400
const MAX_GREP_CONTEXT = 10
export const LINE_MAX_CHARS = 400
/** Larger files are not searched. */
const MAX_FILE_BYTES = 1024 * 1024

const RG_TIMEOUT_MS = 20_000
const RG_QUIET_MS = 40
const RG_WORD_TIMEOUT_MS = 5000
const RG_OUTPUT_MAX_CHARS = 8 * 1024 * 1024
/** Match and context records read from one answer of ripgrep. */
export const MAX_RAW_GREP_ITEMS = 20_000

const MAX_WALK_FILES = 8000
const GREP_JS_CONCURRENCY = 16
/** A regular expression may take forever on a line, and the scan runs on the main thread. */
const SCAN_BATCH_TIMEOUT_MS = 1000

const OVERSIZE_PROBE_MAX_WALK = 4000
const OVERSIZE_PROBE_MAX_DEPTH = 10
const OVERSIZE_PROBE_SLICE_MS = 4

/** The extensions behind the `type` filter where ripgrep's own table is not at hand. */
export const TYPE_EXT: Readonly<Record<string, readonly string[]>> = Object.freeze({
  rust: ['.rs'],
  go: ['.go'],
  js: ['.js', '.mjs', '.cjs', '.jsx'],
  ts: ['.ts', '.tsx', '.mts', '.cts'],
  py: ['.py'],
  json: ['.json'],
  md: ['.md', '.markdown'],
  css: ['.css', '.scss'],
  html: ['.html', '.htm'],
  sh: ['.sh', '.bash'],
  yaml: ['.yml', '.yaml'],
})

export interface GrepOptions {
  pattern: string
  /** A file or folder below the root, relative or absolute. */
  path?: string
  glob?: string
  /** Otherwise the pattern is plain text. */
  regex?: boolean
  caseInsensitive?: boolean
  context?: number
  beforeContext?: number
  afterContext?: number
  multiline?: boolean
  type?: string
  count?: boolean
  maxResults?: number
  timeoutMs?: number
}

export interface GlobOptions {
  pattern: string
  maxResults?: number
  timeoutMs?: number
}

export interface GrepLine {
  line: number
  text: string
}

export interface GrepHit extends GrepLine {
  /** Relative to the searched root, with `/`. */
  path: string
  before?: GrepLine[]
  after?: GrepLine[]
}

export interface OversizeSkipped {
  count: number
  examples: string[]
  limitBytes: number
  scanned: number
  /** The count is a lower bound. */
  truncated: boolean
}

/** A search that did not run. It never looks like one that found nothing. */
export interface SearchFailure {
  ok: false
  errorCode: string
  error: string
  root?: string
}

/** Which road answered. */
export type SearchSource = 'rg' | 'js' | 'remote_rg' | 'remote_grep'

export interface GrepAnswer {
  ok: true
  matches: GrepHit[]
  truncated: boolean
  source: SearchSource
  context?: { before: number; after: number }
  count?: number
  countOnly?: true
  oversizeSkipped?: OversizeSkipped
  note?: string
  remote?: true
}

export interface GlobAnswer {
  ok: true
  files: string[]
  truncated: boolean
  source: SearchSource
  remote?: true
}

export type GrepResult = GrepAnswer | SearchFailure
export type GlobResult = GlobAnswer | SearchFailure

type IsWithheld = (file: string) => boolean

const MISSING_PATTERN: SearchFailure = { ok: false, errorCode: 'MISSING_PATTERN', error: 'pattern 必填' }

function clampLimit(value: unknown, fallback: number, max: number): number {
  const wanted = Number(value)
  return Number.isFinite(wanted) && wanted > 0 ? Math.min(Math.max(Math.floor(wanted), 1), max) : fallback
}

export function resolveGrepContext({ context, beforeContext, afterContext }: Partial<GrepOptions>) {
  const size = (value: unknown) => {
    const wanted = Number(value)
    return Number.isFinite(wanted) && wanted > 0 ? Math.min(Math.floor(wanted), MAX_GREP_CONTEXT) : 0
  }
  return { before: size(beforeContext ?? context), after: size(afterContext ?? context) }
}

/** Files for whose absolute path `isWithheld` holds give no hit and count nothing. */
export async function grepWorkspace(
  root: string,
  options: GrepOptions,
  isWithheld: IsWithheld = () => false,
): Promise<GrepResult> {
  const base = path.resolve(root)
  if (!options.pattern) return MISSING_PATTERN
  const searchPath = options.path ? path.resolve(base, options.path) : base
  const within = base.endsWith(path.sep) ? base : base + path.sep
  if (searchPath !== base && !`${searchPath}${path.sep}`.toLowerCase().startsWith(within.toLowerCase()))
    return { ok: false, errorCode: 'PATH_OUTSIDE', error: 'path 必须在工作空间内' }
  const [problem, ignoreArgs, hidden] = await Promise.all([
    searchRootProblem(base, searchPath),
    ignoreFileArgs(base),
    hiddenFoldersLeftOut(base),
  ])
  if (problem) return problem

  const glob = globBelow(base, options.glob ?? '')
  const limit = clampLimit(options.maxResults, DEFAULT_GREP_LIMIT, MAX_GREP_LIMIT)
  const context = resolveGrepContext(options)
  const type = String(options.type ?? '').trim()
  const args = [
    // The file name also when a single file is searched: the count is read from behind it.
    ...(options.count === true ? ['--count-matches', '--with-filename'] : ['--json']),
    ...['--no-config', '--max-filesize', '1M', ...ignoreArgs],
    ...(options.regex === true ? [] : ['-F']),
    ...(options.caseInsensitive === true ? ['-i'] : []),
    ...rgFileArgs(glob, excludedFolders(toRelative(searchPath, base)), { hidden }),
    ...(type ? [`--type=${type}`] : []),
    ...(options.multiline === true ? ['-U', '--multiline-dotall'] : []),
    ...(options.count !== true && context.before > 0 ? ['-B', String(context.before)] : []),
    ...(options.count !== true && context.after > 0 ? ['-A', String(context.after)] : []),
    // The size of each file is asked for by its path, so a short one is quicker.
    ...['--', options.pattern, searchPath === base ? '.' : searchPath],
  ]
  const isEveryName = matchesEveryPath(glob) || glob.startsWith('!')
  const isWanted = (file: string) => !type && (isEveryName || globToRegExp(withPlacesNamed(glob)).test(file))
  let probe: Promise<Unsearched | null> | undefined
  const probeOnce = () => (probe ??= probeUnsearchedFiles(base, searchPath, isWanted).catch(() => null)) // only a hint
  async function runRg(isLeftOut: IsWithheld, encoding: string[] = []): Promise<GrepAnswer | null> {
    let count = 0
    function addCount(line: string) {
      const [, file = '', matches] = /^(.*):(\d+)\s*$/.exec(line) ?? []
      if (matches && !isLeftOut(path.resolve(base, file))) count += Number(matches)
    }
    const found = createMatchReader(base, isLeftOut)
    const run = await spawnRg([...encoding, ...args], base, {
      timeoutMs: options.timeoutMs,
      onQuiet: probeOnce,
      onLine: options.count === true ? addCount : found.add,
    })
    if (!run) return null
    if (options.count === true)
      return { ok: true, matches: [], count, truncated: run.killed, source: 'rg', countOnly: true }
    const matches = found.hits(limit, context)
    return { ok: true, matches, truncated: run.killed || matches.length >= limit, source: 'rg', context }
  }
  let answer: GrepResult =
    (await runRg(isWithheld)) ??
    (await grepJsFallback(base, searchPath, limit, context, { ...options, glob }, isWithheld))
  const encoding = otherEncodingFor(options.pattern)
  if (encoding && isWithoutHit(answer) && answer.source === 'rg' && !answer.truncated)
    answer = (await runRg((file) => isWithheld(file) || isUtf8File(file), [`--encoding=${encoding}`])) ?? answer
  return withUnsearchedHint(answer, probeOnce)
}

/** Absolute paths. None where ripgrep is missing. */
export async function findFilesWithWord(root: string, word: string, glob: string): Promise<string[]> {
  const files: string[] = []
  const args = ['--files-with-matches', '--no-config', '--max-filesize=1M', '-F', '-w']
  await spawnRg([...args, ...rgFileArgs(glob, excludedFolders('')), '--', word, '.'], root, {
    timeoutMs: RG_WORD_TIMEOUT_MS,
    onLine: (line) => line.trim() && files.push(path.resolve(root, line.trim())),
  })
  return files.sort(comparePaths)
}

export async function globWorkspace(root: string, options: GlobOptions): Promise<GlobResult> {
  const base = path.resolve(root)
  const pattern = globBelow(base, String(options.pattern ?? ''))
  if (!pattern) return MISSING_PATTERN
  const limit = clampLimit(options.maxResults, DEFAULT_GLOB_LIMIT, MAX_GLOB_LIMIT)
  const [problem, ignoreArgs, hidden] = await Promise.all([
    searchRootProblem(base),
    ignoreFileArgs(base),
    hiddenFoldersLeftOut(base),
  ])
  if (problem) return problem
  const args = ['--files', '--no-config', ...ignoreArgs, ...rgFileArgs(pattern, excludedFolders(''), { hidden })]
  const files: string[] = []
  const run = await spawnRg(args, base, {
    timeoutMs: options.timeoutMs,
    onLine: (line) => keepFirst(files, toRelative(line.trim(), base), limit),
  })
  if (run) return { ok: true, files, truncated: run.killed || files.length >= limit, source: 'rg' }
  const walk = await walkFiles(base, pattern, MAX_WALK_FILES, MAX_WALK_FILES, true)
  const truncated = walk.truncated || walk.files.length >= limit
  return { ok: true, files: walk.files.slice(0, limit), truncated, source: 'js' }
}

async function searchRootProblem(root: string, searchPath = root): Promise<SearchFailure | null> {
  const failure = (error: string, at: string): SearchFailure => ({
    ok: false,
    errorCode: 'SEARCH_ROOT_UNREADABLE',
    error,
    root: at,
  })
  const isFolder = await stat(root).then(
    (info) => info.isDirectory(),
    () => false,
  )
  if (!isFolder)
    return failure(
      `搜索根不存在或不是目录：${root}。这不是「没有匹配」，而是一个文件都没搜到 —— 确认这个路径在本机真的存在；` +
        '远端会话的路径必须带 ssh:// 工作区作用域，否则会被拼成本机盘符下的同名路径。',
      root,
    )
  if (searchPath === root) return null
  return stat(searchPath).then(
    () => null,
    () => failure(`搜索范围不存在：${searchPath}（工作区 ${root} 下）。这不是「没有匹配」。`, searchPath),
  )
}

/** The folders of a workspace that are left out, but for the one that the caller names. */
export function excludedFolders(scope: string): string[] {
  const [first] = scope.split('/')
  return ['node_modules', '.git', 'dist', 'target'].filter((name) => name !== first)
}

/** As seen from the root: a caller may also write `./src/*.ts`, or the whole path. */
export function globBelow(root: string, glob: string): string {
  const text = (path.sep === '/' ? glob : glob.replaceAll('\\', '/')).trim().replace(/^(?:\.\/)+/, '/')
  const folder = root.replaceAll(path.sep, '/').replace(/\/$/, '')
  const below = text.startsWith(`${folder}/`) ? text.slice(folder.length) : text
  return /^[^{}]*\*[^{}]*,[^{}]*\*[^{}]*$/.test(below) ? `{${below.split(/\s*,\s*/).join(',')}}` : below // `*.ts, *.tsx`
}

/**
 * Which files ripgrep looks at: hidden ones too, but none in `hidden` folders other than those that the caller's glob
 * names. That glob stands first, since the last one that matches decides. To ripgrep a glob overrides the ignore rules, and one
 * that matches everything would bring back all that they hide.
 */
export function rgFileArgs(
  given: string,
  excluded: readonly string[],
  { hidden = ['.*'], quote = (text) => text }: { hidden?: readonly string[]; quote?: (text: string) => string } = {},
) {
  const glob = withPlacesNamed(given)
  // Names from a Mac spell an "ü" with two characters.
  const spellings = new Set([glob, glob.normalize('NFC'), glob.normalize('NFD')])
  const own = matchesEveryPath(glob) ? [] : [...spellings].map(inAnyCase)
  const named = foldersNamedIn(glob)
  const left = excluded.filter((name) => !named.includes(name))
  const leftOut = [...hidden.map((name) => `!${name}/`), ...left.map((name) => `!${name}/**`)]
  const globs = [...own, ...leftOut, ...named.map((name) => `${name}/`)]
  return ['--hidden', ...globs.map((text) => `--glob=${quote(text)}`)]
}

/** Cameras and scanners write `.JPG` and `.PDF`. What a glob leaves out is taken as it is written. */
function inAnyCase(glob: string): string {
  if (glob.startsWith('!')) return glob
  // In brackets ripgrep knows only ASCII letters.
  return glob.replace(/\\.|\[[^\]]*\]|[a-z]/gis, (part) =>
    part.length === 1 ? `[${part.toLowerCase()}${part.toUpperCase()}]` : part,
  )
}

/**
 * By itself ripgrep reads `.gitignore` files only in a git repository. Elsewhere it is told to, but without those above
 * the workspace: people keep a `.gitignore` of everything in their home folder.
 */
async function ignoreFileArgs(root: string): Promise<string[]> {
  return (await isInRepository(root)) ? [] : ['--no-require-git', '--no-ignore-parent']
}

interface RgOptions {
  timeoutMs?: number
  /** While ripgrep still searches: what it prints costs no time afterwards. */
  onLine(line: string): unknown
  /** It has found nothing for a while: time to prepare for an answer without a hit. */
  onQuiet?(): unknown
}

/** Null: ripgrep is missing or refused the search. `killed`: it took too long or printed too much, so a part is missing. */
function spawnRg(
  args: string[],
  cwd: string,
  { timeoutMs = RG_TIMEOUT_MS, onLine, onQuiet }: RgOptions,
): Promise<{ killed: boolean } | null> {
  return new Promise((resolve) => {
    const child = spawn('rg', args, { cwd, windowsHide: true, stdio: ['ignore', 'pipe', 'ignore'] })
    const timer = setTimeout(() => child.kill(), timeoutMs)
    const splitLines = createLineSplitter(onLine)
    let length = 0
    let hasPrinted = false
    const quietTimer = setTimeout(() => length === 0 && onQuiet?.(), RG_QUIET_MS)
    const settle = (run: { killed: boolean } | null) => {
      clearTimeout(timer)
      clearTimeout(quietTimer)
      resolve(run)
    }
    child.stdout.setEncoding('utf8')
    child.stdout.on('data', (chunk: string) => {
      length += chunk.length
      hasPrinted ||= /\S/.test(chunk)
      splitLines(chunk)
      if (length > RG_OUTPUT_MAX_CHARS) child.kill()
    })
    child.on('error', () => settle(null))
    child.on('close', (status) => {
      splitLines('\n') // the last line may have no end
      // 1 is "nothing found"; no status at all means killed, and what was printed until then counts.
      settle((status ?? 1) <= 1 || hasPrinted ? { killed: status === null } : null)
    })
  })
}

export interface RgRecord {
  isMatch: boolean
  line: number
  text: string
}

/** Excel still saves many a table in the encoding of its Windows, where only ASCII has the same bytes. */
function otherEncodingFor(pattern: string): string | null {
  if (/^[\0-\x7f]*$/.test(pattern)) return null
  return /\p{Script=Latin}/u.test(pattern.replace(/[\0-\x7f]/g, '')) ? 'windows-1252' : 'gbk'
}

function isUtf8File(file: string) {
  try {
    return isUtf8(readFileSync(file))
  } catch {
    return true // gone or not readable
  }
}

/** Files come in any order, since ripgrep searches several at a time; the answer has them sorted. */
function createMatchReader(root: string, isWithheld: IsWithheld) {
  const files = new Map<string, RgRecord[]>()
  let accepted = 0

  function add(line: string) {
    if (accepted >= MAX_RAW_GREP_ITEMS) return
    if (!line.startsWith('{"type":"match"') && !line.startsWith('{"type":"context"')) return
    const record = parseRgRecord(line)
    const file = record?.data?.path?.text
    if (!file) return
    accepted++
    const records = files.get(file) ?? []
    if (records.length === 0) files.set(file, records)
    records.push({
      isMatch: record.type === 'match',
      line: record.data.line_number || 1,
      text: partWithMatch(textOfLines(record.data.lines).replace(/\n$/, ''), matchPlaceOf(record.data)),
    })
  }

  function hits(limit: number, context: { before: number; after: number }): GrepHit[] {
    const sorted = [...files]
      .map(([file, records]) => [path.resolve(root, file), records] as const)
      .filter(([file]) => !isWithheld(file))
      .map(([file, records]) => ({ path: toRelative(file, root), records }))
    sorted.sort((a, b) => comparePaths(a.path, b.path))
    return collectHits(sorted, limit, context)
  }

  return { add, hits }
}

/** Context goes by the place among a file's records, and leaves out the lines that match themselves. */
export function collectHits(
  files: readonly { path: string; records: readonly RgRecord[] }[],
  limit: number,
  { before, after }: { before: number; after: number },
): GrepHit[] {
  const hits: GrepHit[] = []
  for (const { path: file, records } of files)
    for (const [at, { isMatch, line, text }] of records.entries()) {
      if (!isMatch) continue
      const around = (from: number, to: number) =>
        records.slice(Math.max(from, 0), to).flatMap(({ isMatch, line, text }) => (isMatch ? [] : [{ line, text }]))
      hits.push(withContext({ path: file, line, text }, around(at - before, at), around(at + 1, at + 1 + after)))
      if (hits.length >= limit) return hits
    }
  return hits
}

/** `bytes` stands for what is no UTF-8, such as a GBK comment. */
const textOfLines = ({ text, bytes = '' }: { text?: string; bytes?: string } = {}) =>
  text ?? Buffer.from(bytes, 'base64').toString('utf8')

function parseRgRecord(line: string) {
  try {
    return JSON.parse(line) as {
      type: string
      data: {
        path?: { text?: string }
        lines?: { text?: string; bytes?: string }
        line_number?: number
        /** In bytes. */
        submatches?: { start: number }[]
      }
    }
  } catch {
    return null // cut off when ripgrep was killed
  }
}

function matchPlaceOf({ lines, submatches }: NonNullable<ReturnType<typeof parseRgRecord>>['data']): number {
  const start = submatches?.[0]?.start ?? 0
  return start > LINE_MAX_CHARS / 2 && lines?.text ? Buffer.from(lines.text).subarray(0, start).toString().length : 0
}

/** A paragraph of prose is one long line, and its beginning alone would not show what was looked for. */
function partWithMatch(line: string, at: number): string {
  const half = LINE_MAX_CHARS / 2
  if (line.length <= LINE_MAX_CHARS || at <= half) return line.slice(0, LINE_MAX_CHARS)
  return `…${line.slice(at - half, at + half).toWellFormed()}`
}

function withContext(hit: GrepHit, before: GrepLine[], after: GrepLine[]): GrepHit {
  return { ...hit, ...(before.length > 0 && { before }), ...(after.length > 0 && { after }) }
}

function toRelative(file: string, root: string): string {
  const relative = path.isAbsolute(file) ? path.relative(root, file) : file
  return path.sep === '/' ? relative : relative.replaceAll(path.sep, '/')
}

/** Keeps the first `limit` files in their order. Most of a large folder cost one comparison here, a full sort many. */
function keepFirst(files: string[], file: string, limit: number) {
  if (!file || file.startsWith('..')) return
  if (files.length >= limit && comparePaths(file, files.at(-1)!) >= 0) return
  let low = 0
  let high = files.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (comparePaths(files[middle]!, file) <= 0) low = middle + 1
    else high = middle
  }
  files.splice(low, 0, file)
  if (files.length > limit) files.pop()
}

interface FileScan {
  count: number
  hits: GrepHit[]
}

async function grepJsFallback(
  root: string,
  searchPath: string,
  limit: number,
  context: { before: number; after: number },
  options: GrepOptions,
  isWithheld: IsWithheld,
): Promise<GrepResult> {
  const needle = compileGrepNeedle(options)
  if (!needle) return { ok: false, errorCode: 'INVALID_REGEX', error: 'pattern 不是合法正则' }
  const scope = toRelative(searchPath, root)
  const walk = await walkFiles(root, options.glob ?? '', MAX_WALK_FILES, MAX_WALK_FILES, true, scope)
  const type = String(options.type ?? '')
    .trim()
    .toLowerCase()
  const extensions = Object.hasOwn(TYPE_EXT, type) ? TYPE_EXT[type]! : null
  const files = walk.files.filter(
    (file) =>
      (extensions?.includes(path.extname(file).toLowerCase()) ?? true) &&
      (file === scope || !shouldSkipFile(file)) &&
      !isWithheld(path.join(root, file)),
  )

  const decode = otherEncodingFor(options.pattern) ? decodeConsoleBytes : (bytes: Buffer) => bytes.toString('utf8')
  const countOnly = options.count === true
  const matches: GrepHit[] = []
  let count = 0
  let stopped = false
  const finishes = options.regex === true ? createTimedRunner() : runToEnd
  for (let at = 0; at < files.length && !stopped && matches.length < limit; at += GREP_JS_CONCURRENCY) {
    const batch = files.slice(at, at + GREP_JS_CONCURRENCY)
    const texts = await Promise.all(batch.map((file) => readSearchableText(path.join(root, file), decode)))
    const scans: FileScan[] = []
    stopped = !finishes(() => {
      for (const [n, file] of batch.entries())
        if (texts[n]) scans.push(scanOneFileForGrep(file, texts[n], needle, countOnly ? 0 : limit, context, options))
    })
    for (const { count: found, hits } of scans) {
      count += found
      matches.push(...hits.slice(0, limit - matches.length))
    }
  }
  const incomplete = stopped || walk.truncated
  if (countOnly) return { ok: true, matches: [], count, truncated: incomplete, source: 'js', countOnly: true }
  return { ok: true, matches, truncated: incomplete || matches.length >= limit, source: 'js', context }
}

/** Global, so that the multiline scan can go on from match to match. Null: no valid regular expression. */
function compileGrepNeedle({ pattern, regex, caseInsensitive, multiline }: GrepOptions): RegExp | null {
  const flags = `g${caseInsensitive === true ? 'i' : ''}${multiline === true ? 's' : ''}`
  try {
    return new RegExp(regex === true ? pattern : escapeRegex(pattern), flags)
  } catch {
    return null
  }
}

/** Null for what is not searched: too large, binary or not readable. */
async function readSearchableText(file: string, decode: (bytes: Buffer) => string): Promise<string | null> {
  try {
    if ((await stat(file)).size > MAX_FILE_BYTES) return null
    const bytes = await readFile(file)
    return decodeUtf16(bytes) ?? (bufferLooksBinary(bytes) ? null : decode(bytes))
  } catch {
    return null
  }
}

function runToEnd(work: () => void) {
  work()
  return true
}

/** Runs work on the main thread, but ends it when it takes too long: the answer tells whether it came to its end. */
function createTimedRunner() {
  const context = createContext({})
  const call = new Script('work()')
  return (work: () => void) => {
    context['work'] = work
    try {
      call.runInContext(context, { timeout: SCAN_BATCH_TIMEOUT_MS })
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error
      return false
    }
  }
}

/** `limit` hits at most; every match is counted. */
function scanOneFileForGrep(
  file: string,
  text: string,
  needle: RegExp,
  limit: number,
  context: { before: number; after: number },
  { multiline, regex }: GrepOptions,
): FileScan {
  const hits: GrepHit[] = []
  let count = 0
  if (multiline === true) {
    let line = 1
    let counted = 0
    for (const { index } of text.matchAll(needle)) {
      count++
      if (hits.length >= limit) continue
      for (let feed = text.indexOf('\n', counted); feed >= 0 && feed < index; feed = text.indexOf('\n', counted)) {
        line++
        counted = feed + 1
      }
      const end = text.indexOf('\n', index)
      hits.push({ path: file, line, text: text.slice(index, end < 0 ? undefined : end).slice(0, LINE_MAX_CHARS) })
    }
    return { count, hits }
  }

  // Plain text that is nowhere in the file is in no line.
  if (regex !== true && text.search(needle) < 0) return { count, hits }
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop() // what follows the last line feed is no line
  const around = (from: number, to: number) =>
    lines.slice(from, to).map((line, n) => ({ line: from + n + 1, text: line.slice(0, LINE_MAX_CHARS) }))
  for (const [at, line] of lines.entries()) {
    const place = line.search(needle)
    if (place < 0) continue
    count++
    if (hits.length >= limit) continue
    const hit = { path: file, line: at + 1, text: partWithMatch(line, place) }
    hits.push(withContext(hit, around(Math.max(at - context.before, 0), at), around(at + 1, at + 1 + context.after)))
  }
  return { count, hits }
}

const isWithoutHit = (answer: GrepResult): answer is GrepAnswer =>
  answer.ok && answer.matches.length === 0 && !answer.count

interface Unsearched {
  oversize: OversizeSkipped
  documents: number
}

/** Large files and documents are skipped silently, so an answer without a hit says when there were any. */
async function withUnsearchedHint(answer: GrepResult, probe: () => Promise<Unsearched | null>): Promise<GrepResult> {
  if (!isWithoutHit(answer)) return answer
  const unsearched = await probe()
  if (!unsearched) return answer
  const { oversize, documents } = unsearched
  const { count, examples, truncated } = oversize
  const atLeast = truncated ? '至少 ' : ''
  const notes = [
    count > 0 &&
      `0 命中，但搜索范围内有 ${atLeast}${count} 个 >1MB 的文件**没有参与搜索**` +
        `（如 ${examples.join('、')}）；这些文件里的内容本次查不到，不等于不存在。` +
        '大日志请改用 host_exec：`findstr /C:"关键词" "文件路径"`，或写临时 py 脚本读尾部。',
    documents > 0 &&
      `搜索范围内有 ${atLeast}${documents} 个 Word、Excel、PPT、PDF 文件**没有参与搜索**：要逐个读，fs_read_file 会说明读法。`,
  ].filter(Boolean)
  if (!notes.length) return answer
  return { ...answer, ...(count > 0 && { oversizeSkipped: oversize }), note: notes.join('\n') }
}

async function probeUnsearchedFiles(
  root: string,
  searchPath: string,
  isWanted: (file: string) => boolean,
): Promise<Unsearched> {
  const files: string[] = []
  let documents = isDocument(searchPath) ? 1 : 0
  let scanned = 0
  let truncated = false
  const stack = [searchPath]
  for (let dir = stack.pop(); dir !== undefined; dir = stack.pop()) {
    const entries = await listFolder(dir).catch(() => []) // not readable: nothing to count
    for (const entry of entries) {
      const full = path.join(dir, entry.name)
      if (entry.isDirectory()) {
        if (shouldSkipDir(entry.name)) continue
        if (toRelative(full, root).split('/').length > OVERSIZE_PROBE_MAX_DEPTH) truncated = true
        else stack.push(full)
      } else if (entry.isFile()) {
        if (scanned === OVERSIZE_PROBE_MAX_WALK) {
          truncated = true
          stack.length = 0
          break
        }
        scanned++
        if (isDocument(entry.name)) documents += Number(isWanted(toRelative(full, root)))
        else if (!shouldSkipFile(entry.name)) files.push(full)
      }
    }
  }
  const large = await oversizeAmong(files)
  const examples = large.slice(0, 3).map((file) => toRelative(file, root))
  return {
    oversize: { count: large.length, examples, limitBytes: MAX_FILE_BYTES, scanned, truncated },
    documents,
  }
}

/** On this thread, a slice at a time: handing each question to another costs more than its answer, and slows ripgrep. */
async function oversizeAmong(files: string[]): Promise<string[]> {
  const large: string[] = []
  let sliceEnd = 0
  for (const file of files) {
    if (performance.now() > sliceEnd) {
      await setImmediate()
      sliceEnd = performance.now() + OVERSIZE_PROBE_SLICE_MS
    }
    try {
      if (statSync(file).size > MAX_FILE_BYTES) large.push(file)
    } catch {
      // gone or not readable: nothing to count
    }
  }
  return large
}
