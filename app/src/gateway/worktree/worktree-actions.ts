// What the window and the agent's tool can do with the worktrees of a local workspace. None of it fails: it answers.
import { existsSync } from 'node:fs'
import { messageOf } from '../../foundation/base/unknown-value.ts'
import {
  type ApplyOptions,
  applyRunWorktreeChanges,
  type WriteWatcher,
} from '../../services/worktree/local/apply-back.ts'
import { keepSecondCopy, restoreApplyBackup } from '../../services/worktree/local/apply-backup.ts'
import {
  type CleanupPolicy,
  enforceWorktreeCleanupPolicy,
  listManagedWorktreeRuns,
} from '../../services/worktree/local/retention.ts'
import {
  type CleanupOptions,
  cleanupRunWorktrees,
  noCleanup,
  type PruneOptions,
  pruneRunBranches,
  whyNotRemoved,
} from '../../services/worktree/local/run-cleanup.ts'
import { isRunInUse } from '../../services/worktree/local/run-folders.ts'
import {
  type ChangeToShow,
  getWorktreeChangeDiff,
  previewRunWorktreeChanges,
} from '../../services/worktree/local/run-preview.ts'
import {
  type CreateOptions,
  copyAt,
  createAgentWorktree,
  listWorktrees,
  removeAgentWorktree,
} from '../../services/worktree/local/run-worktrees.ts'
import type { WorktreeChange } from '../../services/worktree/run-changes.ts'
import type { LocalGateway } from '../local-gateway.ts'

/** Whose workspace is meant; without one, that which the window shows. */
export interface OfSession {
  sessionId?: string | null
}

export interface OfRun extends OfSession {
  /**
   * May be null or missing: `cleanupRun` then skips its in-use check and passes the value on to
   * `cleanupRunWorktrees`. That check trims the id first, while the run functions receive it as it
   * came.
   */
  runId?: string | null
}

export interface OfTurn {
  /** The running turn with which the writes are taken back. */
  undoTurnId?: string
}

/** With the fields of the list of runs when there is no repository to ask. */
export interface ActionFailure {
  ok: false
  error: string
  /**
   * Set only when the workspace was refused before the action ran. An action that throws leaves it
   * out and gives just the message, so a caller can tell the two apart.
   */
  code?: 'no_workspace' | 'remote_workspace' | 'path_missing'
  hint?: string
  workspaceKind?: 'ssh' | null
  repoPath?: string | null
  /**
   * Typed so that only an empty array fits, which lets a reader of the run list go through a
   * failure as it would go through a list without runs.
   */
  runs?: never[]
  totalBytes?: number
}

const RUN_IN_USE = '该 run 仍在执行，请先停止它'

export type WorktreeActions = ReturnType<typeof createWorktreeActions>

export type WorktreeGateway = Pick<
  LocalGateway,
  'getWorkspace' | 'getWorkspaceTarget' | 'hydrateSessionWorkspaceContext' | 'turnUndo' | 'userDataPath'
>

export function createWorktreeActions(gateway: WorktreeGateway) {
  // Read once, when the actions are made, whereas `turnUndo` is read from the gateway at each
  // apply.
  const { userDataPath } = gateway

  // Accepts only a local target whose folder exists at the moment of the call. The check runs anew
  // for each action, so a folder that was deleted in the meantime is answered with `path_missing`
  // instead of reaching the git functions.
  function resolveWorktreeRepoContext({ sessionId }: OfSession): { ok: true; repoPath: string } | ActionFailure {
    const target = gateway.getWorkspaceTarget(sessionId)
    if (target?.kind === 'local' && existsSync(target.path)) return { ok: true, repoPath: target.path }
    // A refusal names the workspace in its display form rather than by the raw target. Without a
    // target, or with an empty display path, this is null.
    const repoPath = target && (gateway.getWorkspace(sessionId).displayPath || null)
    const refusal = (code: ActionFailure['code'], error: string, hint: string): ActionFailure => ({
      ...{ ok: false, code, error, hint, workspaceKind: target?.kind === 'ssh' ? 'ssh' : null },
      ...{ repoPath, runs: [], totalBytes: 0 },
    })
    if (!target) return refusal('no_workspace', '未设置工作空间', '请先在对话页选择本地 Git 项目文件夹。')
    if (target.kind === 'ssh')
      return refusal('remote_workspace', '当前为 SSH 远程工作空间', '远程工作空间无法在设置页列出副本。')
    // Both other cases have returned by now, so the target is local and it was `existsSync` that
    // turned it down.
    return refusal('path_missing', '工作空间路径不存在', `路径无效或已移动：${target.path}`)
  }

  /** `empty` is what a failure has in place of the result's own fields. */
  function action<Request extends OfSession, Answer, Empty extends object = object>(
    act: (repoPath: string, request: Request) => Answer | Promise<Answer>,
    empty?: Empty,
  ) {
    return async (request: Request): Promise<Answer | (ActionFailure & Empty)> => {
      // Writes the fields of `empty` into the failure object, which is new for each call. A failed
      // `changeDiff`, for example, still has `patch: ''` and both counts at 0, so its reader needs
      // no special case for them.
      const failed = (failure: ActionFailure) => Object.assign(failure, empty)
      await gateway.hydrateSessionWorkspaceContext(request.sessionId) // it need not have been viewed since the start
      const context = resolveWorktreeRepoContext(request)
      if (!context.ok) return failed(context)
      try {
        // The `await` matters: a bare `return` of the promise would leave the `try` before it
        // settles, and a rejection would reach the caller instead of becoming an answer.
        return await act(context.repoPath, request)
      } catch (error) {
        return failed({ ok: false, error: messageOf(error) })
      }
    }
  }

  return {
    list: action((repoPath, _: OfSession) => listWorktrees(repoPath)),
    create: action((repoPath, request: OfSession & CreateOptions) => createAgentWorktree(repoPath, request)),
    remove: action(async (repoPath, { path, wtPath }: OfSession & { path?: string; wtPath?: string }) => {
      // The folder may come under either name, and `path` wins when both are filled. When `copyAt`
      // finds no copy there, both checks below are skipped and `removeAgentWorktree` gives the
      // answer.
      const copy = copyAt(repoPath, path || wtPath || '')
      // Asked by run, not by copy: as long as the run is in use, none of its copies can be removed
      // here.
      if (copy && isRunInUse(repoPath, copy.runId)) return { ok: false as const, error: RUN_IN_USE }
      // Holds the reason that speaks against removal, which becomes the error text as it is; an
      // empty result lets the removal go ahead.
      const obstacle = copy && (await whyNotRemoved(copy))
      return obstacle ? { ok: false as const, error: obstacle } : removeAgentWorktree(repoPath, path || wtPath)
    }),
    cleanupRun: action(async (repoPath, { runId, ...options }: OfRun & CleanupOptions) =>
      runId && isRunInUse(repoPath, runId.trim())
        ? noCleanup(RUN_IN_USE)
        : cleanupRunWorktrees(repoPath, runId, options),
    ),
    pruneBranches: action((repoPath, options: OfSession & PruneOptions) => pruneRunBranches(repoPath, options)),
    listManaged: action((repoPath, _: OfSession) => listManagedWorktreeRuns(repoPath)),
    enforceCleanup: action((repoPath, policy: OfSession & CleanupPolicy) =>
      enforceWorktreeCleanupPolicy(repoPath, policy),
    ),
    previewRun: action((repoPath, { runId }: OfRun) => previewRunWorktreeChanges(repoPath, runId), {
      changes: [] as WorktreeChange[],
    }),
    applyRun: action(
      async (repoPath, { runId, sessionId, undoTurnId: turnId, ...options }: OfRun & OfTurn & ApplyOptions) => {
        const { turnUndo } = gateway
        // There are two ways to record the writes. Within a turn, `watchLocalWrites` gets the
        // paths under that session and turn, so that they can be taken back with it. Otherwise
        // nothing is done with the paths beforehand, and the returned callback reports what was
        // written to `noteUserApply`.
        const watch: WriteWatcher = async (paths) =>
          turnId
            ? turnUndo.watchLocalWrites({ sessionId: sessionId ?? '', turnId }, repoPath, paths)
            : (written) => turnUndo.noteUserApply(repoPath, written)
        // `isOfTurn` comes after the spread, so the request's own options can't override it. It
        // tests `turnId` for truth just as the watcher does: an empty id counts as no turn in both
        // places.
        const answer = await applyRunWorktreeChanges(repoPath, runId, { ...options, isOfTurn: Boolean(turnId) }, watch)
        // Depends on the backup alone, not on `answer.ok`, so an apply that ended badly but left a
        // backup gets its second copy too.
        if (answer.backupDir) await keepSecondCopy(userDataPath, answer.backupDir)
        return answer
      },
    ),
    restoreBackup: action(async (repoPath, { backupDir }: OfSession & { backupDir?: string }) => {
      const answer = await restoreApplyBackup(repoPath, backupDir, userDataPath)
      // A restore can itself set files aside. That backup gets a second copy in the same way as
      // the one of an apply.
      if (answer.setAside) await keepSecondCopy(userDataPath, answer.setAside.backupDir)
      return answer
    }),
    changeDiff: action(
      (repoPath, { change = {} }: OfSession & { change?: ChangeToShow }) => getWorktreeChangeDiff(repoPath, change),
      { patch: '', added: 0, removed: 0 },
    ),
  }
}
