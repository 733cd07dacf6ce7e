// The checkpoints of planner runs that have not finished: one JSON file for each, in the agent's home.
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { atomicWriteFileSync } from '../../foundation/base/atomic-file.ts'
import { codedError } from '../../foundation/base/coded-error.ts'
import { readJsonFile } from '../../foundation/base/json-file.ts'
import { fieldsOf, messageOf, textOf } from '../../foundation/base/unknown-value.ts'

const DEFAULT_LIST_LIMIT = 20

export interface CheckpointListItem {
  runId: string
  /** Of the file. */
  updatedAt: number
  sessionId: string | null
  undoTurnId: string | null
  planSummary: string
  /** "running" for a run that can be resumed. */
  status: string
  subagentId: string | null
}

export type LoadedCheckpoint = { ok: true; data: unknown } | { ok: false; error: string }

function checkpointDir(zolvarHome: string): string {
  const dir = join(zolvarHome, 'agent-checkpoints')
  mkdirSync(dir, { recursive: true })
  return dir
}

/** Null for an id that is no plain file name. */
function fileOf(zolvarHome: string, runId: string): string | null {
  const id = runId.trim()
  return /^\.{0,2}$|[/\\\0]/.test(id) ? null : join(checkpointDir(zolvarHome), `${id}.json`)
}

export function saveCheckpoint(zolvarHome: string, runId: string, data: object) {
  const path = fileOf(zolvarHome, runId)
  if (!path) throw codedError('INVALID_PARAMS', runId.trim() ? `runId 不是文件名: ${runId}` : '缺少 runId')
  atomicWriteFileSync(path, JSON.stringify({ runId: runId.trim(), updatedAt: Date.now(), ...data }, null, 2))
  return { path }
}

export function loadCheckpoint(zolvarHome: string, runId: string): LoadedCheckpoint {
  const path = fileOf(zolvarHome, runId)
  if (!path || !existsSync(path)) return { ok: false, error: 'not_found' }
  try {
    return { ok: true, data: JSON.parse(readFileSync(path, 'utf8')) }
  } catch (error) {
    return { ok: false, error: messageOf(error) }
  }
}

export function deleteCheckpoint(zolvarHome: string, runId: string): void {
  const path = fileOf(zolvarHome, runId)
  if (path) rmSync(path, { force: true })
}

/** By file, as it was read last: this is asked whenever a session is opened, and abandoned runs pile up. */
const itemsRead = new Map<string, CheckpointListItem>()

function readItem(file: string): CheckpointListItem {
  const updatedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0
  const known = itemsRead.get(file)
  if (known?.updatedAt === updatedAt) return known
  const { sessionId, undoTurnId, planSummary, status, lastSubagentId } = fieldsOf(readJsonFile(file))
  const item = {
    runId: basename(file, '.json'),
    updatedAt,
    sessionId: textOf(sessionId) || null,
    undoTurnId: textOf(undoTurnId) || null,
    planSummary: textOf(planSummary),
    status: textOf(status) || 'unknown',
    subagentId: textOf(lastSubagentId) || null,
  }
  itemsRead.set(file, item)
  return item
}

/** Newest first; of one session, or of all. */
export function listCheckpoints(zolvarHome: string, limit?: number, sessionId?: string): CheckpointListItem[] {
  const dir = checkpointDir(zolvarHome)
  return readdirSync(dir)
    .filter((name) => name.endsWith('.json'))
    .map((name) => readItem(join(dir, name)))
    .filter((item) => !sessionId || item.sessionId === sessionId)
    .sort((a, b) => b.updatedAt - a.updatedAt)
    .slice(0, limit || DEFAULT_LIST_LIMIT)
}
