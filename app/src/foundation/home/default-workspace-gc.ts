// Reclaims what lies unused in the default workspace of the agent home: the one folder that no session cleans up.

import type { Dirent, Stats } from 'node:fs'
import { lstat, readdir, realpath, rm } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import { DAY_MS, HOUR_MS } from '../../foundation/base/durations.ts'
import { messageOf } from '../base/unknown-value.ts'
import { LONGEST_TIMER_MS } from '../base/with-timeout.ts'
import { zolvarDefaultWorkspaceDir } from './agent-home.ts'
import { type LimitsRecord, retentionLimit } from './retention-limit.ts'

/** Top-level names that stay, whatever their age. */
const PROTECTED_NAMES: ReadonlySet<string> = new Set(['.zolvar', 'README.md'])
/** A folder that holds one of these anywhere is a project: output that the user wants. */
export const PROJECT_MARKERS: ReadonlySet<string> = new Set([
  '.git',
  'package.json',
  'Cargo.toml',
  'pyproject.toml',
  'go.mod',
  'requirements.txt',
  'SKILL.md',
])

/**
 * What scripts, tools and downloads leave, and can make again. Everything else may be somebody's who writes no programs and
 * has no project: a list of what he may want to keep was never complete. Films are `.ts` and `.mts` too, models `.obj`.
 */
const LEFTOVER = new RegExp(
  `\\.(?:${[
    'log|tmp|temp|out|err|pid|lock|bin|webm|part|crdownload|download',
    'json[lc5]?|ndjson|ya?ml|toml|ini|cfg|conf|properties|map',
    'py[cdo]?|[cm]?jsx?|tsx|s?css|less|sh|bash|ps1|bat|cmd|vbs|rb|pl|php|lua|r|go|rs|c|h|cc|cpp|hpp|cs|java|kt|swift',
    'class|o|a|so|dylib|dll|pdb|exe|msi|dmg|deb|rpm|appimage|whl|jar',
  ].join('|')})$`,
  'i',
)
/** An unpacked archive has these too, so in a folder they count only as the most of it: letters, bills, logos. */
const READABLE = /\.(?:txt|md|csv|tsv|svg|png|webp|gif|bmp)$/i
/** File managers, and the programs that keep notes or sync folders, leave such files beside the user's. */
const LEFT_BY_PROGRAMS = /(?:^|[\\/])(?:\.|thumbs\.db$|desktop\.ini$)/i

const FALLBACK_INTERVAL_MS = 6 * HOUR_MS
const LONGEST_PLAN_RUN_MS = 6 * HOUR_MS

export interface WorkspaceEntry {
  name: string
  full: string
  kind: 'file' | 'dir'
  bytes: number
  lastActivityMs: number
  /** A list that a plan looks into every day is in use, though nobody has changed it for months. */
  lastReadMs?: number
  protectedByName: boolean
  protectedByMarker: boolean
}
export type GcLimits = ReturnType<typeof resolveGcLimits>
type GcLog = { info(line: string): void; warn(line: string): void }

export interface GcPassOptions {
  limits?: LimitsRecord | null
  root?: string
  /** The folders that the user works in. One that lies here is his project; without an answer nothing is deleted. */
  getChosenFolders?: () => Promise<string[]>
  /** When the oldest conversation began that is still known. A folder from before may be the project of one that is lost. */
  getHistoryStart?: () => Promise<number>
  /** When each plan that will run again has last ended: what it wrote then, it may want to go on with next month. */
  getPlanRuns?: () => number[]
  log?: GcLog
  dryRun?: boolean
  now?: number
}

export interface GcPassResult {
  root: string
  checked: number
  deleted: number
  deletedBytes: number
  totalBytes: number
  keptBytes: number
  overBudget: boolean
  /** From here on only in a dry run. */
  wouldDelete?: string[]
  wouldFreeBytes?: number
  keptProtected?: string[]
  keptFresh?: string[]
}

function resolveGcLimits(limits?: LimitsRecord | null) {
  return {
    retentionMs: retentionLimit(limits, 'defaultWorkspaceRetentionDays') * DAY_MS,
    graceMs: retentionLimit(limits, 'defaultWorkspaceGraceHours') * HOUR_MS,
    maxBytes: retentionLimit(limits, 'defaultWorkspaceMaxMb') * 1024 * 1024,
    maxEntries: retentionLimit(limits, 'defaultWorkspaceGcMaxEntries'),
  }
}

export interface GcSchedule extends Omit<GcPassOptions, 'limits' | 'dryRun' | 'now'> {
  /** Asked before each pass, so that none deletes what the user has meanwhile decided to keep. May throw. */
  getLimits: () => LimitsRecord
}

/** One pass now, without waiting for it, then one for each interval. */
export function scheduleDefaultWorkspaceGc({ getLimits, ...options }: GcSchedule) {
  let interval = FALLBACK_INTERVAL_MS
  async function run() {
    try {
      const limits = getLimits()
      interval = retentionLimit(limits, 'defaultWorkspaceGcIntervalMs') || FALLBACK_INTERVAL_MS
      await pruneDefaultWorkspace({ ...options, limits })
    } catch (error) {
      options.log?.warn(`[zolvar:agent] 默认工作区回收失败: ${messageOf(error)}`)
    }
  }
  void run()
  const timer = setInterval(run, Math.min(interval, LONGEST_TIMER_MS)).unref()
  return { stop: () => clearInterval(timer) }
}

export async function pruneDefaultWorkspace(options: GcPassOptions = {}): Promise<GcPassResult> {
  const { limits, log, dryRun = false, now = Date.now() } = options
  const root = resolve(options.root || zolvarDefaultWorkspaceDir())
  const cfg = resolveGcLimits(limits)
  const entries = await scanWorkspaceEntries(root, cfg)
  let plan = planReclaim(entries, cfg, now)
  if (plan.reclaim.length) {
    const chosen = await entriesWith((await options.getChosenFolders?.()) ?? [], root)
    const historyStart = (await options.getHistoryStart?.()) ?? 0
    const runs = options.getPlanRuns?.() ?? []
    const isOfPlan = (at: number) => runs.some((end) => at > end - LONGEST_PLAN_RUN_MS && at < end + HOUR_MS)
    for (const entry of entries) {
      const { name, kind, lastActivityMs } = entry
      const isForgotten = kind === 'dir' && lastActivityMs < historyStart
      entry.protectedByName ||= chosen.has(name) || isForgotten || isOfPlan(lastActivityMs)
    }
    plan = planReclaim(entries, cfg, now)
  }
  const { totalBytes, keptProtected, keptFresh } = plan
  const result = { root, checked: entries.length, deleted: 0, deletedBytes: 0, totalBytes }
  if (dryRun) {
    return {
      ...result,
      keptBytes: totalBytes,
      overBudget: plan.overBudget,
      wouldDelete: plan.reclaim.map(({ name }) => name),
      wouldFreeBytes: plan.reclaimBytes,
      keptProtected,
      keptFresh,
    }
  }

  for (const { name, full, bytes, lastActivityMs } of plan.reclaim) {
    try {
      // A scan of large folders takes long enough for somebody to begin work in one of them.
      if ((await measure(full)).lastActivityMs > lastActivityMs) continue
      await rm(full, { recursive: true, force: true })
      result.deleted++
      result.deletedBytes += bytes
    } catch (error) {
      log?.warn(`[zolvar:agent] 默认工作区回收跳过 ${name}: ${messageOf(error)}`)
    }
  }
  const keptBytes = totalBytes - result.deletedBytes
  const overBudget = cfg.maxBytes > 0 && keptBytes > cfg.maxBytes
  if (result.deleted > 0) {
    log?.info(
      `[zolvar:agent] 默认工作区回收：删除 ${result.deleted} 项，释放 ${megabytes(result.deletedBytes)} MB，` +
        `当前 ${megabytes(keptBytes)} MB（保留 ${keptProtected.length} 项工程/受保护条目）`,
    )
  }
  if (overBudget) {
    log?.warn(
      `[zolvar:agent] 默认工作区仍超上限（${megabytes(keptBytes)} MB），剩下的都是受保护条目或宽限期内的新文件，需人工确认`,
    )
  }
  return { ...result, keptBytes, overBudget }
}

/** What to delete, oldest first. Decides only; `now` is a time in milliseconds. */
export function planReclaim(entries: readonly WorkspaceEntry[], cfg: Omit<GcLimits, 'maxEntries'>, now: number) {
  const totalBytes = entries.reduce((total, { bytes }) => total + (bytes || 0), 0)
  const keptProtected: string[] = []
  const keptFresh: string[] = []
  const candidates: WorkspaceEntry[] = []
  for (const entry of entries) {
    if (entry.protectedByName || entry.protectedByMarker) keptProtected.push(entry.name)
    else if (cfg.graceMs > 0 && now - entry.lastActivityMs < cfg.graceMs) keptFresh.push(entry.name)
    else candidates.push(entry)
  }
  candidates.sort((a, b) => a.lastActivityMs - b.lastActivityMs || a.name.localeCompare(b.name))

  // Oldest first, so those past their time come first and those over the capacity follow.
  let keptBytes = totalBytes
  const reclaim = candidates.filter(({ lastActivityMs, lastReadMs = 0, bytes }) => {
    const expired = cfg.retentionMs > 0 && now - Math.max(lastActivityMs, lastReadMs) > cfg.retentionMs
    const crowded = cfg.maxBytes > 0 && keptBytes > cfg.maxBytes
    if (expired || crowded) keptBytes -= bytes || 0
    return expired || crowded
  })
  return {
    totalBytes,
    reclaim,
    reclaimBytes: totalBytes - keptBytes,
    keptBytes,
    keptProtected,
    keptFresh,
    overBudget: cfg.maxBytes > 0 && keptBytes > cfg.maxBytes,
  }
}

/** The top-level names under which these folders lie, whichever way their paths lead here. */
async function entriesWith(folders: string[], root: string): Promise<Set<string>> {
  const real = (path: string) => realpath(path).catch(() => resolve(path))
  const here = await real(root)
  const paths = await Promise.all(folders.map(real))
  return new Set(paths.map((path) => relative(here, path).split(sep)[0]!))
}

export async function scanWorkspaceEntries(
  root: string,
  { maxEntries }: Pick<GcLimits, 'maxEntries'>,
): Promise<WorkspaceEntry[]> {
  const entries: WorkspaceEntry[] = []
  for (const item of await list(root)) {
    if (maxEntries > 0 && entries.length >= maxEntries) break
    if (!item.isFile() && !item.isDirectory()) continue
    const { name } = item
    const full = join(root, name)
    const status = await lstat(full).catch(() => null)
    if (!status) continue
    const { size: bytes, atimeMs: lastReadMs } = status
    const own = { bytes, lastActivityMs: lastChangeOf(status), lastReadMs, protectedByMarker: false }
    entries.push({
      name,
      full,
      kind: item.isDirectory() ? 'dir' : 'file',
      protectedByName: PROTECTED_NAMES.has(name) || (item.isFile() && mayBeUsers(name)),
      ...(item.isDirectory() ? await measure(full) : own),
    })
  }
  return entries
}

const mayBeUsers = (name: string) => !LEFTOVER.test(name) && !LEFT_BY_PROGRAMS.test(name)

/** What was downloaded, copied or unpacked keeps the time of its original; the second time is that of its arrival. */
const lastChangeOf = (status: Stats | null) => Math.max(status?.mtimeMs ?? 0, status?.ctimeMs ?? 0)

/** Size, newest change and project marker of a whole folder. What cannot be read is left out; links are not followed. */
async function measure(dir: string) {
  let bytes = 0
  let lastActivityMs = 0
  let lastReadMs = 0 // of files: this very look is one into the folders
  let protectedByMarker = false
  let readable = 0
  let hidden = 0
  let leftovers = 0
  const open = [dir]
  for (let current = open.pop(); current !== undefined; current = open.pop()) {
    for (const item of await list(current)) {
      if (PROJECT_MARKERS.has(item.name)) protectedByMarker = true
      const path = join(current, item.name)
      if (item.isDirectory()) open.push(path)
      if (!item.isFile()) continue
      if (READABLE.test(item.name)) readable++
      else if (LEFT_BY_PROGRAMS.test(relative(dir, path))) hidden++
      else if (LEFTOVER.test(item.name)) leftovers++
      else protectedByMarker = true
      const status = await lstat(path).catch(() => null)
      if (!status) continue
      bytes += status.size
      lastActivityMs = Math.max(lastActivityMs, lastChangeOf(status))
      lastReadMs = Math.max(lastReadMs, status.atimeMs)
    }
    // A removed child leaves its trace only here.
    lastActivityMs = Math.max(lastActivityMs, lastChangeOf(await lstat(current).catch(() => null)))
  }
  // With only hidden files it is a copy of what some program keeps, such as mails.
  protectedByMarker ||= leftovers ? readable > leftovers : readable + hidden > 0
  return { bytes, lastActivityMs, lastReadMs, protectedByMarker }
}

function list(dir: string): Promise<Dirent[]> {
  return readdir(dir, { withFileTypes: true }).catch(() => [])
}

function megabytes(bytes: number) {
  return Math.round((bytes / 1024 / 1024) * 10) / 10
}
