// The logs that the viewer shows: reading their tails, removing what is too old, emptying them.

import { lstatSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { DAY_MS } from '../../foundation/base/durations.ts'
import { messageOf } from '../base/unknown-value.ts'
import { gatewayReadableDir } from '../home/user-data-dir.ts'
import { flushLog } from './rotating-log.ts'

/**
 * Applies when cleanLogs gets no positive number of days; fetchAllLogs reports this value to its
 * caller.
 */
const LOG_RETENTION_DAYS = 3
const DEFAULT_TAIL_LINES = 600
/**
 * Used by fetchAllLogs, which passes its own limit, so DEFAULT_TAIL_LINES holds only for direct
 * calls of readLogTail.
 */
const DEFAULT_FETCH_LINES = 500

interface LogSource {
  id: 'app' | 'gateway'
  label: string
  path: string
}

/**
 * An absent file has `missing` true and no error; a failed read has `error` set and `missing`
 * false. totalLines is there only after a successful read.
 */
export interface LogTail {
  path: string
  missing: boolean
  content: string
  lineCount: number
  totalLines?: number
  error?: string
}

export interface CleanLogsOptions {
  /** The file that the main process's logger writes now; empty when the logger cannot tell. */
  mainLogPath?: string
  /**
   * Fractions work: 0.5 keeps half a day.
   */
  retentionDays?: number
  /** Both ask for everything to be cleared. */
  all?: boolean
  /**
   * Only 'all' has an effect; any other value leaves cleaning by age.
   */
  mode?: string
}

/**
 * The order matters: cleanLogs takes the first entry as the active main log. A blank mainLogPath
 * falls back to main.log in the logs folder.
 */
function logSources(userData: string, mainLogPath?: string): [LogSource, LogSource] {
  return [
    { id: 'app', label: '应用主日志', path: mainLogPath?.trim() || join(userData, 'logs', 'main.log') },
    { id: 'gateway', label: '本地 Gateway', path: join(gatewayReadableDir(userData), 'gateway.log') },
  ]
}

/** The file's text with its newest lines, or null when there is no file. */
function readLog(path: string) {
  if (!path) return null
  // Writes out pending text first. Otherwise a tail would lack the newest lines, and text still
  // waiting would land in the file after it was emptied.
  flushLog(path)
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    // Only absence becomes null. Other failures are thrown, and each caller turns them into its
    // own result.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw error
  }
}

export function readLogTail(filePath: string, maxLines = DEFAULT_TAIL_LINES): LogTail {
  try {
    const text = readLog(filePath)
    if (text === null) return { path: filePath, missing: true, content: '', lineCount: 0 }
    const lines = text.split(/\r?\n/)
    // At least 1, because slice(-0) would return the whole file. A closing line break counts as
    // one more, empty line: "a\nb\n" has three, and a limit of 2 returns "b\n".
    const tail = lines.slice(-Math.max(1, Math.floor(maxLines)))
    return {
      path: filePath,
      missing: false,
      content: tail.join('\n'),
      lineCount: tail.length,
      totalLines: lines.length,
    }
  } catch (error) {
    // Returned instead of thrown, so that one unreadable log does not cost fetchAllLogs the other
    // section.
    return { path: filePath, missing: false, content: '', lineCount: 0, error: messageOf(error) }
  }
}

export function fetchAllLogs(userData: string, options: { maxLinesPerFile?: number; mainLogPath?: string } = {}) {
  // Missing, 0 or non-numeric limits become 500; a negative one passes and is raised to 1 by
  // readLogTail.
  const maxLines = Number(options.maxLinesPerFile) || DEFAULT_FETCH_LINES
  const sections = logSources(userData, options.mainLogPath).map((source) => ({
    ...source,
    ...readLogTail(source.path, maxLines),
  }))
  return { sections, fetchedAt: Date.now(), retentionDays: LOG_RETENTION_DAYS }
}

export function cleanLogs(userData: string, options: CleanLogsOptions = {}) {
  const sources = logSources(userData, options.mainLogPath)
  const logsDir = join(userData, 'logs')
  const mainLog = sources[0].path
  if (options.all === true || options.mode === 'all') {
    const results = sources.map(({ path }) => emptyLog(path))
    // Infinity lies above every modification time, so age spares no archive.
    const deletedArchives = deleteArchives(logsDir, mainLog, Number.POSITIVE_INFINITY)
    return { ok: true as const, mode: 'all' as const, results, deletedArchives, cleanedAt: Date.now() }
  }
  const wanted = Number(options.retentionDays)
  // Zero, negative and non-numeric values fall back to 3 days, so a bad setting cannot wipe the
  // logs.
  const retentionDays = wanted > 0 ? wanted : LOG_RETENTION_DAYS
  const cutOff = Date.now() - retentionDays * DAY_MS
  const results = sources.map(({ path }) => pruneLog(path, cutOff))
  const deletedArchives = deleteArchives(logsDir, mainLog, cutOff)
  return {
    ok: true as const,
    mode: 'retention' as const,
    retentionDays,
    results,
    deletedArchives,
    cleanedAt: Date.now(),
  }
}

function pruneLog(path: string, cutOff: number) {
  const untouched = { path, removedLines: 0, deleted: false }
  try {
    const text = readLog(path)
    if (!text) return untouched
    const lines = text.split(/\r?\n/)
    // The closing line break leaves an empty last element, which would be written back as an extra
    // blank line.
    if (lines.at(-1) === '') lines.pop()
    const kept: string[] = []
    let removedLines = 0
    for (const line of lines) {
      const time = timeOfLine(line)
      // Timeless lines ahead of the first kept entry go too, but are not counted. An old entry
      // with a stack line, then a new one with a stack line, gives removedLines 1 and two lines
      // kept.
      if (time !== null && time < cutOff) removedLines++
      // A line without a time continues the entry above it.
      else if (time !== null || kept.length > 0) kept.push(line)
    }
    // Also protects a file in which no line has a readable time: `kept` is empty then, and writing
    // it would erase everything.
    if (removedLines === 0) return untouched
    writeFileSync(path, kept.map((line) => line + '\n').join(''))
    return { path, removedLines, deleted: false }
  } catch {
    return untouched // cleaning comes round again
  }
}

/** The gateway writes ISO times, the main logger local ones. */
function timeOfLine(line: string): number | null {
  const iso = /^\[(\d{4}-\d{2}-\d{2}T[\d:.]+Z?)\]/.exec(line)
  const local = iso ? null : /^\[(\d{4}-\d{2}-\d{2}) (\d{2}:\d{2}:\d{2}(?:\.\d+)?)\]/.exec(line)
  // The local form is joined with T and has no zone, so Date.parse reads it as local time. With no
  // match the empty text parses to NaN, and the result is null.
  const text = iso?.[1] ?? (local ? `${local[1]}T${local[2]}` : '')
  const time = Date.parse(text)
  return Number.isNaN(time) ? null : time
}

function emptyLog(path: string) {
  try {
    const text = readLog(path)
    if (text === null) return { path, cleared: false, previousLines: 0, missing: true }
    writeFileSync(path, '')
    // Blank lines are not counted here, unlike in readLogTail.
    return { path, cleared: true, previousLines: text.split(/\r?\n/).filter(Boolean).length }
  } catch (error) {
    return { path, cleared: false, previousLines: 0, error: messageOf(error) }
  }
}

function deleteArchives(dir: string, activeLog: string, olderThan: number) {
  const deleted: string[] = []
  for (const path of listDir(dir)) {
    // Both sides are resolved, so that a different spelling of the path cannot expose the active
    // log to deletion.
    if (resolve(path) === resolve(activeLog)) continue
    try {
      const status = lstatSync(path)
      // Any regular file counts as an archive, whatever its name. lstat does not follow links, so
      // links and folders stay. Age is the last modification, not the times inside.
      if (!status.isFile() || status.mtimeMs >= olderThan) continue
      rmSync(path)
      deleted.push(path)
    } catch {
      // Gone or in use: the next cleaning tries again.
    }
  }
  return deleted
}

function listDir(dir: string) {
  try {
    return readdirSync(dir).map((name) => join(dir, name))
  } catch (error) {
    // No folder means no archives. Any other failure passes through cleanLogs to its caller, after
    // the two logs were handled.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return []
    throw error
  }
}
