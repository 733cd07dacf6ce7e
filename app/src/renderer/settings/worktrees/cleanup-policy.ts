// How many runs may keep their worktrees and how much room those may take. The main process does the removing.
import { fieldsOf } from '../../../foundation/base/unknown-value.ts'
import { bridge } from '../../core/bridge.ts'
import { gatewayCall } from '../../core/gateway.ts'
import { readStoredJson, writeStored } from '../../core/stored-keys.ts'
import { getPendingWorktreeApply } from '../../panes/changes/plan/pending-row.ts'

/** 0 is no limit. */
export interface WorktreeCleanupPolicy {
  maxRuns: number
  maxSizeGb: number
}

const DEFAULT_WORKTREE_CLEANUP: WorktreeCleanupPolicy = { maxRuns: 25, maxSizeGb: 0 }

function normalizePolicy(given: unknown): WorktreeCleanupPolicy {
  function limit(name: keyof WorktreeCleanupPolicy) {
    const value = Number.parseFloat(String(fieldsOf(given)[name]))
    return Number.isFinite(value) ? Math.max(0, value) : DEFAULT_WORKTREE_CLEANUP[name]
  }
  return { maxRuns: limit('maxRuns'), maxSizeGb: limit('maxSizeGb') }
}

export const loadWorktreeCleanupSettings = () => normalizePolicy(readStoredJson('worktreeCleanup'))

export function saveWorktreeCleanupSettings(form: Record<keyof WorktreeCleanupPolicy, string>) {
  writeStored('worktreeCleanup', JSON.stringify(normalizePolicy(form)))
}

/** The runs that wait for review, in whatever session. */
export async function protectedWorktreeRunIds(): Promise<string[]> {
  const viewed = getPendingWorktreeApply()?.runId
  const { plans } = await gatewayCall('agent.plans_in_review', {})
  return [...(viewed ? [viewed] : []), ...plans.map(({ runId }) => runId)]
}

/** Never fails. Null when nothing was looked at. */
export async function maybeEnforceWorktreeCleanupPolicy() {
  const policy = loadWorktreeCleanupSettings()
  if (!policy.maxRuns && !policy.maxSizeGb) return null
  try {
    const protectedRunIds = await protectedWorktreeRunIds()
    const report = await bridge.worktreeEnforceCleanup?.({ ...policy, protectedRunIds })
    return report?.ok ? report : null
  } catch (error) {
    console.warn('worktree cleanup policy', error)
    return null
  }
}
