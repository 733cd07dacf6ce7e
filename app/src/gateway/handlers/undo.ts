// The one door to turn undo: a record for each turn, a checkpoint for each tool batch, and the way back.

import { codedError } from '../../foundation/base/coded-error.ts'
import { messageOf, trimmed } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import { shellQuoteSingle } from '../../foundation/workspace/remote-path.ts'
import {
  captureGitWorkingBaseline,
  captureRemoteGitWorkingBaseline,
  mergeBaselineFilesInto,
} from '../../services/git/turn-baseline.ts'
import { captureTurnEnd } from '../../services/git/turn-end.ts'
import { createHostDisk } from '../../services/undo/host-disk.ts'
import { describeRollback } from '../../services/undo/rollback-report.ts'
import { type RollbackOutcome, rollbackWithGit } from '../../services/undo/rollback-run.ts'
import { gitTurnOf, type RestorePlan, type TurnRollbackPlan } from '../../services/undo/turn-rollback.ts'
import {
  inferUndoWorkspaceKind,
  normalizeUndoWorkspaceRoot,
  type TurnBegin,
  type TurnUndoRecord,
} from '../../services/undo/turn-undo.ts'
import { undoRelativeKey } from '../../services/undo/undo-disk.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../handler-deps.ts'

/** Within the time that the page gives the start of a turn. */
const REMOTE_BASELINE_TIMEOUT_MS = 30_000
/** Within that for its end. */
const TURN_END_TIMEOUT_MS = 30_000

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

export function createUndoHandlers(deps: RpcHandlerDeps) {
  const { turnUndo, getRemoteFs, isSshConnectedForCall, requireSshForCall, workspaceRootForUndo } = deps

  // ---- Captures ------------------------------------------------------------------------------------------------

  /** Null without a connection or an answer in time: the turn then has its snapshots alone. */
  async function takeRemoteBaseline(root: string) {
    async function take() {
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

  async function captureOutcome(record: TurnUndoRecord) {
    const changedPaths = await deps.listChangedUndoPaths(record)
    const turn = gitTurnOf(record)
    const target = turn && deps.openGitTarget(record)
    if (!target) return { changedPaths }
    const disk = deps.openUndoDisk(record)
    const options = { heldPaths: changedPaths, wasAtWork: await deps.readWorkTimes(record, disk) }
    return { changedPaths, gitEnd: await captureTurnEnd(target, disk, turn, options).catch(() => null) }
  }

  // ---- The way back --------------------------------------------------------------------------------------------

  async function rollbackBySnapshots(plan: RestorePlan): Promise<RollbackOutcome> {
    return { files: await deps.restoreUndoFilesConcurrent(plan, plan.restore), lost: plan.lost, unsure: [], git: null }
  }

  async function rollbackFiles(plan: TurnRollbackPlan, turnId: string): Promise<RollbackOutcome> {
    if (!plan.git) return rollbackBySnapshots(plan)
    try {
      const target = deps.openGitTarget(plan)
      if (!target) throw new Error('拿不到该回合的工作区根，无法按回合开始树撤回')
      return await rollbackWithGit(plan, plan.git, {
        target,
        disk: deps.openUndoDisk(plan),
        commitRevertMessage: `revert: 撤回本轮改动（${turnId}）`,
        restoreFiles: (items, share) => deps.restoreUndoFilesConcurrent(plan, items, share),
      })
    } catch (error) {
      const outcome = await rollbackBySnapshots(plan)
      outcome.files.errors.unshift({ path: '', error: messageOf(error) })
      return outcome
    }
  }

  async function rollbackTurn(plan: TurnRollbackPlan, { sessionId, turnId }: TurnParams) {
    const outcome = await rollbackFiles(plan, trimmed(turnId))
    const result = { strategy: plan.strategy, files: plan.files, ...describeRollback(plan, outcome) }
    // A committed rollback can't be repeated.
    if (result.errors.length) return { ok: false, ...result, committed: false }
    const commit = turnUndo.commitRollback({ sessionId, turnId })
    if (!commit.ok) return { ok: false, ...result, errors: [{ path: '', error: commit.error }], committed: false }
    return { ok: true, ...result, committed: true }
  }

  /** What a host that can't be reached now has set aside stays there. */
  async function clearAsideOnHosts(records: TurnUndoRecord[]) {
    const onHosts = records.filter(({ workspaceKind }) => workspaceKind === 'ssh')
    for (const record of new Map(onHosts.map((record) => [record.runWorkspaceRoot, record])).values()) {
      const clear = async () =>
        requireSshForCall().exec(`rm -rf -- ${shellQuoteSingle(await deps.undoAsideFolder(record, true))}`)
      await deps.runWithCallContext(deps.undoRestoreCallContext(record, record.sessionId), clear).catch(() => {})
    }
  }

  return {
    async 'undo.turn_begin'({ sessionId, turnId, ...begin }: TurnBegin) {
      const runWorkspaceRoot = begin.runWorkspaceRoot || deps.getActiveRunWorkspaceRoot()
      const workspaceKind = inferUndoWorkspaceKind({ ...begin, runWorkspaceRoot })
      // Without a root git could never put the files back.
      const workspaceRoot = begin.workspaceRoot || runWorkspaceRoot
      const remoteRoot = workspaceKind === 'ssh' && normalizeUndoWorkspaceRoot(workspaceKind, workspaceRoot)
      const ofHost = remoteRoot ? await takeRemoteBaseline(remoteRoot) : null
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
      // After a crash, or once another turn has begun, the files no longer show how this one ended.
      const outcome =
        record && record === turnUndo.runningRecord(sessionId)
          ? await deps.runWithCallContext(deps.undoRestoreCallContext(record, sessionId), () =>
              withTimeout(captureOutcome(record), TURN_END_TIMEOUT_MS, { mode: 'null' }).catch(() => null),
            )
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
        rollbackBySnapshots(plan),
      )
      const { restored, errors, warning, setAside, leftAlone } = describeRollback(plan, outcome)
      const { strategy, files } = plan
      const ok = errors.length === 0
      return {
        ok,
        strategy,
        batchId: plan.batchId,
        restored,
        files,
        errors,
        warning,
        setAside,
        leftAlone,
        committed: false,
      }
    },

    async 'undo.can_rollback'({ sessionId, turnId }: TurnParams) {
      return { ok: true, ...turnUndo.describeCanRollback(sessionId, turnId) }
    },

    async 'undo.rollback'({ sessionId, turnId }: TurnParams) {
      const plan = turnUndo.planRollback({ sessionId, turnId })
      if (!plan.ok) throw codedError('UNDO_FAILED', plan.error || '撤回失败')
      // The window may show another session by now.
      return deps.runWithCallContext(deps.undoRestoreCallContext(plan, sessionId), () =>
        rollbackTurn(plan, { sessionId, turnId }),
      )
    },

    async 'undo.rollback_commit'({ sessionId, turnId }: TurnParams) {
      return turnUndo.commitRollback({ sessionId, turnId })
    },

    async 'undo.session_clear'({ sessionId }: TurnParams) {
      const records = turnUndo.listRecords(sessionId)
      turnUndo.clearSession(sessionId)
      await clearAsideOnHosts(records)
      return { ok: true }
    },
  } satisfies RpcHandlers
}

const normalizeUndoTouchPaths = (paths: readonly unknown[], workspaceRoot: string | null) =>
  new Set(paths.map((path) => undoRelativeKey(path, workspaceRoot)).filter(Boolean))
