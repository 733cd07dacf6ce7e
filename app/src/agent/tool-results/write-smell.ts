// Hints for the model about a file that it has just written: versions kept in file names, swallowed exceptions, credentials
// in source, one constant in several files. They inform and never block.

import { AGENT_LIMITS_DEFAULTS } from '../../foundation/settings/agent-limits-schema.ts'
import { collectFileEdits } from '../../services/files/fs-edit.ts'
import { type ToolArgs, writtenFileOf } from '../catalog/tool-names.ts'

/** Runs that are remembered at the same time. */
const TRACKER_MAX_RUNS = 64
const MAX_FAMILY_NAMES = 6

export interface HintLimits {
  writeSmellHintMaxItems?: unknown
  writeSmellHintMaxChars?: unknown
}

export interface WriteSmellInput {
  toolName: string
  args: ToolArgs
  result: unknown
  /** Names the run. */
  runKey?: string
  /** Asked for only when there is something to say. */
  limits?: HintLimits | null | (() => HintLimits | null)
  /** The names of the files beside a written one; null when they can't be had. */
  readDirNames?: (filePath: string) => Promise<readonly string[] | null>
}

/** The names of a directory by family. */
type Siblings = ReadonlyMap<string, readonly string[]>

/** What one run has written. */
interface WriteSmellTracker {
  /** By directory and family: the names written, in their order. */
  families: Map<string, Set<string>>
  /** By name and value of a constant: the first file that it was written into. */
  constants: Map<string, string>
  /** By directory. Parallel writes wait for the same listing. */
  siblings: Map<string, Promise<Siblings | null>>
}

const trackers = new Map<string, WriteSmellTracker>()

export function resetWriteSmellTrackers() {
  trackers.clear()
}

function trackerOf(runKey: string): WriteSmellTracker {
  let tracker = trackers.get(runKey)
  if (!tracker) {
    tracker = { families: new Map(), constants: new Map(), siblings: new Map() }
    trackers.set(runKey, tracker)
    for (const oldest of trackers.keys()) {
      if (trackers.size <= TRACKER_MAX_RUNS) break
      trackers.delete(oldest)
    }
  }
  return tracker
}

// ---- Paths -----------------------------------------------------------------------------------------------------------

const slashed = (path: unknown) => String(path ?? '').replaceAll('\\', '/')
const baseName = (path: string) => path.slice(path.lastIndexOf('/') + 1)
// Anchored at both ends of the run: a pattern that may start anywhere in it takes quadratic time on a long one.
const withoutTrailingSlashes = (path: string) => path.replace(/(?<!\/)\/+$/, '')

function dirName(filePath: unknown): string {
  const path = slashed(filePath)
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}

/** The same for names that differ only in what usually marks a version: `convert.py`, `convert2.py`, `convert_3b.py`. */
export function twinKey(filePath: unknown): string {
  const name = baseName(slashed(filePath))
  const dot = name.lastIndexOf('.')
  const stemEnd = dot > 0 ? dot : name.length
  const stem = name.slice(0, stemEnd).replace(/[0-9]+[A-Za-z]?/g, '#')
  return `${name.slice(stemEnd).toLowerCase()}:${stem.replace(/(?<![#_-])[#_-]+$/, '')}`
}

/** What follows the root in a path that lies below it; null for other paths. */
function belowRoot(path: string, root: string): string | null {
  if (!root || path.slice(0, root.length).toLowerCase() !== root.toLowerCase()) return null
  const rest = path.slice(root.length)
  return !rest || rest.startsWith('/') ? rest : null
}

/** The directory of a file relative to the workspace, '' for the workspace itself; null for a file outside. */
export function relDirOf(filePath: unknown, workspaceRoot: unknown): string | null {
  const path = slashed(filePath)
  const dir = dirName(path)
  const below = belowRoot(dir, withoutTrailingSlashes(slashed(workspaceRoot)))
  if (below === null && /^(?:[a-z]:)?\//i.test(path)) return null
  const relative = withoutTrailingSlashes((below ?? dir).replace(/^\/+/, '').replace(/^\.\//, ''))
  return relative === '.' ? '' : relative
}

/** Finds the entries of the file's directory; null when no pattern can. */
export function relDirGlobPattern(filePath: unknown, workspaceRoot: unknown): string | null {
  const dir = relDirOf(filePath, workspaceRoot)
  if (dir === null || /[[\]{}*?\\]/.test(dir)) return null
  return dir ? `${dir}/*` : '*'
}

/** The names directly in a directory: a pattern without a slash finds files at any depth. */
export function filterDirNames(files: readonly unknown[], targetDirRel: unknown, workspaceRoot: unknown): string[] {
  const root = withoutTrailingSlashes(slashed(workspaceRoot))
  const dir = withoutTrailingSlashes(slashed(targetDirRel)).replace(/^\/+/, '').toLowerCase()
  return files
    .map((file) => slashed(file))
    .filter((file) => dirName((belowRoot(file, root) ?? file).replace(/^\/+/, '')).toLowerCase() === dir)
    .map(baseName)
}

// ---- Texts -----------------------------------------------------------------------------------------------------------

// Any text may come here, also one made to be slow to search. So each search starts from a short mark and looks back from
// there no further than the mark before it.

/** Says which form of a handler that does nothing the text contains; '' for none. */
export function scanSwallowedExceptions(text: string): string {
  let onNextLine = false
  for (const { 0: body, index } of text.matchAll(/:[ \t]*(?:\r?\n[ \t]*)?(?:pass(?!\w)|\.\.\.)/g)) {
    const statement = text.slice(text.lastIndexOf(':', index - 1) + 1, index)
    if (!/except(?!\w)/.test(statement.slice(statement.lastIndexOf('\n') + 1))) continue
    if (!body.includes('\n')) return 'except: pass'
    onNextLine = true
  }
  if (onNextLine) return 'except 后接 pass'

  for (const { index } of text.matchAll(/\{\s*\}/g)) {
    const head = text.slice(0, index).trimEnd()
    if (head.endsWith('catch')) return 'catch {}'
    if (!head.endsWith(')')) continue
    if (/catch\s*\(/.test(head.slice(head.lastIndexOf(')', head.length - 2) + 1))) return 'catch {}'
  }
  return ''
}

const SECRET_RE =
  /\b(password|passwd|pwd|pass|secret|api[_-]?key|access[_-]?key|token)\b\s*[:=]\s*["'][^"'\n]{1,64}["']/i

/** The field that a credential is assigned to, never the credential; '' for none. */
export function scanPlaintextSecret(text: string): string {
  return SECRET_RE.exec(text)?.[1] ?? ''
}

const CONSTANT_RE = /^[ \t]*\$?([A-Z][A-Z0-9_]{1,40})\s*[:=]\s*["']([^"'\n]{2,80})["'][ \t]*\r?$/gm

export function extractConstantAssignments(text: string): { name: string; value: string }[] {
  return Array.from(text.matchAll(CONSTANT_RE), ([, name = '', value = '']) => ({ name, value }))
}

// ---- Hints -----------------------------------------------------------------------------------------------------------

export async function collectWriteSmellHints(input: WriteSmellInput): Promise<string[]> {
  const { toolName, args, result, runKey = '', limits, readDirNames } = input
  const path = writtenFileOf(toolName, args).trim()
  if (!path) return []
  const answer = (typeof result === 'object' && result) || {}
  if (('error' in answer && answer.error) || ('ok' in answer && answer.ok === false)) return []

  const tracker = trackerOf(runKey)
  const created = wasCreated(answer)
  // Most writes change a file that was there: they don't need the listing.
  const siblings = readDirNames && created !== false ? await siblingsOf(tracker, path, readDirNames) : null
  // No waiting from here on: parallel writes of the run share the tracker.
  const hints = [familyHint(tracker, path, siblings, created)]
  const text = writtenText(args)
  if (text) hints.push(swallowedHint(text), secretHint(text), ...constantHints(tracker, path, text))
  const found = hints.filter(Boolean)
  return found.length ? capHints(found, limits) : []
}

function writtenText(args: ToolArgs): string {
  if (typeof args.content === 'string') return args.content
  const collected = collectFileEdits(args)
  return collected.ok ? collected.edits.map(({ newText }) => newText).join('\n') : ''
}

/** Whether the write made the file, where its answer says so. */
function wasCreated(answer: object): boolean | undefined {
  const { diff } = answer as { diff?: { created?: unknown } | null }
  return typeof diff?.created === 'boolean' ? diff.created : undefined
}

function siblingsOf(
  tracker: WriteSmellTracker,
  path: string,
  readDirNames: NonNullable<WriteSmellInput['readDirNames']>,
) {
  const dir = dirName(path)
  let siblings = tracker.siblings.get(dir)
  if (!siblings) {
    siblings = Promise.try(readDirNames, path).then(
      (names) => (Array.isArray(names) ? Map.groupBy(names.map(String), twinKey) : null),
      () => null, // the run's own writes are known all the same
    )
    tracker.siblings.set(dir, siblings)
  }
  return siblings
}

function familyHint(tracker: WriteSmellTracker, path: string, siblings: Siblings | null, created?: boolean): string {
  const name = baseName(slashed(path))
  const key = twinKey(name)
  const familyKey = `${dirName(path)}/${key}`
  let written = tracker.families.get(familyKey)
  if (!written) tracker.families.set(familyKey, (written = new Set()))
  const listed = siblings?.get(key) ?? []
  // The listing was taken after the run's first write, so the write's own word comes first.
  const isNew = created ?? !(written.has(name) || listed.includes(name))
  const onDisk = listed.filter((other) => other !== name)
  const family = new Set([...written, ...onDisk])
  family.delete(name)
  written.add(name)
  if (!isNew || !family.size) return ''

  const lead = onDisk.length ? '同目录已存在同族文件' : '同一目录本轮已写入同族文件'
  const names = [...family].slice(0, MAX_FAMILY_NAMES).join('、') + (family.size > MAX_FAMILY_NAMES ? ' 等' : '')
  return `${lead} ${names}：同一功能尽量只留一个文件。版本历史交给 git，勿用文件名后缀记版本；确需多个文件时名字应能说明差别。`
}

function swallowedHint(text: string): string {
  const label = scanSwallowedExceptions(text)
  return (
    label &&
    `本次写入包含静默吞异常（${label}）：异常要么处理、要么向上抛。确实要忽略时，请在 catch/except 内写明原因，别让失败看起来像成功。`
  )
}

function secretHint(text: string): string {
  const field = scanPlaintextSecret(text)
  return field && `本次写入疑似包含明文凭据（${field}）：凭据应取自环境变量或密钥文件，勿写进源码。示例值可忽略本条。`
}

function constantHints({ constants }: WriteSmellTracker, path: string, text: string): string[] {
  return extractConstantAssignments(text).map(({ name, value }) => {
    const key = `${name}=${value}`
    const first = constants.get(key)
    if (first === undefined) constants.set(key, path)
    if (first === undefined || first === path) return ''
    return `常量 ${name} = "${value}" 已在本轮写入的 ${first} 中出现过：同一事实只留一处来源，避免改一处漏一处。`
  })
}

function capHints(hints: readonly string[], limits: WriteSmellInput['limits']): string[] {
  const { writeSmellHintMaxItems, writeSmellHintMaxChars } = resolveLimits(limits)
  const capOf = (value: unknown, fallback: number) =>
    typeof value === 'number' && !Number.isNaN(value) ? Math.max(0, Math.floor(value)) : fallback
  const maxItems = capOf(writeSmellHintMaxItems, AGENT_LIMITS_DEFAULTS.writeSmellHintMaxItems)
  let charsLeft = capOf(writeSmellHintMaxChars, AGENT_LIMITS_DEFAULTS.writeSmellHintMaxChars)
  const end = hints.findIndex((hint, index) => index >= maxItems || (charsLeft -= hint.length) < 0)
  return end < 0 ? [...hints] : hints.slice(0, end)
}

function resolveLimits(limits: WriteSmellInput['limits']): HintLimits {
  try {
    return (typeof limits === 'function' ? limits() : limits) ?? {}
  } catch {
    return {} // the defaults do
  }
}
