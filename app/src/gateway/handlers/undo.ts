// The one door to turn undo: a record for each turn, a checkpoint for each tool batch, and the way back.

import { lstat } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { codedError } from '../../foundation/base/coded-error.ts'
import { mapWithConcurrency } from '../../foundation/base/map-with-concurrency.ts'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import { withTimeout } from '../../foundation/base/with-timeout.ts'
import type { CommittedTurnReport } from '../../services/git/committed-turn-undo.ts'
import { batchPaths, type GitTarget } from '../../services/git/git-target.ts'
import {
  captureGitWorkingBaseline,
  captureRemoteGitWorkingBaseline,
  captureTurnEnd,
  mergeBaselineFilesInto,
} from '../../services/git/turn-baseline.ts'
import { gitTargetForWorkspace, type LaterChanges, rollbackToTree } from '../../services/git/turn-tree.ts'
import type { TurnRollbackPlan } from '../../services/undo/turn-rollback.ts'
import {
  inferUndoWorkspaceKind,
  normalizeUndoWorkspaceRoot,
  type TurnBegin,
  type TurnUndo,
  type TurnUndoRecord,
  undoRelativeKey,
} from '../../services/undo/turn-undo.ts'
import type { RestoreError } from '../../services/undo/undo-capture.ts'
import type { RpcHandlerDeps, RpcHandlers } from '../rpc.ts'

export const SHELL_UNCOVERED_WARNING =
  '本轮有 shell 命令（host_exec）改过文件，撤回快照逐文件记不到它们，只能靠回合开始时的 git 树撤回。这次工作区不是 git 仓库（或拿不到回合开始树），这些改动没有还原。'
export const HEAD_MOVED_WARNING =
  '本轮 HEAD 变过且退不回去（回合开始提交已不在当前历史里）：工作区已回到回合开始的样子，但提交里的改动没有被撤回，要彻底退回请在仓库里自行处理。'
export const LATER_COMMITS_WARNING =
  '本轮之后 HEAD 又变过（有新的提交或换了分支），所有提交都保持不动：本轮改动只在工作区里撤回，请检查后自行提交。'
export const SNAPSHOT_DROPPED_WARNING =
  '该回合的部分「改前内容」已按体积预算丢弃：已跟踪文件按回合开始树还原了，但未跟踪文件的原文无法还原（已被修改的会保持现状）。'

/** Within the time that the page gives the start of a turn. */
const REMOTE_BASELINE_TIMEOUT_MS = 30_000
/** Within that for its end. */
const TURN_END_TIMEOUT_MS = 30_000
const SHA_SHOWN = 8
const STATS_AT_ONCE = 16
/** The times of files move in steps behind the clock. */
const FILE_TIME_LAG_MS = 10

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

/** What git did for a rollback. */
interface GitRollback {
  count: number
  errors: RestoreError[]
  uncovered: string[]
  headMoved: boolean
  committed: CommittedTurnReport | null
  later: LaterChanges | null
  /** Snapshots must not be written over these. */
  settles: (path: string) => boolean
}

const DISABLED = 'undo 未启用'
const shortSha = (sha: string) => sha.slice(0, SHA_SHOWN)

export function createUndoHandlers(deps: RpcHandlerDeps) {
  const { turnUndo, getRemoteFs, isSshConnectedForCall, requireSshForCall, workspaceRootForUndo } = deps

  const disabled = { ok: false, error: DISABLED }

  function requireTurnUndo(): TurnUndo {
    if (!turnUndo) throw codedError('UNDO_DISABLED', DISABLED)
    return turnUndo
  }

  const openGitTarget = (workspace: Parameters<typeof gitTargetForWorkspace>[0]) =>
    gitTargetForWorkspace(workspace, {
      // Looked up for each command: the connection may be a new one.
      sshExec: async (command, cwd, timeoutMs) => requireSshForCall().exec(command, cwd, timeoutMs),
    })

  // ---- Captures ------------------------------------------------------------------------------------------------

  /** Null without a connection, a repository or an answer in time: the turn then has its snapshots alone. */
  async function takeRemoteBaseline(root: string) {
    try {
      if (!isSshConnectedForCall() || !getRemoteFs()) return null
      const baseline = captureRemoteGitWorkingBaseline(requireSshForCall(), root, { turnStartState: true })
      return await withTimeout(baseline, REMOTE_BASELINE_TIMEOUT_MS, { mode: 'null' })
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

  async function captureBatch(service: TurnUndo, params: BatchParams) {
    const { sessionId, turnId, round, touchPaths } = params
    const fullSnapshot = Boolean(params.fullSnapshot)
    const record = service.getRecord(sessionId, turnId)
    if (!record || record.rolledBack) return { ok: false, skipped: true }
    const workspaceRoot = record.workspaceRoot ?? workspaceRootForUndo()
    const toolBatch = service.openBatchCheckpoint(record, fullSnapshot)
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
    return service.captureBatchCheckpoint({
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

  /** Without an answer everything that is found later counts as the turn's. */
  async function captureOutcome({ files, gitStashSha, shellMutated, ...workspace }: TurnUndoRecord) {
    const target = gitStashSha ? openGitTarget(workspace) : null
    const { workspaceRoot } = workspace
    const [gitEnd, now] = await Promise.all([
      target && captureTurnEnd(target).catch(() => null),
      // A shell command counts as a change of every known path.
      shellMutated ? deps.captureUndoCheckpointSnapshot(files, { workspaceRoot }).catch(() => null) : null,
    ])
    const isUnchanged = (path: string) => {
      const [was, is] = [files[path], now?.[path]]
      return (
        is && !is.contentDropped && is.before === was?.before && is.encoding === was.encoding && is.mode === was.mode
      )
    }
    return { gitEnd, unchangedPaths: Object.keys(now ?? {}).filter(isUnchanged) }
  }

  // ---- The way back --------------------------------------------------------------------------------------------

  async function rollbackWithGit(plan: TurnRollbackPlan, tree: string, turnId: string): Promise<GitRollback> {
    const failed = (error: string): GitRollback => ({
      count: 0,
      errors: [{ path: '', error }],
      uncovered: [],
      headMoved: false,
      committed: null,
      later: null,
      settles: () => false,
    })
    let target: GitTarget | null
    try {
      target = openGitTarget(plan)
    } catch (error) {
      return failed(`无法按回合开始树撤回：${messageOf(error)}`)
    }
    if (!target) return failed('拿不到该回合的工作区根，无法按回合开始树撤回')
    try {
      const result = await rollbackToTree(target, tree, {
        untrackedAtStart: (await restoreIgnoreFiles(plan)) ? plan.gitUntrackedAtStart : null,
        headAtStart: plan.gitHead ?? undefined,
        commitRevertMessage: `revert: 撤回本轮改动（${turnId}）`,
        end: plan.gitEnd,
      })
      const { workingTree, restored, removed, handled, changed, errors, uncovered, headMoved, committed, later } =
        result
      const settled = new Set([...handled, ...later.others])
      const differed = new Set(changed)
      const others = plan.files.filter((path) => !settled.has(path) && !differed.has(path))
      // A tracked file that didn't differ is right as it is, whatever it held when a tool first wrote it.
      for (const path of await listPathsInTree(target, workingTree, others)) settled.add(path)
      return {
        count: restored.length + removed.length,
        errors,
        uncovered,
        headMoved,
        committed,
        later,
        settles: (path) => settled.has(path),
      }
    } catch (error) {
      return failed(messageOf(error))
    }
  }

  /** While an ignore file that git doesn't keep is changed, what it hid would pass for new and be deleted. */
  async function restoreIgnoreFiles({ gitUntrackedAtStart, restore, lost }: TurnRollbackPlan): Promise<boolean> {
    const files = new Set(gitUntrackedAtStart?.filter((path) => posix.basename(path) === '.gitignore'))
    const { errors } = await deps.restoreUndoFilesConcurrent(restore.filter(({ path }) => files.has(path)))
    return !errors.length && !lost.some((path) => files.has(path))
  }

  async function rollbackTurn(service: TurnUndo, plan: TurnRollbackPlan, { sessionId, turnId }: TurnParams) {
    const tree = plan.strategy === 'git' ? plan.gitStashSha : null
    const git = tree ? await rollbackWithGit(plan, tree, String(turnId ?? '').trim()) : null
    const isLeft = (path: string) => !git?.settles(path)
    const snapshots = await deps.restoreUndoFilesConcurrent(plan.restore.filter(({ path }) => isLeft(path)))
    const changedUntracked = git && plan.shellMutated ? await listChangedNotHeld(plan) : []
    const uncovered = git?.uncovered ?? []
    const errors = [
      ...(git?.errors ?? []),
      ...snapshots.errors,
      ...uncovered.map((path) => ({ path, error: '撤回后仍与回合开始不一致（未能还原）' })),
    ]
    const { notice, warning } = describeCommittedTurn(git?.committed)
    const warnings = [
      !tree && plan.shellMutated && SHELL_UNCOVERED_WARNING,
      tree && plan.snapshotDropped && SNAPSHOT_DROPPED_WARNING,
      describeLost([...plan.lost.filter(isLeft), ...changedUntracked]),
      git?.headMoved && (git.later?.hasCommits ? LATER_COMMITS_WARNING : HEAD_MOVED_WARNING),
      warning,
    ]
    const result = {
      strategy: plan.strategy,
      restored: snapshots.restored + (git?.count ?? 0),
      files: plan.files,
      errors,
      uncovered,
      warning: warnings.filter(Boolean).join(' '),
      notice: [notice, describeChangedAgain(git?.later)].filter(Boolean).join('；'),
      committedTurn: git?.committed ?? null,
    }
    // A committed rollback can't be repeated.
    if (errors.length) return { ok: false, ...result, committed: false }
    const commit = service.commitRollback({ sessionId, turnId })
    if (!commit.ok) return { ok: false, ...result, errors: [{ path: '', error: commit.error }], committed: false }
    return { ok: true, ...result, committed: true }
  }

  return {
    async 'undo.turn_begin'({ sessionId, turnId, ...begin }: TurnBegin) {
      if (!turnUndo) return disabled
      const runWorkspaceRoot = begin.runWorkspaceRoot || deps.getActiveRunWorkspaceRoot()
      const workspaceKind = inferUndoWorkspaceKind({ ...begin, runWorkspaceRoot })
      // Without a root git could never put the files back.
      const workspaceRoot = begin.workspaceRoot || runWorkspaceRoot
      const remoteRoot = workspaceKind === 'ssh' && normalizeUndoWorkspaceRoot(workspaceKind, workspaceRoot)
      const remoteGitBaseline = remoteRoot ? await takeRemoteBaseline(remoteRoot) : null
      return turnUndo.beginTurn({
        sessionId,
        turnId,
        workspaceKind,
        workspaceRoot,
        runWorkspaceRoot,
        remoteGitBaseline,
      })
    },

    async 'undo.turn_finalize'({ sessionId, turnId }: TurnParams) {
      if (!turnUndo) return disabled
      const record = turnUndo.getRecord(sessionId, turnId)
      const outcome =
        record && !record.finalized
          ? await deps.runWithCallContext(deps.undoRestoreCallContext(record, sessionId), () =>
              withTimeout(captureOutcome(record), TURN_END_TIMEOUT_MS, { mode: 'null' }),
            )
          : null
      return turnUndo.finalizeTurn({ sessionId, turnId, ...outcome })
    },

    async 'undo.capture_plan_apply'({
      workspaceRoot,
      ...capture
    }: TurnParams & { paths?: string[]; workspaceRoot?: string }) {
      if (!turnUndo) return disabled
      return turnUndo.capturePlanApplyPaths({ ...capture, workspaceRoot: workspaceRoot || workspaceRootForUndo() })
    },

    async 'undo.capture_batch'(params: BatchParams) {
      return turnUndo ? captureBatch(turnUndo, params) : disabled
    },

    /** Leaves the turn as it is: it can go back to another checkpoint or be taken back whole. */
    async 'undo.rollback_batch'({ sessionId, turnId, batchId }: TurnParams & { batchId?: string }) {
      const plan = requireTurnUndo().planRollbackBatch({ sessionId, turnId, batchId })
      if (!plan.ok) throw codedError('UNDO_FAILED', plan.error || '恢复 checkpoint 失败')
      const { restored, errors } = await deps.runWithCallContext(deps.undoRestoreCallContext(plan, sessionId), () =>
        deps.restoreUndoFilesConcurrent(plan.restore),
      )
      const warnings = [plan.shellMutated && SHELL_UNCOVERED_WARNING, describeLost(plan.lost)]
      return {
        ok: errors.length === 0,
        strategy: plan.strategy,
        batchId: plan.batchId,
        restored,
        files: plan.files,
        errors,
        warning: warnings.filter(Boolean).join(' '),
        committed: false,
      }
    },

    async 'undo.can_rollback'({ sessionId, turnId }: TurnParams) {
      return { ok: true, ...(turnUndo?.describeCanRollback(sessionId, turnId) ?? { can: false, reason: 'disabled' }) }
    },

    async 'undo.rollback'({ sessionId, turnId }: TurnParams) {
      const service = requireTurnUndo()
      const plan = service.planRollback({ sessionId, turnId })
      if (!plan.ok) throw codedError('UNDO_FAILED', plan.error || '撤回失败')
      // The window may show another session by now.
      return deps.runWithCallContext(deps.undoRestoreCallContext(plan, sessionId), () =>
        rollbackTurn(service, plan, { sessionId, turnId }),
      )
    },

    async 'undo.rollback_commit'({ sessionId, turnId }: TurnParams) {
      return turnUndo ? turnUndo.commitRollback({ sessionId, turnId }) : disabled
    },

    async 'undo.session_clear'({ sessionId }: TurnParams) {
      turnUndo?.clearSession(sessionId)
      return { ok: true }
    },
  } satisfies RpcHandlers
}

const normalizeUndoTouchPaths = (paths: readonly unknown[], workspaceRoot: string | null) =>
  new Set(paths.map((path) => undoRelativeKey(path, workspaceRoot)).filter(Boolean))

const describeLost = (paths: string[]) =>
  paths.length > 0 && `这些文件没有可用的改前内容，保持现状：${paths.join('、')}。`

const describeChangedAgain = (later: LaterChanges | null | undefined) =>
  later?.again.length
    ? `${later.again.join('、')} 在本轮之后又动过，撤回前的内容留在提交 ${shortSha(later.keptIn)} 里`
    : ''

/** A shell command may have changed or removed a file that was too large to keep. The clock of a host tells nothing. */
async function listChangedNotHeld({ workspaceKind, workspaceRoot, notHeld, startedAt }: TurnRollbackPlan) {
  if (workspaceKind === 'ssh' || !workspaceRoot) return []
  const changed = await mapWithConcurrency(notHeld, STATS_AT_ONCE, (path) =>
    lstat(join(workspaceRoot, path)).then(
      (info) => !info.isDirectory() && info.ctimeMs > startedAt - FILE_TIME_LAG_MS,
      () => true,
    ),
  )
  return notHeld.filter((_, i) => changed[i])
}

async function listPathsInTree(target: GitTarget, tree: string, paths: string[]): Promise<string[]> {
  const found: string[] = []
  for (const some of batchPaths(paths)) {
    const { ok, stdout } = await target.run(['ls-tree', '-r', '-z', '--name-only', tree, '--', ...some])
    if (ok) found.push(...stdout.split('\0').filter(Boolean))
  }
  return found
}

/** What the user is told of commits that the turn made. */
export function describeCommittedTurn(report: CommittedTurnReport | null | undefined) {
  if (!report) return { notice: '', warning: '' }
  const { skipped, reset, commits, branch, headAtStart, integrations } = report
  const notices: string[] = []
  if (reset && commits.length) {
    const where = branch ? `「${branch}」分支` : '当前分支'
    notices.push(`本轮提交过 ${commits.length} 个提交，已从${where}退回到 ${shortSha(headAtStart)}`)
  }
  const reverts = integrations.filter(({ ok, noop }) => ok && !noop)
  for (const { branch, path, commit } of reverts)
    notices.push(`已在「${branch}」${path ? `（${path}）` : ''}上用 ${shortSha(commit)} revert 掉本轮提交`)
  // Without it the user sees a rollback that seems to have done nothing.
  if (reverts.length) notices.push('已构建/部署出去的产物不会一起回退：要让页面跟着变，需要重新构建并重启对应服务')
  const warning =
    skipped === 'merge-only'
      ? '本轮只有合并提交（没有可反做的普通提交）：分支已退回，但被合进别处的改动没法自动撤销，请自行确认。'
      : ''
  return { notice: notices.join('；'), warning }
}
