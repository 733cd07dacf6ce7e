// What the plans of a session have done and its user has not applied yet. Only the session offers it for review.
import { bridge } from '../core/bridge.ts'
import { gatewayCall } from '../core/gateway.ts'
import { readRunChanges } from '../panes/changes/plan/review.ts'

const NAMED_FILES = 20

async function readPlansOf(sessionId: string) {
  const { plans } = await gatewayCall('agent.plans_in_review', { sessionId })
  const read = async ({ runId }: { runId: string }) => ({ runId, ...(await readRunChanges({ runId, sessionId })) })
  return (await Promise.all(plans.map(read))).filter(({ changes, error }) => changes.length || error)
}

/** Never fails: what can't be read stays in the repository all the same. */
export async function countFilesOfPlans(sessionIds: readonly string[]): Promise<number> {
  const plans = (await Promise.all(sessionIds.map((id) => readPlansOf(id).catch(() => [])))).flat()
  return plans.flatMap(({ changes }) => changes).length
}

/** For the agent: behind an answer that asks the user to apply them, his next message reads as if he had. Never fails. */
export async function unappliedPlansBlock(sessionId: string): Promise<string> {
  const plans = await readPlansOf(sessionId).catch(() => [])
  // What was applied by the agent and has gone on since differs too, and must not be asked for again.
  const changes = plans.flatMap((plan) => plan.changes).filter(({ isApplied, mainDirty }) => !isApplied && !mainDirty)
  const paths = [...new Set(changes.map(({ repoPath }) => repoPath))]
  if (!paths.length) return ''
  const named =
    paths.slice(0, NAMED_FILES).join('、') + (paths.length > NAMED_FILES ? ` 等 ${paths.length} 个文件` : '')
  return `【计划的改动 · 还没有应用】\n改好的文件还在等用户审核，没有进入工作区：${named}。要用到它们、而他没有说过要应用时，先问他。`
}

/** Onto their branches, as nobody asks for the worktrees any more. */
export async function archivePlansOf(sessionId: string) {
  const plans = await readPlansOf(sessionId).catch(() => [])
  for (const { runId } of plans) await bridge.worktreeCleanupRun?.(runId, { sessionId }).catch(() => null)
}
