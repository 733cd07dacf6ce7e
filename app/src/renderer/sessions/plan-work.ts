// What the plans of a session have done and its user has not applied yet. Only the session offers it for review.
import { bridge } from '../core/bridge.ts'
import { gatewayCall } from '../core/gateway.ts'
import { readRunChanges } from '../panes/changes/plan/review.ts'

async function readPlansOf(sessionId: string) {
  const { plans } = await gatewayCall('agent.plans_in_review', { sessionId })
  const read = async ({ runId }: { runId: string }) => ({ runId, ...(await readRunChanges({ runId, sessionId })) })
  return (await Promise.all(plans.map(read))).filter(({ changes, error }) => changes.length || error)
}

/** Never fails: what can't be read stays in the repository all the same. */
export async function readUnappliedPlans(sessionIds: readonly string[]) {
  const plans = (await Promise.all(sessionIds.map((id) => readPlansOf(id).catch(() => [])))).flat()
  return { fileCount: plans.reduce((sum, { changes }) => sum + changes.length, 0), runIds: plans.map((p) => p.runId) }
}

/** Onto their branches, as nobody asks for the worktrees any more. */
export async function archivePlansOf(sessionId: string) {
  const plans = await readPlansOf(sessionId).catch(() => [])
  for (const { runId } of plans) await bridge.worktreeCleanupRun?.(runId, { sessionId }).catch(() => null)
}
