// The `worktree` tool: the model's road to the actions that the window's worktree pages take.

import { listOf, messageOf, textOf, trimmed } from '../../foundation/base/unknown-value.ts'
import {
  createWorktreeActions,
  type OfRun,
  type OfTurn,
  type WorktreeActions,
} from '../../gateway/worktree/worktree-actions.ts'
import type { ToolArgs } from '../catalog/tool-names.ts'
import type { MainToolDeps, MainToolHandlers } from './main-tool.ts'
import { refusal } from './refusal.ts'

type Act = (
  actions: WorktreeActions,
  args: ToolArgs,
  run: OfRun & OfTurn & { runId: string },
) => Promise<{ ok: boolean }>

const LISTINGS: Record<string, Act> = {
  list: (actions, _, run) => actions.list(run),
  list_runs: (actions, _, run) => actions.listManaged(run),
}

const CHANGES: Record<string, Act> = {
  create: (actions, { roleId, baseRef }, run) =>
    actions.create({ ...run, roleId: textOf(roleId), baseRef: trimmed(baseRef) }),
  remove: (actions, { path }, run) => actions.remove({ ...run, path: trimmed(path) }),
  apply_run: (actions, args, run) =>
    actions.applyRun({
      ...run,
      paths: textsOf(args.paths),
      changeIds: textsOf(args.changeIds),
      forceConflict: args.forceConflict === true,
      allowOverwriteMainDirty: args.allowOverwriteMainDirty === true,
    }),
  cleanup_run: (actions, args, run) =>
    actions.cleanupRun({
      ...run,
      archive: args.archive !== false,
      allowDiscardUncommitted: args.allowDiscardUncommitted === true,
      deleteBranches: args.deleteBranches === true,
    }),
  prune: (actions, { keep }, run) => actions.pruneBranches({ ...run, keep }),
}

const ACTS: Record<string, Act> = { ...LISTINGS, ...CHANGES, preview_run: (actions, _, run) => actions.previewRun(run) }

/** One text in place of the list must not read as "no choice", which applies everything. */
const textsOf = (value: unknown) => (typeof value === 'string' && value ? [value] : listOf(value).map(textOf))

const GIVES_UP = ['cleanup_run', 'remove']
const IN_REVIEW = '这次运行的改动还在「变更」里等用户审核，没有清理'

export function createWorktreeToolHandlers({ gateway }: MainToolDeps): MainToolHandlers {
  const actions = createWorktreeActions(gateway)

  /** Of any conversation: what its user has not looked at yet is not the agent's to put away. */
  async function isInReview({ runId, sessionId }: OfRun, path: string) {
    const { plans } = await gateway.invokeRpc('agent.plans_in_review', {})
    const plan = plans.find((waiting) => waiting.runId === runId?.trim() || path.split(/[\\/]/).includes(waiting.runId))
    if (!plan) return false
    const { changes } = await actions.previewRun({ sessionId, runId: plan.runId })
    return changes.length > 0 // also when the agent has applied them: that turn may be taken back
  }

  return {
    async worktree(args, { sessionId, undoTurnId }) {
      const action = trimmed(args.action) || 'list'
      const act = Object.hasOwn(ACTS, action) ? ACTS[action] : undefined
      if (!act) return refusal('INVALID_ARG', `worktree 的 action 不支持「${action}」`)
      if (action === 'remove' && !trimmed(args.path)) return refusal('MISSING_ARG', 'worktree remove 需要 path')
      // These writes pass no gateway method, so no guard would ask the user about them.
      if (action in CHANGES && gateway.getSandboxMode() === 'read-only')
        return refusal('SANDBOX_DENIED', `当前沙箱为只读档，worktree ${action} 会改动仓库，已拒绝`)
      try {
        const run = { sessionId, undoTurnId, runId: textOf(args.runId) }
        if (GIVES_UP.includes(action) && (await isInReview(run, trimmed(args.path))))
          return refusal('RUN_IN_REVIEW', IN_REVIEW)
        const result = await act(actions, args, run)
        return action in LISTINGS ? { action, ...result } : { ok: result.ok, action, result }
      } catch (error) {
        return { ...refusal('WORKTREE_FAILED', messageOf(error) || 'worktree 操作失败'), action }
      }
    },
  }
}
