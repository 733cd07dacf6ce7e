// The one door to turn undo: a record for each turn, a checkpoint for each tool batch, and the way back.

import { codedError } from '../../foundation/base/coded-error.ts'
import { createKeyedQueue } from '../../foundation/base/keyed-queue.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import {
  captureGitWorkingBaseline,
  captureRemoteGitWorkingBaseline,
  mergeBaselineFilesInto,
} from '../../services/git/turn-baseline.ts'
import { captureTurnEnd } from '../../services/git/turn-end.ts'
import { headAndBranchOf } from '../../services/git/turn-refs.ts'
import { leaveOutAgain } from '../../services/git/turn-tree.ts'
import { createHostDisk } from '../../services/undo/host-disk.ts'
import { describeRollback } from '../../services/undo/rollback-report.ts'
import { type RollbackOutcome, rollbackWithGit } from '../../services/undo/rollback-run.ts'
import { gitTurnOf, type RestorePlan, type TurnRollbackPlan } from '../../services/undo/turn-rollback.ts'
import {
  inferUndoWorkspaceKind,
  normalizeUndoWorkspaceRoot,
  type TurnBegin,
  type TurnOutcome,
  type TurnUndoRecord,
} from '../../services/undo/turn-undo.ts'
import type { AsideFolders } from '../../services/undo/undo-capture.ts'
import { listChangedSince, undoRelativeKey } from '../../services/undo/undo-disk.ts'
import { catchUpWithProject } from '../../services/worktree/remote/remote-worktree.ts'
import { previewRemoteWorktree } from '../../services/worktree/remote/remote-worktree-apply.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/** Within the time that the page gives the start of a turn. */
const REMOTE_BASELINE_TIMEOUT_MS = 30_000
/** Within that for its end. */
const TURN_END_TIMEOUT_MS = 30_000
/** The user waits for his files. */
const LOOK_FOR_CHANGES_MS = 5000

export interface TurnParams {
  sessionId?: string
  turnId?: string
}

export interface BatchParams extends TurnParams {
  round?: number
  /** The paths that the batch's tools name. */
  touchPaths?: string[]
  /** The batch runs a shell command, which may change any file. */
  fullSnapshot?: boolean
}

type WorkspaceOfTurn = Pick<RestorePlan, 'workspaceKind' | 'workspaceRoot'>

/** Its end was seen, no command ran, and the record has all that its tools wrote over. */
const isKnownWhole = ({ shellMutated, endSeen, snapshotDropped }: TurnRollbackPlan) =>
  !shellMutated && endSeen && !snapshotDropped

export function createUndoHandlers(deps: RpcHandlerDeps) {
  const { turnUndo, getRemoteFs, isSshConnectedForCall, requireSshForCall, workspaceRootForUndo } = deps

  const inRollbackOrder = createKeyedQueue()

  // ---- Captures ------------------------------------------------------------------------------------------------

  /** Null without a connection or an answer in time: the turn then has its snapshots alone. */
  async function takeRemoteBaseline(root: string, sessionId: string) {
    async function take() {
      await catchUpWithProject(requireSshForCall(), root, sessionId).catch(() => {}) // the turn works with what is there
      const startedAt = await createHostDisk(root, requireSshForCall).now()
      const remoteGitBaseline = await captureRemoteGitWorkingBaseline(requireSshForCall(), root, {
        turnStartState: true,
      })
      return { startedAt, remoteGitBaseline }
    }
    try {
      if (!isSshConnectedForCall() || !getRemoteFs()) return null
      return await withTimeout(take(), REMOTE_BASELINE_TIMEOUT_MS, { mode: 'null' })
    } catch {
      return null
    }
  }

  /**
   * Without a baseline from the turn's start, what git calls changed now is the best that is known of it. Answers the
   * added paths.
   */
  async function addChangedFiles({ files, workspaceKind, workspaceRoot }: TurnUndoRecord): Promise<string[]> {
    try {
      const root = workspaceRoot ?? workspaceRootForUndo()
      const remote = getRemoteFs()
      if (!root || (workspaceKind === 'ssh') !== Boolean(remote)) return []
      const baseline = await (remote
        ? captureRemoteGitWorkingBaseline(requireSshForCall(), root)
        : captureGitWorkingBaseline(root))
      return mergeBaselineFilesInto(files, baseline.files).mergedKeys
    } catch {
      return []
    }
  }

  async function captureBatch(params: BatchParams) {
    const { sessionId, turnId, round, touchPaths } = params
    const fullSnapshot = Boolean(params.fullSnapshot)
    const record = turnUndo.getRecord(sessionId, turnId)
    if (!record || record.rolledBack) return { ok: false, skipped: true }
    const workspaceRoot = record.workspaceRoot ?? workspaceRootForUndo()
    const toolBatch = turnUndo.openBatchCheckpoint(record, fullSnapshot)
    if (fullSnapshot) await deps.prepareUndoForCommand(record)
    const addedPaths = record.strategy === 'git' ? [] : await addChangedFiles(record)
    const touchOnly =
      !fullSnapshot && Array.isArray(touchPaths) && touchPaths.length
        ? normalizeUndoTouchPaths(touchPaths, workspaceRoot)
        : null
    const filesSnapshot = await deps.captureUndoCheckpointSnapshot(record.files, {
      touchOnly,
      lastBatchFiles: toolBatch.known,
      workspaceRoot,
    })
    return turnUndo.captureBatchCheckpoint({
      sessionId,
      turnId,
      round,
      merged: addedPaths.length,
      touchedPaths: [...addedPaths, ...(touchOnly ?? [])],
      fullSnapshot,
      filesSnapshot,
      toolBatch,
    })
  }

  /** Null when nobody saw how the turn ended. */
  async function endTurn(record: TurnUndoRecord): Promise<TurnOutcome | null> {
    const hasCommands = record.shellMutated
    const outcome = hasCommands
      ? await withTimeout(captureOutcome(record), TURN_END_TIMEOUT_MS, { mode: 'null' }).catch(() => null)
      : { changedPaths: record.touchedPaths }
    if (!hasCommands || outcome?.gitEnd) void deps.forgetTrackedFiles(record)
    return outcome
  }

  async function captureOutcome(record: TurnUndoRecord): Promise<TurnOutcome> {
    const heldPaths = await deps.listChangedUndoPaths(record)
    const turn = gitTurnOf(record)
    const target = turn && deps.openGitTarget(record)
    if (!target) return { changedPaths: heldPaths }
    const disk = deps.openUndoDisk(record)
    const gitEnd = await captureTurnEnd(target, disk, turn, {
      heldPaths,
      ownWrites: new Map(record.writes?.map(({ path, id }) => [path, id])),
      writtenByOthers: turnUndo.writesOfOthers(record),
      wasAtWork: await deps.readWorkTimes(record, disk),
    }).catch(() => null)
    // After the last command that uses git, or without any, only somebody else can have moved HEAD.
    const { atWork, gitStart } = record
    const headSeen = record.headSeen ?? (atWork && gitStart && headAndBranchOf(gitStart.refs))
    const isMoved = gitEnd && headSeen !== undefined && headAndBranchOf(gitEnd.refs) !== headSeen
    if (isMoved && !record.gitJobs) record.hasForeignCommits = true
    return { changedPaths: heldPaths.filter((path) => !gitEnd?.foreign.includes(path)), gitEnd }
  }

  // ---- The way back --------------------------------------------------------------------------------------------

  /** A restore would make a new folder of that name, and leave the turn's changes where the files have gone. */
  async function requireFolderOf(plan: RestorePlan) {
    const { workspaceRoot } = plan
    if (!workspaceRoot || (await deps.openUndoDisk(plan).look([workspaceRoot])).size) return
    const advice = '请把它放回原处或重新挂载；如果它已被删除，请先建一个同名的空文件夹'
    throw codedError('WORKSPACE_MISSING', `找不到这一轮所在的文件夹 ${workspaceRoot}。${advice}`)
  }

  /** Of a session's copy on a host, what an apply would bring to the project. Null: the host does not say. */
  async function listUnapplied({ workspaceKind, workspaceRoot }: WorkspaceOfTurn): Promise<string[] | null> {
    if (workspaceKind !== 'ssh' || !workspaceRoot) return null
    const ask = () => previewRemoteWorktree(requireSshForCall(), { wtPath: workspaceRoot })
    const preview = await Promise.try(ask).catch(() => null)
    return preview?.ok ? preview.files.map(({ path }) => path) : null
  }

  /** Never fails: the files are back. */
  async function markLeftOut({ sessionId, turnId }: TurnParams) {
    const record = turnUndo.getRecord(sessionId, turnId)
    const turn = record && gitTurnOf(record)
    const target = turn && deps.openGitTarget(record)
    if (!target) return
    // Where they found no file.
    const madeByTools = record.writes?.filter(({ past }) => past?.[0] === '').map(({ path }) => path) ?? []
    await leaveOutAgain(target, turn, new Set([...madeByTools, ...(record.gitEnd?.leftOut ?? [])])).catch(() => {})
  }

  /** The project keeps what has been applied, and the user would take it for restored there too. */
  async function runRollback(plan: RestorePlan, ids: TurnParams, rollBack: () => Promise<RollbackOutcome>) {
    const before = await listUnapplied(plan)
    const outcome = await rollBack()
    await markLeftOut(ids)
    const now = before && (await listUnapplied(plan))
    return { ...outcome, stillInProject: now?.filter((path) => !before?.includes(path)) }
  }

  async function rollbackBySnapshots(plan: RestorePlan, folders: AsideFolders): Promise<RollbackOutcome> {
    const files = await deps.restoreUndoFilesConcurrent(plan, plan.restore, folders)
    return { files, lost: plan.lost, unsure: [], foreign: [], git: null }
  }

  async function rollbackFiles(
    plan: TurnRollbackPlan,
    turnId: string,
    folders: AsideFolders,
  ): Promise<RollbackOutcome> {
    if (!plan.git || isKnownWhole(plan)) return rollbackBySnapshots(plan, folders)
    try {
      const target = deps.openGitTarget(plan)
      if (!target) throw new Error('拿不到该回合的工作区根，无法按回合开始树撤回')
      return await rollbackWithGit(plan, plan.git, {
        target,
        disk: deps.openUndoDisk(plan),
        commitRevertMessage: `revert: 撤回本轮改动（${turnId}）`,
        restoreFiles: (items, share) => deps.restoreUndoFilesConcurrent(plan, items, folders, share),
        asideFolder: plan.workspaceKind === 'ssh' ? folders.onHost : folders.here,
      })
    } catch (error) {
      const outcome = await rollbackBySnapshots(plan, folders)
      outcome.files.errors.unshift({ path: '', error: messageOf(error) })
      return outcome
    }
  }

  /** Without git nobody knows what a command has changed, but the disk tells that nothing was: many only look. */
  async function mayHaveLeftChanges(plan: TurnRollbackPlan, { sessionId, turnId }: TurnParams) {
    const startedAt = turnUndo.getRecord(sessionId, turnId)?.startedAt
    if (!plan.shellMutated || plan.git || startedAt === undefined) return plan.shellMutated
    const looking = listChangedSince(deps.openUndoDisk(plan), ['.'], startedAt)
    const changed = await withTimeout(looking, LOOK_FOR_CHANGES_MS, { mode: 'null' }).catch(() => null)
    return changed?.length !== 0
  }

  /** A host may have moved files although its answer never came. */
  async function holdsUntold(plan: RestorePlan, { here, onHost }: AsideFolders, { files }: RollbackOutcome) {
    if (!files.errors.length) return false
    const folder = onHost || here
    const disk = deps.openUndoDisk(plan)
    const isThere = (await disk.look([folder])).size > 0
    return isThere && !files.setAside.length && !(await disk.removeEmptyFolder(folder))
  }

  async function rollbackTurn(plan: TurnRollbackPlan, ids: TurnParams) {
    await requireFolderOf(plan)
    const shellMutated = await mayHaveLeftChanges(plan, ids)
    const folders = await deps.openAsideFolders(plan)
    const cut = await turnUndo.beginRollback(ids, folders)
    const rollBack = () => rollbackFiles(plan, trimmed(ids.turnId), folders)
    const outcome = await runRollback(plan, ids, rollBack)
    if (await holdsUntold(plan, folders, outcome).catch(() => true)) cut.push(folders)
    else await turnUndo.endRollback(ids, folders)
    const result = {
      strategy: plan.strategy,
      files: plan.files,
      ...describeRollback({ ...plan, shellMutated }, outcome, cut),
    }
    // A committed rollback can't be repeated.
    if (result.errors.length) return { ok: false, ...result, committed: false }
    turnUndo.noteTakenBack(ids, result.leftAlone)
    const commit = turnUndo.commitRollback(ids)
    if (!commit.ok) return { ok: false, ...result, errors: [{ path: '', error: commit.error }], committed: false }
    return { ok: true, ...result, committed: true }
  }

  /** One after the other in a workspace. */
  const inWorkspaceOrder = <T>({ workspaceKind, workspaceRoot }: WorkspaceOfTurn, run: () => Promise<T>) =>
    inRollbackOrder(`${workspaceKind}:${workspaceRoot}`, run)

  return {
    async 'undo.turn_begin'({ sessionId, turnId, ...begin }: TurnBegin) {
      const runWorkspaceRoot = begin.runWorkspaceRoot || deps.getActiveRunWorkspaceRoot()
      const workspaceKind = inferUndoWorkspaceKind({ ...begin, runWorkspaceRoot })
      // Without a root git could never put the files back. A session without a workspace works in the default folder.
      const folderHere = deps.resolveCallWorkspaceTarget()?.kind === 'ssh' ? null : workspaceRootForUndo()
      const workspaceRoot = begin.workspaceRoot || runWorkspaceRoot || folderHere
      const remoteRoot = workspaceKind === 'ssh' && normalizeUndoWorkspaceRoot(workspaceKind, workspaceRoot)
      // A turn never begins on files that another one is just getting back.
      const place = { workspaceKind, workspaceRoot: normalizeUndoWorkspaceRoot(workspaceKind, workspaceRoot) }
      await inWorkspaceOrder(place, async () => {})
      const ofHost = remoteRoot ? await takeRemoteBaseline(remoteRoot, trimmed(sessionId)) : null
      return turnUndo.beginTurn({
        sessionId,
        turnId,
        workspaceKind,
        workspaceRoot,
        runWorkspaceRoot,
        ...ofHost,
      })
    },

    async 'undo.turn_finalize'({ sessionId, turnId }: TurnParams) {
      const record = turnUndo.getRecord(sessionId, turnId)
      // After a crash, or once another turn has begun, the files no longer show how this one ended. And what tools have
      // written is known without a look at them.
      const isRunning = record && record === turnUndo.runningRecord(sessionId)
      const outcome = isRunning
        ? await deps.runWithCallContext(deps.undoRestoreCallContext(record, sessionId), () => endTurn(record))
        : null
      return turnUndo.finalizeTurn({ sessionId, turnId, ...outcome })
    },

    async 'undo.capture_plan_apply'({
      workspaceRoot,
      ...capture
    }: TurnParams & { paths?: string[]; workspaceRoot?: string; written?: boolean }) {
      return turnUndo.capturePlanApplyPaths({ ...capture, workspaceRoot: workspaceRoot || workspaceRootForUndo() })
    },

    async 'undo.capture_batch'(params: BatchParams) {
      return captureBatch(params)
    },

    /** Leaves the turn as it is: it can go back to another checkpoint or be taken back whole. */
    async 'undo.rollback_batch'({ sessionId, turnId, batchId }: TurnParams & { batchId?: string }) {
      const plan = turnUndo.planRollbackBatch({ sessionId, turnId, batchId })
      if (!plan.ok) throw codedError('UNDO_FAILED', plan.error || '恢复 checkpoint 失败')
      const outcome = await deps.runWithCallContext(deps.undoRestoreCallContext(plan, sessionId), () =>
        inWorkspaceOrder(plan, async () => {
          await requireFolderOf(plan)
          const folders = await deps.openAsideFolders(plan)
          return runRollback(plan, { sessionId, turnId }, () => rollbackBySnapshots(plan, folders))
        }),
      )
      const { batchId: id, strategy, files } = plan
      const result = describeRollback(plan, outcome)
      return { ok: result.errors.length === 0, strategy, batchId: id, files, ...result, committed: false }
    },

    async 'undo.open_turn'({ sessionId }: TurnParams) {
      const newest = turnUndo.listRecords(sessionId).at(-1)
      return { turnId: newest?.finalized === false ? newest.turnId : undefined }
    },

    async 'undo.can_rollback'({ sessionId, turnId }: TurnParams) {
      return { ok: true, ...turnUndo.describeCanRollback(sessionId, turnId) }
    },

    async 'undo.rollback'({ sessionId, turnId }: TurnParams) {
      const plan = turnUndo.planRollback({ sessionId, turnId })
      if (!plan.ok) throw codedError('UNDO_FAILED', plan.error || '撤回失败')
      // The window may show another session by now.
      return deps.runWithCallContext(deps.undoRestoreCallContext(plan, sessionId), () =>
        inWorkspaceOrder(plan, () => rollbackTurn(plan, { sessionId, turnId })),
      )
    },

    async 'undo.rollback_commit'({ sessionId, turnId }: TurnParams) {
      return turnUndo.commitRollback({ sessionId, turnId })
    },

    async 'undo.session_clear'({ sessionId }: TurnParams) {
      return turnUndo.clearSession(sessionId)
    },
  } satisfies RpcHandlers
}

const normalizeUndoTouchPaths = (paths: readonly unknown[], workspaceRoot: string | null) =>
  new Set(paths.map((path) => undoRelativeKey(path, workspaceRoot)).filter(Boolean))
