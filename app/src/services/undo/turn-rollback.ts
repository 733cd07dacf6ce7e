// Whether a turn can be taken back, and what that has to restore. It plans only: whoever restores the files commits.

import { trimmed } from '../../foundation/base/unknown-value.ts'
import type { GitTurn, TurnEnd } from '../git/turn-end.ts'
import type { OverwrittenText, SessionUndoState, ToolWrite, TurnUndoRecord, UndoStrategy } from './turn-undo.ts'
import type { UndoFileEntry } from './undo-entry.ts'

/** One path to restore. */
export interface UndoRestoreItem extends Pick<ToolWrite, 'afterCommand' | 'foundChanged'> {
  /** Relative to the workspace root, or a full path. */
  path: string
  /** Null: the path did not exist, and is to be deleted. */
  before: string | null
  encoding: 'utf8' | 'base64'
  /** The permissions, where known. */
  mode?: number
  /** What the turn left there, empty for no file, where that is known. */
  left?: string
  /** What the checkpoints have of it, to which the user may have gone back. */
  held?: UndoFileEntry[]
  /** Nobody knows whether the turn has changed it. */
  isUnsure?: boolean
  remote: boolean
  workspaceKind: 'local' | 'ssh'
  workspaceRoot: string | null
}

export interface RestorePlan {
  ok: true
  sessionId: string
  strategy: UndoStrategy
  workspaceRoot: string | null
  runWorkspaceRoot: string | null
  workspaceKind: 'local' | 'ssh'
  /** Shell commands changed files that the items don't cover. */
  shellMutated: boolean
  /** And others, where nothing is kept. */
  wroteOutside: boolean
  /** The paths of the items. */
  files: string[]
  restore: UndoRestoreItem[]
  /** Their former content is lost, so they stay as they are. */
  lost: string[]
  writes: ToolWrite[]
  /** For the rollback to set aside. */
  overwritten: (OverwrittenText & { remote: boolean })[]
}

export interface TurnRollbackPlan extends RestorePlan {
  /** With it git can put back every file that it tracks, whatever changed it. */
  git: GitTurn | null
  gitEnd: TurnEnd | null
  endSeen: boolean
  /** The paths of which the record holds what they were at the turn's start. */
  held: string[]
  /** Contents were dropped for their size. */
  snapshotDropped: boolean
}

export interface BatchRollbackPlan extends RestorePlan {
  batchId: string
}

export interface RollbackRefusal {
  ok: false
  error: string
}

type CannotRollBackReason = 'no-session' | 'no-record' | 'already-rolled-back' | 'not-finalized' | 'not-latest'

export interface TurnRollbackDeps {
  /** Null for an empty session id. */
  currentState(sessionId: unknown): SessionUndoState | null
  saveNow(sessionId: string, state: SessionUndoState): void
  /** What the path held before the turn. */
  entryBefore(record: TurnUndoRecord, path: string): UndoFileEntry | undefined
}

export interface TurnIds {
  sessionId?: unknown
  turnId?: unknown
}

const refuse = (error: string): RollbackRefusal => ({ ok: false, error })

export function createTurnRollback({ currentState, saveNow, entryBefore }: TurnRollbackDeps) {
  function describeCanRollback(sessionId: unknown, turnId: unknown) {
    const state = currentState(sessionId)
    const reason = state ? reasonAgainst(state, state.records.get(trimmed(turnId))) : 'no-session'
    return { can: !reason, reason }
  }

  const canRollback = (sessionId: unknown, turnId: unknown) => describeCanRollback(sessionId, turnId).can

  function planRollback({ sessionId, turnId }: TurnIds): TurnRollbackPlan | RollbackRefusal {
    const state = currentState(sessionId)
    if (!state) return refuse('无效 session')
    const record = state.records.get(trimmed(turnId))
    if (!record || reasonAgainst(state, record)) return refuse('只能按倒序撤回最近一轮')
    const git = gitTurnOf(record)
    if (record.contentDropped && !git) return refuse('该回合的改前内容已按体积预算丢弃，无法整轮撤回')
    const { files, touchedPaths, endSeen, writes, contentDropped, overwritten = [] } = record
    const written = new Map(writes?.map((write) => [write.path, write]))
    const plan = planRestore(record, pathsOf(record), (path) => entryBefore(record, path))
    for (const item of plan.restore) {
      const write = written.get(item.path)
      if (write?.afterCommand) Object.assign(item, { afterCommand: true, foundChanged: write.foundChanged })
    }
    return {
      ...plan,
      overwritten: overwritten.map((text) => ({ ...text, remote: text.remote ?? record.workspaceKind === 'ssh' })),
      lost: contentDropped ? (touchedPaths ?? []) : plan.lost,
      git,
      gitEnd: record.gitEnd ?? null,
      endSeen: Boolean(endSeen),
      held: Object.keys(files).filter((path) => !files[path]?.contentDropped && !written.get(path)?.foundChanged),
      snapshotDropped: Boolean(contentDropped),
    }
  }

  function planRollbackBatch({
    sessionId,
    turnId,
    batchId,
  }: TurnIds & { batchId?: unknown }): BatchRollbackPlan | RollbackRefusal {
    const state = currentState(sessionId)
    if (!state) return refuse('无效 session')
    const record = state.records.get(trimmed(turnId))
    if (!record || record.rolledBack) return refuse('记录不可恢复')
    const id = trimmed(batchId)
    const batch = record.batches.find((batch) => batch.id === id)
    if (!batch) return refuse('该检查点已被合并（单轮最多 32 个），请用整轮撤回或较新的检查点')
    if (batch.contentDropped) return refuse('该检查点的内容已按体积预算丢弃，请用整轮撤回或较新的检查点')
    // In the end the turn may have left a file as it had found it.
    const paths = new Set([...pathsOf(record), ...(record.writes ?? []).map(({ path }) => path)])
    // A path that the checkpoint lacks was first changed after it, so it still was as before the turn.
    const entryOf = (path: string) => batch.files[path] ?? record.files[path]
    const plan = planRestore(record, [...paths], entryOf)
    const states = [record, ...record.batches]
    for (const item of plan.restore) item.held = states.flatMap(({ files }) => files[item.path] ?? [])
    return { ...plan, batchId: id }
  }

  /** Only after everything has been restored: a turn is taken back once. */
  function commitRollback({ sessionId, turnId }: TurnIds): { ok: true; turnId: string } | RollbackRefusal {
    const state = currentState(sessionId)
    if (!state) return refuse('无效 session')
    const record = state.records.get(trimmed(turnId))
    if (!record || record.rolledBack) return refuse('记录不可提交')
    record.rolledBack = true
    state.stack = state.stack.filter((id) => id !== record.turnId)
    saveNow(trimmed(sessionId), state)
    return { ok: true, turnId: record.turnId }
  }

  return { describeCanRollback, canRollback, planRollback, planRollbackBatch, commitRollback }
}

/** Null for a turn without a tree of its start. */
export function gitTurnOf(record: TurnUndoRecord): GitTurn | null {
  const { strategy, gitHead, gitStashSha, gitUntrackedAtStart, gitStart, gitTracked, shellMutated } = record
  const hasForeignCommits = Boolean(record.hasForeignCommits)
  if (strategy !== 'git' || !gitStashSha) return null
  const startedAt = record.startedAt ?? record.createdAt
  return {
    ...{ gitHead, gitStashSha, gitUntrackedAtStart, gitStart, gitTracked },
    ...{ shellMutated, hasForeignCommits, startedAt },
  }
}

function reasonAgainst(state: SessionUndoState, record: TurnUndoRecord | undefined): CannotRollBackReason | '' {
  if (!record) return 'no-record'
  if (record.rolledBack) return 'already-rolled-back'
  if (!record.finalized) return 'not-finalized' // it is not on the stack yet, which doesn't make it an old one
  return stackTop(state) === record ? '' : 'not-latest'
}

function stackTop({ stack, records }: SessionUndoState): TurnUndoRecord | undefined {
  const topId = stack.findLast((turnId) => records.get(turnId)?.rolledBack === false)
  return topId === undefined ? undefined : records.get(topId)
}

/** What the turn has changed: without a command nothing but what its tools wrote. */
function pathsOf({ files, touchedPaths, writes, shellMutated }: TurnUndoRecord): string[] {
  const written = new Set(writes?.map(({ path }) => path))
  const isOfTurn = (path: string) => shellMutated || !writes || written.has(path) || files[path]?.contentDropped
  return (touchedPaths ?? Object.keys(files)).filter((path) => path && path in files && isOfTurn(path))
}

function planRestore(
  record: TurnUndoRecord,
  paths: string[],
  entryOf: (path: string) => UndoFileEntry | undefined,
): RestorePlan {
  const { sessionId, strategy, workspaceRoot, runWorkspaceRoot, workspaceKind, shellMutated, writes = [] } = record
  const isEndUnknown = shellMutated && record.finalized && !record.endSeen
  const written = new Map(writes.map(({ path, id }) => [path, id]))
  const restore: UndoRestoreItem[] = []
  const lost: string[] = []
  for (const path of paths) {
    const entry = entryOf(path)
    if (entry?.contentDropped) lost.push(path)
    else if (entry)
      restore.push({
        ...{ ...entry, path, workspaceKind, workspaceRoot },
        remote: entry.remote ?? workspaceKind === 'ssh',
        left: record.left?.[path] ?? ((!shellMutated && written.get(path)) || undefined),
        ...(isEndUnknown && !written.has(path) && { isUnsure: true }),
      })
  }
  return {
    ok: true,
    sessionId,
    strategy,
    workspaceRoot,
    runWorkspaceRoot: runWorkspaceRoot || workspaceRoot,
    workspaceKind,
    shellMutated,
    wroteOutside: Boolean(record.wroteOutside),
    files: restore.map(({ path }) => path),
    restore,
    lost,
    writes,
    overwritten: [],
  }
}
